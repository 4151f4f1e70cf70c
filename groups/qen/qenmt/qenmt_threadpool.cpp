/*
 * Queues jobs and runs them in order on a number of threads that follows demand, up to a maximum.
 * A new job may start a worker, and wakes at most one idle one; that worker, once it has taken a
 * job, wakes the next if more are queued. Workers hold the mutex except while they run a job or
 * sleep. Draining and stopping first refuse new jobs and then wait for the running ones. The
 * public class only forwards to a core that can outlive it.
 */
#include "qenmt_threadpool.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "qencc_fifo.h"
#include "qenmt_workers.h"
#include "qors_assert.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;
using qors::SystemTime;
using qors::TimeUtil;

class ThreadPool::Core : public Workers {
public:
    Core(const qormt::ThreadAttributes& attributes, int minThreads, int maxThreads, int maxIdleTime)
        : Workers(attributes), d_minThreads(minThreads), d_maxThreads(maxThreads) {
        d_maxIdleTime.addMilliseconds(maxIdleTime);
    }

    int start();
    int keepThread();
    int enqueueJob(Job& job, WakeUp* wakeUp);
    void drain();
    void stop(bool runsQueuedJobs);

    bool isEnabled() const { return d_enabled; }
    int numPendingJobs() const { return d_numJobs.load(std::memory_order_relaxed); }
    int numActiveThreads() {
        LockGuard guard(d_mutex);
        return d_numActive;
    }
    int numWaitingThreads() {
        LockGuard guard(d_mutex);
        return numThreads() - d_numActive;
    }
    double percentBusy(bool resets);

private:
    struct IdleWorker {
        qormt::Semaphore alarm;
        bool isWoken = false;  // then it waits for the alarm, which may still be on its way
    };

    void work() override REQUIRES(d_mutex);
    bool waitForJob() REQUIRES(d_mutex);  // false: the worker has to end
    void wakeWorker(WakeUp* wakeUp) REQUIRES(d_mutex);
    // Has to follow each change of d_jobs, since numPendingJobs() reads this copy without the
    // mutex.
    void countJobs() REQUIRES(d_mutex) { d_numJobs.store(static_cast<int>(d_jobs.size()), std::memory_order_relaxed); }

    int d_minThreads GUARDED_BY(d_mutex);
    const int d_maxThreads;
    qors::TimeInterval d_maxIdleTime;

    qencc::Fifo<Job> d_jobs GUARDED_BY(d_mutex);
    std::atomic<int> d_numJobs{0};                               // for those who only ask
    std::vector<IdleWorker*> d_idleWorkers GUARDED_BY(d_mutex);  // the last became idle last, and is woken first
    bool d_isWaking GUARDED_BY(d_mutex) = false;                 // a woken worker hasn't looked for its job yet
    std::atomic<bool> d_enabled{false};                          // changed under the mutex
    bool d_stopping GUARDED_BY(d_mutex) = false;                 // workers end when there is nothing left to do
    int d_numActive GUARDED_BY(d_mutex) = 0;
    int64_t d_busyTime GUARDED_BY(d_mutex) = 0;  // nanoseconds in jobs since the last reset
    int64_t d_lastReset GUARDED_BY(d_mutex) = TimeUtil::getTimer();
};

int ThreadPool::Core::start() {
    LockGuard guard(d_mutex);
    countStart();
    d_enabled = true;
    d_stopping = false;
    while (numThreads() < d_minThreads) {
        if (startWorker() != 0) {
            // stop() locks the mutex itself. It also ends the workers that were started before the
            // one that failed.
            guard.unlock();
            stop(false);
            return -1;
        }
    }
    return 0;
}

int ThreadPool::Core::keepThread() {
    LockGuard guard(d_mutex);
    if (d_enabled && numThreads() == 0 && startWorker() != 0) return -1;
    // A spare worker that is already asleep compares with the minimum again when its time is over,
    // so the last one stays.
    d_minThreads = std::max(d_minThreads, 1);
    return 0;
}

int ThreadPool::Core::enqueueJob(Job& job, WakeUp* wakeUp) {
    LockGuard guard(d_mutex);
    if (!d_enabled) return -1;
    // One thread for each job, whether queued, new or running: with 2 queued and 1 running, 4 are
    // wanted, and a fourth is started if there are 3 and the maximum allows it. If that fails, the
    // job is still accepted as long as there is a thread that can come to it.
    const int numWanted = static_cast<int>(d_jobs.size()) + 1 + d_numActive;
    if (numWanted > numThreads() && numThreads() < d_maxThreads && startWorker() != 0 && numThreads() == 0) return -1;
    d_jobs.push(std::move(job));
    wakeWorker(wakeUp);
    countJobs();
    return 0;
}

void ThreadPool::Core::drain() {
    LockGuard guard(d_mutex);
    d_enabled = false;
    waitUntil([this](int numExcused) REQUIRES(d_mutex) {
        // If only excused threads are left, nobody would come to run what is queued, so the queue
        // is no longer waited for.
        return d_numActive <= numExcused && (d_jobs.isEmpty() || numThreads() <= numExcused);
    });
}

