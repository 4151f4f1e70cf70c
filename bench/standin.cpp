/*
 * Runs a simulated server in a process of its own. That process builds the server, lets prepare
 * set it up, and only then stores the port, for which the constructor waits in the first process.
 * act runs after that, and may use takeOver() or sendPaced() to write to the client's socket
 * directly; then the process pauses.
 */
#include "standin.h"

#include "network_cluster.h"

namespace bench {

using namespace Tarnwell;

StandIn::StandIn(const Script& prepare, const Script& act, const std::string& instanceId, const std::string& cluster)
    : d_process([&] {
          // Drops descriptors inherited from the benchmark, which would otherwise stay open here.
          closefrom(STDERR_FILENO + 1);
          network::Settings settings = cluster.empty() ? network::Settings() : network::Cluster::instance(instanceId);
          settings.instanceId = instanceId;
          settings.recordsPackets = false;
          network::Server server(settings);
          if (!cluster.empty()) server.subject<network::Cluster>().join(cluster);
          if (prepare) prepare(server);
          d_port->store(server.port());
          if (act) act(server);
          pause();
      }) {
    while (port() == 0) usleep(1000);
}

void StandIn::takeOver(network::Server& server, const std::function<void(int socket)>& use) {
    // A listening socket has no peer, so getpeername() rules it out; the local port rules out
    // other connections.
    const auto isOfClient = [&](int socket) {
        sockaddr_in address{};
        socklen_t length = sizeof address;
        auto* const generic = reinterpret_cast<sockaddr*>(&address);
        return getpeername(socket, generic, &length) == 0 && getsockname(socket, generic, &length) == 0 &&
               ntohs(address.sin_port) == server.port();
    };
    network::run([&] {
        for (int socket = 0; socket < 100; ++socket) {
            if (isOfClient(socket)) return use(socket);
        }
    });
}

void StandIn::sendPaced(network::Server& server, std::string_view packets, int64_t numPackets, Pace* pace) {
    while (pace->numWanted == 0) usleep(1000);  // the client has read all that the server has said
    takeOver(server, [&](int socket) { bench::sendPaced(socket, packets, numPackets, pace); });
}

}  // namespace bench
