/*
 * Time is charged lazily: a switch or query first adds what has passed since d_start to the
 * current category and moves d_start up, so nothing runs between calls.
 */
#include "qavso_timemetrics.h"

#include <numeric>

namespace Tarnwell::qavso {

TimeMetrics::TimeMetrics(int numCategories, int initialCategory, Clock::time_point now)
    : d_times(static_cast<size_t>(numCategories)), d_start(now), d_currentCategory(initialCategory) {}

void TimeMetrics::countUntil(Clock::time_point now) {
    if (now < d_start) return;  // another thread has read the clock later, and got the mutex first
    d_times[static_cast<size_t>(d_currentCategory)] += now - d_start;
    d_start = now;
}

void TimeMetrics::switchTo(int category, Clock::time_point now) {
    const qormt::LockGuard lock(d_mutex);
    countUntil(now);
    d_currentCategory = category;
}

int TimeMetrics::percentage(int category, Clock::time_point now) {
    const qormt::LockGuard lock(d_mutex);
    countUntil(now);
    const auto total = std::accumulate(d_times.begin(), d_times.end(), Clock::duration());
    // Nothing is counted yet, and 0/0 can't be converted to int.
    if (total == Clock::duration()) return 0;
    // The cast drops the fraction: 1 ms of 3 gives 33, so the shares may add up to less than 100.
    return static_cast<int>(100.0 * static_cast<double>(d_times[static_cast<size_t>(category)].count()) /
                            static_cast<double>(total.count()));
}

void TimeMetrics::resetAll() {
    const qormt::LockGuard lock(d_mutex);
    // Keeps the number of categories and leaves d_start alone.
    d_times.assign(d_times.size(), {});
}

void TimeMetrics::resetStartTimes(Clock::time_point now) {
    const qormt::LockGuard lock(d_mutex);
    // Time not yet counted is dropped, charged to no category.
    d_start = now;
}

int TimeMetrics::currentCategory() const {
    const qormt::LockGuard lock(d_mutex);
    return d_currentCategory;
}

}  // namespace Tarnwell::qavso
