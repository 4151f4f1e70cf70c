#include <gtest/gtest.h>
#include <zrkapi.h>

#include <climits>
#include <string>

#include "zrkapi_datetimetextutil.h"

using namespace Tarnwell;

namespace {

constexpr int date = ZRKAPI_DATETIME_DATE, offset = ZRKAPI_DATETIME_OFFSET;
constexpr int hoursAndMinutes = ZRKAPI_DATETIME_HOURS | ZRKAPI_DATETIME_MINUTES;

int append(const char* text, int length, void* stream) {
    static_cast<std::string*>(stream)->append(text, length).append("|");
    return 1;
}

std::string print(zrkapi_Datetime value, uint32_t picoseconds = 0, int level = 0) {
    std::string text;
    const zrkapi_HighPrecisionDatetime precise{value, picoseconds};
    EXPECT_EQ(zrkapi_HighPrecisionDatetime_print(&precise, append, &text, level, 2), 0);
    if (picoseconds == 0) {  // then there is no difference
        std::string plain;
        EXPECT_EQ(zrkapi_Datetime_print(&value, append, &plain, level, 2), 0);
        EXPECT_EQ(plain, text);
    }
    return text;
}

zrkapi_Datetime withParts(int parts, zrkapi_Datetime value = {0, 14, 3, 9, 250, 5, 7, 2013, 90}) {
    value.parts = static_cast<uint8_t>(parts);
    return value;
}

// A value of hours, minutes and an offset, with a date of the year 2013.
zrkapi_Datetime at(int day, int hours, int minutes, int offsetMinutes) {
    return {uint8_t(date | hoursAndMinutes | offset),
            uint8_t(hours),
            uint8_t(minutes),
            0,
            0,
            1,
            uint8_t(day),
            2013,
            int16_t(offsetMinutes)};
}

}  // namespace

