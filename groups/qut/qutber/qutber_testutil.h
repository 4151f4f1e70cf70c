// Octets as tests show them: "30 80 00 00".
#pragma once

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <sstream>
#include <string>
#include <string_view>

namespace Tarnwell::qutber {

inline std::string toHex(std::string_view octets) {
    std::string digits;
    for (const unsigned char octet : octets) {
        char text[4];
        std::snprintf(text, sizeof text, "%s%02X", digits.empty() ? "" : " ", octet);
        digits += text;
    }
    return digits;
}

// Of pairs of hexadecimal digits; whatever else stands between them is skipped.
inline std::string fromHex(std::string_view text) {
    std::string digits, octets;
    std::ranges::copy_if(text, std::back_inserter(digits), [](char each) { return std::isxdigit(each); });
    for (size_t i = 0; i < digits.size(); i += 2)
        octets += static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
    return octets;
}

}  // namespace Tarnwell::qutber
