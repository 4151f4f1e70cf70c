/*
 * Checks order and parallelism of the queues, pausing and deleting around a running job, and the
 * ways a pool can end, also from its own jobs or when the thread pool below it stops first. Most
 * cases share a fixture with a started pool of up to four threads and a list of numbers that shows
 * which jobs ran and in what order. Latches and semaphores hold a job at a chosen point while the
 * test changes its queue. Where a wait could be endless, passing simply means that the call
 * returns.
 */
#include "qenmt_multiqueuethreadpool.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <vector>

#include "qormt_latch.h"
#include "qormt_semaphore.h"

using namespace Tarnwell;
using qenmt::MultiQueueThreadPool;
using qenmt::ThreadPool;
using qormt::Latch;
using qormt::Semaphore;
using testing::ElementsAre;

namespace {

class MultiQueueThreadPoolTest : public testing::Test {
protected:
    MultiQueueThreadPoolTest() { EXPECT_EQ(d_pool.start(), 0); }

    // The list has no lock, so jobs that append must not run at the same time as each other or
    // while the test reads it.
    void append(int id, int number) {
        ASSERT_EQ(d_pool.enqueueJob(id, [this, number] { d_numbers.push_back(number); }), 0);
    }
    // Runs until the semaphore is posted.
    void block(int id, Semaphore& mayEnd) {
        Latch started(1);
        ASSERT_EQ(d_pool.enqueueJob(id,
                                    [&] {
                                        started.arrive();
                                        mayEnd.wait();
                                    }),
                  0);
        // On return the job is surely running, so what is enqueued next stays behind it.
        started.wait();
    }

    // Declared before the pool, so it is destroyed after it: the pool's destructor still waits for
    // jobs that write here.
    std::vector<int> d_numbers;
    MultiQueueThreadPool d_pool{qormt::ThreadAttributes(), 0, 4, 1000};
};

}  // namespace

TEST_F(MultiQueueThreadPoolTest, runsTheJobsOfAQueueInOrderAndQueuesSideBySide) {
    constexpr int numJobs = 1000;
    struct Serial {
        int id;
        std::atomic<int> running{0};
        std::vector<int> numbers;
    } queues[3];
    for (Serial& queue : queues) queue.id = d_pool.createQueue();
    EXPECT_EQ(queues[0].id, 1);
    for (int i = 0; i < numJobs; ++i) {
        for (Serial& queue : queues) {
            ASSERT_EQ(d_pool.enqueueJob(queue.id,
                                        [&queue, i] {
                                            // Would give 2 if two jobs of one queue ever
                                            // overlapped.
                                            EXPECT_EQ(++queue.running, 1);
                                            queue.numbers.push_back(i);
                                            --queue.running;
                                        }),
                      0);
        }
    }
    // Neither job can end without the other, so drain() returns only if the two queues really run
    // side by side.
    Latch bothRun(2);
    for (Serial& queue : {std::ref(queues[0]), std::ref(queues[1])}) {
        ASSERT_EQ(d_pool.enqueueJob(queue.id, [&] { bothRun.arriveAndWait(); }), 0);
    }
    d_pool.drain();
    for (Serial& queue : queues) {
        EXPECT_EQ(queue.numbers.size(), size_t{numJobs});
        EXPECT_TRUE(std::is_sorted(queue.numbers.begin(), queue.numbers.end()));
    }
}

