#include "zrkapi_authorizationlayer.h"

#include "zrkapi_loggingutil.h"

namespace Tarnwell {

AuthorizationLayer::AuthorizationLayer(std::shared_ptr<const RoutingDomainManager> domainManager, int sessionId)
    : d_domainManager(std::move(domainManager)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.authorizationlayer", sessionId);
}

bool AuthorizationLayer::getAuthorizedDomain(std::vector<RoutingDomain>* domains,
                                             const UserHandleImpl* identity) const {
    bool expectsMore = d_domainManager->getDomains(domains);
    if (!identity || domains->empty()) return expectsMore;
    if (!identity->isAuthorized()) {
        ZRK_LOG_TO(d_category, INFO) << "Identity is not authorized, returning empty domain";
        domains->clear();
        return false;
    }
    const auto isBarred = [&](const EndpointKey& endpoint) { return !identity->isAuthorizedOn(endpoint.connection); };
    for (RoutingDomain& domain : *domains) {
        if (std::erase_if(domain.endpoints, isBarred) != 0) expectsMore = true;  // it is being authorized there
    }
    std::erase_if(*domains, [](const RoutingDomain& domain) { return domain.endpoints.empty(); });
    if (domains->empty()) ZRK_LOG_TO(d_category, WARN) << "The identity is not authorized for any of the connections.";
    return expectsMore;
}

}  // namespace Tarnwell
