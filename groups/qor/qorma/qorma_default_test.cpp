/*
 * Tests the two heap allocators, the rules for changing the default and the global allocator, and
 * a vector that draws from an allocator of its own. Default and global belong to the whole
 * process, so a test that changes one puts it back before its local allocators go away.
 */
#include "qorma_default.h"

#include <gtest/gtest.h>

#include <vector>

#include "qorma_stdallocator.h"

using namespace Tarnwell::qorma;

namespace {

// Counts the blocks taken and not yet given back.
struct CountingAllocator : Allocator {
    int d_blocks = 0;
    void* allocate(size_t size) override {
        ++d_blocks;
        return ::operator new(size);
    }
    void deallocate(void* address) override {
        --d_blocks;
        ::operator delete(address);
    }
};

}  // namespace

TEST(Heap, takesNothingForNothing) {
    for (Allocator* allocator : {static_cast<Allocator*>(&NewDeleteAllocator::singleton()),
                                 static_cast<Allocator*>(&MallocFreeAllocator::singleton())}) {
        EXPECT_EQ(allocator->allocate(0), nullptr);
        allocator->deallocate(nullptr);
        void* block = allocator->allocate(100);
        EXPECT_NE(block, nullptr);
        allocator->deallocate(block);
    }
}

// Needs a process in which nobody has asked for the default before, or the first assertion fails.
TEST(Default, isFixedByItsFirstUse) {
    CountingAllocator early, late;
    ASSERT_EQ(Default::setDefaultAllocator(&early), 0);
    EXPECT_EQ(Default::allocator(nullptr), &early);
    // An allocator that is passed in goes before the default.
    EXPECT_EQ(Default::allocator(&late), &late);
    EXPECT_EQ(Default::setDefaultAllocator(&late), -1);
    EXPECT_EQ(Default::defaultAllocator(), &early);
    // Goes past the lock, as the default would otherwise still point to early after the test.
    Default::setDefaultAllocatorRaw(&NewDeleteAllocator::singleton());
    EXPECT_EQ(Default::defaultAllocator(), &NewDeleteAllocator::singleton());
}

TEST(Global, canBeExchangedAtAnyTime) {
    CountingAllocator other;
    EXPECT_EQ(Default::globalAllocator(), &NewDeleteAllocator::singleton());
    EXPECT_EQ(Default::setGlobalAllocator(&other), &NewDeleteAllocator::singleton());
    EXPECT_EQ(Default::globalAllocator(), &other);
    // Returns the one set above and, with null, restores the fallback before other is gone.
    EXPECT_EQ(Default::setGlobalAllocator(nullptr), &other);
}

TEST(StdAllocator, drawsTheElementsFromItsAllocator) {
    CountingAllocator allocator;
    {
        std::vector<int, StdAllocator<int>> numbers(&allocator);
        // The ten elements go into one block, which the vector gives back at the end of the scope.
        numbers.assign(10, 1);
        EXPECT_EQ(allocator.d_blocks, 1);
    }
    EXPECT_EQ(allocator.d_blocks, 0);
}
