// Chooses the server that is asked to resolve or route: the first one of the best domain that offers the service code
// to the identity, has a name for routes, and hasn't failed in this attempt. It has no lock.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zrkapi_serviceavailabilitymap.h"

namespace Tarnwell {

// One attempt, with what has failed in it so far.
struct EndpointChoice {
    const UserHandleImpl* identity = nullptr;  // whoever uses the choice holds it
    unsigned serviceCode = 0;
    std::vector<PointOfPresenceId> excludedEndpoints{};
    std::vector<PointOfPresenceId> silentEndpoints{};  // excluded only because they couldn't be reached
    std::vector<std::string> excludedDomains{};
    uint64_t epoch = 0;  // in which they were excluded
};

class EndpointSelector {
public:
    struct Selection {
        std::vector<EndpointKey> endpoints;  // the best first
        bool isMorePending;                  // others may become usable

        std::vector<PointOfPresenceId> routeIds() const;
    };

    explicit EndpointSelector(std::shared_ptr<const ServiceAvailabilityMap> availability)
        : d_availability(std::move(availability)) {}

    Selection select(const EndpointChoice& choice) const;
    std::optional<ConnectionContext> findConnection(const EndpointChoice& choice, const PointOfPresenceId& id) const;
    bool hasUnnamed(const EndpointChoice& choice) const;  // servers that are never selected

    // The first two do nothing for a connection that isn't on offer. The first is for one that couldn't be reached.
    void eliminateConnection(EndpointChoice* choice, const ConnectionContext& connection) const;
    void eliminateDomain(EndpointChoice* choice, const ConnectionContext& connection) const;
    void eliminateRouter(EndpointChoice* choice, const PointOfPresenceId& id) const;

    // What has failed before gets another chance: in all attempts, and in those for the code.
    void connectionUp() { ++d_numConnectionsUp; }
    void serviceUp(unsigned serviceCode) { ++d_numServicesUp[serviceCode]; }

private:
    uint64_t epochOf(const EndpointChoice& choice) const;
    void forgetOldExclusions(EndpointChoice* choice) const;

    // The domain's name and the endpoint's id.
    std::optional<std::pair<std::string, PointOfPresenceId>> find(const EndpointChoice& choice,
                                                                  const ConnectionContext& connection) const;

    const std::shared_ptr<const ServiceAvailabilityMap> d_availability;
    uint64_t d_numConnectionsUp = 0;
    std::map<unsigned, uint64_t> d_numServicesUp;
};

}  // namespace Tarnwell
