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

    // Of the real-time clock: when something has happened.
    qors::TimeInterval now() const { return std::chrono::nanoseconds(d_realtimeNs.load(std::memory_order_relaxed)); }

    // Of the monotonic clock: how long ago something was.
    int64_t nowMs() const { return d_monotonicMs.load(std::memory_order_relaxed); }
    static int64_t currentMs();  // read from that clock itself

private:
    TimeCache();
    void refresh();

    std::atomic<int64_t> d_realtimeNs, d_monotonicMs;
    qenmt::EventScheduler d_scheduler{qors::SystemClockType::e_MONOTONIC};  // ends first
};

}  // namespace Tarnwell::apimu
