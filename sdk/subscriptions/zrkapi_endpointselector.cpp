#include "zrkapi_endpointselector.h"

#include <algorithm>

namespace Tarnwell {

std::vector<PointOfPresenceId> EndpointSelector::Selection::routeIds() const {
    std::vector<PointOfPresenceId> ids;
    for (const EndpointKey& endpoint : endpoints) ids.push_back(endpoint.id);
    return ids;
}

EndpointSelector::Selection EndpointSelector::select(const EndpointChoice& choice) const {
    const bool isCurrent = choice.epoch == epochOf(choice);
    const auto isAmong = [&](const std::vector<std::string>& excluded, const std::string& name) {
        return isCurrent && std::ranges::find(excluded, name) != excluded.end();
    };

    std::vector<RoutingDomain> domains;
    Selection selection{{}, d_availability->getRoutingDomains(&domains, choice.serviceCode, choice.identity)};
    for (RoutingDomain& domain : domains) {
        if (!domain.isRoutable || isAmong(choice.excludedDomains, domain.name)) continue;
        if (domain.isApart && !selection.endpoints.empty()) break;
        for (EndpointKey& endpoint : domain.endpoints) {
            if (isAmong(choice.excludedEndpoints, endpoint.id) || isAmong(choice.silentEndpoints, endpoint.id))
                continue;
            selection.endpoints.push_back(std::move(endpoint));
        }
    }
    return selection;
}

std::optional<ConnectionContext> EndpointSelector::findConnection(const EndpointChoice& choice,
                                                                  const PointOfPresenceId& id) const {
    const std::vector<EndpointKey> endpoints = select(choice).endpoints;
    const auto found = std::ranges::find(endpoints, id, &EndpointKey::id);
    return found == endpoints.end() ? std::nullopt : std::optional(found->connection);
}

bool EndpointSelector::hasUnnamed(const EndpointChoice& choice) const {
    std::vector<RoutingDomain> domains;
    d_availability->getRoutingDomains(&domains, choice.serviceCode, choice.identity);
    return !std::ranges::all_of(domains, &RoutingDomain::isRoutable);
}

void EndpointSelector::eliminateConnection(EndpointChoice* choice, const ConnectionContext& connection) const {
    forgetOldExclusions(choice);
    if (const auto found = find(*choice, connection)) choice->silentEndpoints.push_back(found->second);
}

void EndpointSelector::eliminateDomain(EndpointChoice* choice, const ConnectionContext& connection) const {
    forgetOldExclusions(choice);
    if (const auto found = find(*choice, connection)) choice->excludedDomains.push_back(found->first);
}

void EndpointSelector::eliminateRouter(EndpointChoice* choice, const PointOfPresenceId& id) const {
    forgetOldExclusions(choice);
    choice->excludedEndpoints.push_back(id);
}

uint64_t EndpointSelector::epochOf(const EndpointChoice& choice) const {
    const auto found = d_numServicesUp.find(choice.serviceCode);
    return d_numConnectionsUp + (found == d_numServicesUp.end() ? 0 : found->second);
}

void EndpointSelector::forgetOldExclusions(EndpointChoice* choice) const {
    if (choice->epoch == epochOf(*choice)) return;
    choice->excludedEndpoints.clear();
    choice->silentEndpoints.clear();
    choice->excludedDomains.clear();
    choice->epoch = epochOf(*choice);
}

std::optional<std::pair<std::string, PointOfPresenceId>> EndpointSelector::find(
    const EndpointChoice& choice, const ConnectionContext& connection) const {
    std::vector<RoutingDomain> domains;
    d_availability->getRoutingDomains(&domains, choice.serviceCode, choice.identity);
    for (const RoutingDomain& domain : domains) {
        const auto endpoint = std::ranges::find(domain.endpoints, connection, &EndpointKey::connection);
        if (endpoint != domain.endpoints.end()) return std::pair(domain.name, endpoint->id);
    }
    return std::nullopt;
}

}  // namespace Tarnwell
