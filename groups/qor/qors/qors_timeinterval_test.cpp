/*
 * Pins down the rules of TimeInterval: one sign for both fields, sums that stop at the limits,
 * conversion from doubles that can't fail, and the printed form. Two of the tests run through
 * tables and add the input to the message, which shows the row that failed.
 */
#include "qors_timeinterval.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

using Tarnwell::qors::TimeInterval;

TEST(TimeInterval, keepsSecondsAndNanosecondsOfOneSign) {
    constexpr int billion = 1'000'000'000;
    // The row with 2 seconds takes both steps: the carry leaves 1 second and -500'000'000, then
    // the signs are evened out to 0 and 500'000'000. The last two rows carry one second past the
    // range of int64_t.
    const struct {
        int64_t seconds, nanoseconds, expectedSeconds;
        int expectedNanoseconds;
    } cases[] = {
        {1, -1, 0, billion - 1},
        {-1, 1, 0, 1 - billion},
        {0, 1'500'000'000, 1, 500'000'000},
        {0, -1'500'000'000, -1, -500'000'000},
        {2, -1'500'000'000, 0, 500'000'000},
        {INT64_MAX, billion, INT64_MAX, billion - 1},
        {INT64_MIN, -billion, INT64_MIN, 1 - billion},
    };
    for (const auto& c : cases) {
        const TimeInterval interval(c.seconds, c.nanoseconds);
        EXPECT_EQ(interval.seconds(), c.expectedSeconds) << c.seconds << ' ' << c.nanoseconds;
        EXPECT_EQ(interval.nanoseconds(), c.expectedNanoseconds) << c.seconds << ' ' << c.nanoseconds;
    }
}

TEST(TimeInterval, addsAndSubtractsWithinItsLimits) {
    EXPECT_EQ(TimeInterval(0, 600'000'000) + TimeInterval(0, 600'000'000), TimeInterval(1, 200'000'000));
    // Both differences are -1, so nothing has to move between the fields.
    EXPECT_EQ(TimeInterval(1, 0) - TimeInterval(2, 1), TimeInterval(-1, -1));
    const TimeInterval most(INT64_MAX, 999'999'999), least(INT64_MIN, -999'999'999);
    EXPECT_EQ(most + most, most);
    EXPECT_EQ(least + least, least);
    // The seconds overflow downwards because a positive number is taken away.
    EXPECT_EQ(least - most, least);
    EXPECT_EQ(most - least, most);
    // The seconds are equal, so the nanoseconds decide.
    EXPECT_LT(TimeInterval(-1, -5), TimeInterval(-1, 0));
}

TEST(TimeInterval, comesFromAnyDouble) {
    const struct {
        double seconds;
        TimeInterval expected;
    } cases[] = {
        {1.9999999996, {2, 0}},
        {-0.5, {0, -500'000'000}},
        {2.25, {2, 250'000'000}},
        {-1.9999999996, {-2, 0}},
        {std::nan(""), {0, 0}},
        {1e300, {INT64_MAX, 999'999'999}},
        {-INFINITY, {INT64_MIN, -999'999'999}},
    };
    for (const auto& c : cases) {
        // Starts with neither field at 0, so that the row for not a number shows whether the
        // fields were really set.
        TimeInterval interval(7, 7);
        interval.setSecondsFromDouble(c.seconds);
        EXPECT_EQ(interval, c.expected) << c.seconds;
    }
}

TEST(TimeInterval, printsOnOneLine) {
    std::ostringstream stream;
    stream << TimeInterval(3, 5);
    // One level of two spaces makes the gap between the pairs. The line break comes from here too,
    // since operator<< passes -1 and adds none.
    TimeInterval(-3, -5).print(stream, 1, 2);
    EXPECT_EQ(stream.str(), "(3, 5)  (-3, -5)\n");
}
