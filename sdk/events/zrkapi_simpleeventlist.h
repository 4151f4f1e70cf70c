// Events that hold their messages, with functions to call when they are delivered: most events that the library makes
// itself. An empty callback is no callback.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "zrkapi_eventimpl.h"

namespace Tarnwell {

// For any event that keeps its messages side by side.
Ref<MessageIteratorImpl> iterateOver(EventImpl* event, std::span<const Ref<zrkapi_Message>> messages);

// With one message, or none.
class SimpleEvent : public EventImpl {
public:
    SimpleEvent(int eventType, Ref<zrkapi_Message> message, std::function<void()> callback = nullptr)
        : d_eventType(eventType), d_message(std::move(message)), d_callback(std::move(callback)) {}

    int eventType() const override { return d_eventType; }
    Ref<MessageIteratorImpl> createMessageIterator() override;
    void beforeDelivery() override;

private:
    const int d_eventType;
    const Ref<zrkapi_Message> d_message;
    const std::function<void()> d_callback;
};

// Only callbacks, which run when it is their turn in a session's queue.
class SimpleEventInternal : public EventImpl {
public:
    explicit SimpleEventInternal(std::vector<std::function<void()>> callbacks) : d_callbacks(std::move(callbacks)) {}

    int eventType() const override { return 0; }
    Ref<MessageIteratorImpl> createMessageIterator() override { return nullptr; }
    void beforeDelivery() override;
    bool isInternal() const override { return true; }

private:
    const std::vector<std::function<void()>> d_callbacks;
};

class SimpleEventList : public EventImpl {
public:
    explicit SimpleEventList(int eventType) : d_eventType(eventType) {}

    // Callbacks run in the order in which they were added.
    void addMessage(Ref<zrkapi_Message> message, std::function<void()> callback = nullptr);
    void addCallback(std::function<void()> callback);
    bool hasMessages() const { return !d_messages.empty(); }

    // To publish in place of a list that has callbacks but no messages.
    Ref<SimpleEventInternal> createInternalEvent() const { return make<SimpleEventInternal>(d_callbacks); }

    int eventType() const override { return d_eventType; }
    Ref<MessageIteratorImpl> createMessageIterator() override;
    void beforeDelivery() override;

private:
    const int d_eventType;
    std::vector<Ref<zrkapi_Message>> d_messages;
    std::vector<std::function<void()>> d_callbacks;
};

}  // namespace Tarnwell
