/*
 * Compares the formatter's whole output for short documents: how each mode wraps data, where
 * comments go, and what a reset forgets.
 */
#include "qutxml_formatter.h"

#include <gtest/gtest.h>

using namespace Tarnwell::qutxml;

namespace {

TEST(Formatter, WrapsDataAsItsElementSays) {
    const struct {
        Formatter::WhitespaceMode mode;
        int wrapColumn;
        const char* text;
    } CASES[] = {
        {Formatter::e_KEEP_ON_LINE, 14, "  <a>one two three</a>\n"},
        {Formatter::e_WRAP, 14, "  <a>one two\nthree</a>\n"},
        {Formatter::e_WRAP_INDENTED, 14, "  <a>one two\n    three\n  </a>\n"},
        {Formatter::e_NEW_LINE_INDENTED, 14, "  <a>\n    one two\n    three\n  </a>\n"},
        {Formatter::e_NEW_LINE_INDENTED, -1, "<a>one two three</a>"},
    };
    for (const auto& [mode, wrapColumn, expected] : CASES) {
        std::string text;
        // The -2 counts by its absolute value, so the tag at level 1 stands at column 2 and
        // indented data at 4. On one line neither matters.
        Formatter formatter(&text, 1, -2, wrapColumn);
        formatter.openElement("a", mode);
        for (const char* word : {"one", "two", "three"}) formatter.addData(word, true);
        formatter.closeElement("a");
        EXPECT_EQ(text, expected);
    }
}

TEST(Formatter, WritesComments) {
    std::string text;
    Formatter formatter(&text, 0, 2, 80);
    formatter.openElement("a");
    // The column is 3 behind the start tag, not 0, so an unforced comment stays beside it.
    formatter.addComment("beside", false);
    EXPECT_EQ(formatter.addValidComment("below", true, true), 0);
    EXPECT_EQ(formatter.addValidComment("a--b", true), 1);
    EXPECT_EQ(formatter.addValidComment("a-", true, true), 1);
    EXPECT_EQ(text, "<a> <!-- beside -->\n  <!--below-->\n");
}

TEST(Formatter, StartsAfreshAfterAnUnfinishedDocument) {
    std::string text;
    Formatter formatter(&text, 0, 2, 80);
    formatter.openElement("a");
    // reset() doesn't touch the output, so the test empties it. The open "a" is forgotten, which
    // puts "b" at column 0.
    text.clear();
    formatter.reset();
    formatter.addHeader("US-ASCII");
    formatter.openElement("b");
    formatter.closeElement("b");
    EXPECT_EQ(text, "<?xml version=\"1.0\" encoding=\"US-ASCII\" ?>\n<b/>\n");
}

}  // namespace
