// A server of the simulated network in a process of its own, for benchmarks of the shared library:
//
//     const StandIn server([](network::Server& server) { server.subject<network::Streams>().answerInParts(1); });
//     zrkapi_SessionOptions_setServerPort(options, server.port());
#pragma once

#include <functional>

#include "process.h"

namespace Tarnwell::network {
class Server;
}

namespace bench {

class StandIn {
public:
    // Both run in the server's process: the first before its port is known, the second after that. An instance id
    // makes it route subscriptions; with the name of a cluster it has the cluster service too.
    using Script = std::function<void(Tarnwell::network::Server&)>;
    explicit StandIn(const Script& prepare, const Script& act = nullptr, const std::string& instanceId = "",
                     const std::string& cluster = "");

    unsigned short port() const { return static_cast<unsigned short>(d_port->load()); }

    // For a script: the server falls silent, and the function gets the socket of its one client.
    static void takeOver(Tarnwell::network::Server& server, const std::function<void(int socket)>& use);

    // For a script: the server falls silent, and packets go straight to the socket of its one client.
    static void sendPaced(Tarnwell::network::Server& server, std::string_view packets, int64_t numPackets, Pace* pace);

private:
    const Shared<std::atomic<int>> d_port;
    const Process d_process;
};

}  // namespace bench