TEST_F(MultiQueueThreadPoolTest, pausesAfterTheRunningJob) {
    const int id = d_pool.createQueue();
    Semaphore mayGoOn;
    std::atomic<bool> hasEnded{false};
    Latch started(1);
    ASSERT_EQ(d_pool.enqueueJob(id,
                                [&] {
                                    started.arrive();
                                    mayGoOn.wait();
                                    // Neither may wait for the thread that pauses the queue.
                                    EXPECT_EQ(d_pool.enqueueJob(id, [] {}), 0);
                                    EXPECT_EQ(d_pool.createQueue(), id + 1);
                                    hasEnded = true;
                                }),
              0);
    started.wait();
    // Posts from another thread because pauseQueue() doesn't return before the job has ended, and
    // the job waits for this.
    std::thread helper([&] { mayGoOn.post(); });
    EXPECT_EQ(d_pool.pauseQueue(id), 0);
    EXPECT_TRUE(hasEnded);
    helper.join();
    EXPECT_EQ(d_pool.resumeQueue(id), 0);

    ASSERT_EQ(d_pool.enqueueJob(id,
                                [&] {
                                    mayGoOn.wait();
                                    // Called by the queue's own job, this returns at once instead
                                    // of waiting for that job.
                                    EXPECT_EQ(d_pool.pauseQueue(id), 0);
                                    EXPECT_EQ(d_pool.pauseQueue(id), 1);
                                }),
              0);
    // Added while the job is still held, so it is already queued when the pause begins and has to
    // stay there.
    append(id, 1);
    mayGoOn.post();
    d_pool.drain();
    // A paused queue still accepts jobs but gets no turn for them, so the drain that follows has
    // nothing to wait for.
    append(id, 2);
    d_pool.drain();
    EXPECT_THAT(d_numbers, ElementsAre());
    EXPECT_EQ(d_pool.resumeQueue(id), 0);
    EXPECT_EQ(d_pool.resumeQueue(id), 1);
    EXPECT_EQ(d_pool.drainQueue(id), 0);
    EXPECT_THAT(d_numbers, ElementsAre(1, 2));
}

TEST_F(MultiQueueThreadPoolTest, deletesAQueueAfterTheRunningJob) {
    const int id = d_pool.createQueue();
    Semaphore mayEnd, cleaned;
    block(id, mayEnd);
    append(id, 1);
    // Returns while the job is still blocked. The cleanup follows at the end of that job's turn,
    // and the queued append is dropped.
    EXPECT_EQ(d_pool.deleteQueue(id, [&] { cleaned.post(); }), 0);
    EXPECT_EQ(d_pool.enqueueJob(id, [] {}), 1);
    mayEnd.post();
    cleaned.wait();
    EXPECT_THAT(d_numbers, ElementsAre());

    // An idle queue has no turn that could run the cleanup, so one is posted for it, whether the
    // queue is paused or not.
    for (bool isPaused : {false, true}) {
        const int idle = d_pool.createQueue();
        ASSERT_TRUE(!isPaused || d_pool.pauseQueue(idle) == 0);
        EXPECT_EQ(d_pool.deleteQueue(idle, [&] { cleaned.post(); }), 0);
        cleaned.wait();
    }

    const int waited = d_pool.createQueue();
    auto captured = std::make_shared<int>();
    block(waited, mayEnd);
    ASSERT_EQ(d_pool.enqueueJob(waited, [captured] {}), 0);
    mayEnd.post();
    EXPECT_EQ(d_pool.deleteQueue(waited), 0);
    // The jobs are destroyed before deleteQueue() returns, not at some later time on a worker.
    EXPECT_EQ(captured.use_count(), 1);
}

TEST_F(MultiQueueThreadPoolTest, endsTheWaitForAPausedQueueThatIsDeleted) {
    // Repeated so that the deletion comes sometimes before drainQueue() and sometimes during its
    // wait. The result is 1 both times: the id is unknown, or the queue is found deleted.
    for (int round = 0; round < 20; ++round) {
        const int id = d_pool.createQueue();
        ASSERT_EQ(d_pool.pauseQueue(id), 0);
        append(id, 1);
        Latch started(1);
        std::thread deleter([&] {
            started.wait();
            EXPECT_EQ(d_pool.deleteQueue(id), 0);
        });
        started.arrive();
        EXPECT_EQ(d_pool.drainQueue(id), 1);
        deleter.join();
    }
}

