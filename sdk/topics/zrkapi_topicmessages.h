// The messages by which a provider's application learns what becomes of its topics, and the events that carry them.
#pragma once

#include "qutl_log.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_topicimpl.h"

namespace Tarnwell {

// Any thread may call it. The context and the category, which are those of a manager, outlive it.
class TopicMessages {
public:
    TopicMessages(const SessionContext& context, const qutl::ObjectCategory& category)
        : d_context(context), d_category(category) {}

    // With the topic's string. Only from a message that is bound to its topic can the application get that.
    Ref<MessageImpl> create(AdminMessageType type, const TopicImpl& topic, bool isBound = true,
                            const OwnedCorrelationId& id = {}) const;
    Ref<MessageImpl> createWithReason(AdminMessageType type, const TopicImpl& topic, const char* reason,
                                      bool isBound = true) const;

    void setElement(MessageImpl& message, Name name, Value value) const;
    void log(const MessageImpl& message) const;

    // An event of this one message.
    void publish(int eventType, Ref<MessageImpl> message) const;

    // An event that is made with its first message.
    class Event {
    public:
        explicit Event(const TopicMessages& messages, int eventType = ZRKAPI_EVENTTYPE_TOPIC_STATUS)
            : d_messages(messages), d_eventType(eventType) {}

        void add(Ref<MessageImpl> message);
        void addAndLog(Ref<MessageImpl> message);
        void publish(bool alsoWhenEmpty = false);

    private:
        const TopicMessages& d_messages;
        const int d_eventType;
        Ref<SimpleEventList> d_event;
    };

private:
    const SessionContext& d_context;
    const qutl::ObjectCategory& d_category;
};

}  // namespace Tarnwell
