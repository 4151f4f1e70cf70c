// The rules of subscriptions, without a lock or a thread. The subscription manager calls one public function and then
// finishStep(), both under its mutex, and carries out what that returns after unlocking.
//
// One thing always holds. Each data set of a subscription that hasn't ended has a stream, or a request is on its way
// to give it or a successor one: under way, waiting for an endpoint, or behind a service that is being opened. Only on
// the legacy road it may instead wait for its service to get a connection. Answers are never unasked for: one that
// nobody wants any more is known by isWanted(), and the stream that it brings is closed.
//
// What it asks of the network, it leaves to SubscriptionRequests.
//
// The files: _subscribe (the application's calls), _legacy and _routed (what the answers on the two roads mean),
// _connections (fail-over), _backend (what the network changes of itself), _templates.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "apimsg_subscriptiondata.h"
#include "zrkapi_streamtable.h"
#include "zrkapi_subscriptionmanager.h"
#include "zrkapi_subscriptionreporter.h"
#include "zrkapi_subscriptionrequests.h"

namespace Tarnwell {

// What a step leaves to be done without the lock, in this order.
struct SubscriptionOutbox {
    std::list<std::function<void()>> jobs;        // packets and secure logs: after earlier ones, while the engine lives
    std::vector<std::function<void()>> openings;  // of services

    // To be let go of: their end may call the application or the session.
    struct Remains {
        OwnedCorrelationId id;
        Ref<UserHandleImpl> identity{};
        std::shared_ptr<SnapshotContext> snapshotContext{};
    };
    std::list<Remains> remains;
};

class SubscriptionEngine {
public:
    // How callbacks come back in: as a step of that name. False, and no step, if the manager is stopped or gone.
    using Enter = std::function<bool(const char* name, const std::function<void(SubscriptionEngine&)>& step)>;

    SubscriptionEngine(const SessionContext& context, const SubscriptionManagerSettings& settings,
                       std::shared_ptr<TickDeliveryContext> delivery, const qutl::CategoryHolder& category,
                       Enter enter);

    SubscriptionOutbox finishStep();
    void stop();

    const StreamTable& streams() const { return d_streams; }
    const SubscriptionInfo* findSubscription(const CorrelationKey& id) const;
    const SubscriptionInfo* findSubscriptionOf(const ServiceImpl& service) const;  // any one
    std::vector<SubscriptionSummary> summaries() const;

    [[nodiscard]] int subscribe(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                const std::string& requestLabel, const std::optional<ConnectionContext>& connection);
    [[nodiscard]] int resubscribe(const SubscriptionListImpl& list, const std::string& requestLabel,
                                  std::optional<int> resubscriptionId);
    void cancel(std::span<const OwnedCorrelationId> ids);
    void cancelByIdentity(const UserHandleImpl& identity);
    void forget(const OwnedCorrelationId& id);  // whose subscribing has thrown: nobody is told of its end

    [[nodiscard]] int subscribeSnapshot(const std::string& subscription, const Ref<UserHandleImpl>& identity,
                                        const std::shared_ptr<SnapshotContext>& context);
    int requestRecap(const OwnedCorrelationId& id);
    // Answers the templates that the packet has recaps for. Whether it has any for other subscriptions.
    bool processRecaps(const apimsg::SubscriptionDataPayload& payload, const ConnectionContext& connection);

    void connectionUp(const ConnectionContext& connection);
    void connectionDown(const ConnectionContext& connection);
    void serviceUp(const ConnectionContext& connection, unsigned serviceCode);
    void serviceDown(const ConnectionContext& connection, unsigned serviceCode);
    void failover(const std::set<unsigned>& serviceCodes);
    void sendPendingRequests(std::optional<unsigned> serviceCode = {});

    void processUpdateStreams(const apimsg::UpdateStreams& update, const ConnectionContext& connection);
    void processSubscriptionLost(const apimsg::SubscriptionLost& lost, const ConnectionContext& connection);

private:
    using Subscriptions = std::vector<SubscriptionPtr>;
    using Stream = DataSetInfo::Stream;
    template <class Result>
    using Outcomes = std::span<const ResultIdAndResult<Result>>;

