/*
 * Checks the default offset under a fixed zone, then local time computed from a clock and an
 * offset that the test installs.
 */
#include "qent_timesource.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

using namespace Tarnwell::qent;
using Tarnwell::qors::TimeInterval;

namespace {

// TZ belongs to the whole process, and tzset makes the C library take up each change of it.
class LocalTimeZone {
public:
    explicit LocalTimeZone(const char* zone) {
        setenv("TZ", zone, 1);
        tzset();
    }
    ~LocalTimeZone() {
        unsetenv("TZ");
        tzset();
    }
};

}  // namespace

TEST(LocalTimeOffsetSource, followsTheZoneInEveryYear) {
    // Five hours behind UTC, with daylight time from the second Sunday in March at 02:00. In 2021
    // that is 07:00 UTC on 14 March, and two cases stand on either side of it.
    const LocalTimeZone zone("EST5EDT,M3.2.0,M11.1.0");
    const struct {
        Datetime utc;
        int seconds;
    } cases[] = {
        {{2021, 1, 1}, -18'000},     {{2021, 3, 14, 6, 59, 59}, -18'000},
        {{2021, 3, 14, 7}, -14'400}, {{1960, 1, 1}, -18'000},
        {{2050, 7, 1}, -14'400},
    };
    for (const auto& c : cases) EXPECT_EQ(LocalTimeOffsetSource::offset(c.utc), TimeInterval(c.seconds, 0)) << c.utc;
}

TEST(CurrentTimeSource, givesLocalTimeWithItsOffset) {
    const auto now = CurrentTimeSource::install([] { return TimeInterval(1'600'000'000, 123'456'789); });
    const auto offset = LocalTimeOffsetSource::install([](const Datetime&) { return TimeInterval(-5400, 0); });
    // 12:26:40 UTC less 90 minutes is 10:56:40, and the last 789 nanoseconds are cut off.
    EXPECT_EQ(CurrentTimeSource::nowAsDatetimeTz(), DatetimeTz({2020, 9, 13, 10, 56, 40, 123, 456}, -90));
    EXPECT_EQ(CurrentTimeSource::nowAsDatetimeLocal(), Datetime(2020, 9, 13, 10, 56, 40, 123, 456));
    // Put back so that the last check reads the system clock.
    LocalTimeOffsetSource::install(offset);
    CurrentTimeSource::install(now);
    EXPECT_GT(CurrentTimeSource::nowAsDatetimeUtc(), Datetime(2025, 1, 1));
}
