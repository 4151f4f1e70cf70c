// Knows which connection subscribes to which topic of a provider: answers the network's subscription requests, tells
// the application of them, and carries ticks and recaps to the connections that want them.
#pragma once

#include <memory>
#include <span>

#include "apimsg_subscription.h"
#include "zrkapi_pendingrecaprequestsmap.h"
#include "zrkapi_providercontext.h"
#include "zrkapi_publishevent.h"
#include "zrkapi_subscribersender.h"
#include "zrkapi_subscribertables.h"
#include "zrkapi_tickbuffercache.h"
#include "zrkapi_topicmessages.h"

namespace Tarnwell {

// Any thread may call it. Only publish may wait. It has the session's tick cache and pending recaps.
class SubscriberManager : public std::enable_shared_from_this<SubscriberManager> {
public:
    // With topic options, messages also tell how the subscriber has written the topic, and "TopicResubscribed" tells of
    // further subscriptions.
    explicit SubscriberManager(const ProviderContext& context, bool withTopicOptions = false);

    // ---- From the network. Each topic of a request gets a reply of its own.

    void handleSubscriptionRequest(const apimsg::SubscriptionRequest& request, const Requester& requester);
    void handleResubscriptionRequest(const apimsg::ResubscriptionRequest& request, const Requester& requester);
    void handleUnsubscriptionRequest(const apimsg::DesubscriptionRequest& request, const Requester& requester);
    void handleConnectionDown(const ConnectionContext& connection);

    // ---- From the application

    // Sends one packet to each connection that a message is for, then waits while too much output waits on these. 0; 1
    // with the last error, and nothing sent, when a recap is refused; or the code of a packet that is too large.
    [[nodiscard]] int publish(const PublishEventImpl& event);

    // The topic manager calls these under its mutex. Deleted topics keep their subscribers. The reason may be null.
    void topicsAvailable(const Ref<TopicImpl>& topic);
    void deleteTopics(std::span<const Ref<TopicImpl>> topics);
    void terminateTopics(std::span<const Ref<TopicImpl>> topics, const char* reason);

    // The subscribers learn of it from the network.
    void handleServiceDeregistered(const Ref<ServiceImpl>& service);

    // ---- Questions

    size_t numSubscribedTopics() const;  // without control topics
    size_t numSubscribedConnections() const;
    size_t numAvailableTopics(const ServiceImpl& service);
    bool isSubscribed(const ConnectionContext& connection, int64_t topicId) const;
    bool isPendingRecap(const zrkapi_CorrelationId& id, int64_t topicId, const ConnectionContext& connection) const;

private:
    using ReplyTo = SubscriberSender::ReplyTo;
    using Event = TopicMessages::Event;

    void handleDeferredSubscription(const std::string& topicString, int sequenceNumber, const ReplyTo& to);
    Ref<TopicImpl> claimTopic(std::string_view topicString, bool* isCreated) REQUIRES(d_mutex);
    void subscribeToControlTopic(const Ref<TopicImpl>& topic, const ConnectionContext& connection) REQUIRES(d_mutex);
    void subscribeToTopic(const Ref<TopicImpl>& topic, bool isCreated, const ConnectionContext& connection)
        REQUIRES(d_mutex);
    bool replayFromCache(const TopicImpl& topic, uint32_t firstNumber, const ConnectionContext& connection)
        REQUIRES(d_mutex);
    Ref<MessageImpl> withOptions(Ref<MessageImpl> message, const TopicImpl& topic) const;

    bool unsubscribeTopic(Event* event, const ConnectionContext& connection, int64_t topicId, const char* reason)
        REQUIRES(d_mutex);
    SubscriberTables::Connections unsubscribeAll(Event* event, const TopicImpl& topic, const char* reason)
        REQUIRES(d_mutex);
    void topicsUnavailable(std::span<const Ref<TopicImpl>> topics) REQUIRES(d_mutex);

    // Whoever drops the last copy of a recap id calls the second: so the first must not hold the mutex either.
    void requestUserRecap(const Ref<TopicImpl>& topic, const ConnectionContext& connection,
                          RecapRequestContext::Kind kind) EXCLUDES(d_mutex);
    void clearRecapState(uint64_t key) EXCLUDES(d_mutex);

    const ProviderContext d_context;
    const bool d_withTopicOptions;
    qutl::ObjectCategory d_category;
    const TopicMessages d_messages{d_context, d_category};
    const SubscriberSender d_sender{d_context, d_category};
    const std::shared_ptr<PendingRecapRequestsMap> d_pendingRecaps = std::make_shared<PendingRecapRequestsMap>();

    // Events are published and packets handed over under it, so that they keep the order of what they tell. The
    // network thread takes it: nothing waits under it.
    mutable qormt::Mutex d_mutex;
    SubscriberTables d_tables GUARDED_BY(d_mutex);
    TickBufferCache d_tickCache{std::chrono::seconds(5), 16 << 20};
};

}  // namespace Tarnwell
