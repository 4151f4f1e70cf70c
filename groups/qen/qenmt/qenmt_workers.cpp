/*
 * Counts the threads of a pool under d_mutex, so that their end can be waited for without joining
 * them.
 */
#include "qenmt_workers.h"

#include "qormt_threadutil.h"

namespace Tarnwell::qenmt {

namespace {

thread_local const Workers* t_workers = nullptr;  // to which the thread belongs

}  // namespace

Workers::Workers(const qormt::ThreadAttributes& attributes) : d_attributes(attributes) {
    d_attributes.detachedState = qormt::ThreadAttributes::e_CREATE_DETACHED;
}

bool Workers::isWorker() const { return t_workers == this; }

int Workers::startWorker() {
    qormt::ThreadUtil::Handle handle{};
    // Keeps the object alive until run() has returned.
    const auto run = [self = shared_from_this()] { self->run(); };
    const int result = qormt::ThreadUtil::createWithSignalsBlocked(&handle, d_attributes, run);
    // The caller holds d_mutex, which run() needs before it works, so no thread can end before it
    // is counted.
    if (result == 0) ++d_numThreads;
    return result;
}

void Workers::countStart() {
    ++d_numStarts;
    tellProgress();
}

void Workers::waitForEnd() {
    waitUntil([this](int numExcused) REQUIRES(d_mutex) { return d_numThreads <= numExcused; });
}

void Workers::run() {
    t_workers = this;
    qormt::LockGuard guard(d_mutex);
    work();
    --d_numThreads;
    tellProgress();
}

}  // namespace Tarnwell::qenmt
