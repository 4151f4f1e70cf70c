/*
 * Tells whether two 64-bit decimals have the same value, scaling a coefficient only when signs and
 * exponents leave no quicker answer.
 */
#include "qendfp_decimal.h"

#include <cerrno>
#include <cstdlib>

namespace Tarnwell::qendfp {

// Equality is asked for far more often than order, and is quicker to tell.
bool operator==(Decimal_Type64 x, Decimal_Type64 y) {
    auto left = Format<64>::decode(x.d_word), right = Format<64>::decode(y.d_word);
    if (left.kind != Kind::e_FINITE || right.kind != Kind::e_FINITE) {
        if (left.kind == Kind::e_SIGNALING_NAN || right.kind == Kind::e_SIGNALING_NAN) errno = EDOM;
        return left.kind == Kind::e_INFINITY && right.kind == Kind::e_INFINITY && left.negative == right.negative;
    }
    // Must come before the sign test, since -0 equals 0.
    if (left.coefficient == 0 || right.coefficient == 0) return left.coefficient == right.coefficient;
    if (left.negative != right.negative) return false;
    if (left.exponent == right.exponent) return left.coefficient == right.coefficient;
    const int difference = left.exponent - right.exponent;
    // The operand with the larger exponent is padded: 15e-1 becomes 150e-2. If the zeros do not
    // fit, the two count as different.
    return appendZeros(difference > 0 ? left.coefficient : right.coefficient, std::abs(difference)) &&
           left.coefficient == right.coefficient;
}

}  // namespace Tarnwell::qendfp
