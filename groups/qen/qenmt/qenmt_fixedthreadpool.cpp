#include "qenmt_fixedthreadpool.h"

#include "qencc_fixedqueue.h"
#include "qors_assert.h"

namespace Tarnwell::qenmt {

struct FixedThreadPool::Core {
    explicit Core(int maxNumPendingJobs) : queue(checked(maxNumPendingJobs)) {}

    static uint32_t checked(int maxNumPendingJobs) {
        QORS_ASSERT_OPT(1 <= maxNumPendingJobs);
        QORS_ASSERT_OPT(0x01FFFFFF >= maxNumPendingJobs);
        return maxNumPendingJobs;
    }

    // What every worker does from start to stop.
    void runJobs() {
        for (Job job; queue.popFront(&job) == 0; finishJob()) {
            if (!isDiscarding) job();
            job = nullptr;
        }
    }
    void finishJob() {
        if (--numJobs == 0) draining.wakeAll();
    }

    qencc::FixedQueue<Job> queue;
    std::atomic<bool> isDiscarding{false};
    std::atomic<int> numJobs{0};  // queued or running
    qencc::Sleepers draining;
};

FixedThreadPool::FixedThreadPool(const qormt::ThreadAttributes& attributes, int numThreads, int maxNumPendingJobs)
    : d_numThreads(numThreads),
      d_core(std::make_shared<Core>(maxNumPendingJobs)),
      d_workers(attributes, numThreads, numThreads, 0) {
    QORS_ASSERT_OPT(1 <= numThreads);
}

FixedThreadPool::~FixedThreadPool() { shutdown(); }

int FixedThreadPool::start() {
    if (d_core->queue.isEnabled()) return 0;
    if (d_workers.start() != 0) return -1;
    d_core->isDiscarding = false;
    d_core->queue.enable();
    for (int i = 0; i < d_numThreads; ++i) (void)d_workers.enqueueJob([core = d_core] { core->runJobs(); });
    return 0;
}

int FixedThreadPool::enqueueJob(Job job) {
    ++d_core->numJobs;
    const int result = d_core->queue.pushBack(std::move(job));
    if (result != 0) d_core->finishJob();
    return result;
}

int FixedThreadPool::tryEnqueueJob(Job job) {
    ++d_core->numJobs;
    const int result = d_core->queue.tryPushBack(job);
    if (result != 0) d_core->finishJob();
    return result;
}

void FixedThreadPool::drain() {
    if (d_workers.isWorker()) return;
    d_core->draining.waitUntil([this] { return d_core->numJobs == 0; });
}

void FixedThreadPool::stop() {
    d_core->queue.disable();
    d_workers.stop();
}

void FixedThreadPool::shutdown() {
    d_core->isDiscarding = true;
    d_core->queue.disable();
    for (Job job; d_core->queue.tryPopFront(&job) == 0; d_core->finishJob()) job = nullptr;
    d_workers.stop();
}

}  // namespace Tarnwell::qenmt
