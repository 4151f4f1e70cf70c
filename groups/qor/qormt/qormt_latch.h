// Holds threads back until a count has come down to 0. (std::latch can't wait until a time.)
#pragma once

#include "qormt_condition.h"

namespace Tarnwell::qormt {

// A thread that the latch has let go may destroy it at once.
class Latch {
public:
    explicit Latch(int count, qors::SystemClockType::Enum clockType = qors::SystemClockType::e_REALTIME)
        : d_condition(clockType), d_count(count) {}

    void countDown(int count);
    void arrive() { countDown(1); }
    void arriveAndWait() {
        arrive();
        wait();
    }

    void wait();
    [[nodiscard]] int timedWait(const qors::TimeInterval& absoluteTime);  // 0, or what Condition::timedWait gives
    bool tryWait() { return currentCount() == 0; }
    int currentCount();

private:
    Mutex d_mutex;
    Condition d_condition;
    int d_count GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qormt
