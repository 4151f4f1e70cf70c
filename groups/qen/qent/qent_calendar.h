// Day numbers, counted from 1 = 0001-01-01, for two calendars of the years 1 to 9999:
//
//     SerialDateUtil      that of Date and Datetime: Julian up to 1752-09-02, then Gregorian from 1752-09-14 on; the
//                         eleven days between don't exist
//     GregorianDateUtil   Gregorian for every year, as some wire formats count
//
// Conversions trust their arguments: ask isValidYearMonthDay first.
#pragma once

#include <algorithm>
#include <chrono>

namespace Tarnwell::qent {

// Leaves the arithmetic to std::chrono, whose days count from 1970-01-01, and shifts by EPOCH on
// the way in and out.
struct GregorianCalendar {
    static constexpr int EPOCH = 719163;  // 1970-01-01

    static constexpr bool isLeapYear(int year) { return std::chrono::year(year).is_leap(); }
    // Counts from year 1: 2000 gives 500 - 20 + 5 = 485. Year 0 gives 0, which numLeapYears needs
    // when it starts at year 1.
    static constexpr int leapYearsThrough(int year) { return year / 4 - year / 100 + year / 400; }
    static constexpr bool exists(int, int, int) { return true; }

    static constexpr int ymdToSerial(int year, int month, int day) {
        const auto date = std::chrono::year(year) / month / day;
        return EPOCH + int(std::chrono::sys_days(date).time_since_epoch().count());
    }
    static constexpr std::chrono::year_month_day serialToYmd(int serial) {
        return std::chrono::sys_days(std::chrono::days(serial - EPOCH));
    }
};

// Joins two ways of counting at 1752-09-14. Later days are Gregorian ones shifted by a constant.
// Earlier ones are counted by Julian rules, with std::chrono supplying only the months, from a
// year of the same length.
struct SerialCalendar {
    static constexpr int FIRST_GREGORIAN_DAY = 639799;  // 1752-09-14
    // 1752-09-14 is 639799 here and 639797 in GregorianCalendar.
    static constexpr int AHEAD_OF_GREGORIAN = 2;        // from that day on
    static constexpr int DAYS_OF_FOUR_YEARS = 1461;

    static constexpr bool isLeapYear(int year) {
        // 1752 is a leap year by both rules. 1700 is one only here.
        return year <= 1752 ? year % 4 == 0 : GregorianCalendar::isLeapYear(year);
    }
    static constexpr int leapYearsThrough(int year) {
        constexpr int julianCenturies = 13;  // 100 to 1700, but for the four that are leap years in both calendars
        // The two branches meet at 1752: 1752 / 4 is 438, and the Gregorian count of 425 plus 13
        // is the same.
        return year <= 1752 ? year / 4 : GregorianCalendar::leapYearsThrough(year) + julianCenturies;
    }
    // Rules out 3 to 13 September 1752 and nothing else. Month and day ranges are for the caller
    // to check.
    static constexpr bool exists(int year, int month, int day) {
        return year != 1752 || month != 9 || day <= 2 || day >= 14;
    }

    static constexpr int ymdToSerial(int year, int month, int day) {
        if (year > 1752 || (year == 1752 && (month > 9 || (month == 9 && day > 2)))) {
            return GregorianCalendar::ymdToSerial(year, month, day) + AHEAD_OF_GREGORIAN;
        }
        // Whole years before this one, then the days since its 1 January. For 1700-02-29: 365 *
        // 1699 + 424 + 59 + 1 = 620619. The 59 is taken from 2000, because std::chrono has no 29
        // February in 1700.
        return 365 * (year - 1) + (year - 1) / 4 + GregorianCalendar::ymdToSerial(alike(year), month, day) -
               GregorianCalendar::ymdToSerial(alike(year), 1, 1) + 1;
    }
    static constexpr std::chrono::year_month_day serialToYmd(int serial) {
        if (serial >= FIRST_GREGORIAN_DAY) return GregorianCalendar::serialToYmd(serial - AHEAD_OF_GREGORIAN);
        // From 0 to 1460, as each group of four Julian years ends with its leap year.
        const int dayOfFourYears = (serial - 1) % DAYS_OF_FOUR_YEARS;
        // The last day of a leap year would otherwise open a fifth year: serial 1461 gives 1460 /
        // 365 = 4, is held at 3, and becomes 0004-12-31.
        const int yearOfFour = std::min(dayOfFourYears / 365, 3);
        const int year = (serial - 1) / DAYS_OF_FOUR_YEARS * 4 + yearOfFour + 1;
        const auto date = GregorianCalendar::serialToYmd(GregorianCalendar::ymdToSerial(alike(year), 1, 1) +
                                                         dayOfFourYears - 365 * yearOfFour);
        return {std::chrono::year(year), date.month(), date.day()};
    }

private:
    // A Gregorian year with the same months as this Julian one.
    static constexpr int alike(int year) { return year % 4 == 0 ? 2000 : 2001; }
};

// Builds the conversions on whatever Calendar supplies: the two serial functions, the leap year
// rules and exists. Days of the year are differences of serials, so they pass over missing days
// without a special case.
template <class Calendar>
struct DateUtil {
    static constexpr int MAX_YEAR = 9999;
    static constexpr int MAX_SERIAL = Calendar::ymdToSerial(MAX_YEAR, 12, 31);

