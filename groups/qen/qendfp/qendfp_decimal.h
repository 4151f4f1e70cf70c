// Decimal numbers as values. A value is one encoded word; those of equal value may differ in their trailing zeros,
// which printing them in the natural style shows: 1.5 and 1.50 are equal.
#pragma once

#include <limits>

#include "qendfp_encoding.h"

namespace Tarnwell::qendfp {

// An aggregate, so an encoded word becomes a value by {word}. The widths are distinct types, which
// lets overloads and facets tell them apart.
template <int WIDTH>
struct Decimal {
    using Word = typename Format<WIDTH>::Word;

    Word d_word = Format<WIDTH>::encode({});  // 0, with the exponent 0
};

using Decimal_Type32 = Decimal<32>;
using Decimal_Type64 = Decimal<64>;
using Decimal_Type128 = Decimal<128>;

// A NaN equals nothing; a signaling one also sets errno to EDOM.
bool operator==(Decimal_Type64 x, Decimal_Type64 y);

}  // namespace Tarnwell::qendfp

// Derives the limits from Format, so that they follow the width. The functions return encoded
// values, built at compile time from a coefficient, an exponent and a kind.
template <int WIDTH>
class std::numeric_limits<Tarnwell::qendfp::Decimal<WIDTH>> {
    using Format = Tarnwell::qendfp::Format<WIDTH>;
    using Decimal = Tarnwell::qendfp::Decimal<WIDTH>;
    using Coefficient = typename Format::Coefficient;
    using Kind = Tarnwell::qendfp::Kind;

    // Coefficient and exponent are zero, so infinities and NaNs made here carry nothing but their
    // kind.
    static constexpr Decimal special(Kind kind) { return {Format::encode({Coefficient{0}, 0, false, kind})}; }
    static constexpr Decimal powerOfTen(int exponent) { return {Format::encode({Coefficient{1}, exponent})}; }
    static constexpr Decimal greatest(bool negative) {
        // With 7 digits this is 10000000 - 1 = 9999999, the largest coefficient of that precision.
        const Coefficient nines = Tarnwell::qendfp::powersOfTen<Coefficient>[digits] - Coefficient{1};
        return {Format::encode({nines, Format::HIGHEST_EXPONENT, negative})};
    }

public:
    static constexpr bool is_specialized = true;
    static constexpr bool is_signed = true;
    static constexpr bool is_integer = false;
    static constexpr bool is_exact = false;
    static constexpr bool is_iec559 = true;
    static constexpr bool is_bounded = true;
    static constexpr bool is_modulo = false;
    static constexpr bool has_infinity = true;
    static constexpr bool has_quiet_NaN = true;
    static constexpr bool has_signaling_NaN = true;
    static constexpr bool has_denorm_loss = false;
    static constexpr bool traps = false;
    static constexpr bool tinyness_before = true;
    static constexpr float_denorm_style has_denorm = denorm_present;
    static constexpr float_round_style round_style = round_to_nearest;
    static constexpr int radix = 10;
    static constexpr int digits = Format::PRECISION;
    // In radix 10 no digits are lost to a change of base, so the three digit counts agree.
    static constexpr int digits10 = digits;
    static constexpr int max_digits10 = digits;
    // One above the power of ten of the leading digit, as numeric_limits counts. With 16 digits
    // and a lowest exponent of -398 it is -382, so min() is 1e-383, the smallest power of ten that
    // can still be written with all 16 digits.
    static constexpr int min_exponent = Format::LOWEST_EXPONENT + digits;
    static constexpr int min_exponent10 = min_exponent - 1;
    // Likewise, 16 digits and a highest exponent of 369 give 385, and max() starts at 9e384.
    static constexpr int max_exponent = Format::HIGHEST_EXPONENT + digits;
    static constexpr int max_exponent10 = max_exponent - 1;

    static constexpr Decimal min() { return powerOfTen(min_exponent10); }
    static constexpr Decimal max() { return greatest(false); }
    static constexpr Decimal lowest() { return greatest(true); }
    // The step from 1 to the next number: 1e-15 for 16 digits.
    static constexpr Decimal epsilon() { return powerOfTen(1 - digits); }
    static constexpr Decimal round_error() { return powerOfTen(0); }
    // The lowest exponent with the coefficient 1, hence below min() and with a single digit of
    // precision.
    static constexpr Decimal denorm_min() { return powerOfTen(Format::LOWEST_EXPONENT); }
    static constexpr Decimal infinity() { return special(Kind::e_INFINITY); }
    static constexpr Decimal quiet_NaN() { return special(Kind::e_QUIET_NAN); }
    static constexpr Decimal signaling_NaN() { return special(Kind::e_SIGNALING_NAN); }
};
