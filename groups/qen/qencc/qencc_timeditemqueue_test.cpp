/*
 * Checks the order in which items fall due, the handles that reach them, and the limits of both. A
 * handle holds the slot's number plus one in its low bits and a count of uses above them, so the
 * number of index bits given to a queue decides how many items fit and how soon the count wraps.
 * The last tests compare the queue with a sorted model, call it from the destructors of its items,
 * and use it from several threads.
 */
#include "qencc_timeditemqueue.h"

#include <gmock/gmock.h>

#include <atomic>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <thread>

using namespace Tarnwell;
using qors::TimeInterval;
using testing::ElementsAre;

namespace {

using Queue = qencc::TimedItemQueue<std::string>;

std::vector<std::string> popNames(Queue& queue, const TimeInterval& time, int maxItems = 100) {
    std::vector<Queue::Item> items;
    queue.popExpired(time, maxItems, &items);
    std::vector<std::string> names;
    for (const Queue::Item& item : items) names.push_back(item.data);
    return names;
}

}  // namespace

TEST(TimedItemQueue, givesWhatIsDueInTheOrderOfTimeAndArrival) {
    Queue queue(8);
    bool earliest = false;
    const int c = queue.add({3, 0}, "c", 0, &earliest);
    EXPECT_TRUE(earliest);
    (void)queue.add({2, 5}, "b1", 0, &earliest);
    EXPECT_TRUE(earliest);
    int length = 0;
    (void)queue.add({2, 5}, "b2", 0, &earliest, &length);
    EXPECT_FALSE(earliest);
    EXPECT_EQ(length, 3);
    (void)queue.add({2, 5}, "b3");
    (void)queue.add({9, 0}, "late");
    // An update takes the item out and puts it in again, so "c" now stands behind "b3", which has
    // the same time, but keeps its handle.
    EXPECT_EQ(queue.update(c, 0, {2, 5}, &earliest), 0);
    EXPECT_FALSE(earliest);

    EXPECT_THAT(popNames(queue, {2, 4}), ElementsAre());
    EXPECT_THAT(popNames(queue, {2, 5}, 2), ElementsAre("b1", "b2"));
    std::vector<Queue::Item> items;
    TimeInterval next;
    queue.popExpired({5, 0}, 100, &items, &length, &next);
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[1].data, "c");
    EXPECT_EQ(items[1].handle, c);
    EXPECT_EQ(length, 1);
    EXPECT_EQ(next, TimeInterval(9, 0));
    // Appends to the two items that are already there.
    queue.removeAll(&items);
    EXPECT_EQ(items.back().data, "late");
    EXPECT_EQ(queue.length(), 0);
}

TEST(TimedItemQueue, reachesAnItemOnlyByItsHandleAndKey) {
    Queue queue(8);
    const int first = queue.add({1, 0}, "first", 7), second = queue.add({2, 0}, "second", 8);
    // With 8 index bits the first handle is 257. Adding 256 gives 513, the same slot with the next
    // count of uses. For 0 and -1 the slot number computed lies beyond the two slots in use.
    for (auto [handle, key] : {std::pair<int, uint64_t>{first, 8}, {second, 7}, {0, 7}, {-1, 7}, {first + 256, 7}}) {
        EXPECT_EQ(queue.update(handle, key, {5, 0}), 1) << handle;
        EXPECT_EQ(queue.remove(handle, key), 1) << handle;
    }
    Queue::Item item;
    TimeInterval next;
    EXPECT_EQ(queue.remove(first, 7, nullptr, &next, &item), 0);
    EXPECT_EQ(item.data, "first");
    EXPECT_EQ(next, TimeInterval(2, 0));
    EXPECT_EQ(queue.remove(first, 7), 1);
    EXPECT_EQ(popNames(queue, {2, 0}).size(), 1u);
    EXPECT_EQ(queue.update(second, 8, {5, 0}), 1);
}