    using Request = SubscriptionRequests::Request;
    using Requests = SubscriptionRequests::Requests;
    using FollowUps = SubscriptionRequests::FollowUps;
    using enum SubscriptionRequests::CloseMethod;

    // Data sets by their subscription, in the order in which these were met.
    class DataSetGroups {
    public:
        using Entry = std::pair<SubscriptionPtr, DataSets>;

        void add(std::span<const DataSetPtr> dataSets);
        void add(const DataSetPtr& dataSet) { add({&dataSet, 1}); }
        std::vector<Entry>::const_iterator begin() const { return d_entries.begin(); }
        std::vector<Entry>::const_iterator end() const { return d_entries.end(); }

    private:
        std::vector<Entry> d_entries;
        std::unordered_map<const SubscriptionInfo*, size_t> d_positions;
    };

    // The hash and the equality of subscriptions. The set of them needs no keys.
    struct ById {
        using is_transparent = void;

        static CorrelationKey keyOf(const CorrelationKey& id) { return id; }
        static CorrelationKey keyOf(const SubscriptionPtr& subscription) { return subscription->correlationId; }

        size_t operator()(const auto& entry) const noexcept { return CorrelationKey::Hash()(keyOf(entry)); }
        bool operator()(const auto& a, const auto& b) const { return keyOf(a) == keyOf(b); }
    };

    Bundler::ResultCallbacks makeResultCallbacks() const;
    bool planRetry() const;

    // ---- Streams, and the end

    void registerDataSet(const DataSetPtr& dataSet, const Stream& stream);
    void unregisterDataSet(const DataSetPtr& dataSet);  // it has no stream then
    void closeDataSet(const DataSetPtr& dataSet, SubscriptionRequests::CloseMethod method = AS_THE_SERVER_PREFERS);
    void handleDesubscriptionResult(RequestResult::Type type, Outcomes<apimsg::DesubscriptionResult> outcomes);

    static void takeIntoUse(const DataSetPtr& dataSet);
    void retire(std::span<const DataSetPtr> dataSets);  // closes them; the caller takes them off its list
    bool isServiceDown(const ServiceImpl& service, const ConnectionContext& connection) const;

    // Only tell the application; a template that becomes available asks for recaps.
    void activateDataSets(const SubscriptionPtr& subscription, std::span<const DataSetPtr> dataSets,
                          OperationType operation);
    void deactivateDataSets(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                            OperationType operation);

    void endSubscription(const SubscriptionPtr& subscription, const SubscriptionFailure& failure);
    void removeSubscription(SubscriptionPtr subscription, SubscriptionOutbox::Remains* remains);
    void terminateOnConnectionDown(const SubscriptionPtr& subscription);
    void cancelSubscription(const SubscriptionPtr& subscription);
    Subscriptions allSubscriptions() const;

    // ---- Subscribing and resubscribing

    [[nodiscard]] int subscribeImpl(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                    const std::string& requestLabel, const std::optional<ConnectionContext>& connection,
                                    const std::shared_ptr<SnapshotContext>& snapshotContext);
    [[nodiscard]] int checkEntry(SharedText* topic, const SubscriptionListImpl::Entry& entry,
                                 bool isResubscription) const;
    bool hasSubscriptionManagementEndpoints() const { return !d_settings.pointOfPresenceIdList->isEmpty(); }

    // The step gets the service, or null and why there is none.
    using OpenedStep = std::function<void(SubscriptionEngine&, const Ref<ServiceImpl>&, const SubscriptionFailure&)>;
    void openService(const std::string& name, const char* stepName, OpenedStep step);

    void subscribeOnOpenServices(const Subscriptions& subscriptions,
                                 const std::optional<ConnectionContext>& connection);

    // At the end of the step, what it had to wait with is looked at again.
    void review(const SubscriptionPtr& subscription);
    void sendQueuedResubscriptions(const Subscriptions& subscriptions, const char* stepName);
    void failResubscription(const SubscriptionPtr& subscription, const SubscriptionFailure& failure);
    static void acceptResubscription(SubscriptionInfo* subscription);

    // ---- The legacy road

