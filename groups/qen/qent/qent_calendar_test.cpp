/*
 * Checks both calendars against an independent walk and against known days. The walk steps from
 * day to day with the validity functions only, and compares every conversion with its own count,
 * so an error in either direction shows at the first wrong serial. The other tests fix single
 * values around the gap of 1752, at the ends of the range and for leap years and weekdays.
 */
#include "qent_calendar.h"

#include <gtest/gtest.h>

using namespace Tarnwell::qent;

namespace {

struct Day {
    int year, month, day;
    friend bool operator==(const Day&, const Day&) = default;
};

template <class Util>
Day toDay(int serial) {
    Day day{};
    Util::serialToYmd(serial, &day.year, &day.month, &day.day);
    return day;
}

// Walks through all days by the calendar's rules alone.
template <class Util>
void expectUnbrokenDays() {
    Day day{1, 1, 1};
    int dayOfYear = 1;
    // Goes on through 2200, past the change of 1752 and the century years after it.
    for (int serial = 1; day.year <= 2200; ++serial) {
        ASSERT_TRUE(toDay<Util>(serial) == day && Util::ymdToSerial(day.year, day.month, day.day) == serial &&
                    Util::ymdToDayOfYear(day.year, day.month, day.day) == dayOfYear &&
                    Util::isValidYearDay(day.year, dayOfYear))
            << serial;
        // Steps at least once, and in September on over days that don't exist: from 2 to 14 in
        // 1752. The bound of 30 ends the search after the month's last day.
        do {
            ++day.day;
        } while (day.month == 9 && !Util::isValidYearMonthDay(day.year, day.month, day.day) && day.day < 30);
        // Once for each real day, however many were skipped.
        ++dayOfYear;
        if (Util::isValidYearMonthDay(day.year, day.month, day.day)) continue;
        day = {day.year, day.month + 1, 1};
        if (day.month <= 12) continue;
        // By now dayOfYear is one more than the year has days, so it must be refused.
        ASSERT_FALSE(Util::isValidYearDay(day.year, dayOfYear));
        day = {day.year + 1, 1, 1};
        dayOfYear = 1;
    }
}

}  // namespace

TEST(Calendar, countsEveryDay) {
    expectUnbrokenDays<SerialDateUtil>();
    expectUnbrokenDays<GregorianDateUtil>();
}

TEST(Calendar, knowsItsLandmarks) {
    const struct {
        Day day;
        int serial, gregorianSerial;  // 0: there is no such day
    } cases[] = {
        {{1, 1, 1}, 1, 1},
        {{1700, 2, 29}, 620619, 0},
        {{1752, 9, 2}, 639798, 639785},
        {{1752, 9, 3}, 0, 639786},
        {{1752, 9, 13}, 0, 639796},
        {{1752, 9, 14}, 639799, 639797},
        {{1900, 2, 29}, 0, 0},
        {{1970, 1, 1}, 719165, 719163},
        {{2000, 2, 29}, 730181, 730179},
        {{2020, 1, 1}, 737427, 737425},
        {{2021, 2, 29}, 0, 0},
        {{9999, 12, 31}, 3652061, 3652059},
        {{10000, 1, 1}, 0, 0},
        {{0, 12, 31}, 0, 0},
        {{2021, 13, 1}, 0, 0},
        {{2021, 256 + 1, 256 + 1}, 0, 0},
        {{2021, 1, 0}, 0, 0},
    };
    // Validity is checked first, since the conversions may be asked only about days that exist.
    // Months and days of 257 must fail too: cut down to eight bits they would be 1.
    for (const auto& [day, serial, gregorianSerial] : cases) {
        const auto [year, month, dayOfMonth] = day;
        SCOPED_TRACE(testing::Message() << year << '-' << month << '-' << dayOfMonth);
        ASSERT_EQ(SerialDateUtil::isValidYearMonthDay(year, month, dayOfMonth), serial != 0);
        ASSERT_EQ(GregorianDateUtil::isValidYearMonthDay(year, month, dayOfMonth), gregorianSerial != 0);
        EXPECT_TRUE(!serial || SerialDateUtil::ymdToSerial(year, month, dayOfMonth) == serial);
        EXPECT_TRUE(!gregorianSerial || GregorianDateUtil::ymdToSerial(year, month, dayOfMonth) == gregorianSerial);
    }
}

// The same day number, 247, is 14 September with the gap and 3 September without it.
TEST(Calendar, countsTheDaysOfAYearOverTheMissingOnes) {
    int year = 0, dayOfYear = 0, month = 0, day = 0;
    SerialDateUtil::serialToYd(639799, &year, &dayOfYear);
    EXPECT_EQ(std::pair(year, dayOfYear), std::pair(1752, 247));
    EXPECT_EQ(SerialDateUtil::ydToSerial(1752, 247), 639799);
    SerialDateUtil::ydToMd(1752, 247, &month, &day);
    EXPECT_EQ(std::pair(month, day), std::pair(9, 14));
    GregorianDateUtil::ydToMd(1752, 247, &month, &day);
    EXPECT_EQ(std::pair(month, day), std::pair(9, 3));
}

TEST(Calendar, countsLeapYearsAndWeekdays) {
    EXPECT_EQ(SerialDateUtil::numLeapYears(1, 1752), 438);
    // 1700 and 1704 here, but only 1704 in the Gregorian count below.
    EXPECT_EQ(SerialDateUtil::numLeapYears(1697, 1704), 2);
    EXPECT_EQ(GregorianDateUtil::numLeapYears(1697, 1704), 1);
    EXPECT_EQ(SerialDateUtil::numLeapYears(1753, 2000), GregorianDateUtil::numLeapYears(1753, 2000));
    // Wednesday 2 September is followed by Thursday the 14th.
    EXPECT_EQ(SerialDateUtil::serialToDayOfWeek(639798), 4);
    EXPECT_EQ(SerialDateUtil::serialToDayOfWeek(639799), 5);
    EXPECT_EQ(SerialDateUtil::serialToDayOfWeek(719165), 5);
}
