// A session's routing domains: groups of servers that can carry the same traffic. A domain begins as the one server of
// a connection; the instances of a cluster are gathered into one. The cluster service handler writes here, and whoever
// routes asks: nobody is told of changes. Any thread may call it, under any lock.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "qormt_mutex.h"
#include "qutl_log.h"
#include "zrkapi_pointofpresence.h"
#include "zrkapi_sessionparametersimpl.h"

namespace Tarnwell {

// A server, and the connection that reaches it.
struct EndpointKey {
    PointOfPresenceId id;
    ConnectionContext connection = NO_CONNECTION;

    bool operator==(const EndpointKey&) const = default;
};

struct RoutingDomain {
    bool isRoutable = false;  // its servers have told their ids, so that routes can name them
    std::string name;
    std::vector<EndpointKey> endpoints;  // those that are connected; never none
    bool isApart = false;                // an instance without its cluster: it serves only where no other domain can

    bool operator==(const RoutingDomain&) const = default;
};

class RoutingDomainManager {
public:
    // Each session begins the endpoints of a domain at another one, so that programs spread over a cluster.
    explicit RoutingDomainManager(const SessionParametersImpl& options, unsigned rotation = drawRotation());

    // The best domain first; one with two priorities is there twice. Whether a reconnection is still expected: who
    // finds no domain then waits, and doesn't fail.
    bool getDomains(std::vector<RoutingDomain>* domains) const;

    // Whether the endpoint's domain has an updater already: an endpoint whose cluster subscription feeds it. A domain
    // is listed only once it has a priority; the lowest is the best. A cluster keeps its own: an endpoint at the same
    // address that is no member, or no longer, is set apart.
    bool connectionUp(bool isRoutable, const EndpointKey& endpoint, std::optional<int> priority = {});
    void connectionDown(const PointOfPresenceId& id);
    void connectionFailed(const PointOfPresenceId& id);

    // What a cluster service has told. An instance that leaves is set apart while its connection lasts. Where
    // an endpoint is returned, the cluster subscription is to go on there.
    void addEndpoint(const std::string& cluster, const PointOfPresenceId& id, const EndpointKey& updater);
    std::optional<EndpointKey> removeEndpoint(const std::string& cluster, const PointOfPresenceId& id);
    std::optional<EndpointKey> clusterSubscriptionTerminated(const PointOfPresenceId& id);

    void advanceRotation(const PointOfPresenceId& id);  // the next endpoint of its domain comes first

    std::ostream& print(std::ostream& stream) const;

private:
    // One for each server, in however many domains it stands.
    struct EndpointState {
        ConnectionContext connection = NO_CONNECTION;
        int numAttemptsLeft = 0;  // to connect again, once it has been connected
    };
    struct Domain {
        bool isRoutable;
        std::string name;
        PointOfPresenceId updater;  // empty for none
        std::set<PointOfPresenceId> endpoints;
        unsigned rotation;
        bool isApart = false;
    };
    using DomainPtr = std::shared_ptr<Domain>;
    using DomainMap = std::map<std::string, DomainPtr>;

    static unsigned drawRotation();
    static DomainPtr find(const DomainMap& domains, const std::string& key);
    DomainPtr createDomain(std::string name, const PointOfPresenceId& updater, bool isRoutable) const;
    bool isTakenByCluster(int priority) const REQUIRES(d_mutex);
    void setApart(const PointOfPresenceId& id, bool isRoutable) REQUIRES(d_mutex);
    void takeOver(const DomainPtr& domain, const PointOfPresenceId& id) REQUIRES(d_mutex);
    void absorb(const DomainPtr& domain, DomainPtr absorbed) REQUIRES(d_mutex);
    std::vector<const Domain*> listableDomains() const REQUIRES(d_mutex);
    std::optional<EndpointKey> firstConnected(const Domain& domain) const REQUIRES(d_mutex);

    const unsigned d_rotation;
    const int d_maxConnectionFailures;
    qutl::ObjectCategory d_category;

    mutable qormt::Mutex d_mutex;
    std::map<PointOfPresenceId, EndpointState> d_states GUARDED_BY(d_mutex);  // of every endpoint of every domain
    DomainMap d_clusters GUARDED_BY(d_mutex);                                 // by name
    DomainMap d_pointOfPresenceDomains GUARDED_BY(d_mutex);                   // where each endpoint belongs
    DomainMap d_standaloneDomains GUARDED_BY(d_mutex);                        // of endpoints that are set apart
    std::map<int, DomainPtr> d_prioritisedDomains GUARDED_BY(d_mutex);
};

inline std::ostream& operator<<(std::ostream& stream, const RoutingDomainManager& manager) {
    return manager.print(stream);
}

}  // namespace Tarnwell
