// Counts of units that threads post and wait for.
#pragma once

#include <semaphore.h>

#include "qormt_condition.h"

namespace Tarnwell::qormt {

// Not std::counting_semaphore: that of GCC 12 can miss a post and sleep for ever.
class Semaphore {
public:
    explicit Semaphore(int count = 0) { sem_init(&d_semaphore, 0, static_cast<unsigned>(count)); }
    ~Semaphore() { sem_destroy(&d_semaphore); }
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;

    void post(int count = 1) {
        for (; count > 0; --count) sem_post(&d_semaphore);
    }
    void wait();
    [[nodiscard]] bool waitUntil(const qors::TimeInterval& monotonicTime);  // false: the time has passed

private:
    sem_t d_semaphore;
};

// A semaphore that can be waited for until a time of its clock.
class TimedSemaphore {
public:
    explicit TimedSemaphore(qors::SystemClockType::Enum clockType = qors::SystemClockType::e_REALTIME)
        : d_condition(clockType) {}

    void post(int count = 1);
    void wait();
    [[nodiscard]] int timedWait(const qors::TimeInterval& absoluteTime);  // 0 a unit taken, -1 the time has passed

private:
    Mutex d_mutex;
    Condition d_condition;
    int d_count GUARDED_BY(d_mutex) = 0;
};

}  // namespace Tarnwell::qormt
