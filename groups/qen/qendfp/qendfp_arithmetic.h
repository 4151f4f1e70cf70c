// The arithmetic of the standard, over encoded words. Every operation rounds once, by the direction of the thread, and
// sets its status flags in the caller's word. A NaN operand is the result, as a quiet NaN.
#pragma once

#include <limits>

#include "qendfp_comparison.h"

namespace Tarnwell::qendfp {

template <int WIDTH>
using Word = typename Format<WIDTH>::Word;

inline constexpr Word128 ONE = Format<128>::encode({1, 0});

template <int WIDTH>
void reportSignaling(const typename Format<WIDTH>::Value& value, uint32_t* flags) {
    if (value.kind == Kind::e_SIGNALING_NAN) *flags |= StatusFlags::e_INVALID;
}

// The value in another format, if it is an infinity or a NaN. Payloads keep their first digits.
template <int TO, int FROM>
Word<TO> convertSpecial(const typename Format<FROM>::Value& value) {
    using Wide = WideInteger<128>;
    constexpr int digitsMore = Format<TO>::PRECISION - Format<FROM>::PRECISION;
    Wide payload(value.coefficient);
    if constexpr (digitsMore >= 0) {
        payload *= powersOfTen<Wide>[digitsMore];
    } else {
        cutDigits(payload, -digitsMore);
    }
    const Kind kind = value.kind == Kind::e_INFINITY ? Kind::e_INFINITY : Kind::e_QUIET_NAN;
    return Format<TO>::encode({static_cast<typename Format<TO>::Coefficient>(payload), 0, value.negative, kind});
}

template <int TO, int FROM>
Word<TO> convert(Word<FROM> word, uint32_t* flags) {
    if constexpr (TO == FROM) {
        return word;
    } else {
        const auto value = Format<FROM>::decode(word);
        reportSignaling<FROM>(value, flags);
        if (value.kind != Kind::e_FINITE) return convertSpecial<TO, FROM>(value);
        return pack<TO>(value.negative, value.coefficient, value.exponent, flags);
    }
}

// The integer in the format, with exponent 0 if it fits.
template <int WIDTH, class Integer>
Word<WIDTH> fromInteger(Integer value, uint32_t* flags) {
    const bool negative = value < 0;
    const uint64_t magnitude = negative ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    return pack<WIDTH>(negative, magnitude, 0, flags);
}
template <int WIDTH, class Integer>
Word<WIDTH> fromFittingInteger(Integer value) {
    static_assert(std::numeric_limits<Integer>::digits10 < Format<WIDTH>::PRECISION);
    uint32_t flags = 0;
    return fromInteger<WIDTH>(value, &flags);
}

// x * 10^n
template <int WIDTH>
Word<WIDTH> scaleB(Word<WIDTH> x, int n, uint32_t* flags) {
    const auto value = Format<WIDTH>::decode(x);
    reportSignaling<WIDTH>(value, flags);
    if (value.kind != Kind::e_FINITE) return convertSpecial<WIDTH, WIDTH>(value);
    return pack<WIDTH>(value.negative, value.coefficient, int64_t{value.exponent} + n, flags);
}

template <int WIDTH>
Word<WIDTH> roundToIntegral(Word<WIDTH> x, int direction, bool reportsInexact, uint32_t* flags) {
    auto value = Format<WIDTH>::decode(x);
    reportSignaling<WIDTH>(value, flags);
    if (value.kind != Kind::e_FINITE) return convertSpecial<WIDTH, WIDTH>(value);
    if (value.exponent < 0) {
        const Rest rest = removeDigits(value.coefficient, -value.exponent);
        if (roundsAwayFromZero(rest, isOdd(value.coefficient), value.negative, direction)) value.coefficient += 1;
        if (rest != Rest::e_NONE && reportsInexact) *flags |= StatusFlags::e_INEXACT;
        value.exponent = 0;
    }
    return Format<WIDTH>::encode(value);
}
template <int WIDTH, int DIRECTION>
Word<WIDTH> roundToIntegral(Word<WIDTH> x, uint32_t* flags) {
    return roundToIntegral<WIDTH>(x, DIRECTION, false, flags);
}
template <int WIDTH>
Word<WIDTH> roundToIntegralExact(Word<WIDTH> x, uint32_t* flags) {
    return roundToIntegral<WIDTH>(x, decimalRoundingDirection, true, flags);
}

// x * y + z for decimal128 operands, rounded once to the format of the result.
template <int RESULT>
Word<RESULT> multiplyAdd(Word128 x, Word128 y, Word128 z, uint32_t* flags, RoundingIndicators* indicators = nullptr);
extern template uint64_t multiplyAdd<64>(Word128, Word128, Word128, uint32_t*, RoundingIndicators*);
extern template Word128 multiplyAdd<128>(Word128, Word128, Word128, uint32_t*, RoundingIndicators*);

// x * y for decimal128 operands: unlike the sum of the product and 0, this keeps the sign of a zero.
template <int RESULT>
Word<RESULT> multiply(Word128 x, Word128 y, uint32_t* flags);
extern template uint64_t multiply<64>(Word128, Word128, uint32_t*);
extern template Word128 multiply<128>(Word128, Word128, uint32_t*);

// The same and sums for operands of any formats.
template <int RESULT, int X, int Y, int Z>
Word<RESULT> fusedMultiplyAdd(Word<X> x, Word<Y> y, Word<Z> z, uint32_t* flags) {
    return multiplyAdd<RESULT>(convert<128, X>(x, flags), convert<128, Y>(y, flags), convert<128, Z>(z, flags), flags);
}
template <int RESULT, int X, int Y>
Word<RESULT> multiply(Word<X> x, Word<Y> y, uint32_t* flags) {
    return multiply<RESULT>(convert<128, X>(x, flags), convert<128, Y>(y, flags), flags);
}
template <int RESULT, int X, int Y>
Word<RESULT> add(Word<X> x, Word<Y> y, uint32_t* flags) {
    return multiplyAdd<RESULT>(ONE, convert<128, X>(x, flags), convert<128, Y>(y, flags), flags);
}
template <int RESULT, int X, int Y>
Word<RESULT> subtract(Word<X> x, Word<Y> y, uint32_t* flags) {
    Word128 subtrahend = convert<128, Y>(y, flags);
    if (!Format<128>::decode(subtrahend).isNan()) subtrahend.high ^= uint64_t{1} << 63;
    return multiplyAdd<RESULT>(ONE, convert<128, X>(x, flags), subtrahend, flags);
}

}  // namespace Tarnwell::qendfp
