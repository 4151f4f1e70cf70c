// Bytes as pairs of hexadecimal digits, for printing.
#pragma once

#include <ostream>
#include <string_view>

namespace Tarnwell::apimsg {

// The separator follows every byte.
inline void writeHexadecimal(std::ostream& stream, std::string_view bytes, std::string_view separator = "") {
    static constexpr char digits[] = "0123456789ABCDEF";
    for (const char byte : bytes) stream << digits[byte >> 4 & 15] << digits[byte & 15] << separator;
}

}  // namespace Tarnwell::apimsg
