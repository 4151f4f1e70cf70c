// A queue that hands its events on by itself, in jobs on a dispatcher. Events are handed on one at a time and in their
// order, whatever the number of the dispatcher's threads.
#pragma once

#include <functional>
#include <memory>

#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_eventfifo.h"

namespace Tarnwell {

// Held by std::shared_ptr, as a job may come late.
class ActiveEventImplQueue : public EventFifo, public std::enable_shared_from_this<ActiveEventImplQueue> {
public:
    using Consumer = std::function<void(Ref<EventImpl>)>;

    ActiveEventImplQueue(Ref<EventDispatcherImpl> dispatcher, Consumer consumer)
        : d_dispatcher(std::move(dispatcher)), d_consumer(std::move(consumer)) {}

    void pushBack(Ref<EventImpl> event) override;
    void pushFront(Ref<EventImpl> event) override;

    // For good: returns when the consumer has returned, and won't be called again. Later events are dropped.
    Events removeAll() override;

private:
    // After so many events, a job gives its thread to others that wait for one.
    static constexpr int EVENTS_PER_JOB = 4;

    enum State { IDLE, POSTED, RUNNING };

    void post() REQUIRES(d_mutex);
    void run();
    Ref<EventImpl> next(int numDelivered);

    const Ref<EventDispatcherImpl> d_dispatcher;
    const Consumer d_consumer;
    qormt::Condition d_jobEnded;
    State d_state GUARDED_BY(d_mutex) = IDLE;  // of the one job that there is at most
    bool d_isEnabled GUARDED_BY(d_mutex) = true;
};

}  // namespace Tarnwell
