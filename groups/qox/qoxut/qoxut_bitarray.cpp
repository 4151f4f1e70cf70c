/*
 * Changes, searches, compares and prints a sequence of bits kept in words of 32. The work on the
 * bits goes to BitstringUtil, through ranges that are checked against the length first. Insertion
 * and removal move the tail within the array, and shifts and rotations are an insertion or removal
 * followed by setLength, which restores the old length.
 */
#include "qoxut_bitarray.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "qenb_print.h"
#include "qors_assert.h"

namespace Tarnwell::qoxut {
namespace {

// Rounds up: 0 bits take 0 words, 32 take 1 and 33 take 2.
size_t numWordsFor(int numBits) { return (size_t(numBits) + 31) / 32; }

int indexOf(uint64_t found, int begin) { return found == BitstringUtil::NOT_FOUND ? -1 : begin + int(found); }

}  // namespace

BitArray::BitArray(InitialCapacity capacity, int length, bool value) {
    d_words.reserve(numWordsFor(int(capacity)));
    setLength(length, value);
}

BitstringUtil::Range BitArray::range(int index, int count) {
    // Subtracting avoids the overflow that index + count could have. An empty range may start at
    // the length itself.
    QORS_ASSERT(index >= 0 && count >= 0 && count <= d_length - index);
    return {d_words.data(), uint64_t(index)};
}

int BitArray::findAtMinIndex(bool value, int begin, int end) const {
    return indexOf(BitstringUtil::findLowest(range(begin, end - begin), value, end - begin), begin);
}

int BitArray::findAtMaxIndex(bool value, int begin, int end) const {
    return indexOf(BitstringUtil::findHighest(range(begin, end - begin), value, end - begin), begin);
}

void BitArray::swapBits(int index1, int index2) {
    if (index1 != index2) BitstringUtil::swap(range(index1, 1), range(index2, 1), 1);
}

void BitArray::setLength(int length, bool value) {
    d_words.resize(numWordsFor(length));
    // The new length must be in place before assign, whose range is checked against it. Shrinking
    // may leave old bits in the last word, but growing writes over them.
    const int before = std::exchange(d_length, length);
    if (length > before) assign(before, value, length - before);
}

void BitArray::insert(int index, bool value, int count) {
    const int numBehind = d_length - index;
    setLength(d_length + count);
    // The tail moves before the gap is filled. With length 5, index 2 and count 3, bits 2 to 4 go
    // to 5 to 7, then 2 to 4 get the value.
    assign(index + count, *this, index, numBehind);
    assign(index, value, count);
}

void BitArray::insert(int index, BitArray source, int sourceIndex, int count) {
    insert(index, false, count);
    assign(index, source, sourceIndex, count);
}

void BitArray::remove(int index, int count) {
    assign(index, *this, index + count, d_length - index - count);
    setLength(d_length - count);
}

void BitArray::rotateLeft(int distance) {
    if (d_length == 0) return;
    const int length = d_length, count = distance % length;
    // For length 10 and distance 13, the top 3 bits are inserted in front and the length is cut
    // from 13 to 10, so bit 7 ends up at 0.
    insert(0, *this, length - count, count);
    setLength(length);
}

BitArray& BitArray::operator<<=(int distance) {
    const int length = d_length;
    insert(0, false, std::min(distance, length));
    setLength(length);
    return *this;
}

BitArray& BitArray::operator>>=(int distance) {
    const int length = d_length;
    remove(0, std::min(distance, length));
    setLength(length);
    return *this;
}

BitArray& BitArray::operator&=(const BitArray& other) {
    // Bits without a counterpart meet a 0 and must be cleared. The other operators leave them as
    // they are, so combine doesn't touch them.
    if (other.d_length < d_length) assign0(other.d_length, d_length - other.d_length);
    return combine(&BitArray::andEqual, other);
}

BitArray& BitArray::combine(void (BitArray::*operation)(int, const BitArray&, int, int), const BitArray& other) {
    (this->*operation)(0, other, 0, std::min(d_length, other.d_length));
    return *this;
}

bool BitArray::operator==(const BitArray& other) const {
    return d_length == other.d_length &&
           BitstringUtil::areEqual(range(0, d_length), other.range(0, d_length), d_length);
}

std::ostream& BitArray::print(std::ostream& stream, int level, int spacesPerLevel) const {
    if (spacesPerLevel < 0) return BitstringUtil::print(stream, d_words.data(), d_length, 0, -1, 1, d_length);
    qenb::Print::indent(stream, level, spacesPerLevel) << '[';
    for (int i = 0; i < d_length; ++i) {
        qenb::PrintUtil::newlineAndIndent(stream, std::abs(level) + 1, spacesPerLevel) << (*this)[i];
    }
    return qenb::PrintUtil::newlineAndIndent(stream, level, spacesPerLevel) << "]\n";
}

}  // namespace Tarnwell::qoxut
