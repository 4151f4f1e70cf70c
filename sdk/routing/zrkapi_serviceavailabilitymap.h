// Which service codes the servers have announced down, on each connection, and so which connections are left for a
// code. Any thread may call it.
#pragma once

#include <span>

#include "zrkapi_authorizationlayer.h"

namespace Tarnwell {

class ServiceAvailabilityMap {
public:
    ServiceAvailabilityMap(std::shared_ptr<const AuthorizationLayer> authorizationLayer, int sessionId);

    void markServiceUnavailable(const ConnectionContext& connection, unsigned serviceCode);
    void markServiceAvailable(const ConnectionContext& connection, unsigned serviceCode);
    void removeConnection(const ConnectionContext& connection);

    bool isServiceUnavailable(const ConnectionContext& connection, unsigned serviceCode) const;

    // Those of all domains, in their order, that have all these codes. One that is listed twice is here twice.
    std::vector<ConnectionContext> getAvailableConnections(std::span<const unsigned> serviceCodes) const;

    // The domains as far as the identity, which may be null, can reach the code there. Whether it is worth waiting for
    // more: a reconnection is expected, or an endpoint was left out.
    bool getRoutingDomains(std::vector<RoutingDomain>* domains, unsigned serviceCode,
                           const UserHandleImpl* identity) const;

private:
    const std::shared_ptr<const AuthorizationLayer> d_authorizationLayer;
    qutl::ObjectCategory d_category;

    mutable qormt::Mutex d_mutex;
    std::set<std::pair<ConnectionContext, unsigned>> d_unavailable GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
