// What every event can do, whatever it carries. An event doesn't change any more once it is published.
#pragma once

#include "zrkapi_handles.h"

namespace Tarnwell {

// Keeps its event.
class MessageIteratorImpl : public zrkapi_MessageIterator {
public:
    // The next message, valid until the next call unless the caller keeps it; null at the end and ever after.
    virtual zrkapi_Message* next() = 0;
};

class EventImpl : public zrkapi_Event {
public:
    virtual int eventType() const = 0;

    // None for an event of a kind that carries no messages.
    virtual Ref<MessageIteratorImpl> createMessageIterator() = 0;

    // Runs once, on the thread that takes the event out of a session's queue and before the application has it. The
    // event queues that applications create don't call it.
    virtual void beforeDelivery() {}

    // Asks for the memory that the delivery will read, which another processor has written. Runs some time before it,
    // on the same thread.
    virtual void prefetchContent() const {}

    // An internal event only travels through a session's queue for its beforeDelivery; the application never has it.
    virtual bool isInternal() const { return false; }
};

}  // namespace Tarnwell
