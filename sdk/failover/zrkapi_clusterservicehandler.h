// Tells the routing domains of every connection, and learns the instances of clusters: it subscribes to the cluster
// service on one connection of each cluster, and has the session connect to the instances that it hears of. The
// application sees "SessionClusterInfo" and "SessionClusterUpdate", and nothing of that subscription.
//
// Any thread may call it, but under no manager's lock: it calls managers itself. It needs no stop.
#pragma once

#include <unordered_map>

#include "zrkapi_platformcontroller.h"
#include "zrkapi_routingdomainmanager.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_subscriptionlistimpl.h"

namespace Tarnwell {

class ClusterServiceHandler {
public:
    using ClusterInstance = PlatformController::ClusterInstance;

    // What it uses of the platform controller, and of a subscription manager that carries nothing else.
    struct IPlatformController {
        virtual ~IPlatformController() = default;
        virtual void addInstance(int masterPlatformId, const ClusterInstance& instance) = 0;
        virtual void removeInstance(const PointOfPresenceId& id) = 0;
        virtual void isolatedSuccess(const ConnectionContext& connection) = 0;
        virtual void clusterSuccess(const ConnectionContext& connection) = 0;
    };
    struct ISubscriptionManager {
        virtual ~ISubscriptionManager() = default;
        [[nodiscard]] virtual int subscribe(const SubscriptionListImpl& list, const ConnectionContext& connection) = 0;
        virtual void connectionDown(const ConnectionContext& connection) = 0;
        virtual void processMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                    const ConnectionContext& connection) = 0;
    };

    struct Settings {
        int numConfiguredServers = 1;
        std::shared_ptr<RoutingDomainManager> routingDomainManager;
        std::shared_ptr<IPlatformController> platformController;
        // Is given the publisher for all its events, which the handler reads on the internal dispatcher.
        std::function<std::shared_ptr<ISubscriptionManager>(const EventPublisher&)> makeSubscriptionManager;
        std::chrono::milliseconds infoTimeout;  // so long the session's start waits for a server to tell of its cluster
    };

    static std::shared_ptr<ClusterServiceHandler> create(const SessionContext& context, const Settings& settings);

    void connectionUp(const ConnectionContext& connection);  // never after it has gone down
    void connectionDown(const ConnectionContext& connection);
    void connectionFailed(const ConnectionContext& connection);

    // SUBSCRIPTION_DATA, SUBSCRIPTION_LOST and UPDATE_STREAMS, after the session's own subscription manager.
    void processMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                        const ConnectionContext& connection) {
        d_subscriptionManager->processMessage(header, payload, connection);
    }

private:
    using Instances = std::vector<ClusterInstance>;

    struct Subscription {
        EndpointKey updater;
        int numSilent;  // in a row on this endpoint that have brought no message, with this one
    };

    ClusterServiceHandler(const SessionContext& context, const Settings& settings);

    void subscribe(const EndpointKey& endpoint, int numSilentBefore = 0);
    void limitDiscovery(const ConnectionContext& connection);
    void handleSubscriptionEvent(EventImpl& event);
    void handleStatus(MessageImpl& message);
    void handleData(MessageImpl& message);
    void onFailure(const OwnedCorrelationId& id);
    void onTermination(const OwnedCorrelationId& id);
    void onClusterInfo(const OwnedCorrelationId& id, const std::string& cluster, const Instances& instances);
    void onClusterUpdate(const OwnedCorrelationId& id, const std::string& cluster, const Instances& added,
                         const Instances& removed);

    std::optional<EndpointKey> findUpdater(const OwnedCorrelationId& id);  // of a message that has come
    std::optional<Subscription> takeSubscription(const OwnedCorrelationId& id);

    struct Endpoints {
        const char* elementName;
        const Instances& instances;
    };
    void publish(AdminMessageType type, const OwnedCorrelationId& id, const std::string& cluster,
                 std::initializer_list<Endpoints> lists) const;
    void fillEndpoints(FieldImpl* elements, const Endpoints& list) const;

    const SessionContext d_context;
    const int d_numConfiguredServers;
    const std::shared_ptr<RoutingDomainManager> d_domains;
    const std::shared_ptr<IPlatformController> d_platformController;
    const std::chrono::milliseconds d_infoTimeout;
    std::shared_ptr<ISubscriptionManager> d_subscriptionManager;
    qutl::ObjectCategory d_category;

    qormt::Mutex d_mutex;  // a leaf
    std::unordered_map<CorrelationKey, Subscription, CorrelationKey::Hash> d_subscriptions GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
