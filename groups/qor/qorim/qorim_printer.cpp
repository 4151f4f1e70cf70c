/*
 * Writes the brackets, indentation and line ends of a block, and the texts, characters and
 * addresses in it. A caller uses start, then the attributes, then end: the brackets stand at
 * d_level and the attributes one level deeper. Negative spaces per level choose the layout on one
 * line, where a single blank precedes each attribute and the closing bracket, and endLine writes
 * nothing. All indentation passes through writeBlanks, which limits it.
 */
#include "qorim_printer.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstdlib>

namespace Tarnwell::qorim {

namespace {

// Applications may pass any numbers. Greater ones indent no further, and would overflow.
int bounded(int number) { return std::clamp(number, -maxBlanks, maxBlanks); }

}  // namespace

// The numbers are bounded before std::abs, which would overflow for INT_MIN. The sign of the level
// survives only in d_suppressInitialIndentation, that of the spaces in d_spacesPerLevel itself.
Printer::Printer(std::ostream* stream, int level, int spacesPerLevel)
    : d_stream(stream),
      d_level(std::abs(bounded(level))),
      d_spacesPerLevel(bounded(spacesPerLevel)),
      d_suppressInitialIndentation(level < 0) {}

void Printer::start(bool suppressBracket) const {
    // The first line is indented even in the layout on one line, hence the absolute value: level 2
    // with -4 spaces gives 8 blanks.
    if (!d_suppressInitialIndentation) writeBlanks(*d_stream, int64_t{d_level} * std::abs(d_spacesPerLevel));
    if (suppressBracket) return;
    *d_stream << '[';
    endLine();
}

void Printer::end(bool suppressBracket) const {
    if (!suppressBracket) {
        printClosingIndentation();
        *d_stream << ']';
    }
    endLine();
}

// At level 1 with 4 spaces an attribute gets 8 blanks, and the closing bracket 4.
void Printer::printIndentation() const {
    writeBlanks(*d_stream, d_spacesPerLevel < 0 ? 1 : (int64_t{d_level} + 1) * d_spacesPerLevel);
}

void Printer::printClosingIndentation() const {
    writeBlanks(*d_stream, d_spacesPerLevel < 0 ? 1 : int64_t{d_level} * d_spacesPerLevel);
}

void Printer::endLine() const {
    if (d_spacesPerLevel >= 0) *d_stream << '\n';
}

void Printer::printText(std::string_view text) const {
    *d_stream << '"' << text << '"';
    endLine();
}

void Printer::printCharacter(char value) const {
    switch (value) {
        case '\t':
            *d_stream << "'\\t'";
            break;
        case '\n':
            *d_stream << "'\\n'";
            break;
        case '\0':
            *d_stream << "'\\0'";
            break;
        default: {
            // Where char is signed, the byte e4 would otherwise be negative and not come out as
            // 0xe4.
            const auto code = static_cast<unsigned char>(value);
            if (code >= ' ' && code <= '~') {
                *d_stream << '\'' << value << '\'';
            } else {
                // Two digits suffice for 255, which is ff. Codes below 16 get one digit, as in
                // 0x1.
                char hexadecimal[2];
                const auto end = std::to_chars(hexadecimal, hexadecimal + 2, code, 16).ptr;
                *d_stream << "0x" << std::string_view(hexadecimal, end - hexadecimal);
            }
        }
    }
    endLine();
}

void Printer::printAddress(const void* address) const {
    if (address) {
        // Two digits for each byte, so that the greatest address fits and the conversion can't
        // fail.
        char hexadecimal[2 * sizeof address];
        const auto end =
            std::to_chars(hexadecimal, hexadecimal + sizeof hexadecimal, reinterpret_cast<uintptr_t>(address), 16).ptr;
        *d_stream << "0x" << std::string_view(hexadecimal, end - hexadecimal);
    } else {
        *d_stream << "NULL";
    }
    endLine();
}

void writeBlanks(std::ostream& stream, int64_t count) {
    count = std::min<int64_t>(count, maxBlanks);
    static constexpr std::string_view blanks = "                                      ";
    // Writes the blanks in pieces, the last one cut to what remains. A count of 0 or less writes
    // nothing.
    for (; count > 0; count -= int64_t(blanks.size())) {
        stream << blanks.substr(0, size_t(std::min<int64_t>(count, int64_t(blanks.size()))));
    }
}

}  // namespace Tarnwell::qorim
