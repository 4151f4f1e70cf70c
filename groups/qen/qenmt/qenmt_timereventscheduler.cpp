/*
 * Keeps events and clocks in two queues ordered by time and runs them on one thread. Each cycle
 * takes a batch of due items from both queues under the mutex, merges them by time and runs them
 * one by one with the mutex released; if nothing is due, it waits for the earliest item left.
 * Other threads may therefore change things between any two callbacks, so cancelling has to deal
 * with an item that is queued, taken out for the cycle, or running. A clock goes back into its
 * queue after each run.
 */
#include "qenmt_timereventscheduler.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>
#include <vector>

#include "qencc_objectcatalog.h"
#include "qencc_timeditemqueue.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;
using qors::TimeInterval;

namespace {

struct Clock {
    TimerEventScheduler::Callback callback;
    TimeInterval period;
    int queueHandle = -1;
    bool isCancelled = false;
};
using ClockRef = std::shared_ptr<Clock>;

// Of the queue's handles, for a capacity.
int numIndexBits(int capacity) { return std::clamp<int>(std::bit_width(unsigned(std::max(capacity, 0)) + 1), 8, 30); }

// An address is unique among living clocks, so an outdated queueHandle can't be used to remove the
// entry of another clock.
uint64_t keyOf(const ClockRef& clock) { return reinterpret_cast<uintptr_t>(clock.get()); }

}  // namespace

class TimerEventScheduler::Core : public Dispatcher {
public:
    // A capacity is rounded up to 2^n - 2: for 1000 clocks bit_width(1001) = 10 gives 1022, and 0
    // or less gives the smallest, 2^8 - 2 = 254.
    Core(qors::SystemClockType::Enum clockType, DispatchFunction dispatchFunction, int numEvents, int numClocks)
        : Dispatcher(clockType, std::move(dispatchFunction)),
          d_events(numIndexBits(numEvents)),
          d_clockQueue(numIndexBits(numClocks)),
          d_clocks((1 << numIndexBits(numClocks)) - 2) {}

    int scheduleEvent(const TimeInterval& time, Callback callback, uint64_t key);
    int rescheduleEvent(int handle, uint64_t key, const TimeInterval& newTime, bool wait);
    int cancelEvent(int handle, uint64_t key, bool wait);
    void cancelAllEvents(bool wait);
    int startClock(const TimeInterval& period, Callback callback, const TimeInterval& startTime);
    int cancelClock(int handle, bool wait);
    void cancelAllClocks(bool wait);

    int numEvents() {
        LockGuard guard(d_mutex);
        // Events taken out for the current cycle haven't begun to run, so they count too; the
        // running one no longer does.
        return d_events.length() + static_cast<int>(d_dueEvents.size());
    }
    int numClocks() { return d_clocks.length(); }

private:
    using EventQueue = qencc::TimedItemQueue<Callback>;
    using ClockQueue = qencc::TimedItemQueue<ClockRef>;

    // Of either kind, in one cycle: nothing that is always due holds up the rest.
    static constexpr int MAX_DUE = 64;

    void runCycle() override REQUIRES(d_mutex);
    void runEvent() REQUIRES(d_mutex);
    void runClock(const ClockQueue::Item& item) REQUIRES(d_mutex);

    auto findDue(int handle, uint64_t key) REQUIRES(d_mutex) {
        // A plain search will do, as a cycle takes out at most MAX_DUE events.
        return std::ranges::find_if(d_dueEvents,
                                    [=](const auto& due) { return due.handle == handle && due.key == key; });
    }
    void waitForEvent(int handle, uint64_t key = 0) REQUIRES(d_mutex) {
        if (handle == -1) return;
        waitWhile(
            [&]() REQUIRES(d_mutex) { return d_runningEvent == handle || findDue(handle, key) != d_dueEvents.end(); });
    }
    void waitForClock(const Clock* clock) REQUIRES(d_mutex) {
        // d_runningClock is null between callbacks, so without the check for null a caller with
        // nothing to wait for would wait all the same.
        waitWhile([this, clock]() REQUIRES(d_mutex) { return clock && d_runningClock == clock; });
    }

    // These have locks of their own, but change under the mutex.
    EventQueue d_events;
    ClockQueue d_clockQueue;
    qencc::ObjectCatalog<ClockRef> d_clocks;  // by the callers' handles; holds no more than the queue can take

    // The cycle in progress.
    std::vector<EventQueue::Item> d_dueEvents GUARDED_BY(d_mutex);  // the next is the last
    std::vector<ClockQueue::Item> d_dueClocks;                      // only the scheduler's thread uses them
    int d_runningEvent GUARDED_BY(d_mutex) = -1;
    const Clock* d_runningClock GUARDED_BY(d_mutex) = nullptr;
};

