#include "zrkapi_subscribermanager.h"

#include <algorithm>

#include "qenat_print.h"
#include "qormt_spinninglockguard.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_publication.h"
#include "zrkapi_recapcorrelationidutil.h"
#include "zrkapi_recapvalidator.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {
namespace {

using enum AdminMessageType;

const Name s_topicWithOptions("topicWithOptions"), s_isSolicited("isSolicited");

LogMessage aboutTopic(LogMessage line, int64_t topicId) {
    line.addAttribute(LabelUtil::topicIdLabel(topicId));
    return line;
}

std::unordered_set<int64_t> idsOf(std::span<const Ref<TopicImpl>> topics) {
    std::unordered_set<int64_t> ids;
    for (const Ref<TopicImpl>& topic : topics) ids.insert(topic->id);
    return ids;
}

}  // namespace

SubscriberManager::SubscriberManager(const ProviderContext& context, bool withTopicOptions)
    : d_context(context), d_withTopicOptions(withTopicOptions) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.subscribermanager", context.sessionId);
}

// ---- Subscribers come

void SubscriberManager::handleSubscriptionRequest(const apimsg::SubscriptionRequest& request,
                                                  const Requester& requester) {
    ZRK_LOG_TO(d_category, DEBUG) << requester.connection << " --> SubscriptionRequest = " << qenat::printed(request);
    const size_t numTopics = request.topicStringList.size();
    if (numTopics != request.contextList.size()) {
        ZRK_LOG_TO(d_category, ERROR) << "Ignoring invalid subscription request.";
        return;
    }
    for (size_t i = 0; i < numTopics; ++i) {
        const std::string& topicString = request.topicStringList[i];
        ReplyTo to{requester, i + 1 < numTopics};
        if (!TopicStringUtil::hasTopic(topicString)) {
            ZRK_LOG_TO(d_category, ERROR) << "Failing invalid subscription topic: " << topicString;
            d_sender.refuseSubscription(to, topicString, "Invalid subscription topic.");
            continue;
        }
        d_context.deferredRequestManager->deferRequest(
            [weak = weak_from_this(), topicString, number = request.contextList[i].sequenceNumber, to = std::move(to)] {
                if (const auto self = weak.lock()) self->handleDeferredSubscription(topicString, number, to);
            },
            std::string(TopicStringUtil::serviceName(topicString)), requester.connection);
    }
}

// The number is that of the last tick that the subscriber has; 0 for none.
void SubscriberManager::handleDeferredSubscription(const std::string& topicString, int sequenceNumber,
                                                   const ReplyTo& to) {
    const ConnectionContext& connection = to.requester.connection;
    const std::string_view normalized = TopicStringUtil::removeQuery(topicString);

    qormt::LockGuard guard(d_mutex);
    bool isCreated = false;
    const Ref<TopicImpl> topic = claimTopic(normalized, &isCreated);
    if (!topic) {
        ZRK_LOG_TO(d_category, DEBUG) << "Error creating TopicImpl for topic: " << normalized;
        return d_sender.refuseSubscription(to, topicString, "Cannot find the corresponding registered service");
    }
    topic->setStringWithOptions(topicString);
    if (topic->isControlTopic()) {
        ZRK_LOG_TO(d_category, TRACE) << "Handling ControlTopic subscription request on topic " << topic->topicString()
                                      << " over connection " << connection;
        d_sender.acceptSubscription(to, topicString, topic->id);
        return subscribeToControlTopic(topic, connection);
    }

    ZRK_LOG_TO(d_category, TRACE) << "Handling topic subscription request on topic " << topic->topicString()
                                  << " from Sequence Number " << sequenceNumber << " over connection " << connection;
    d_sender.acceptSubscription(to, topicString, topic->id);
    subscribeToTopic(topic, isCreated, connection);
    const bool canHaveRecap = isCreated && topic->service->publisherSupportsRecap;
    // One that has nothing also lacks what was there before the first tick.
    const bool needsRecap = canHaveRecap && sequenceNumber == 0;
    if (!needsRecap && replayFromCache(*topic, static_cast<uint32_t>(sequenceNumber) + 1, connection)) return;
    topic->raiseSequenceNumber(sequenceNumber);
    guard.unlock();
    // A creation that has come since finds the subscriber, and asks for its recap.
    if (canHaveRecap) requestUserRecap(topic, connection, RecapRequestContext::NEW_SUBSCRIPTION);
}

