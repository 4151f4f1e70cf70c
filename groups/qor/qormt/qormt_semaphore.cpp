#include "qormt_semaphore.h"

#include <errno.h>

namespace Tarnwell::qormt {

void Semaphore::wait() {
    while (sem_wait(&d_semaphore) != 0 && errno == EINTR) {
    }
}

void TimedSemaphore::post(int count) {
    if (count <= 0) return;
    LockGuard guard(d_mutex);
    d_count += count;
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
        if (d_condition.timedWait(d_mutex, absoluteTime) != 0 && d_count == 0) return -1;
    }
    --d_count;
    return 0;
}

}  // namespace Tarnwell::qormt
