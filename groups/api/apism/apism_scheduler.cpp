/*
 * Runs a callback once on whichever of the two schedulers is set, and returns a function that
 * cancels it by what that scheduler needs: handle and key, or an event handle.
 */
#include "apism_scheduler.h"

#include <atomic>
#include <cstdint>
#include <utility>

namespace Tarnwell::apism {

Scheduler::Cancel Scheduler::schedule(std::chrono::milliseconds delay, qor::function<void()> callback) const {
    if (d_timers) {
        // The handle of an event that has run comes again, for somebody else's.
        static constinit std::atomic<uint64_t> lastKey{0};
        // Counted for the whole process, so a late cancel whose handle now belongs to another
        // event doesn't have that event's key.
        const uint64_t key = ++lastKey;
        const int handle = d_timers->scheduleEvent(d_timers->now() + delay, std::move(callback), key);
        if (handle == -1) return nullptr;
        return [timers = d_timers, handle, key](bool waits) { return timers->cancelEvent(handle, key, waits); };
    }
    if (!d_events) return nullptr;
    qenmt::EventScheduler::EventHandle handle;
    d_events->scheduleEvent(&handle, d_events->dispatcher()->clockTime() + delay, std::move(callback));
    return [events = d_events, handle](bool waits) {
        // The cancel calls may change the handle that they get, so each works on a copy and the
        // captured one serves the next call.
        auto released = handle;
        return waits ? events->cancelEventAndWait(&released) : events->cancelEvent(&released);
    };
}

}  // namespace Tarnwell::apism
