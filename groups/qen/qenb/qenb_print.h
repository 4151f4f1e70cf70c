// Pieces of printed forms: indentation, bytes with escapes, hexadecimal dumps. Levels and spaces per level are those of
// qorim::Printer. Every function returns its stream.
#pragma once

#include <ostream>
#include <span>
#include <string_view>
#include <vector>

#include "qorim_printer.h"

namespace Tarnwell::qenb {

struct Print {
    // Nothing for a negative level.
    static std::ostream& indent(std::ostream& stream, int level, int spacesPerLevel);

    // Bytes outside ' ' to '~' as \x and two digits.
    static std::ostream& printString(std::ostream& stream, std::string_view bytes, bool escapeBackslash = false);

    // Lines of 16 bytes: offset, hexadecimal digits, characters.
    static std::ostream& hexDump(std::ostream& stream, std::string_view bytes) { return hexDump(stream, {&bytes, 1}); }
    static std::ostream& hexDump(std::ostream& stream, std::span<const std::string_view> segments);

    static std::ostream& singleLineHexDump(std::ostream& stream, std::string_view bytes);

    static std::ostream& printPtr(std::ostream& stream, const void* address);
};

struct PrintUtil {
    // One blank instead where everything stands on one line.
    static std::ostream& newlineAndIndent(std::ostream& stream, int level, int spacesPerLevel);
};

struct PrintMethods {
    // The value as its stream writes it, bare, on a line of its own; a vector of bytes quoted and with escapes.
    template <class T>
    static std::ostream& print(std::ostream& stream, const T& value, int level = 0, int spacesPerLevel = 4);
};

template <class T>
std::ostream& PrintMethods::print(std::ostream& stream, const T& value, int level, int spacesPerLevel) {
    if (stream.bad()) return stream;
    if constexpr (qorim::Printable<T>) {
        value.print(stream, level, spacesPerLevel);
    } else {
        Print::indent(stream, level, spacesPerLevel);
        if constexpr (std::same_as<T, std::vector<char>>) {
            Print::printString(stream << '"', {value.data(), value.size()}) << '"';
        } else {
            stream << value;
        }
        if (spacesPerLevel >= 0) stream << '\n';
    }
    return stream;
}

}  // namespace Tarnwell::qenb
