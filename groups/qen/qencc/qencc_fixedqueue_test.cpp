/*
 * Tests the index manager alone in one thread, where each result is exact, and then the queue
 * built on it, with threads that wait for each other. The push() and pop() helpers reserve and
 * commit in one go; a test that needs a moment between the two calls the manager directly.
 */
#include "qencc_fixedqueue.h"

#include <gmock/gmock.h>

#include <sstream>
#include <thread>
#include <vector>

#include "qors_assert.h"

using namespace Tarnwell;
using qencc::FixedQueue;
using qencc::FixedQueueIndexManager;
using testing::HasSubstr;

namespace {

// Gives the result of the reservation, and commits only when that is 0: otherwise there is no cell
// to commit.
int push(FixedQueueIndexManager& indexes) {
    uint32_t generation = 0, index = 0;
    const int result = indexes.reservePushIndex(&generation, &index);
    if (result == 0) indexes.commitPushIndex(generation, index);
    return result;
}

int pop(FixedQueueIndexManager& indexes) {
    uint32_t generation = 0, index = 0;
    const int result = indexes.reservePopIndex(&generation, &index);
    if (result == 0) indexes.commitPopIndex(generation, index);
    return result;
}

}  // namespace

TEST(FixedQueueIndexManager, handsOutCellsRoundByRound) {
    FixedQueueIndexManager indexes(2);
    EXPECT_EQ(pop(indexes), 1);
    EXPECT_EQ(push(indexes), 0);
    EXPECT_EQ(push(indexes), 0);
    EXPECT_EQ(push(indexes), 1);
    EXPECT_EQ(indexes.length(), 2u);
    EXPECT_EQ(pop(indexes), 0);
    // Index starts at 7 so that the 0 below must come from the call. Two pushes came before, so
    // this one has the combined index 2, which is generation 1, index 0 for a capacity of 2.
    uint32_t generation = 0, index = 7;
    EXPECT_EQ(indexes.reservePushIndex(&generation, &index), 0);
    EXPECT_EQ(generation, 1u);
    EXPECT_EQ(index, 0u);
    // A queue that is disabled meanwhile still counts this one.
    indexes.disable();
    indexes.commitPushIndex(generation, index);
    EXPECT_EQ(push(indexes), -1);
    EXPECT_EQ(indexes.length(), 2u);
    EXPECT_EQ(pop(indexes), 0);
    EXPECT_EQ(pop(indexes), 0);
    EXPECT_EQ(pop(indexes), 1);
    indexes.enable();
    EXPECT_EQ(push(indexes), 0);
}

TEST(FixedQueueIndexManager, startsAgainAfterItsLastGeneration) {
    // Combined indexes run from 0 to 5 only. Two turns of the outer loop use 3 + 4 = 7 of them, so
    // the start shifts by one each time and the wrap meets every fill level.
    FixedQueueIndexManager indexes(3, 2);
    for (int i = 0; i < 100; ++i) {
        for (int length = 1; length <= 3; ++length) {
            ASSERT_EQ(push(indexes), 0) << i;
            ASSERT_EQ(indexes.length(), length) << i;
        }
        ASSERT_EQ(push(indexes), 1) << i;
        for (int length = 2; length >= 0; --length) {
            ASSERT_EQ(pop(indexes), 0) << i;
            ASSERT_EQ(indexes.length(), length) << i;
        }
        ASSERT_EQ(pop(indexes), 1) << i;
        if (i % 2) {
            ASSERT_EQ(push(indexes), 0);
            ASSERT_EQ(pop(indexes), 0);
        }
    }
}

TEST(FixedQueueIndexManager, checksItsCapacityAndPrintsItself) {
    qors::AssertHandlerGuard guard(&qors::Assert::throwHandler);
    // Just outside the range at either end: no cells, and one more than k_MAX_CAPACITY.
    for (uint32_t capacity : {0u, (1u << 30) + 1}) {
        EXPECT_THROW(FixedQueueIndexManager{capacity}, qors::AssertTestException);
    }
    std::ostringstream text;
    FixedQueueIndexManager(2).print(text);
    // Capacity 2 allows 2^30 generations, so the highest combined index is 2^30 * 2 - 1, which
    // leaves the top bit free.
    EXPECT_THAT(text.str(), HasSubstr("\n   maxGeneration: 1073741823\nmaxCombinedIndex: 2147483647\n"));
    EXPECT_THAT(text.str(), HasSubstr("\n       0: { 0   | EMPTY   } <-- push & pop\n       1: { 0   | EMPTY   }\n"));
}

TEST(FixedQueue, takesAndGivesWhileItIsEnabled) {
    FixedQueue<std::unique_ptr<int>> queue(1);
    auto one = std::make_unique<int>(1), two = std::make_unique<int>(2);
    EXPECT_EQ(queue.tryPushBack(one), -1);
    queue.enable();
    EXPECT_EQ(queue.tryPushBack(one), 0);
    EXPECT_EQ(queue.tryPushBack(two), 1);
    EXPECT_NE(two, nullptr);
    // The queue is still full, so this push can succeed only after the popFront() below, whichever
    // thread runs first.
    std::thread pusher([&] { EXPECT_EQ(queue.pushBack(std::move(two)), 0); });
    std::unique_ptr<int> item;
    EXPECT_EQ(queue.popFront(&item), 0);
    EXPECT_EQ(*item, 1);
    pusher.join();
    // Full again, with item 2: the push is refused whether it is already waiting at disable() or
    // starts later.
    std::thread refused([&] { EXPECT_EQ(queue.pushBack(std::make_unique<int>(3)), -1); });
    queue.disable();
    refused.join();
    EXPECT_EQ(queue.popFront(&item), 0);
    EXPECT_EQ(*item, 2);
    EXPECT_EQ(queue.popFront(&item), 1);
}

TEST(FixedQueue, losesAndDoublesNothingBetweenThreads) {
    for (uint32_t capacity : {1, 2, 100}) {
        FixedQueue<int> queue(capacity);
        queue.enable();
        std::atomic<int64_t> pushed{0}, popped{0};
        std::vector<std::thread> threads;
        for (int i = 0; i < 3; ++i) {
            threads.emplace_back([&] {
                // Numbers start at 1, as a lost or doubled 0 wouldn't show in the sums. Popped may
                // run ahead of pushed for a moment, so the two are compared only after the threads
                // have ended.
                for (int number = 1; queue.pushBack(number) == 0; ++number) pushed += number;
            });
            threads.emplace_back([&] {
                for (int item = 0; queue.popFront(&item) == 0;) popped += item;
            });
        }
        while (popped < 10'000'000) std::this_thread::yield();
        queue.disable();
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(pushed, popped);
        EXPECT_EQ(queue.length(), 0);
    }
}
