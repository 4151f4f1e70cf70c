/*
 * Checks how the pool grows, resets and reuses its objects, and that it destroys them at its end
 * even if they were not given back. The creators count or share something outside the pool, which
 * shows how many objects exist.
 */
#include "qencc_objectpool.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

namespace Tarnwell::qencc {
namespace {

TEST(ObjectPool, reusesObjectsAfterAReset) {
    int numCreated = 0;
    ObjectPool<std::string> pool([&] { return "new " + std::to_string(++numCreated); },
                                 [](std::string* text) { text->clear(); });
    std::string* const first = pool.getObject();
    EXPECT_EQ(*first, "new 1");
    pool.releaseObject(first);
    EXPECT_EQ(pool.getShared().get(), first);
    qenma::Factory<std::string>& factory = pool;
    factory.deleteObject(factory.createObject());
    EXPECT_EQ(pool.getObject(), first);
    EXPECT_EQ(*first, "");

    // One object is out already and none is free. The next growths add 2, 4 and 8 objects, so the
    // total goes from 1 to 3, 7 and 15, and changes only when the free ones are used up.
    for (const int expected : {3, 3, 7, 7, 7, 7, 15}) {
        pool.getObject();
        EXPECT_EQ(numCreated, expected);
    }
}

TEST(ObjectPool, destroysWhatIsStillHandedOut) {
    const auto token = std::make_shared<int>();
    {
        ObjectPool<std::shared_ptr<int>> pool([&] { return token; }, [](auto*) {}, 5);
        pool.getObject();
        // The token itself and the five copies made by one growth, of which four were never handed
        // out.
        EXPECT_EQ(token.use_count(), 6);
    }
    EXPECT_EQ(token.use_count(), 1);
}

TEST(ObjectPool, givesAnObjectToOneThreadAtATime) {
    struct Counter {
        int& total;
        int value = 0;
        ~Counter() { total += value; }
    };
    int total = 0;
    {
        ObjectPool<Counter> pool([&] { return Counter{total}; });
        std::vector<std::thread> threads;
        for (int i = 0; i < 10; ++i) {  // more than the pool has free lists
            threads.emplace_back([&] {
                for (int round = 0; round < 10'000; ++round) {
                    const std::shared_ptr<Counter> shared = pool.getShared();
                    Counter* const own = pool.getObject();
                    // Plain increments, which would race if two threads had the same object.
                    // Nothing resets the value, so the destructors add up 10 threads * 10,000
                    // rounds * 2.
                    ++shared->value;
                    ++own->value;
                    pool.releaseObject(own);
                }
            });
        }
        for (std::thread& thread : threads) thread.join();
    }
    EXPECT_EQ(total, 200'000);
}

}  // namespace
}  // namespace Tarnwell::qencc