// Finds or makes the topic, and marks it as subscribed to: from then on a deletion leaves it in the registry. One that
// has left between the finding and the marking is made anew.
Ref<TopicImpl> SubscriberManager::claimTopic(std::string_view topicString, bool* isCreated) {
    for (;;) {
        Ref<TopicImpl> topic = d_context.topicRegistry->createTopic(topicString);
        if (!topic || topic->isControlTopic()) return topic;
        *isCreated = topic->setSubscriptionState(TopicImpl::SUBSCRIBED).numCreations != 0;
        if (d_context.topicRegistry->contains(*topic)) return topic;
    }
}

void SubscriberManager::subscribeToControlTopic(const Ref<TopicImpl>& topic, const ConnectionContext& connection) {
    d_tables.add(connection, topic);
    d_sender.sendTopicList(connection, *topic, d_tables.getService(topic->service).availableTopics);
}

void SubscriberManager::subscribeToTopic(const Ref<TopicImpl>& topic, bool isCreated,
                                         const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, TRACE) << "Adding connection context " << connection << " for topic "
                                  << topic->topicString();
    Event event(d_messages);
    if (d_tables.add(connection, topic)) {
        event.addAndLog(withOptions(d_messages.create(TOPIC_SUBSCRIBED, *topic, isCreated), *topic));
        if (isCreated) event.addAndLog(d_messages.create(TOPIC_ACTIVATED, *topic));
    } else if (d_withTopicOptions) {
        const char* const reason = "Received subscription request for the same topic from subscriber";
        event.addAndLog(
            withOptions(d_messages.createWithReason(TOPIC_RESUBSCRIBED, *topic, reason, isCreated), *topic));
    }
    event.publish();
}

Ref<MessageImpl> SubscriberManager::withOptions(Ref<MessageImpl> message, const TopicImpl& topic) const {
    if (d_withTopicOptions) d_messages.setElement(*message, s_topicWithOptions, topic.stringWithOptions());
    return message;
}

// Whether the subscriber now has all that it can get without a recap.
bool SubscriberManager::replayFromCache(const TopicImpl& topic, uint32_t firstNumber,
                                        const ConnectionContext& connection) {
    const std::optional<uint32_t> found = d_tickCache.find(topic.id, firstNumber).sequenceNumber;
    if (!found) {
        ZRK_LOG_TO(d_category, DEBUG) << "Failed to find requested cache info for topic: " << topic.topicString()
                                      << " seqNo: " << firstNumber << " ctx: " << connection;
        return false;
    }
    if (*found > firstNumber && topic.service->publisherSupportsRecap) {
        ZRK_LOG_TO(d_category, DEBUG) << "Found tickbuffercache entry sequence number: " << *found
                                      << " is higher than requested sequence: " << firstNumber;
        return false;
    }
    ZRK_LOG_TO(d_category, TRACE) << "Starting tick buffer cache replay from sequence number: " << firstNumber
                                  << " requested sequence: " << firstNumber
                                  << " found topic sequence number: " << *found;
    const size_t count =
        d_tickCache.iterate(topic.id, firstNumber, [&](int messageType, const qenbb::Blob& payload) {
            if (const int rc =
                    Requester(connection).sendPacket(d_context.platformProxy.get(), messageType, 0, payload)) {
                ZRK_LOG_TO(d_category, WARN)
                    << (LogMessage() << "Failed to resend event").addAttribute(LabelUtil::resultCodeLabel(rc));
            }
            return true;
        });
    ZRK_LOG_TO(d_category, DEBUG) << aboutTopic(LogMessage() << "Ticks replayed = " << count, topic.id);
    return true;
}

