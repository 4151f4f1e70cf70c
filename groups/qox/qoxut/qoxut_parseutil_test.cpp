/*
 * Runs the readers of ParseUtil on short literals and compares both what they return and what they
 * leave unread. The remainder matters as much as the result, since the next reader starts there.
 */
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
    // The structured binding copies each case, so text can be moved on while the table stays as it
    // is.
    for (auto [text, rest, result] : cases) {
        EXPECT_EQ(ParseUtil::skipWhiteSpace(&text), result);
        EXPECT_EQ(text, rest);
    }
}

TEST(ParseUtil, readsTheWidestNumbers) {
    // The last 0 would pass INT64_MIN, so it stays unread and the call still succeeds.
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

TEST(ParseUtil, readsEscapesAndQuotedCharacters) {
    const struct {
        std::string_view text;
        char character;  // 0: it fails
    } cases[] = {{"'a'", 'a'},     {R"('\'')", '\''}, {R"('\x41')", 'A'}, {R"('\101')", 'A'},
                 {R"('\777')", 0}, {R"('\q')", 0},    {"''", 0},          {"'a", 0}};
    // '\777' fails at the closing quote: octal 777 passes 255, so only \77 is read and a 7 is
    // left.
    for (auto [text, expected] : cases) {
        char character = 0;
        EXPECT_EQ(ParseUtil::parseQuotedChar(&text, &character), expected == 0);
        EXPECT_EQ(character, expected);
    }
    std::string text = R"(a\t\777\x\)";
    ParseUtil::unescape(&text);
    EXPECT_EQ(text, "a\t?7\\x\\");
}

TEST(ParseUtil, readsWords) {
    std::string_view text = "_a1 nUllnil";
    std::string identifier;
    EXPECT_EQ(
        ParseUtil::parseIdentifier(&text, &identifier) + ParseUtil::match(&text, " ") + ParseUtil::parseNull(&text), 0);
    // Of nil only the n matches NULL; it is taken although the match fails, which leaves il.
    EXPECT_EQ(ParseUtil::parseNull(&text), 1);
    EXPECT_EQ(identifier + std::string(text), "_a1il");
    EXPECT_FALSE(ParseUtil::isIdentifier("1a") || ParseUtil::isIdentifier("a-") || ParseUtil::isIdentifier(""));
}
