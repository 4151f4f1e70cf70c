// A mutex that its holder may lock again; every lock needs its unlock. A thread that finds it taken stands back for a
// moment before it sleeps.
#pragma once

#include <pthread.h>

#include <atomic>

#include "qormt_spinninglockguard.h"

namespace Tarnwell::qormt {

class CAPABILITY("mutex") RecursiveMutex {
public:
    void lock() ACQUIRE() NO_THREAD_SAFETY_ANALYSIS {
        if (!isMine()) lockSpinning(d_mutex, Patience::LONG);
        enter();
    }
    [[nodiscard]] int tryLock() TRY_ACQUIRE(0) NO_THREAD_SAFETY_ANALYSIS {
        if (!isMine() && !d_mutex.tryLock()) return 1;  // another thread holds it
        enter();
        return 0;
    }
    void unlock() RELEASE() NO_THREAD_SAFETY_ANALYSIS {
        if (--d_numLocks > 0) return;
        d_holder = pthread_t();
        d_mutex.unlock();
    }

private:
    bool isMine() const { return pthread_equal(d_holder, pthread_self()) != 0; }
    void enter() {
        d_holder = pthread_self();
        ++d_numLocks;
    }

    Mutex d_mutex;
    std::atomic<pthread_t> d_holder{};
    int d_numLocks = 0;  // of the holder
};

}  // namespace Tarnwell::qormt
