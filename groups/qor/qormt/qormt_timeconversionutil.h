// Time intervals in the forms that system calls take.
#pragma once

#include <time.h>

#include <cstdint>

#include "qors_timeinterval.h"

namespace Tarnwell::qormt {

struct TimeConversionUtil {
    static void toTimeSpec(timespec* result, const qors::TimeInterval& interval);

    // 0 for negative intervals; the greatest number where the interval doesn't fit.
    static void toMillisec(uint32_t* result, const qors::TimeInterval& interval);
    static void toMillisec(uint64_t* result, const qors::TimeInterval& interval);

    static void toTimeT(time_t* result, int64_t seconds) { *result = static_cast<time_t>(seconds); }
};

}  // namespace Tarnwell::qormt