TEST_F(MultiQueueThreadPoolTest, refusesWhatItsStateDoesNotAllow) {
    const int id = d_pool.createQueue();
    EXPECT_EQ(d_pool.disableQueue(id), 0);
    EXPECT_EQ(d_pool.enqueueJob(id, [] {}), 1);
    EXPECT_EQ(d_pool.enableQueue(id), 0);
    append(id, 1);
    const int unknown = id + 1;
    EXPECT_EQ(d_pool.enqueueJob(unknown, [] {}), 1);
    EXPECT_EQ(d_pool.drainQueue(unknown), 1);
    EXPECT_EQ(d_pool.deleteQueue(unknown), 1);
    // Disabled on purpose before the stop: the append after the restart works only because start()
    // enables all queues.
    EXPECT_EQ(d_pool.disableQueue(id), 0);
    d_pool.stop();
    EXPECT_EQ(d_pool.enqueueJob(id, [] {}), 1);
    EXPECT_EQ(d_pool.pauseQueue(id), 1);
    EXPECT_EQ(d_pool.start(), 0);
    append(id, 2);
    d_pool.shutdown();
    EXPECT_THAT(d_numbers, ElementsAre(1, 2));
    EXPECT_EQ(d_pool.start(), 0);
    EXPECT_EQ(d_pool.enqueueJob(id, [] {}), 1);
    // After a shutdown the ids begin again at 1.
    EXPECT_EQ(d_pool.createQueue(), 1);
}

TEST_F(MultiQueueThreadPoolTest, runsWhatIsQueuedBeforeItStops) {
    for (auto end : {&MultiQueueThreadPool::stop, &MultiQueueThreadPool::shutdown}) {
        d_numbers.clear();
        // In the first round the pool is already running and start() just gives 0; in the second
        // it follows the stop.
        EXPECT_EQ(d_pool.start(), 0);
        const int id = d_pool.createQueue(), paused = d_pool.createQueue();
        Semaphore mayEnd;
        block(id, mayEnd);
        for (int i = 0; i < 5; ++i) append(id, i);
        EXPECT_EQ(d_pool.pauseQueue(paused), 0);
        // This job may neither run nor hold up the ending, as its queue is paused.
        append(paused, 9);
        mayEnd.post();
        (d_pool.*end)();
        EXPECT_THAT(d_numbers, ElementsAre(0, 1, 2, 3, 4));
    }
}

TEST(MultiQueueThreadPool, canBeEndedByItsOwnJobsOnOneThread) {
    for (auto end : {&MultiQueueThreadPool::drain, &MultiQueueThreadPool::stop, &MultiQueueThreadPool::shutdown}) {
        // With a single thread, the second queue's turn can't begin before the first job returns.
        // An ending that waited for that turn would never come back.
        MultiQueueThreadPool pool(qormt::ThreadAttributes(), 0, 1, 1000);
        ASSERT_EQ(pool.start(), 0);
        const int first = pool.createQueue(), second = pool.createQueue();
        Latch queued(1), ended(1);
        ASSERT_EQ(pool.enqueueJob(first,
                                  [&] {
                                      queued.wait();
                                      EXPECT_EQ(pool.drainQueue(first), 1);
                                      (pool.*end)();
                                      ended.arrive();
                                  }),
                  0);
        ASSERT_EQ(pool.enqueueJob(second, [] {}), 0);
        queued.arrive();
        ended.wait();
        pool.stop();
    }
}

TEST_F(MultiQueueThreadPoolTest, canBeStoppedByAJobThatAnotherWaitsFor) {
    const int first = d_pool.createQueue(), second = d_pool.createQueue();
    Latch bothRun(2), ended(2);
    const auto stop = [&] {
        bothRun.arriveAndWait();
        while (d_pool.enableQueue(first) == 0) std::this_thread::yield();
        d_pool.stop();
        ended.arrive();
    };
    const auto waitForIt = [&] {
        bothRun.arriveAndWait();
        EXPECT_EQ(d_pool.deleteQueue(first), 0);
        ended.arrive();
    };
    ASSERT_EQ(d_pool.enqueueJob(first, stop), 0);
    ASSERT_EQ(d_pool.enqueueJob(second, waitForIt), 0);
    ended.wait();
}

