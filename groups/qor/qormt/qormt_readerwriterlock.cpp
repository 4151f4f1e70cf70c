// Clang can't follow a lock that is made of two others.
#include "qormt_readerwriterlock.h"

namespace Tarnwell::qormt {

void ReaderWriterLock::lockReadReserveWrite() NO_THREAD_SAFETY_ANALYSIS {
    d_reservation.lock();
    d_lock.lockRead();
    d_owner = std::this_thread::get_id();
}

void ReaderWriterLock::lockWrite() NO_THREAD_SAFETY_ANALYSIS {
    d_reservation.lock();
    d_lock.lockWrite();
    d_owner = std::this_thread::get_id();
}

int ReaderWriterLock::tryLockWrite() NO_THREAD_SAFETY_ANALYSIS {
    if (!d_reservation.tryLock()) return 1;
    if (!d_lock.tryLockWrite()) {
        d_reservation.unlock();
        return 1;
    }
    d_owner = std::this_thread::get_id();
    return 0;
}

int ReaderWriterLock::upgradeToWriteLock() NO_THREAD_SAFETY_ANALYSIS {
    if (tryUpgradeToWriteLock() == 0) return 0;
    // Whoever has the reservation may be waiting for this reader to leave.
    d_lock.unlock();
    lockWrite();
    return 1;
}

int ReaderWriterLock::tryUpgradeToWriteLock() NO_THREAD_SAFETY_ANALYSIS {
    if (!isReserved() && !d_reservation.tryLock()) return 1;
    // No writer gets between these two, since writers need the reservation.
    d_lock.unlock();
    d_lock.lockWrite();
    d_owner = std::this_thread::get_id();
    return 0;
}

void ReaderWriterLock::unlock() NO_THREAD_SAFETY_ANALYSIS {
    const bool reserved = isReserved();
    if (reserved) d_owner = std::thread::id();
    d_lock.unlock();
    if (reserved) d_reservation.unlock();
}

}  // namespace Tarnwell::qormt
