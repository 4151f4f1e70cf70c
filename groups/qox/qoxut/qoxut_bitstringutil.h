// Strings of bits in words of 32, which belong to the caller.
#pragma once

#include "qenb_bitrangeutil.h"

namespace Tarnwell::qoxut {

struct BitstringUtil : qenb::BasicBitRangeUtil<uint32_t> {
    static bool bit(const uint32_t* words, int index) { return words[index / 32] >> index % 32 & 1; }

    // Between brackets, bit 0 first, in units with a blank between them.
    static std::ostream& print(std::ostream& stream, const uint32_t* words, int numBits, int level = 0,
                               int spacesPerLevel = 4, int unitsPerLine = 8, int bitsPerUnit = 8);
};

}  // namespace Tarnwell::qoxut
