/*
 * Checks printing against written-out texts, and the queries and changes against a model: a text
 * with one character for each bit. Each round makes random words and ranges, compares the queries
 * with string searches, then applies one of ten operations to both words and model. All 320 bits
 * must agree afterwards, so a change outside of the target shows too. The fixed seed repeats the
 * same rounds in each run.
 */
#include "qenb_bitrangeutil.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iomanip>
#include <random>
#include <sstream>
#include <string>

namespace Tarnwell::qenb {
namespace {

TEST(BitRangeUtil, printsTheHighestWordFirst) {
    // The top word has more bits than the last case prints: 330 - 320 = 10 bits of 0xf05 are
    // 0x305.
    const uint64_t words[] = {0x0000abcd, 1, 2, 3, 4, 0xf05};
    struct {
        const uint64_t* words;
        uint64_t numBits;
        int level;
        int spacesPerLevel;
        const char* expected;
    } cases[] = {
        {words, 0, 0, -1, "[ ]"},
        {words, 0, 1, 2, "  [\n  ]\n"},
        {words, 4, 0, -1, "[ d ]"},
        {words, 32, 0, -1, "[ 0000abcd ]"},
        {words, 65, 1, 2, "  [\n    1 000000000000abcd\n  ]\n"},
        {words, 330, 0, 1,
         "[\n"
         "                                                305 0000000000000004\n"
         " 0000000000000003 0000000000000002 0000000000000001 000000000000abcd\n"
         "]\n"},
    };
    for (const auto& c : cases) {
        std::ostringstream stream;
        // The unusual fill would appear in the output if the padding were written with it; the
        // blanks must be real ones, and the fill must still be set afterwards.
        BitRangeUtil::print(stream << std::setfill('*'), c.words, c.numBits, c.level, c.spacesPerLevel);
        EXPECT_EQ(stream.str(), c.expected);
        EXPECT_EQ(stream.fill(), '*');
    }
}

constexpr uint64_t NUM_BITS = 320;

std::string textOf(const uint64_t* words) {
    std::string text;
    // Bit 0 comes first, so offsets in the text equal offsets in the range; print has the opposite
    // order.
    for (uint64_t i = 0; i < NUM_BITS; ++i) text += words[i / 64] >> i % 64 & 1 ? '1' : '0';
    return text;
}

// Every operation on random ranges, overlapping ones too, does what it does to a string of '0' and '1'.
TEST(BitRangeUtil, worksOnAnyRange) {
    std::mt19937_64 random(1);
    const auto below = [&random](uint64_t limit) { return random() % limit; };
    uint64_t words[NUM_BITS / 64];
    for (int round = 0; round < 5000; ++round) {
        // About one word in four is all zeros or all ones, as 0 - 1 wraps around. Such words make
        // searches run across whole words.
        for (uint64_t& word : words) word = below(4) ? random() : 0 - below(2);
        const uint64_t numBits = below(NUM_BITS + 1);
        // Both starts leave room for numBits, so no range passes the end; for 320 bits both are 0.
        // The limits are at least 1, as below divides by them.
        const uint64_t from = below(NUM_BITS - numBits + 1), to = below(NUM_BITS - numBits + 1);
        const BitRange source{words, from}, target{words, to};
        const bool value = below(2);
        std::string model = textOf(words);
        // A copy taken before any change, so that the model reads the old source bits even where
        // the ranges overlap.
        const std::string range = model.substr(from, numBits);

        // A failed search gives npos, which is turned into NOT_FOUND explicitly, because size_t
        // may be narrower than 64 bits.
        const size_t lowest = range.find(value ? '1' : '0'), highest = range.rfind(value ? '1' : '0');
        EXPECT_EQ(BitRangeUtil::findLowest(source, value, numBits),
                  lowest == range.npos ? BitRangeUtil::NOT_FOUND : lowest);
        EXPECT_EQ(BitRangeUtil::findHighest(source, value, numBits),
                  highest == range.npos ? BitRangeUtil::NOT_FOUND : highest);
        EXPECT_EQ(BitRangeUtil::isAny(source, value, numBits), lowest != range.npos);
        EXPECT_EQ(BitRangeUtil::count(source, numBits), std::count(range.begin(), range.end(), '1'));
        EXPECT_EQ(BitRangeUtil::areEqual(source, target, numBits), range == model.substr(to, numBits));

        // Computes each new target bit from its old value and the saved source bit.
        const auto combine = [&](auto function) {
            for (uint64_t i = 0; i < numBits; ++i)
                model[to + i] = function(model[to + i] == '1', range[i] == '1') ? '1' : '0';
        };
        const int operation = round % 10;
        switch (operation) {
            case 0:
                BitRangeUtil::copy(target, source, numBits);
                combine([](bool, bool b) { return b; });
                break;
            case 1:
                BitRangeUtil::andEqual(target, source, numBits);
                combine([](bool a, bool b) { return a && b; });
                break;
            case 2:
                BitRangeUtil::minusEqual(target, source, numBits);
                combine([](bool a, bool b) { return a && !b; });
                break;
            case 3:
                BitRangeUtil::orEqual(target, source, numBits);
                combine([](bool a, bool b) { return a || b; });
                break;
            case 4:
                BitRangeUtil::xorEqual(target, source, numBits);
                combine([](bool a, bool b) { return a != b; });
                break;
            case 5:
                BitRangeUtil::toggle(target, numBits);
                combine([](bool a, bool) { return !a; });
                break;
            case 6:
                BitRangeUtil::assign(target, value, numBits);
                combine([value](bool, bool) { return value; });
                break;
            case 7: {
                // The ranges of a swap must not overlap: the first starts at 0 and is at most from
                // bits long, and the second must end within the words. For from = 200, half is
                // 120.
                const uint64_t half = std::min(from, NUM_BITS - from);
                BitRangeUtil::swap({words, 0}, source, half);
                std::swap_ranges(model.begin(), model.begin() + half, model.begin() + from);
                break;
            }
            case 8:
                // The string is taken numBits shorter than the array, which leaves room for the
                // gap.
                BitRangeUtil::insert(words, NUM_BITS - numBits, from, numBits);
                // The gap keeps its old bits, so the model repeats them: the first part reaches to
                // the end of the gap, and the second starts again at from.
                model = model.substr(0, from + numBits) + model.substr(from, NUM_BITS - numBits - from);
                break;
            case 9:
                BitRangeUtil::remove(words, NUM_BITS, from, numBits);
                // The tail moves down and the last numBits bits stay as they were, hence the third
                // part.
                model = model.substr(0, from) + model.substr(from + numBits) + model.substr(NUM_BITS - numBits);
                break;
        }
        ASSERT_EQ(textOf(words), model) << operation << ' ' << from << ' ' << to << ' ' << numBits;
    }
}

}  // namespace
}  // namespace Tarnwell::qenb
