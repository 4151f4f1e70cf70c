// The comparison predicates of the standard for all three formats: decimal64CompareQuietEqual(x, y, &flags) and its
// sisters. Each answers 0 or 1.
#pragma once

#include "qendfp_rounding.h"

namespace Tarnwell::qendfp {

// By value: 1.0 equals 1.00, and all zeros are equal. NaNs are unordered.
template <int WIDTH>
std::partial_ordering compare(const typename Format<WIDTH>::Value& x, const typename Format<WIDTH>::Value& y);

// The same for encoded words. An operand of the kind given, or a worse one, is an invalid operation.
template <int WIDTH>
std::partial_ordering compareWords(typename Format<WIDTH>::Word x, typename Format<WIDTH>::Word y, Kind leastInvalid,
                                   uint32_t* flags);

// An unordered pair is neither equal, less nor greater.
#define QENDFP_COMPARISON_OF(WIDTH, Word, name, leastInvalid, condition)                          \
    inline int decimal##WIDTH##name(Word x, Word y, uint32_t* flags) {                            \
        const std::partial_ordering order = compareWords<WIDTH>(x, y, Kind::leastInvalid, flags); \
        return condition;                                                                         \
    }
#define QENDFP_COMPARISON(name, leastInvalid, condition)              \
    QENDFP_COMPARISON_OF(32, uint32_t, name, leastInvalid, condition) \
    QENDFP_COMPARISON_OF(64, uint64_t, name, leastInvalid, condition) \
    QENDFP_COMPARISON_OF(128, Word128, name, leastInvalid, condition)

QENDFP_COMPARISON(CompareQuietEqual, e_SIGNALING_NAN, order == 0)
QENDFP_COMPARISON(CompareQuietNotEqual, e_SIGNALING_NAN, order != 0)
QENDFP_COMPARISON(CompareQuietGreater, e_SIGNALING_NAN, order > 0)
QENDFP_COMPARISON(CompareQuietGreaterEqual, e_SIGNALING_NAN, order >= 0)
QENDFP_COMPARISON(CompareQuietGreaterUnordered, e_SIGNALING_NAN, !(order <= 0))
QENDFP_COMPARISON(CompareQuietLess, e_SIGNALING_NAN, order < 0)
QENDFP_COMPARISON(CompareQuietLessEqual, e_SIGNALING_NAN, order <= 0)
QENDFP_COMPARISON(CompareQuietLessUnordered, e_SIGNALING_NAN, !(order >= 0))
QENDFP_COMPARISON(CompareQuietNotGreater, e_SIGNALING_NAN, !(order > 0))
QENDFP_COMPARISON(CompareQuietNotLess, e_SIGNALING_NAN, !(order < 0))
QENDFP_COMPARISON(CompareQuietOrdered, e_SIGNALING_NAN, order <= 0 || order >= 0)
QENDFP_COMPARISON(CompareQuietUnordered, e_SIGNALING_NAN, !(order <= 0 || order >= 0))
QENDFP_COMPARISON(CompareSignalingGreater, e_QUIET_NAN, order > 0)
QENDFP_COMPARISON(CompareSignalingGreaterEqual, e_QUIET_NAN, order >= 0)
QENDFP_COMPARISON(CompareSignalingGreaterUnordered, e_QUIET_NAN, !(order <= 0))
QENDFP_COMPARISON(CompareSignalingLess, e_QUIET_NAN, order < 0)
QENDFP_COMPARISON(CompareSignalingLessEqual, e_QUIET_NAN, order <= 0)
QENDFP_COMPARISON(CompareSignalingLessUnordered, e_QUIET_NAN, !(order >= 0))
QENDFP_COMPARISON(CompareSignalingNotGreater, e_QUIET_NAN, !(order > 0))
QENDFP_COMPARISON(CompareSignalingNotLess, e_QUIET_NAN, !(order < 0))
#undef QENDFP_COMPARISON
#undef QENDFP_COMPARISON_OF

}  // namespace Tarnwell::qendfp
