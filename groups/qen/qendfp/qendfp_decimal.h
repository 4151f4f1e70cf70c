// Decimal numbers as values. A value is one encoded word; those of equal value may differ in their trailing zeros,
// which printing them in the natural style shows: 1.5 and 1.50 are equal.
#pragma once

#include "qendfp_encoding.h"

namespace Tarnwell::qendfp {

template <int WIDTH>
struct Decimal {
    using Word = typename Format<WIDTH>::Word;

    Word d_word{};
};

using Decimal_Type32 = Decimal<32>;
using Decimal_Type64 = Decimal<64>;
using Decimal_Type128 = Decimal<128>;

// A NaN equals nothing; a signaling one also sets errno to EDOM.
bool operator==(Decimal_Type64 x, Decimal_Type64 y);

}  // namespace Tarnwell::qendfp
