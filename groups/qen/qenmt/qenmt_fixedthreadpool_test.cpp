/*
 * Checks how a fixed pool holds back callers at a full queue, what each way of ending does to
 * running and queued jobs, and whether a count of runs matches a count of accepted jobs under
 * load. Latches and semaphores bring a job to a known point before the next step, so the small
 * cases don't depend on timing. The load cases leave the timing open and compare totals once all
 * threads are joined.
 */
#include "qenmt_fixedthreadpool.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <vector>

#include "qormt_latch.h"
#include "qormt_semaphore.h"
#include "qors_assert.h"

using namespace Tarnwell;
using qenmt::FixedThreadPool;
using qormt::Latch;
using qormt::Semaphore;

TEST(FixedThreadPool, holdsBackWhoEnqueuesTooFast) {
    FixedThreadPool pool(1, 1);
    EXPECT_EQ(pool.enqueueJob([] {}), -1);
    EXPECT_EQ(pool.start(), 0);
    EXPECT_EQ(pool.start(), 0);
    Semaphore started, mayEnd;
    std::atomic<int> runs{0};
    const auto job = [&] {
        started.post();
        mayEnd.wait();
        ++runs;
    };
    EXPECT_EQ(pool.enqueueJob(job), 0);
    started.wait();
    // The only thread is held in the first job, so this one takes the single place in the queue
    // and the next try finds it full.
    EXPECT_EQ(pool.tryEnqueueJob(job), 0);
    EXPECT_EQ(pool.tryEnqueueJob(job), 1);
    std::thread waiting([&] { EXPECT_EQ(pool.enqueueJob(job), 0); });
    // One post for each of three jobs: the running one, the queued one, and the one the other
    // thread can add only when a place becomes free.
    mayEnd.post(3);
    waiting.join();
    pool.drain();
    EXPECT_EQ(runs, 3);
    EXPECT_EQ(pool.tryEnqueueJob([&] { ++runs; }), 0);
    pool.stop();
    EXPECT_EQ(runs, 4);
}

TEST(FixedThreadPool, endsInEveryWayItIsAskedTo) {
    FixedThreadPool pool(1, 5);
    for (bool runsQueuedJobs : {true, false, true}) {
        ASSERT_EQ(pool.start(), 0);
        Latch started(1);
        std::atomic<int> runs{0};
        auto captured = std::make_shared<int>();
        // Keeps the only thread busy until the pool refuses jobs, so the ending always begins with
        // a job still running.
        ASSERT_EQ(pool.enqueueJob([&] {
            started.arrive();
            while (pool.tryEnqueueJob([] {}) != -1) std::this_thread::yield();
        }),
                  0);
        started.wait();
        // The running job competes for the same five places with its empty jobs, so numQueued can
        // be anything from 0 to 5.
        int numQueued = 0;
        while (pool.tryEnqueueJob([&runs, captured] { ++runs; }) == 0) ++numQueued;
        runsQueuedJobs ? pool.stop() : pool.shutdown();
        EXPECT_EQ(runs, runsQueuedJobs ? numQueued : 0);
        // Queued jobs have let go of their captures by the time the call returns, whether they ran
        // or were destroyed.
        EXPECT_EQ(captured.use_count(), 1);
        EXPECT_EQ(pool.enqueueJob([] {}), -1);
    }
}

TEST(FixedThreadPool, canBeEndedByItsOwnJobs) {
    for (auto end : {&FixedThreadPool::drain, &FixedThreadPool::stop, &FixedThreadPool::shutdown}) {
        FixedThreadPool pool(2, 10);
        ASSERT_EQ(pool.start(), 0);
        Latch bothRun(2), ended(2);
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(pool.enqueueJob([&] {
                // Both workers are inside a job before either ends the pool; if they waited for
                // each other, the test would hang.
                bothRun.arriveAndWait();
                (pool.*end)();
                ended.arrive();
            }),
                      0);
        }
        ended.wait();
    }
}

TEST(FixedThreadPool, canBeDestroyedByItsOwnJob) {
    auto pool = std::make_unique<FixedThreadPool>(2, 10);
    ASSERT_EQ(pool->start(), 0);
    Latch queued(1), destroyed(1);
    ASSERT_EQ(pool->enqueueJob([&] {
        // Holds the destruction back until the test has made its last use of the pool pointer and
        // a second job is queued.
        queued.wait();
        pool = nullptr;
        destroyed.arrive();
    }),
              0);
    ASSERT_EQ(pool->enqueueJob([] {}), 0);
    queued.arrive();
    destroyed.wait();
}

TEST(FixedThreadPool, losesAndDoublesNoJobUnderLoad) {
    FixedThreadPool pool(3, 4);
    std::atomic<int> accepted{0}, runs{0};
    std::atomic<bool> isDone{false};
    std::vector<std::thread> producers;
    for (int i = 0; i < 3; ++i) {
        producers.emplace_back([&] {
            while (!isDone) {
                if (pool.enqueueJob([&] { ++runs; }) == 0) {
                    ++accepted;
                } else {
                    std::this_thread::yield();
                }
            }
        });
    }
    for (int round = 0; round < 20; ++round) {
        ASSERT_EQ(pool.start(), 0);
        // Each round waits for 20 more runs than it began with, so every start is followed by real
        // work before the stop.
        const int before = runs;
        while (runs < before + 20) std::this_thread::yield();
        pool.stop();
    }
    isDone = true;
    for (std::thread& producer : producers) producer.join();
    EXPECT_EQ(runs, accepted);
}

TEST(FixedThreadPool, canBeStartedAndStoppedByManyThreadsAtOnce) {
    FixedThreadPool pool(2, 4);
    std::atomic<int> accepted{0}, runs{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 100; ++round) {
                EXPECT_EQ(pool.start(), 0);
                // Another thread may stop the pool between these two calls, so a refusal is fine
                // and just isn't counted.
                if (pool.enqueueJob([&] { ++runs; }) == 0) ++accepted;
                pool.stop();
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(runs, accepted);
}

TEST(FixedThreadPool, staysStoppedWithoutThreads) {
    qormt::ThreadAttributes impossible;
    impossible.inheritSchedule = false;
    // Has an effect only because the schedule isn't inherited; no thread can be created with it.
    impossible.schedulingPriority = 12345;
    FixedThreadPool pool(impossible, 2, 1);
    EXPECT_EQ(pool.start(), -1);
    EXPECT_EQ(pool.enqueueJob([] {}), -1);
}

TEST(FixedThreadPool, checksItsNumbers) {
    qors::AssertHandlerGuard guard(&qors::Assert::throwHandler);
    for (auto [numThreads, maxNumPendingJobs] : {std::pair{0, 1}, {-1, 1}, {1, 0}, {1, -1}, {1, 0x02000000}}) {
        EXPECT_THROW(FixedThreadPool(numThreads, maxNumPendingJobs), qors::AssertTestException);
    }
}
