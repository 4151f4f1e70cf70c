// The one place where decimal results are rounded: operations compute an exact integer and an exponent, pack() makes
// the encoded word of them and reports what was lost.
#pragma once

#include "qendfp_encoding.h"

namespace Tarnwell::qendfp {

struct RoundingDirection {
    enum Enum {
        e_TIES_TO_EVEN = 0,
        e_TOWARD_NEGATIVE = 1,
        e_TOWARD_POSITIVE = 2,
        e_TOWARD_ZERO = 3,
        e_TIES_TO_AWAY = 4,
    };
};

// How operations of this thread round.
inline constinit thread_local int32_t decimalRoundingDirection = RoundingDirection::e_TIES_TO_EVEN;

// Operations set these bits in the caller's word and never clear one.
struct StatusFlags {
    enum Enum : uint32_t {
        e_INVALID = 0x01,
        e_DIVISION_BY_ZERO = 0x04,  // never set: there is no division
        e_OVERFLOW = 0x08,
        e_UNDERFLOW = 0x10,
        e_INEXACT = 0x20,
    };
};

// What was cut off a coefficient, measured by the unit of its last digit.
enum class Rest : uint8_t { e_NONE, e_BELOW_HALF, e_HALF, e_ABOVE_HALF };

// Removes the last digits. With isLonger, a fraction of a unit stood behind them.
template <class Integer>
Rest removeDigits(Integer& coefficient, int64_t count, bool isLonger = false) {
    constexpr auto& powers = powersOfTen<Integer>;
    if (count > digitCount(coefficient) || count >= static_cast<int64_t>(powers.size())) {
        const bool isNothing = coefficient == Integer{0} && !isLonger;
        coefficient = 0;
        return isNothing ? Rest::e_NONE : Rest::e_BELOW_HALF;
    }
    const Integer rest = cutDigits(coefficient, static_cast<int>(count));
    const Integer toNextUnit = powers[count] - rest;
    if (rest == toNextUnit) return isLonger ? Rest::e_ABOVE_HALF : Rest::e_HALF;
    if (rest > toNextUnit) return Rest::e_ABOVE_HALF;
    return rest == Integer{0} && !isLonger ? Rest::e_NONE : Rest::e_BELOW_HALF;
}

inline bool roundsAwayFromZero(Rest rest, bool isOdd, bool negative, int direction) {
    if (rest == Rest::e_NONE) return false;
    switch (direction) {
        case RoundingDirection::e_TIES_TO_EVEN:
            return rest == Rest::e_ABOVE_HALF || (rest == Rest::e_HALF && isOdd);
        case RoundingDirection::e_TIES_TO_AWAY:
            return rest >= Rest::e_HALF;
        case RoundingDirection::e_TOWARD_NEGATIVE:
            return negative;
        case RoundingDirection::e_TOWARD_POSITIVE:
            return !negative;
        default:
            return false;
    }
}

// How a result that was rounded to nearest, ties to even, differs from the exact one: at most one is 1.
struct RoundingIndicators {
    int midpointBelowEven = 0;     // a tie, rounded up
    int midpointAboveEven = 0;     // a tie, rounded down
    int inexactBelowMidpoint = 0;  // rounded down
    int inexactAboveMidpoint = 0;  // rounded up
};

// coefficient x 10^exponent in the format, rounded once by the thread's direction. With isLonger, a fraction of a unit
// follows the coefficient, which then has more digits than the format.
template <int WIDTH, class Integer>
typename Format<WIDTH>::Word pack(bool negative, Integer coefficient, int64_t exponent, uint32_t* flags,
                                  bool isLonger = false, RoundingIndicators* indicators = nullptr) {
    using F = Format<WIDTH>;
    using Coefficient = typename F::Coefficient;
    constexpr int64_t lowest = F::LOWEST_EXPONENT, highest = F::HIGHEST_EXPONENT;

    if (coefficient == Integer{0}) {
        return F::encode({Coefficient{0}, static_cast<int>(std::clamp(exponent, lowest, highest)), negative});
    }

    const int digits = digitCount(coefficient);
    const int64_t excess = std::max({int64_t{digits - F::PRECISION}, lowest - exponent, int64_t{0}});
    if (excess > 0) {
        const bool isTiny = digits + exponent < lowest + F::PRECISION;
        const Rest rest = removeDigits(coefficient, excess, isLonger);
        exponent += excess;
        if (rest != Rest::e_NONE) {
            *flags |= isTiny ? StatusFlags::e_INEXACT | StatusFlags::e_UNDERFLOW : StatusFlags::e_INEXACT;
            const bool wasOdd = isOdd(coefficient);
            if (indicators) {
                *indicators = {rest == Rest::e_HALF && wasOdd, rest == Rest::e_HALF && !wasOdd,
                               rest == Rest::e_BELOW_HALF, rest == Rest::e_ABOVE_HALF};
            }
            if (roundsAwayFromZero(rest, wasOdd, negative, decimalRoundingDirection)) {
                coefficient += 1;
                if (coefficient == powersOfTen<Integer>[F::PRECISION]) {
                    coefficient = powersOfTen<Integer>[F::PRECISION - 1];
                    ++exponent;
                }
            }
        }
    }

    auto result = static_cast<Coefficient>(coefficient);
    if (exponent > highest) {
        const int64_t zeros = exponent - highest;
        if (zeros > F::PRECISION - digitCount(result)) {
            *flags |= StatusFlags::e_OVERFLOW | StatusFlags::e_INEXACT;
            if (roundsAwayFromZero(Rest::e_ABOVE_HALF, false, negative, decimalRoundingDirection)) {
                return F::encode({Coefficient{0}, 0, negative, Kind::e_INFINITY});
            }
            return F::encode({powersOfTen<Coefficient>[F::PRECISION] - Coefficient{1}, highest, negative});
        }
        result *= powersOfTen<Coefficient>[zeros];
        exponent = highest;
    }
    return F::encode({result, static_cast<int>(exponent), negative});
}

}  // namespace Tarnwell::qendfp
