/*
 * Checks the text conversions of ValueText against tables of inputs and expected results. Reading
 * goes through helpers that turn a parser's status and leftover text into one optional value, and
 * writing through one that collects the appended text in a fresh string. The integer tests call
 * the parsers directly instead, since there the unread rest is part of what is checked. The last
 * test turns random doubles into decimal form and back.
 */
#include "qoxut_valuetext.h"

#include <gtest/gtest.h>

#include <bit>
#include <climits>
#include <cmath>
#include <optional>
#include <random>

#include "qoxut_floatdecimalutil.h"

using Tarnwell::qoxut::ValueText;

TEST(ValueText, readsTheDigitsThatFitAnInt) {
    const struct {
        std::string_view text;
        int radix, value;  // 0: it fails
        std::string_view rest;
    } cases[] = {
        {"+3.13", 10, 3, ".13"},
        {"-2147483648", 10, INT_MIN, ""},
        {"7fffffffG", 16, INT_MAX, "G"},
        {"7FFFFFFF", 16, INT_MAX, ""},
        {"178", 8, 15, "8"},
        {"2147483648", 10, 214748364, "8"},
        {"+-1", 10, 0, "-1"},
        {"+", 10, 0, ""},
        {"x", 10, 0, "x"},
        {"", 10, 0, ""},
    };
    // A failing case expects 0 because value starts at 0 and has to stay untouched. An overflow is
    // no failure: 2147483648 is one above INT_MAX, so 214748364 is taken and the 8 stays in the
    // text. A sign is consumed even where no digit follows it.
    for (auto [text, radix, expected, rest] : cases) {
        SCOPED_TRACE(text);
        int value = 0;
        EXPECT_EQ(ValueText::parseInt(&text, &value, radix), expected == 0);
        EXPECT_EQ(value, expected);
        EXPECT_EQ(text, rest);
    }
}

TEST(ValueText, keepsEachTypeWithinItsBounds) {
    // One text feeds two calls. The short takes -32768 and stops at the 9; the int64_t goes on
    // from there and stops before the last 8, since 9223372036854775808 is one above its maximum.
    std::string_view text = "-327689223372036854775808";
    short narrow = 0;
    int64_t wide = 0;
    EXPECT_EQ(ValueText::parseShort(&text, &narrow), 0);
    EXPECT_EQ(ValueText::parseInt64(&text, &wide), 0);
    EXPECT_EQ(narrow, SHRT_MIN);
    EXPECT_EQ(wide, 922337203685477580);
    EXPECT_EQ(text, "8");
}

namespace {

using namespace Tarnwell::qent;

template <class Value>
std::optional<Value> read(int (*parse)(std::string_view*, Value*), std::string_view text) {
    Value value{};
    // Leftover text counts as a failure here, so a parser that stops early, as at a second kind of
    // separator, gives nullopt even if it returned 0.
    return parse(&text, &value) == 0 && text.empty() ? std::optional(value) : std::nullopt;
}

template <class Write, class... Arguments>
std::string written(Write write, const Arguments&... arguments) {
    std::string text;
    write(&text, arguments...);
    return text;
}

}  // namespace

