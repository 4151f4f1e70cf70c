// The queue in which events wait, for any number of threads at both ends. It never refuses an event and never makes the
// thread that brings one wait.
#pragma once

#include "qencc_fifo.h"
#include "qormt_semaphore.h"
#include "zrkapi_eventimpl.h"

namespace Tarnwell {

class EventFifo {
public:
    using Events = qencc::Fifo<Ref<EventImpl>>;

    void pushBack(Ref<EventImpl> event);

    // pushBack in two steps, for who holds a lock that the reader will want: he wakes it when he has unlocked.
    void pushBackQuietly(Ref<EventImpl> event);
    void wakeReader();

    // From now on nobody waits: an empty queue gives none.
    void close();
    bool isClosed();

    // Waits as long as it takes.
    Ref<EventImpl> popFront();
    // Waits until a time of the monotonic clock, then gives none.
    Ref<EventImpl> timedPopFront(const qors::TimeInterval& deadline);
    // None when the queue is empty.
    Ref<EventImpl> tryPopFront();

    // Empties the queue. The caller destroys the events, holding no lock: that can call the application.
    Events removeAll();

private:
    Ref<EventImpl> takeFirst() REQUIRES(d_mutex);

    // Until something has changed, or the deadline has passed, which answers false. Null is no deadline.
    bool sleep(const qors::TimeInterval* deadline) REQUIRES(d_mutex);

    qormt::Mutex d_mutex;
    Events d_events GUARDED_BY(d_mutex);
    bool d_isClosed GUARDED_BY(d_mutex) = false;
    // Not a condition: whoever wakes from one makes a call of the system when he then unlocks the mutex.
    qormt::Semaphore d_wakeUps;
    int d_numSleepers GUARDED_BY(d_mutex) = 0;  // readers that nobody is about to wake
};

}  // namespace Tarnwell
