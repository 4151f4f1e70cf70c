/*
 * Compares the exact text that the printing functions and NullableValue write to a string stream,
 * down to each blank. Small helpers run a function on a fresh stream and return what it wrote.
 */
#include "qenb_print.h"

#include <gtest/gtest.h>

#include <sstream>

#include "qenb_nullablevalue.h"

using namespace Tarnwell::qenb;

namespace {

// Default arguments are lost when a function is passed as a pointer, so callers must give all of
// them.
template <class Function, class... Arguments>
std::string textOf(Function function, const Arguments&... arguments) {
    std::ostringstream stream;
    function(stream, arguments...);
    return stream.str();
}

// Apart from textOf, because hexDump is overloaded and its type couldn't be deduced there.
std::string dump(std::initializer_list<std::string_view> segments) {
    std::ostringstream stream;
    Print::hexDump(stream, {segments.begin(), segments.size()});
    return stream.str();
}

}  // namespace

TEST(Print, indentsByLevel) {
    EXPECT_EQ(textOf(Print::indent, 2, -4), std::string(8, ' '));
    EXPECT_EQ(textOf(Print::indent, 3, 25), std::string(75, ' '));
    EXPECT_EQ(textOf(Print::indent, -1, 4), "");
    EXPECT_EQ(textOf(PrintUtil::newlineAndIndent, -2, 4), "\n        ");
    EXPECT_EQ(textOf(PrintUtil::newlineAndIndent, 2, -1), " ");
}

TEST(Print, escapesWhatCannotBePrinted) {
    using namespace std::string_view_literals;
    // The sv suffix keeps what follows the NUL. The lone backslash stays single, as its escaping
    // is off.
    EXPECT_EQ(textOf(Print::printString, "a\nb\\\xFF\0~"sv, false), "a\\x0Ab\\\\xFF\\x00~");
    EXPECT_EQ(textOf(Print::printString, "\\a\\"sv, true), "\\\\a\\\\");
    EXPECT_EQ(textOf(Print::singleLineHexDump, "\0\xAB"sv), "00AB");
    // More than the 256 bytes that the function converts in one round.
    const std::string text = textOf(Print::singleLineHexDump, std::string(300, 'A'));
    EXPECT_EQ(text.size(), 600u);
    EXPECT_EQ(text.find_first_not_of("41"), std::string::npos);
}

TEST(Print, dumpsLinesOfSixteenBytes) {
    const std::string first = "     0:   30313233 34353637 3839410A 434445FF     |0123456789A.CDE.|\n";
    const std::string second = "    16:   47                                      |G               |\n";
    EXPECT_EQ(dump({"0123456789A\nCDE\xFF"}), first);
    EXPECT_EQ(dump({"0123456789A\nCDE\xFFG"}), first + second);
    EXPECT_EQ(dump({"", "0123456789", "", "A\nCDE\xFFG", ""}), first + second);
    EXPECT_EQ(dump({std::string(1'000'001, 'x')}).substr(69 * 62500, 12), "1000000:   7");
    EXPECT_EQ(dump({}), "");
}

TEST(NullableValue, printsItsValueBareOrNull) {
    NullableValue<std::string> text;
    EXPECT_TRUE(text.isNull());
    EXPECT_EQ(textOf([&](std::ostream& stream) { text.print(stream, 1, 4); }), "    NULL\n");
    text.makeValue() += "replaced";
    // Starts again from an empty string, so "replaced" is gone.
    text.makeValue() += "abcdef";
    EXPECT_EQ(textOf([&](std::ostream& stream) { text.print(stream, 1, 4); }), "    abcdef\n");
    text.makeValue("x");
    EXPECT_EQ(*text, "x");
    text = NullableValue<std::string>();
    EXPECT_TRUE(text.isNull());

    std::ostringstream stream;
    // The operator passes -1 spaces per level, which leaves out the newlines.
    stream << NullableValue<bool>(true) << ' ' << NullableValue<int>() << ' '
           << NullableValue<std::vector<char>>({'a', '\n'}) << ' ' << NullableValue<double>(0.5);
    EXPECT_EQ(stream.str(), "1 NULL \"a\\x0A\" 0.5");
}
