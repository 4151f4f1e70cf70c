#include "qutxml_typesprintutil.h"

#include <gtest/gtest.h>

#include <limits>

#include "qendfp_decimalutil.h"

using namespace Tarnwell;
using namespace Tarnwell::qutxml;
using enum qenat::FormattingMode::Value;

namespace {

template <class T>
std::string print(const T& value, int formattingMode = e_DEFAULT, const EncoderOptions& options = {}) {
    std::string text;
    return TypesPrintUtil::print(&text, qenat::typeOf<T>, &value, formattingMode, options) == 0 ? text : "refused";
}

TEST(TypesPrintUtil, WritesNumbers) {
    EXPECT_EQ(print(std::numeric_limits<int64_t>::min()), "-9223372036854775808");
    EXPECT_EQ(print(std::numeric_limits<uint64_t>::max()), "18446744073709551615");
    EXPECT_EQ(print('A'), "65");
    EXPECT_EQ(print('A', e_TEXT), "A");
    EXPECT_EQ(print(true), "true");
    EXPECT_EQ(print(true, e_DECIMAL), "1");
    EXPECT_EQ(print(1, e_HEX), "refused");
}

TEST(TypesPrintUtil, WritesReals) {
    constexpr double INFINITE = std::numeric_limits<double>::infinity();
    const struct {
        double value;
        const char* text;
        const char* decimalText;
    } CASES[] = {
        {0, "0", "0.000000000000000"},
        {100, "100", "100.000000000000000"},
        {0.1, "0.1", "0.100000000000000"},
        {-2.0 / 3, "-0.6666666666666666", "-0.666666666666667"},
        {1e20, "1e+20", "100000000000000000000.0"},
        {123456.78, "123456.78", "123456.779999999998"},
        {INFINITE, "+INF", "refused"},
        {-INFINITE, "-INF", "refused"},
        {std::numeric_limits<double>::quiet_NaN(), "NaN", "refused"},
    };
    for (const auto& [value, text, decimalText] : CASES) {
        EXPECT_EQ(print(value), text);
        EXPECT_EQ(print(value, e_DECIMAL), decimalText);
    }
    EXPECT_EQ(print(std::numeric_limits<double>::max(), e_DECIMAL).size(), 311u);
    EXPECT_EQ(print(1.5f, e_DECIMAL), "1.500000");
    EXPECT_EQ(print(123456.78f, e_DECIMAL), "123456.781");
    EXPECT_EQ(print(1e10f, e_DECIMAL), "10000000000.0");
    EXPECT_EQ(print(0.1f), "0.1");

    EXPECT_EQ(print(1.0 / 3, e_DEFAULT, {.significantDoubleDigits = 3}), "0.333");
    EXPECT_EQ(print(100.0 / 3, e_DECIMAL, {.maxDecimalFractionDigits = 4}), "33.3333");
    EXPECT_EQ(print(100.0 / 3, e_DECIMAL, {.maxDecimalTotalDigits = 4}), "33.33");
}

TEST(TypesPrintUtil, WritesDecimalNumbers) {
    const auto text = [](qendfp::Decimal_Type64 value) {
        std::string result;
        return TypesPrintUtil::print(&result, value, e_DEFAULT) == 0 ? result : "refused";
    };
    EXPECT_EQ(text(qendfp::DecimalUtil::makeDecimal64(150, -2)), "1.50");
    EXPECT_EQ(text(qendfp::DecimalUtil::makeDecimal64(-1234567890123456, -21)), "-0.000001234567890123456")
        << "the longest";
    EXPECT_EQ(text(std::numeric_limits<qendfp::Decimal_Type64>::infinity()), "INF");
}

TEST(TypesPrintUtil, EscapesTextAndRefusesWhatIsNone) {
    const struct {
        std::string_view text;
        const char* escaped;
    } CASES[] = {
        {"", ""},
        {"a<b>&'\"c\t\r\n", "a&lt;b&gt;&amp;&apos;&quot;c\t\r\n"},
        {"\u00E9\u0800\uFFFF\U00010000\U0010FFFF", "\u00E9\u0800\uFFFF\U00010000\U0010FFFF"},
        {"a\xC3", "refused"},             // cut short
        {"\xC3(", "refused"},             // no continuation
        {"\x80", "refused"},              // a continuation alone
        {"\xC1\xBF", "refused"},          // overlong
        {"\xE0\x9F\xBF", "refused"},      // overlong
        {"\xF0\x8F\xBF\xBF", "refused"},  // overlong
        {"\xED\xA0\x80", "refused"},      // a surrogate
        {"\xF4\x90\x80\x80", "refused"},  // beyond the last character
        {"\xF5\x80\x80\x80", "refused"},
        {"a\x01", "refused"},
        {{"\0", 1}, "refused"},
    };
    for (const auto& [text, escaped] : CASES) EXPECT_EQ(print(std::string(text)), escaped) << text;
    EXPECT_EQ(print(std::string("a\x01"), e_TEXT, {.allowControlCharacters = true}), "a\x01");
}

TEST(TypesPrintUtil, WritesBytesAndLists) {
    const std::vector<char> bytes{'J', -2};
    EXPECT_EQ(print(bytes), "Sv4=");
    EXPECT_EQ(print(bytes, e_HEX), "4AFE");
    EXPECT_EQ(print(bytes, e_LIST), "74 -2");
    EXPECT_EQ(print(std::vector{1, -2}, e_LIST), "1 -2");
    EXPECT_EQ(print(std::vector{1, -2}), "refused");
    EXPECT_EQ(print(std::vector<int>(), e_LIST), "");
}

TEST(TypesPrintUtil, WritesDatesAndTimes) {
    const qent::DatetimeTz time(qent::Datetime(2020, 1, 2, 3, 4, 5, 6), 0);
    EXPECT_EQ(print(time), "2020-01-02T03:04:05.006000+00:00");
    EXPECT_EQ(print(time, e_DEFAULT, {.datetimeFractionalSecondPrecision = 3, .useZAbbreviationForUtc = true}),
              "2020-01-02T03:04:05.006Z");
    EXPECT_EQ(print(time, e_DECIMAL), "refused");
    EXPECT_EQ(print(qent::DatetimeTz(time.local(), 1440)), "refused");
}

}  // namespace
