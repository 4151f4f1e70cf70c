// The threads that deliver events to handlers, and that run other jobs of sessions. A dispatcher that the application
// makes can serve several sessions.
#pragma once

#include <atomic>

#include "qenmt_multiqueuethreadpool.h"
#include "qens_processutil.h"
#include "zrkapi_handles.h"

namespace Tarnwell {

class EventDispatcherImpl : public zrkapi_EventDispatcher {
public:
    explicit EventDispatcherImpl(int numThreads);
    ~EventDispatcherImpl() override;  // runs the jobs that are queued

    // The queues run jobs between start() and stop(). Both return 0; start() -1 when there can be no threads; stop() 1
    // when the dispatcher isn't started, and an error in one of its own jobs, for which it would wait. Otherwise the
    // jobs of the queues have run when stop() returns. From its first start on it keeps a thread, so it loses no job.
    [[nodiscard]] int start();
    [[nodiscard]] int stop();
    bool isStarted() const { return d_isStarted; }
    bool isOwnThread() const { return d_threads.isWorker(); }
    // By a forked child, which has none of its threads and must leave it alone.
    bool isInherited() const { return !d_process.load().isCurrent(); }
    int maxThreads() const { return d_maxThreads; }

    // Beside every queue, started or not. 0, or -1 for a job that will never run.
    [[nodiscard]] int enqueueJob(qenmt::Job job) { return d_threads.enqueueJob(std::move(job)); }
    [[nodiscard]] int enqueueJob(qenmt::Job job, qenmt::WakeUp* wakeUp) {
        return d_threads.enqueueJob(std::move(job), wakeUp);
    }
    int numPendingJobs() const { return d_threads.numPendingJobs(); }

    // The jobs of one queue run one at a time and in order. 0, or 1 for a job that will never run.
    int createQueue() { return d_queues.createQueue(); }
    int deleteQueue(int id) { return d_queues.deleteQueue(id); }
    [[nodiscard]] int enqueueOnQueue(qenmt::Job job, int id) { return d_queues.enqueueJob(id, std::move(job)); }
    [[nodiscard]] int enqueueOnDispatchQueue(qenmt::Job job) { return enqueueOnQueue(std::move(job), d_dispatchQueue); }

private:
    std::atomic<qens::Process> d_process{};  // that has started it, or else has made it
    const int d_maxThreads;
    qenmt::ThreadPool d_threads;
    qenmt::MultiQueueThreadPool d_queues{&d_threads};
    const int d_dispatchQueue = d_queues.createQueue();
    std::atomic<bool> d_isStarted{false};
};

}  // namespace Tarnwell
