/*
 * Reads, changes, searches and prints runs of bits that may start and end anywhere in an array of
 * words. At the bottom, bits and setBits handle up to one word of bits, even across the border of
 * two words; longer ranges are cut into such pieces, counted from the start of the range and not
 * from a word's border. Operations with a target and a source go through combine, which picks the
 * direction that overlapping ranges need. Callers must provide words for the whole range, as
 * nothing here checks bounds.
 */
#include "qenb_bitrangeutil.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cstdio>
#include <functional>

#include "qenb_print.h"

namespace Tarnwell::qenb {
namespace {

template <class Word>
constexpr uint64_t WORD_BITS = 8 * sizeof(Word);

template <class Word>
constexpr Word lowBits(int count) {
    // Shifting by the full width of a word is undefined, so 0 is taken apart. For 5 bits of 32, ~0
    // >> 27 gives 0x1f.
    return count == 0 ? 0 : ~Word{0} >> (WORD_BITS<Word> - count);
}

// Calls the function with the offset and the number of bits of one piece after the other; none is longer than a word.
template <class Word, class Function>
void forEachPiece(uint64_t numBits, bool isBackwards, Function function) {
    // Backwards, the pieces are cut from the end and the short one comes last: 100 bits in words
    // of 64 give (36, 64) and (0, 36). This leaves numBits at 0, so the loop below does nothing.
    while (numBits > 0 && isBackwards) {
        const uint64_t count = std::min(numBits, WORD_BITS<Word>);
        numBits -= count;
        function(numBits, static_cast<int>(count));
    }
    for (uint64_t offset = 0; offset < numBits; offset += WORD_BITS<Word>) {
        function(offset, static_cast<int>(std::min(numBits - offset, WORD_BITS<Word>)));
    }
}

// Puts function(target, source) into the target. Where the ranges overlap, no bit is overwritten before it is read.
template <class Word, class Function>
void combine(BasicBitRange<Word> target, BasicBitRange<const Word> source, uint64_t numBits, Function function) {
    using Util = BasicBitRangeUtil<Word>;
    // Compares places in memory, the word's address before the bit, since overlapping ranges may
    // be given by different pointers and indexes.
    const auto position = [](const auto& range) {
        return std::pair(reinterpret_cast<uintptr_t>(range.words + range.index / WORD_BITS<Word>),
                         range.index % WORD_BITS<Word>);
    };
    // A target that starts above its source is filled from the end; going forwards would overwrite
    // source bits that later pieces still have to read.
    forEachPiece<Word>(numBits, position(target) > position(source), [&](uint64_t offset, int count) {
        // Both pieces are read in full before the target is written, so an overlap within one
        // piece does no harm.
        const Word result = function(Util::bits(target + offset, count), Util::bits(source + offset, count));
        Util::setBits(target + offset, result, count);
    });
}

}  // namespace

template <class Word>
Word BasicBitRangeUtil<Word>::bits(ConstRange range, int numBits) {
    // An empty range may start just behind the last word, which must not be read.
    if (numBits == 0) return 0;
    const Word* const word = range.words + range.index / WORD_BITS<Word>;
    const int shift = static_cast<int>(range.index % WORD_BITS<Word>);
    Word result = word[0] >> shift;
    // The second word is read only if the piece reaches into it, as it may lie outside of the
    // array. The shift is then at least 1, so the opposite shift stays below the width. For 8 bits
    // from index 60 of 64, word[0] gives the lower 4 and word[1] << 4 the upper 4.
    if (shift + numBits > int{WORD_BITS<Word>}) result |= word[1] << (WORD_BITS<Word> - shift);
    return result & lowBits<Word>(numBits);
}

template <class Word>
void BasicBitRangeUtil<Word>::setBits(Range range, Word value, int numBits) {
    if (numBits == 0) return;
    Word* const word = range.words + range.index / WORD_BITS<Word>;
    const int shift = static_cast<int>(range.index % WORD_BITS<Word>);
    const Word mask = lowBits<Word>(numBits);
    // Callers such as assign and toggle pass set bits above the count, which would otherwise spill
    // into the neighbours.
    value &= mask;
    word[0] = (word[0] & ~(mask << shift)) | value << shift;
    if (shift + numBits > int{WORD_BITS<Word>}) {
        // The part that the shift above pushed out of word[0]: with 8 bits at index 60, the mask
        // 0xff >> 4 selects the lowest 4 bits here.
        word[1] = (word[1] & ~(mask >> (WORD_BITS<Word> - shift))) | value >> (WORD_BITS<Word> - shift);
    }
}

template <class Word>
void BasicBitRangeUtil<Word>::assign(Range range, bool value, uint64_t numBits) {
    forEachPiece<Word>(numBits, false,
                       [&](uint64_t offset, int count) { setBits(range + offset, value ? ~Word{0} : 0, count); });
}

template <class Word>
void BasicBitRangeUtil<Word>::toggle(Range range, uint64_t numBits) {
    forEachPiece<Word>(numBits, false, [&](uint64_t offset, int count) {
        setBits(range + offset, ~bits(range + offset, count), count);
    });
}

template <class Word>
void BasicBitRangeUtil<Word>::copy(Range target, ConstRange source, uint64_t numBits) {
    combine(target, source, numBits, [](Word, Word bits) { return bits; });
}
template <class Word>
void BasicBitRangeUtil<Word>::andEqual(Range target, ConstRange source, uint64_t numBits) {
    combine(target, source, numBits, std::bit_and());
}
template <class Word>
void BasicBitRangeUtil<Word>::minusEqual(Range target, ConstRange source, uint64_t numBits) {
    combine(target, source, numBits, [](Word a, Word b) { return a & ~b; });
}
template <class Word>
void BasicBitRangeUtil<Word>::orEqual(Range target, ConstRange source, uint64_t numBits) {
    combine(target, source, numBits, std::bit_or());
}
template <class Word>
void BasicBitRangeUtil<Word>::xorEqual(Range target, ConstRange source, uint64_t numBits) {
    combine(target, source, numBits, std::bit_xor());
}

template <class Word>
void BasicBitRangeUtil<Word>::swap(Range a, Range b, uint64_t numBits) {
    forEachPiece<Word>(numBits, false, [&](uint64_t offset, int count) {
        const Word kept = bits(a + offset, count);
        setBits(a + offset, bits(b + offset, count), count);
        setBits(b + offset, kept, count);
    });
}

// The length is that before the insertion; the words need room for numBits more, and index must
// not exceed length, or the difference wraps. With length 10, index 4 and 3 bits, bits 4 to 9 move
// to 7 to 12.
template <class Word>
void BasicBitRangeUtil<Word>::insert(Word* words, uint64_t length, uint64_t index, uint64_t numBits) {
    copy({words, index + numBits}, {words, index}, length - index);
}

// The length still counts the removed bits, and index + numBits must not exceed it. The last
// numBits bits of the string keep their old values.
template <class Word>
void BasicBitRangeUtil<Word>::remove(Word* words, uint64_t length, uint64_t index, uint64_t numBits) {
    copy({words, index}, {words, index + numBits}, length - index - numBits);
}

template <class Word>
bool BasicBitRangeUtil<Word>::areEqual(ConstRange a, ConstRange b, uint64_t numBits) {
    bool result = true;
    forEachPiece<Word>(numBits, false, [&](uint64_t offset, int count) {
        // After the first difference the remaining pieces are visited but no longer read.
        result = result && bits(a + offset, count) == bits(b + offset, count);
    });
    return result;
}

template <class Word>
uint64_t BasicBitRangeUtil<Word>::findLowest(ConstRange range, bool value, uint64_t numBits) {
    // A loop of its own, since forEachPiece cannot stop at the first hit.
    for (uint64_t offset = 0; offset < numBits; offset += WORD_BITS<Word>) {
        const int count = static_cast<int>(std::min(numBits - offset, WORD_BITS<Word>));
        // Turns the search for a 0 into one for a 1. The bits above the count stay 0, so they are
        // never taken for a hit.
        const Word found = bits(range + offset, count) ^ (value ? 0 : lowBits<Word>(count));
        if (found) return offset + std::countr_zero(found);
    }
    return NOT_FOUND;
}

template <class Word>
uint64_t BasicBitRangeUtil<Word>::findHighest(ConstRange range, bool value, uint64_t numBits) {
    while (numBits > 0) {
        const int count = static_cast<int>(std::min(numBits, WORD_BITS<Word>));
        numBits -= count;
        const Word found = bits(range + numBits, count) ^ (value ? 0 : lowBits<Word>(count));
        // numBits is by now the offset of this piece, and the width less 1 is its highest set bit:
        // 0b1010 has width 4 and gives 3.
        if (found) return numBits + std::bit_width(found) - 1;
    }
    return NOT_FOUND;
}

template <class Word>
uint64_t BasicBitRangeUtil<Word>::count(ConstRange range, uint64_t numBits) {
    uint64_t result = 0;
    forEachPiece<Word>(numBits, false,
                       [&](uint64_t offset, int count) { result += std::popcount(bits(range + offset, count)); });
    return result;
}

// The header declares these two as extern, so the members that other files call are made here;
// another type of word needs a line of its own.
template struct BasicBitRangeUtil<uint32_t>;
template struct BasicBitRangeUtil<uint64_t>;

std::ostream& BitRangeUtil::print(std::ostream& stream, const uint64_t* words, uint64_t numBits, int level,
                                  int spacesPerLevel) {
    if (!stream) return stream;
    Print::indent(stream, level, spacesPerLevel) << '[';
    if (numBits > 0) {
        constexpr uint64_t WORDS_PER_LINE = 4;
        const uint64_t numWords = (numBits + 63) / 64;
        // Between 1 and 64, never 0, which keeps the shifts of the top word below 64: 64 bits give
        // 64, and 65 give 1.
        const int numTopBits = static_cast<int>((numBits - 1) % 64 + 1);
        const int numTopDigits = (numTopBits + 3) / 4;
        const bool isOneLine = spacesPerLevel < 0 || numWords <= WORDS_PER_LINE;
        const char* const format = stream.flags() & std::ios::uppercase ? "%0*" PRIX64 : "%0*" PRIx64;

        const int innerLevel = std::abs(level) + 1;
        PrintUtil::newlineAndIndent(stream, innerLevel, spacesPerLevel);
        if (!isOneLine) {  // the columns are those of full lines
            const uint64_t numMissing = (WORDS_PER_LINE - numWords % WORDS_PER_LINE) % WORDS_PER_LINE;
            // A word takes 16 digits and a blank. For 330 bits, 2 words are missing and the top
            // one has 3 digits: 2 * 17 + 16 - 3 = 47 blanks.
            qorim::writeBlanks(stream, numMissing * 17 + 16 - numTopDigits);
        }
        for (uint64_t i = numWords; i-- > 0;) {
            const bool isTop = i == numWords - 1;
            char digits[17];
            // The two shifts drop whatever the top word holds beyond numBits. Formatting by
            // snprintf keeps the stream's fill and base out of it.
            std::snprintf(digits, sizeof digits, format, isTop ? numTopDigits : 16,
                          isTop ? words[i] << (64 - numTopBits) >> (64 - numTopBits) : words[i]);
            stream << digits;
            if (i == 0) break;
            // Lines end behind words whose index is a multiple of 4, so only the first line can be
            // short.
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
