/*
 * Keeps a set of marks, one per pair of connection and service code that is down; a pair without a
 * mark counts as available. The marking methods change the set, and both routing queries fetch the
 * domains afresh from the authorization layer and drop the endpoints that isServiceUnavailable
 * finds marked. That method takes the lock for each lookup, so marks may change while one query is
 * still running.
 */
#include "zrkapi_serviceavailabilitymap.h"

#include <algorithm>

#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

ServiceAvailabilityMap::ServiceAvailabilityMap(std::shared_ptr<const AuthorizationLayer> authorizationLayer,
                                               int sessionId)
    : d_authorizationLayer(std::move(authorizationLayer)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.serviceavailabilitymapimpl", sessionId);
}

void ServiceAvailabilityMap::markServiceUnavailable(const ConnectionContext& connection, unsigned serviceCode) {
    LockGuard guard(d_mutex);
    d_unavailable.emplace(connection, serviceCode);
}

void ServiceAvailabilityMap::markServiceAvailable(const ConnectionContext& connection, unsigned serviceCode) {
    LockGuard guard(d_mutex);
    d_unavailable.erase({connection, serviceCode});
}

void ServiceAvailabilityMap::removeConnection(const ConnectionContext& connection) {
    LockGuard guard(d_mutex);
    // Takes the marks of all codes with it, so the connection counts as fully available
    // afterwards.
    std::erase_if(d_unavailable, [&](const auto& mark) { return mark.first == connection; });
}

bool ServiceAvailabilityMap::isServiceUnavailable(const ConnectionContext& connection, unsigned serviceCode) const {
    LockGuard guard(d_mutex);
    return d_unavailable.contains({connection, serviceCode});
}

std::vector<ConnectionContext> ServiceAvailabilityMap::getAvailableConnections(
    std::span<const unsigned> serviceCodes) const {
    std::vector<RoutingDomain> domains;
    d_authorizationLayer->getAuthorizedDomain(&domains, nullptr);
    std::vector<ConnectionContext> connections;
    for (const RoutingDomain& domain : domains) {
        for (const EndpointKey& endpoint : domain.endpoints) {
            const auto isDown = [&](unsigned code) { return isServiceUnavailable(endpoint.connection, code); };
            // With no codes, none_of holds at once and each endpoint's connection is listed.
            if (std::ranges::none_of(serviceCodes, isDown)) connections.push_back(endpoint.connection);
        }
    }
    return connections;
}

bool ServiceAvailabilityMap::getRoutingDomains(std::vector<RoutingDomain>* domains, unsigned serviceCode,
                                               const UserHandleImpl* identity) const {
    bool isMoreExpected = d_authorizationLayer->getAuthorizedDomain(domains, identity);
    const auto isDown = [&](const EndpointKey& key) { return isServiceUnavailable(key.connection, serviceCode); };
    for (RoutingDomain& domain : *domains) {
        // Nothing erased means that the domain is untouched and has no say in the result.
        if (std::erase_if(domain.endpoints, isDown) == 0) continue;
        ZRK_LOG_TO(d_category, DEBUG) << "Removing unavailable domain from routing domains.";
        isMoreExpected = true;
    }
    // This waits until the loop is over, since erasing domains would invalidate its iterators. A
    // domain whose endpoints were all down goes here.
    std::erase_if(*domains, [](const RoutingDomain& domain) { return domain.endpoints.empty(); });
    return isMoreExpected;
}

}  // namespace Tarnwell
