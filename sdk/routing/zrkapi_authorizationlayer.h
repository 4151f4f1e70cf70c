// Narrows a session's routing domains to the connections that an identity may use. Any thread may call it.
#pragma once

#include "zrkapi_routingdomainmanager.h"
#include "zrkapi_userhandleimpl.h"

namespace Tarnwell {

class AuthorizationLayer {
public:
    AuthorizationLayer(std::shared_ptr<const RoutingDomainManager> domainManager, int sessionId);

    // All domains where the identity is null. Whether it is worth waiting for more than these.
    bool getAuthorizedDomain(std::vector<RoutingDomain>* domains, const UserHandleImpl* identity) const;

private:
    const std::shared_ptr<const RoutingDomainManager> d_domainManager;
    qutl::ObjectCategory d_category;
};

}  // namespace Tarnwell
