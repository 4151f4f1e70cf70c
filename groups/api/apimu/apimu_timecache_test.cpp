/*
 * Checks that two threads get the same cache, that its time advances, and that it ends with its
 * last holder.
 */
#include "apimu_timecache.h"

#include <gtest/gtest.h>

#include <thread>

#include "qors_systemtime.h"

namespace Tarnwell::apimu {
namespace {

TEST(TimeCache, isOneForAllAndFollowsTheClock) {
    std::shared_ptr<const TimeCache> cache, other;
    const qors::TimeInterval before = qors::SystemTime::nowRealtimeClock();
    // Either thread may be the first to ask, so this also tries the lock around the creation.
    std::thread thread([&] { other = TimeCache::instance(); });
    cache = TimeCache::instance();
    thread.join();
    EXPECT_EQ(cache, other);

    // Read before the clock itself, so it can't be later.
    const int64_t first = cache->nowMs();
    const qors::TimeInterval firstTime = cache->now();
    EXPECT_LE(first, TimeCache::currentMs());
    EXPECT_LE(before, firstTime);
    EXPECT_LE(firstTime, qors::SystemTime::nowRealtimeClock());
    while (cache->nowMs() == first || cache->now() == firstTime) std::this_thread::yield();
    EXPECT_GT(cache->nowMs(), first);

    // A weak pointer sees the end without delaying it.
    const std::weak_ptr<const TimeCache> ended = cache;
    cache.reset();
    other.reset();
    EXPECT_TRUE(ended.expired());
    EXPECT_GE(TimeCache::instance()->nowMs(), first);
}

}  // namespace
}  // namespace Tarnwell::apimu
