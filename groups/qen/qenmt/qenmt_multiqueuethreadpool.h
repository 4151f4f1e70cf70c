// Serial queues of jobs over one thread pool: the jobs of a queue run one at a time and in order, on whichever thread
// is free; different queues run side by side. Any operation may be called from a job of the queues, destruction
// included: it then waits for the other queues only.
#pragma once

#include <memory>

#include "qenmt_threadpool.h"

namespace Tarnwell::qenmt {

// Where nothing else is said, operations give 0, or 1 and change nothing: the queue is unknown, or not in a state for
// it, or the pool isn't running.
class MultiQueueThreadPool {
public:
    // Over a thread pool that is started and outlives this object.
    explicit MultiQueueThreadPool(ThreadPool* threadPool);
    // Over a thread pool of its own.
    MultiQueueThreadPool(const qormt::ThreadAttributes& attributes, int minThreads, int maxThreads, int maxIdleTime);
    ~MultiQueueThreadPool();  // as shutdown()
    MultiQueueThreadPool(const MultiQueueThreadPool&) = delete;
    MultiQueueThreadPool& operator=(const MultiQueueThreadPool&) = delete;

    int start();      // enables all queues; 0, or -1 when the threads can't be had
    void stop();      // refuses new jobs and runs those of the queues that aren't paused
    void shutdown();  // as stop(), and removes all queues
    void drain();     // waits until every queue that isn't paused is empty

    int createQueue();  // its id
    // The running job ends, later ones never run, and cleanup is called once on some thread. Without cleanup this waits
    // until the running job has ended, unless that is the caller.
    int deleteQueue(int id, Job cleanup);
    int deleteQueue(int id);

    [[nodiscard]] int enqueueJob(int id, Job job);
    int enableQueue(int id);
    int disableQueue(int id);  // refuses new jobs
    int pauseQueue(int id);    // starts no job until resumeQueue(); waits as deleteQueue() does
    int resumeQueue(int id);
    int drainQueue(int id);  // waits until the queue is empty; 1 also on a thread of the pool

private:
    class Core;
    std::unique_ptr<ThreadPool> d_ownPool;
    std::shared_ptr<Core> d_core;  // shared with the jobs in the thread pool
};

}  // namespace Tarnwell::qenmt
