#include "zrkapi_subscriptionmanager.h"

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "qenmt_threadpool.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_featureusage.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_requestcontentutil.h"
#include "zrkapi_subscriptiondataeventfactory.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {
namespace {

constexpr int LOGGING_THREAD_IDLE_MS = 10'000;

void logRealtimeData(SubscriptionDataEventImpl* event) {
    const Ref<MessageIteratorImpl> messages = event->createMessageIterator();
    while (const zrkapi_Message* const handle = messages->next()) {
        const auto& message = static_cast<const MessageImpl&>(*handle);
        if (message.service)
            SessionUtil::logHeldCorrelationId(static_cast<ServiceImpl&>(*message.service), message, true);
    }
}

}  // namespace

std::shared_ptr<SubscriptionManager> SubscriptionManager::create(const SessionContext& context,
                                                                 const SubscriptionManagerSettings& settings) {
    const std::shared_ptr<SubscriptionManager> manager(new SubscriptionManager(context, settings));
    const std::weak_ptr<SubscriptionManager> weak = manager;
    manager->d_canceller = std::make_shared<Canceller>([weak](std::span<const OwnedCorrelationId> ids) {
        if (const auto self = weak.lock()) self->cancelSubscription(ids);
    });
    const auto enter = [weak](const char* name, const std::function<void(SubscriptionEngine&)>& body) {
        const auto self = weak.lock();
        return self && self->step(name, body);
    };
    qormt::LockGuard guard(manager->d_mutex);
    manager->d_engine =
        std::make_unique<SubscriptionEngine>(context, settings, manager->d_delivery, manager->d_category, enter);
    return manager;
}

SubscriptionManager::SubscriptionManager(const SessionContext& context, const SubscriptionManagerSettings& settings)
    : d_blobBufferFactory(context.blobBufferFactory),
      d_correlationRegistry(context.correlationRegistry),
      d_dataPublisher(settings.dataPublisher),
      d_recordsReceiveTimes(settings.recordSubscriptionDataReceiveTimes),
      d_delivery(
          std::make_shared<TickDeliveryContext>(context.adminServiceHolder, settings.allowMultipleCorrelatorsPerMsg)),
      d_dataEvents(std::make_unique<SubscriptionDataEventFactory>(d_delivery)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.subscriptionmanager", context.sessionId);
}

SubscriptionManager::~SubscriptionManager() {
    if (d_loggingPool) d_loggingPool->stop();  // ticks that the application has seen belong in the log
}

// ---- Steps

bool SubscriptionManager::isStopped(const char* name) const {
    if (!d_isStopped) return false;
    if (name) ZRK_LOG_TO(d_category, DEBUG) << name << " called after stop()";
    return true;
}

template <class Body>
bool SubscriptionManager::step(const char* name, const Body& body) {
    SubscriptionOutbox outbox;  // goes last, without the lock
    qormt::LockGuard guard(d_mutex);
    if (isStopped(name)) return false;
    body(*d_engine);
    outbox = d_engine->finishStep();
    if (const bool has = d_engine->streams().hasSecureLoggers(); has != d_hasSecureLoggers) d_hasSecureLoggers = has;

    d_jobs.splice(d_jobs.end(), outbox.jobs);
    const bool isRunner = !d_jobs.empty() && !std::exchange(d_isRunningJobs, true);
    guard.unlock();

    if (isRunner) runJobs();
    for (const auto& openService : outbox.openings) openService();
    return true;
}

void SubscriptionManager::runJobs() {
    for (;;) {
        std::list<std::function<void()>> jobs;
        qormt::LockGuard guard(d_mutex);
        std::swap(jobs, d_jobs);
        d_isRunningJobs = !jobs.empty();
        guard.unlock();
        if (jobs.empty()) return;
        for (const auto& job : jobs) {
            try {
                job();
            } catch (const std::exception& exception) {  // the jobs behind it are other people's
                ZRK_LOG_TO(d_category, ERROR) << "Failed to send: " << exception.what();
            }
        }
    }
}

template <class Body>
int SubscriptionManager::stepOrFail(const Body& body) {
    int rc = 0;
    if (step(nullptr, [&](SubscriptionEngine& engine) { rc = body(engine); })) return rc;
    return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "SubscriptionManager is stopped.");
}

void SubscriptionManager::stop() {
    step(nullptr, [&](SubscriptionEngine& engine) {
        engine.stop();
        d_isStopped = true;
    });
}

// ---- The application

int SubscriptionManager::subscribe(const SubscriptionListImpl& list, const Ref<UserHandleImpl>& identity,
                                   const std::string& requestLabel,
                                   const std::optional<ConnectionContext>& connection) {
    try {
        return stepOrFail([&](auto& engine) { return engine.subscribe(list, identity, requestLabel, connection); });
    } catch (...) {
        for (const auto& entry : list.entries) forget(entry.id);
        throw;
    }
}

