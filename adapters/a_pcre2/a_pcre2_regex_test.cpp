#include "a_pcre2_regex.h"

#include <gmock/gmock.h>

using Tarnwell::a_pcre2::RegEx;
using testing::ElementsAre;
using testing::Pair;

namespace {

RegEx prepared(const char* pattern, uint32_t flags = 0) {
    RegEx regex;
    EXPECT_EQ(regex.prepare(nullptr, nullptr, pattern, flags), 0);
    return regex;
}

}  // namespace

TEST(RegEx, tellsServiceNamesFromOtherTexts) {
    const RegEx regex = prepared("^//[-_.a-zA-Z0-9]+/[-_.a-zA-Z0-9]+$", RegEx::dollarEndOnly);
    EXPECT_EQ(regex.match("//a-b.c/d_1"), 0);
    for (const char* text : {"", "a/b", "/a/b", "//a", "//a/", "///b", "//a b/c", "//a/b/c", "//a/b\n"}) {
        EXPECT_EQ(regex.match(text), -1) << text;
    }
}

TEST(RegEx, findsTheMatchAndItsGroups) {
    const RegEx regex = prepared("(?<key>[a-z]+)=([0-9]+)?(x)?");
    std::vector<RegEx::Range> groups;
    EXPECT_EQ(regex.match(&groups, "a=1;bcd=23", 4), 0);
    EXPECT_THAT(groups, ElementsAre(Pair(4, 6), Pair(4, 3), Pair(8, 2), Pair(std::string::npos, 0)));
    RegEx::Range whole;
    EXPECT_EQ(regex.match(&whole, std::string_view("  a=12", 5)), 0);
    EXPECT_THAT(whole, Pair(2, 3));
    EXPECT_EQ(regex.match(&whole, "a=1", 4), -1);
    EXPECT_EQ(regex.numSubpatterns(), 3);
    EXPECT_EQ(regex.subpatternIndex("key"), 1);
    EXPECT_EQ(regex.subpatternIndex("value"), -1);
}

TEST(RegEx, saysWhatIsWrongWithAPattern) {
    RegEx regex = prepared("a");
    std::string message;
    size_t offset = 0;
    EXPECT_EQ(regex.prepare(&message, &offset, "ab(c"), -1);
    EXPECT_FALSE(regex.isPrepared());
    EXPECT_NE(message, "");
    EXPECT_EQ(offset, 4);
    EXPECT_EQ(regex.prepare(&message, &offset, "ab(c)"), 0);
    EXPECT_EQ(regex.match("abc"), 0);
}

TEST(RegEx, givesUpAtItsLimit) { EXPECT_EQ(prepared("^(a|aa)+$").match(std::string(60, 'a') + "!"), 1); }
