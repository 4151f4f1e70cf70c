/*
 * Pins down the date, time, interval and offset types at their edges: the last day of the year
 * 9999, the hour 24 of an unset time, the dates missing in September 1752, carries over midnight
 * and words in an older layout. Expectations compare a computed value with one built directly, or
 * with the text that toText gets through the stream operators. The test of older words installs a
 * handler that collects the reports which such reads raise.
 */
#include "qent_datetime.h"

#include <gtest/gtest.h>

#include <sstream>
#include <vector>

#include "qent_datetimetz.h"
#include "qent_epochutil.h"
#include "qors_review.h"

using namespace Tarnwell::qent;
using Tarnwell::qors::ReviewHandlerGuard;
using Tarnwell::qors::ReviewViolation;

namespace {

template <class T>
std::string toText(const T& value) {
    // Takes the value by reference: the text of an invalid date holds the object's own address,
    // which a copy would change.
    std::ostringstream stream;
    stream << value;
    return stream.str();
}

}  // namespace

TEST(Date, addsDaysWithinItsCalendar) {
    Date date(9999, 12, 30);
    EXPECT_EQ(date.addDaysIfValid(1), 0);
    EXPECT_EQ(date, Date(9999, 12, 31));
    // The date now stands on the last day, 3652060 days after the first one. So one day more
    // fails, as does one day more than that backwards, and a failed call must leave the date as it
    // was.
    for (const int days : {1, INT32_MAX, INT32_MIN, -3652061}) {
        EXPECT_EQ(date.addDaysIfValid(days), -1) << days;
        EXPECT_EQ(date, Date(9999, 12, 31));
    }
    EXPECT_EQ(date.addDaysIfValid(-3652060), 0);
    EXPECT_EQ(date, Date(1, 1, 1));
}

