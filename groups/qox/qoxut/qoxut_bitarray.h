// A sequence of bits that grows and shrinks. Wherever a function takes another array, that may be this one. Ranges must
// lie within their arrays.
#pragma once

#include <vector>

#include "qoxut_bitstringutil.h"

namespace Tarnwell::qoxut {

// Holds d_length bits in just as many words as they need. What the last word holds behind d_length
// has no meaning, so reading, counting and comparing go through ranges that end at the length.
class BitArray {
public:
    // A type of its own, so that a capacity isn't taken for a length: BitArray(100) has 100 bits
    // of 0, BitArray(InitialCapacity(100)) has none but has room for them.
    enum class InitialCapacity : int {};  // in bits

    BitArray() = default;
    explicit BitArray(int length, bool value = false) { setLength(length, value); }
    explicit BitArray(InitialCapacity capacity, int length = 0, bool value = false);

    int length() const { return d_length; }
    // Reads a range of one bit, so the index must be below the length.
    bool operator[](int index) const { return BitstringUtil::bits(range(index, 1), 1); }

    int num1() const { return int(BitstringUtil::count(range(0, d_length), d_length)); }
    int num0() const { return d_length - num1(); }
    // False for an empty array, as is isAny1, because the search finds nothing.
    bool isAny0() const { return findAtMinIndex(false) != -1; }
    bool isAny1() const { return findAtMinIndex(true) != -1; }

    // The lowest or highest index from begin up to, not including, end whose bit has the value; or -1.
    int findAtMinIndex(bool value, int begin, int end) const;
    int findAtMaxIndex(bool value, int begin, int end) const;
    int findAtMinIndex(bool value) const { return findAtMinIndex(value, 0, d_length); }
    int findAtMaxIndex(bool value) const { return findAtMaxIndex(value, 0, d_length); }

    void assign(int index, bool value, int count = 1) { BitstringUtil::assign(range(index, count), value, count); }
    void assign0(int index, int count = 1) { assign(index, false, count); }
    void assign1(int index, int count = 1) { assign(index, true, count); }
    void assignAll0() { assign0(0, d_length); }
    void assignAll1() { assign1(0, d_length); }
    void toggle(int index, int count = 1) { BitstringUtil::toggle(range(index, count), count); }
    void toggleAll() { toggle(0, d_length); }
    void swapBits(int index1, int index2);

    // Source and target may overlap in the same array: insert and remove move their tails this
    // way, upwards and downwards.
    void assign(int index, const BitArray& source, int sourceIndex, int count) {
        BitstringUtil::copy(range(index, count), source.range(sourceIndex, count), count);
    }
    void andEqual(int index, const BitArray& source, int sourceIndex, int count) {
        BitstringUtil::andEqual(range(index, count), source.range(sourceIndex, count), count);
    }
    void minusEqual(int index, const BitArray& source, int sourceIndex, int count) {
        BitstringUtil::minusEqual(range(index, count), source.range(sourceIndex, count), count);
    }
    void orEqual(int index, const BitArray& source, int sourceIndex, int count) {
        BitstringUtil::orEqual(range(index, count), source.range(sourceIndex, count), count);
    }
    void xorEqual(int index, const BitArray& source, int sourceIndex, int count) {
        BitstringUtil::xorEqual(range(index, count), source.range(sourceIndex, count), count);
    }

    // Bits below both lengths stay, and those added at the end get the value.
    void setLength(int length, bool value = false);
    void insert(int index, bool value, int count = 1);
    // The source is a copy because opening the gap would shift its bits if it were this array.
    void insert(int index, BitArray source, int sourceIndex, int count);
    void insert(int index, const BitArray& source) { insert(index, source, 0, source.d_length); }
    void append(const BitArray& source) { insert(d_length, source); }
    void append(const BitArray& source, int sourceIndex, int count) { insert(d_length, source, sourceIndex, count); }
    void remove(int index, int count = 1);
    void swap(BitArray& other) noexcept { std::swap(*this, other); }

    // Left is towards higher indices.
    void rotateLeft(int distance);
    // Turns right by going the rest of the way left: for length 10 and distance 13 that is 10 - 3
    // = 7. An empty array is left out, as the remainder would divide by 0.
    void rotateRight(int distance) { rotateLeft(d_length == 0 ? 0 : d_length - distance % d_length); }
    BitArray& operator<<=(int distance);
    BitArray& operator>>=(int distance);

    // The length stays. A shorter operand counts as filled up with 0.
    BitArray& operator&=(const BitArray& other);
    BitArray& operator|=(const BitArray& other) { return combine(&BitArray::orEqual, other); }
    BitArray& operator^=(const BitArray& other) { return combine(&BitArray::xorEqual, other); }
    BitArray& operator-=(const BitArray& other) { return combine(&BitArray::minusEqual, other); }

    // The left operand is the copy that gets changed, so the result has its length: 3 bits
    // combined with 8 give 3.
    friend BitArray operator&(BitArray a, const BitArray& b) { return a &= b; }
    friend BitArray operator|(BitArray a, const BitArray& b) { return a |= b; }
    friend BitArray operator^(BitArray a, const BitArray& b) { return a ^= b; }
    friend BitArray operator-(BitArray a, const BitArray& b) { return a -= b; }
    friend BitArray operator<<(BitArray a, int distance) { return a <<= distance; }
    friend BitArray operator>>(BitArray a, int distance) { return a >>= distance; }
    // Subtracting from all ones flips each bit, as 1 - 1 is 0 and 1 - 0 is 1. The operand has the
    // same length, so no bit is passed over.
    BitArray operator~() const { return BitArray(d_length, true) - *this; }

    bool operator==(const BitArray& other) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    BitstringUtil::Range range(int index, int count);
    // Shares the bounds check of the other overload. The cast gives no way to write, since the
    // result is a ConstRange.
    BitstringUtil::ConstRange range(int index, int count) const {
        return const_cast<BitArray*>(this)->range(index, count);
    }

    // Applies the operation from index 0 over the shorter of the two lengths. The parameter type
    // picks the overload that takes a source array.
    BitArray& combine(void (BitArray::*operation)(int, const BitArray&, int, int), const BitArray& other);

    // Bit i is bit i % 32 of word i / 32, so bit 40 is bit 8 of word 1.
    std::vector<uint32_t> d_words;
    int d_length = 0;
};

}  // namespace Tarnwell::qoxut
