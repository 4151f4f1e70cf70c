// How a thread's time divides into categories: waiting for input and output, and work.
#pragma once

#include <chrono>
#include <vector>

#include "qormt_mutex.h"

namespace Tarnwell::qavso {

// Any thread may call any function.
class TimeMetrics {
public:
    enum Category { IO_CATEGORY, CPU_CATEGORY };
    using Clock = std::chrono::steady_clock;

    TimeMetrics(int numCategories, int initialCategory, Clock::time_point now = Clock::now());

    void switchTo(int category, Clock::time_point now = Clock::now());

    // The category's share of the time since the last reset, from 0 to 100.
    int percentage(int category, Clock::time_point now = Clock::now());

    void resetAll();
    void resetStartTimes(Clock::time_point now = Clock::now());
    int currentCategory() const;

private:
    void countUntil(Clock::time_point now) REQUIRES(d_mutex);

    mutable qormt::Mutex d_mutex;
    std::vector<Clock::duration> d_times GUARDED_BY(d_mutex);
    Clock::time_point d_start GUARDED_BY(d_mutex);
    int d_currentCategory GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qavso
