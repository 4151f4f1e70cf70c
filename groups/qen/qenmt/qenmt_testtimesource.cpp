/*
 * Gives a dispatcher a clock that moves only when told to, so that timed code can be tested
 * without real waiting. Reading the time is advancing it by zero, and both go through one mutex.
 */
#include "qenmt_testtimesource.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;
using qors::TimeInterval;

struct TestTimeSource::Clock {
    TimeInterval advance(const TimeInterval& amount) {
        LockGuard guard(d_mutex);
        return d_time += amount;
    }

    qormt::Mutex d_mutex;
    TimeInterval d_time GUARDED_BY(d_mutex);
};

TestTimeSource::TestTimeSource(std::shared_ptr<Dispatcher> dispatcher)
    : d_clock(std::make_shared<Clock>()), d_dispatcher(std::move(dispatcher)) {
    d_clock->advance(qors::SystemTime::now(d_dispatcher->clockType()) + std::chrono::days(1000));
    // Captures the clock and not this, so the dispatcher can go on asking for the time after the
    // source is gone.
    d_dispatcher->setNowFunction([clock = d_clock] { return clock->advance(TimeInterval()); });
}

TimeInterval TestTimeSource::now() const { return d_clock->advance(TimeInterval()); }

TimeInterval TestTimeSource::advanceTime(const TimeInterval& amount) {
    const TimeInterval time = d_clock->advance(amount);
    // The thread may be asleep on the strength of the old time and has to look again.
    d_dispatcher->wake();
    return time;
}

TimeInterval TestTimeSource::advanceTimeAndWait(const TimeInterval& amount) {
    const TimeInterval time = advanceTime(amount);
    d_dispatcher->waitUntilIdle();
    return time;
}

}  // namespace Tarnwell::qenmt
