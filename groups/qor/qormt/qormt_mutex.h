// The mutex of the library. Clang checks that what a mutex guards is touched only with it held (-Wthread-safety), which
// it can't do for std::mutex; and its native handle serves Condition.
#pragma once

#include <pthread.h>

#ifdef __clang__
#define QORMT_ANNOTATION(x) __attribute__((x))
#else
#define QORMT_ANNOTATION(x)
#endif
#define CAPABILITY(x) QORMT_ANNOTATION(capability(x))
#define SCOPED_CAPABILITY QORMT_ANNOTATION(scoped_lockable)
#define GUARDED_BY(x) QORMT_ANNOTATION(guarded_by(x))
#define PT_GUARDED_BY(x) QORMT_ANNOTATION(pt_guarded_by(x))
#define REQUIRES(...) QORMT_ANNOTATION(requires_capability(__VA_ARGS__))
#define REQUIRES_SHARED(...) QORMT_ANNOTATION(requires_shared_capability(__VA_ARGS__))
#define ACQUIRE(...) QORMT_ANNOTATION(acquire_capability(__VA_ARGS__))
#define ACQUIRE_SHARED(...) QORMT_ANNOTATION(acquire_shared_capability(__VA_ARGS__))
#define RELEASE(...) QORMT_ANNOTATION(release_capability(__VA_ARGS__))
#define RELEASE_SHARED(...) QORMT_ANNOTATION(release_shared_capability(__VA_ARGS__))
#define RELEASE_GENERIC(...) QORMT_ANNOTATION(release_generic_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) QORMT_ANNOTATION(try_acquire_capability(__VA_ARGS__))
#define TRY_ACQUIRE_SHARED(...) QORMT_ANNOTATION(try_acquire_shared_capability(__VA_ARGS__))
#define EXCLUDES(...) QORMT_ANNOTATION(locks_excluded(__VA_ARGS__))
#define NO_THREAD_SAFETY_ANALYSIS QORMT_ANNOTATION(no_thread_safety_analysis)

namespace Tarnwell::qormt {

class CAPABILITY("mutex") Mutex {
public:
    // Without a destructor, as there is nothing to free: a mutex in static storage serves until the process has ended.
    constexpr Mutex() = default;
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    void lock() ACQUIRE() { pthread_mutex_lock(&d_mutex); }
    bool tryLock() TRY_ACQUIRE(true) { return pthread_mutex_trylock(&d_mutex) == 0; }
    void unlock() RELEASE() { pthread_mutex_unlock(&d_mutex); }

    pthread_mutex_t* nativeHandle() { return &d_mutex; }

private:
    pthread_mutex_t d_mutex = PTHREAD_MUTEX_INITIALIZER;
};

// Holds a mutex for a scope, or until unlock(); lock() takes it again.
class SCOPED_CAPABILITY LockGuard {
public:
    explicit LockGuard(Mutex& mutex) ACQUIRE(mutex) : d_mutex(mutex) { mutex.lock(); }
    ~LockGuard() RELEASE() {
        if (d_locked) d_mutex.unlock();
    }
    LockGuard(const LockGuard&) = delete;
    LockGuard& operator=(const LockGuard&) = delete;

    void lock() ACQUIRE() {
        d_mutex.lock();
        d_locked = true;
    }
    void unlock() RELEASE() {
        d_locked = false;
        d_mutex.unlock();
    }

private:
    Mutex& d_mutex;
    bool d_locked = true;
};

}  // namespace Tarnwell::qormt
