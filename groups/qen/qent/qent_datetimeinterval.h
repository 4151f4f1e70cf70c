// A signed span of days and microseconds. Both have the same sign, and the microseconds make less than a day.
#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>

namespace Tarnwell::qent {

// A day has 86'400'000'000 microseconds, more than 32 bits hold, so int64_t must carry through
// each product from here on.
constexpr int64_t MICROSECONDS_PER_SECOND = 1'000'000;
constexpr int64_t MICROSECONDS_PER_MINUTE = 60 * MICROSECONDS_PER_SECOND;
constexpr int64_t MICROSECONDS_PER_HOUR = 60 * MICROSECONDS_PER_MINUTE;
constexpr int64_t MICROSECONDS_PER_DAY = 24 * MICROSECONDS_PER_HOUR;

class DatetimeInterval {
public:
    constexpr DatetimeInterval() = default;
    constexpr explicit DatetimeInterval(int days, int64_t microseconds = 0) { assign(days, microseconds); }

    constexpr int days() const { return d_days; }
    constexpr int64_t microseconds() const { return d_microseconds; }
    // The equal signs of both parts make this cut toward zero: one day and one microsecond back
    // gives -86'400. Days are widened before the product, which could overflow an int.
    constexpr int64_t totalSeconds() const { return d_days * int64_t{86'400} + d_microseconds / 1'000'000; }
    constexpr int64_t totalMilliseconds() const { return d_days * int64_t{86'400'000} + d_microseconds / 1000; }

    constexpr void assign(int days, int64_t microseconds);
    constexpr void setInterval(int days, int64_t hours = 0, int64_t minutes = 0, int64_t seconds = 0,
                               int64_t milliseconds = 0, int64_t microseconds = 0) {
        *this = DatetimeInterval();
        // Starting from zero lets addInterval do the splitting, so setting and adding treat large
        // counts alike.
        addInterval(days, hours, minutes, seconds, milliseconds, microseconds);
    }
    constexpr void addInterval(int days, int64_t hours = 0, int64_t minutes = 0, int64_t seconds = 0,
                               int64_t milliseconds = 0, int64_t microseconds = 0);
    void setTotalSecondsFromDouble(double seconds);

    // +1_02:03:04.000005; at most length - 1 characters and a NUL. Returns the length of the whole text.
    int printToBuffer(char* buffer, int length, int precision = 6) const;
    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    std::ostream& printToStream(std::ostream& stream) const { return print(stream, 0, -1); }

    constexpr DatetimeInterval operator-() const { return DatetimeInterval(-d_days, -d_microseconds); }
    // Compares days, then microseconds. That orders spans by length only because setParts leaves
    // each span a single form.
    friend constexpr auto operator<=>(const DatetimeInterval&, const DatetimeInterval&) = default;

private:
    constexpr void setParts(int64_t days, int64_t microseconds);

    int32_t d_days = 0;
    int64_t d_microseconds = 0;
};

std::ostream& operator<<(std::ostream& stream, const DatetimeInterval& interval);

constexpr void DatetimeInterval::assign(int days, int64_t microseconds) { setParts(days, microseconds); }

// Of 25 hours, one day goes to the first sum and one hour to the second. Each of the six terms in
// the second sum is less than a day, so that sum stays far below the limit of int64_t.
constexpr void DatetimeInterval::addInterval(int days, int64_t hours, int64_t minutes, int64_t seconds,
                                             int64_t milliseconds, int64_t microseconds) {
    // Whole days first, so that no product overflows.
    setParts(int64_t{d_days} + days + hours / 24 + minutes / 1440 + seconds / 86'400 + milliseconds / 86'400'000 +
                 microseconds / MICROSECONDS_PER_DAY,
             d_microseconds + hours % 24 * MICROSECONDS_PER_HOUR + minutes % 1440 * MICROSECONDS_PER_MINUTE +
                 seconds % 86'400 * MICROSECONDS_PER_SECOND + milliseconds % 86'400'000 * 1000 +
                 microseconds % MICROSECONDS_PER_DAY);
}

// The one place that stores normalized parts; the constructor, assign and addInterval all end
// here. Days come in as int64_t, so that only the total after the carry has to fit int32_t.
constexpr void DatetimeInterval::setParts(int64_t days, int64_t microseconds) {
    days += microseconds / MICROSECONDS_PER_DAY;
    microseconds %= MICROSECONDS_PER_DAY;
    // The remainder is under a day, so moving a single day is enough to make the signs agree: 1
    // day and -1 microsecond become 0 days and 86'399'999'999. With zero days either sign is fine
    // already.
    if (days > 0 && microseconds < 0) {
        --days;
        microseconds += MICROSECONDS_PER_DAY;
    } else if (days < 0 && microseconds > 0) {
        ++days;
        microseconds -= MICROSECONDS_PER_DAY;
    }
    d_days = int32_t(days);
    d_microseconds = microseconds;
}

}  // namespace Tarnwell::qent