TEST(Datetime, printsThePartsThatAreSet) {
    const struct {
        int parts;
        uint32_t picoseconds;
        const char* text;
    } cases[] = {
        {0xFF, 0, "2013-05-07T14:03:09.250+01:30|"},
        {0xFF, 1, "2013-05-07T14:03:09.250000000001+01:30|"},
        {0xFF, 1'000, "2013-05-07T14:03:09.250000001+01:30|"},
        {0xFF, 1'000'000, "2013-05-07T14:03:09.250001+01:30|"},
        {hoursAndMinutes, 0, "14:03|"},
        {ZRKAPI_DATETIME_MONTH | ZRKAPI_DATETIME_DAY, 0, "\?\?\?\?-05-07|"},
        {ZRKAPI_DATETIME_YEAR | ZRKAPI_DATETIME_DAY, 0, "2013-\?\?-07|"},
        {ZRKAPI_DATETIME_SECONDS, 0, "??:??:09|"},
        {date | offset, 0, "2013-05-07+01:30|"},
        {offset, 0, "??+01:30|"},
        {0, 0, "|"},
    };
    for (const auto& row : cases) EXPECT_EQ(print(withParts(row.parts), row.picoseconds), row.text);
    EXPECT_EQ(print(withParts(hoursAndMinutes), 0, 2), "    14:03\n|");
    EXPECT_EQ(print({0xFF, 255, 255, 255, 65535, 200, 0, 65535, -32768}, UINT_MAX),
              "65535-200-00T255:255:255.65539294967295-546:08|");
}

TEST(Datetime, comparesPartByPart) {
    const zrkapi_Datetime value = withParts(date);
    zrkapi_Datetime later = value;
    later.year += 2;
    EXPECT_EQ(zrkapi_Datetime_compare(value, value), 0);
    EXPECT_EQ(zrkapi_Datetime_compare(value, later), -2);
    EXPECT_EQ(zrkapi_Datetime_compare(withParts(ZRKAPI_DATETIME_YEAR), value), -1);
    EXPECT_EQ(zrkapi_Datetime_compare(value, withParts(ZRKAPI_DATETIME_YEAR)), 1);

    const zrkapi_HighPrecisionDatetime precise{withParts(0xFF), 1}, preciser{withParts(0xFF), UINT_MAX};
    EXPECT_EQ(zrkapi_HighPrecisionDatetime_compare(&precise, &preciser), -1);
}

TEST(Datetime, comparesInstantsWhenOffsetsDiffer) {
    EXPECT_EQ(zrkapi_Datetime_compare(at(7, 10, 0, 60), at(7, 9, 0, 0)), 0);
    EXPECT_EQ(zrkapi_Datetime_compare(at(7, 10, 0, 60), at(7, 10, 0, 0)), -1);
    EXPECT_EQ(zrkapi_Datetime_compare(at(7, 0, 30, 60), at(6, 23, 30, 0)), 0);
    EXPECT_EQ(zrkapi_Datetime_compare(at(1, 0, 30, 60), at(1, 23, 30, 0)), -1);

    // Without an offset 24:00 ends its day; with one it begins it.
    EXPECT_EQ(zrkapi_Datetime_compare(at(7, 24, 0, 0), at(8, 0, 59, 60)), 1);
    EXPECT_EQ(zrkapi_Datetime_compare(at(7, 24, 0, 0), at(8, 1, 0, 60)), -1);
    EXPECT_EQ(zrkapi_Datetime_compare(at(7, 24, 0, 60), at(6, 23, 0, 0)), 0);

    const struct {
        const char *left, *right;
        int result;
    } aroundMonths[] = {
        {"2028-02-29T22:00-05:00", "2028-03-01T04:00+00:00", -1},
        {"2028-02-29T23:30+00:00", "2028-03-01T00:30+01:00", 0},
        {"2027-02-28T23:30+00:00", "2027-03-01T00:30+01:00", 0},
        {"2000-02-29T23:30+00:00", "2000-03-01T00:30+01:00", 0},
        {"1900-02-28T23:30+00:00", "1900-03-01T00:30+01:00", 0},
        {"2024-12-31T23:30+00:00", "2025-01-01T00:30+01:00", 0},
        {"0001-01-01T00:00-01:00", "0001-01-01T01:00+00:00", 0},
    };
    for (const auto& [left, right, result] : aroundMonths) {
        const zrkapi_HighPrecisionDatetime lhs = DatetimeTextUtil::parse(left), rhs = DatetimeTextUtil::parse(right);
        EXPECT_EQ(zrkapi_HighPrecisionDatetime_compare(&lhs, &rhs), result) << left;
        EXPECT_EQ(zrkapi_Datetime_compare(rhs.datetime, lhs.datetime), -result) << left;
    }

    const zrkapi_Datetime wild{0xFF, 255, 255, 255, 65535, 200, 255, 65535, -32768};
    EXPECT_EQ(zrkapi_Datetime_compare(wild, at(7, 10, 0, 60)), 1);
    EXPECT_EQ(zrkapi_Datetime_compare(wild, withParts(0xFF, {})), 1);
}

TEST(Datetime, isMadeOfATimePoint) {
    const struct {
        long long nanoseconds;
        const char* text;
    } cases[] = {
        {0, "1970-01-01T00:00:00.000+01:00|"},
        {-1, "1969-12-31T23:59:59.999999999+01:00|"},
        {1'367'935'389'250'000'000, "2013-05-07T14:03:09.250+01:00|"},
        {LLONG_MAX, "2262-04-11T23:47:16.854775807+01:00|"},
        {LLONG_MIN, "1677-09-21T00:12:43.145224192+01:00|"},
    };
    for (const auto& row : cases) {
        const zrkapi_TimePoint time{row.nanoseconds};
        zrkapi_HighPrecisionDatetime value;
        ASSERT_EQ(zrkapi_HighPrecisionDatetime_fromTimePoint(&value, &time, 60), 0);
        EXPECT_EQ(print(value.datetime, value.picoseconds), row.text);
    }
}

TEST(HighResolutionClock, goesOn) {
    zrkapi_TimePoint first, second;
    ASSERT_EQ(zrkapi_HighResolutionClock_now(&first), 0);
    ASSERT_EQ(zrkapi_HighResolutionClock_now(&second), 0);
    EXPECT_GT(first.nanosecondsSinceEpoch, 1'700'000'000'000'000'000);
    EXPECT_EQ(zrkapi_TimePointUtil_nanosecondsBetween(&first, &second),
              second.nanosecondsSinceEpoch - first.nanosecondsSinceEpoch);
}

TEST(DiagnosticsUtil, cutsItsTextToTheBuffer) {
    char text[] = "123456";
    EXPECT_EQ(zrkapi_DiagnosticsUtil_memoryInfo(text, 0), 13);
    EXPECT_STREQ(text, "123456");
    EXPECT_EQ(zrkapi_DiagnosticsUtil_memoryInfo(text, 5), 13);
    EXPECT_STREQ(text, "Not ");
}
