#include "qenmt_eventscheduler.h"

#include <map>
#include <utility>

#include "qors_assert.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;
using qors::TimeInterval;

using Events = std::multimap<TimeInterval, EventScheduler::EventHandle>;  // equal times: the first goes first

struct EventScheduler::Event {
    Callback callback;
    TimeInterval interval;  // 0: runs once

    // Guarded by the scheduler's mutex.
    bool isQueued = false;
    Events::iterator position{};
};

class EventScheduler::Core : public Dispatcher {
public:
    using Dispatcher::Dispatcher;

    EventHandle schedule(const TimeInterval& time, Callback callback, const TimeInterval& interval);
    int reschedule(const EventHandle& event, const TimeInterval& newTime, bool wait);
    int cancel(EventHandle* event, bool wait);
    void cancelAll(bool wait);

private:
    void runCycle() override REQUIRES(d_mutex);

    Events& queueOf(const Event& event) REQUIRES(d_mutex) {
        return event.interval == TimeInterval() ? d_events : d_recurringEvents;
    }
    void move(Event& event, const TimeInterval& newTime) REQUIRES(d_mutex);
    void waitFor(const Event* event) REQUIRES(d_mutex) {
        waitWhile([this, event]() REQUIRES(d_mutex) { return event && d_running == event; });
    }

    Events d_events GUARDED_BY(d_mutex);
    Events d_recurringEvents GUARDED_BY(d_mutex);
    const Event* d_running GUARDED_BY(d_mutex) = nullptr;
};

// A single event that is overdue goes before all recurring ones; otherwise the earlier goes first, and of equal times
// the recurring event.
void EventScheduler::Core::runCycle() {
    const auto single = d_events.begin(), recurring = d_recurringEvents.begin();
    const bool hasSingle = single != d_events.end(), hasRecurring = recurring != d_recurringEvents.end();
    if (!hasSingle && !hasRecurring) return wait(nullptr);

    const TimeInterval time = now();
    const bool isRecurringNext =
        !hasSingle || (hasRecurring && recurring->first <= single->first && single->first >= time);
    const TimeInterval due = isRecurringNext ? recurring->first : single->first;
    if (due > time) return wait(&due);

    EventHandle event = isRecurringNext ? recurring->second : single->second;
    if (isRecurringNext) {
        move(*event, due + event->interval);
    } else {
        event->isQueued = false;
        d_events.erase(single);
    }
    d_running = event.get();
    d_mutex.unlock();
    call(event->callback);
    event = nullptr;
    d_mutex.lock();
    d_running = nullptr;
    tellProgress();
}

EventScheduler::EventHandle EventScheduler::Core::schedule(const TimeInterval& time, Callback callback,
                                                           const TimeInterval& interval) {
    const auto event = std::make_shared<Event>(Event{std::move(callback), interval});
    LockGuard guard(d_mutex);
    Events& queue = queueOf(*event);
    event->position = queue.emplace(time == TimeInterval() ? now() + interval : toTimeline(time), event);
    event->isQueued = true;
    if (event->position == queue.begin()) signal();
    return event;
}

int EventScheduler::Core::reschedule(const EventHandle& event, const TimeInterval& newTime, bool wait) {
    if (!event) return 3;
    LockGuard guard(d_mutex);
    const bool isQueued = event->isQueued;
    if (isQueued) move(*event, toTimeline(newTime));
    if (wait) waitFor(event.get());
    return isQueued ? 0 : 1;
}

// To its new time, before others of that time.
void EventScheduler::Core::move(Event& event, const TimeInterval& newTime) {
    Events& queue = queueOf(event);
    auto node = queue.extract(event.position);
    node.key() = newTime;
    event.position = queue.insert(queue.lower_bound(newTime), std::move(node));
    if (event.position == queue.begin()) signal();
}

int EventScheduler::Core::cancel(EventHandle* event, bool wait) {
    const EventHandle cancelled = std::exchange(*event, nullptr);  // destroyed after the lock is released
    if (!cancelled) return 3;
    LockGuard guard(d_mutex);
    const bool wasQueued = std::exchange(cancelled->isQueued, false);
    if (wasQueued) queueOf(*cancelled).erase(cancelled->position);
    if (wait) waitFor(cancelled.get());
    return wasQueued ? 0 : 1;
}

void EventScheduler::Core::cancelAll(bool wait) {
    Events cancelled[2];
    LockGuard guard(d_mutex);
    cancelled[0].swap(d_events);
    cancelled[1].swap(d_recurringEvents);
    for (const Events& events : cancelled) {
        for (const auto& [time, event] : events) event->isQueued = false;
    }
    if (wait) waitFor(d_running);
}

EventScheduler::EventScheduler(qors::SystemClockType::Enum clockType, DispatchFunction dispatchFunction)
    : d_core(std::make_shared<Core>(clockType, std::move(dispatchFunction))) {}

EventScheduler::~EventScheduler() {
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
