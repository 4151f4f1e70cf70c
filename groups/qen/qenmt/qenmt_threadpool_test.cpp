/*
 * Tests the pool from outside, through its counters and the effects of its jobs. Latches and
 * semaphores hold jobs at known points, so that counts can be compared exactly; where threads end
 * by themselves, the test polls until they have. Several tests capture a shared pointer and look
 * at its use count to see that jobs are destroyed in time.
 */
#include "qenmt_threadpool.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <thread>
#include <vector>

#include "qormt_latch.h"
#include "qormt_semaphore.h"
#include "qors_assert.h"

using namespace Tarnwell;
using qenmt::ThreadPool;
using qormt::Latch;
using qormt::Semaphore;
using testing::ElementsAre;

namespace {

// Long enough that no worker ends for idleness during a test, which would upset the thread counts.
constexpr int LONG_IDLE_TIME = 60'000;

std::unique_ptr<ThreadPool> startedPool(int minThreads, int maxThreads, int maxIdleTime = LONG_IDLE_TIME) {
    auto pool = std::make_unique<ThreadPool>(qormt::ThreadAttributes(), minThreads, maxThreads, maxIdleTime);
    EXPECT_EQ(pool->start(), 0);
    return pool;
}

}  // namespace

TEST(ThreadPool, startsJobsInOrderOnAsManyThreadsAsItMay) {
    const auto pool = startedPool(0, 4);
    EXPECT_EQ(pool->numWaitingThreads(), 0);
    Semaphore started, mayEnd;
    std::atomic<int> running{0};
    for (int i = 0; i < 10; ++i) {
        ASSERT_EQ(pool->enqueueJob([&] {
            EXPECT_LE(++running, 4);
            started.post();
            mayEnd.wait();
            --running;
        }),
                  0);
    }
    // After this all 4 threads are held in jobs by mayEnd, so 10 - 4 = 6 jobs must still be
    // queued.
    for (int i = 0; i < 4; ++i) started.wait();
    EXPECT_EQ(pool->numActiveThreads(), 4);
    EXPECT_EQ(pool->numPendingJobs(), 6);
    EXPECT_EQ(pool->numWaitingThreads(), 0);
    mayEnd.post(10);
    pool->drain();
    EXPECT_EQ(pool->numWaitingThreads(), 4);
    EXPECT_EQ(pool->numActiveThreads(), 0);
}

