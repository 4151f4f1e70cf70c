// The settings of a channel pool, and of each connection that it opens.
#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "qavso_ipv4address.h"
#include "qavso_socketoptions.h"
#include "qavso_streamsocket.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qavmt {

struct ReadDataPolicy {
    enum Enum {
        GREEDY,      // reads until nothing is left
        ROUND_ROBIN  // reads once, then lets the other channels of the thread have their turn
    };

    static const char* toString(int value);
    // 0, or -1 for an unknown name or number.
    [[nodiscard]] static int fromString(Enum* result, std::string_view text);
    [[nodiscard]] static int fromInt(Enum* result, int number);
    static std::ostream& print(std::ostream& stream, int value, int level = 0, int spacesPerLevel = 4);
};

struct ChannelPoolConfiguration {
    int maxConnections = 1024;
    int maxThreads = 1;
    int writeQueueLowWater = 0;           // bytes
    int writeQueueHighWater = 1'048'576;  // bytes
    double readTimeout = 30;              // seconds; 0: none
    double metricsInterval = 30;          // seconds
    int minOutgoingMessageSize = 1;
    int typOutgoingMessageSize = 1;
    int maxOutgoingMessageSize = 1'048'576;
    int minIncomingMessageSize = 1;  // that a channel collects before it first delivers
    int typIncomingMessageSize = 1;
    int maxIncomingMessageSize = 1024;  // the size of the buffers that are read into
    int threadStackSize = 1'048'576;
    std::string threadName;
    bool addManagerIndexToThreadName = false;
    bool collectTimeMetrics = true;
    ReadDataPolicy::Enum readDataPolicy = ReadDataPolicy::GREEDY;

    struct AttributeInfo {
        int id;
        const char* name;
    };
    // None for other numbers than 1 to 17, and for unknown names, whose case doesn't matter.
    static std::optional<AttributeInfo> lookupAttributeInfo(int id);
    static std::optional<AttributeInfo> lookupAttributeInfo(std::string_view name);

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    bool operator==(const ChannelPoolConfiguration&) const = default;
};

struct ConnectOptions {
    enum ResolutionMode { RESOLVE_AT_CONNECT, RESOLVE_PER_ATTEMPT };

    using Server = std::variant<std::monostate, qavso::Endpoint, qavso::IPv4Address>;

    Server serverEndpoint;
    int numAttempts = 1;         // 0: until it succeeds
    qors::TimeInterval timeout;  // of an attempt, and from the start of one to the next
    bool enableRead = true;      // as soon as the channel is up
    bool allowHalfOpenConnections = false;
    bool alwaysEnqueue = false;  // only the channel's own thread writes to the socket
    int resolutionMode = RESOLVE_AT_CONNECT;
    std::optional<qavso::SocketOptions> socketOptions;
    std::optional<qavso::IPv4Address> localAddress;
    std::unique_ptr<qavso::StreamSocket>* socketPtr = nullptr;  // where the first attempt takes its socket from

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
};

struct ListenOptions {
    qavso::IPv4Address serverAddress;
    int backlog = 1;
    std::optional<qors::TimeInterval> timeout;  // after which nobody's coming is reported
    bool enableRead = true;
    bool allowHalfOpenConnections = false;
    bool alwaysEnqueue = false;
    qavso::SocketOptions socketOptions;

    static constexpr int CONFLICTING_REUSE = -11;

    // None when the socket options, if there are any, say otherwise about reusing the address.
    static std::optional<ListenOptions> make(const qavso::IPv4Address& address, int backlog, bool reuseAddress,
                                             const qavso::SocketOptions* socketOptions);

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
};

// The values on one line, without their names.
std::ostream& operator<<(std::ostream& stream, const ConnectOptions& options);
std::ostream& operator<<(std::ostream& stream, const ListenOptions& options);

}  // namespace Tarnwell::qavmt
