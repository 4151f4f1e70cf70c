// A day and a time of day in one word, so that later is greater. The default, 0001-01-01 with 24:00:00.000000, stands
// for no time. 24:00:00 may stand on any day; in arithmetic it is 00:00:00 of that day.
#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>

#include "qent_date.h"
#include "qent_datetimeinterval.h"
#include "qent_time.h"

namespace Tarnwell::qent {

class Datetime {
public:
    constexpr Datetime() : Datetime(Date(), Time()) {}
    constexpr explicit Datetime(Date date, Time time = Time(0)) { store(date, time.microsecondsSinceMidnight()); }
    constexpr Datetime(int year, int month, int day, int hour = 0, int minute = 0, int second = 0, int millisecond = 0,
                       int microsecond = 0)
        : Datetime(Date(year, month, day), Time(hour, minute, second, millisecond, microsecond)) {}
    // A stored word: that of normalizedRepresentation, or an old one, without the format flag: milliseconds of the day
    // above 32 bits of day number.
    static constexpr Datetime fromRepresentation(uint64_t word) {
        Datetime datetime;
        datetime.d_value = word;
        return datetime;
    }
    static constexpr Datetime fromTotalMicroseconds(int64_t total) {
        Datetime datetime;
        datetime.store(Date(int(total / MICROSECONDS_PER_DAY) + 1), total % MICROSECONDS_PER_DAY);
        return datetime;
    }

    // The ends of the order.
    static constexpr Datetime firstDay() { return Datetime(Date()); }  // 0001-01-01T00:00:00.000000
    static constexpr Datetime lastDay() { return Datetime(Date(SerialDateUtil::MAX_SERIAL), Time()); }  // with 24:00

    // From the top: the format flag, 26 bits of day number less 1, 37 bits of microseconds.
    constexpr uint64_t normalizedRepresentation() const {
        return d_value & FORMAT_FLAG ? d_value : representationFromLegacy(d_value);
    }

    // For whoever reads several parts: an old word is reported each time that it is read.
    constexpr Datetime normalized() const { return fromRepresentation(normalizedRepresentation()); }

    constexpr Date date() const { return Date(int((normalizedRepresentation() ^ FORMAT_FLAG) >> TIME_BITS) + 1); }
    constexpr Time time() const {
        return Time::fromMicroseconds(int64_t(normalizedRepresentation() & ((uint64_t{1} << TIME_BITS) - 1)));
    }
    // Since the start of 0001-01-01.
    constexpr int64_t totalMicroseconds() const {
        const Datetime value = normalized();
        return (value.date().serialDate() - 1) * MICROSECONDS_PER_DAY +
               value.time().microsecondsSinceMidnight() % MICROSECONDS_PER_DAY;
    }

    // -1, and no change, if the result lies outside the years 1 to 9999.
    [[nodiscard]] int addMicrosecondsIfValid(int64_t microseconds);

    // These trust that the result lies within the years 1 to 9999.
    constexpr Datetime& addMicroseconds(int64_t microseconds) {
        return *this = fromTotalMicroseconds(totalMicroseconds() + microseconds);
    }
    constexpr Datetime& operator+=(const DatetimeInterval& interval) {
        return addMicroseconds(interval.days() * MICROSECONDS_PER_DAY + interval.microseconds());
    }
    constexpr Datetime& operator-=(const DatetimeInterval& interval) { return *this += -interval; }
    friend constexpr Datetime operator+(Datetime a, const DatetimeInterval& b) { return a += b; }
    friend constexpr Datetime operator-(Datetime a, const DatetimeInterval& b) { return a -= b; }
    friend constexpr DatetimeInterval operator-(const Datetime& a, const Datetime& b) {
        return DatetimeInterval(0, a.totalMicroseconds() - b.totalMicroseconds());
    }

    friend constexpr bool operator==(const Datetime& a, const Datetime& b) {
        return a.normalizedRepresentation() == b.normalizedRepresentation();
    }
    friend constexpr auto operator<=>(const Datetime& a, const Datetime& b) {
        return a.normalizedRepresentation() <=> b.normalizedRepresentation();
    }

    // 05MAR2021_13:04:05.123456; at most length - 1 characters and a NUL. Returns the length of the whole text.
    int printToBuffer(char* buffer, int length, int precision = 6) const;
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    std::ostream& printToStream(std::ostream& stream) const { return print(stream, 0, -1); }

private:
    static constexpr int TIME_BITS = 37;
    static constexpr uint64_t FORMAT_FLAG = uint64_t{1} << 63;

    // Reports the old word.
    static uint64_t representationFromLegacy(uint64_t word);

    constexpr void store(Date date, int64_t microseconds) {
        d_value = FORMAT_FLAG | uint64_t(date.serialDate() - 1) << TIME_BITS | uint64_t(microseconds);
    }

    uint64_t d_value;
};

inline std::ostream& operator<<(std::ostream& stream, const Datetime& datetime) {
    return datetime.printToStream(stream);
}

}  // namespace Tarnwell::qent
