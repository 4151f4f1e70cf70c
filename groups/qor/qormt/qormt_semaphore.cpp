/*
 * Waits for units either on a POSIX semaphore or on a counter with a mutex and a condition of a
 * chosen clock.
 */
#include "qormt_semaphore.h"

#include <errno.h>

#include "qormt_timeconversionutil.h"

namespace Tarnwell::qormt {

void Semaphore::wait() {
    // A signal handler can interrupt the wait before a unit is taken.
    while (sem_wait(&d_semaphore) != 0 && errno == EINTR) {
    }
}

bool Semaphore::waitUntil(const qors::TimeInterval& monotonicTime) {
    timespec deadline{};
    TimeConversionUtil::toTimeSpec(&deadline, monotonicTime);
    // The deadline is absolute, so starting again after an interruption doesn't prolong the wait.
    while (sem_clockwait(&d_semaphore, CLOCK_MONOTONIC, &deadline) != 0) {
        if (errno != EINTR) return false;
    }
    return true;
}

void TimedSemaphore::post(int count) {
    if (count <= 0) return;
    LockGuard guard(d_mutex);
    d_count += count;
    // Several units may let several waiters go.
    d_condition.broadcast();
}

void TimedSemaphore::wait() {
    LockGuard guard(d_mutex);
    while (d_count == 0) d_condition.wait(d_mutex);
    --d_count;
}

int TimedSemaphore::timedWait(const qors::TimeInterval& absoluteTime) {
    LockGuard guard(d_mutex);
    while (d_count == 0) {
        // A unit that arrived just as time ran out is still taken.
        if (d_condition.timedWait(d_mutex, absoluteTime) != 0 && d_count == 0) return -1;
    }
    --d_count;
    return 0;
}

}  // namespace Tarnwell::qormt
