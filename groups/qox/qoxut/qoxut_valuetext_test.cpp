#include "qoxut_valuetext.h"

#include <gtest/gtest.h>

#include <climits>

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
    for (auto [text, radix, expected, rest] : cases) {
        SCOPED_TRACE(text);
        int value = 0;
        EXPECT_EQ(ValueText::parseInt(&text, &value, radix), expected == 0);
        EXPECT_EQ(value, expected);
        EXPECT_EQ(text, rest);
    }
}

TEST(ValueText, keepsEachTypeWithinItsBounds) {
    std::string_view text = "-327689223372036854775808";
    short narrow = 0;
    int64_t wide = 0;
    EXPECT_EQ(ValueText::parseShort(&text, &narrow), 0);
    EXPECT_EQ(ValueText::parseInt64(&text, &wide), 0);
    EXPECT_EQ(narrow, SHRT_MIN);
    EXPECT_EQ(wide, 922337203685477580);
    EXPECT_EQ(text, "8");
}
