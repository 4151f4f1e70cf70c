/*
 * Checks that a thread made without attributes runs its function and can be joined.
 */
#include "qimmt_threadutil.h"

#include <gtest/gtest.h>

using Tarnwell::qimmt::ThreadUtil;

TEST(ThreadUtil, startsAThreadThatCanBeJoined) {
    bool hasRun = false;
    ThreadUtil::Handle handle{};
    ASSERT_EQ(ThreadUtil::create(&handle, [&] { hasRun = true; }), 0);
    // The join must come before hasRun is read, as the flag is not atomic.
    EXPECT_EQ(ThreadUtil::join(handle), 0);
    EXPECT_TRUE(hasRun);
}
