/*
 * Reads the system's clocks and the processor time of the process. The clock functions share read,
 * and now picks one of them by its type. The process timers share getProcessTimers, which takes
 * system and user time from a single getrusage call, so a caller that wants both should use it
 * directly.
 */
#include "qors_systemtime.h"

#include <sys/resource.h>
#include <time.h>

#include "qors_assert.h"

namespace Tarnwell::qors {

namespace {

TimeInterval read(clockid_t clock) {
    timespec time{};
    clock_gettime(clock, &time);
    return TimeInterval(time.tv_sec, time.tv_nsec);
}

// Widened before multiplying; 2 seconds and 5 microseconds give 2'000'005'000.
int64_t toNanoseconds(const timeval& time) { return int64_t{time.tv_sec} * 1'000'000'000 + time.tv_usec * 1000; }

}  // namespace

TimeInterval SystemTime::nowRealtimeClock() { return read(CLOCK_REALTIME); }

TimeInterval SystemTime::nowMonotonicClock() { return read(CLOCK_MONOTONIC); }

TimeInterval SystemTime::now(SystemClockType::Enum clockType) {
    switch (clockType) {
        case SystemClockType::e_REALTIME:
            return nowRealtimeClock();
        case SystemClockType::e_MONOTONIC:
            return nowMonotonicClock();
    }
    // Reached only with a number that is no enumerator. The literal is true, so the 0 makes the
    // assertion fail, with the text as part of its expression.
    QORS_ASSERT_OPT("Invalid clockType parameter value" && 0);
    return TimeInterval();
}

// The clock's starting point is arbitrary, so only the difference of two results means something.
int64_t TimeUtil::getTimer() { return SystemTime::nowMonotonicClock().totalNanoseconds(); }

int64_t TimeUtil::getProcessSystemTimer() {
    int64_t system = 0, user = 0;
    getProcessTimers(&system, &user);
    return system;
}

int64_t TimeUtil::getProcessUserTimer() {
    int64_t system = 0, user = 0;
    getProcessTimers(&system, &user);
    return user;
}

void TimeUtil::getProcessTimers(int64_t* systemTimer, int64_t* userTimer) {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    *systemTimer = toNanoseconds(usage.ru_stime);
    *userTimer = toNanoseconds(usage.ru_utime);
}

}  // namespace Tarnwell::qors
