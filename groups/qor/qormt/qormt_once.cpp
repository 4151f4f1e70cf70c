/*
 * Passes a lock from guard to guard in order of arrival, and builds on it a section that is
 * repeated until one run completes. The waiting list is linked through the guards themselves, each
 * sleeping on its own condition.
 */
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
    // The next guard becomes holder before its thread wakes, so a tryLock() can't overtake it.
    d_lock.d_holder = std::exchange(d_next, nullptr);
    // Signalled under the mutex, since the woken guard could otherwise finish and be destroyed
    // first.
    if (d_lock.d_holder) d_lock.d_holder->d_turn.signal();
}

bool Once::enter(QLockGuard* guard) NO_THREAD_SAFETY_ANALYSIS {
    if (d_done || guard->isLocked()) return false;
    guard->lock();
    // Another thread may have completed the section while this one queued.
    if (d_done) guard->unlock();
    return guard->isLocked();
}

void Once::leave(QLockGuard* guard) NO_THREAD_SAFETY_ANALYSIS {
    if (!guard->isLocked()) return;
    d_done = true;
    guard->unlock();
}

void Once::cancel(QLockGuard* guard) NO_THREAD_SAFETY_ANALYSIS {
    if (guard->isLocked()) guard->unlock();
}

OnceGuard::~OnceGuard() {
    // More exceptions than at enter() mean that the section itself threw.
    if (std::uncaught_exceptions() > d_exceptions) {
        cancel();
    } else {
        leave();
    }
}

bool OnceGuard::enter() {
    if (!d_once.enter(&d_lockGuard)) return false;
    d_exceptions = std::uncaught_exceptions();
    return true;
}

}  // namespace Tarnwell::qormt
