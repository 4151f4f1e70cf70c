// Octets as tests show them: "30 80 00 00".
#pragma once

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

inline std::string fromHex(std::string_view digits) {
    std::string octets;
    std::istringstream stream{std::string(digits)};
    for (std::string octet; stream >> octet;) octets += static_cast<char>(std::stoi(octet, nullptr, 16));
    return octets;
}

}  // namespace Tarnwell::qutber
