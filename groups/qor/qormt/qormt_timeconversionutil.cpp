/*
 * Splits intervals into the seconds and nanoseconds of a timespec, or counts them in whole
 * milliseconds, dropping the rest and clamping at both ends instead of wrapping.
 */
#include "qormt_timeconversionutil.h"

#include <algorithm>

namespace Tarnwell::qormt {

static_assert(sizeof(time_t) == 8, "32-bit builds need -D_TIME_BITS=64");

void TimeConversionUtil::toTimeSpec(timespec* result, const qors::TimeInterval& interval) {
    result->tv_sec = static_cast<time_t>(interval.seconds());
    result->tv_nsec = interval.nanoseconds();
}

void TimeConversionUtil::toMillisec(uint32_t* result, const qors::TimeInterval& interval) {
    uint64_t milliseconds = 0;
    toMillisec(&milliseconds, interval);
    *result = static_cast<uint32_t>(std::min<uint64_t>(milliseconds, UINT32_MAX));
}

void TimeConversionUtil::toMillisec(uint64_t* result, const qors::TimeInterval& interval) {
    *result = 0;
    // Must come before the casts to unsigned below, which would turn -1 second into a huge count.
    if (interval < qors::TimeInterval()) return;
    if (__builtin_mul_overflow(uint64_t(interval.seconds()), uint64_t{1000}, result) ||
        __builtin_add_overflow(*result, uint64_t(interval.nanoseconds() / 1'000'000), result)) {
        *result = UINT64_MAX;
    }
}

}  // namespace Tarnwell::qormt
