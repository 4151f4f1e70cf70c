// The time in memory, for code that needs it with every packet. A thread of its own refreshes it every 100 ms while
// somebody holds the cache; there is one for the whole process.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "qenmt_eventscheduler.h"

namespace Tarnwell::apimu {

class TimeCache {
public:
    static constexpr int REFRESH_INTERVAL_MS = 100;

    static std::shared_ptr<const TimeCache> instance();

    static int64_t currentMs();                                                // read from the clock
    int64_t nowMs() const { return d_nowMs.load(std::memory_order_relaxed); }  // of the monotonic clock, as that one

private:
    TimeCache();

    std::atomic<int64_t> d_nowMs{currentMs()};
    qenmt::EventScheduler d_scheduler{qors::SystemClockType::e_MONOTONIC};  // ends first
};

}  // namespace Tarnwell::apimu
