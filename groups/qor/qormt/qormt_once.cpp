#include "qormt_once.h"

#include <exception>
#include <utility>

namespace Tarnwell::qormt {

void QLockGuard::lock() NO_THREAD_SAFETY_ANALYSIS {
    LockGuard guard(d_lock.d_mutex);
    (d_lock.d_holder ? d_lock.d_last->d_next : d_lock.d_holder) = this;
    d_lock.d_last = this;
    while (d_lock.d_holder != this) d_turn.wait(d_lock.d_mutex);
    d_locked = true;
}

int QLockGuard::tryLock() NO_THREAD_SAFETY_ANALYSIS {
    if (d_locked) return -1;
    LockGuard guard(d_lock.d_mutex);
    if (d_lock.d_holder) return 1;
    d_lock.d_holder = d_lock.d_last = this;
    d_locked = true;
    return 0;
}

void QLockGuard::unlock() NO_THREAD_SAFETY_ANALYSIS {
    LockGuard guard(d_lock.d_mutex);
    d_locked = false;
    d_lock.d_holder = std::exchange(d_next, nullptr);
    if (d_lock.d_holder) d_lock.d_holder->d_turn.signal();
}

OnceGuard::~OnceGuard() {
    if (std::uncaught_exceptions() > d_exceptions) {
        cancel();
    } else {
        leave();
    }
}

bool OnceGuard::enter() NO_THREAD_SAFETY_ANALYSIS {
    if (d_once.d_done || d_lockGuard.isLocked()) return false;
    d_lockGuard.lock();
    if (d_once.d_done) {
        d_lockGuard.unlock();
        return false;
    }
    d_exceptions = std::uncaught_exceptions();
    return true;
}

void OnceGuard::leave() NO_THREAD_SAFETY_ANALYSIS {
    if (!d_lockGuard.isLocked()) return;
    d_once.d_done = true;
    d_lockGuard.unlock();
}

void OnceGuard::cancel() NO_THREAD_SAFETY_ANALYSIS {
    if (d_lockGuard.isLocked()) d_lockGuard.unlock();
}

}  // namespace Tarnwell::qormt
