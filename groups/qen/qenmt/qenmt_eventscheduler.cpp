/*
 * Keeps events in two queues ordered by time, one for single and one for recurring events, and
 * runs them one after another on the dispatcher's thread. Callers change the queues under d_mutex
 * and signal the thread when an event comes first in its queue. runCycle() picks the next event,
 * updates its queue and calls it with the mutex released. d_running marks the event whose callback
 * is under way, for callers that wait. Cancelled and finished events are let go with the mutex
 * released, because a callback's destructor may call the scheduler again.
 */
#include "qenmt_eventscheduler.h"

#include <utility>

#include "qors_assert.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;
using qors::TimeInterval;

class EventScheduler::Core : public Dispatcher {
public:
    using Dispatcher::Dispatcher;

    EventHandle schedule(const TimeInterval& time, Callback callback, const TimeInterval& interval);
    int reschedule(const EventHandle& event, const TimeInterval& newTime, bool wait);
    int cancel(EventHandle* event, bool wait);
    void cancelAll(bool wait);

private:
    using Events = qencc::SkipList<TimeInterval, Event>;

    void runCycle() override REQUIRES(d_mutex);

    // The interval is set once, in schedule(), so a handle leads back to the queue that its event
    // was put in.
    Events& queueOf(const Event& event) REQUIRES(d_mutex) {
        return event.interval == TimeInterval() ? d_events : d_recurringEvents;
    }
    void waitFor(const Events::Node* event) REQUIRES(d_mutex) {
        waitWhile([this, event]() REQUIRES(d_mutex) { return event && d_running == event; });
    }

    // Changed only under the mutex, so that what runs next is still queued when it is taken.
    Events d_events GUARDED_BY(d_mutex);
    Events d_recurringEvents GUARDED_BY(d_mutex);
    // Compared but not dereferenced: after runCycle() has let go of its handle, the node may be
    // gone while this still points to it.
    const Events::Node* d_running GUARDED_BY(d_mutex) = nullptr;
};

// A single event that is overdue goes before all recurring ones; otherwise the earlier goes first, and of equal times
// the recurring event.
void EventScheduler::Core::runCycle() {
    const std::optional<TimeInterval> single = d_events.frontKey(), recurring = d_recurringEvents.frontKey();
    if (!single && !recurring) return wait(nullptr);

    const TimeInterval time = now();
    // At time 5, a single event due at 4 goes before a recurring one due at 3, since 4 >= 5 fails;
    // at time 4 the recurring one would go first. Without a single event there must be a recurring
    // one, or the function would have returned above.
    const bool isRecurringNext = !single || (recurring && *recurring <= *single && *single >= time);
    const TimeInterval due = isRecurringNext ? *recurring : *single;
    if (due > time) return wait(&due);

    EventHandle event = (isRecurringNext ? d_recurringEvents : d_events).front();
    if (isRecurringNext) {
        // Queued again before it runs, so that its own callback can cancel it. The next time
        // counts from when it was due, not from now: with an interval of 2, an event due at 3 that
        // runs at 9 comes again for 5, 7 and 9.
        d_recurringEvents.update(event, due + event->data.interval);
    } else {
        d_events.remove(event);
    }
    d_running = event.get();
    d_mutex.unlock();
    call(event->data.callback);
    // This may be the last handle, and destroying the callback may lock the mutex, so it must go
    // before the lock. As d_running is still set, those who wait for the event wait for this too.
    event = nullptr;
    d_mutex.lock();
    d_running = nullptr;
    tellProgress();
}

EventScheduler::EventHandle EventScheduler::Core::schedule(const TimeInterval& time, Callback callback,
                                                           const TimeInterval& interval) {
    Event event{std::move(callback), interval};
    bool isNext = false;
    LockGuard guard(d_mutex);
    Events& queue = queueOf(event);
    // Zero stands for a missing start time with recurring events alone; for a single event it is a
    // time like any other.
    const bool startsAfterInterval = &queue == &d_recurringEvents && time == TimeInterval();
    const TimeInterval due = startsAfterInterval ? now() + interval : toTimeline(time);
    const EventHandle handle = queue.add(due, std::move(event), &isNext);
    if (isNext) signal();
    return handle;
}

