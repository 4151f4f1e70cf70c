// What the thread pools have in common: their threads, and how anybody waits for them, their own jobs included.
#pragma once

#include <memory>

#include "qormt_condition.h"
#include "qormt_threadattributes.h"

namespace Tarnwell::qenmt {

// Kept by the pool and by every thread, so that either may end first.
class Workers : public std::enable_shared_from_this<Workers> {
public:
    explicit Workers(const qormt::ThreadAttributes& attributes);
    virtual ~Workers() = default;

    bool isWorker() const;  // whether the calling thread is one of them

protected:
    // All that a thread does; it releases the mutex for its jobs.
    virtual void work() REQUIRES(d_mutex) = 0;

    [[nodiscard]] int startWorker() REQUIRES(d_mutex);
    int numThreads() const REQUIRES(d_mutex) { return d_numThreads; }

    // A start of the pool ends the waits for its end.
    void countStart() REQUIRES(d_mutex);
    unsigned numStarts() const REQUIRES(d_mutex) { return d_numStarts; }

    // Until isReached(numExcused). A job can't wait for its own thread, nor for others whose jobs wait here: so many
    // threads are excused.
    template <class Predicate>
    void waitUntil(Predicate isReached) REQUIRES(d_mutex);
    void waitForEnd() REQUIRES(d_mutex);
    void tellProgress() { d_progress.broadcast(); }

    qormt::Mutex d_mutex;

private:
    void run();

    qormt::ThreadAttributes d_attributes;
    qormt::Condition d_progress;
    unsigned d_numStarts GUARDED_BY(d_mutex) = 0;
    int d_numThreads GUARDED_BY(d_mutex) = 0;
    int d_numWaitingWorkers GUARDED_BY(d_mutex) = 0;
};

template <class Predicate>
void Workers::waitUntil(Predicate isReached) {
    const unsigned numStarts = d_numStarts;
    const bool isJob = isWorker();
    if (isJob) {
        ++d_numWaitingWorkers;
        tellProgress();
    }
    while (!isReached(isJob ? d_numWaitingWorkers : 0) && d_numStarts == numStarts) d_progress.wait(d_mutex);
    if (isJob) --d_numWaitingWorkers;
}

}  // namespace Tarnwell::qenmt