void TimerEventScheduler::Core::runCycle() {
    // Read once, so what becomes due while the callbacks run is left to the next cycle.
    const TimeInterval time = now();
    int numEvents = 0, numClocks = 0;
    TimeInterval nextEvent, nextClock;
    d_events.popExpired(time, MAX_DUE, &d_dueEvents, &numEvents, &nextEvent);
    d_clockQueue.popExpired(time, MAX_DUE, &d_dueClocks, &numClocks, &nextClock);
    if (d_dueEvents.empty() && d_dueClocks.empty()) {
        if (numEvents + numClocks == 0) return wait(nullptr);
        // An empty queue has no next time, so the counts are looked at before the times are
        // compared.
        const bool isClockNext = numEvents == 0 || (numClocks > 0 && nextClock < nextEvent);
        return wait(isClockNext ? &nextClock : &nextEvent);
    }

    // Puts the earliest event at the end, where it is cheap to take off. With events at 1 and 3
    // and clocks at 2 and 3, the order is event 1, clock 2, event 3, clock 3. The loops look at
    // the end afresh each time because a cancellation may have removed events during a callback.
    std::reverse(d_dueEvents.begin(), d_dueEvents.end());
    for (const ClockQueue::Item& clock : d_dueClocks) {
        while (!d_dueEvents.empty() && d_dueEvents.back().time <= clock.time) runEvent();
        runClock(clock);
    }
    while (!d_dueEvents.empty()) runEvent();
    // These may be the last references to cancelled clocks. Their callbacks are destroyed without
    // the mutex, since a destructor may call the scheduler.
    d_mutex.unlock();
    d_dueClocks.clear();
    d_mutex.lock();
}

void TimerEventScheduler::Core::runEvent() {
    EventQueue::Item event = std::move(d_dueEvents.back());
    d_dueEvents.pop_back();
    // Set under the same lock as the removal above, so a waiting thread sees the event either as
    // due or as running, with no gap between.
    d_runningEvent = event.handle;
    d_mutex.unlock();
    call(event.data);
    // Destroys what the callback captured before the event counts as over, so whoever waits for
    // the event finds that gone too.
    event.data = nullptr;
    d_mutex.lock();
    d_runningEvent = -1;
    tellProgress();
}

void TimerEventScheduler::Core::runClock(const ClockQueue::Item& item) {
    const ClockRef& clock = item.data;
    // It may have been cancelled after the cycle took it out of the queue.
    if (clock->isCancelled) return;
    d_runningClock = clock.get();
    d_mutex.unlock();
    call(clock->callback);
    d_mutex.lock();
    // Counts from the time the clock was due, so that it doesn't drift: due at 100 with a period
    // of 10 and done at 135, it is queued for 110 and catches up from there. As it is queued only
    // after its callback, it can't overlap itself, and a callback that cancels its own clock ends
    // it.
    if (!clock->isCancelled) clock->queueHandle = d_clockQueue.add(item.time + clock->period, clock, keyOf(clock));
    d_runningClock = nullptr;
    tellProgress();
}

int TimerEventScheduler::Core::scheduleEvent(const TimeInterval& time, Callback callback, uint64_t key) {
    LockGuard guard(d_mutex);
    bool isEarliest = false;
    const int handle = d_events.add(toTimeline(time), std::move(callback), key, &isEarliest);
    // The thread may be asleep until a later time and has to work out its wait again.
    if (isEarliest) signal();
    return handle;
}

int TimerEventScheduler::Core::rescheduleEvent(int handle, uint64_t key, const TimeInterval& newTime, bool wait) {
    LockGuard guard(d_mutex);
    bool isEarliest = false;
    const int result = d_events.update(handle, key, toTimeline(newTime), &isEarliest);
    if (isEarliest) signal();
    // An event already taken out for the cycle can't be moved any more, though cancelEvent() can
    // still take it back.
    if (result != 0 && wait) waitForEvent(handle, key);
    return result;
}

int TimerEventScheduler::Core::cancelEvent(int handle, uint64_t key, bool wait) {
    EventQueue::Item cancelled{};  // destroyed after the lock is released, here and below
    LockGuard guard(d_mutex);
    if (d_events.remove(handle, key, nullptr, nullptr, &cancelled) == 0) return 0;
    if (const auto due = findDue(handle, key); due != d_dueEvents.end()) {
        cancelled = std::move(*due);
        d_dueEvents.erase(due);
        return 0;
    }
    if (wait) waitForEvent(handle);
    return -1;
}

