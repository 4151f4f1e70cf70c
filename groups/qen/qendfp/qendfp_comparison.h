// The comparison predicates of the standard for all three formats: decimal64CompareQuietEqual(x, y, &flags) and its
// sisters. Each answers 0 or 1.
#pragma once

#include "qendfp_rounding.h"

namespace Tarnwell::qendfp {

// By value: 1.0 equals 1.00, and all zeros are equal. NaNs are unordered.
template <int WIDTH>
std::partial_ordering compare(const typename Format<WIDTH>::Value& x, const typename Format<WIDTH>::Value& y);

extern template std::partial_ordering compare<32>(const Format<32>::Value&, const Format<32>::Value&);
extern template std::partial_ordering compare<64>(const Format<64>::Value&, const Format<64>::Value&);
extern template std::partial_ordering compare<128>(const Format<128>::Value&, const Format<128>::Value&);

// Name, and when it is true. An unordered pair is neither equal, less nor greater. The quiet ones report an invalid
// operation for a signaling NaN, the signaling ones for any NaN.
#define QENDFP_COMPARISONS(QUIET, SIGNALING)                   \
    QUIET(CompareQuietEqual, order == 0)                       \
    QUIET(CompareQuietNotEqual, order != 0)                    \
    QUIET(CompareQuietGreater, order > 0)                      \
    QUIET(CompareQuietGreaterEqual, order >= 0)                \
    QUIET(CompareQuietGreaterUnordered, !(order <= 0))         \
    QUIET(CompareQuietLess, order < 0)                         \
    QUIET(CompareQuietLessEqual, order <= 0)                   \
    QUIET(CompareQuietLessUnordered, !(order >= 0))            \
    QUIET(CompareQuietNotGreater, !(order > 0))                \
    QUIET(CompareQuietNotLess, !(order < 0))                   \
    QUIET(CompareQuietOrdered, order <= 0 || order >= 0)       \
    QUIET(CompareQuietUnordered, !(order <= 0 || order >= 0))  \
    SIGNALING(CompareSignalingGreater, order > 0)              \
    SIGNALING(CompareSignalingGreaterEqual, order >= 0)        \
    SIGNALING(CompareSignalingGreaterUnordered, !(order <= 0)) \
    SIGNALING(CompareSignalingLess, order < 0)                 \
    SIGNALING(CompareSignalingLessEqual, order <= 0)           \
    SIGNALING(CompareSignalingLessUnordered, !(order >= 0))    \
    SIGNALING(CompareSignalingNotGreater, !(order > 0))        \
    SIGNALING(CompareSignalingNotLess, !(order < 0))

#define QENDFP_DECLARE(name, condition)                           \
    int decimal32##name(uint32_t x, uint32_t y, uint32_t* flags); \
    int decimal64##name(uint64_t x, uint64_t y, uint32_t* flags); \
    int decimal128##name(Word128 x, Word128 y, uint32_t* flags);
QENDFP_COMPARISONS(QENDFP_DECLARE, QENDFP_DECLARE)
#undef QENDFP_DECLARE

}  // namespace Tarnwell::qendfp
