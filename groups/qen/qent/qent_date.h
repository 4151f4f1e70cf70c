// A day on the calendar of SerialDateUtil.
#pragma once

#include <compare>
#include <iosfwd>

#include "qent_calendar.h"

namespace Tarnwell::qent {

// Holds nothing but the serial and works out year, month and day on each call. The constructors
// don't check what they are given: a day of unknown origin needs
// SerialDateUtil::isValidYearMonthDay before, a serial isValid after.
class Date {
public:
    constexpr Date() = default;  // 0001-01-01
    constexpr explicit Date(int serialDate) : d_serialDate(serialDate) {}
    constexpr Date(int year, int month, int day) : d_serialDate(SerialDateUtil::ymdToSerial(year, month, day)) {}

    constexpr int serialDate() const { return d_serialDate; }
    constexpr bool isValid() const { return d_serialDate >= 1 && d_serialDate <= SerialDateUtil::MAX_SERIAL; }

    constexpr int year() const { return SerialDateUtil::serialToYear(d_serialDate); }
    constexpr int month() const { return SerialDateUtil::serialToMonth(d_serialDate); }
    constexpr int day() const { return SerialDateUtil::serialToDay(d_serialDate); }
    // One conversion for all three parts, where year(), month() and day() would take one each.
    constexpr void getYearMonthDay(int* year, int* month, int* day) const {
        SerialDateUtil::serialToYmd(d_serialDate, year, month, day);
    }

    // -1, and no change, if there is no such day.
    [[nodiscard]] int addDaysIfValid(int days);

    // 05MAR2021
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    // Serials rise with the days, so comparing them orders dates by time.
    friend constexpr auto operator<=>(const Date&, const Date&) = default;

private:
    // Starts at 1, not 0, which would be no valid day.
    int d_serialDate = 1;
};

std::ostream& operator<<(std::ostream& stream, const Date& date);

}  // namespace Tarnwell::qent
