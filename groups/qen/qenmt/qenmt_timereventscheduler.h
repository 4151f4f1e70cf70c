// Runs callbacks on a thread of its own: events once, at an absolute time, and clocks again and again. All operations
// may be called from any thread, also from the callbacks and while the scheduler is stopped.
//
// Handles may be negative: only -1 is none.
#pragma once

#include <cstdint>
#include <memory>

#include "qenmt_dispatcher.h"

namespace Tarnwell::qenmt {

class TimerEventScheduler {
public:
    using Callback = Dispatcher::Callback;
    using DispatchFunction = Dispatcher::DispatchFunction;

    static constexpr int DEFAULT_CAPACITY = (1 << 17) - 2;

    // Times are those of the clock. Callbacks are handed to the dispatch function on the scheduler's thread.
    explicit TimerEventScheduler(qors::SystemClockType::Enum clockType = qors::SystemClockType::e_REALTIME,
                                 DispatchFunction dispatchFunction = nullptr, int numEvents = DEFAULT_CAPACITY,
                                 int numClocks = DEFAULT_CAPACITY);
    ~TimerEventScheduler();  // stops; what is queued is destroyed
    TimerEventScheduler(const TimerEventScheduler&) = delete;
    TimerEventScheduler& operator=(const TimerEventScheduler&) = delete;

    [[nodiscard]] int start(const qormt::ThreadAttributes& attributes = {});  // 0, or -1: no thread could be had
    void stop();  // after the callbacks that were found due together; the others stay for the next start

    qors::TimeInterval now() const;  // of the scheduler's clock

    // Where an operation waits, it does so until the callback that it came too late for has ended. On the scheduler's
    // own thread nothing waits.

    // The handle, or -1 when there are too many events. The key must be given again to reach the event.
    [[nodiscard]] int scheduleEvent(const qors::TimeInterval& time, Callback callback, uint64_t key = 0);
    int rescheduleEvent(int handle, uint64_t key, const qors::TimeInterval& newTime,
                        bool wait = false);                            // 0, 1 too late
    int cancelEvent(int handle, uint64_t key = 0, bool wait = false);  // 0, -1 too late
    void cancelAllEvents(bool wait = false);

    // The handle, or -1 when there are too many clocks or the period isn't positive. Without a start time the clock
    // first runs after one period. Runs that were missed are made up for.
    [[nodiscard]] int startClock(const qors::TimeInterval& period, Callback callback,
                                 const qors::TimeInterval& startTime = {});
    int cancelClock(int handle, bool wait = false);  // 0, or -1: unknown
    void cancelAllClocks(bool wait = false);

    int numEvents() const;  // that haven't begun to run
    int numClocks() const;

    std::shared_ptr<Dispatcher> dispatcher() const;  // for a TestTimeSource

private:
    class Core;
    std::shared_ptr<Core> d_core;  // shared with the thread
};

}  // namespace Tarnwell::qenmt
