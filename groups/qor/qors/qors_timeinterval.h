// A signed span of time, or a time of a clock, in seconds and nanoseconds. Sums that don't fit stay at the limit.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <iosfwd>

namespace Tarnwell::qors {

// Nanoseconds stay between -999'999'999 and 999'999'999 and never have the opposite sign of the
// seconds. So each span has just one representation, on which the comparison by members relies.
// Whatever changes the fields must end in setInterval or saturate.
class TimeInterval {
public:
    static constexpr int32_t NANOSECONDS_PER_SECOND = 1'000'000'000;

    constexpr TimeInterval() = default;
    constexpr TimeInterval(int64_t seconds, int64_t nanoseconds) { setInterval(seconds, nanoseconds); }
    template <class Rep, class Period>
    constexpr TimeInterval(std::chrono::duration<Rep, Period> duration) {
        // Whole seconds are taken off first, so that only the rest has to be counted in
        // nanoseconds. Both casts cut towards zero: -1.5 seconds give -1 and -500'000'000.
        const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(duration);
        const auto rest = std::chrono::duration_cast<std::chrono::nanoseconds>(duration - seconds);
        setInterval(seconds.count(), rest.count());
    }

    constexpr int64_t seconds() const { return d_seconds; }
    constexpr int32_t nanoseconds() const { return d_nanoseconds; }  // of the same sign as the seconds

    constexpr void setInterval(int64_t seconds, int64_t nanoseconds = 0);
    constexpr void addInterval(int64_t seconds, int64_t nanoseconds = 0) {
        *this += TimeInterval(seconds, nanoseconds);
    }
    constexpr void addSeconds(int64_t seconds) { addInterval(seconds); }
    constexpr void addMilliseconds(int64_t milliseconds) {
        // Split before scaling, so the product can't overflow. Quotient and remainder have the
        // same sign: -1500 gives -1 second and -500'000'000 nanoseconds.
        addInterval(milliseconds / 1000, milliseconds % 1000 * 1'000'000);
    }
    void setSecondsFromDouble(double seconds);  // not a number: 0

    constexpr int64_t totalNanoseconds() const;
    constexpr int64_t totalMilliseconds() const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    // Whether the sum fits into 64 bits.
    static constexpr bool canAdd(int64_t a, int64_t b) {
        int64_t sum = 0;
        return !__builtin_add_overflow(a, b, &sum);
    }

    // Not by negating the fields, as INT64_MIN has no positive counterpart; the subtraction stays
    // at the upper limit instead.
    constexpr TimeInterval operator-() const { return TimeInterval() - *this; }
    constexpr TimeInterval& operator+=(const TimeInterval& other) {
        if (__builtin_add_overflow(d_seconds, other.d_seconds, &d_seconds)) {
            // A sum overflows only if both numbers have the same sign, so that of the other tells
            // which limit was passed.
            saturate(other.d_seconds < 0);
        } else {
            // Carries between the fields: 0.6 and 0.6 seconds give 1'200'000'000 nanoseconds,
            // stored as 1 second and 200'000'000.
            setInterval(d_seconds, int64_t{d_nanoseconds} + other.d_nanoseconds);
        }
        return *this;
    }
    constexpr TimeInterval& operator-=(const TimeInterval& other) {
        if (__builtin_sub_overflow(d_seconds, other.d_seconds, &d_seconds)) {
            // Here the sign counts the other way: taking away a positive number can only pass the
            // lower limit.
            saturate(other.d_seconds > 0);
        } else {
            setInterval(d_seconds, int64_t{d_nanoseconds} - other.d_nanoseconds);
        }
        return *this;
    }
    friend constexpr TimeInterval operator+(TimeInterval a, const TimeInterval& b) { return a += b; }
    friend constexpr TimeInterval operator-(TimeInterval a, const TimeInterval& b) { return a -= b; }
    // Compares in the order of declaration, so d_seconds must stay before d_nanoseconds.
    friend constexpr auto operator<=>(const TimeInterval&, const TimeInterval&) = default;

private:
    // The nanoseconds go to their limit too, so that no other interval lies beyond this one.
    constexpr void saturate(bool negative) {
        d_seconds = negative ? INT64_MIN : INT64_MAX;
        d_nanoseconds = (negative ? -1 : 1) * (NANOSECONDS_PER_SECOND - 1);
    }

    int64_t d_seconds = 0;
    int32_t d_nanoseconds = 0;
};

// "(seconds, nanoseconds)"
std::ostream& operator<<(std::ostream& stream, const TimeInterval& interval);

constexpr void TimeInterval::setInterval(int64_t seconds, int64_t nanoseconds) {
    // Moves whole seconds out of the nanoseconds. If that overflows, it went in the direction of
    // the nanoseconds' sign.
    if (__builtin_add_overflow(seconds, nanoseconds / NANOSECONDS_PER_SECOND, &seconds)) {
        return saturate(nanoseconds < 0);
    }
    nanoseconds %= NANOSECONDS_PER_SECOND;
    // Opposite signs: one second moves over, so (1, -1) becomes (0, 999'999'999) and (-1, 1)
    // becomes (0, -999'999'999). The seconds move towards zero and can't overflow. With 0 seconds
    // the nanoseconds keep their sign.
    if (seconds > 0 && nanoseconds < 0) {
        --seconds;
        nanoseconds += NANOSECONDS_PER_SECOND;
    } else if (seconds < 0 && nanoseconds > 0) {
        ++seconds;
        nanoseconds -= NANOSECONDS_PER_SECOND;
    }
    d_seconds = seconds;
    d_nanoseconds = static_cast<int32_t>(nanoseconds);
}

constexpr int64_t TimeInterval::totalNanoseconds() const {
    int64_t total = 0;
    // 64 bits of nanoseconds last for about 292 years; longer spans give the limit on their side.
    if (__builtin_mul_overflow(d_seconds, int64_t{NANOSECONDS_PER_SECOND}, &total) ||
        __builtin_add_overflow(total, int64_t{d_nanoseconds}, &total)) {
        return d_seconds < 0 ? INT64_MIN : INT64_MAX;
    }
    return total;
}

// Parts of a millisecond are cut towards zero, so (0, -1'999'999) gives -1. Like totalNanoseconds,
// it stays at the limit if the result doesn't fit.
constexpr int64_t TimeInterval::totalMilliseconds() const {
    int64_t total = 0;
    if (__builtin_mul_overflow(d_seconds, int64_t{1000}, &total) ||
        __builtin_add_overflow(total, int64_t{d_nanoseconds / 1'000'000}, &total)) {
        return d_seconds < 0 ? INT64_MIN : INT64_MAX;
    }
    return total;
}

}  // namespace Tarnwell::qors
