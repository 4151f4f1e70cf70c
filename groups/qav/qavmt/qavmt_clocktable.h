// The clocks of a channel pool: jobs that run at a time, and again after each period, under ids that callers choose.
#pragma once

#include <map>
#include <memory>

#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::qavmt {

// Any thread may call both functions.
class ClockTable {
public:
    // Runs on the manager's thread; once, if the period is 0. 0, or 1 when the id is in use.
    [[nodiscard]] int add(int clockId, TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                          const qors::TimeInterval& period, TcpTimerEventManager* manager);
    void removeAll();
    void remove(int clockId);  // one that is due on another thread may still run

private:
    struct Clock {
        const int id;
        const TcpTimerEventManager::Callback callback;
        const qors::TimeInterval period;
        TcpTimerEventManager* const manager;
        qors::TimeInterval nextTime;
        int timer = 0;
    };

    void setTimer(const std::shared_ptr<Clock>& clock) REQUIRES(d_mutex);
    void run(const std::shared_ptr<Clock>& clock);

    qormt::Mutex d_mutex;
    std::map<int, std::shared_ptr<Clock>> d_clocks GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qavmt
