// A lock and a once-only section that live in static storage: they work before any constructor has run and until the
// process has ended. Where an initialisation can't fail half-way, a static local variable does the same with less.
#pragma once

#include <atomic>
#include <mutex>

#include "qormt_condition.h"

namespace Tarnwell::qormt {

class QLockGuard;

// Goes to the waiting guards in the order of their arrival.
class CAPABILITY("queue lock") QLock {
public:
    constexpr QLock() = default;
    QLock(const QLock&) = delete;
    QLock& operator=(const QLock&) = delete;

private:
    friend class QLockGuard;

    Mutex d_mutex;  // of the list, held for moments only
    QLockGuard* d_holder GUARDED_BY(d_mutex) = nullptr;
    QLockGuard* d_last GUARDED_BY(d_mutex) = nullptr;
};

class SCOPED_CAPABILITY QLockGuard {
public:
    explicit QLockGuard(QLock& lock) ACQUIRE(lock) : d_lock(lock) { this->lock(); }
    QLockGuard(QLock& lock, std::defer_lock_t) EXCLUDES(lock) : d_lock(lock) {}
    ~QLockGuard() RELEASE() {
        if (d_locked) unlock();
    }
    QLockGuard(const QLockGuard&) = delete;
    QLockGuard& operator=(const QLockGuard&) = delete;

    void lock() ACQUIRE();
    [[nodiscard]] int tryLock() TRY_ACQUIRE(0);  // 1: another guard holds the lock, -1: this one does
    void unlock() RELEASE();

    bool isLocked() const { return d_locked; }

private:
    QLock& d_lock;
    QLockGuard* d_next = nullptr;
    Condition d_turn;
    bool d_locked = false;
};

class Once {
public:
    constexpr Once() = default;

    // True for the one caller who is to run the section, until leave() or cancel(); the others wait for that.
    // OnceGuard sees to it that one of the two is called.
    bool enter(QLockGuard* guard);
    void leave(QLockGuard* guard);
    void cancel(QLockGuard* guard);  // the next caller runs it
    QLockGuard makeGuard() { return {d_lock, std::defer_lock}; }

private:
    QLock d_lock;  // held while the section runs
    std::atomic<bool> d_done{false};
};

//     static constinit Once once;
//     OnceGuard guard(once);
//     if (guard.enter()) initialise();
//
// Others that enter wait until the section has ended. If it ends with an exception or cancel(), the next one runs it.
class OnceGuard {
public:
    explicit OnceGuard(Once& once) : d_once(once), d_lockGuard(once.makeGuard()) {}
    ~OnceGuard();

    bool enter();
    void leave() { d_once.leave(&d_lockGuard); }
    void cancel() { d_once.cancel(&d_lockGuard); }

private:
    Once& d_once;
    QLockGuard d_lockGuard;
    int d_exceptions = 0;  // in flight at enter()
};

}  // namespace Tarnwell::qormt
