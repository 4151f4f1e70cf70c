/*
 * Counts down under a mutex and wakes all waiters at zero, after which the latch stays open.
 */
#include "qormt_latch.h"

namespace Tarnwell::qormt {

void Latch::countDown(int count) {
    LockGuard guard(d_mutex);
    // Stops at 0: counting 5 off 2 doesn't go negative.
    d_count = count < d_count ? d_count - count : 0;
    if (d_count == 0) d_condition.broadcast();
}

void Latch::wait() {
    LockGuard guard(d_mutex);
    while (d_count > 0) d_condition.wait(d_mutex);
}

int Latch::timedWait(const qors::TimeInterval& absoluteTime) {
    LockGuard guard(d_mutex);
    while (d_count > 0) {
        const int result = d_condition.timedWait(d_mutex, absoluteTime);
        // If the count reached 0 just as time ran out, the wait succeeded.
        if (result != 0 && d_count > 0) return result;
    }
    return 0;
}

int Latch::currentCount() {
    LockGuard guard(d_mutex);
    return d_count;
}

}  // namespace Tarnwell::qormt
