#include "zrkapi_positionindex.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(PositionIndex, findsTheFirstPositionOfEveryKeyWhileItGrows) {
    PositionIndex index;
    const auto keyOf = [](uint64_t number) { return number * number << 40 | number; };
    for (int i = 0; i < 1000; ++i) {
        EXPECT_EQ(index.find(keyOf(i)), PositionIndex::NONE);
        index.insert(keyOf(i), i);
        index.insert(keyOf(i), 7);
    }
    for (int i = 0; i < 1000; ++i) EXPECT_EQ(index.find(keyOf(i)), i);
}
