/*
 * Collects handles of started threads under a mutex; joinAll() waits for those it has, and the
 * destructor detaches the rest.
 */
#include "qormt_threadgroup.h"

#include <utility>

namespace Tarnwell::qormt {

ThreadGroup::~ThreadGroup() {
    for (ThreadUtil::Handle thread : d_threads) ThreadUtil::detach(thread);
}

void ThreadGroup::addThread(ThreadUtil::Handle handle) {
    LockGuard guard(d_mutex);
    try {
        d_threads.push_back(handle);
    } catch (...) {
        ThreadUtil::detach(handle);
        throw;
    }
}

void ThreadGroup::joinAll() {
    LockGuard guard(d_mutex);
    const std::vector<ThreadUtil::Handle> threads = std::exchange(d_threads, {});
    // Joins run without the lock, so running threads can still call addThread() and numThreads().
    guard.unlock();
    for (ThreadUtil::Handle thread : threads) ThreadUtil::join(thread);
}

int ThreadGroup::numThreads() {
    LockGuard guard(d_mutex);
    return static_cast<int>(d_threads.size());
}

}  // namespace Tarnwell::qormt
