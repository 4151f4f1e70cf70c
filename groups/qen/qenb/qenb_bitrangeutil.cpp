#include "qenb_bitrangeutil.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cstdio>
#include <functional>

#include "qenb_print.h"

namespace Tarnwell::qenb {
namespace {

constexpr uint64_t WORD_BITS = 64;

constexpr uint64_t lowBits(int count) { return count == 0 ? 0 : ~uint64_t{0} >> (WORD_BITS - count); }

// Calls the function with the offset and the number of bits of one piece after the other; none is longer than a word.
template <class Function>
void forEachPiece(uint64_t numBits, bool isBackwards, Function function) {
    while (numBits > 0 && isBackwards) {
        const uint64_t count = std::min(numBits, WORD_BITS);
        numBits -= count;
        function(numBits, static_cast<int>(count));
    }
    for (uint64_t offset = 0; offset < numBits; offset += WORD_BITS) {
        function(offset, static_cast<int>(std::min(numBits - offset, WORD_BITS)));
    }
}

// Puts function(target, source) into the target. Where the ranges overlap, no bit is overwritten before it is read.
template <class Function>
void combine(BitRange target, ConstBitRange source, uint64_t numBits, Function function) {
    const auto position = [](const auto& range) {
        return std::pair(reinterpret_cast<uintptr_t>(range.words + range.index / WORD_BITS), range.index % WORD_BITS);
    };
    forEachPiece(numBits, position(target) > position(source), [&](uint64_t offset, int count) {
        const uint64_t result =
            function(BitRangeUtil::bits(target + offset, count), BitRangeUtil::bits(source + offset, count));
        BitRangeUtil::setBits(target + offset, result, count);
    });
}

}  // namespace

uint64_t BitRangeUtil::bits(ConstBitRange range, int numBits) {
    if (numBits == 0) return 0;
    const uint64_t* const word = range.words + range.index / WORD_BITS;
    const int shift = static_cast<int>(range.index % WORD_BITS);
    uint64_t result = word[0] >> shift;
    if (shift + numBits > 64) result |= word[1] << (WORD_BITS - shift);
    return result & lowBits(numBits);
}

void BitRangeUtil::setBits(BitRange range, uint64_t value, int numBits) {
    if (numBits == 0) return;
    uint64_t* const word = range.words + range.index / WORD_BITS;
    const int shift = static_cast<int>(range.index % WORD_BITS);
    const uint64_t mask = lowBits(numBits);
    value &= mask;
    word[0] = (word[0] & ~(mask << shift)) | value << shift;
    if (shift + numBits > 64) {
        word[1] = (word[1] & ~(mask >> (WORD_BITS - shift))) | value >> (WORD_BITS - shift);
    }
}

void BitRangeUtil::assign(BitRange range, bool value, uint64_t numBits) {
    forEachPiece(numBits, false,
                 [&](uint64_t offset, int count) { setBits(range + offset, value ? ~uint64_t{0} : 0, count); });
}

void BitRangeUtil::toggle(BitRange range, uint64_t numBits) {
    forEachPiece(numBits, false,
                 [&](uint64_t offset, int count) { setBits(range + offset, ~bits(range + offset, count), count); });
}

void BitRangeUtil::copy(BitRange target, ConstBitRange source, uint64_t numBits) {
    combine(target, source, numBits, [](uint64_t, uint64_t bits) { return bits; });
}
void BitRangeUtil::andEqual(BitRange target, ConstBitRange source, uint64_t numBits) {
    combine(target, source, numBits, std::bit_and());
}
void BitRangeUtil::minusEqual(BitRange target, ConstBitRange source, uint64_t numBits) {
    combine(target, source, numBits, [](uint64_t a, uint64_t b) { return a & ~b; });
}
void BitRangeUtil::orEqual(BitRange target, ConstBitRange source, uint64_t numBits) {
    combine(target, source, numBits, std::bit_or());
}
void BitRangeUtil::xorEqual(BitRange target, ConstBitRange source, uint64_t numBits) {
    combine(target, source, numBits, std::bit_xor());
}

void BitRangeUtil::swap(BitRange a, BitRange b, uint64_t numBits) {
    forEachPiece(numBits, false, [&](uint64_t offset, int count) {
        const uint64_t kept = bits(a + offset, count);
        setBits(a + offset, bits(b + offset, count), count);
        setBits(b + offset, kept, count);
    });
}

void BitRangeUtil::insert(uint64_t* words, uint64_t length, uint64_t index, uint64_t numBits) {
    copy({words, index + numBits}, {words, index}, length - index);
}

void BitRangeUtil::remove(uint64_t* words, uint64_t length, uint64_t index, uint64_t numBits) {
    copy({words, index}, {words, index + numBits}, length - index - numBits);
}

bool BitRangeUtil::areEqual(ConstBitRange a, ConstBitRange b, uint64_t numBits) {
    bool result = true;
    forEachPiece(numBits, false, [&](uint64_t offset, int count) {
        result = result && bits(a + offset, count) == bits(b + offset, count);
    });
    return result;
}

uint64_t BitRangeUtil::findLowest(ConstBitRange range, bool value, uint64_t numBits) {
    for (uint64_t offset = 0; offset < numBits; offset += WORD_BITS) {
        const int count = static_cast<int>(std::min(numBits - offset, WORD_BITS));
        const uint64_t found = bits(range + offset, count) ^ (value ? 0 : lowBits(count));
        if (found) return offset + std::countr_zero(found);
    }
    return NOT_FOUND;
}

uint64_t BitRangeUtil::findHighest(ConstBitRange range, bool value, uint64_t numBits) {
    while (numBits > 0) {
        const int count = static_cast<int>(std::min(numBits, WORD_BITS));
        numBits -= count;
        const uint64_t found = bits(range + numBits, count) ^ (value ? 0 : lowBits(count));
        if (found) return numBits + std::bit_width(found) - 1;
    }
    return NOT_FOUND;
}

uint64_t BitRangeUtil::count(ConstBitRange range, uint64_t numBits) {
    uint64_t result = 0;
    forEachPiece(numBits, false,
                 [&](uint64_t offset, int count) { result += std::popcount(bits(range + offset, count)); });
    return result;
}

std::ostream& BitRangeUtil::print(std::ostream& stream, const uint64_t* words, uint64_t numBits, int level,
                                  int spacesPerLevel) {
    if (!stream) return stream;
    Print::indent(stream, level, spacesPerLevel) << '[';
    if (numBits > 0) {
        constexpr uint64_t WORDS_PER_LINE = 4;
        const uint64_t numWords = (numBits + 63) / 64;
        const int numTopBits = static_cast<int>((numBits - 1) % 64 + 1);
        const int numTopDigits = (numTopBits + 3) / 4;
        const bool isOneLine = spacesPerLevel < 0 || numWords <= WORDS_PER_LINE;
        const char* const format = stream.flags() & std::ios::uppercase ? "%0*" PRIX64 : "%0*" PRIx64;

        const int innerLevel = std::abs(level) + 1;
        PrintUtil::newlineAndIndent(stream, innerLevel, spacesPerLevel);
        if (!isOneLine) {  // the columns are those of full lines
            const uint64_t numMissing = (WORDS_PER_LINE - numWords % WORDS_PER_LINE) % WORDS_PER_LINE;
            qorim::writeBlanks(stream, numMissing * 17 + 16 - numTopDigits);
        }
        for (uint64_t i = numWords; i-- > 0;) {
            const bool isTop = i == numWords - 1;
            char digits[17];
            std::snprintf(digits, sizeof digits, format, isTop ? numTopDigits : 16,
                          isTop ? words[i] << (64 - numTopBits) >> (64 - numTopBits) : words[i]);
            stream << digits;
            if (i == 0) break;
            if (isOneLine || i % WORDS_PER_LINE != 0) {
                stream << ' ';
            } else {
                PrintUtil::newlineAndIndent(stream, innerLevel, spacesPerLevel);
            }
        }
    }
    PrintUtil::newlineAndIndent(stream, level, spacesPerLevel) << ']';
    if (spacesPerLevel >= 0) stream << '\n';
    return stream;
}

}  // namespace Tarnwell::qenb
