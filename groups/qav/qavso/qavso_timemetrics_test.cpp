/*
 * Passes made-up times to TimeMetrics instead of reading the clock, so the expected shares are
 * exact.
 */
#include "qavso_timemetrics.h"

#include <gtest/gtest.h>

namespace Tarnwell::qavso {
namespace {

using namespace std::chrono_literals;

TEST(TimeMetrics, dividesTheTime) {
    const TimeMetrics::Clock::time_point start{};
    TimeMetrics metrics(2, TimeMetrics::CPU_CATEGORY, start);
    EXPECT_EQ(metrics.percentage(TimeMetrics::CPU_CATEGORY, start), 0);
    metrics.switchTo(TimeMetrics::IO_CATEGORY, start + 1ms);
    EXPECT_EQ(metrics.percentage(TimeMetrics::CPU_CATEGORY, start + 3ms), 33);
    EXPECT_EQ(metrics.percentage(TimeMetrics::IO_CATEGORY, start + 4ms), 75);

    metrics.resetAll();
    // d_start is still at 4 ms, so this counts 1 ms as IO_CATEGORY.
    metrics.switchTo(TimeMetrics::CPU_CATEGORY, start + 5ms);
    EXPECT_EQ(metrics.currentCategory(), TimeMetrics::CPU_CATEGORY);
    // All but 1 ms of 720 hours is just under 100, and is cut to 99.
    EXPECT_EQ(metrics.percentage(TimeMetrics::CPU_CATEGORY, start + 720h), 99);
}

}  // namespace
}  // namespace Tarnwell::qavso