void ThreadPool::Core::stop(bool runsQueuedJobs) {
    LockGuard guard(d_mutex);
    d_enabled = false;
    d_stopping = true;
    if (!runsQueuedJobs) {
        {
            // Destroyed at the end of this block, after the unlock: what the jobs captured may
            // call the pool from a destructor.
            const auto unwanted = d_jobs.takeAll();
            countJobs();
            guard.unlock();
        }
        guard.lock();
        if (!d_stopping) return;  // started again
    }
    for (IdleWorker* worker : d_idleWorkers) {
        worker->isWoken = true;
        worker->alarm.post();
    }
    d_idleWorkers.clear();
    waitForEnd();
}

void ThreadPool::Core::work() {
    while (waitForJob()) {
        Job job = d_jobs.takeFirst();
        countJobs();
        ++d_numActive;
        {
            WakeUp wakeUp;
            // The alarm is posted when the block ends, after the unlock, so the woken worker
            // doesn't run into a mutex held here.
            if (!d_jobs.isEmpty()) wakeWorker(&wakeUp);
            d_mutex.unlock();
        }

        const int64_t started = TimeUtil::getTimer();
        job();
        const int64_t ended = TimeUtil::getTimer();
        // Destroys what the job captured without the mutex, and while the job still counts as
        // active, so that drain() and stop() return only after that.
        job = nullptr;

        d_mutex.lock();
        // Counts only what lies after the last reset: a job from 30 to 80 with a reset at 50 adds
        // 80 - 50 = 30, and one that ended before the reset adds 0.
        d_busyTime += std::max(ended, d_lastReset) - std::max(started, d_lastReset);
        --d_numActive;
    }
}

bool ThreadPool::Core::waitForJob() {
    while (d_jobs.isEmpty()) {
        if (d_stopping) return false;
        tellProgress();

        IdleWorker self;
        d_idleWorkers.push_back(&self);
        const bool isSpare = numThreads() > d_minThreads;
        d_mutex.unlock();
        const bool isTimeOver = isSpare && !self.alarm.waitUntil(SystemTime::nowMonotonicClock() + d_maxIdleTime);
        if (!isSpare) self.alarm.wait();
        d_mutex.lock();
        if (self.isWoken) {
            // The time ran out, but a waker has already taken this worker off the list and its
            // post is still to come. The alarm is on this stack, so the worker must not leave
            // before it.
            if (isTimeOver) {
                d_mutex.unlock();
                self.alarm.wait();
                d_mutex.lock();
            }
            d_isWaking = false;
            continue;
        }
        std::erase(d_idleWorkers, &self);
        // A job may have come that another worker is only being woken for.
        if (d_jobs.isEmpty() && numThreads() > d_minThreads) return false;
    }
    return true;
}

// One at a time: the woken worker wakes the next one if there is more to do.
void ThreadPool::Core::wakeWorker(WakeUp* wakeUp) {
    if (d_isWaking || d_idleWorkers.empty()) return;
    d_isWaking = true;
    IdleWorker* const worker = d_idleWorkers.back();
    d_idleWorkers.pop_back();
    worker->isWoken = true;
    wakeUp->set(&worker->alarm);
}

double ThreadPool::Core::percentBusy(bool resets) {
    LockGuard guard(d_mutex);
    const int64_t now = TimeUtil::getTimer();
    // With at most 4 threads, 2 seconds in jobs during 1 second make 100 / 4 * 2 / 1 = 50. Jobs
    // that still run add nothing until they end.
    const double result = 100.0 / d_maxThreads * d_busyTime / std::max<int64_t>(now - d_lastReset, 1);
    if (resets) {
        d_lastReset = now;
        d_busyTime = 0;
    }
    return result;
}

ThreadPool::ThreadPool(const qormt::ThreadAttributes& attributes, int minThreads, int maxThreads, int maxIdleTime)
    : d_core(std::make_shared<Core>(attributes, minThreads, maxThreads, maxIdleTime)) {
    QORS_ASSERT_OPT(0 <= minThreads);
    QORS_ASSERT_OPT(minThreads <= maxThreads);
    QORS_ASSERT_OPT(1 <= maxThreads);
}

ThreadPool::~ThreadPool() { shutdown(); }

int ThreadPool::start() { return d_core->start(); }
int ThreadPool::keepThread() { return d_core->keepThread(); }

int ThreadPool::enqueueJob(Job job) {
    WakeUp wakeUp;
    return enqueueJob(std::move(job), &wakeUp);
}

int ThreadPool::enqueueJob(Job job, WakeUp* wakeUp) {
    QORS_ASSERT_OPT(job);
    // The core moves the job away only when it accepts it; a refused one is destroyed with this
    // parameter, after the mutex is released.
    return d_core->enqueueJob(job, wakeUp);
}

void ThreadPool::drain() { d_core->drain(); }
void ThreadPool::stop() { d_core->stop(true); }
void ThreadPool::shutdown() { d_core->stop(false); }
bool ThreadPool::isEnabled() const { return d_core->isEnabled(); }
bool ThreadPool::isWorker() const { return d_core->isWorker(); }
int ThreadPool::numPendingJobs() const { return d_core->numPendingJobs(); }
int ThreadPool::numActiveThreads() const { return d_core->numActiveThreads(); }
int ThreadPool::numWaitingThreads() const { return d_core->numWaitingThreads(); }
double ThreadPool::percentBusy() const { return d_core->percentBusy(false); }
double ThreadPool::resetPercentBusy() { return d_core->percentBusy(true); }

}  // namespace Tarnwell::qenmt
