/*
 * Compares the printed text character by character. The first test nests a Point in a block and
 * varies level and spaces, including the greatest and smallest int. The second prints one value of
 * each kind on a single line.
 */
#include "qorim_printer.h"

#include <gtest/gtest.h>

#include <climits>
#include <sstream>

using Tarnwell::qorim::Printer;

namespace {

struct Point {
    int d_x;
    void print(std::ostream& stream, int level, int spacesPerLevel) const {
        const Printer printer(&stream, level, spacesPerLevel);
        printer.start();
        printer.printAttribute("x", d_x);
        printer.end();
    }
};

// The optional without a value is there to show that it prints as NULL and still ends its line.
std::string print(int level, int spacesPerLevel) {
    std::ostringstream stream;
    const Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("text", std::string("a"));
    printer.printAttribute("point", Point{7});
    printer.printAttribute("none", std::optional<int>());
    printer.end();
    return stream.str();
}

}  // namespace

TEST(Printer, laysOutBlocksWithinBlocks) {
    // For level 1 and 4 spaces: attributes at 8 blanks, the x of the inner block at 12, and the
    // closing brackets at 8 and 4.
    const std::string lines =
        "        text = \"a\"\n        point = [\n            x = 7\n        ]\n        none = NULL\n    ]\n";
    EXPECT_EQ(print(1, 4), "    [\n" + lines);
    EXPECT_EQ(print(-1, 4), "[\n" + lines);
    EXPECT_EQ(print(0, -1), "[ text = \"a\" point = [ x = 7 ] none = NULL ]");
    // Both numbers are bounded to 1000 and their product is cut to maxBlanks, so the bracket comes
    // after exactly that many blanks.
    EXPECT_EQ(print(INT_MAX, INT_MAX).find('['), size_t{Tarnwell::qorim::maxBlanks});
    // The negative level suppresses the first indentation, and at level 0 there is none, so both
    // texts agree.
    EXPECT_EQ(print(INT_MIN, INT_MIN), print(0, -1));
}

TEST(Printer, printsEveryKindOfValue) {
    std::ostringstream stream;
    const Printer printer(&stream, 0, -1);
    const char* const null = nullptr;
    printer.printAttribute("a", 'x');
    printer.printAttribute("b", '\t');
    printer.printAttribute("c", '\xe4');
    printer.printAttribute("d", '\0');
    printer.printAttribute("e", true);
    printer.printAttribute("f", null);
    printer.printAttribute("g", static_cast<const void*>(nullptr));
    printer.printAttribute("h", reinterpret_cast<const void*>(0xab));
    // An empty name leaves out the equals sign too. The number has to go through std::to_string,
    // as a stream would write a uint8_t as a character.
    printer.printAttribute("", uint8_t{5});
    EXPECT_EQ(stream.str(), " a = 'x' b = '\\t' c = 0xe4 d = '\\0' e = true f = NULL g = NULL h = 0xab 5");
}
