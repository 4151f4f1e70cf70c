// The subscriptions and snapshot request templates of a session: from the application's list to the streams that carry
// them, through lost connections, services that go down and streams that the back end moves, to their end.
//
// Any thread may call it. The rules are in SubscriptionEngine, which runs under the manager's one mutex and queues its
// events there, so that states, status messages and ticks keep one order. Whatever sends, calls other managers or lets
// go of a correlation id runs after unlocking. Once stopped it only logs.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "qormt_mutex.h"
#include "qutl_log.h"
#include "zrkapi_requesttemplateimpl.h"
#include "zrkapi_servicemanager.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_subscriptionlistimpl.h"
#include "zrkapi_subscriptionmanagerprobeinterface.h"

namespace Tarnwell {

namespace apimsg {
class SubscriptionDataPayload;
}
namespace qenmt {
class ThreadPool;
}
class ServiceAvailabilityMap;
class SubscriptionDataEventFactory;
class SubscriptionDataEventImpl;
class SubscriptionEngine;
struct SubscriptionInfo;
struct TickDeliveryContext;

// Beside its SessionContext, whose statusPublisher must feed the same queue as the dataPublisher.
struct SubscriptionManagerSettings {
    std::string defaultSubscriptionService = "//zrk/mktdata";
    std::string defaultTopicPrefix = "/ticker/";
    bool allowMultipleCorrelatorsPerMsg = false;
    bool recordSubscriptionDataReceiveTimes = false;

    EventPublisher dataPublisher;
    std::shared_ptr<ServiceManager> serviceManager;
    std::shared_ptr<ServiceAvailabilityMap> serviceAvailabilityMap;
    std::shared_ptr<const PointOfPresenceIdList> pointOfPresenceIdList;
    std::shared_ptr<const PointOfPresenceIdMap> pointOfPresenceIdMap;

    qors::TimeInterval reconnectionInterval{3, 0};  // after it, servers that couldn't be reached are asked again

    bool overhearsOtherStreams = false;  // it is given another manager's packets too: unknown streams are no surprise
};

// What it was when somebody asked, and how it stands now.
struct SubscriptionSummary {
    int state() const;  // a ZRKAPI_SUBSCRIPTIONSTATUS_

    std::shared_ptr<const std::string> topic;
    OwnedCorrelationId correlationId;
    std::shared_ptr<const SubscriptionInfo> subscription;
};

class SubscriptionManager : public SubscriptionManagerProbeInterface,
                            public std::enable_shared_from_this<SubscriptionManager> {
public:
    static std::shared_ptr<SubscriptionManager> create(const SessionContext& context,
                                                       const SubscriptionManagerSettings& settings);
    ~SubscriptionManager() override;

    // ---- The application. A call that fails sets the last error and changes nothing; one that throws leaves no
    // subscription, and no event about it. The caller has entered new ids into the registry with canceller(), and
    // releases them if the call fails or throws; else the manager does, at their end.

    // With a connection, topics are resolved there and nowhere else.
    [[nodiscard]] int subscribe(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                const std::string& requestLabel,
                                const std::optional<ConnectionContext>& connection = std::nullopt);
    [[nodiscard]] int resubscribe(const SubscriptionListImpl& list, const std::string& requestLabel,
                                  std::optional<int> resubscriptionId);
    [[nodiscard]] int subscribeSnapshot(Ref<RequestTemplateImpl>* result, const std::string& subscription,
                                        const OwnedCorrelationId& statusId, const Ref<UserHandleImpl>& identity);

    const std::shared_ptr<const Canceller>& canceller() const { return d_canceller; }
    void cancelSubscription(std::span<const OwnedCorrelationId> ids);  // copies of the ids that were subscribed with
    void cancelSubscriptionsByIdentity(const UserHandleImpl& identity);

    int requestRecap(const OwnedCorrelationId& id);  // 0; -1 for an unknown id; -2 once stopped

    std::optional<int64_t> streamHandleOf(const CorrelationKey& id) const;  // of its first data set
    std::vector<SubscriptionSummary> subscriptions() const;                 // those that haven't ended

    // ---- The network

    void processSubscriptionDataMessage(const qenbb::Blob& payload, const ConnectionContext& connection);
    void processSubscriptionLostMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                        const ConnectionContext& connection);
    void processUpdateStreams(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                              const ConnectionContext& connection);

