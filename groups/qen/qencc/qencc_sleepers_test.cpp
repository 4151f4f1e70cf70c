#include "qencc_sleepers.h"

#include <gtest/gtest.h>

#include <thread>

#include "qormt_latch.h"

using namespace Tarnwell;

// The one who is woken has just found something else: the other must not sleep on.
TEST(Sleepers, passOnAWakeUpThatTheyDoNotNeed) {
    qencc::Sleepers sleepers;
    qormt::Latch isCounted(1);
    std::atomic<bool> isThere{false};
    std::thread other([&] {
        int numLooks = 0;
        sleepers.waitUntil([&] {
            const bool isFound = isThere;
            if (++numLooks == 2) isCounted.arrive();
            return isFound;
        });
    });
    isCounted.wait();
    int numLooks = 0;
    sleepers.waitUntil([&] {
        if (++numLooks == 1) return false;
        isThere = true;
        sleepers.wakeOne();
        return true;
    });
    other.join();
    EXPECT_EQ(numLooks, 2);
}
