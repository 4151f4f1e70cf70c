/*
 * Runs jobs from a bounded queue on a fixed number of threads. enqueueJob() counts a job and
 * queues it; a worker takes it, runs or discards it and takes it off the count, and drain() waits
 * until the count is zero. start() and stop() enable and disable the queue under d_mutex. Workers
 * leave when popFront() fails, unless the pool was started again meanwhile.
 */
#include "qenmt_fixedthreadpool.h"

#include "qencc_fixedqueue.h"
#include "qenmt_workers.h"
#include "qors_assert.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;

class FixedThreadPool::Core : public Workers {
public:
    Core(const qormt::ThreadAttributes& attributes, int numThreads, int maxNumPendingJobs)
        : Workers(attributes), d_numWanted(numThreads), d_jobs(maxNumPendingJobs) {}

    int start();
    void stop(bool runsQueuedJobs);
    void drain() {
        // The job that a worker is running is counted too, so a worker that waited here would wait
        // for itself.
        if (!isWorker()) d_draining.waitUntil([this] { return d_numJobs == 0; });
    }
    int enqueueJob(Job& job, bool waitsForRoom);

private:
    void work() override REQUIRES(d_mutex);
    void finishJob() {
        if (--d_numJobs == 0) d_draining.wakeAll();
    }

    const int d_numWanted;
    qencc::FixedQueue<Job> d_jobs;  // enabled and disabled under the mutex
    std::atomic<bool> d_isDiscarding{false};
    std::atomic<int> d_numJobs{0};  // queued or running
    qencc::Sleepers d_draining;
};

int FixedThreadPool::Core::start() {
    LockGuard guard(d_mutex);
    if (d_jobs.isEnabled()) return 0;
    while (numThreads() < d_numWanted) {
        if (startWorker() == 0) continue;
        // The queue is still disabled, so the workers that did start find no jobs and end.
        waitForEnd();
        return -1;
    }
    d_isDiscarding = false;
    d_jobs.enable();
    countStart();
    return 0;
}

void FixedThreadPool::Core::stop(bool runsQueuedJobs) {
    LockGuard guard(d_mutex);
    if (!runsQueuedJobs) d_isDiscarding = true;
    d_jobs.disable();
    if (!runsQueuedJobs) {
        for (Job job; !d_jobs.isEnabled() && d_jobs.popFront(&job) == 0; finishJob()) {
            guard.unlock();
            // Destroying a job may call the pool, so the mutex is released for it. Another thread
            // may start the pool in that time; the loop then ends and leaves the newly queued jobs
            // alone.
            job = nullptr;
            guard.lock();
        }
        if (d_jobs.isEnabled()) return;  // started again
    }
    waitForEnd();
}

int FixedThreadPool::Core::enqueueJob(Job& job, bool waitsForRoom) {
    QORS_ASSERT_OPT(job);
    // Counted before it is queued, since a worker could otherwise finish the job first and take
    // the count from 0 to -1.
    ++d_numJobs;
    const int result = waitsForRoom ? d_jobs.pushBack(std::move(job)) : d_jobs.tryPushBack(job);
    if (result != 0) finishJob();
    return result;
}

// A pool that is started again before a worker has ended counts on it.
void FixedThreadPool::Core::work() {
    unsigned start = 0;
    do {
        // Read before the mutex is released, so that a start() during the loop below shows as
        // another number and the worker goes round again.
        start = numStarts();
        d_mutex.unlock();
        for (Job job; d_jobs.popFront(&job) == 0; finishJob()) {
            if (!d_isDiscarding) job();
            // Destroyed before finishJob() counts it off, so that drain() doesn't return while the
            // job still holds its captures.
            job = nullptr;
        }
        d_mutex.lock();
    } while (numStarts() != start);
}

FixedThreadPool::FixedThreadPool(const qormt::ThreadAttributes& attributes, int numThreads, int maxNumPendingJobs) {
    QORS_ASSERT_OPT(1 <= numThreads);
    QORS_ASSERT_OPT(1 <= maxNumPendingJobs);
    QORS_ASSERT_OPT(0x01FFFFFF >= maxNumPendingJobs);
    d_core = std::make_shared<Core>(attributes, numThreads, maxNumPendingJobs);
}

FixedThreadPool::~FixedThreadPool() { shutdown(); }

int FixedThreadPool::start() { return d_core->start(); }
int FixedThreadPool::enqueueJob(Job job) { return d_core->enqueueJob(job, true); }
int FixedThreadPool::tryEnqueueJob(Job job) { return d_core->enqueueJob(job, false); }
void FixedThreadPool::drain() { d_core->drain(); }
void FixedThreadPool::stop() { d_core->stop(true); }
void FixedThreadPool::shutdown() { d_core->stop(false); }

}  // namespace Tarnwell::qenmt