    // Whether a packet of subscription data has an event for one of this manager's streams. While there is no stream on
    // that connection, the packet isn't read.
    bool hasStreamIn(const qenbb::Blob& payload, const ConnectionContext& connection) const;

    // For administrative data: an event that can be read at once, with the subscriptions that its streams have now.
    Ref<SubscriptionDataEventImpl> createAddressedEvent(const qenbb::Blob& payload,
                                                        const ConnectionContext& connection) const;

    // ---- Connections and services

    void connectionUp(const ConnectionContext& connection);    // when the routing domains know it
    void connectionDown(const ConnectionContext& connection);  // before its platform starts again
    void serviceUp(const ConnectionContext& connection, unsigned serviceCode) override;
    void serviceDown(const ConnectionContext& connection, unsigned serviceCode) override;
    void failover(const std::set<unsigned>& serviceCodes) override;

    void sendPendingRequests();  // those that wait for an endpoint: their identity may be authorized by now

    // ---- Probes: real requests, by which to find out whether a connection serves subscriptions. Not used by sessions.

    struct ProbeRequest {
        RequestPart packet;
        Ref<UserHandleImpl> identity;
        int serviceId = 0;
    };
    bool isSubscriptionInDataSet(unsigned serviceCode, const ServiceImpl& service) const;
    // For the topic of one of the service's subscriptions. 0; 1 where it has none; -1 where it can't be encoded.
    [[nodiscard]] int encodeProbeSubscription(ProbeRequest* probe, const ServiceImpl& service) const;
    [[nodiscard]] int encodeProbeUnsubscription(RequestPart* packet, int64_t streamHandle) const;

    void stop();  // templates end, and nobody is told

private:
    SubscriptionManager(const SessionContext& context, const SubscriptionManagerSettings& settings);

    bool isStopped(const char* name) const;  // logs that under the name, if there is one

    // Run the body with the engine, and then what that has left to do. Once stopped they don't.
    template <class Body>
    bool step(const char* name, const Body& body) EXCLUDES(d_mutex);
    template <class Body>
    int stepOrFail(const Body& body) EXCLUDES(d_mutex);
    void runJobs() EXCLUDES(d_mutex);
    void forget(const OwnedCorrelationId& id) EXCLUDES(d_mutex);  // a subscription whose call has thrown

    Ref<SubscriptionDataEventImpl> address(const apimsg::SubscriptionDataPayload& payload,
                                           const ConnectionContext& connection) const;
    void logSecurely(const Ref<SubscriptionDataEventImpl>& event);

    const std::shared_ptr<qenbb::BlobBufferFactory> d_blobBufferFactory;
    const std::shared_ptr<CorrelationRegistry> d_correlationRegistry;
    const EventPublisher d_dataPublisher;
    const bool d_recordsReceiveTimes;
    const std::shared_ptr<TickDeliveryContext> d_delivery;
    const std::unique_ptr<SubscriptionDataEventFactory> d_dataEvents;
    std::shared_ptr<const Canceller> d_canceller;
    qutl::ObjectCategory d_category;

    // Written under the mutex; ticks read them without it.
    std::atomic<bool> d_isStopped{false};
    std::atomic<bool> d_hasSecureLoggers{false};

    std::once_flag d_loggingPoolOnce;
    std::unique_ptr<qenmt::ThreadPool> d_loggingPool;  // writes ticks into secure logs

    mutable qormt::Mutex d_mutex;
    std::unique_ptr<SubscriptionEngine> d_engine GUARDED_BY(d_mutex);

    // Packets leave in the order of their steps: one thread at a time runs the jobs, and no other waits for it. In a
    // list, as adding to it needs no memory: jobs that are lost would leave subscriptions waiting.
    std::list<std::function<void()>> d_jobs GUARDED_BY(d_mutex);
    bool d_isRunningJobs GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell
