// Two servers of the simulated network, which a session reaches without sockets. Nothing travels by itself: what the
// session sends waits until it is served, and what it is to hear until it is delivered. All but the transports'
// functions are called on the network's thread.
#pragma once

#include "network_packet.h"
#include "zrkapi_platformproxy.h"

namespace Tarnwell::hostile {

class Servers : public PlatformProxyFactory {
public:
    // The servers are 0 and 1, at the ports 1 and 2.
    enum Kind { ANONYMOUS, NAMED, MIXED, CLUSTERED, NUM_KINDS };

    explicit Servers(Kind kind);
    ~Servers() override;

    std::shared_ptr<PlatformProxy> create(const PlatformProxyConfig& config) override;

    // These two return whether there was anything to do.
    bool serve();  // as well-behaved servers do
    bool deliver();

    // Sends any packet. A small context id stands for one of the connection's last requests, 0 for the newest: the
    // packet gets that one's context id, and, if it has an address, the one that the request came from.
    void send(int server, apimsg::MessageProlog header, std::string_view payload);
    void drop(int server);

private:
    class Transport;
    class Transports;

    std::vector<std::shared_ptr<Transport>> transports() const;

    const Kind d_kind;
    mutable qormt::Mutex d_mutex;
    std::vector<std::shared_ptr<Transport>> d_transports GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::hostile
