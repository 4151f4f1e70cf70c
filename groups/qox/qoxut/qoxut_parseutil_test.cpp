#include "qoxut_parseutil.h"

#include <gtest/gtest.h>

#include <climits>

using Tarnwell::qoxut::ParseUtil;

TEST(ParseUtil, skipsWhiteSpaceAndComments) {
    const struct {
        std::string_view text, rest;
        int result;
    } cases[] = {
        {"  /* a */ // b\n\tx ", "x ", 0}, {"/*/ x */", "", 0}, {"/* a", "", 1}, {"// a", "", 0}, {"/ a", "/ a", 0},
    };
    for (auto [text, rest, result] : cases) {
        EXPECT_EQ(ParseUtil::skipWhiteSpace(&text), result);
        EXPECT_EQ(text, rest);
    }
}

TEST(ParseUtil, readsIntsThatFit) {
    const struct {
        std::string_view text;
        int radix, value;
        std::string_view rest;
    } cases[] = {
        {"+3.13", 10, 3, ".13"},
        {"-2147483648", 10, INT_MIN, ""},
        {"7fffffffG", 16, INT_MAX, "G"},
        {"7FFFFFFF", 16, INT_MAX, ""},
        {"2147483648", 10, 0, "2147483648"},
        {"+-1", 10, 0, "+-1"},
        {"+", 10, 0, "+"},
        {"x", 10, 0, "x"},
        {"", 10, 0, ""},
    };
    for (auto [text, radix, expected, rest] : cases) {
        SCOPED_TRACE(text);
        int value = 0;
        EXPECT_EQ(ParseUtil::parseInt(&text, &value, radix), expected == 0);
        EXPECT_EQ(value, expected);
        EXPECT_EQ(text, rest);
    }
}
