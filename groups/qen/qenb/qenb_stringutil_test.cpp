/*
 * Checks comparison, trimming, search, change of case and copying, mostly with inputs at the
 * edges: bytes from 0x80 on, embedded NULs, empty texts and fields that are too short. The tables
 * hold the expected results beside the inputs, which are printed when a check fails.
 */
#include "qenb_stringutil.h"

#include <gtest/gtest.h>

#include "qorma_default.h"

using namespace Tarnwell;
using qenb::StringUtil;
using namespace std::string_view_literals;

TEST(StringUtil, comparesWithoutRegardToCase) {
    const struct {
        std::string_view a, b;
        // Two results, because the fold can reverse the order, as it does for "_" and "A".
        int byLowerCase, byUpperCase;
    } cases[] = {
        {"Content-Type", "content-type", 0, 0},
        {"ab", "ABC", -1, -1},
        {"abc", "AB", 1, 1},
        {"_", "A", -1, 1},
        {"\xE9", "z", 1, 1},
        {"\xE9", "\xC9", 1, 1},
        {"abc", "abc\0"sv, -1, -1},
        {"", "", 0, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(StringUtil::lowerCaseCmp(c.a, c.b), c.byLowerCase) << c.a << ' ' << c.b;
        // Swapped arguments must give the opposite sign.
        EXPECT_EQ(StringUtil::lowerCaseCmp(c.b, c.a), -c.byLowerCase) << c.a << ' ' << c.b;
        EXPECT_EQ(StringUtil::upperCaseCmp(c.a, c.b), c.byUpperCase) << c.a << ' ' << c.b;
        EXPECT_EQ(StringUtil::areEqualCaseless(c.a, c.b), c.byLowerCase == 0) << c.a << ' ' << c.b;
    }
}

TEST(StringUtil, trimsTheSixKindsOfWhiteSpace) {
    EXPECT_EQ(StringUtil::trim(" \t\v\fx y\r\n"), "x y");
    EXPECT_EQ(StringUtil::ltrim("  ab "), "ab ");
    EXPECT_EQ(StringUtil::rtrim(" ab  "), " ab");
    EXPECT_EQ(StringUtil::trim("   "), "");
    // Neither NUL nor 0xA0, the no-break space of Latin-1, is white space here.
    EXPECT_EQ(StringUtil::trim("\0\xA0"sv), "\0\xA0"sv);
}

TEST(StringUtil, findsPartsWithoutRegardToCase) {
    // An empty part is found at the start by the search from the front and at the end by the one
    // from the back.
    const struct {
        std::string_view text, part;
        size_t first, last;
    } cases[] = {
        {"aBcAbC", "bC", 1, 4},
        {"abc", "", 0, 3},
        {"abc", "abcd", std::string_view::npos, std::string_view::npos},
        {"", "", 0, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(StringUtil::findSubstringCaseless(c.text, c.part), c.first) << c.text << ' ' << c.part;
        EXPECT_EQ(StringUtil::findLastSubstringCaseless(c.text, c.part), c.last) << c.text << ' ' << c.part;
    }
    EXPECT_EQ(StringUtil::findSubstring("BbcbcB", "bc"), 1);
    // The "BC" at 5 doesn't count where case matters, so the last place is 3.
    EXPECT_EQ(StringUtil::findLastSubstring("BbcbcBC", "bc"), 3);
}

TEST(StringUtil, changesAndCopiesBytes) {
    // '[' comes right after 'Z' and tests the end of the range; 0xC9 is a letter in Latin-1 but
    // has no case here.
    std::string text = "aZ[\xC9";
    StringUtil::toLower(text);
    EXPECT_EQ(text, "az[\xC9");
    StringUtil::toUpper(text);
    EXPECT_EQ(text, "AZ[\xC9");

    // The span covers four of the five bytes, so the literal's NUL stays and the field can be
    // compared as a string.
    char field[] = "####";
    StringUtil::copyAndPad({field, 4}, "ab");
    EXPECT_STREQ(field, "ab  ");
    StringUtil::copyAndPad({field, 4}, "abcdef");
    EXPECT_STREQ(field, "abcd");

    EXPECT_EQ(StringUtil::boundedLength("abc", 10), 3);
    EXPECT_EQ(StringUtil::boundedLength(field, 2), 2);
    EXPECT_EQ(StringUtil::boundedLength(field, -1), 0);

    auto* const allocator = qorma::Default::defaultAllocator();
    // The second round has neither source nor allocator. Null means the default allocator, so the
    // same one can free both copies.
    for (const char* const source : {"abcdef", static_cast<const char*>(nullptr)}) {
        char* const copy = StringUtil::copy(source, 3, source ? allocator : nullptr);
        // Four bytes, to include the NUL at the end.
        EXPECT_EQ(std::string_view(copy, 4), source ? "abc\0"sv : "\0\0\0\0"sv);
        allocator->deallocate(copy);
    }
}