void TimerEventScheduler::Core::cancelAllEvents(bool wait) {
    std::vector<EventQueue::Item> cancelled;
    LockGuard guard(d_mutex);
    std::move(d_dueEvents.begin(), d_dueEvents.end(), std::back_inserter(cancelled));
    d_dueEvents.clear();
    d_events.removeAll(&cancelled);
    // Nothing is due any longer, so only the running event is left to wait for; if there is none,
    // the handle is -1 and this returns at once.
    if (wait) waitForEvent(d_runningEvent);
}

int TimerEventScheduler::Core::startClock(const TimeInterval& period, Callback callback,
                                          const TimeInterval& startTime) {
    // A period of 0 would queue the clock for the same time again and again.
    if (period <= TimeInterval()) return -1;
    const auto clock = std::make_shared<Clock>(Clock{std::move(callback), period});
    LockGuard guard(d_mutex);
    const int handle = d_clocks.add(clock);
    if (handle == 0) return -1;
    // A start time of zero counts as none given, so the first run is one period from now.
    const TimeInterval start = startTime == TimeInterval() ? now() + period : toTimeline(startTime);
    bool isEarliest = false;
    clock->queueHandle = d_clockQueue.add(start, clock, keyOf(clock), &isEarliest);
    if (isEarliest) signal();
    return handle;
}

int TimerEventScheduler::Core::cancelClock(int handle, bool wait) {
    ClockRef clock;
    LockGuard guard(d_mutex);
    if (d_clocks.remove(handle, &clock) != 0) return -1;
    clock->isCancelled = true;
    // Finds nothing if the clock is out for the current cycle. Then isCancelled, set above, keeps
    // runClock() from running it or from queueing it again.
    d_clockQueue.remove(clock->queueHandle, keyOf(clock));
    if (wait) waitForClock(clock.get());
    return 0;
}

void TimerEventScheduler::Core::cancelAllClocks(bool wait) {
    std::vector<ClockRef> clocks;
    LockGuard guard(d_mutex);
    d_clocks.removeAll(&clocks);
    // Reaches the clocks that the cycle has already taken out, which removeAll() on the queue
    // can't.
    for (const ClockRef& clock : clocks) clock->isCancelled = true;
    d_clockQueue.removeAll();
    if (wait) waitForClock(d_runningClock);
}

TimerEventScheduler::TimerEventScheduler(qors::SystemClockType::Enum clockType, DispatchFunction dispatchFunction,
                                         int numEvents, int numClocks)
    : d_core(std::make_shared<Core>(clockType, std::move(dispatchFunction), numEvents, numClocks)) {}

TimerEventScheduler::~TimerEventScheduler() {
    // The core may live on through dispatcher(), so the callbacks are destroyed here and not left
    // to its destructor. If a callback destroys the scheduler, this also cuts short the cycle in
    // progress: its due events are removed and its clocks are marked as cancelled.
    stop();
    cancelAllEvents();
    cancelAllClocks();
}

int TimerEventScheduler::start(const qormt::ThreadAttributes& attributes) { return d_core->start(attributes); }
void TimerEventScheduler::stop() { d_core->stop(); }

TimeInterval TimerEventScheduler::now() const { return d_core->clockTime(); }

int TimerEventScheduler::scheduleEvent(const TimeInterval& time, Callback callback, uint64_t key) {
    return d_core->scheduleEvent(time, std::move(callback), key);
}
int TimerEventScheduler::rescheduleEvent(int handle, uint64_t key, const TimeInterval& newTime, bool wait) {
    return d_core->rescheduleEvent(handle, key, newTime, wait);
}
int TimerEventScheduler::cancelEvent(int handle, uint64_t key, bool wait) {
    return d_core->cancelEvent(handle, key, wait);
}
void TimerEventScheduler::cancelAllEvents(bool wait) { d_core->cancelAllEvents(wait); }

int TimerEventScheduler::startClock(const TimeInterval& period, Callback callback, const TimeInterval& startTime) {
    return d_core->startClock(period, std::move(callback), startTime);
}
int TimerEventScheduler::cancelClock(int handle, bool wait) { return d_core->cancelClock(handle, wait); }
void TimerEventScheduler::cancelAllClocks(bool wait) { d_core->cancelAllClocks(wait); }

int TimerEventScheduler::numEvents() const { return d_core->numEvents(); }
int TimerEventScheduler::numClocks() const { return d_core->numClocks(); }

std::shared_ptr<Dispatcher> TimerEventScheduler::dispatcher() const { return d_core; }

}  // namespace Tarnwell::qenmt
