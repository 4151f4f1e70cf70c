// Passes a request, or one for resolution, to the provider that has registered its code, and the responses and a cancel
// between the two. When the provider goes, the request fails; when the other does, it is cancelled.
#pragma once

#include "network_providers.h"

namespace Tarnwell::network {

class RequestRelay : public Subject {
public:
    explicit RequestRelay(Server* server);

    void onSessionEnd(const Peer& peer) override;

private:
    using Key = std::pair<Peer, uint32_t>;  // who has asked, and under which context id

    void relay(const Packet& request, const Registration& provider);

    Providers& d_providers;
    std::map<Key, uint32_t> d_open;  // with the context id that the provider knows
};

}  // namespace Tarnwell::network
