/*
 * Multiplies and adds decimal128 operands exactly in 384-bit integers and rounds once, in pack().
 * multiplyAdd() settles NaNs and infinities first, then zeros, then a gap too wide to align, and
 * last brings both terms to one exponent and adds or subtracts them. multiply() skips the sum for
 * finite operands and leaves the others to multiplyAdd().
 */
#include "qendfp_arithmetic.h"

#include <utility>

namespace Tarnwell::qendfp {
namespace {

// 115 digits: room for a product of 68 beside an addend of 34.
using Wide = WideInteger<384>;
constexpr int WIDE_DIGITS = 115;

using Value = Format<128>::Value;

struct Term {
    bool negative;
    Wide coefficient;
    int64_t exponent;

    bool isZero() const { return coefficient == Wide{0}; }
    // The number of digits before the decimal point: 250 with exponent -1 gives 2. A zero has no
    // leading digit, so callers rule it out first.
    int64_t leadingExponent() const { return digitCount(coefficient) + exponent; }
    void lowerExponent(int64_t count) {
        coefficient *= powersOfTen<Wide>[count];
        exponent -= count;
    }
};

Term product(const Value& x, const Value& y) {
    return {x.negative != y.negative, Wide(x.coefficient) * Wide(y.coefficient), int64_t{x.exponent} + y.exponent};
}

template <int WIDTH>
Word<WIDTH> infinity(bool negative) {
    return Format<WIDTH>::encode({{}, 0, negative, Kind::e_INFINITY});
}

template <int WIDTH>
Word<WIDTH> invalid(uint32_t* flags) {
    *flags |= StatusFlags::e_INVALID;
    return Format<WIDTH>::encode({{}, 0, false, Kind::e_QUIET_NAN});
}

}  // namespace

template <int RESULT>
Word<RESULT> multiplyAdd(Word128 xWord, Word128 yWord, Word128 zWord, uint32_t* flags, RoundingIndicators* indicators) {
    const Value x = Format<128>::decode(xWord), y = Format<128>::decode(yWord), z = Format<128>::decode(zWord);
    for (const Value* operand : {&x, &y, &z}) reportSignaling<128>(*operand, flags);
    // y and z come before x because sums arrive as 1 * x + y, so the NaN of their first operand
    // wins.
    for (const Value* operand : {&y, &z, &x}) {
        if (operand->isNan()) return convertSpecial<RESULT, 128>(*operand);
    }
    if (x.kind == Kind::e_INFINITY || y.kind == Kind::e_INFINITY) {
        const bool negative = x.negative != y.negative;
        const bool isOpposed = z.kind == Kind::e_INFINITY && z.negative != negative;
        return x.isZero() || y.isZero() || isOpposed ? invalid<RESULT>(flags) : infinity<RESULT>(negative);
    }
    if (z.kind == Kind::e_INFINITY) return infinity<RESULT>(z.negative);

    const auto result = [&](const Term& exact, bool isLonger = false) {
        return pack<RESULT>(exact.negative, exact.coefficient, exact.exponent, flags, isLonger, indicators);
    };
    const bool isZeroNegative = decimalRoundingDirection == RoundingDirection::e_TOWARD_NEGATIVE;

    // The greater operand, by the place of its first digit, and the smaller one.
    Term greater = product(x, y), smaller = {z.negative, Wide(z.coefficient), z.exponent};
    if (greater.isZero()) greater.exponent = std::max<int64_t>(greater.exponent, Format<128>::LOWEST_EXPONENT);
    // After this, greater is zero only if both terms are.
    if (greater.isZero() || (!smaller.isZero() && greater.leadingExponent() < smaller.leadingExponent())) {
        std::swap(greater, smaller);
    }
    const int64_t difference = greater.exponent - smaller.exponent;
    const int digits = digitCount(greater.coefficient);
    if (greater.isZero()) {
        const bool negative = greater.negative == smaller.negative ? greater.negative : isZeroNegative;
        return result({negative, 0, std::min(greater.exponent, smaller.exponent)});
    }
    if (smaller.isZero()) {
        // The result has the lower exponent of both, as far as its digits allow.
        greater.lowerExponent(std::clamp<int64_t>(difference, 0, std::max(Format<RESULT>::PRECISION - digits, 0)));
        return result(greater);
    }
    if (digits + difference >= WIDE_DIGITS) {
        // The smaller one is less than a unit of the greater one, once that has 40 digits. Only its sign counts.
        greater.lowerExponent(std::max(40 - digits, 0));
        // The exact value lies just below the coefficient, so it is the coefficient less 1 with
        // more digits behind it, which the true argument below reports.
        if (greater.negative != smaller.negative) greater.coefficient -= 1;
        return result(greater, true);
    }
    // At most 114 digits after this, so the sum still fits: 12 + 0.5 becomes 120 + 5 with exponent
    // -1.
    if (difference > 0) greater.lowerExponent(difference);
    if (difference < 0) smaller.lowerExponent(-difference);
    if (greater.negative == smaller.negative) {
        greater.coefficient += smaller.coefficient;
        return result(greater);
    }
    // An equal leading place doesn't tell which term is greater: 3 - 5 gets here with 3 in
    // greater, and the swap gives the result the sign of the 5.
    if (greater.coefficient < smaller.coefficient) std::swap(greater, smaller);
    greater.coefficient -= smaller.coefficient;
    if (greater.isZero()) greater.negative = isZeroNegative;
    return result(greater);
}

template <int RESULT>
Word<RESULT> multiply(Word128 xWord, Word128 yWord, uint32_t* flags) {
    const Value x = Format<128>::decode(xWord), y = Format<128>::decode(yWord);
    // The operands are swapped since multiplyAdd() looks for a NaN in its second one first; adding
    // 1 can't alter an infinity.
    if (x.kind != Kind::e_FINITE || y.kind != Kind::e_FINITE) return multiplyAdd<RESULT>(yWord, xWord, ONE, flags);
    const Term exact = product(x, y);
    return pack<RESULT>(exact.negative, exact.coefficient, exact.exponent, flags);
}

// The templates are defined here, so a new result width needs its instantiation here and its
// extern declaration in the header.
template uint64_t multiplyAdd<64>(Word128, Word128, Word128, uint32_t*, RoundingIndicators*);
template Word128 multiplyAdd<128>(Word128, Word128, Word128, uint32_t*, RoundingIndicators*);
template uint64_t multiply<64>(Word128, Word128, uint32_t*);
template Word128 multiply<128>(Word128, Word128, uint32_t*);

}  // namespace Tarnwell::qendfp