TEST(TimedItemQueue, refusesWhatDoesNotFit) {
    Queue queue(8);
    int handle = 0;
    // 2^8 - 2 items fit. The index bits 0 and 255 are left out, so -1, which has all bits set,
    // can't be a handle.
    for (int i = 0; i < 254; ++i) ASSERT_NE(handle = queue.add({i, 0}, ""), -1);
    EXPECT_EQ(queue.add({1, 0}, ""), -1);
    EXPECT_EQ(queue.remove(handle), 0);
    EXPECT_NE(queue.add({1, 0}, ""), -1);
}

TEST(TimedItemQueue, givesHandlesThatTurnNegativeAndStillWork) {
    Queue queue(17);
    int negative = 0;
    for (int i = 0; i < 40'000; ++i) {
        const int handle = queue.add({1, 0}, "");
        // One slot serves all rounds. The count has 15 bits and skips 0, so it starts again at 1
        // after 32,767 uses. It sets the sign bit from 16,384 on, which makes 16,384 handles
        // negative.
        ASSERT_TRUE(handle != -1 && (handle & ~0x1ffff) != 0) << handle;
        negative += handle < 0;
        ASSERT_EQ(queue.update(handle, 0, {2, 0}), 0);
        ASSERT_EQ(queue.remove(handle), 0);
        ASSERT_EQ(queue.remove(handle), 1);
    }
    EXPECT_GT(negative, 10'000);
}

TEST(TimedItemQueue, staysInOrderWhateverLeavesIt) {
    qencc::TimedItemQueue<int> queue(17);
    // The number grows with arrival, so this key sorts items with equal times as the queue must.
    std::multimap<std::pair<TimeInterval, int>, int> expected;  // (time, number) to handle
    std::mt19937 random(1);
    for (int number = 0; number < 5000; ++number) {
        const TimeInterval time(random() % 100, 0);
        expected.emplace(std::pair(time, number), queue.add(time, number));
        if (number % 3 == 0) {
            const auto victim = std::next(expected.begin(), random() % expected.size());
            ASSERT_EQ(queue.remove(victim->second), 0);
            expected.erase(victim);
        }
    }
    std::vector<qencc::TimedItemQueue<int>::Item> items;
    queue.removeAll(&items);
    ASSERT_EQ(items.size(), expected.size());
    auto next = expected.begin();
    for (const auto& item : items) EXPECT_EQ(item.data, next++->first.second);
}

TEST(TimedItemQueue, destroysItemsWithNoLockHeld) {
    struct Nosy {
        qencc::TimedItemQueue<std::shared_ptr<Nosy>>* queue;
        // Locks the queue's mutex, so an item destroyed while the queue holds it would make the
        // thread lock it twice.
        ~Nosy() { queue->length(); }
    };
    qencc::TimedItemQueue<std::shared_ptr<Nosy>> queue(8);
    const auto add = [&] { return queue.add({1, 0}, std::shared_ptr<Nosy>(new Nosy{&queue})); };
    EXPECT_EQ(queue.remove(add()), 0);
    (void)add();
    queue.popExpired({1, 0}, 1, nullptr);
    (void)add();
    // Also leaves no item whose destructor would call a queue that is being destroyed.
    queue.removeAll();
    EXPECT_EQ(queue.length(), 0);
}

TEST(TimedItemQueue, losesAndDoublesNothingBetweenThreads) {
    qencc::TimedItemQueue<int> queue(10);
    std::atomic<int> added{0}, taken{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            std::vector<qencc::TimedItemQueue<int>::Item> due;
            for (int round = 0; round < 2000; ++round) {
                const int handle = queue.add({round % 7, 0}, round);
                if (handle != -1) ++added;
                if (round % 2 == 0) queue.popExpired({3, 0}, 2, &due);
                // The item may have been popped already, and then it counts in somebody's buffer
                // instead. Items due at 4, 5 or 6 leave only here, so the 1022 places can run out;
                // the -1 that add() then gives is refused by remove().
                if (round % 3 == 0 && queue.remove(handle) == 0) ++taken;
            }
            taken += static_cast<int>(due.size());
        });
    }
    for (std::thread& thread : threads) thread.join();
    // An added item was popped, removed or is still there, and exactly one of these.
    EXPECT_EQ(taken + queue.length(), added);
}
