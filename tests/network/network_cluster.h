// Servers as instances of clusters, and the service "//zrk/apiclstr" of apiclstr.xml, which tells of them:
//
//     Server first(Cluster::instance("p1")), second(Cluster::instance("p2"));
//     for (Server* server : {&first, &second}) server->subject<Cluster>().join("east");
#pragma once

#include "network_streams.h"

namespace Tarnwell::network {

// Whatever is left out is missing in the message.
struct ClusterInstance {
    std::optional<std::string> id;
    std::optional<std::string> ipaddress;
    std::optional<int> port;

    ATTRIBUTES(ClusterInstance) = {ATTRIBUTE(id), ATTRIBUTE(ipaddress), ATTRIBUTE(port)};
};

struct ClusterInfo {
    std::optional<std::string> name;
    std::vector<ClusterInstance> instances;

    ATTRIBUTES(ClusterInfo) = {ATTRIBUTE(name), ATTRIBUTE(instances)};
};

struct ClusterUpdate {
    std::optional<std::string> name;
    std::vector<ClusterInstance> instancesAdded;
    std::vector<ClusterInstance> instancesRemoved;

    ATTRIBUTES(ClusterUpdate) = {ATTRIBUTE(name), ATTRIBUTE(instancesAdded), ATTRIBUTE(instancesRemoved)};
};

class Cluster final : public Subject, Source {
public:
    static constexpr const char* NAME = "//zrk/apiclstr";
    static constexpr const char* TOPIC = "//zrk/apiclstr/cluster_update";
    enum Event { INFO = 1, UPDATE };

    static Settings instance(const std::string& id);  // of a server that offers the service

    explicit Cluster(Server* server);

    // The subscribers of all members are told. A server that is no member refuses new ones.
    void join(const std::string& name);
    void leave();

    ClusterInstance self() const;
    void announcePort(int port);  // from now on, in place of the server's own

    void greetWith(const ClusterInfo& info);       // new subscribers, in place of the truth
    void send(const ClusterUpdate& update) const;  // to this server's subscribers

private:
    bool has(const std::string& uts) const override { return uts == TOPIC; }
    void open(const Stream& stream, Verdict verdict) override;
    void start(const Stream& stream) override;
    void close(const Stream& stream) override { d_subscribers.erase(stream.handle); }

    std::vector<Cluster*> members() const;

    Server& d_server;
    std::string d_name;  // empty for none
    int d_port;
    std::optional<ClusterInfo> d_greeting;
    std::map<int64_t, Stream> d_subscribers;  // by handle
};

}  // namespace Tarnwell::network
