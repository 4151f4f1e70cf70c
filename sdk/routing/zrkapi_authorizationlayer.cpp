#include "zrkapi_authorizationlayer.h"

#include "zrkapi_loggingutil.h"

namespace Tarnwell {

AuthorizationLayer::AuthorizationLayer(std::shared_ptr<const RoutingDomainManager> domainManager, int sessionId)
    : d_domainManager(std::move(domainManager)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.authorizationlayer", sessionId);
}

bool AuthorizationLayer::getAuthorizedDomain(std::vector<RoutingDomain>* domains, const UserHandleImpl*) const {
    return d_domainManager->getDomains(domains);
}

}  // namespace Tarnwell
