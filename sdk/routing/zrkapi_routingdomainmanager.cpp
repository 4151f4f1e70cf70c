#include "zrkapi_routingdomainmanager.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <ostream>

#include "qors_systemtime.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

namespace {

std::string generateName() {
    static std::atomic<uint64_t> numNames{0};
    return "Cluster_" + std::to_string(numNames++);
}

}  // namespace

unsigned RoutingDomainManager::drawRotation() {
    static std::atomic<uint32_t> seed = uint32_t(qors::SystemTime::nowRealtimeClock().nanoseconds());
    uint32_t last = seed, next = 0;
    do {
        next = last * 1103515245u + 12345u;
    } while (!seed.compare_exchange_weak(last, next));
    return (next >> 16) & 0x7FFF;
}

RoutingDomainManager::RoutingDomainManager(const SessionParametersImpl& options, unsigned rotation)
    : d_rotation(rotation),
      d_maxConnectionFailures(options.autoRestartOnDisconnection ? std::min(options.numStartAttempts, 100) : 1) {
    LoggingUtil::initCategoryHolder(&d_category, "RoutingDomainManager");
}

RoutingDomainManager::DomainPtr RoutingDomainManager::find(const DomainMap& domains, const std::string& key) {
    const auto found = domains.find(key);
    return found == domains.end() ? nullptr : found->second;
}

RoutingDomainManager::DomainPtr RoutingDomainManager::createDomain(std::string name, const PointOfPresenceId& updater,
                                                                   bool isRoutable) const {
    return std::make_shared<Domain>(Domain{isRoutable, std::move(name), updater, {updater}, d_rotation});
}

// ---- Connections

bool RoutingDomainManager::connectionUp(bool isRoutable, const EndpointKey& endpoint, std::optional<int> priority) {
    ZRK_LOG_TO(d_category, DEBUG) << "connectionUp for connection: " << endpoint.connection
                                  << " point of presence id: " << endpoint.id
                                  << (priority ? " priority: " + std::to_string(*priority) : "");
    LockGuard guard(d_mutex);
    d_states[endpoint.id] = {endpoint.connection, d_maxConnectionFailures};
    const bool isStranger = !d_pointOfPresenceDomains.contains(endpoint.id);
    if (d_standaloneDomains.contains(endpoint.id) || (isStranger && priority && isTakenByCluster(*priority))) {
        setApart(endpoint.id, isRoutable);
        return false;
    }
    DomainPtr& domain = d_pointOfPresenceDomains[endpoint.id];
    const bool hasUpdater = domain && !domain->updater.empty();
    if (!domain) domain = createDomain(generateName(), endpoint.id, isRoutable);
    if (priority) d_prioritisedDomains[*priority] = domain;
    return hasUpdater;
}

void RoutingDomainManager::connectionDown(const PointOfPresenceId& id) {
    ZRK_LOG_TO(d_category, DEBUG) << "connectionDown for " << id;
    LockGuard guard(d_mutex);
    if (d_states.contains(id)) d_states[id].connection = NO_CONNECTION;
    const DomainPtr domain = find(d_pointOfPresenceDomains, id);
    if (domain && domain->updater == id) domain->updater.clear();
    d_standaloneDomains.erase(id);
}

void RoutingDomainManager::connectionFailed(const PointOfPresenceId& id) {
    ZRK_LOG_TO(d_category, DEBUG) << "connectionFailed for " << id;
    LockGuard guard(d_mutex);
    if (d_pointOfPresenceDomains.contains(id) && d_states[id].numAttemptsLeft > 0) --d_states[id].numAttemptsLeft;
}

// ---- Clusters

void RoutingDomainManager::addEndpoint(const std::string& cluster, const PointOfPresenceId& id,
                                       const EndpointKey& updater) {
    ZRK_LOG_TO(d_category, DEBUG) << "addEndpoint " << id << " to cluster " << cluster;
    LockGuard guard(d_mutex);
    // The updater may have been lost while its message waited, or have left the cluster: another one feeds it then.
    const EndpointState& state = d_states.try_emplace(updater.id, EndpointState{updater.connection}).first->second;
    const bool isFeeding = state.connection == updater.connection && !d_standaloneDomains.contains(updater.id);
    const DomainPtr known = find(d_clusters, cluster);
    DomainPtr domain = find(d_pointOfPresenceDomains, id);
    bool isUpdaterUnknown = false;
    if (domain) {
        if (known && known != domain) absorb(domain, known);
        domain->name = cluster;
        if (isFeeding) {
            domain->updater = updater.id;
            domain->endpoints.insert(updater.id);
        }
    } else if (known) {
        takeOver(domain = known, id);
        if (isFeeding && domain->updater.empty()) domain->updater = updater.id;
    } else {
        domain = find(d_pointOfPresenceDomains, updater.id);
        const bool hasChangedCluster = d_standaloneDomains.contains(updater.id);
        isUpdaterUnknown = !domain && !hasChangedCluster;
        if (!domain) domain = createDomain(cluster, updater.id, true);
        domain->name = cluster;
        if (hasChangedCluster) {
            d_prioritisedDomains[INT_MAX - int(d_clusters.size())] = domain;  // behind all others
            if (id != updater.id) takeOver(domain, updater.id);
        }
        takeOver(domain, id);
    }
    d_clusters[cluster] = domain;
    guard.unlock();
    if (isUpdaterUnknown) {
        ZRK_LOG_TO(d_category, ERROR) << "addEndpoint: failed to find domain for updater: " << updater.id;
    }
}

