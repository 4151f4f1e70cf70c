// A mutex that its holder may lock again; every lock needs its unlock.
#pragma once

#include <mutex>

#include "qormt_mutex.h"

namespace Tarnwell::qormt {

class CAPABILITY("mutex") RecursiveMutex {
public:
    void lock() ACQUIRE() { d_mutex.lock(); }
    [[nodiscard]] int tryLock() TRY_ACQUIRE(0) { return d_mutex.try_lock() ? 0 : 1; }  // 1: another thread holds it
    void unlock() RELEASE() { d_mutex.unlock(); }

private:
    std::recursive_mutex d_mutex;
};

}  // namespace Tarnwell::qormt