void SubscriberManager::handleResubscriptionRequest(const apimsg::ResubscriptionRequest& request,
                                                    const Requester& requester) {
    ZRK_LOG_TO(d_category, DEBUG) << requester.connection << " --> ResubscriptionRequest = " << qenat::printed(request);
    for (const apimsg::Resubscription& entry : request.resubscriptionList) {
        const ReplyTo to{requester, &entry != &request.resubscriptionList.back()};
        const int64_t topicId = entry.subscriptionHandle;
        ZRK_LOG_TO(d_category, TRACE) << aboutTopic(
            LogMessage() << "Handling ResubscriptionRequest on topic " << entry.topicString, topicId);
        const Ref<TopicImpl> topic = d_context.topicRegistry->find(topicId);
        if (!topic || topic->isControlTopic()) {
            const LogMessage line = LogMessage() << "Ignoring ResubscriptionRequest for "
                                                 << (topic ? "control topic." : "unknown topicId");
            ZRK_LOG_TO(d_category, DEBUG) << (topic ? line : aboutTopic(line, topicId));
            d_sender.answerResubscription(to, entry.topicString, std::nullopt);
            continue;
        }
        topic->setStringWithOptions(entry.topicString);
        if (d_withTopicOptions) {
            const char* const reason = "Received resubscription request for the topic from subscriber";
            Event event(d_messages);
            event.addAndLog(withOptions(
                d_messages.createWithReason(TOPIC_RESUBSCRIBED, *topic, reason, topic->isCreated()), *topic));
            event.publish();
        }
        d_sender.answerResubscription(to, entry.topicString, topicId);
        if (topic->isCreated() && topic->service->publisherSupportsRecap) {
            requestUserRecap(topic, requester.connection, RecapRequestContext::RESUBSCRIPTION);
        }
    }
}

// ---- Subscribers go

void SubscriberManager::handleUnsubscriptionRequest(const apimsg::DesubscriptionRequest& request,
                                                    const Requester& requester) {
    ZRK_LOG_TO(d_category, DEBUG) << requester.connection << " --> UnsubscriptionRequest = " << qenat::printed(request);
    Event event(d_messages);
    qormt::LockGuard guard(d_mutex);
    for (const int64_t& topicId : request.subscriptionHandle) {
        const bool isAccepted = unsubscribeTopic(&event, requester.connection, topicId,
                                                 "Received unsubscription request for the topic from subscriber");
        d_sender.answerUnsubscription({requester, &topicId != &request.subscriptionHandle.back()}, topicId, isAccepted);
    }
    event.publish();
}

void SubscriberManager::handleConnectionDown(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << connection << " --> ConnectionDown";
    Event event(d_messages);
    qormt::LockGuard guard(d_mutex);
    if (!d_tables.findTopics(connection)) {
        ZRK_LOG_TO(d_category, DEBUG) << "No subscriptions found over connection " << connection;
    }
    while (const SubscriberTables::Topics* const topics = d_tables.findTopics(connection)) {
        const int64_t topicId = topics->begin()->first;
        ZRK_LOG_TO(d_category, DEBUG) << aboutTopic(
            LogMessage() << connection << " --> generated Unsubscribe request for topic", topicId);
        unsubscribeTopic(&event, connection, topicId, "Connection on which the topic is available has gone down");
    }
    event.publish();
}

// False when the connection doesn't have the topic.
bool SubscriberManager::unsubscribeTopic(Event* event, const ConnectionContext& connection, int64_t topicId,
                                         const char* reason) {
    const Ref<TopicImpl> subscribed = d_tables.findSubscription(connection, topicId);
    const Ref<TopicImpl> topic = subscribed ? subscribed : d_context.topicRegistry->find(topicId);
    if (!topic) {
        ZRK_LOG_TO(d_category, INFO) << aboutTopic(
            LogMessage() << connection << " --> Received UnsubscriptionRequest for unknown topic", topicId);
        return false;
    }
    ZRK_LOG_TO(d_category, TRACE) << aboutTopic(
        LogMessage() << "Handling UnsubscriptionRequest on topic = " << topic->topicString(), topicId);
    if (!subscribed) {
        ZRK_LOG_TO(d_category, INFO) << "Received UnsubscriptionRequest for topic = " << topic->topicString()
                                     << " from unknown connection " << connection;
        return false;
    }
    if (d_tables.remove(connection, *topic) && !topic->isControlTopic()) {
        const bool isCreated = topic->setSubscriptionState(TopicImpl::UNSUBSCRIBED).numCreations != 0;
        if (isCreated) event->addAndLog(d_messages.createWithReason(TOPIC_DEACTIVATED, *topic, reason));
        event->addAndLog(d_messages.createWithReason(TOPIC_UNSUBSCRIBED, *topic, reason, isCreated));
    }
    return true;
}

