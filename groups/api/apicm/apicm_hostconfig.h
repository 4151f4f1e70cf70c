// One server, and how a connection to it is set up.
#pragma once

#include <optional>
#include <string>

#include "qenat_type.h"

namespace Tarnwell::apicm {

enum class Direction { CLIENT, SERVER };
constexpr std::array<std::string_view, 2> enumerators(Direction) { return {"CLIENT", "SERVER"}; }

struct KeepAlive {
    bool disable = false;  // the socket's own keep-alive
    int sendAliveTimeout = 0;
    int recvAliveTimeout = 0;
    int inactivityInterval = 10000;
    int aliveResponseTmout = 3000;
    int inactivityRetries = 0;

    ATTRIBUTES(KeepAlive) = {ATTRIBUTE(disable),
                             ATTRIBUTE(sendAliveTimeout),
                             ATTRIBUTE(recvAliveTimeout),
                             ATTRIBUTE(inactivityInterval),
                             ATTRIBUTE(aliveResponseTmout),
                             ATTRIBUTE(inactivityRetries)};
};

struct ConnectionParameters {
    std::string features;  // offered to the server
    KeepAlive keepAlive;
    Direction direction{};
    int negotiationTimeout = 10;   // seconds, for all that follows the TCP connection
    int sslHandshakeTimeout = 10;  // seconds
    bool supportSsl = false;       // wait for the server's decision on TLS

    ATTRIBUTES(ConnectionParameters) = {
        ATTRIBUTE(features),           ATTRIBUTE(keepAlive),           ATTRIBUTE(direction),
        ATTRIBUTE(negotiationTimeout), ATTRIBUTE(sslHandshakeTimeout), ATTRIBUTE(supportSsl)};
};

struct HostConfig {
    std::string name;  // in log lines
    std::string host;  // name or address
    int port = 0;
    int siteId = 0;
    int priority = 0;
    ConnectionParameters connectionParameters;

    ATTRIBUTES(HostConfig) = {ATTRIBUTE(name),   ATTRIBUTE(host),     ATTRIBUTE(port),
                              ATTRIBUTE(siteId), ATTRIBUTE(priority), ATTRIBUTE(connectionParameters)};
};

struct Backoff {
    double initialBackoffSec = 0.5;
    double maxBackoffSec = 180;

    ATTRIBUTES(Backoff) = {ATTRIBUTE(initialBackoffSec), ATTRIBUTE(maxBackoffSec)};
};

struct ConnectionLimits {
    int minConnections = 0;
    int maxOutstanding = 0;
    int desiredConnections = -1;

    ATTRIBUTES(ConnectionLimits) = {ATTRIBUTE(minConnections), ATTRIBUTE(maxOutstanding),
                                    ATTRIBUTE(desiredConnections)};
};

struct TaskHost {
    std::optional<std::string> task;
    std::optional<std::string> host;

    ATTRIBUTES(TaskHost) = {ATTRIBUTE(task), ATTRIBUTE(host)};
};

}  // namespace Tarnwell::apicm