TEST(Time, wrapsAroundAtMidnightAndReturnsTheDays) {
    // The time comes in by value, so each expectation starts fresh. The count has its own deduced
    // type because the operations take different ones, up to a whole interval.
    const auto add = [](Time time, auto operation, auto count) {
        const int days = (time.*operation)(count);
        return toText(time) + ' ' + std::to_string(days);
    };
    EXPECT_EQ(add(Time(23, 30), &Time::addMinutes, 60), "00:30:00.000000 1");
    EXPECT_EQ(add(Time(0, 30), &Time::addMinutes, -60), "23:30:00.000000 -1");
    // An unset time counts as 00:00 here, so the minute leads to 00:01 and no day is passed.
    EXPECT_EQ(add(Time(), &Time::addMinutes, 1), "00:01:00.000000 0");
    EXPECT_EQ(add(Time(23), &Time::addHours, 25), "00:00:00.000000 2");
    // 1 - 2'147'483'648 is -2'147'483'647 hours, which is -89'478'486 days plus 17 hours: days
    // round down, so that the time stays positive.
    EXPECT_EQ(add(Time(1), &Time::addHours, INT32_MIN), "17:00:00.000000 -89478486");
    EXPECT_EQ(add(Time(0, 0, 1), &Time::addSeconds, -86'401), "00:00:00.000000 -1");
    EXPECT_EQ(add(Time(0), &Time::addMilliseconds, -1), "23:59:59.999000 -1");
    // INT64_MAX microseconds are 106'751'991 days and 04:00:54.775807, which noon takes to
    // 16:00:54.775807 without an overflow.
    EXPECT_EQ(add(Time(12), &Time::addMicroseconds, INT64_MAX), "16:00:54.775807 106751991");
    EXPECT_EQ(add(Time(12), &Time::addInterval, DatetimeInterval(-2, -1)), "11:59:59.999999 -2");
    Time time(12);
    // 25 hours less 60 minutes make the one day returned; 60 seconds and 1000 milliseconds less a
    // microsecond leave 00:01:00.999999 to add to noon.
    EXPECT_EQ(time.addTime(25, -60, 60, 1000, -1), 1);
    EXPECT_EQ(time, Time(12, 1, 0, 999, 999));
}

TEST(Time, replacesSingleFields) {
    Time time(13, 4, 5, 6, 7);
    time.setHour(23);
    time.setMinute(59);
    time.setSecond(58);
    time.setMillisecond(999);
    time.setMicrosecond(998);
    EXPECT_EQ(time, Time(23, 59, 58, 999, 998));
    // Hour 24 exists only as 24:00 sharp, so setting it clears the other fields. Setting another
    // field afterwards turns the hour to 0.
    time.setHour(24);
    EXPECT_TRUE(time.isUnset());
    int hour = 0, microsecond = 7;
    time.getTime(&hour, nullptr, nullptr, nullptr, &microsecond);
    EXPECT_EQ(hour, 24);
    EXPECT_EQ(microsecond, 0);
    time.setMinute(5);
    EXPECT_EQ(time, Time(0, 5));
}

TEST(DatetimeInterval, keepsBothPartsOfOneSign) {
    const struct {
        int days;
        int64_t microseconds;
        int expectedDays;
        int64_t expectedMicroseconds;
    } cases[] = {
        {1, -1, 0, MICROSECONDS_PER_DAY - 1},
        {-1, 1, 0, 1 - MICROSECONDS_PER_DAY},
        {0, 2 * MICROSECONDS_PER_DAY + 5, 2, 5},
        {3, -4 * MICROSECONDS_PER_DAY, -1, 0},
    };
    for (const auto& c : cases) {
        const DatetimeInterval interval(c.days, c.microseconds);
        EXPECT_EQ(interval.days(), c.expectedDays);
        EXPECT_EQ(interval.microseconds(), c.expectedMicroseconds);
    }
    DatetimeInterval interval;
    interval.setInterval(0, 25, -60, 60, 1000, -1);
    EXPECT_EQ(interval, DatetimeInterval(1, 60'999'999));
    // The 106'751'991 days of INT64_MAX join the one already there, and its remaining
    // 14'454'775'807 microseconds join 60'999'999.
    interval.addInterval(0, 0, 0, 0, 0, INT64_MAX);
    EXPECT_EQ(interval, DatetimeInterval(106'751'992, 14'515'775'806));
    // After the whole day -1.6 microseconds remain, which round away from zero to -2.
    interval.setTotalSecondsFromDouble(-86'400.0000016);
    EXPECT_EQ(interval, DatetimeInterval(-1, -2));
}

TEST(Datetime, laysOutItsWordSoThatLaterIsGreater) {
    // 0x141DD76000 is 86'400'000'000, a full day in microseconds: the 24:00 of the unset value.
    EXPECT_EQ(Datetime().normalizedRepresentation(), 0x800000141DD76000u);
    EXPECT_EQ(EpochUtil::epoch().normalizedRepresentation(), 0x815F278000000000u);
    EXPECT_EQ(Datetime::firstDay(), Datetime(1, 1, 1));
    EXPECT_EQ(Datetime::lastDay(), Datetime(9999, 12, 31, 24));
    // 24:00 sorts after the last microsecond of its day and before the next day, although it
    // counts as many microseconds as the midnight that starts its day.
    EXPECT_LT(Datetime(2020, 1, 1, 23, 59, 59, 999, 999), Datetime(2020, 1, 1, 24));
    EXPECT_LT(Datetime(2020, 1, 1, 24), Datetime(2020, 1, 2));
    EXPECT_EQ(Datetime(2020, 1, 1, 24).totalMicroseconds(), Datetime(2020, 1, 1).totalMicroseconds());
}

TEST(Datetime, addsOverDaysAndOverTheMissingOnes) {
    // In this calendar September 2, 1752 is followed by September 14, so two hours from 23:00 skip
    // eleven dates.
    EXPECT_EQ(Datetime(1752, 9, 2, 23) + DatetimeInterval(0, 2 * MICROSECONDS_PER_HOUR), Datetime(1752, 9, 14, 1));
    EXPECT_EQ(Datetime(2020, 3, 1) - DatetimeInterval(1, 1), Datetime(2020, 2, 28, 23, 59, 59, 999, 999));
    EXPECT_EQ(Datetime(1970, 1, 2, 0, 0, 0, 0, 5) - EpochUtil::epoch(), DatetimeInterval(1, 5));
    EXPECT_EQ(EpochUtil::fromTimeInterval({1'600'000'000, 123'456'789}), Datetime(2020, 9, 13, 12, 26, 40, 123, 456));
    EXPECT_EQ(EpochUtil::toTimeInterval(Datetime(1969, 12, 31, 23, 59, 59, 500)).totalMilliseconds(), -500);

    Datetime last(9999, 12, 31, 23, 59, 59, 999, 998);
    EXPECT_EQ(last.addMicrosecondsIfValid(1), 0);
    // The value now stands on the last microsecond there is, so any step forward fails, and so
    // does one far before the year 1.
    for (const int64_t microseconds : {int64_t{1}, INT64_MAX, INT64_MIN}) {
        EXPECT_EQ(last.addMicrosecondsIfValid(microseconds), -1);
    }
    EXPECT_EQ(last, Datetime(9999, 12, 31, 23, 59, 59, 999, 999));
}

TEST(Datetime, readsOldWordsAndReportsThem) {
    // Static, so that the handler can reach it without a capture. It outlives the test, hence the
    // clear before use.
    static std::vector<std::string> comments;
    comments.clear();
    const ReviewHandlerGuard guard([](const ReviewViolation& violation) { comments.push_back(violation.comment()); });
    // The older layout has milliseconds in the upper half and the day's number in the lower:
    // 45'296'789 is 12:34:56.789, and 737427 is January 1, 2020.
    const Datetime datetime = Datetime::fromRepresentation(uint64_t{45'296'789} << 32 | 737427);
    EXPECT_EQ(datetime.normalizedRepresentation(), Datetime(2020, 1, 1, 12, 34, 56, 789).normalizedRepresentation());
    EXPECT_EQ(Time::fromRepresentation(1000).microsecondsSinceMidnight(), 1'000'000);
    EXPECT_EQ(comments,
              (std::vector<std::string>{"detected invalid 'qent::Datetime'", "detected invalid 'qent::Time'"}));

    // Once for a read, however many parts it takes.
    comments.clear();
    int hour = 0, second = 0;
    Time::fromRepresentation(1000).getTime(&hour, nullptr, &second);
    EXPECT_EQ(toText(datetime), "01JAN2020_12:34:56.789000");
    EXPECT_EQ(datetime - Datetime(2020, 1, 1), DatetimeInterval(0, 45'296'789'000));
    // Three reads of old words stand above: getTime, the printing and the subtraction.
    EXPECT_EQ(comments.size(), 3);

    // 86'400'000 milliseconds are a full day, so with day 1 the old word means the same 24:00 as
    // the default value.
    EXPECT_EQ(Datetime::fromRepresentation(uint64_t{86'400'000} << 32 | 1), Datetime());
    // Damaged milliseconds don't reach the day.
    EXPECT_EQ(Datetime::fromRepresentation(uint64_t{INT32_MAX} << 32 | 737427).date(), Date(2020, 1, 1));
}

TEST(Datetime, printsEveryTypeOnOneLine) {
    const Datetime datetime(2021, 3, 5, 13, 4, 5, 123, 456);
    EXPECT_EQ(toText(datetime), "05MAR2021_13:04:05.123456");
    EXPECT_EQ(toText(Datetime()), "01JAN0001_24:00:00.000000");
    EXPECT_EQ(toText(datetime.date()), "05MAR2021");
    EXPECT_EQ(toText(datetime.time()), "13:04:05.123456");
    EXPECT_EQ(toText(DatetimeTz(datetime, -300)), "05MAR2021_13:04:05.123456-0500");
    EXPECT_EQ(toText(DateTz(datetime.date(), -90)), "05MAR2021-0130");
    EXPECT_EQ(toText(TimeTz(Time(), 0)), "24:00:00.000000+0000");
    // 6000 minutes are 100 hours, which two digits can't show, hence XX.
    EXPECT_EQ(toText(TimeTz(Time(), 6000)), "24:00:00.000000+XX00");
    EXPECT_EQ(toText(DatetimeInterval(1, 7'384'000'005)), "+1_02:03:04.000005");
    // Zero days can't carry a sign of their own, so it has to come from the microseconds.
    EXPECT_EQ(toText(DatetimeInterval(0, -1)), "-0_00:00:00.000001");
    EXPECT_EQ(toText(DatetimeInterval(-3, -14'706'000'000)), "-3_04:05:06.000000");

    const Date none(0);
    std::ostringstream bad;
    bad << "*BAD*DATE:" << static_cast<const void*>(&none) << "->d_serialDate=0";
    EXPECT_EQ(toText(none), bad.str());

    std::ostringstream stream;
    datetime.date().print(stream, 2, 4);
    // A negative level drops the indentation of the first line but keeps the line's end. The
    // stream that has failed afterwards must receive nothing more.
    DateTz(datetime.date(), 60).print(stream, -2, 4);
    stream.setstate(std::ios::failbit);
    datetime.print(stream);
    EXPECT_EQ(stream.str(), "        05MAR2021\n05MAR2021+0100\n");
}

TEST(Datetime, printsIntoABufferWhatFits) {
    const Datetime datetime(2021, 3, 5, 13, 4, 5, 123, 999);
    char buffer[64];
    // Surplus digits are cut, not rounded: 123'999 microseconds give .123 here and .1239 with four
    // places below.
    EXPECT_EQ(datetime.printToBuffer(buffer, sizeof buffer, 3), 22);
    EXPECT_STREQ(buffer, "05MAR2021_13:04:05.123");
    EXPECT_EQ(datetime.printToBuffer(buffer, sizeof buffer, 0), 18);
    EXPECT_STREQ(buffer, "05MAR2021_13:04:05");
    // Ten bytes hold nine characters and the NUL, yet the result is the 25 characters of the whole
    // text.
    EXPECT_EQ(datetime.printToBuffer(buffer, 10, 6), 25);
    EXPECT_STREQ(buffer, "05MAR2021");
    EXPECT_EQ(datetime.printToBuffer(nullptr, -1), 25);
    EXPECT_EQ(datetime.time().printToBuffer(buffer, sizeof buffer, 4), 13);
    EXPECT_STREQ(buffer, "13:04:05.1239");
    EXPECT_EQ(DatetimeInterval(12, 1).printToBuffer(buffer, 4), 19);
    EXPECT_STREQ(buffer, "+12");
}
