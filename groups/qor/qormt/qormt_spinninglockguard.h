// Holds a mutex for a scope, or until unlock(), where several threads take it all the time and each only for a moment.
// A thread that finds it taken stands back for some microseconds before it sleeps: sleeping and waking cost far more
// than what is done under it, and meanwhile the one that has it can go on with everything in the cache of its own core.
#pragma once

#include "qormt_mutex.h"

namespace Tarnwell::qormt {

// How long a thread stands back at last, in pauses of the processor. It is brief for a mutex under which somebody may
// wake another thread: where cores are few that one takes the holder's, and would spin while the holder can't go on.
enum class Patience { BRIEF = 64, LONG = 1024 };

inline void lockSpinning(Mutex& mutex, Patience patience) ACQUIRE(mutex) NO_THREAD_SAFETY_ANALYSIS {
    const int longest = static_cast<int>(patience);
    for (int numPauses = longest / 16; numPauses <= longest; numPauses *= 2) {
        if (mutex.tryLock()) return;
        for (int i = 0; i < numPauses; ++i) __builtin_ia32_pause();
    }
    mutex.lock();
}

class SCOPED_CAPABILITY SpinningLockGuard {
public:
    explicit SpinningLockGuard(Mutex& mutex, Patience patience = Patience::LONG)
        ACQUIRE(mutex) NO_THREAD_SAFETY_ANALYSIS : d_mutex(&mutex) {
        lockSpinning(mutex, patience);
    }
    ~SpinningLockGuard() RELEASE() NO_THREAD_SAFETY_ANALYSIS {
        if (d_mutex) d_mutex->unlock();
    }
    SpinningLockGuard(const SpinningLockGuard&) = delete;
    SpinningLockGuard& operator=(const SpinningLockGuard&) = delete;

    void unlock() RELEASE() NO_THREAD_SAFETY_ANALYSIS {
        d_mutex->unlock();
        d_mutex = nullptr;
    }

private:
    Mutex* d_mutex;  // null once it is released
};

}  // namespace Tarnwell::qormt
