// The operations of the standard by their names, which tell the formats of results and operands. The comparisons stand
// in qendfp_comparison.h.
#pragma once

#include "qendfp_arithmetic.h"
#include "qendfp_classification.h"
#include "qendfp_text.h"

namespace Tarnwell::qendfp {

// Defines the operations of one format as constants bound to the templates of the included
// headers, so their parameters and results are those of the templates. The ## operators paste the
// width into the name: for 64, decimal##WIDTH##Class becomes decimal64Class. A tester such as
// IsZero hands isOfClass the classes it accepts, here the negative and the positive one. The
// directed variants of RoundToIntegral fix their rounding as a template argument, while
// RoundToIntegralExact takes none here. Each line but the last must end in a backslash, or the
// macro would stop there.
#define QENDFP_OPERATIONS(WIDTH)                                                                         \
    inline constexpr auto decimal##WIDTH##FromString = fromText<WIDTH>;                                  \
    inline constexpr auto decimal##WIDTH##ToString = toText<WIDTH>;                                      \
    inline constexpr auto decimal##WIDTH##Nan = nanFromText<WIDTH>;                                      \
    inline constexpr auto decimal##WIDTH##ScaleB = scaleB<WIDTH>;                                        \
    inline constexpr auto decimal##WIDTH##RoundToIntegralExact = roundToIntegralExact<WIDTH>;            \
    inline constexpr auto decimal##WIDTH##RoundToIntegralTiesToEven =                                    \
        roundToIntegral<WIDTH, RoundingDirection::e_TIES_TO_EVEN>;                                       \
    inline constexpr auto decimal##WIDTH##RoundToIntegralTiesToAway =                                    \
        roundToIntegral<WIDTH, RoundingDirection::e_TIES_TO_AWAY>;                                       \
    inline constexpr auto decimal##WIDTH##RoundToIntegralTowardZero =                                    \
        roundToIntegral<WIDTH, RoundingDirection::e_TOWARD_ZERO>;                                        \
    inline constexpr auto decimal##WIDTH##RoundToIntegralTowardPositive =                                \
        roundToIntegral<WIDTH, RoundingDirection::e_TOWARD_POSITIVE>;                                    \
    inline constexpr auto decimal##WIDTH##RoundToIntegralTowardNegative =                                \
        roundToIntegral<WIDTH, RoundingDirection::e_TOWARD_NEGATIVE>;                                    \
    inline constexpr auto decimal##WIDTH##Class = classOf<WIDTH>;                                        \
    inline constexpr auto decimal##WIDTH##IsSignMinus = isSignMinus<WIDTH>;                              \
    inline constexpr auto decimal##WIDTH##IsNormal =                                                     \
        isOfClass<WIDTH, DecimalClass::e_NEGATIVE_NORMAL, DecimalClass::e_POSITIVE_NORMAL>;              \
    inline constexpr auto decimal##WIDTH##IsSubnormal =                                                  \
        isOfClass<WIDTH, DecimalClass::e_NEGATIVE_SUBNORMAL, DecimalClass::e_POSITIVE_SUBNORMAL>;        \
    inline constexpr auto decimal##WIDTH##IsFinite = isFinite<WIDTH>;                                    \
    inline constexpr auto decimal##WIDTH##IsZero =                                                       \
        isOfClass<WIDTH, DecimalClass::e_NEGATIVE_ZERO, DecimalClass::e_POSITIVE_ZERO>;                  \
    inline constexpr auto decimal##WIDTH##IsInfinite =                                                   \
        isOfClass<WIDTH, DecimalClass::e_NEGATIVE_INFINITY, DecimalClass::e_POSITIVE_INFINITY>;          \
    inline constexpr auto decimal##WIDTH##IsNaN =                                                        \
        isOfClass<WIDTH, DecimalClass::e_SIGNALING_NAN, DecimalClass::e_QUIET_NAN>;                      \
    inline constexpr auto decimal##WIDTH##IsSignaling = isOfClass<WIDTH, DecimalClass::e_SIGNALING_NAN>; \
    inline constexpr auto decimal##WIDTH##IsCanonical = isCanonical<WIDTH>;                              \
    inline constexpr auto decimal##WIDTH##Copy = copy<WIDTH>;                                            \
    inline constexpr auto decimal##WIDTH##Negate = negate<WIDTH>;                                        \
    inline constexpr auto decimal##WIDTH##Abs = abs<WIDTH>;                                              \
    inline constexpr auto decimal##WIDTH##CopySign = copySign<WIDTH>;                                    \
    inline constexpr auto decimal##WIDTH##SameQuantum = sameQuantum<WIDTH>;                              \
    inline constexpr auto decimal##WIDTH##TotalOrder = totalOrder<WIDTH>;                                \
    inline constexpr auto decimal##WIDTH##TotalOrderMag = totalOrderMag<WIDTH>;                          \
    inline constexpr auto decimal##WIDTH##Radix = radix;                                                 \
    inline constexpr auto decimal##WIDTH##Infinity = positiveInfinity<WIDTH>;
// An operation added to the macro is defined for 32, 64 and 128 alike, so its template has to work
// for all three. The constants are inline so that several source files can include this header and
// share one definition of each.
QENDFP_OPERATIONS(32)
QENDFP_OPERATIONS(64)
QENDFP_OPERATIONS(128)
#undef QENDFP_OPERATIONS

inline constexpr auto decimal32ToDecimal64 = convert<64, 32>;
// The result's format is the first template argument and the source's the second, the reverse of
// their order in the name. Narrowing can lose digits: 1.234567890123456 has 16 of them and
// decimal32 holds 7, so the nearest value is 1.234568. It can also leave the range, as 1e200 does.
inline constexpr auto decimal64ToDecimal32 = convert<32, 64>;
// Finite numbers widen exactly: 34 digits hold 16, and the exponents from -398 to 369 lie within
// -6176 to 6111.
inline constexpr auto decimal64ToDecimal128 = convert<128, 64>;
// Up to 34 digits have to go into 16, and a number such as 1e6000 is beyond the range of
// decimal64.
inline constexpr auto decimal128ToDecimal64 = convert<64, 128>;

// Without status flags where every integer fits.
inline constexpr auto decimal32FromInt32 = fromInteger<32, int32_t>;
// 4294967295 has ten digits, three more than decimal32 holds, so the nearest value is 4294967 x
// 10^3. The 32-bit integers therefore need the rounding form here too.
inline constexpr auto decimal32FromUint32 = fromInteger<32, uint32_t>;
inline constexpr auto decimal32FromInt64 = fromInteger<32, int64_t>;
inline constexpr auto decimal32FromUint64 = fromInteger<32, uint64_t>;
// A 32-bit integer has at most ten digits and decimal64 holds 16, so no rounding can be needed.
inline constexpr auto decimal64FromInt32 = fromFittingInteger<64, int32_t>;
inline constexpr auto decimal64FromUint32 = fromFittingInteger<64, uint32_t>;
// 64-bit integers reach 19 digits, or 20 without a sign, against 16 in the result.
// 9223372036854775807 lies nearest to 9223372036854776 x 10^3.
inline constexpr auto decimal64FromInt64 = fromInteger<64, int64_t>;
inline constexpr auto decimal64FromUint64 = fromInteger<64, uint64_t>;
inline constexpr auto decimal128FromInt32 = fromFittingInteger<128, int32_t>;
inline constexpr auto decimal128FromUint32 = fromFittingInteger<128, uint32_t>;
// Even 18446744073709551615 has only 20 digits, well within the 34 of decimal128.
inline constexpr auto decimal128FromInt64 = fromFittingInteger<128, int64_t>;
inline constexpr auto decimal128FromUint64 = fromFittingInteger<128, uint64_t>;

// Results of another format than the operands': the operands' formats follow the operation.
inline constexpr auto decimal128AddDecimal64Decimal64 = add<128, 64, 64>;
// The template arguments follow the name: the result first, then the operands from left to right.
// A wrong order here would read an operand's word in the wrong format.
inline constexpr auto decimal128AddDecimal64Decimal128 = add<128, 64, 128>;
inline constexpr auto decimal128AddDecimal128Decimal64 = add<128, 128, 64>;
// Where the operands share the format of the result, the name carries no suffix.
inline constexpr auto decimal128Add = add<128, 128, 128>;
// Not the same as decimal128Add followed by decimal128ToDecimal64, which rounds twice. A sum
// slightly above the middle between two decimal64 numbers may become exactly the middle in 34
// digits, and the second rounding then goes to the even neighbour, which may be the lower one.
inline constexpr auto decimal64AddDecimal64Decimal128 = add<64, 64, 128>;
inline constexpr auto decimal64AddDecimal128Decimal64 = add<64, 128, 64>;
inline constexpr auto decimal64AddDecimal128Decimal128 = add<64, 128, 128>;
inline constexpr auto decimal128SubtractDecimal64Decimal64 = subtract<128, 64, 64>;
// The mixed forms can't stand in for each other by swapping the operands, since that would turn
// the sign of the difference.
inline constexpr auto decimal128SubtractDecimal64Decimal128 = subtract<128, 64, 128>;
inline constexpr auto decimal128SubtractDecimal128Decimal64 = subtract<128, 128, 64>;
inline constexpr auto decimal128Subtract = subtract<128, 128, 128>;
inline constexpr auto decimal64SubtractDecimal64Decimal128 = subtract<64, 64, 128>;
inline constexpr auto decimal64SubtractDecimal128Decimal64 = subtract<64, 128, 64>;
inline constexpr auto decimal64SubtractDecimal128Decimal128 = subtract<64, 128, 128>;
// The product of two 16-digit coefficients has at most 32 digits, so decimal128 holds it exactly.
// Its exponent, between -796 and 738, is in range as well.
inline constexpr auto decimal128MultiplyDecimal64Decimal64 = multiply<128, 64, 64>;
// 16 and 34 digits can make 50, so from here on a product may need rounding.
inline constexpr auto decimal128MultiplyDecimal64Decimal128 = multiply<128, 64, 128>;
inline constexpr auto decimal128MultiplyDecimal128Decimal64 = multiply<128, 128, 64>;
inline constexpr auto decimal128Multiply = multiply<128, 128, 128>;
// As with the sums, going through decimal128Multiply and then converting would round twice and
// could end on another last digit.
inline constexpr auto decimal64MultiplyDecimal64Decimal128 = multiply<64, 64, 128>;
inline constexpr auto decimal64MultiplyDecimal128Decimal64 = multiply<64, 128, 64>;
inline constexpr auto decimal64MultiplyDecimal128Decimal128 = multiply<64, 128, 128>;
// The eight decimal128 forms cover each mix of decimal64 and decimal128 among three operands, with
// the last operand changing fastest. The first two are the factors and the third is the summand,
// so its format stands last in the name.
inline constexpr auto decimal128FusedMultiplyAddDecimal64Decimal64Decimal64 = fusedMultiplyAdd<128, 64, 64, 64>;
inline constexpr auto decimal128FusedMultiplyAddDecimal64Decimal64Decimal128 = fusedMultiplyAdd<128, 64, 64, 128>;
inline constexpr auto decimal128FusedMultiplyAddDecimal64Decimal128Decimal64 = fusedMultiplyAdd<128, 64, 128, 64>;
inline constexpr auto decimal128FusedMultiplyAddDecimal64Decimal128Decimal128 = fusedMultiplyAdd<128, 64, 128, 128>;
inline constexpr auto decimal128FusedMultiplyAddDecimal128Decimal64Decimal64 = fusedMultiplyAdd<128, 128, 64, 64>;
inline constexpr auto decimal128FusedMultiplyAddDecimal128Decimal64Decimal128 = fusedMultiplyAdd<128, 128, 64, 128>;
inline constexpr auto decimal128FusedMultiplyAddDecimal128Decimal128Decimal64 = fusedMultiplyAdd<128, 128, 128, 64>;
inline constexpr auto decimal128FusedMultiplyAdd = fusedMultiplyAdd<128, 128, 128, 128>;
// The decimal64 results cover the seven mixes with at least one decimal128 operand, in the same
// order. A separate multiplication and addition can't replace them, because the product would be
// rounded before the summand is added.
inline constexpr auto decimal64FusedMultiplyAddDecimal64Decimal64Decimal128 = fusedMultiplyAdd<64, 64, 64, 128>;
inline constexpr auto decimal64FusedMultiplyAddDecimal64Decimal128Decimal64 = fusedMultiplyAdd<64, 64, 128, 64>;
inline constexpr auto decimal64FusedMultiplyAddDecimal64Decimal128Decimal128 = fusedMultiplyAdd<64, 64, 128, 128>;
inline constexpr auto decimal64FusedMultiplyAddDecimal128Decimal64Decimal64 = fusedMultiplyAdd<64, 128, 64, 64>;
inline constexpr auto decimal64FusedMultiplyAddDecimal128Decimal64Decimal128 = fusedMultiplyAdd<64, 128, 64, 128>;
inline constexpr auto decimal64FusedMultiplyAddDecimal128Decimal128Decimal64 = fusedMultiplyAdd<64, 128, 128, 64>;
inline constexpr auto decimal64FusedMultiplyAddDecimal128Decimal128Decimal128 = fusedMultiplyAdd<64, 128, 128, 128>;

// Computes x * y + z in decimal128 like decimal128FusedMultiplyAdd, and also tells how the result
// was rounded. It takes and returns encoded words. The four indicator pointers are written on
// every call, so none of them may be null; flags is handed on to multiplyAdd.
inline Word128 decimal128FusedMultiplyAddWithIndicators(int* midpointBelowEven, int* midpointAboveEven,
                                                        int* inexactBelowMidpoint, int* inexactAboveMidpoint, Word128 x,
                                                        Word128 y, Word128 z, uint32_t* flags) {
    RoundingIndicators indicators;
    // This call has to come before the assignments below, since it is given the indicators that
    // they copy out.
    const Word128 result = multiplyAdd<128>(x, y, z, flags, &indicators);
    *midpointBelowEven = indicators.midpointBelowEven;
    *midpointAboveEven = indicators.midpointAboveEven;
    *inexactBelowMidpoint = indicators.inexactBelowMidpoint;
    *inexactAboveMidpoint = indicators.inexactAboveMidpoint;
    return result;
}

}  // namespace Tarnwell::qendfp