int SubscriptionManager::resubscribe(const SubscriptionListImpl& list, const std::string& requestLabel,
                                     std::optional<int> resubscriptionId) {
    return stepOrFail([&](auto& engine) { return engine.resubscribe(list, requestLabel, resubscriptionId); });
}

int SubscriptionManager::subscribeSnapshot(Ref<RequestTemplateImpl>* result, const std::string& subscription,
                                           const OwnedCorrelationId& statusId, const Ref<UserHandleImpl>& identity) {
    const auto context = std::make_shared<SnapshotContext>(statusId, d_correlationRegistry);
    try {
        const int rc =
            stepOrFail([&](auto& engine) { return engine.subscribeSnapshot(subscription, identity, context); });
        if (rc == 0) *result = make<RequestTemplateImpl>(context, weak_from_this());
        return rc;
    } catch (...) {
        forget(statusId);
        throw;
    }
}

void SubscriptionManager::forget(const OwnedCorrelationId& id) {
    step(nullptr, [&](auto& engine) { engine.forget(id); });
}

void SubscriptionManager::cancelSubscription(std::span<const OwnedCorrelationId> ids) {
    step("cancelSubscription", [&](auto& engine) { engine.cancel(ids); });
}

void SubscriptionManager::cancelSubscriptionsByIdentity(const UserHandleImpl& identity) {
    step("cancelSubscriptionsByIdentity", [&](auto& engine) { engine.cancelByIdentity(identity); });
}

int SubscriptionManager::requestRecap(const OwnedCorrelationId& id) {
    int rc = -2;
    step("requestRecap", [&](auto& engine) { rc = engine.requestRecap(id); });
    return rc;
}

std::optional<int64_t> SubscriptionManager::streamHandleOf(const CorrelationKey& id) const {
    qormt::LockGuard guard(d_mutex);
    const SubscriptionInfo* const subscription = d_engine->findSubscription(id);
    if (!subscription || subscription->dataSets.empty() || !subscription->dataSets.front()->stream) return std::nullopt;
    return subscription->dataSets.front()->stream->handle;
}

int SubscriptionSummary::state() const { return subscription->state; }

std::vector<SubscriptionSummary> SubscriptionManager::subscriptions() const {
    qormt::LockGuard guard(d_mutex);
    return d_engine->summaries();
}

// ---- The network

void SubscriptionManager::processSubscriptionDataMessage(const qenbb::Blob& blob, const ConnectionContext& connection) {
    constexpr const char* name = "processSubscriptionDataMessage";
    if (isStopped(name)) return;
    apimsg::SubscriptionDataPayload payload(blob);
    apimsg::SubscriptionDataMsgIterator ticks(payload.bytes());
    ZRK_LOG_TO(d_category, DEBUG) << "SubscriptionManager is processing subscription data message with numEvents: "
                                  << ticks.numEvents();

    bool isToBeDelivered = false, hasRecaps = false;
    while (ticks.nextEvent()) (ticks.event().isRecapTick() ? hasRecaps : isToBeDelivered) = true;
    if (hasRecaps && !step(name, [&](auto& engine) { isToBeDelivered |= engine.processRecaps(payload, connection); })) {
        return;
    }
    if (!isToBeDelivered) return;

    std::optional<zrkapi_TimePoint> timeReceived;
    if (d_recordsReceiveTimes) zrkapi_HighResolutionClock_now(&timeReceived.emplace());
    if (d_hasSecureLoggers.load(std::memory_order_relaxed)) logSecurely(address(payload, connection));

    // Whom its ticks are for is looked up at its delivery: a stream that has ended by then is skipped.
    d_dataPublisher(d_dataEvents->create(std::move(payload), connection, timeReceived));
}

Ref<SubscriptionDataEventImpl> SubscriptionManager::createAddressedEvent(const qenbb::Blob& payload,
                                                                         const ConnectionContext& connection) const {
    return address(apimsg::SubscriptionDataPayload(payload), connection);
}

Ref<SubscriptionDataEventImpl> SubscriptionManager::address(const apimsg::SubscriptionDataPayload& payload,
                                                            const ConnectionContext& connection) const {
    const auto event = SubscriptionDataEventImpl::create(d_delivery, payload, connection);
    qormt::LockGuard guard(d_mutex);
    event->takeLists(std::bind_front(&StreamTable::deliveryListOf, &d_engine->streams()));
    return event;
}

void SubscriptionManager::logSecurely(const Ref<SubscriptionDataEventImpl>& event) {
    std::call_once(d_loggingPoolOnce, [&] {
        d_loggingPool = std::make_unique<qenmt::ThreadPool>(qormt::ThreadAttributes(), 0, 1, LOGGING_THREAD_IDLE_MS);
        ZRK_LOG_CATEGORY("kvapi.subscription");
        if (d_loggingPool->start() != 0)
            ZRK_LOG(ERROR) << "Failed to start a thread for realtime data service logging.";
    });
    (void)d_loggingPool->enqueueJob([event] { logRealtimeData(event.get()); });
}

