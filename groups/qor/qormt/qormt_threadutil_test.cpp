/*
 * Tests thread creation, priorities, sleeping and ThreadGroup with real threads. The threads write
 * to locals of the test by reference, so a join comes before those are read; it also makes the
 * writes visible. Checks of bad arguments install a throwing assert handler, since the usual one
 * would end the process.
 */
#include "qormt_threadutil.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <memory>

#include "qormt_threadgroup.h"
#include "qors_assert.h"

using namespace Tarnwell;
using qormt::ThreadAttributes;
using qormt::ThreadUtil;

TEST(ThreadUtil, startsThreadsAsTheirAttributesSay) {
    ThreadAttributes attributes;
    attributes.threadName = "a name of 20 letters";
    // Below MIN_STACK_SIZE, so the thread gets 16384.
    attributes.stackSize = 1000;
    attributes.guardSize = 8192;
    // Sends start() through setSchedule() with SCHED_OTHER and no priority of its own.
    attributes.inheritSchedule = false;
    std::string name;
    size_t stackSize = 0;
    ThreadUtil::Handle handle{};
    const auto look = [&] {
        ThreadUtil::getThreadName(&name);
        pthread_attr_t actual;
        pthread_getattr_np(pthread_self(), &actual);
        pthread_attr_getstacksize(&actual, &stackSize);
        pthread_attr_destroy(&actual);
    };
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // which need more stack
    ASSERT_EQ(ThreadUtil::create(&handle, attributes, look), 0);
    ThreadUtil::join(handle);
    // The 15 characters that a thread name can hold.
    EXPECT_EQ(name, "a name of 20 le");
    EXPECT_EQ(stackSize, 16384u);
#endif

    attributes.threadName.clear();
    attributes.stackSize = ThreadAttributes::UNSET_SIZE;
    // Counts only because the attribute is unset, and applies to the whole process.
    qormt::Configuration::setDefaultThreadStackSize(1 << 20);
    ASSERT_EQ(ThreadUtil::create(&handle, attributes, look), 0);
    ThreadUtil::join(handle);
    EXPECT_EQ(stackSize, size_t{1 << 20});
}

TEST(ThreadUtil, destroysTheFunctionWhenThereIsNoThread) {
    ThreadAttributes attributes;
    attributes.inheritSchedule = false;
    attributes.schedulingPolicy = ThreadAttributes::e_SCHED_FIFO;
    // Outside the range of SCHED_FIFO, so creation fails whatever rights the process has.
    attributes.schedulingPriority = 12345;
    auto captured = std::make_shared<int>();
    ThreadUtil::Handle handle{};
    EXPECT_NE(ThreadUtil::create(&handle, attributes, [captured] {}), 0);
    // Only the local pointer is left: start() destroyed its record, and the copies in between went
    // with the call.
    EXPECT_EQ(captured.use_count(), 1);
}

TEST(ThreadUtil, returnsWhatTheThreadFunctionReturns) {
    int number = 0;
    ThreadUtil::Handle handle{};
    const auto increment = [](void* userData) -> void* {
        ++*static_cast<int*>(userData);
        return userData;
    };
    ASSERT_EQ(ThreadUtil::create(&handle, ThreadAttributes(), increment, &number), 0);
    void* result = nullptr;
    // ThreadUtil::join() discards the thread's result, so this test joins natively.
    pthread_join(handle, &result);
    EXPECT_EQ(result, &number);
    EXPECT_EQ(number, 1);
}

TEST(ThreadUtil, leavesSignalsToTheApplication) {
    sigset_t before, inside, after;
    // With a null set this only reads the mask.
    pthread_sigmask(SIG_SETMASK, nullptr, &before);
    ThreadUtil::Handle handle{};
    ASSERT_EQ(ThreadUtil::createWithSignalsBlocked(&handle, ThreadAttributes(),
                                                   [&] { pthread_sigmask(SIG_SETMASK, nullptr, &inside); }),
              0);
    ThreadUtil::join(handle);
    pthread_sigmask(SIG_SETMASK, nullptr, &after);
    for (int signal : {SIGINT, SIGTERM, SIGUSR1}) {
        EXPECT_TRUE(sigismember(&inside, signal)) << signal;
        // The caller's mask is as before, because SignalBlock restores it.
        EXPECT_EQ(sigismember(&after, signal), sigismember(&before, signal)) << signal;
    }
    EXPECT_FALSE(sigismember(&inside, SIGSEGV));
}

TEST(ThreadUtil, convertsPriorities) {
    const int least = ThreadUtil::getMinSchedulingPriority(ThreadAttributes::e_SCHED_FIFO);
    const int most = ThreadUtil::getMaxSchedulingPriority(ThreadAttributes::e_SCHED_FIFO);
    EXPECT_EQ(ThreadUtil::convertToSchedulingPriority(ThreadAttributes::e_SCHED_FIFO, 0.0), least);
    // With 1 and 99 both sides are 50. An odd sum would differ: the conversion rounds the half up,
    // the integer division down.
    EXPECT_EQ(ThreadUtil::convertToSchedulingPriority(ThreadAttributes::e_SCHED_FIFO, 0.5), (least + most) / 2);
    EXPECT_EQ(ThreadUtil::convertToSchedulingPriority(ThreadAttributes::e_SCHED_FIFO, 1.0), most);
    qors::AssertHandlerGuard guard(&qors::Assert::throwHandler);
    // One past e_SCHED_DEFAULT, which is 3.
    EXPECT_THROW(ThreadUtil::convertToSchedulingPriority(4, 0.5), qors::AssertTestException);
    EXPECT_THROW(ThreadUtil::convertToSchedulingPriority(0, 1.5), qors::AssertTestException);
    // One byte below MIN_STACK_SIZE.
    EXPECT_THROW(qormt::Configuration::setDefaultThreadStackSize(16383), qors::AssertTestException);
}

TEST(ThreadUtil, sleepsOnEitherClock) {
    using qors::SystemTime;
    const qors::TimeInterval start = SystemTime::nowMonotonicClock(), moment(0, 1'000'000);
    EXPECT_EQ(ThreadUtil::microSleep(1'000'000, -1), 0);  // no time at all
    EXPECT_EQ(ThreadUtil::sleepUntil(start + moment, true, qors::SystemClockType::e_MONOTONIC), 0);
    EXPECT_GE(SystemTime::nowMonotonicClock(), start + moment);
    // The negative time returns before the system call; five seconds after the epoch is passed to
    // it and is already over.
    for (const qors::TimeInterval& past : {qors::TimeInterval(-5, 0), qors::TimeInterval(5, 0)}) {
        EXPECT_EQ(ThreadUtil::sleepUntil(past), 0);
    }
}

TEST(ThreadGroup, joinsItsThreads) {
    qormt::ThreadGroup group;
    // Atomic, as the three threads may increment it at once.
    std::atomic<int> ran{0};
    for (int i = 0; i < 3; ++i) {
        ThreadUtil::Handle handle{};
        ASSERT_EQ(ThreadUtil::create(&handle, ThreadAttributes(), [&] { ++ran; }), 0);
        group.addThread(handle);
    }
    EXPECT_EQ(group.numThreads(), 3);
    group.joinAll();
    EXPECT_EQ(ran, 3);
    // joinAll() emptied the list, so the destructor has nothing to detach.
    EXPECT_EQ(group.numThreads(), 0);
}
