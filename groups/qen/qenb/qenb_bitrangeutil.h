// Strings of bits in words of 64 or 32: bit i is bit i % 64 of word i / 64. For strings that lie in somebody else's
// memory or whose ranges are moved; std::bitset and std::vector<bool> serve all others.
#pragma once

#include <cstdint>
#include <ostream>

namespace Tarnwell::qenb {

// Where a range of bits starts.
template <class Word>
struct BasicBitRange {
    Word* words;
    uint64_t index = 0;

    operator BasicBitRange<const Word>() const { return {words, index}; }
    BasicBitRange operator+(uint64_t offset) const { return {words, index + offset}; }
};
using BitRange = BasicBitRange<uint64_t>;
using ConstBitRange = BasicBitRange<const uint64_t>;

template <class Word>
struct BasicBitRangeUtil {
    using Range = BasicBitRange<Word>;
    using ConstRange = BasicBitRange<const Word>;

    static constexpr uint64_t NOT_FOUND = ~uint64_t{0};

    // Up to a word of bits as a number.
    static Word bits(ConstRange range, int numBits);
    static void setBits(Range range, Word value, int numBits);

    static void assign(Range range, bool value, uint64_t numBits);
    static void toggle(Range range, uint64_t numBits);

    // Both ranges may overlap.
    static void copy(Range target, ConstRange source, uint64_t numBits);
    static void andEqual(Range target, ConstRange source, uint64_t numBits);
    static void minusEqual(Range target, ConstRange source, uint64_t numBits);  // clears the source's set bits
    static void orEqual(Range target, ConstRange source, uint64_t numBits);
    static void xorEqual(Range target, ConstRange source, uint64_t numBits);

    static void swap(Range a, Range b, uint64_t numBits);  // which must not overlap

    // Open and close a gap in a string of so many bits. The bits of a new gap keep their values.
    static void insert(Word* words, uint64_t length, uint64_t index, uint64_t numBits);
    static void remove(Word* words, uint64_t length, uint64_t index, uint64_t numBits);

    static bool areEqual(ConstRange a, ConstRange b, uint64_t numBits);

    // How far behind the range's start the first or last bit of this value stands.
    static uint64_t findLowest(ConstRange range, bool value, uint64_t numBits);
    static uint64_t findHighest(ConstRange range, bool value, uint64_t numBits);

    static bool isAny(ConstRange range, bool value, uint64_t numBits) {
        return findLowest(range, value, numBits) != NOT_FOUND;
    }
    static uint64_t count(ConstRange range, uint64_t numBits);  // of the set ones
};

extern template struct BasicBitRangeUtil<uint32_t>;
extern template struct BasicBitRangeUtil<uint64_t>;

struct BitRangeUtil : BasicBitRangeUtil<uint64_t> {
    // In hexadecimal between brackets, the highest word first.
    static std::ostream& print(std::ostream& stream, const uint64_t* words, uint64_t numBits, int level = 0,
                               int spacesPerLevel = 4);
};

}  // namespace Tarnwell::qenb
