#include "zrkapi_name.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

using namespace Tarnwell;

TEST(Name, equalTextsHaveOneHandle) {
    EXPECT_EQ(zrkapi_Name_findName("bid size"), nullptr);
    zrkapi_Name* const name = zrkapi_Name_create("bid size");
    EXPECT_EQ(zrkapi_Name_create(std::string("bid size").c_str()), name);
    EXPECT_EQ(zrkapi_Name_findName("bid size"), name);
    EXPECT_EQ(zrkapi_Name_duplicate(name), name);
    EXPECT_NE(zrkapi_Name_create("bid"), name);

    zrkapi_Name_destroy(name);
    EXPECT_STREQ(zrkapi_Name_string(name), "bid size");
    EXPECT_EQ(zrkapi_Name_length(name), 8u);
    EXPECT_EQ(zrkapi_Name_equalsStr(name, "bid size"), 1);
    EXPECT_EQ(zrkapi_Name_equalsStr(name, "bid sizes"), 0);
    EXPECT_EQ(zrkapi_Name_length(zrkapi_Name_create("")), 0u);
}

TEST(Name, nullIsNoName) {
    EXPECT_EQ(zrkapi_Name_create(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Name_findName(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Name_equalsStr(nullptr, "bid"), 0);
    EXPECT_EQ(zrkapi_Name_equalsStr(zrkapi_Name_create("bid"), nullptr), 0);
    EXPECT_EQ(zrkapi_Name_string(nullptr), nullptr);
    EXPECT_EQ(zrkapi_Name_length(nullptr), 0u);
}

TEST(Name, threadsThatInternTheSameTextsShareThem) {
    constexpr int count = 5000;  // the table grows meanwhile
    std::vector<std::vector<zrkapi_Name*>> names(4, std::vector<zrkapi_Name*>(count));
    std::vector<std::thread> threads;
    for (auto& mine : names) {
        threads.emplace_back([&mine] {
            for (int i = 0; i < count; ++i) mine[i] = Name("field " + std::to_string(i));
        });
    }
    for (std::thread& thread : threads) thread.join();
    for (const auto& mine : names) EXPECT_EQ(mine, names[0]);
    EXPECT_EQ(std::set<zrkapi_Name*>(names[0].begin(), names[0].end()).size(), size_t{count});
}
