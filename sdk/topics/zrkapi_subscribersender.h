// What a provider tells the connections of its subscribers, ticks aside: replies, lost subscriptions, and which topics
// there are.
#pragma once

#include <span>

#include "apimsg_serviceregistration.h"
#include "qutl_log.h"
#include "zrkapi_requester.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_subscribertables.h"

namespace Tarnwell {

// Any thread may call it, under any lock: nothing waits. A packet that a connection refuses is lost with it. The
// context and the category outlive it.
class SubscriberSender {
public:
    // Each topic of a request has a reply of its own.
    struct ReplyTo {
        Requester requester;
        bool isMoreToCome;
    };

    SubscriberSender(const SessionContext& context, const qutl::ObjectCategory& category)
        : d_context(context), d_category(category) {}

    void acceptSubscription(const ReplyTo& to, const std::string& topicString, int64_t topicId) const;
    void refuseSubscription(const ReplyTo& to, const std::string& topicString, const char* text) const;
    void answerResubscription(const ReplyTo& to, const std::string& topicString, std::optional<int64_t> topicId) const;
    void answerUnsubscription(const ReplyTo& to, int64_t topicId, bool isAccepted) const;

    // The reason may be null.
    void sendSubscriptionLost(const ConnectionContext& connection, std::span<const int64_t> topicIds,
                              const char* reason) const;

    // For a new subscriber of a control topic.
    void sendTopicList(const ConnectionContext& connection, TopicImpl& controlTopic,
                       const SubscriberTables::Topics& topics) const;
    // For all subscribers of one.
    void announce(const SubscriberTables::Subscribers& control, std::span<const Ref<TopicImpl>> topics,
                  bool areAvailable) const;

private:
    template <class Message>
    void sendControlMessage(const ReplyTo& to, int messageType, const Message& message) const;

    // The kinds of lists differ only in their names, and on the wire only by whether their topics are available.
    using TopicList = apimsg::TopicAvailableEvent;
    bool broadcastAvailabilityEvent(const TopicList& list, const char* typeName, bool areAvailable,
                                    TopicImpl& controlTopic, const SubscriberTables::Connections& connections) const;

    const SessionContext& d_context;
    const qutl::ObjectCategory& d_category;
};

}  // namespace Tarnwell
