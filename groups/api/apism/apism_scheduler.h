// Either kind of scheduler, or none, as a session needs it: something is run once, after a delay.
#pragma once

#include <chrono>

#include "qenmt_eventscheduler.h"
#include "qenmt_timereventscheduler.h"

namespace Tarnwell::apism {

// Doesn't own the scheduler.
class Scheduler {
public:
    // 0, or another number when it comes too late; then it can wait until the callback has ended. It may be called
    // again and again.
    using Cancel = qor::function<int(bool waits)>;

    Scheduler(std::nullptr_t = nullptr) {}
    Scheduler(qenmt::TimerEventScheduler* scheduler) : d_timers(scheduler) {}
    Scheduler(qenmt::EventScheduler* scheduler) : d_events(scheduler) {}

    explicit operator bool() const { return d_timers || d_events; }
    const char* kind() const { return d_timers ? "TimerEventScheduler" : "EventScheduler"; }
    bool isOfOtherKind(const Scheduler& other) const {
        return (d_timers && other.d_events) || (d_events && other.d_timers);
    }

    // Empty without a scheduler, and when that refuses.
    Cancel schedule(std::chrono::milliseconds delay, qor::function<void()> callback) const;

private:
    qenmt::TimerEventScheduler* d_timers = nullptr;
    qenmt::EventScheduler* d_events = nullptr;
};

}  // namespace Tarnwell::apism
