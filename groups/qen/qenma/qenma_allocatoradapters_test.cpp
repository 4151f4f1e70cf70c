/*
 * Checks that one adapter rounds sizes up before passing them on, and that the other serialises
 * requests and releases its mutex even when the allocator below throws. The sizes that
 * TestAllocator records show what reached it.
 */
#include "qenma_allocatoradapters.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "qenma_testallocator.h"

namespace Tarnwell::qenma {
namespace {

TEST(AligningAllocator, asksForMultiplesOfTheAlignment) {
    // Alignment 64 counts as 16, so 17 becomes (17 + 15) & ~15 = 32.
    struct {
        size_t alignment, size, expected;
    } cases[] = {{8, 9, 16}, {8, 8, 8}, {1, 5, 5}, {64, 17, 32}};
    for (const auto& c : cases) {
        TestAllocator below;
        AligningAllocator allocator(c.alignment, &below);
        allocator.deallocate(allocator.allocate(c.size));
        EXPECT_EQ(below.sizes.back(), c.expected);
        EXPECT_EQ(allocator.allocate(0), nullptr);
    }
    // Unchecked, adding the mask 7 would wrap round to 6 and ask for 0 bytes.
    EXPECT_THROW((void)AligningAllocator(8, nullptr).allocate(size_t(-1)), std::bad_alloc);
}

TEST(ConcurrentAllocatorAdapter, protectsTheAllocatorBelow) {
    TestAllocator below;
    qormt::Mutex mutex;
    ConcurrentAllocatorAdapter allocator(&mutex, &below);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&allocator] {
            for (int i = 0; i < 5000; ++i) allocator.deallocate(allocator.allocate(8));
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(below.sizes.size(), 20'000);

    below.isExhausted = true;
    EXPECT_THROW((void)allocator.allocate(8), std::bad_alloc);
    if (!mutex.tryLock()) FAIL() << "the adapter kept the mutex";
    ConcurrentAllocatorAdapter(nullptr, &below).deallocate(nullptr);
    mutex.unlock();
}

}  // namespace
}  // namespace Tarnwell::qenma