// Returns those that had the topic.
SubscriberTables::Connections SubscriberManager::unsubscribeAll(Event* event, const TopicImpl& topic,
                                                                const char* reason) {
    const SubscriberTables::Connections* const subscribers = d_tables.findSubscribers(topic);
    SubscriberTables::Connections connections = subscribers ? *subscribers : SubscriberTables::Connections();
    for (const ConnectionContext& connection : connections) unsubscribeTopic(event, connection, topic.id, reason);
    return connections;
}

// ---- Ticks and recaps

int SubscriberManager::publish(const PublishEventImpl& event) {
    const PublishMessageList& messages = event.messages();
    ZRK_LOG_TO(d_category, TRACE) << "Received event for publish with num Messages = " << messages.size();
    bool canEncodeAll = true, hasRecaps = false;
    for (PublishMessageInfo* const message : messages) {
        canEncodeAll &= message->prepare();
        hasRecaps |= message->metadata.recapId != nullptr;
    }

    RecapValidator::Requests requests;
    Publication publication(d_context, d_category, &d_tickCache);
    {
        const qormt::SpinningLockGuard guard(d_mutex);
        if (hasRecaps && RecapValidator::check(&requests, messages, *d_pendingRecaps, d_category) != 0) return 1;
        for (size_t i = 0; i < messages.size(); ++i) {
            publication.add(*messages[i], hasRecaps ? requests[i].get() : nullptr, d_tables);
        }
        publication.send();
        if (hasRecaps) RecapValidator::settle(requests, messages, publication, d_pendingRecaps.get());
    }
    if (const int rc = publication.finish()) return rc;
    return canEncodeAll ? 0 : fail(ZRKAPI_ERROR_UNKNOWN, "BER encoding error for publish event");
}

void SubscriberManager::requestUserRecap(const Ref<TopicImpl>& topic, const ConnectionContext& connection,
                                         RecapRequestContext::Kind kind) {
    const OwnedCorrelationId id = RecapCorrelationIdUtil::create(
        [weak = weak_from_this()](uint64_t key) {
            if (const auto self = weak.lock()) self->clearRecapState(key);
        },
        d_pendingRecaps);
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage()
                                      << "Requesting user recap for topic = " << topic->topicString() << id);
    d_pendingRecaps->add(RecapCorrelationIdUtil::key(id),
                         std::make_shared<RecapRequestContext>(RecapRequestContext{topic, kind, connection}));

    const Ref<MessageImpl> message = d_messages.create(TOPIC_RECAP, *topic, true, id);
    d_messages.setElement(*message, s_isSolicited, kind == RecapRequestContext::RESUBSCRIPTION);
    d_messages.publish(ZRKAPI_EVENTTYPE_TOPIC_STATUS, withOptions(message, *topic));
}

void SubscriberManager::clearRecapState(uint64_t key) {
    ZRK_LOG_TO(d_category, TRACE) << "Inside clearRecapState with cid_key = " << key;
    PendingRecapRequestsMap::Request request;  // outlives the guard
    qormt::LockGuard guard(d_mutex);
    request = d_pendingRecaps->take(key);
    if (!request) return;
    ZRK_LOG_TO(d_category, WARN) << "CorrelationId " << key << " destroyed without completing a recap response";
    if (!request->isStarted) return;
    ZRK_LOG_TO(d_category, WARN) << "Publisher started responding to recap for CorrelationId: " << key
                                 << " without sending a Message::FRAGMENT_END. Terminating subscription.";
    d_sender.sendSubscriptionLost(request->connection, {&request->topic->id, 1},
                                  "Subscription terminated due to bad publisher");
}

// ---- Topics come and go

void SubscriberManager::topicsAvailable(const Ref<TopicImpl>& topic) {
    if (takesContributionRequests(topic->service)) return;
    qormt::LockGuard guard(d_mutex);
    SubscriberTables::ServiceContext& service = d_tables.getService(topic->service);
    service.availableTopics.emplace(topic->id, topic);
    if (service.controlTopics.empty()) {
        ZRK_LOG_TO(d_category, TRACE) << "No active subscribers for control topic of topic = " << topic->topicString();
    }
    for (const auto& [id, control] : service.controlTopics) d_sender.announce(control, {&topic, 1}, true);

    const SubscriberTables::Connections* const subscribers = d_tables.findSubscribers(*topic);
    if (!subscribers || !topic->service->publisherSupportsRecap) return;
    const SubscriberTables::Connections waiting = *subscribers;
    guard.unlock();
    for (const ConnectionContext& connection : waiting) {
        requestUserRecap(topic, connection, RecapRequestContext::NEW_SUBSCRIPTION);
    }
}