int EventScheduler::Core::reschedule(const EventHandle& event, const TimeInterval& newTime, bool wait) {
    if (!event) return 3;
    bool isNext = false;
    LockGuard guard(d_mutex);
    const int result = queueOf(event->data).update(event, toTimeline(newTime), &isNext);
    if (isNext) signal();
    if (wait) waitFor(event.get());
    return result;
}

int EventScheduler::Core::cancel(EventHandle* event, bool wait) {
    const EventHandle cancelled = std::exchange(*event, nullptr);  // destroyed after the lock is released
    if (!cancelled) return 3;
    LockGuard guard(d_mutex);
    const int result = queueOf(cancelled->data).remove(cancelled);
    // A single event leaves its queue before it runs, so a result of 1 may mean that it is running
    // now. The wait is therefore made whatever the result.
    if (wait) waitFor(cancelled.get());
    return result;
}

void EventScheduler::Core::cancelAll(bool wait) {
    Events::Nodes events, recurringEvents;  // destroyed after the lock is released
    LockGuard guard(d_mutex);
    events = d_events.removeAll();
    recurringEvents = d_recurringEvents.removeAll();
    // Waits for the event that runs at this moment, not for those that start later.
    if (wait) waitFor(d_running);
}

EventScheduler::EventScheduler(qors::SystemClockType::Enum clockType, DispatchFunction dispatchFunction)
    : d_core(std::make_shared<Core>(clockType, std::move(dispatchFunction))) {}

EventScheduler::~EventScheduler() {
    // After this no further callback is started, so what is left in the queues can be destroyed.
    stop();
    cancelAllEvents();
}

int EventScheduler::start(const qormt::ThreadAttributes& attributes) { return d_core->start(attributes); }
void EventScheduler::stop() { d_core->stop(); }

void EventScheduler::scheduleEvent(const TimeInterval& time, Callback callback) {
    d_core->schedule(time, std::move(callback), TimeInterval());
}
void EventScheduler::scheduleEvent(EventHandle* event, const TimeInterval& time, Callback callback) {
    *event = d_core->schedule(time, std::move(callback), TimeInterval());
}

void EventScheduler::scheduleRecurringEvent(const TimeInterval& interval, Callback callback,
                                            const TimeInterval& startTime) {
    RecurringEventHandle event;
    scheduleRecurringEvent(&event, interval, std::move(callback), startTime);
}
void EventScheduler::scheduleRecurringEvent(RecurringEventHandle* event, const TimeInterval& interval,
                                            Callback callback, const TimeInterval& startTime) {
    // An interval of zero marks a single event, see queueOf(), and would let this one run just
    // once.
    QORS_ASSERT_OPT(interval > TimeInterval());
    *event = d_core->schedule(startTime, std::move(callback), interval);
}

int EventScheduler::rescheduleEvent(const EventHandle& event, const TimeInterval& newTime) {
    return d_core->reschedule(event, newTime, false);
}
int EventScheduler::rescheduleEventAndWait(const EventHandle& event, const TimeInterval& newTime) {
    return d_core->reschedule(event, newTime, true);
}
int EventScheduler::cancelEvent(EventHandle* event) { return d_core->cancel(event, false); }
int EventScheduler::cancelEventAndWait(EventHandle* event) { return d_core->cancel(event, true); }
void EventScheduler::cancelAllEvents() { d_core->cancelAll(false); }
void EventScheduler::cancelAllEventsAndWait() { d_core->cancelAll(true); }

std::shared_ptr<Dispatcher> EventScheduler::dispatcher() const { return d_core; }

}  // namespace Tarnwell::qenmt
