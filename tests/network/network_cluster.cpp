#include "network_cluster.h"

#include <istream>

#include "network_metadata.h"

namespace Tarnwell::network {

Settings Cluster::instance(const std::string& id) {
    Settings settings;
    settings.instanceId = id;
    settings.features += "CLUSTER_INFO_SUPPORTED: 1\r\n";
    return settings;
}

Cluster::Cluster(Server* server) : d_server(*server), d_port(server->port()) {
    server->subject<Metadata>().define(definitionOf("apiclstr"));
    server->subject<Streams>().addSource(this);
    server->addCommand("join CLUSTER", "becomes a member of a cluster", [this](std::istream& arguments, std::ostream&) {
        if (std::string name; arguments >> name) join(name);
    });
    server->addCommand("leave", "leaves its cluster", [this](std::istream&, std::ostream&) { leave(); });
    server->addCommand("garble", "tells of an instance without a port, in a cluster without a name",
                       [this](std::istream&, std::ostream&) {
                           send({{}, {{"nobody", "127.0.0.1", {}}}, {}});
                       });
}

ClusterInstance Cluster::self() const {
    return run([&] { return ClusterInstance{d_server.settings().instanceId, "127.0.0.1", d_port}; });
}

void Cluster::announcePort(int port) {
    run([&] { d_port = port; });
}

std::vector<Cluster*> Cluster::members() const {
    std::vector<Cluster*> members;
    for (Server* const server : Server::all()) {
        Cluster& other = server->subject<Cluster>();
        if (!d_name.empty() && other.d_name == d_name) members.push_back(&other);
    }
    return members;
}

void Cluster::join(const std::string& name) {
    run([&] {
        leave();
        d_name = name;
        for (const Cluster* member : members()) member->send({d_name, {self()}, {}});
    });
}

void Cluster::leave() {
    run([&] {
        for (const Cluster* member : members()) member->send({d_name, {}, {self()}});
        d_name.clear();
    });
}

void Cluster::greetWith(const ClusterInfo& info) {
    run([&] { d_greeting = info; });
}

void Cluster::send(const ClusterUpdate& update) const {
    run([&] {
        for (const auto& [handle, stream] : d_subscribers) stream.send(Tick::schemaBased(UPDATE, update));
    });
}

void Cluster::open(const Stream&, Verdict verdict) {
    verdict(d_name.empty() ? std::optional(Streams::error("Not in a cluster")) : std::nullopt);
}

void Cluster::start(const Stream& stream) {
    d_subscribers[stream.handle] = stream;
    ClusterInfo info{d_name, {}};
    for (const Cluster* member : members()) info.instances.push_back(member->self());
    stream.send(Tick::schemaBased(INFO, d_greeting.value_or(info)));
}

}  // namespace Tarnwell::network
