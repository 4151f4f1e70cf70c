// What both ends of a new connection tell each other about themselves, in CONNECTASK and CONNECTGRANT messages.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

namespace Tarnwell::apimsg {

struct ConnectHandshakeMessage {
    enum Signal { e_ASK = 1, e_GRANT = 16 };

    uint32_t pid = 0;
    uint32_t kavmuxSignal = 0;
    uint32_t serialNumber = 0;
    uint32_t productType = 0;
    std::string features;

    // 0, or a negative number and no change: -1 for too few bytes, -2 for a part of the features' length, -3 for a part
    // of the features. No bytes at all are an empty record.
    [[nodiscard]] int load(const char* bytes, int length);

    // The number of bytes written; 0 where they don't fit.
    [[nodiscard]] int store(char* buffer, int capacity) const;

    std::ostream& print(std::ostream& stream) const;

    bool operator==(const ConnectHandshakeMessage&) const = default;
};

}  // namespace Tarnwell::apimsg