    void sendLegacySubscriptionRequests(Requests requests);
    void handleSubscriptionResult(RequestResult::Type type, Outcomes<apimsg::SubscriptionResult> outcomes);
    void applySubscriptionResult(const Request& request, const apimsg::SubscriptionResult& result);
    void handleResubscriptionResult(RequestResult::Type type, Outcomes<apimsg::ResubscriptionResult> outcomes);
    void applyResubscriptionResult(const Request& request, const apimsg::ResubscriptionResult& result);

    // ---- The routed road

    void handleResolveAndRouteResult(RequestResult::Type type, Outcomes<apimsg::ResolveAndRouteResult> outcomes);
    void applyResolution(const Request& request, const apimsg::TopicRouting& routing, FollowUps* followUps);
    void applyEmptyResolution(const Request& request, const apimsg::TopicRouting& routing);
    void start(const Request& request, std::span<const DataSetPtr> dataSets, const apimsg::TopicRouting& routing);
    void handleRouteResult(RequestResult::Type type, Outcomes<apimsg::RouteResult> outcomes);
    void applyRoute(Request request, const apimsg::RouteSuccess& route, FollowUps* followUps);
    void handleOpenResult(RequestResult::Type type, Outcomes<apimsg::OpenResult> outcomes);
    void handleMissingOpenResult(RequestResult::Type type, Request request, FollowUps* followUps);
    void routeAgainOrFail(Request request, Requests* routes, const char* failure);
    static void startUpdate(std::span<const DataSetPtr> replaced, OngoingUpdateType type, const DataSets& successors);
    DataSets takeOver(const DataSetPtr& successor);  // those that it replaces

    void failRequest(const Request& request, const SubscriptionFailure& failure);
    void endUpdate(const SubscriptionPtr& subscription, const std::function<bool(const DataSetInfo&)>& isMeant,
                   const SubscriptionFailure& failure);

    // ---- Moving data sets

    // The request that routes the successor or, on a given connection, opens it.
    void startReroute(Requests* requests, const DataSetPtr& dataSet, OperationType operation,
                      const std::optional<ConnectionContext>& target = {});
    void loseStreams(const SubscriptionPtr& subscription, const ConnectionContext& connection, bool isInCluster,
                     Requests* routes);
    void takeLegacyRoad(const Requests& unroutable);
    void moveLegacySubscription(const SubscriptionPtr& subscription, Requests* requests);
    void failoverResolveAndRoute(const ConnectionContext& connection, unsigned serviceCode);
    void catchUpWithFailovers(const Subscriptions& subscriptions);
    DataSetGroups collectDataSets(const ConnectionContext& connection, unsigned serviceCode) const;

    void processUpdateRoute(const apimsg::UpdateRoute& update, std::span<const std::string> reachable,
                            const ConnectionContext& connection);
    void processUpdateResolution(const apimsg::UpdateResolution& update, std::span<const std::string> reachable,
                                 const ConnectionContext& connection);
    void applyUpdatedResolution(const DataSetGroups::Entry& group, const apimsg::TopicRouting& resolution,
                                std::span<const std::string> reachable, Requests* opens, Requests* routes);
    void logDataSets(const char* title, const DataSetGroups& groups) const;

    // ---- Templates

    void sendRecapRequests(std::span<const DataSetPtr> dataSets);
    bool isRecapRefused(RequestResult::Type type, const apimsg::MessageProlog& header,
                        const qenbb::Blob& payload) const;
    void failWaitingRequests(const SubscriptionPtr& subscription, const DataSetInfo& refused);
    void processSnapshotRecapTick(const DataSetInfo& dataSet, const apimsg::SubscriptionDataPayload& payload,
                                  const apimsg::SubscriptionDataEvent& tick);
    void failSnapshotRequests(SnapshotContext::Requests ids, const SubscriptionFailure& failure);
    void letGo(SnapshotContext::Requests ids);

    const SessionContext d_context;
    const SubscriptionManagerSettings d_settings;
    const qutl::CategoryHolder& d_category;
    const Enter d_enter;

    std::unordered_set<SubscriptionPtr, ById, ById> d_subscriptions;  // until their end
    StreamTable d_streams;

    // Empty between steps.
    SubscriptionOutbox d_outbox;
    SubscriptionReporter d_reporter;
    Subscriptions d_toReview;

    SubscriptionRequests d_requests;
};

}  // namespace Tarnwell
