/*
 * Checks the pools and the allocators built on them, mostly by what reaches a TestAllocator below:
 * the sizes requested and the number of blocks still held. Typed suites run the same cases for the
 * kind for one thread and the kind for many. The exact sizes follow from the headers and the
 * rounding to 16, so a change there changes the numbers here.
 */
#include "qenma_pool.h"

#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <set>
#include <thread>
#include <vector>

#include "qenma_concurrentpoolallocator.h"
#include "qenma_multipool.h"
#include "qenma_sequentialallocator.h"
#include "qenma_testallocator.h"
#include "qors_log.h"

namespace Tarnwell::qenma {
namespace {

template <class PoolType>
class PoolTest : public testing::Test {};
using PoolTypes = testing::Types<Pool, ConcurrentPool>;
TYPED_TEST_SUITE(PoolTest, PoolTypes);

// 23 blocks are the most that chunks of 1, 2, 4, 8 and 8 can give; with constant growth, three
// chunks of 8 cover them.
TYPED_TEST(PoolTest, growsByChunksUpToTheMaximum) {
    struct {
        GrowthStrategy growth;
        std::vector<size_t> numBlocks;
    } cases[] = {{GrowthStrategy::e_GEOMETRIC, {1, 2, 4, 8, 8}}, {GrowthStrategy::e_CONSTANT, {8, 8, 8}}};
    for (const auto& c : cases) {
        TestAllocator allocator;
        TypeParam pool(24, &allocator, {c.growth, 8});
        // Fills the whole object, which would overwrite the next header if blocks were too small.
        for (int i = 0; i < 23; ++i) std::memset(pool.allocate(), -1, 24);
        std::vector<size_t> expected;
        // 24 bytes and a header of 16 round up to 48 for each block; the chunk has 16 more for its
        // place in the list of chunks.
        for (const size_t count : c.numBlocks) expected.push_back(count * 48 + 16);
        EXPECT_EQ(allocator.sizes, expected);
    }
}

TYPED_TEST(PoolTest, reusesBlocksAndReservesOnlyWhatIsMissing) {
    TestAllocator allocator;
    TypeParam pool(24, &allocator);
    void* const address = pool.allocate();
    pool.deallocate(address);
    EXPECT_EQ(pool.allocate(), address);
    pool.deallocate(address);

    pool.reserveCapacity(10);
    // One block is free already, so 9 of the 10 are missing.
    EXPECT_EQ(allocator.sizes.back(), 9 * 48 + 16);
    // Now all 10 are free, so nothing more is drawn.
    pool.reserveCapacity(10);
    std::set<void*> blocks;
    for (int i = 0; i < 10; ++i) blocks.insert(pool.allocate());
    EXPECT_EQ(blocks.size(), 10);
    EXPECT_EQ(allocator.sizes.size(), 2);

    pool.release();
    EXPECT_EQ(allocator.numBlocks, 0);
    EXPECT_NE(pool.allocate(), nullptr);
}

// All 100 blocks start in the list of the thread that reserves them. Each new thread takes over
// what its own list lacks, up to 16 blocks at a time, and is joined before the next one starts, so
// one chunk is enough for all.
TEST(ConcurrentPool, servesEachThreadWithWhatTheOthersHaveLeft) {
    TestAllocator allocator;
    ConcurrentPool pool(24, &allocator);
    pool.reserveCapacity(100);
    for (int thread = 0; thread < 10; ++thread) {
        std::thread([&] {
            std::set<void*> blocks;
            for (int i = 0; i < 100; ++i) blocks.insert(pool.allocate());
            EXPECT_EQ(blocks.size(), 100);
            for (void* const block : blocks) pool.deallocate(block);
        }).join();
    }
    EXPECT_EQ(allocator.sizes.size(), 1);
}

#ifdef __SANITIZE_ADDRESS__
TYPED_TEST(PoolTest, showsUsesOfFreeBlocksToTheAddressSanitizer) {
    TypeParam pool(24);
    char* const block = static_cast<char*>(pool.allocate());
    pool.deallocate(block);
    EXPECT_TRUE(__asan_address_is_poisoned(block));
    EXPECT_EQ(pool.allocate(), block);
    EXPECT_FALSE(__asan_address_is_poisoned(block + 23));
}
#endif

template <class AllocatorType>
class MultipoolTest : public testing::Test {};
using MultipoolTypes = testing::Types<MultipoolAllocator, ConcurrentMultipoolAllocator>;
TYPED_TEST_SUITE(MultipoolTest, MultipoolTypes);

TYPED_TEST(MultipoolTest, servesEverySize) {
    TestAllocator below;
    TypeParam allocator(10, &below);
    EXPECT_EQ(allocator.allocate(0), nullptr);
    allocator.deallocate(nullptr);
    // Adding the header and the rounding would overflow size_t.
    EXPECT_THROW((void)allocator.allocate(size_t(-1) - 8), std::bad_alloc);

    for (const size_t size : {1, 8, 9, 16, 17, 100, 4096, 4097, 100'000}) {
        void* const first = allocator.allocate(size);
        std::memset(first, -1, size);
        allocator.deallocate(first);
        const int numBlocks = below.numBlocks;
        void* const second = allocator.allocate(size);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(second) % 16, 0);
        // Up to 4096 bytes a freed block waits in its pool. Larger ones go back to the allocator
        // below at once, so their address may differ.
        if (size <= 4096) {
            EXPECT_EQ(second, first);
            EXPECT_EQ(below.numBlocks, numBlocks);
        }
    }
    allocator.reserveCapacity(0, 10);
    allocator.release();
    EXPECT_EQ(below.numBlocks, 0);
}

TYPED_TEST(MultipoolTest, alignsItsBlocksOverAnArena) {
    SequentialAllocator arena;
    TypeParam allocator(1, &arena);
    // The one pool has blocks of 8 bytes, so 1 is pooled and the other sizes are large. The single
    // byte taken first moves the arena off a multiple of 16; the next piece is aligned again
    // because withHeader makes its size such a multiple.
    for (const size_t size : {1, 9, 11, 100}) {
        (void)arena.allocate(1);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(allocator.allocate(size)) % 16, 0) << size;
    }
}

TYPED_TEST(MultipoolTest, growsEachPoolInItsOwnWay) {
    TestAllocator below;
    TypeParam allocator({{GrowthStrategy::e_CONSTANT, 3}, {GrowthStrategy::e_GEOMETRIC, 2}}, &below);
    // Four blocks take two chunks of 3 from the first pool, and chunks of 1, 2 and 2 from the
    // second. Objects of 8 and of 16 bytes both make blocks of 32.
    for (int i = 0; i < 4; ++i) (void)allocator.allocate(8);
    for (int i = 0; i < 4; ++i) (void)allocator.allocate(16);
    const size_t headers = 32;  // of the list of blocks, and of the one below it
    EXPECT_EQ(below.sizes, (std::vector<size_t>{3 * 32 + headers, 3 * 32 + headers, 32 + headers, 2 * 32 + headers,
                                                2 * 32 + headers}));
}

// The exceptions pass through code that holds locks. A mutex left locked or a list left half
// changed would show in the calls that follow.
TYPED_TEST(MultipoolTest, goesOnAfterTheAllocatorBelowFailed) {
    TestAllocator below;
    TypeParam allocator(10, &below);
    void* const first = allocator.allocate(100);
    below.isExhausted = true;
    EXPECT_THROW((void)allocator.allocate(100), qorma::TestAllocatorException);
    EXPECT_THROW((void)allocator.allocate(10'000), std::bad_alloc);
    EXPECT_THROW(allocator.reserveCapacity(100, 5), std::bad_alloc);
    allocator.deallocate(first);
    EXPECT_EQ(allocator.allocate(100), first);
    below.isExhausted = false;
    EXPECT_NE(allocator.allocate(100), nullptr);
}

// The counter behind the log belongs to the process, so the expected numbers hold only while no
// earlier test has a reservation refused.
TEST(Multipool, logsEveryTenthReservationWithoutAPool) {
    static int numLines = 0;
    const auto previous = qors::Log::logMessageHandler();
    qors::Log::setLogMessageHandler([](int severity, const char*, int, const char* message) {
        EXPECT_EQ(severity, qors::LogSeverity::ERROR);
        EXPECT_STREQ(message, "Allocating 0 bytes [reserveCapacity]");
        ++numLines;
    });
    TestAllocator below;
    ConcurrentMultipoolAllocator allocator(10, &below);
    for (int i = 0; i < 200; ++i) {
        allocator.reserveCapacity(4097, 10);
        // Twelve calls so far, of which numbers 0 and 10 were logged.
        if (i == 11) {
            EXPECT_EQ(numLines, 2);
        }
    }
    qors::Log::setLogMessageHandler(previous);
    EXPECT_EQ(numLines, 11);
    EXPECT_EQ(below.sizes.size(), 0);
}

TEST(ConcurrentPoolAllocator, takesTheSizeOfItsFirstRequest) {
    TestAllocator below;
    ConcurrentPoolAllocator allocator(&below);
    void* const first = allocator.allocate(40);
    allocator.deallocate(first);
    // The 40 bytes were rounded up to 48, so the same block serves both.
    EXPECT_EQ(allocator.allocate(48), first);
    void* const large = allocator.allocate(49);
    // The pool's chunk and the large block.
    EXPECT_EQ(below.numBlocks, 2);
    allocator.deallocate(large);
    EXPECT_EQ(below.numBlocks, 1);
}

// Threads fill blocks, exchange them and free each other's, while some reserve more: no block is ever in two hands.
TEST(ConcurrentPools, handEachBlockToOneThread) {
    constexpr size_t SIZE = 64;
    TestAllocator below;
    ConcurrentMultipoolAllocator multipool(10, &below);
    // Draws its chunks from the multipool, so the second pass tries both at once.
    ConcurrentPoolAllocator pool(&multipool);
    for (qorma::Allocator* allocator : std::initializer_list<qorma::Allocator*>{&multipool, &pool}) {
        const auto filledBlock = [&](int value) { return std::memset(allocator->allocate(SIZE), value, SIZE); };
        std::atomic<void*> exchanged = filledBlock(0);
        std::vector<std::thread> threads;
        for (int thread = 0; thread < 10; ++thread) {  // more than there are free lists
            threads.emplace_back([&, thread] {
                for (int round = 0; round < 5000; ++round) {
                    void* const own = filledBlock(thread + round);
                    auto* const other = static_cast<unsigned char*>(exchanged.exchange(own));
                    // Each block is filled with one value, so mixed bytes would mean that two
                    // threads had it at the same time.
                    EXPECT_EQ(std::count(other, other + SIZE, other[0]), SIZE);
                    allocator->deallocate(other);
                    if (round % 1000 == 0) multipool.reserveCapacity(SIZE, 50);
                    if (round % 1000 == 1) allocator->deallocate(allocator->allocate(10'000));
                }
            });
        }
        for (std::thread& thread : threads) thread.join();
        allocator->deallocate(exchanged);
    }
    // Each pass fills 50,001 blocks but holds at most 11 of them at once, so reuse keeps the
    // number drawn from below small.
    EXPECT_LT(below.numBlocks, 100);
}

}  // namespace
}  // namespace Tarnwell::qenma
