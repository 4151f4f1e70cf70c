#include "network_siblings.h"

#include <istream>

#include "network_cluster.h"

namespace Tarnwell::network {

Siblings::Siblings(Server* server) {
    server->addCommand("server PORT [ID [CLUSTER]]", "starts another server, also as an instance of a cluster",
                       std::bind_front(&Siblings::start, this));
    server->addCommand("stop PORT", "ends that server", [this](std::istream& arguments, std::ostream&) {
        if (int port = 0; arguments >> port) d_servers.erase(port);
    });
    server->addCommand("at PORT COMMAND", "tells that server", [this](std::istream& arguments, std::ostream& output) {
        int port = 0;
        std::string command;
        std::getline(arguments >> port, command);
        output << (d_servers.contains(port) ? d_servers.at(port)->obey(command) : "No such server\n");
    });
}

void Siblings::start(std::istream& arguments, std::ostream& output) {
    int port = 0;
    std::string id, cluster;
    arguments >> port >> id >> cluster;
    Settings settings = id.empty() ? Settings() : Cluster::instance(id);
    settings.port = port;
    settings.recordsPackets = false;
    auto server = std::make_unique<Server>(settings);
    server->obey("feed 5");
    if (!cluster.empty()) server->subject<Cluster>().join(cluster);
    port = server->port();
    d_servers[port] = std::move(server);
    output << "Another server listens on port " << port << '\n';
}

}  // namespace Tarnwell::network
