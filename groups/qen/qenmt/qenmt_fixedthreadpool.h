// A fixed number of threads over a bounded queue of jobs: who enqueues faster than they run has to wait. Any operation
// may be called from the pool's own jobs, destruction included: it then waits for the other threads only.
#pragma once

#include <memory>

#include "qenmt_threadpool.h"

namespace Tarnwell::qenmt {

class FixedThreadPool {
public:
    FixedThreadPool(const qormt::ThreadAttributes& attributes, int numThreads, int maxNumPendingJobs);
    FixedThreadPool(int numThreads, int maxNumPendingJobs)
        : FixedThreadPool(qormt::ThreadAttributes(), numThreads, maxNumPendingJobs) {}
    ~FixedThreadPool();  // as shutdown()
    FixedThreadPool(const FixedThreadPool&) = delete;
    FixedThreadPool& operator=(const FixedThreadPool&) = delete;

    [[nodiscard]] int start();  // 0, or -1 when the threads can't be had

    // 0, or -1: the pool isn't started. Waits while the queue is full, where the try form gives 1: the
    // pool's own jobs should use that one.
    [[nodiscard]] int enqueueJob(Job job);
    [[nodiscard]] int tryEnqueueJob(Job job);

    void drain();     // waits until no job is left; the pool goes on. From one of its jobs it doesn't wait
    void stop();      // refuses new jobs, runs what is queued, and ends the threads
    void shutdown();  // refuses new jobs, destroys what is queued, and ends the threads

private:
    class Core;
    std::shared_ptr<Core> d_core;  // shared with the workers
};

}  // namespace Tarnwell::qenmt
