#include "apimu_timecache.h"

#include <gtest/gtest.h>

#include <thread>

namespace Tarnwell::apimu {
namespace {

TEST(TimeCache, isOneForAllAndFollowsTheClock) {
    std::shared_ptr<const TimeCache> cache, other;
    std::thread thread([&] { other = TimeCache::instance(); });
    cache = TimeCache::instance();
    thread.join();
    EXPECT_EQ(cache, other);

    const int64_t first = cache->nowMs();
    EXPECT_NEAR(first, TimeCache::currentMs(), 5000);
    while (cache->nowMs() == first) std::this_thread::yield();
    EXPECT_GT(cache->nowMs(), first);

    const std::weak_ptr<const TimeCache> ended = cache;
    cache.reset();
    other.reset();
    EXPECT_TRUE(ended.expired());
    EXPECT_GE(TimeCache::instance()->nowMs(), first);
}

}  // namespace
}  // namespace Tarnwell::apimu
