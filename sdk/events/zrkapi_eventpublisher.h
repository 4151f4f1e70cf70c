// How the parts of a session bring events to the application, without knowing its queues.
#pragma once

#include <functional>

#include "zrkapi_eventimpl.h"

namespace Tarnwell {

struct PublishResult {
    enum Enum {
        QUEUED = 0,
        SLOW = 1,      // queued; from now on the application counts as slow
        DROPPED = -1,  // subscription data that found the queue full
        STOPPED = -2   // dropped, as the session has ended
    };
};

// Any thread may call it, also under locks of its own: nothing of the application runs inside. Who drops an event logs
// it: the caller needn't look at the result.
using EventPublisher = std::function<PublishResult::Enum(Ref<EventImpl>)>;

// Stands in a full queue for the subscription data that was dropped there.
class DataLossEvent : public EventImpl {
public:
    // False when the application is reading this event already: the next drop needs a new one.
    virtual bool absorb(const EventImpl& dropped) = 0;
};

// The one kind of event that may be dropped.
class DroppableEvent : public EventImpl {
public:
    virtual Ref<DataLossEvent> createDataLossEvent() const = 0;  // with this drop
};

}  // namespace Tarnwell
