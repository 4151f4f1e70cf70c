#include "zrkapi_topicmessages.h"

#include "zrkapi_fieldimpl.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {
namespace {

const Name s_topic("topic"), s_reason("reason");

}  // namespace

Ref<MessageImpl> TopicMessages::create(AdminMessageType type, const TopicImpl& topic, bool isBound,
                                       const OwnedCorrelationId& id) const {
    Ref<MessageImpl> message = d_context.adminServiceHolder->createAdminMessage(type, id);
    setElement(*message, s_topic, topic.topicString());
    if (isBound) message->providerTopic = {topic.id, topic.sessionId};
    return message;
}

Ref<MessageImpl> TopicMessages::createWithReason(AdminMessageType type, const TopicImpl& topic, const char* reason,
                                                 bool isBound) const {
    Ref<MessageImpl> message = create(type, topic, isBound);
    setElement(*message, s_reason, std::string(reason));
    return message;
}

void TopicMessages::setElement(MessageImpl& message, Name name, Value value) const {
    if (AdminDictionaryUtil::elements(message).setElement(name, std::move(value)) == 0) return;
    ZRK_LOG_TO(d_category, ERROR) << message.type().string() << " schema does not contain '" << name.string()
                                  << "' field";
}

void TopicMessages::log(const MessageImpl& message) const {
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Publishing message: " << message);
}

void TopicMessages::publish(int eventType, Ref<MessageImpl> message) const {
    d_context.statusPublisher(make<SimpleEvent>(eventType, std::move(message)));
}

void TopicMessages::Event::add(Ref<MessageImpl> message) {
    if (!d_event) d_event = make<SimpleEventList>(d_eventType);
    d_event->addMessage(std::move(message));
}

void TopicMessages::Event::addAndLog(Ref<MessageImpl> message) {
    d_messages.log(*message);
    add(std::move(message));
}

void TopicMessages::Event::publish(bool alsoWhenEmpty) {
    if (!d_event && alsoWhenEmpty) d_event = make<SimpleEventList>(d_eventType);
    if (d_event) d_messages.d_context.statusPublisher(std::move(d_event));
}

}  // namespace Tarnwell
