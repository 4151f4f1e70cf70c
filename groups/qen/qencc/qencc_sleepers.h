// Threads that sleep until something may have changed which no lock guards. Who changes it pays for a lock only while
// somebody sleeps.
#pragma once

#include <atomic>

#include "qormt_condition.h"

namespace Tarnwell::qencc {

class Sleepers {
public:
    // isReached() is called with no lock held, and not again once it was true: it may take what it has found.
    template <class Predicate>
    void waitUntil(Predicate isReached) {
        while (!isReached()) {
            // Counted before the second look, so that whoever changes something after it wakes this thread.
            Sleeper self;
            enter(&self);
            if (isReached()) return leave(&self);
            sleep(&self);
        }
    }

    // After a change, which must be sequentially consistent, as is what isReached() reads.
    void wakeOne() {
        if (d_last) wake(false);
    }
    void wakeAll() {
        if (d_last) wake(true);
    }

private:
    struct Sleeper {
        Sleeper* previous = nullptr;
        bool isWoken = false;
        qormt::Condition condition;
    };

    void enter(Sleeper* sleeper);
    void leave(Sleeper* sleeper);
    void sleep(Sleeper* sleeper);
    void wake(bool wakesAll);

    qormt::Mutex d_mutex;
    std::atomic<Sleeper*> d_last{nullptr};  // who came last is woken first; changed under the mutex
};

}  // namespace Tarnwell::qencc
