// What the schedulers have in common: one thread that runs callbacks at their times, and the timeline of these times.
#pragma once

#include <memory>
#include <thread>

#include "qor_function.h"
#include "qormt_condition.h"
#include "qormt_threadattributes.h"

namespace Tarnwell::qenmt {

// Kept by the scheduler and by the thread, so that either may end first.
class Dispatcher : public std::enable_shared_from_this<Dispatcher> {
public:
    using Callback = qor::function<void()>;
    using DispatchFunction = qor::function<void(const Callback&)>;
    using NowFunction = qor::function<qors::TimeInterval()>;

    // Callbacks are handed to the dispatch function, where there is one.
    Dispatcher(qors::SystemClockType::Enum clockType, DispatchFunction dispatchFunction)
        : d_clockType(clockType), d_dispatchFunction(std::move(dispatchFunction)) {}
    virtual ~Dispatcher() = default;

    // The thread ends after its cycle; the rest stays for the next start. From a callback, stop() returns at once.
    [[nodiscard]] int start(const qormt::ThreadAttributes& attributes);
    void stop();

    qors::TimeInterval clockTime();  // of the clock by which callers give times

    // For tests: a clock that is moved by hand.
    qors::SystemClockType::Enum clockType() const { return d_clockType; }
    void setNowFunction(NowFunction nowFunction);
    void wake();
    void waitUntilIdle();  // until all that is due has run

protected:
    // Runs what is due, with the mutex released, or else waits once.
    virtual void runCycle() REQUIRES(d_mutex) = 0;

    void call(const Callback& callback) const { d_dispatchFunction ? d_dispatchFunction(callback) : callback(); }

    // Times that callers give are those of the scheduler's clock. They are kept as times of the monotonic clock, so
    // that somebody who sets the real-time clock moves no timer.
    qors::TimeInterval now() const REQUIRES(d_mutex);
    qors::TimeInterval toTimeline(const qors::TimeInterval& clockTime) REQUIRES(d_mutex);

    void wait(const qors::TimeInterval* until) REQUIRES(d_mutex);  // null: until there is something earlier
    void signal() { d_wakeUp.signal(); }

    // For callers that wait until a callback has ended; on the dispatcher's own thread they can't.
    template <class Predicate>
    void waitWhile(Predicate isBusy) REQUIRES(d_mutex) {
        while (d_thread != std::this_thread::get_id() && isBusy()) d_progress.wait(d_mutex);
    }
    void tellProgress() { d_progress.broadcast(); }

    qormt::Mutex d_mutex;

private:
    void run();

    const qors::SystemClockType::Enum d_clockType;
    const DispatchFunction d_dispatchFunction;
    NowFunction d_nowFunction GUARDED_BY(d_mutex);
    qors::TimeInterval d_clockOffset GUARDED_BY(d_mutex);  // of the real-time clock from the monotonic one

    bool d_isRunning GUARDED_BY(d_mutex) = false;
    bool d_hasThread GUARDED_BY(d_mutex) = false;
    bool d_isIdle GUARDED_BY(d_mutex) = false;
    std::thread::id d_thread GUARDED_BY(d_mutex);
    qormt::Condition d_wakeUp{qors::SystemClockType::e_MONOTONIC};
    qormt::Condition d_progress;
};

}  // namespace Tarnwell::qenmt
