/*
 * Checks with numbered, move-only items that they come out in the order they went in, also after
 * takeAll().
 */
#include "qencc_fifo.h"

#include <gtest/gtest.h>

#include <memory>

using Fifo = Tarnwell::qencc::Fifo<std::unique_ptr<int>>;

TEST(Fifo, keepsTheOrderHoweverItIsFilledAndEmptied) {
    Fifo fifo;
    int numPushed = 0, numTaken = 0;
    for (const int numMore : {1, 3, 5000, 2, 0, 1}) {
        for (int i = 0; i < numMore; ++i) fifo.push(std::make_unique<int>(numPushed++));
        // Takes one more than half, so the round of 5000 leaves 2500 behind and the next items
        // arrive while older ones wait.
        for (int i = 0; i <= numMore / 2 && !fifo.isEmpty(); ++i) EXPECT_EQ(*fifo.takeFirst(), numTaken++);
        EXPECT_EQ(fifo.size(), numPushed - numTaken);
    }
    Fifo all = fifo.takeAll();
    EXPECT_TRUE(fifo.isEmpty());
    fifo.push(std::make_unique<int>(-1));
    while (!all.isEmpty()) EXPECT_EQ(*all.takeFirst(), numTaken++);
    EXPECT_EQ(numTaken, numPushed);
    EXPECT_EQ(*fifo.takeFirst(), -1);
}