void SubscriberManager::deleteTopics(std::span<const Ref<TopicImpl>> topics) {
    qormt::LockGuard guard(d_mutex);
    topicsUnavailable(topics);
}

void SubscriberManager::topicsUnavailable(std::span<const Ref<TopicImpl>> topics) {
    std::map<SubscriberTables::ServiceContext*, std::vector<Ref<TopicImpl>>> goneByService;
    for (const Ref<TopicImpl>& topic : topics) {
        SubscriberTables::ServiceContext* const service = d_tables.findService(topic->service.get());
        if (service && service->availableTopics.erase(topic->id)) goneByService[service].push_back(topic);
    }
    for (const auto& [service, gone] : goneByService) {
        if (service->controlTopics.empty()) {
            ZRK_LOG_TO(d_category, TRACE)
                << "No active subscribers for control topic on service " << gone.front()->service->name.string();
        }
        for (const auto& [id, control] : service->controlTopics) d_sender.announce(control, gone, false);
    }
    d_pendingRecaps->removeByTopicHandles(idsOf(topics));
}

void SubscriberManager::terminateTopics(std::span<const Ref<TopicImpl>> topics, const char* reason) {
    Event event(d_messages);
    std::map<ConnectionContext, std::vector<int64_t>> lostByConnection;
    qormt::LockGuard guard(d_mutex);
    topicsUnavailable(topics);
    for (const Ref<TopicImpl>& topic : topics) {
        if (takesContributionRequests(topic->service)) continue;
        for (const auto& connection : unsubscribeAll(&event, *topic, "Topic has been deleted by publisher")) {
            lostByConnection[connection].push_back(topic->id);
        }
    }
    event.publish();
    for (auto& [connection, topicIds] : lostByConnection) {
        std::ranges::sort(topicIds);
        d_sender.sendSubscriptionLost(connection, topicIds, reason);
    }
}

void SubscriberManager::handleServiceDeregistered(const Ref<ServiceImpl>& service) {
    const char* const reason = "Service that has been deregistered by publisher";
    d_context.deferredRequestManager->discardRequests(service->name.string());

    Event event(d_messages);
    qormt::LockGuard guard(d_mutex);
    const std::vector<Ref<TopicImpl>> topics = d_context.topicRegistry->topicsOfService(service.get());
    for (const Ref<TopicImpl>& topic : topics) {
        if (takesContributionRequests(service)) {
            event.addAndLog(d_messages.createWithReason(TOPIC_DEACTIVATED, *topic, reason));
        } else {
            unsubscribeAll(&event, *topic, reason);
        }
    }
    const auto controlTopics = d_tables.getService(service).controlTopics;
    for (const auto& [id, control] : controlTopics) {
        for (const ConnectionContext& connection : control.connections)
            unsubscribeTopic(&event, connection, id, reason);
    }
    d_tables.removeService(service.get());
    d_pendingRecaps->removeByTopicHandles(idsOf(topics));
    event.publish();
}

// ---- Questions

size_t SubscriberManager::numSubscribedTopics() const {
    qormt::LockGuard guard(d_mutex);
    return d_tables.numSubscribedTopics();
}

size_t SubscriberManager::numSubscribedConnections() const {
    qormt::LockGuard guard(d_mutex);
    return d_tables.numSubscribedConnections();
}

size_t SubscriberManager::numAvailableTopics(const ServiceImpl& service) {
    qormt::LockGuard guard(d_mutex);
    const SubscriberTables::ServiceContext* const context = d_tables.findService(&service);
    return context ? context->availableTopics.size() : 0;
}

bool SubscriberManager::isSubscribed(const ConnectionContext& connection, int64_t topicId) const {
    qormt::LockGuard guard(d_mutex);
    return static_cast<bool>(d_tables.findSubscription(connection, topicId));
}

bool SubscriberManager::isPendingRecap(const zrkapi_CorrelationId& id, int64_t topicId,
                                       const ConnectionContext& connection) const {
    const PendingRecapRequestsMap::Request request = d_pendingRecaps->find(RecapCorrelationIdUtil::key(id));
    return request && request->topic->id == topicId && request->connection == connection;
}

}  // namespace Tarnwell
