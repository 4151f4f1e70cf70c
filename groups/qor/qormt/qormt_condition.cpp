/*
 * Wraps a pthread condition whose clock is fixed at construction, so a deadline must be read from
 * that same clock. Results of a timed wait are reduced to three codes.
 */
#include "qormt_condition.h"

#include <errno.h>
#include <time.h>

#include "qormt_timeconversionutil.h"
#include "qors_assert.h"

namespace Tarnwell::qormt {

Condition::Condition(qors::SystemClockType::Enum clockType) {
    if (clockType != qors::SystemClockType::e_REALTIME && clockType != qors::SystemClockType::e_MONOTONIC) {
        QORS_ASSERT_OPT("Invalid ClockType parameter value" && 0);
    }
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    pthread_condattr_setclock(&attributes,
                              clockType == qors::SystemClockType::e_REALTIME ? CLOCK_REALTIME : CLOCK_MONOTONIC);
    pthread_cond_init(&d_condition, &attributes);
    pthread_condattr_destroy(&attributes);
}

int Condition::timedWait(Mutex& mutex, const qors::TimeInterval& absoluteTime) {
    // A time before zero counts as passed without calling pthread, so the mutex isn't given up
    // even for a moment.
    if (absoluteTime < qors::TimeInterval()) return -1;
    timespec deadline{};
    TimeConversionUtil::toTimeSpec(&deadline, absoluteTime);
    // 0 also covers a wake-up without a signal, so the caller has to test its own state again.
    switch (pthread_cond_timedwait(&d_condition, mutex.nativeHandle(), &deadline)) {
        case 0:
            return 0;
        case ETIMEDOUT:
            return -1;
        default:
            return -2;
    }
}

}  // namespace Tarnwell::qormt
