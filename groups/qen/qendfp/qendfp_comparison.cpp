/*
 * Orders two decimals by numeric value, though one number may have several encodings. Words are
 * decoded and invalid operands flagged first. The pair is then settled by the earliest test that
 * can decide: NaN, sign, infinity, and last the coefficients at a common exponent.
 */
#include "qendfp_comparison.h"

namespace Tarnwell::qendfp {

template <int WIDTH>
std::partial_ordering compare(const typename Format<WIDTH>::Value& x, const typename Format<WIDTH>::Value& y) {
    using Coefficient = typename Format<WIDTH>::Coefficient;
    if (x.isNan() || y.isNan()) return std::partial_ordering::unordered;

    const auto signOf = [](const auto& value) { return value.isZero() ? 0 : value.negative ? -1 : 1; };
    const int sign = signOf(x);
    // Two zeros tie here whatever their signs and exponents, so the coefficients compared below
    // are never zero.
    if (sign != signOf(y) || sign == 0) return sign <=> signOf(y);

    // Both lie on one side of zero: the magnitudes decide.
    const auto& smallerIfLess = sign > 0 ? x : y;
    // For negatives the roles swap: -3 against -2 compares 2 with 3 and gives less.
    const auto& other = sign > 0 ? y : x;
    // Relies on Kind ranking infinity above finite; two infinities of one sign tie.
    if (x.kind == Kind::e_INFINITY || y.kind == Kind::e_INFINITY) return smallerIfLess.kind <=> other.kind;

    Coefficient left = smallerIfLess.coefficient, right = other.coefficient;
    const int difference = smallerIfLess.exponent - other.exponent;
    // 15e-1 against 150e-2 pads the left to 150. A coefficient that cannot take the zeros counts
    // as the larger.
    if (difference > 0 && !appendZeros(left, difference)) return std::partial_ordering::greater;
    if (difference < 0 && !appendZeros(right, -difference)) return std::partial_ordering::less;
    return left <=> right;
}

template <int WIDTH>
std::partial_ordering compareWords(typename Format<WIDTH>::Word x, typename Format<WIDTH>::Word y, Kind leastInvalid,
                                   uint32_t* flags) {
    const auto left = Format<WIDTH>::decode(x), right = Format<WIDTH>::decode(y);
    if (left.kind >= leastInvalid || right.kind >= leastInvalid) *flags |= StatusFlags::e_INVALID;
    return compare<WIDTH>(left, right);
}

// The header only declares the templates, so other sources link against these instantiations.
template std::partial_ordering compare<32>(const Format<32>::Value&, const Format<32>::Value&);
template std::partial_ordering compare<64>(const Format<64>::Value&, const Format<64>::Value&);
template std::partial_ordering compare<128>(const Format<128>::Value&, const Format<128>::Value&);
template std::partial_ordering compareWords<32>(uint32_t, uint32_t, Kind, uint32_t*);
template std::partial_ordering compareWords<64>(uint64_t, uint64_t, Kind, uint32_t*);
template std::partial_ordering compareWords<128>(Word128, Word128, Kind, uint32_t*);

}  // namespace Tarnwell::qendfp
