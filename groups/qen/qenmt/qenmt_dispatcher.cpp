/*
 * Runs one thread that repeats runCycle() under d_mutex until d_isRunning is cleared. start() and
 * stop() say in d_isRunning what is wanted, while d_hasThread says whether there is a thread.
 * d_progress wakes those who wait for the thread to end, to go on or to fall idle. toTimeline()
 * turns the times of callers into those that now() gives.
 */
#include "qenmt_dispatcher.h"

#include <algorithm>

#include "qormt_threadutil.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;
using qors::SystemClockType;
using qors::SystemTime;
using qors::TimeInterval;

int Dispatcher::start(const qormt::ThreadAttributes& attributes) {
    LockGuard guard(d_mutex);
    if (!d_hasThread) {
        qormt::ThreadAttributes detached = attributes;
        detached.detachedState = qormt::ThreadAttributes::e_CREATE_DETACHED;
        qormt::ThreadUtil::Handle handle{};
        const auto run = [self = shared_from_this()] { self->run(); };
        // The mutex is held until d_isRunning is set below; otherwise the new thread could find it
        // false and end at once.
        if (qormt::ThreadUtil::createWithSignalsBlocked(&handle, detached, run) != 0) return -1;
        d_hasThread = true;
    }
    d_isRunning = true;
    // A stop() that still waits for the thread to end must learn that it goes on after all.
    d_progress.broadcast();
    return 0;
}

void Dispatcher::stop() {
    LockGuard guard(d_mutex);
    d_isRunning = false;
    d_wakeUp.signal();
    waitWhile([this]() REQUIRES(d_mutex) { return d_hasThread && !d_isRunning; });
}

void Dispatcher::run() {
    LockGuard guard(d_mutex);
    d_thread = std::this_thread::get_id();
    while (d_isRunning) runCycle();
    // An id may be given again once its thread has ended, and waitWhile() would then take another
    // thread for this one.
    d_thread = std::thread::id();
    d_hasThread = false;
    d_progress.broadcast();
}

TimeInterval Dispatcher::clockTime() {
    LockGuard guard(d_mutex);
    return d_nowFunction ? d_nowFunction() : SystemTime::now(d_clockType);
}

void Dispatcher::setNowFunction(NowFunction nowFunction) {
    LockGuard guard(d_mutex);
    d_nowFunction = std::move(nowFunction);
}

void Dispatcher::wake() {
    LockGuard guard(d_mutex);
    d_isIdle = false;
    d_wakeUp.signal();
}

void Dispatcher::waitUntilIdle() {
    LockGuard guard(d_mutex);
    waitWhile([this]() REQUIRES(d_mutex) { return d_isRunning && !d_isIdle; });
}

TimeInterval Dispatcher::now() const { return d_nowFunction ? d_nowFunction() : SystemTime::nowMonotonicClock(); }

TimeInterval Dispatcher::toTimeline(const TimeInterval& clockTime) {
    if (d_nowFunction || d_clockType == SystemClockType::e_MONOTONIC) return clockTime;
    // The offset changes only when somebody sets the clock. What it seems to change otherwise is the time between the
    // two readings, and must not put equal times in another order. That time only ever makes it smaller.
    const auto readOffset = [this] {
        const TimeInterval time = SystemTime::now(d_clockType);
        return time - SystemTime::nowMonotonicClock();
    };
    const auto isOther = [this](const TimeInterval& offset) REQUIRES(d_mutex) {
        constexpr TimeInterval tolerance(0, 1'000'000);
        return offset > d_clockOffset + tolerance || offset < d_clockOffset - tolerance;
    };
    if (isOther(readOffset())) {
        // A delay of 5 ms between the two readings looks like a clock set back by 5 ms. The
        // greatest of three new offsets is the least delayed, and it is believed only if it too
        // differs by more than 1 ms.
        const TimeInterval offset = std::max({readOffset(), readOffset(), readOffset()});
        if (isOther(offset)) d_clockOffset = offset;
    }
    return clockTime - d_clockOffset;
}

void Dispatcher::wait(const TimeInterval* until) {
    d_isIdle = true;
    d_progress.broadcast();
    // When the clock is moved by hand, real time doesn't tell when an event is due, so the thread
    // then waits for a signal even if a time is given.
    if (until && !d_nowFunction) {
        (void)d_wakeUp.timedWait(d_mutex, *until);
    } else {
        d_wakeUp.wait(d_mutex);
    }
    d_isIdle = false;
}

}  // namespace Tarnwell::qenmt
