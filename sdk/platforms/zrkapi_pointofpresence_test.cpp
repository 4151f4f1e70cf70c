/*
 * Checks that a list snapshot survives later changes, and that both directions of the map keep
 * their first entry and are erased independently.
 */
#include "zrkapi_pointofpresence.h"

#include <gtest/gtest.h>

using namespace Tarnwell;

TEST(PointOfPresenceIdList, leavesSnapshotsAsTheyAre) {
    PointOfPresenceIdList list;
    EXPECT_TRUE(list.isEmpty());
    list.add("a");
    const auto before = list.list();
    list.add("a");
    list.add("b");
    EXPECT_EQ(*before, std::vector<PointOfPresenceId>{"a"});
    EXPECT_EQ(list.list()->size(), 3u);
    // Both copies of "a" go at once: three entries become one.
    list.remove("a");
    EXPECT_EQ(*list.list(), std::vector<PointOfPresenceId>{"b"});
}

TEST(PointOfPresenceIdMap, keepsTheFirstEntryOfEachDirection) {
    PointOfPresenceIdMap map;
    const ConnectionContext first(0, 5), second(1, 7);
    map.add("router", first);
    map.add("router", second);
    EXPECT_EQ(map.findConnection("router"), first);
    EXPECT_EQ(map.findId(second), "router");
    EXPECT_EQ(map.findId({0, 6}), std::nullopt);

    // Removes the id's entry although that led to the first connection, which still finds the id.
    map.remove("router", second);
    EXPECT_EQ(map.findConnection("router"), std::nullopt);
    EXPECT_EQ(map.findId(first), "router");
    EXPECT_EQ(map.numIds(), 0);
}
