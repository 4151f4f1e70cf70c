#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

class SimpleEventList::Iterator : public MessageIteratorImpl {
public:
    explicit Iterator(SimpleEventList* event) : d_event(event) {}

    zrkapi_Message* next() override {
        return d_next < d_event->d_messages.size() ? d_event->d_messages[d_next++].get() : nullptr;
    }

private:
    const Ref<SimpleEventList> d_event;
    size_t d_next = 0;
};

void SimpleEventList::addMessage(Ref<zrkapi_Message> message, std::function<void()> callback) {
    d_messages.push_back(std::move(message));
    addCallback(std::move(callback));
}

void SimpleEventList::addCallback(std::function<void()> callback) {
    if (callback) d_callbacks.push_back(std::move(callback));
}

Ref<SimpleEventList> SimpleEventList::createInternalEvent() const {
    Ref<SimpleEventList> event = make<SimpleEventList>(0);
    event->d_callbacks = d_callbacks;
    return event;
}

Ref<MessageIteratorImpl> SimpleEventList::createMessageIterator() {
    if (isInternal()) return nullptr;
    return make<Iterator>(this);
}

void SimpleEventList::beforeDelivery() {
    for (const auto& callback : d_callbacks) callback();
}

}  // namespace Tarnwell
