// A condition to wait on with a Mutex. Deadlines are times of the clock that it was made with.
#pragma once

#include <pthread.h>

#include "qormt_mutex.h"
#include "qors_systemtime.h"

namespace Tarnwell::qormt {

class Condition {
public:
    explicit Condition(qors::SystemClockType::Enum clockType = qors::SystemClockType::e_REALTIME);
    ~Condition() { pthread_cond_destroy(&d_condition); }
    Condition(const Condition&) = delete;
    Condition& operator=(const Condition&) = delete;

    // May return without a signal: wait in a loop over what is waited for.
    void wait(Mutex& mutex) REQUIRES(mutex) { pthread_cond_wait(&d_condition, mutex.nativeHandle()); }

    // 0 woken, -1 the time has passed, -2 another error.
    [[nodiscard]] int timedWait(Mutex& mutex, const qors::TimeInterval& absoluteTime) REQUIRES(mutex);

    void signal() { pthread_cond_signal(&d_condition); }
    void broadcast() { pthread_cond_broadcast(&d_condition); }

private:
    pthread_cond_t d_condition;
};

}  // namespace Tarnwell::qormt