TEST(ValueText, readsRealNumbersDatesAndTimes) {
    EXPECT_EQ(read(ValueText::parseDouble, "-00.0125E+2"), -1.25);
    // The first 18 digits count, and the four dropped before the point still raise the exponent,
    // hence e21.
    EXPECT_EQ(read(ValueText::parseDouble, "1234567890123456789012.9"), 1.23456789012345678e21);
    // The value is below the normal numbers, so it becomes 0, and the minus sign goes with it.
    EXPECT_FALSE(std::signbit(read(ValueText::parseDouble, "-1e-320").value()));
    for (const char* text : {".", "1e", "1e309", "1e2147483647"})
        EXPECT_FALSE(read(ValueText::parseDouble, text)) << text;
    EXPECT_FALSE(read(ValueText::parseFloat, "1e39"));

    for (const char* text : {"2024-1-5", "2024/01/05", "5JAN2024"})
        EXPECT_EQ(read(ValueText::parseDate, text), Date(2024, 1, 5));
    // Refused are mixed separators, a month not in capitals, 29 February outside a leap year, and
    // the year 0.
    for (const char* text : {"2024-01/05", "5Jan2024", "2023-2-29", "0-1-1"})
        EXPECT_FALSE(read(ValueText::parseDate, text)) << text;
    EXPECT_EQ(read(ValueText::parseTime, "24:00"), Time());
    for (const char* text : {"24:01", "9:5", "9:05:60", "9:05:00."})
        EXPECT_FALSE(read(ValueText::parseTime, text)) << text;
    // The offset is in minutes, and its sign covers both parts: -(5 * 60 + 30) = -330.
    EXPECT_EQ(read(ValueText::parseDatetimeTz, "5JAN2024_9:05:15.5-0530"),
              DatetimeTz({2024, 1, 5, 9, 5, 15, 500}, -330));
    for (const char* text : {"+05:30", "+2400", "0530"}) EXPECT_FALSE(read(ValueText::parseOffset, text)) << text;

    EXPECT_EQ(read(ValueText::parseUnquotedString, R"(a"\n)"), "a\"\n");
    EXPECT_FALSE(read(ValueText::parseUnquotedToken, "\"a"));
}

TEST(ValueText, writesEveryKindOfValue) {
    const std::pair<double, const char*> numbers[] = {
        {0.1, "0.1"},       {100, "100"},    {1500, "1.5e3"},
        {0.05, "0.05"},     {0.005, "5e-3"}, {-0.0, "0.0"},
        {-2.5, "-2.5"},     {1e23, "1e23"},  {1.0 / 3, "0.333333333333333315"},
        {-INFINITY, "-inf"}};
    for (const auto& [number, text] : numbers) EXPECT_EQ(written(ValueText::appendDouble, number), text);
    // A NUL before 1 needs three octal digits, or a reader would take the 1 into the escape;
    // before 8, which is no octal digit, \0 is enough. The offset -1530 is 25 hours and 30
    // minutes, of which the whole day is dropped.
    const std::pair<std::string, const char*> cases[] = {
        {written(ValueText::appendFloat, 0.3f), "0.3"},
        {written(ValueText::formatDouble, 1234567.0), "1.23457e+06"},
        {written(ValueText::appendInt, -255, 16), "-FF"},
        {written(ValueText::appendString, ""), R"("")"},
        {written(ValueText::appendString, "a\tb?"), R"("a\tb\?")"},
        {written(ValueText::appendString, std::string{0, '1', 0, '8', 1, '\xff'}), R"(\0001\08\x01\xFF)"},
        {written(ValueText::appendDate, Date(99, 1, 5)), "0099/01/05"},
        {written(ValueText::appendTime, Time(9, 5, 15, 1, 2)), "09:05:15.001002"},
        {written(ValueText::appendOffset, -1530), "-0130"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);

    char buffer[] = "....";
    // Three characters fill the three places, so no NUL is written and the last dot survives. The
    // shorter 45 leaves room for one.
    EXPECT_EQ(ValueText::bounded(buffer, 3, ValueText::formatInt, 123, 10), 3);
    EXPECT_STREQ(buffer, "123.");
    EXPECT_EQ(ValueText::bounded(buffer, 3, ValueText::formatInt, 45, 10), 2);
    EXPECT_STREQ(buffer, "45");
}

TEST(FloatDecimalUtil, givesEveryDoubleBackFromItsDigits) {
    using Tarnwell::qoxut::FloatDecimalUtil;
    // The fixed seed gives the same bit patterns on each run. Zeros, subnormals, infinities and
    // NaNs are passed over.
    std::mt19937_64 random(1);
    for (int i = 0; i < 10'000; ++i) {
        const double value = std::bit_cast<double>(random());
        if (!std::isnormal(value)) continue;
        double back = 0;
        ASSERT_EQ(FloatDecimalUtil::toDouble(&back, FloatDecimalUtil::toDecimal(value)), 0);
        ASSERT_EQ(back, value);
    }
}
