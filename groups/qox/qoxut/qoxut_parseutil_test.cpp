#include "qoxut_parseutil.h"

#include <gtest/gtest.h>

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

TEST(ParseUtil, readsTheWidestNumbers) {
    std::string_view text = "-92233720368547758080";
    int64_t value = 0;
    EXPECT_EQ(ParseUtil::parseSigned(&text, &value, 10, INT64_MIN, INT64_MAX), 0);
    EXPECT_EQ(value, INT64_MIN);
    EXPECT_EQ(text, "0");

    text = "3w5e11264SGSFz";
    uint64_t magnitude = 0;
    EXPECT_EQ(ParseUtil::parseUnsigned(&text, &magnitude, 36, UINT64_MAX), 0);
    EXPECT_EQ(magnitude, UINT64_MAX);
    EXPECT_EQ(text, "z");
}
