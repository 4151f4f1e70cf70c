// An event that holds its messages, with functions to call when it is delivered: most events that the library makes
// itself.
#pragma once

#include <functional>
#include <vector>

#include "zrkapi_eventimpl.h"

namespace Tarnwell {

class SimpleEventList : public EventImpl {
public:
    explicit SimpleEventList(int eventType) : d_eventType(eventType) {}

    // An empty callback is no callback. They run in the order in which they were added.
    void addMessage(Ref<zrkapi_Message> message, std::function<void()> callback = nullptr);
    void addCallback(std::function<void()> callback);
    bool hasMessages() const { return !d_messages.empty(); }

    // An internal event with the callbacks alone, to publish in place of a list that has no messages.
    Ref<SimpleEventList> createInternalEvent() const;

    int eventType() const override { return d_eventType; }
    Ref<MessageIteratorImpl> createMessageIterator() override;
    void beforeDelivery() override;
    bool isInternal() const override { return d_eventType == 0; }

private:
    class Iterator;

    const int d_eventType;  // 0 for an internal event
    std::vector<Ref<zrkapi_Message>> d_messages;
    std::vector<std::function<void()>> d_callbacks;
};

}  // namespace Tarnwell
