// Locks that many readers or one writer hold. A waiting writer goes before readers that come later. Neither lock is
// recursive.
#pragma once

#include <pthread.h>

#include <atomic>
#include <thread>

#include "qormt_mutex.h"

namespace Tarnwell::qormt {

// Not std::shared_mutex, whose readers can keep a writer waiting for ever.
class CAPABILITY("reader-writer mutex") ReaderWriterMutex {
public:
    constexpr ReaderWriterMutex() = default;
    ReaderWriterMutex(const ReaderWriterMutex&) = delete;
    ReaderWriterMutex& operator=(const ReaderWriterMutex&) = delete;

    void lockRead() ACQUIRE_SHARED() { pthread_rwlock_rdlock(&d_lock); }
    void lockWrite() ACQUIRE() { pthread_rwlock_wrlock(&d_lock); }
    bool tryLockRead() TRY_ACQUIRE_SHARED(true) { return pthread_rwlock_tryrdlock(&d_lock) == 0; }
    bool tryLockWrite() TRY_ACQUIRE(true) { return pthread_rwlock_trywrlock(&d_lock) == 0; }
    void unlock() RELEASE_GENERIC() { pthread_rwlock_unlock(&d_lock); }

private:
    pthread_rwlock_t d_lock = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

// One reader at a time may reserve the right to write: other readers come and go meanwhile, writers wait.
class CAPABILITY("reader-writer lock") ReaderWriterLock {
public:
    void lockRead() ACQUIRE_SHARED() { d_lock.lockRead(); }
    void lockReadReserveWrite() ACQUIRE_SHARED();
    void lockWrite() ACQUIRE();
    [[nodiscard]] int tryLockRead() TRY_ACQUIRE_SHARED(0) { return d_lock.tryLockRead() ? 0 : 1; }
    [[nodiscard]] int tryLockWrite() TRY_ACQUIRE(0);

    // From reading to writing. 0: no other writer came in between. 1: others may have written; the try form then still
    // holds its read lock.
    int upgradeToWriteLock() RELEASE_SHARED() ACQUIRE();
    [[nodiscard]] int tryUpgradeToWriteLock();

    void unlock() RELEASE_GENERIC();

private:
    bool isReserved() const { return d_owner == std::this_thread::get_id(); }

    Mutex d_reservation;  // held by whoever writes or may do so next, and taken before d_lock
    ReaderWriterMutex d_lock;
    std::atomic<std::thread::id> d_owner{};  // of the reservation
};

// Hold either lock for a scope.
template <class Lock>
class SCOPED_CAPABILITY ReadLockGuard {
public:
    explicit ReadLockGuard(Lock& lock) ACQUIRE_SHARED(lock) : d_lock(lock) { lock.lockRead(); }
    ~ReadLockGuard() RELEASE_GENERIC() { d_lock.unlock(); }
    ReadLockGuard(const ReadLockGuard&) = delete;
    ReadLockGuard& operator=(const ReadLockGuard&) = delete;

private:
    Lock& d_lock;
};

template <class Lock>
class SCOPED_CAPABILITY WriteLockGuard {
public:
    explicit WriteLockGuard(Lock& lock) ACQUIRE(lock) : d_lock(lock) { lock.lockWrite(); }
    ~WriteLockGuard() RELEASE() { d_lock.unlock(); }
    WriteLockGuard(const WriteLockGuard&) = delete;
    WriteLockGuard& operator=(const WriteLockGuard&) = delete;

private:
    Lock& d_lock;
};

}  // namespace Tarnwell::qormt
