// What the standard asks of encoded words without computing: their class, sign and total order. Nothing here rounds or
// reports anything, and the sign operations pass all other bits through.
#pragma once

#include "qendfp_comparison.h"

namespace Tarnwell::qendfp {

struct DecimalClass {
    enum Enum {
        e_SIGNALING_NAN,
        e_QUIET_NAN,
        e_NEGATIVE_INFINITY,
        e_NEGATIVE_NORMAL,
        e_NEGATIVE_SUBNORMAL,
        e_NEGATIVE_ZERO,
        e_POSITIVE_ZERO,
        e_POSITIVE_SUBNORMAL,
        e_POSITIVE_NORMAL,
        e_POSITIVE_INFINITY,
    };
};

template <int WIDTH>
int classOf(typename Format<WIDTH>::Word x) {
    const auto value = Format<WIDTH>::decode(x);
    if (value.isNan())
        return value.kind == Kind::e_QUIET_NAN ? DecimalClass::e_QUIET_NAN : DecimalClass::e_SIGNALING_NAN;
    const int positive = value.kind == Kind::e_INFINITY ? DecimalClass::e_POSITIVE_INFINITY
                         : value.isZero()               ? DecimalClass::e_POSITIVE_ZERO
                         : value.isNormal()             ? DecimalClass::e_POSITIVE_NORMAL
                                                        : DecimalClass::e_POSITIVE_SUBNORMAL;
    // The negative classes stand in reverse order before the positive ones.
    return value.negative ? DecimalClass::e_NEGATIVE_INFINITY + DecimalClass::e_POSITIVE_INFINITY - positive : positive;
}

// Whether the word is of one of the classes.
template <int WIDTH, int... CLASSES>
int isOfClass(typename Format<WIDTH>::Word x) {
    const int found = classOf<WIDTH>(x);
    return ((found == CLASSES) || ...);
}

template <int WIDTH>
int isFinite(typename Format<WIDTH>::Word x) {
    return Format<WIDTH>::decode(x).kind == Kind::e_FINITE;
}

inline int radix() { return 10; }

template <int WIDTH>
typename Format<WIDTH>::Word positiveInfinity() {
    return Format<WIDTH>::encode({{}, 0, false, Kind::e_INFINITY});
}

template <int WIDTH>
int isSignMinus(typename Format<WIDTH>::Word x) {
    return static_cast<int>(Format<WIDTH>::leadingBits(x) >> 63);
}

template <int WIDTH>
int isCanonical(typename Format<WIDTH>::Word x) {
    return Format<WIDTH>::encode(Format<WIDTH>::decode(x)) == x;
}

template <int WIDTH>
typename Format<WIDTH>::Word copy(typename Format<WIDTH>::Word x) {
    return x;
}

template <int WIDTH>
typename Format<WIDTH>::Word negate(typename Format<WIDTH>::Word x) {
    if constexpr (WIDTH == 128) {
        return {x.low, x.high ^ uint64_t{1} << 63};
    } else {
        return x ^ typename Format<WIDTH>::Word{1} << (WIDTH - 1);
    }
}

template <int WIDTH>
typename Format<WIDTH>::Word copySign(typename Format<WIDTH>::Word x, typename Format<WIDTH>::Word y) {
    return isSignMinus<WIDTH>(x) == isSignMinus<WIDTH>(y) ? x : negate<WIDTH>(x);
}

template <int WIDTH>
typename Format<WIDTH>::Word abs(typename Format<WIDTH>::Word x) {
    return isSignMinus<WIDTH>(x) ? negate<WIDTH>(x) : x;
}

// Whether two numbers have the same exponent.
template <int WIDTH>
int sameQuantum(typename Format<WIDTH>::Word x, typename Format<WIDTH>::Word y) {
    const auto left = Format<WIDTH>::decode(x), right = Format<WIDTH>::decode(y);
    if (left.isNan() || right.isNan()) return left.isNan() && right.isNan();
    return left.kind == right.kind && left.exponent == right.exponent;
}

// Whether x stands at or before y when all words are put in one order: by value, then by exponent; beyond the
// infinities signaling and then quiet NaNs, by payload.
template <int WIDTH>
int totalOrder(typename Format<WIDTH>::Word x, typename Format<WIDTH>::Word y) {
    if (isSignMinus<WIDTH>(x) != isSignMinus<WIDTH>(y)) return isSignMinus<WIDTH>(x);
    const auto order = [](const auto& left, const auto& right) -> std::partial_ordering {
        if (!left.isNan() && !right.isNan()) {
            const auto byValue = compare<WIDTH>(left, right);
            return byValue == 0 ? left.exponent <=> right.exponent : byValue;
        }
        if (left.isNan() != right.isNan()) return left.isNan() <=> right.isNan();
        if (left.kind != right.kind) return right.kind <=> left.kind;
        return left.coefficient <=> right.coefficient;
    };
    const auto left = Format<WIDTH>::decode(abs<WIDTH>(x)), right = Format<WIDTH>::decode(abs<WIDTH>(y));
    return isSignMinus<WIDTH>(x) ? order(right, left) <= 0 : order(left, right) <= 0;
}

template <int WIDTH>
int totalOrderMag(typename Format<WIDTH>::Word x, typename Format<WIDTH>::Word y) {
    return totalOrder<WIDTH>(abs<WIDTH>(x), abs<WIDTH>(y));
}

}  // namespace Tarnwell::qendfp
