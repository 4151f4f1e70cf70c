// Runs jobs on threads that come as they are needed and go when they have been idle. Any operation may be called from
// the pool's own jobs, destruction included: it then waits for the other workers only.
#pragma once

#include <memory>

#include "qor_function.h"
#include "qormt_semaphore.h"
#include "qormt_threadattributes.h"

namespace Tarnwell::qenmt {

using Job = qor::function<void()>;

// Wakes a worker when it ends. Who enqueues a job under a lock that the job will need declares one before the guard: a
// worker that is woken too early would only go to sleep again.
class WakeUp {
public:
    WakeUp() = default;
    WakeUp(const WakeUp&) = delete;
    ~WakeUp() { set(nullptr); }

    // Of a worker that waits for it. The one before is woken now.
    void set(qormt::Semaphore* alarm) {
        if (d_alarm) d_alarm->post();
        d_alarm = alarm;
    }

private:
    qormt::Semaphore* d_alarm = nullptr;
};

class ThreadPool {
public:
    // Keeps at least minThreads while it runs. Others end after maxIdleTime milliseconds without a job.
    ThreadPool(const qormt::ThreadAttributes& attributes, int minThreads, int maxThreads, int maxIdleTime);
    ~ThreadPool();  // as shutdown()
    ThreadPool(const ThreadPool&) = delete;
    ThreadPool& operator=(const ThreadPool&) = delete;

    [[nodiscard]] int start();  // 0, or -1 when the threads can't be had

    // From now on a pool that is started keeps a thread, so that it refuses no job. 0, or -1 when none can be had.
    [[nodiscard]] int keepThread();

    // 0, or -1: the job will never run, since the pool isn't started or can't have a thread. Jobs start in the order in
    // which they come.
    [[nodiscard]] int enqueueJob(Job job);
    [[nodiscard]] int enqueueJob(Job job, WakeUp* wakeUp);  // nobody may wait for the pool before that has ended

    // All three refuse new jobs until the next start(), and return when no job runs.
    void drain();     // runs what is queued, and keeps the threads
    void stop();      // runs what is queued, and ends the threads
    void shutdown();  // destroys what is queued, and ends the threads

    bool isEnabled() const;
    bool isWorker() const;  // whether the calling thread is one of the pool's
    int numPendingJobs() const;
    int numActiveThreads() const;
    int numWaitingThreads() const;

    // The share of the time since the last reset that the threads spent in jobs.
    double percentBusy() const;
    double resetPercentBusy();

private:
    class Core;
    std::shared_ptr<Core> d_core;  // shared with the workers
};

}  // namespace Tarnwell::qenmt