TEST(ThreadPool, endsInEveryWayItIsAskedTo) {
    const struct {
        const char* name;
        void (ThreadPool::*end)();
        int expectedRuns, expectedThreads;
    } cases[] = {
        {"drain", &ThreadPool::drain, 6, 1},
        {"stop", &ThreadPool::stop, 6, 0},
        {"shutdown", &ThreadPool::shutdown, 1, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ThreadPool pool(qormt::ThreadAttributes(), 0, 1, LONG_IDLE_TIME);
        EXPECT_EQ(pool.enqueueJob([] {}), -1);
        for (int round = 0; round < 2; ++round) {
            ASSERT_EQ(pool.start(), 0);
            std::vector<int> runs;
            auto captured = std::make_shared<int>();
            Latch started(1);
            // Holds the only thread until the end has begun, so the 5 jobs below are still queued
            // then: 1 + 5 = 6 run if the queue is finished. shutdown() clears the flag and takes
            // the queue under one lock, so no second job slips through.
            ASSERT_EQ(pool.enqueueJob([&, captured] {
                started.arrive();
                while (pool.isEnabled()) std::this_thread::yield();
                runs.push_back(0);
            }),
                      0);
            started.wait();
            for (int i = 1; i <= 5; ++i) ASSERT_EQ(pool.enqueueJob([&runs, i, captured] { runs.push_back(i); }), 0);
            (pool.*c.end)();
            EXPECT_EQ(runs.size(), size_t(c.expectedRuns));
            EXPECT_TRUE(std::is_sorted(runs.begin(), runs.end()));
            // The jobs have released their copies, whether they ran or not, by the time the call
            // returns.
            EXPECT_EQ(captured.use_count(), 1);
            EXPECT_EQ(pool.numWaitingThreads(), c.expectedThreads);
            EXPECT_EQ(pool.enqueueJob([] {}), -1);
        }
    }
}

TEST(ThreadPool, canBeEndedByItsOwnJobs) {
    for (auto end : {&ThreadPool::drain, &ThreadPool::stop, &ThreadPool::shutdown}) {
        const auto pool = startedPool(0, 2);
        Latch bothRun(2), ended(2);
        for (int i = 0; i < 2; ++i) {
            // Both jobs are running before either ends the pool, so each call meets the other job
            // and must not wait for it for ever.
            ASSERT_EQ(pool->enqueueJob([&] {
                bothRun.arriveAndWait();
                (pool.get()->*end)();
                ended.arrive();
            }),
                      0);
        }
        ended.wait();
        pool->stop();
        EXPECT_EQ(pool->numWaitingThreads(), 0);
    }
}

TEST(ThreadPool, canBeDestroyedByItsOwnJob) {
    std::shared_ptr<ThreadPool> pool = startedPool(2, 2);
    Latch destroyed(1);
    ThreadPool& reference = *pool;
    // The job holds the last reference, so the destructor runs on a worker and can wait only for
    // the other one. The job is by then a local of that worker, not part of the pool, so its
    // captures outlast the pool.
    ASSERT_EQ(reference.enqueueJob([pool = std::move(pool), &destroyed]() mutable {
        pool = nullptr;
        destroyed.arrive();
    }),
              0);
    destroyed.wait();
}

TEST(ThreadPool, letsIdleThreadsGoDownToTheMinimum) {
    const auto pool = startedPool(1, 3, 1);
    for (int round = 0; round < 3; ++round) {
        Latch allRun(3);
        // No job ends until 3 run at once, which forces the pool up to its maximum in each round.
        // The loop below checks both counts, as 2 threads with 1 active also leave 1 waiting.
        for (int i = 0; i < 3; ++i) ASSERT_EQ(pool->enqueueJob([&] { allRun.arriveAndWait(); }), 0);
        allRun.wait();
        while (pool->numWaitingThreads() != 1 || pool->numActiveThreads() != 0) std::this_thread::yield();
    }
}

TEST(ThreadPool, keepsAWorkerWhoseTimeEndsBeforeItIsWoken) {
    const auto pool = startedPool(0, 1, 0);
    Semaphore isDone;
    for (int i = 0; i < 200; ++i) {
        {
            // Holds back the alarm while the worker's idle time of 0 runs out, to reach the case
            // where both happen. It has to end before isDone.wait(), or the worker might never get
            // its alarm.
            qenmt::WakeUp wakeUp;
            ASSERT_EQ(pool->enqueueJob([&] { isDone.post(); }, &wakeUp), 0);
            std::this_thread::yield();
        }
        isDone.wait();
    }
    pool->stop();
}

TEST(ThreadPool, refusesJobsThatCanNeverRun) {
    qormt::ThreadAttributes impossible;
    impossible.inheritSchedule = false;
    impossible.schedulingPriority = 12345;
    ThreadPool pool(impossible, 0, 1, LONG_IDLE_TIME);
    // Succeeds because a minimum of 0 needs no thread yet; only the first job finds that none can
    // be had. With a minimum of 1, as in the last check, start() itself fails.
    ASSERT_EQ(pool.start(), 0);
    auto captured = std::make_shared<int>();
    EXPECT_EQ(pool.enqueueJob([captured] {}), -1);
    EXPECT_EQ(captured.use_count(), 1);
    EXPECT_EQ(pool.numPendingJobs(), 0);
    EXPECT_EQ(ThreadPool(impossible, 1, 1, LONG_IDLE_TIME).start(), -1);
}

TEST(ThreadPool, leavesSignalsToTheApplication) {
    const auto pool = startedPool(0, 1);
    sigset_t blocked{};
    // With a null new mask the call only reads the current one. stop() waits for the job, so
    // blocked is filled before it is examined.
    ASSERT_EQ(pool->enqueueJob([&] { pthread_sigmask(SIG_SETMASK, nullptr, &blocked); }), 0);
    pool->stop();
    EXPECT_TRUE(sigismember(&blocked, SIGTERM));
    EXPECT_FALSE(sigismember(&blocked, SIGSEGV));
}

TEST(ThreadPool, checksItsNumbers) {
    qors::AssertHandlerGuard guard(&qors::Assert::throwHandler);
    // Each pair breaks one check: a negative minimum, a minimum above the maximum, and a maximum
    // of 0.
    for (auto [least, most] : {std::pair{-1, 1}, {2, 1}, {0, 0}}) {
        EXPECT_THROW(ThreadPool(qormt::ThreadAttributes(), least, most, 0), qors::AssertTestException);
    }
    ThreadPool pool(qormt::ThreadAttributes(), 0, 1, 0);
    EXPECT_THROW((void)pool.enqueueJob(nullptr), qors::AssertTestException);
}

TEST(ThreadPool, tellsHowBusyItIs) {
    const auto pool = startedPool(0, 2);
    pool->resetPercentBusy();
    ASSERT_EQ(pool->enqueueJob([] {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2);
        while (std::chrono::steady_clock::now() < end) {
        }
    }),
              0);
    // Busy time is added when a job ends, so the job has to be over first. One job on one of 2
    // possible threads fills at most half of the time, hence the 50.
    pool->drain();
    const double busy = pool->resetPercentBusy();
    EXPECT_GT(busy, 0);
    EXPECT_LE(busy, 50);
    EXPECT_EQ(pool->percentBusy(), 0);
}

TEST(ThreadPool, losesAndDoublesNoJobUnderLoad) {
    const auto pool = startedPool(0, 4, 0);
    std::atomic<int> accepted{0}, runs{0};
    std::vector<std::thread> producers;
    for (int i = 0; i < 3; ++i) {
        producers.emplace_back([&] {
            for (int job = 0; job < 3000; ++job) {
                // Of the 3 * 3000 tries, those that fall between an end and the next start are
                // refused and must not run.
                if (pool->enqueueJob([&] { ++runs; }) == 0) ++accepted;
            }
        });
    }
    for (int round = 0; round < 20; ++round) {
        round % 2 ? pool->stop() : pool->drain();
        ASSERT_EQ(pool->start(), 0);
    }
    // The counts may differ until the producers are done and stop() has run the rest, as accepted
    // is raised only after a job is queued.
    for (std::thread& producer : producers) producer.join();
    pool->stop();
    EXPECT_EQ(runs, accepted);
}