    static constexpr bool isValidYearMonthDay(int year, int month, int day) {
        // The order matters: month must be known to lie in 1 to 12 before daysInMonth uses it as
        // an index.
        return year >= 1 && year <= MAX_YEAR && month >= 1 && month <= 12 && day >= 1 &&
               day <= daysInMonth(year, month) && Calendar::exists(year, month, day);
    }
    static constexpr bool isValidYearDay(int year, int dayOfYear) {
        // The day number of 31 December is the length of the year: 355 for 1752 in SerialCalendar,
        // 366 in GregorianCalendar.
        return year >= 1 && year <= MAX_YEAR && dayOfYear >= 1 && dayOfYear <= ymdToDayOfYear(year, 12, 31);
    }
    // September 1752 has 30, the missing ones included.
    static constexpr int daysInMonth(int year, int month) {
        // The first entry is a filler, so that months index from 1.
        constexpr signed char days[] = {0, 31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
        return days[month] + (month == 2 && Calendar::isLeapYear(year) ? 1 : 0);
    }
    static constexpr int numLeapYears(int firstYear, int lastYear) {
        // Both years are included: 1697 to 1704 gives 426 - 424 = 2 in SerialCalendar, for 1700
        // and 1704.
        return Calendar::leapYearsThrough(lastYear) - Calendar::leapYearsThrough(firstYear - 1);
    }

    static constexpr int ymdToSerial(int year, int month, int day) { return Calendar::ymdToSerial(year, month, day); }
    static constexpr int ydToSerial(int year, int dayOfYear) { return ymdToSerial(year, 1, 1) + dayOfYear - 1; }
    static constexpr int ymdToDayOfYear(int year, int month, int day) {
        return ymdToSerial(year, month, day) - ymdToSerial(year, 1, 1) + 1;
    }

    static constexpr void serialToYmd(int serial, int* year, int* month, int* day) {
        const auto date = Calendar::serialToYmd(serial);
        *year = int(date.year());
        *month = int(unsigned(date.month()));
        *day = int(unsigned(date.day()));
    }
    // These three each convert the whole serial. Whoever needs more than one part gets them from
    // serialToYmd at once.
    static constexpr int serialToYear(int serial) { return int(Calendar::serialToYmd(serial).year()); }
    static constexpr int serialToMonth(int serial) { return int(unsigned(Calendar::serialToYmd(serial).month())); }
    static constexpr int serialToDay(int serial) { return int(unsigned(Calendar::serialToYmd(serial).day())); }
    static constexpr void serialToYd(int serial, int* year, int* dayOfYear) {
        *year = serialToYear(serial);
        *dayOfYear = serial - ymdToSerial(*year, 1, 1) + 1;
    }
    static constexpr void ydToMd(int year, int dayOfYear, int* month, int* day) {
        // The year parameter is a copy, and serves here as the place for a result that nobody
        // needs.
        serialToYmd(ydToSerial(year, dayOfYear), &year, month, day);
    }
};

using GregorianDateUtil = DateUtil<GregorianCalendar>;

// The weekday exists for this numbering only. A Gregorian serial is 2 less for the same day from
// 1752-09-14 on, and would give a weekday two days too early.
struct SerialDateUtil : DateUtil<SerialCalendar> {
    // 1 = Sunday to 7 = Saturday. The week runs on unbroken over the missing days.
    static constexpr int serialToDayOfWeek(int serial) { return (serial + 5) % 7 + 1; }
};

}  // namespace Tarnwell::qent
