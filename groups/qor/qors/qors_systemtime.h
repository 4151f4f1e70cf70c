// The two clocks. Waits and time-outs go by the monotonic one, which nobody can set.
#pragma once

#include "qors_timeinterval.h"

namespace Tarnwell::qors {

struct SystemClockType {
    enum Enum { e_REALTIME, e_MONOTONIC };
};

struct SystemTime {
    static TimeInterval nowRealtimeClock();
    static TimeInterval nowMonotonicClock();
    static TimeInterval now(SystemClockType::Enum clockType);
};

// Nanosecond counts.
struct TimeUtil {
    static void initialize() {}
    static int64_t getTimer();
    static int64_t getProcessSystemTimer();
    static int64_t getProcessUserTimer();
    static void getProcessTimers(int64_t* systemTimer, int64_t* userTimer);
};

}  // namespace Tarnwell::qors
