// What may be set on a socket before it is used.
#pragma once

#include <iosfwd>
#include <optional>

namespace Tarnwell::qavso {

struct LingerOptions {
    int timeout = 0;  // seconds
    bool lingerFlag = false;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    friend bool operator==(const LingerOptions&, const LingerOptions&) = default;
};

std::ostream& operator<<(std::ostream& stream, const LingerOptions& options);  // "[ 5 true ]"

// What is not set stays as the system has it.
struct SocketOptions {
    std::optional<bool> debugFlag;
    std::optional<bool> allowBroadcasting;
    std::optional<bool> reuseAddress;
    std::optional<bool> keepAlive;
    std::optional<bool> bypassNormalRouting;
    std::optional<LingerOptions> linger;
    std::optional<bool> leaveOutOfBandDataInline;
    std::optional<int> sendBufferSize;
    std::optional<int> receiveBufferSize;
    std::optional<int> minimumSendBufferSize;
    std::optional<int> minimumReceiveBufferSize;
    std::optional<int> sendTimeout;     // milliseconds
    std::optional<int> receiveTimeout;  // milliseconds
    std::optional<bool> tcpNoDelay;

    // In this order. 0, or -1 at the first one that the system refuses; those before it stay in effect.
    [[nodiscard]] static int apply(int handle, const SocketOptions& options);

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    friend bool operator==(const SocketOptions&, const SocketOptions&) = default;
};

}  // namespace Tarnwell::qavso
