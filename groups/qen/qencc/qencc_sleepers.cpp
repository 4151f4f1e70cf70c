/*
 * Links the waiting threads through Sleeper objects that live on their own stacks, so a Sleeper
 * must be out of the list before its round in waitUntil() ends: wake() or leave() unlinks it.
 */
#include "qencc_sleepers.h"

namespace Tarnwell::qencc {

using qormt::LockGuard;

void Sleepers::enter(Sleeper* sleeper) {
    LockGuard guard(d_mutex);
    sleeper->previous = d_last;
    d_last = sleeper;
}

void Sleepers::leave(Sleeper* sleeper) {
    LockGuard guard(d_mutex);
    if (sleeper->isWoken) {
        guard.unlock();
        wakeOne();  // it may have been for a later change than the one that this thread has found
    } else if (d_last == sleeper) {
        d_last = sleeper->previous;
    } else {
        Sleeper* next = d_last;
        while (next->previous != sleeper) next = next->previous;
        next->previous = sleeper->previous;
    }
}

void Sleepers::sleep(Sleeper* sleeper) {
    LockGuard guard(d_mutex);
    while (!sleeper->isWoken) sleeper->condition.wait(d_mutex);
}

void Sleepers::wake(bool wakesAll) {
    LockGuard guard(d_mutex);
    while (Sleeper* const sleeper = d_last) {
        d_last = sleeper->previous;
        sleeper->isWoken = true;
        // Signalled under the mutex, because the sleeper needs it to return and destroy this
        // condition.
        sleeper->condition.signal();
        if (!wakesAll) break;
    }
}

}  // namespace Tarnwell::qencc
