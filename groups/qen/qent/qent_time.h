// A time of day in microseconds. The default, 24:00:00.000000, stands for no time; it counts as 00:00:00 in arithmetic.
#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>

#include "qent_datetimeinterval.h"

namespace Tarnwell::qent {

// Holds one word in either of two formats. Accessors and comparisons decode it through
// microsecondsSinceMidnight, and changes store it in the current format. The constructor and
// setters check no ranges, so doubtful values belong in isValid first.
class Time {
public:
    constexpr Time() = default;
    constexpr explicit Time(int hour, int minute = 0, int second = 0, int millisecond = 0, int microsecond = 0) {
        setTime(hour, minute, second, millisecond, microsecond);
    }
    // The argument must lie between 0 and a full day; a negative or much larger number would
    // disturb the flag bit.
    static constexpr Time fromMicroseconds(int64_t sinceMidnight) {
        Time time;
        time.store(sinceMidnight);
        return time;
    }
    // A stored word: microseconds since midnight with the format flag, or milliseconds without it.
    static constexpr Time fromRepresentation(uint64_t word) {
        // Keeps the word as it is; an old one is converted at each read, not here.
        Time time;
        time.d_value = word;
        return time;
    }

    // 24:00:00 passes only alone.
    static constexpr bool isValid(int hour, int minute, int second, int millisecond = 0, int microsecond = 0) {
        if (hour == 24) return minute == 0 && second == 0 && millisecond == 0 && microsecond == 0;
        return hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60 && millisecond >= 0 &&
               millisecond < 1000 && microsecond >= 0 && microsecond < 1000;
    }

    constexpr int64_t microsecondsSinceMidnight() const {
        // microsecondsFromLegacy isn't constexpr, so only a flagged word can be read in a constant
        // expression.
        return int64_t(d_value & FORMAT_FLAG ? d_value ^ FORMAT_FLAG : microsecondsFromLegacy(d_value));
    }
    constexpr bool isUnset() const { return microsecondsSinceMidnight() == MICROSECONDS_PER_DAY; }
    // Gives 24 for the unset value, since nothing reduces it by a day.
    constexpr int hour() const { return int(microsecondsSinceMidnight() / MICROSECONDS_PER_HOUR); }
    constexpr int minute() const { return int(microsecondsSinceMidnight() / MICROSECONDS_PER_MINUTE % 60); }
    constexpr int second() const { return int(microsecondsSinceMidnight() / MICROSECONDS_PER_SECOND % 60); }
    constexpr int millisecond() const { return int(microsecondsSinceMidnight() / 1000 % 1000); }
    constexpr int microsecond() const { return int(microsecondsSinceMidnight() % 1000); }  // of the millisecond
    // Any place may be null.
    void getTime(int* hour, int* minute = nullptr, int* second = nullptr, int* millisecond = nullptr,
                 int* microsecond = nullptr) const;

    // Trusts its arguments.
    constexpr void setTime(int hour, int minute = 0, int second = 0, int millisecond = 0, int microsecond = 0) {
        // Hour 24 alone adds up to a full day, which is the same word as the default.
        store(hour * MICROSECONDS_PER_HOUR + minute * MICROSECONDS_PER_MINUTE + second * MICROSECONDS_PER_SECOND +
              millisecond * 1000 + microsecond);
    }
    void setHour(int hour);  // more than 23: unset
    // On an unset time these setters start from midnight: setMinute(30) gives 00:30:00.
    void setMinute(int minute) { setField(minute, MICROSECONDS_PER_MINUTE, 60); }
    void setSecond(int second) { setField(second, MICROSECONDS_PER_SECOND, 60); }
    void setMillisecond(int millisecond) { setField(millisecond, 1000, 1000); }
    void setMicrosecond(int microsecond) { setField(microsecond, 1, 1000); }

    // These wrap around at midnight and return the whole days carried.
    int addMicroseconds(int64_t microseconds);
    // Widened first, because an int of milliseconds times 1000 can pass the range of int.
    int addMilliseconds(int milliseconds) { return addMicroseconds(milliseconds * int64_t{1000}); }
    int addSeconds(int seconds) { return addMicroseconds(seconds * MICROSECONDS_PER_SECOND); }
    int addMinutes(int minutes) { return addMicroseconds(minutes * MICROSECONDS_PER_MINUTE); }
    int addHours(int hours) { return addMicroseconds(hours * MICROSECONDS_PER_HOUR); }
    int addInterval(const DatetimeInterval& interval) {
        // The interval's days leave the time of day alone and only join the returned carry.
        return interval.days() + addMicroseconds(interval.microseconds());
    }
    int addTime(int hours, int minutes = 0, int seconds = 0, int milliseconds = 0, int64_t microseconds = 0) {
        // Each part wraps by itself and the carries add up, so the order in which the calls run
        // doesn't matter. From 23:00, 2 hours and -90 minutes carry +1 and -1, which ends at 23:30
        // on the same day.
        return addHours(hours) + addMinutes(minutes) + addSeconds(seconds) + addMilliseconds(milliseconds) +
               addMicroseconds(microseconds);
    }

    // 13:04:05.123456; at most length - 1 characters and a NUL. Returns the length of the whole text.
    int printToBuffer(char* buffer, int length, int precision = 6) const;
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    // Compares decoded values, so an old word equals a current one for the same time. Unset isn't
    // equal to 00:00:00.
    friend constexpr bool operator==(const Time& a, const Time& b) {
        return a.microsecondsSinceMidnight() == b.microsecondsSinceMidnight();
    }
    // Unset sorts after every valid time of day.
    friend constexpr auto operator<=>(const Time& a, const Time& b) {
        return a.microsecondsSinceMidnight() <=> b.microsecondsSinceMidnight();
    }

private:
    // A day is 86'400'000'000 microseconds, below 2^38 = 274'877'906'944, so the flag doesn't
    // overlap a value in range.
    static constexpr uint64_t FORMAT_FLAG = uint64_t{1} << 38;

    // Reports the old word.
    static uint64_t microsecondsFromLegacy(uint64_t milliseconds);

    constexpr void store(int64_t microseconds) { d_value = uint64_t(microseconds) | FORMAT_FLAG; }
    void setField(int value, int64_t unit, int range);

    uint64_t d_value = uint64_t(MICROSECONDS_PER_DAY) | FORMAT_FLAG;
};

std::ostream& operator<<(std::ostream& stream, const Time& time);

}  // namespace Tarnwell::qent
