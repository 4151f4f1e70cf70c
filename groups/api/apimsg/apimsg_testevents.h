// For tests: subscription data from and as hexadecimal words.
#pragma once

#include <string>
#include <vector>

#include "apimsg_selfdesceventformatter.h"

namespace Tarnwell::apimsg {

// "0A0B0C0D 0E0F"
inline std::string toWords(std::string_view bytes) {
    std::string text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        if (i > 0 && i % 4 == 0) text += ' ';
        for (const int shift : {4, 0}) text += "0123456789ABCDEF"[bytes[i] >> shift & 0xF];
    }
    return text;
}

// Blanks may stand anywhere.
inline std::string fromWords(std::string text) {
    std::erase(text, ' ');
    std::string bytes;
    for (size_t i = 0; i < text.size(); i += 2) bytes += static_cast<char>(std::stoi(text.substr(i, 2), nullptr, 16));
    return bytes;
}

// An event of stream 5 at time 9, from its twelfth byte on.
inline std::string eventFromWords(const std::string& text) { return fromWords("00000000 00000005 00000009" + text); }

inline std::string bytesOf(SelfDescEventFormatter builder) { return std::string(builder.event().bytes()); }

inline std::string payloadOf(const std::vector<std::string>& events) {
    std::string payload(8, '\0');
    qors::storeBigEndian<uint32_t>(&payload[4], static_cast<uint32_t>(events.size()));
    for (const std::string& event : events) payload += event;
    return payload;
}

}  // namespace Tarnwell::apimsg
