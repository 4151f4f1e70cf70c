/*
 * Lets events hand out their messages one by one and run their callbacks before delivery. One
 * iterator serves all events that keep messages side by side: it looks at the event's own storage
 * and holds a reference to the event, so the storage lasts as long as the iterator.
 */
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

// Gives bare pointers that the event still owns. A list must have all its messages before it is
// iterated over, since adding one may move the storage.
class SimpleEventMessageIterator : public MessageIteratorImpl {
public:
    SimpleEventMessageIterator(EventImpl* event, std::span<const Ref<zrkapi_Message>> messages)
        : d_event(event), d_messages(messages) {}

    zrkapi_Message* next() override { return d_next < d_messages.size() ? d_messages[d_next++].get() : nullptr; }

private:
    const Ref<EventImpl> d_event;  // which has the messages
    const std::span<const Ref<zrkapi_Message>> d_messages;
    size_t d_next = 0;
};

}  // namespace

Ref<MessageIteratorImpl> iterateOver(EventImpl* event, std::span<const Ref<zrkapi_Message>> messages) {
    return make<SimpleEventMessageIterator>(event, messages);
}

// A null message needs no case of its own: next() gives it as null, which already means the end.
Ref<MessageIteratorImpl> SimpleEvent::createMessageIterator() { return iterateOver(this, std::span(&d_message, 1)); }

void SimpleEvent::beforeDelivery() {
    if (d_callback) d_callback();
}

void SimpleEventInternal::beforeDelivery() {
    for (const auto& callback : d_callbacks) callback();
}

void SimpleEventList::addMessage(Ref<zrkapi_Message> message, std::function<void()> callback) {
    d_messages.push_back(std::move(message));
    addCallback(std::move(callback));
}

void SimpleEventList::addCallback(std::function<void()> callback) {
    // Empty ones are left out here, because calling one in beforeDelivery() would throw.
    if (callback) d_callbacks.push_back(std::move(callback));
}

Ref<MessageIteratorImpl> SimpleEventList::createMessageIterator() { return iterateOver(this, d_messages); }

void SimpleEventList::beforeDelivery() {
    for (const auto& callback : d_callbacks) callback();
}

}  // namespace Tarnwell
