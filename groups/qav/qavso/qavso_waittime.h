// The time-out that poll() and epoll_wait() take.
#pragma once

#include <algorithm>
#include <climits>

#include "qors_timeinterval.h"

namespace Tarnwell::qavso {

// Rounded up, so that a wait doesn't end early; 0 for a time that has passed, and 24 days at most.
constexpr int toWaitTimeMs(const qors::TimeInterval& remaining) {
    const int64_t nanoseconds = remaining.totalNanoseconds();
    return static_cast<int>(std::clamp<int64_t>(nanoseconds / 1'000'000 + (nanoseconds % 1'000'000 > 0), 0, INT_MAX));
}

}  // namespace Tarnwell::qavso