bool RoutingDomainManager::isTakenByCluster(int priority) const {
    const auto place = d_prioritisedDomains.find(priority);
    if (place == d_prioritisedDomains.end() || place->second->endpoints.empty()) return false;
    return std::ranges::any_of(d_clusters, [&](const auto& cluster) { return cluster.second == place->second; });
}

void RoutingDomainManager::setApart(const PointOfPresenceId& id, bool isRoutable) {
    const DomainPtr domain = createDomain(generateName(), id, isRoutable);
    domain->isApart = true;
    d_standaloneDomains[id] = domain;
}

void RoutingDomainManager::takeOver(const DomainPtr& domain, const PointOfPresenceId& id) {
    const bool isBack = d_standaloneDomains.erase(id);
    if (!isBack) d_states[id] = {};
    domain->endpoints.insert(id);
    d_pointOfPresenceDomains[id] = domain;
}

void RoutingDomainManager::absorb(const DomainPtr& domain, DomainPtr absorbed) {
    for (const PointOfPresenceId& id : absorbed->endpoints) {
        domain->endpoints.insert(id);
        d_pointOfPresenceDomains[id] = domain;
    }
    const auto leadsTo = [](const DomainPtr& to) { return [&to](const auto& entry) { return entry.second == to; }; };
    const auto redirect = [&](auto& domains) {
        for (auto& entry : domains) {
            if (entry.second == absorbed) entry.second = domain;
        }
    };
    if (std::ranges::any_of(d_prioritisedDomains, leadsTo(domain))) {
        std::erase_if(d_prioritisedDomains, leadsTo(absorbed));
    } else {
        redirect(d_prioritisedDomains);  // an instance that had connected before it was announced
    }
    redirect(d_clusters);
}

std::optional<EndpointKey> RoutingDomainManager::removeEndpoint(const std::string& cluster,
                                                                const PointOfPresenceId& id) {
    ZRK_LOG_TO(d_category, DEBUG) << "removeEndpoint " << id << " from cluster " << cluster;
    LockGuard guard(d_mutex);
    const DomainPtr domain = find(d_pointOfPresenceDomains, id);
    if (!domain) return std::nullopt;
    d_pointOfPresenceDomains.erase(id);
    setApart(id, true);
    domain->endpoints.erase(id);
    if (domain->updater != id) return std::nullopt;
    domain->updater.clear();
    return firstConnected(*domain);
}

std::optional<EndpointKey> RoutingDomainManager::clusterSubscriptionTerminated(const PointOfPresenceId& id) {
    ZRK_LOG_TO(d_category, DEBUG) << "Cluster service subscription terminated on " << id;
    LockGuard guard(d_mutex);
    const DomainPtr domain = find(d_pointOfPresenceDomains, id);
    if (!domain) return std::nullopt;
    if (domain->updater == id) domain->updater.clear();
    return firstConnected(*domain);
}

std::optional<EndpointKey> RoutingDomainManager::firstConnected(const Domain& domain) const {
    for (const PointOfPresenceId& id : domain.endpoints) {
        const ConnectionContext connection = d_states.at(id).connection;
        if (connection != NO_CONNECTION) return EndpointKey{id, connection};
    }
    return std::nullopt;
}

void RoutingDomainManager::advanceRotation(const PointOfPresenceId& id) {
    LockGuard guard(d_mutex);
    if (const DomainPtr domain = find(d_pointOfPresenceDomains, id)) ++domain->rotation;
}

// ---- Readers

std::vector<const RoutingDomainManager::Domain*> RoutingDomainManager::listableDomains() const {
    std::vector<const Domain*> domains;
    for (const auto& [priority, domain] : d_prioritisedDomains) domains.push_back(domain.get());
    for (const auto& [id, domain] : d_standaloneDomains) domains.push_back(domain.get());
    return domains;
}

bool RoutingDomainManager::getDomains(std::vector<RoutingDomain>* domains) const {
    domains->clear();
    bool isReconnectionExpected = false;
    LockGuard guard(d_mutex);
    for (const Domain* domain : listableDomains()) {
        std::vector<EndpointKey> endpoints;
        for (const PointOfPresenceId& id : domain->endpoints) {
            const EndpointState& state = d_states.at(id);
            if (state.connection != NO_CONNECTION) {
                endpoints.push_back({id, state.connection});
            } else if (state.numAttemptsLeft > 0) {
                isReconnectionExpected = true;
            }
        }
        if (endpoints.empty()) continue;
        std::rotate(endpoints.begin(), endpoints.begin() + domain->rotation % endpoints.size(), endpoints.end());
        domains->push_back({domain->isRoutable, domain->name, std::move(endpoints), domain->isApart});
    }
    return isReconnectionExpected;
}

std::ostream& RoutingDomainManager::print(std::ostream& stream) const {
    std::string text = "\nRoutingDomainManager\n====================\nPrioritised domain list:\n";
    LockGuard guard(d_mutex);
    for (const Domain* domain : listableDomains()) {
        text += domain->name + " - [ " + domain->updater + " ]";
        for (const PointOfPresenceId& id : domain->endpoints) {
            const ConnectionContext connection = d_states.at(id).connection;
            text += " <" + id + ", " + (connection == NO_CONNECTION ? "*" : connection.name()) + "> ";
        }
        text += domain->isRoutable ? "[Routable]\n" : "[Not routable]\n";
    }
    guard.unlock();
    return stream << text << std::flush;
}

}  // namespace Tarnwell
