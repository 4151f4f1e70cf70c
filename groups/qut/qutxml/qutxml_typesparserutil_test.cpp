#include "qutxml_typesparserutil.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "qendfp_decimalutil.h"

using namespace Tarnwell::qutxml;
using namespace Tarnwell::qenat;

namespace {

template <class T>
std::optional<T> parse(std::string_view text, int formattingMode = FormattingMode::e_DEFAULT) {
    T value{};
    return TypesParserUtil::parse(&value, text, formattingMode) == 0 ? std::optional(value) : std::nullopt;
}

template <class T>
void expectLimits(const char* belowMinimum, const char* aboveMaximum) {
    using Limits = std::numeric_limits<T>;
    EXPECT_EQ(parse<T>(std::to_string(Limits::min())), Limits::min());
    EXPECT_EQ(parse<T>(std::to_string(Limits::max())), Limits::max());
    EXPECT_EQ(parse<T>(belowMinimum), std::nullopt);
    EXPECT_EQ(parse<T>(aboveMaximum), std::nullopt);
    for (const char* wrong : {"", " ", "-", "+-1", "1 ", "0x1", "1.0"})
        EXPECT_EQ(parse<T>(wrong), std::nullopt) << wrong;
}

TEST(TypesParserUtil, TakesIntegersWithinTheirLimits) {
    expectLimits<char>("-129", "128");
    expectLimits<unsigned char>("-1", "256");
    expectLimits<short>("-32769", "32768");
    expectLimits<unsigned short>("-1", "65536");
    expectLimits<int>("-2147483649", "2147483648");
    expectLimits<unsigned int>("-4294967296", "4294967296");
    expectLimits<int64_t>("-18446744073709551616", "18446744073709551616");
    expectLimits<uint64_t>("-1", "18446744073709551616");
    EXPECT_EQ(parse<int>(" +5"), 5);
    EXPECT_EQ(parse<unsigned int>("-1"), 4294967295u);
    EXPECT_EQ(parse<int64_t>("+5"), std::nullopt);
    EXPECT_EQ(parse<int64_t>("18446744073709551615"), -1) << "a handle written unsigned";
}

TEST(TypesParserUtil, TakesReals) {
    EXPECT_EQ(parse<double>("0.1"), 0.1);
    EXPECT_EQ(parse<double>("1e3"), 1000);
    EXPECT_EQ(parse<double>("-INF"), -std::numeric_limits<double>::infinity());
    EXPECT_TRUE(std::isnan(parse<double>("NaN").value()));
    EXPECT_EQ(parse<double>("1e-400"), 0);
    EXPECT_EQ(parse<float>("1e300"), std::numeric_limits<float>::infinity());
    for (const char* wrong : {"", "1,5", "1e400", "1.5x"}) EXPECT_EQ(parse<double>(wrong), std::nullopt) << wrong;
    EXPECT_EQ(parse<double>("1.5", FormattingMode::e_DECIMAL), 1.5);
    for (const char* wrong : {"1e3", "INF", "1-2"}) {
        EXPECT_EQ(parse<double>(wrong, FormattingMode::e_DECIMAL), std::nullopt) << wrong;
    }
}

TEST(TypesParserUtil, TakesDecimalNumbers) {
    using namespace Tarnwell::qendfp;
    EXPECT_EQ(parse<Decimal_Type64>("-1.50").value().d_word, DecimalUtil::makeDecimal64(-150, -2).d_word);
    EXPECT_TRUE(DecimalUtil::isNan(parse<Decimal_Type64>("nan").value()));
    EXPECT_FALSE(parse<Decimal_Type64>("1.5x"));
    EXPECT_FALSE(parse<Decimal_Type64>({"1\0", 2}));
    EXPECT_FALSE(parse<Decimal_Type64>("1.5", FormattingMode::e_DECIMAL));
}

TEST(TypesParserUtil, TakesWordsAndBytes) {
    for (const int form : {FormattingMode::e_DEFAULT, FormattingMode::e_DECIMAL, FormattingMode::e_TEXT}) {
        EXPECT_EQ(parse<bool>("TRUE", form), true);
        EXPECT_EQ(parse<bool>("0", form), false);
        EXPECT_EQ(parse<bool>("01", form), std::nullopt);
    }
    EXPECT_EQ(parse<char>("A", FormattingMode::e_TEXT), 'A');
    EXPECT_EQ(parse<char>("AB", FormattingMode::e_TEXT), std::nullopt);
    EXPECT_EQ(parse<std::string>("4 14a", FormattingMode::e_HEX), "AJ");
    EXPECT_EQ(parse<std::string>("414", FormattingMode::e_HEX), std::nullopt);
    EXPECT_EQ(parse<std::string>(" QUJD\n", FormattingMode::e_BASE64), "ABC");
    EXPECT_EQ(parse<std::string>("QR==", FormattingMode::e_BASE64), std::nullopt);
    EXPECT_EQ(parse<std::vector<char>>("QQ=="), std::vector{'A'});
}

TEST(TypesParserUtil, RefusesFormsThatATypeDoesNotHave) {
    EXPECT_EQ(parse<bool>("1", FormattingMode::e_HEX), std::nullopt);
    EXPECT_EQ(parse<int>("1", FormattingMode::e_TEXT), std::nullopt);
    EXPECT_EQ(parse<int>("1", FormattingMode::e_LIST), std::nullopt);
    EXPECT_EQ(parse<std::vector<int>>("1"), std::nullopt);
    EXPECT_EQ(parse<std::string>("1", FormattingMode::e_DECIMAL), std::nullopt);
    EXPECT_EQ(parse<Tarnwell::qent::DateTz>("2020-01-01", FormattingMode::e_DECIMAL), std::nullopt);
}

}  // namespace
