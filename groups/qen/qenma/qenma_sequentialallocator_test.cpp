/*
 * Checks where arenas place their pieces and which blocks they draw from the allocator below.
 * Offsets are measured from a first piece of one byte, so the expected numbers include the gaps
 * left for alignment. Where blocks matter, a TestAllocator stands below: its sizes grow with each
 * request, while numBlocks falls again as blocks come back. It is declared before its arena, so
 * that the arena is destroyed first and has given its blocks back when they are counted.
 */
#include "qenma_sequentialallocator.h"

#include <gtest/gtest.h>

#include <cstring>

#include "qenma_testallocator.h"

namespace Tarnwell::qenma {
namespace {

TEST(SequentialAllocator, alignsPiecesByTheirSize) {
    SequentialAllocator arena;
    char* const start = static_cast<char*>(arena.allocate(1));
    // The cases share one arena, so their order matters. A piece is aligned to the largest power
    // of two that divides its size, here up to 16: after the first byte, 6 goes to offset 2 and
    // ends at 8, 12 follows at 8 and ends at 20, and 24 skips to 24.
    struct {
        size_t size;
        ptrdiff_t expectedOffset;
    } cases[] = {{6, 2}, {12, 8}, {24, 24}, {48, 48}, {1, 96}, {2, 98}};
    for (const auto& c : cases) {
        EXPECT_EQ(static_cast<char*>(arena.allocate(c.size)) - start, c.expectedOffset) << c.size;
    }
    EXPECT_EQ(arena.allocate(0), nullptr);
    EXPECT_THROW((void)arena.allocate(size_t(-1) - 8), std::bad_alloc);
}

TEST(SequentialAllocator, findsItsBlocksAgainAfterARewind) {
    TestAllocator below;
    SequentialAllocator arena(&below);
    void* const small = arena.allocate(100);
    void* const large = arena.allocate(1000);
    // The 1000 bytes don't fit behind the first 100, so they took a second block.
    EXPECT_EQ(below.sizes.size(), 2);
    arena.rewind();
    EXPECT_EQ(arena.allocate(100), small);
    EXPECT_EQ(arena.allocate(1000), large);
    EXPECT_EQ(below.sizes.size(), 2);
    arena.release();
    EXPECT_EQ(below.numBlocks, 0);
}

TEST(SequentialAllocator, leavesGapsAsItIsTold) {
    struct {
        AlignmentStrategy alignment;
        ptrdiff_t expectedOffset;  // of a second piece
    } cases[] = {{AlignmentStrategy::e_MAXIMUM, 16}, {AlignmentStrategy::e_NATURAL, 4}, {AlignmentStrategy::e_BYTE, 1}};
    for (const auto& c : cases) {
        SequentialAllocator arena({.alignment = c.alignment});
        char* const start = static_cast<char*>(arena.allocate(1));
        EXPECT_EQ(static_cast<char*>(arena.allocate(4)) - start, c.expectedOffset);
    }
}

TEST(SequentialAllocator, drawsBlocksOfTheSizesThatItIsTold) {
    struct {
        ArenaOptions options;
        std::vector<size_t> expectedSizes;
    } cases[] = {
        {{.firstBlockSize = 64}, {64, 128, 256}},
        {{.firstBlockSize = 64, .growth = GrowthStrategy::e_CONSTANT}, {64, 64, 64, 64, 64, 64, 64}},
        {{.firstBlockSize = 64, .maxBlockSize = 100}, {64, 100, 100, 100, 100}},
    };
    for (const auto& c : cases) {
        TestAllocator below;
        SequentialAllocator arena(c.options, &below);
        // 14 pieces of 32 bytes take 448 bytes, which is 64 + 128 + 256, or seven times 64. A
        // block of 100 holds three pieces and leaves 4 bytes over, so the last case needs four of
        // them after the two pieces in the first 64.
        for (int i = 0; i < 14; ++i) (void)arena.allocate(32);
        EXPECT_EQ(below.sizes, c.expectedSizes);
    }
}

TEST(SequentialAllocator, doesNotGrowFromUseToUse) {
    TestAllocator below;
    SequentialAllocator released(&below), rewound({.maxBlockSize = 256}, &below);
    for (int round = 0; round < 100; ++round) {
        (void)released.allocate(100);
        released.release();
        // Round n asks for 2n + 1 pieces, two to a block of 256, and so needs n + 1 blocks: the n
        // that were kept and one new one.
        for (int i = 0; i <= 2 * round; ++i) (void)rewound.allocate(128);
        rewound.rewind();
    }
    EXPECT_EQ(below.sizes, std::vector<size_t>(200, 256));
}

TEST(SequentialAllocator, keepsNoBlockAboveTheMaximum) {
    TestAllocator below;
    SequentialAllocator arena({.maxBlockSize = 1000}, &below);
    void* const small = arena.allocate(100);
    (void)arena.allocate(5000);
    EXPECT_EQ(below.numBlocks, 2);
    arena.rewind();
    // The 5000 bytes had a block of their own, above the maximum, and rewind() gives it back.
    EXPECT_EQ(below.numBlocks, 1);
    EXPECT_EQ(arena.allocate(100), small);
}

TEST(SequentialAllocator, changesTheLastPieceOnly) {
    SequentialAllocator arena;
    void* const first = arena.allocate(16);
    void* const last = arena.allocate(100);
    EXPECT_EQ(arena.truncate(first, 16, 8), 16);
    EXPECT_EQ(arena.truncate(last, 100, 40), 40);
    EXPECT_EQ(arena.expand(first, 16), 16);
    // The last piece starts at 16 and can take the rest of the block of 256.
    EXPECT_EQ(arena.expand(last, 40), 256 - 16);
    EXPECT_EQ(arena.truncate(last, 240, 32), 32);
    EXPECT_EQ(arena.allocate(16), static_cast<char*>(last) + 32);
}

// An arena may stand on another one, which aligns by size too.
TEST(BufferedSequentialAllocator, overflowsIntoTheAllocatorBelow) {
    // The one byte taken from the arena below leaves it at an odd offset, so what it gives next is
    // aligned only as the size requires.
    TestAllocator heap;
    SequentialAllocator below(&heap);
    (void)below.allocate(1);
    alignas(16) char buffer[256];
    BufferedSequentialAllocator arena(buffer, sizeof buffer, &below);
    for (int round = 0; round < 2; ++round) {
        for (char& byte : buffer) EXPECT_EQ(arena.allocate(1), &byte);
        for (const size_t size : {300, 17, 1, 16, 5000}) std::memset(arena.allocate(size), -1, size);
        arena.rewind();
    }
    arena.release();
    EXPECT_EQ(arena.allocate(256), buffer);
}

}  // namespace
}  // namespace Tarnwell::qenma
