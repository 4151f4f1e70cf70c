// Bits looked at from outside: strings of them, the classes of floating-point numbers, and hashes that are the same on
// every machine.
#pragma once

#include <cstdint>
#include <ostream>
#include <string_view>

namespace Tarnwell::qenb {

struct BitRangeUtil {
    // In hexadecimal between brackets, the highest word first. Bit i is bit i % 64 of word i / 64.
    static std::ostream& print(std::ostream& stream, const uint64_t* words, uint64_t numBits, int level = 0,
                               int spacesPerLevel = 4);
};

struct FloatUtil {
    enum Class {
        e_ZERO = 1,
        e_NORMAL = 2,
        e_SUBNORMAL = 4,
        e_INFINITE = 8,
        e_NAN = 16,
        e_SIGNALING = 0x4000,  // added to e_NAN
        e_NEGATIVE = 0x8000    // added to the others
    };
    static int classifyDetailed(float value);
    static int classifyDetailed(double value);
};

struct ByteHashing {
    // Bob Jenkins' lookup2 of 1996.
    static uint32_t lookup2(const void* bytes, int length);

    // Of the integer's bytes in network order.
    static uint32_t lookup2BigEndian(int value);
    static uint32_t lookup2BigEndian(int64_t value);

    static uint32_t lcgStringHash(std::string_view text, int modulus);
};

}  // namespace Tarnwell::qenb