TEST(MultiQueueThreadPool, canBeDestroyedByItsOwnJob) {
    ThreadPool threadPool(qormt::ThreadAttributes(), 0, 2, 1000);
    ASSERT_EQ(threadPool.start(), 0);
    // With a borrowed thread pool only the queues go away; with its own, the job destroys the
    // thread pool it is running on.
    for (bool ownsPool : {false, true}) {
        auto pool = ownsPool ? std::make_unique<MultiQueueThreadPool>(qormt::ThreadAttributes(), 0, 1, 1000)
                             : std::make_unique<MultiQueueThreadPool>(&threadPool);
        ASSERT_EQ(pool->start(), 0);
        const int id = pool->createQueue();
        Latch queued(1), destroyed(1);
        ASSERT_EQ(pool->enqueueJob(id,
                                   [&] {
                                       queued.wait();
                                       pool = nullptr;
                                       destroyed.arrive();
                                   }),
                  0);
        // Queued behind the job that destroys the pool, so it has to be dropped without being run.
        ASSERT_EQ(pool->enqueueJob(id, [] { ADD_FAILURE() << "a job of a deleted queue"; }), 0);
        queued.arrive();
        destroyed.wait();
    }
}

TEST(MultiQueueThreadPool, waitsForNoTurnThatItsThreadPoolHasDestroyed) {
    ThreadPool threadPool(qormt::ThreadAttributes(), 0, 1, 1000);
    ASSERT_EQ(threadPool.start(), 0);
    MultiQueueThreadPool pool(&threadPool);
    ASSERT_EQ(pool.start(), 0);
    // Occupies the only thread until the shutdown begins, so the two turns posted below are still
    // waiting when it does.
    ASSERT_EQ(threadPool.enqueueJob([&] {
        while (threadPool.isEnabled()) std::this_thread::yield();
    }),
              0);
    std::vector<int> numbers;
    const int id = pool.createQueue();
    ASSERT_EQ(pool.enqueueJob(id, [&] { numbers.push_back(1); }), 0);
    // Its turn is destroyed unused, yet the cleanup still runs, which puts the 0 first in the
    // list.
    ASSERT_EQ(pool.deleteQueue(pool.createQueue(), [&] { numbers.push_back(0); }), 0);
    threadPool.shutdown();
    pool.drain();
    // The job is still queued but has no turn, so this gives 1 instead of waiting.
    EXPECT_EQ(pool.drainQueue(id), 1);

    ASSERT_EQ(threadPool.start(), 0);
    // The turn posted for this job also runs the one left over, and runs it first.
    ASSERT_EQ(pool.enqueueJob(id, [&] { numbers.push_back(2); }), 0);
    pool.stop();
    EXPECT_THAT(numbers, ElementsAre(0, 1, 2));
}

TEST(MultiQueueThreadPool, refusesJobsThatNoThreadCanRun) {
    qormt::ThreadAttributes impossible;
    impossible.inheritSchedule = false;
    impossible.schedulingPriority = 12345;
    // No threads are asked for at the start, so start() succeeds and the failure shows only with
    // the first job.
    MultiQueueThreadPool pool(impossible, 0, 1, 1000);
    ASSERT_EQ(pool.start(), 0);
    const int id = pool.createQueue();
    EXPECT_EQ(pool.enqueueJob(id, [] {}), 1);
    // The refused job was never put into the queue, so it counts as empty.
    EXPECT_EQ(pool.drainQueue(id), 0);
    pool.stop();
}

TEST(MultiQueueThreadPool, losesNoJobWhenItsThreadPoolStops) {
    ThreadPool threadPool(qormt::ThreadAttributes(), 0, 2, 1000);
    ASSERT_EQ(threadPool.start(), 0);
    MultiQueueThreadPool pool(&threadPool);
    ASSERT_EQ(pool.start(), 0);
    const int id = pool.createQueue();
    std::atomic<int> accepted{0}, runs{0};
    std::thread producer([&] {
        while (pool.enqueueJob(id, [&] { ++runs; }) == 0) ++accepted;
    });
    while (runs < 100) std::this_thread::yield();
    // From here the thread pool takes no further turns. The running one has to carry on past its
    // 32 jobs until the queue is empty, or accepted jobs would be left behind.
    threadPool.stop();
    producer.join();
    EXPECT_EQ(runs, accepted);
    pool.stop();
}
