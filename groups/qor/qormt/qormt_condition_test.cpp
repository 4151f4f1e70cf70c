/*
 * Checks on both clocks that a timed wait tells a passed deadline from a signal, and that
 * conversion to milliseconds stops at the limits of the result type.
 */
#include "qormt_condition.h"

#include <gtest/gtest.h>

#include <thread>

#include "qormt_timeconversionutil.h"

using namespace Tarnwell;
using qors::TimeInterval;

TEST(Condition, tellsAPassedDeadlineFromASignal) {
    for (auto clock : {qors::SystemClockType::e_REALTIME, qors::SystemClockType::e_MONOTONIC}) {
        qormt::Mutex mutex;
        qormt::Condition condition(clock);
        const TimeInterval now = qors::SystemTime::now(clock);
        qormt::LockGuard guard(mutex);
        // The two negative times return before pthread is called; now goes through the real wait
        // and has passed by then.
        for (const TimeInterval& past : {now, TimeInterval(0, -5), TimeInterval(INT64_MIN, 0)}) {
            EXPECT_EQ(condition.timedWait(mutex, past), -1);
        }

        bool ready = false;
        // The guard above is still held, so the thread can't set ready or signal until timedWait()
        // releases the mutex.
        std::thread other([&] {
            qormt::LockGuard inner(mutex);
            ready = true;
            condition.signal();
        });
        int result = 0;
        while (!ready && result == 0) result = condition.timedWait(mutex, now + TimeInterval(60, 0));
        EXPECT_EQ(result, 0);
        // Had the wait failed, the other thread could still need the mutex, and join() would hang.
        guard.unlock();
        other.join();
        guard.lock();
    }
}

TEST(TimeConversionUtil, saturates) {
    const struct {
        TimeInterval interval;
        uint32_t expected32;
        uint64_t expected64;
    } cases[] = {
        {{1, 500'000'000}, 1500, 1500},
        {{-1, 0}, 0, 0},
        {{0, 999'999}, 0, 0},
        {{5'000'000, 0}, UINT32_MAX, 5'000'000'000},
        {{INT64_MAX, 0}, UINT32_MAX, UINT64_MAX},
    };
    for (const auto& c : cases) {
        // Starting at 7 shows that a result of 0 was really written.
        uint32_t narrow = 7;
        uint64_t wide = 7;
        qormt::TimeConversionUtil::toMillisec(&narrow, c.interval);
        qormt::TimeConversionUtil::toMillisec(&wide, c.interval);
        EXPECT_EQ(narrow, c.expected32) << c.interval;
        EXPECT_EQ(wide, c.expected64) << c.interval;
    }
}
