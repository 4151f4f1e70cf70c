/*
 * Checks the order of the list, the handles that outlive their place in it, and its use by several
 * threads. A node is shared by the list and its handles, so its data stay readable after removal,
 * while update() and remove() then give 1.
 */
#include "qencc_skiplist.h"

#include <gmock/gmock.h>

#include <string>
#include <thread>

using testing::ElementsAre;
using List = Tarnwell::qencc::SkipList<int, std::string>;

namespace {

std::vector<std::string> takeAll(List* list) {
    std::vector<std::string> result;
    for (const auto& [key, node] : list->removeAll()) result.push_back(node->data);
    return result;
}

}  // namespace

TEST(SkipList, keepsEqualKeysInTheOrderInWhichTheyCame) {
    List list;
    bool isNewFront = false;
    list.add(5, "a", &isNewFront);
    EXPECT_TRUE(isNewFront);
    const List::NodeHandle b = list.add(5, "b", &isNewFront);
    EXPECT_FALSE(isNewFront);
    list.add(5, "c");
    const List::NodeHandle d = list.add(9, "d");
    // Goes in at the lower bound of 5, before "a", which makes the order d, a, b, c. Moving "b" to
    // 7 then puts it last.
    EXPECT_EQ(list.update(d, 5, &isNewFront), 0);  // but moved ones go first
    EXPECT_TRUE(isNewFront);
    EXPECT_EQ(list.update(b, 7, &isNewFront), 0);
    EXPECT_FALSE(isNewFront);
    EXPECT_EQ(list.front(), d);
    EXPECT_EQ(list.frontKey(), 5);
    EXPECT_EQ(list.length(), 4);
    EXPECT_THAT(takeAll(&list), ElementsAre("d", "a", "c", "b"));
}

TEST(SkipList, keepsRemovedNodesForTheirHandles) {
    List list;
    const List::NodeHandle node = list.add(1, "a");
    EXPECT_EQ(list.remove(node), 0);
    EXPECT_EQ(list.remove(node), 1);
    EXPECT_EQ(list.update(node, 2), 1);
    EXPECT_EQ(node->data, "a");
    EXPECT_EQ(list.front(), nullptr);
    EXPECT_EQ(list.frontKey(), std::nullopt);
    EXPECT_TRUE(list.removeAll().empty());

    const List::NodeHandle other = list.add(1, "b");
    // The returned nodes are destroyed at the end of this statement, which leaves the handle as
    // the only owner below.
    EXPECT_EQ(list.removeAll().size(), 1);
    EXPECT_EQ(list.remove(other), 1);
    EXPECT_EQ(other.use_count(), 1);
}

TEST(SkipList, servesManyThreads) {
    List list;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread) {
        threads.emplace_back([&list, thread] {
            for (int i = 0; i < 2000; ++i) {
                const List::NodeHandle node = list.add(i * thread % 100, "x");
                // Another thread may remove this node between the two calls. Then update() gives
                // 1, which is fine here.
                if (const List::NodeHandle first = list.front()) list.update(first, i % 100);
                if (i % 2) {
                    // Only the thread that added a node removes it, and a move by another thread
                    // keeps it listed, so this must succeed.
                    EXPECT_EQ(list.remove(node), 0);
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(list.removeAll().size(), 4000);
}