bool SubscriptionManager::hasStreamIn(const qenbb::Blob& blob, const ConnectionContext& connection) const {
    qormt::LockGuard guard(d_mutex);
    const StreamTable& streams = d_engine->streams();
    if (!streams.hasStreamsOn(connection)) return false;
    const apimsg::SubscriptionDataPayload payload(blob);
    for (apimsg::SubscriptionDataMsgIterator ticks(payload.bytes()); ticks.nextEvent();) {
        if (streams.hasStreamId({ticks.event().streamId(), connection})) return true;
    }
    return false;
}

void SubscriptionManager::processSubscriptionLostMessage(const apimsg::MessageProlog& header,
                                                         const qenbb::Blob& payload,
                                                         const ConnectionContext& connection) {
    constexpr const char* name = "processSubscriptionLostMessage";
    if (isStopped(name)) return;
    if (apimsg::SubscriptionLost lost; RequestContentUtil::decode(&lost, header, payload)) {
        step(name, [&](auto& engine) { engine.processSubscriptionLost(lost, connection); });
    } else {
        ZRK_LOG_TO(d_category, ERROR) << (LogMessage() << "Failed to decode SubscriptionLost message")
                                             .addAttribute(LabelUtil::connectionContextLabel(connection));
    }
}

void SubscriptionManager::processUpdateStreams(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                               const ConnectionContext& connection) {
    constexpr const char* name = "processUpdateStreams";
    if (isStopped(name)) return;
    if (apimsg::UpdateStreams update; RequestContentUtil::decode(&update, header, payload)) {
        step(name, [&](auto& engine) { engine.processUpdateStreams(update, connection); });
    } else {
        ZRK_LOG_TO(d_category, ERROR) << "Failed to decode UpdateStreams message";
    }
}

// ---- Connections and services

void SubscriptionManager::connectionUp(const ConnectionContext& connection) {
    step("connectionUp", [&](auto& engine) { engine.connectionUp(connection); });
}

void SubscriptionManager::connectionDown(const ConnectionContext& connection) {
    step("connectionDown", [&](auto& engine) { engine.connectionDown(connection); });
}

void SubscriptionManager::serviceUp(const ConnectionContext& connection, unsigned serviceCode) {
    step("serviceUp", [&](auto& engine) { engine.serviceUp(connection, serviceCode); });
}

void SubscriptionManager::serviceDown(const ConnectionContext& connection, unsigned serviceCode) {
    step("serviceDown", [&](auto& engine) { engine.serviceDown(connection, serviceCode); });
}

void SubscriptionManager::failover(const std::set<unsigned>& serviceCodes) {
    step("failover", [&](auto& engine) { engine.failover(serviceCodes); });
}

void SubscriptionManager::sendPendingRequests() {
    step("sendPendingRequests", [&](auto& engine) { engine.sendPendingRequests(); });
}

// ---- Probes

bool SubscriptionManager::isSubscriptionInDataSet(unsigned serviceCode, const ServiceImpl& service) const {
    qormt::LockGuard guard(d_mutex);
    return service.ownsServiceId(int(serviceCode)) && d_engine->findSubscriptionOf(service);
}

int SubscriptionManager::encodeProbeSubscription(ProbeRequest* probe, const ServiceImpl& service) const {
    qormt::LockGuard guard(d_mutex);
    const SubscriptionInfo* const subscription = d_engine->findSubscriptionOf(service);
    if (!subscription) return 1;
    const SubscriptionRequestInfo info = subscription->requestInfo;
    ProbeRequest result{{}, subscription->identity, service.defaultServiceId};
    guard.unlock();

    apimsg::SubscriptionRequest request;
    request.resolveRequired = info.requiresResolution();
    request.topicStringList = {*info.topic};
    if (!RequestContentUtil::encode(&result.packet, apimsg::MessageType::SUBSCRIPTION_REQUEST, request,
                                    d_blobBufferFactory.get()) ||
        !RequestContentUtil::addFeatureUsage(&result.packet.header, extractFeatureUsage(*info.requestLabel))) {
        ZRK_LOG_TO(d_category, ERROR) << "Internal error: failed to encode probe subscription";
        return -1;
    }
    *probe = std::move(result);
    return 0;
}

int SubscriptionManager::encodeProbeUnsubscription(RequestPart* packet, int64_t streamHandle) const {
    const apimsg::DesubscriptionRequest request{{streamHandle}};
    ZRK_LOG_TO(d_category, DEBUG) << "UnsubscriptionRequest = " << qenat::printed(request);
    if (RequestContentUtil::encode(packet, apimsg::MessageType::UNSUBSCRIPTION_REQUEST, request,
                                   d_blobBufferFactory.get())) {
        return 0;
    }
    ZRK_LOG_TO(d_category, ERROR) << "Internal error: failed to encode unsubscription request";
    return fail(10, "Error encoding unsubscription request");
}

}  // namespace Tarnwell
