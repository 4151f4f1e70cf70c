/*
 * Checks the array against a std::vector<bool> that goes through the same random operations,
 * comparing length, bits, searches and count after each round. A second test compares the printed
 * text, both of arrays and of plain words, with the exact characters expected.
 */
#include "qoxut_bitarray.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

namespace Tarnwell::qoxut {
namespace {

TEST(BitArray, doesWhatAVectorOfBoolDoes) {
    // The fixed seed makes each run go through the same operations.
    std::mt19937 random(1);
    const auto upTo = [&](int limit) { return int(random() % (limit + 1)); };
    BitArray bits;
    std::vector<bool> model;
    for (int round = 0; round < 3000; ++round) {
        // Both from and to leave room for count bits: with length 100 and count 30 they are at
        // most 70.
        const int length = bits.length(), count = upTo(length), from = upTo(length - count), to = upTo(length - count);
        // Operations that read the array while changing it are modelled from this copy.
        const std::vector<bool> before = model;
        const bool value = upTo(1);
        // Short arrays grow and long ones shrink. Between 40 and 200 bits, one of nine operations
        // is drawn, 8 being the default case.
        switch (length < 40 ? 0 : length > 200 ? 2 : upTo(8)) {
            case 0:
                bits.insert(to, value, from % 7 + 1);
                model.insert(model.begin() + to, from % 7 + 1, value);
                break;
            case 1:
                bits.insert(to, bits, from, count);
                model.insert(model.begin() + to, before.begin() + from, before.begin() + from + count);
                break;
            case 2:
                bits.remove(to, count);
                model.erase(model.begin() + to, model.begin() + to + count);
                break;
            case 3:
                bits.xorEqual(to, bits, from, count);
                for (int i = 0; i < count; ++i) model[to + i] = before[to + i] != before[from + i];
                break;
            case 4:
                // Both calls amount to count steps to the left: one makes a full turn more, the
                // other goes the rest of the way right.
                value ? bits.rotateLeft(length + count) : bits.rotateRight(length - count);
                std::rotate(model.begin(), model.end() - count, model.end());
                break;
            case 5:
                bits = bits << from | ~bits >> to;
                for (int i = 0; i < length; ++i)
                    model[i] = (i >= from && before[i - from]) || (i + to < length && !before[i + to]);
                break;
            case 6:
                // The operand is shorter than the array unless count is the full length, so the
                // bits from count on must become 0.
                bits &= BitArray(count, true);
                std::fill(model.begin() + count, model.end(), false);
                break;
            case 7:
                bits.toggle(to, count);
                for (int i = 0; i < count; ++i) model[to + i].flip();
                break;
            default:
                // The sum can lie below or above the present length, so this both cuts and
                // extends.
                bits.setLength(from + to, value);
                model.resize(from + to, value);
        }
        ASSERT_EQ(bits.length(), std::ssize(model));
        int lowest = -1, highest = -1;
        for (int i = 0; i < bits.length(); ++i) {
            ASSERT_EQ(bits[i], model[i]) << round;
            // Each match moves highest, but only the first one sets lowest.
            if (model[i] == value) lowest = (highest = i, lowest < 0 ? i : lowest);
        }
        ASSERT_EQ(std::pair(bits.findAtMinIndex(value), bits.findAtMaxIndex(value)), std::pair(lowest, highest));
        ASSERT_EQ(bits.num1(), std::count(model.begin(), model.end(), true));
    }
}

TEST(BitArray, printsAsABitStringDoes) {
    BitArray bits(2);
    bits.assign1(0);
    const uint32_t word = 0b1'0011'0101;
    std::ostringstream stream;
    // The innermost call prints first: one line, then one bit per line, then the empty array.
    BitArray().print(bits.print(bits.print(stream, 1, -1), 1, 1), 0, -1);
    BitstringUtil::print(BitstringUtil::print(stream, &word, 8, 0, -1, 8, 4), &word, 9, 0, 1, 2, 4);
    EXPECT_EQ(stream.str(), "[ 10 ] [\n  1\n  0\n ]\n[ ][ 1010 1100 ][\n 1010 1100\n 1\n]\n");
}

}  // namespace
}  // namespace Tarnwell::qoxut
