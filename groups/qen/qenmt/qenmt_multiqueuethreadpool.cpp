/*
 * Runs the jobs of each queue by turns: a queue has at most one turn at work, which takes jobs
 * over from incoming to current and runs them one after the other, so they stay serial and in
 * order. Enqueuing, resuming and deleting with a cleanup post a turn where the queue has none, and
 * a turn that has used up its share posts the next. One mutex guards the states, the queues and
 * the counts, but is free while jobs run. All waits share one condition, so a change that somebody
 * may wait for has to be broadcast.
 */
#include "qenmt_multiqueuethreadpool.h"

#include <atomic>
#include <climits>
#include <map>
#include <thread>
#include <utility>
#include <vector>

#include "qormt_condition.h"
#include "qors_assert.h"

namespace Tarnwell::qenmt {

using qormt::LockGuard;

namespace {

// Then another queue gets the thread.
constexpr int MAX_JOBS_PER_TURN = 32;
// A queue that has held more gives the memory back.
constexpr size_t MAX_ROOM_KEPT = 1024;

// The running turn owns these, except for what comes in.
struct Jobs {
    std::vector<Job> current;
    size_t next = 0;  // in current
    std::vector<Job> incoming;
    Job cleanup;

    // Reads next and current, which a running turn changes without the mutex. So others may ask
    // only under the mutex and after seeing that the queue has no turn.
    bool isEmpty() const { return next == current.size() && incoming.empty(); }
    // The jobs go first, so what they captured is released before cleanup runs. Cleanup is taken
    // out before the call and so can't be called twice.
    void destroy() {
        current.clear();
        incoming.clear();
        if (const Job last = std::exchange(cleanup, nullptr)) last();
    }
};

struct Queue {
    bool isStopped() const { return isPaused || isDeleted; }
    // The id is set only while takeTurn() is at work; a turn that still waits for a thread doesn't
    // count as running.
    bool isRunning() const { return runner != std::thread::id(); }

    bool isEnabled = true;
    std::atomic<bool> isPaused{false}, isDeleted{false};  // the running turn looks at them after every job
    bool hasTurn = false;                                 // in the thread pool, waiting or running
    std::thread::id runner;                               // of the turn
    Jobs jobs;
};
using QueueRef = std::shared_ptr<Queue>;

}  // namespace

class MultiQueueThreadPool::Core : public std::enable_shared_from_this<Core> {
public:
    Core(ThreadPool* threadPool, bool ownsPool) : d_threadPool(threadPool), d_ownsPool(ownsPool) {}

    int start();
    void stop(bool removesQueues);
    void drain();

    int createQueue();
    int deleteQueue(int id, Job cleanup);
    int deleteQueue(int id);
    int enqueueJob(int id, Job& job);
    int setEnabled(int id, bool isEnabled);
    int pauseQueue(int id);
    int resumeQueue(int id);
    int drainQueue(int id);

private:
    enum State { RUNNING, CHANGING, STOPPED };

    // What the thread pool runs for a queue. Where it destroys it instead, being shut down, nobody may go on waiting
    // for it.
    class Turn {
    public:
        Turn(std::shared_ptr<Core> core, QueueRef queue) : d_core(std::move(core)), d_queue(std::move(queue)) {}
        Turn(const Turn&) { QORS_ASSERT_OPT("A turn is never copied" && 0); }
        Turn(Turn&&) = default;
        // A turn that still has its queue here never ran. While posting, this thread already holds
        // the mutex that loseTurn() would lock.
        ~Turn() {
            if (d_queue && !s_isPosting) d_core->loseTurn(d_queue);
        }
        // Taking the queue out tells the destructor that the turn was used, and leaves the counts
        // to takeTurn().
        void operator()() { d_core->takeTurn(std::exchange(d_queue, nullptr)); }

    private:
        // Keeps the core alive to the end of the turn, even when a job destroys the
        // MultiQueueThreadPool.
        std::shared_ptr<Core> d_core;
        QueueRef d_queue;  // null: taken
    };

    QueueRef find(int id) REQUIRES(d_mutex) {
        const auto found = d_queues.find(id);
        return found == d_queues.end() ? nullptr : found->second;
    }
    // Gives null also while the pool starts or stops; this is how stop() has new jobs refused as
    // soon as it sets CHANGING.
    QueueRef findRunning(int id) REQUIRES(d_mutex) {
        return d_state == RUNNING && d_threadPool->isEnabled() ? find(id) : nullptr;
    }
    QueueRef remove(int id) REQUIRES(d_mutex);

    bool giveTurn(const QueueRef& queue) REQUIRES(d_mutex);
    bool post(const QueueRef& queue) REQUIRES(d_mutex);
    void takeTurn(const QueueRef& queue);
    void loseTurn(const QueueRef& queue);
    void clearIfDeleted(Queue* queue) REQUIRES(d_mutex);

    bool isQuiet() REQUIRES(d_mutex);
    bool waitForState() REQUIRES(d_mutex);
    template <class Predicate>
    void waitUntil(Predicate isReached) REQUIRES(d_mutex);

    ThreadPool* const d_threadPool;  // not to be touched once all queues are deleted
    const bool d_ownsPool;

    qormt::Mutex d_mutex;
    qormt::Condition d_changed;
    State d_state GUARDED_BY(d_mutex) = STOPPED;
    std::map<int, QueueRef> d_queues GUARDED_BY(d_mutex);
    int d_nextId GUARDED_BY(d_mutex) = 1;
    int d_numTurns GUARDED_BY(d_mutex) = 0;           // in the thread pool
    int d_numRunning GUARDED_BY(d_mutex) = 0;         // of these
    int d_numWaitingRunners GUARDED_BY(d_mutex) = 0;  // whose jobs wait in an operation of this pool

    static inline thread_local const Core* s_runnersPool = nullptr;  // whose turn the calling thread runs
    static inline thread_local bool s_isPosting = false;             // a turn that is refused was never counted
};

int MultiQueueThreadPool::Core::start() {
    LockGuard guard(d_mutex);
    if (!waitForState()) return -1;
    if (d_state == RUNNING) return 0;
    d_state = CHANGING;
    // The mutex is free during the thread pool's start; CHANGING keeps other calls of start() and
    // stop() out meanwhile.
    guard.unlock();
    const int result = d_ownsPool ? d_threadPool->start() : 0;
    guard.lock();
    for (auto& [id, queue] : d_queues) queue->isEnabled = true;
    d_state = result == 0 ? RUNNING : STOPPED;
    d_changed.broadcast();
    return result;
}

void MultiQueueThreadPool::Core::stop(bool removesQueues) {
    // Declared before the guard, so that it is destroyed after the mutex is released.
    std::map<int, QueueRef> removed;
    LockGuard guard(d_mutex);
    if (!waitForState() || (d_state == STOPPED && !removesQueues)) return;
    d_state = CHANGING;
    waitUntil([this]() REQUIRES(d_mutex) { return isQuiet(); });

    if (removesQueues) {
        removed.swap(d_queues);
        d_nextId = 1;
        // All queues are marked before the first is cleared, because clearIfDeleted() gives up the
        // mutex in between. A queue that is still running is cleared by its own turn.
        for (const auto& [id, queue] : removed) queue->isDeleted = true;
        d_changed.broadcast();
        for (const auto& [id, queue] : removed) {
            if (!queue->isRunning()) clearIfDeleted(queue.get());
        }
    }
    // Turns that end or are destroyed during the next call need the mutex.
    guard.unlock();
    // A job leaves the threads alone: their jobs may be waiting here for its end.
    if (d_ownsPool && !d_threadPool->isWorker()) removesQueues ? d_threadPool->stop() : d_threadPool->drain();
    guard.lock();
    d_state = STOPPED;
    d_changed.broadcast();
}

void MultiQueueThreadPool::Core::drain() {
    LockGuard guard(d_mutex);
    waitUntil([this]() REQUIRES(d_mutex) { return d_state == STOPPED || isQuiet(); });
}

int MultiQueueThreadPool::Core::createQueue() {
    LockGuard guard(d_mutex);
    int id = 0;
    // After INT_MAX the ids begin again at 1, so those still in use have to be skipped.
    do {
        id = d_nextId;
        d_nextId = id == INT_MAX ? 1 : id + 1;
    } while (d_queues.contains(id));
    d_queues[id] = std::make_shared<Queue>();
    return id;
}

QueueRef MultiQueueThreadPool::Core::remove(int id) {
    const QueueRef queue = findRunning(id);
    if (!queue) return nullptr;
    d_queues.erase(id);
    queue->isDeleted = true;
    d_changed.broadcast();
    return queue;
}

int MultiQueueThreadPool::Core::deleteQueue(int id, Job cleanup) {
    LockGuard guard(d_mutex);
    const QueueRef queue = remove(id);
    if (!queue) return 1;
    queue->jobs.cleanup = std::move(cleanup);
    // A turn that exists already runs the cleanup at its end. Otherwise one is posted just for
    // that, and where the thread pool refuses it, the cleanup runs here on the caller's thread.
    if (!queue->hasTurn && !post(queue)) clearIfDeleted(queue.get());
    return 0;
}

int MultiQueueThreadPool::Core::deleteQueue(int id) {
    LockGuard guard(d_mutex);
    const QueueRef queue = remove(id);
    if (!queue) return 1;
    // The caller is a job of this queue and would wait for itself; its turn clears the queue once
    // the job returns.
    if (queue->runner == std::this_thread::get_id()) return 0;
    waitUntil([&queue] { return !queue->isRunning(); });
    // Needed for a queue without a running turn. After a running one there is nothing left to
    // clear, and a turn still waiting for a thread will find the queue empty.
    clearIfDeleted(queue.get());
    return 0;
}

// The job is moved from only when it is accepted.
int MultiQueueThreadPool::Core::enqueueJob(int id, Job& job) {
    QORS_ASSERT_OPT(job);
    LockGuard guard(d_mutex);
    const QueueRef queue = findRunning(id);
    if (!queue || !queue->isEnabled) return 1;
    // First the turn, which can't begin before the mutex is free: so there is never a job to be taken back.
    if (!queue->hasTurn && !queue->isStopped() && !post(queue)) return 1;
    queue->jobs.incoming.push_back(std::move(job));
    return 0;
}

int MultiQueueThreadPool::Core::setEnabled(int id, bool isEnabled) {
    LockGuard guard(d_mutex);
    const QueueRef queue = findRunning(id);
    if (!queue) return 1;
    queue->isEnabled = isEnabled;
    return 0;
}

int MultiQueueThreadPool::Core::pauseQueue(int id) {
    LockGuard guard(d_mutex);
    const QueueRef queue = findRunning(id);
    if (!queue || queue->isPaused) return 1;
    queue->isPaused = true;
    if (queue->runner != std::this_thread::get_id()) {
        // Resuming ends this wait too, since the turn may then go on with further jobs for any
        // length of time.
        waitUntil([&queue] { return !queue->isRunning() || !queue->isPaused; });
    }
    return 0;
}

int MultiQueueThreadPool::Core::resumeQueue(int id) {
    LockGuard guard(d_mutex);
    const QueueRef queue = findRunning(id);
    if (!queue || !queue->isPaused) return 1;
    queue->isPaused = false;
    d_changed.broadcast();
    // Where no turn can be had, the pause is restored, so that a result of 1 leaves the queue as
    // it was.
    if (giveTurn(queue)) return 0;
    queue->isPaused = true;
    return 1;
}

int MultiQueueThreadPool::Core::drainQueue(int id) {
    // The queue's turn may need the very thread that would wait here.
    if (d_threadPool->isWorker()) return 1;
    LockGuard guard(d_mutex);
    const QueueRef queue = find(id);
    if (!queue) return 1;
    // A queue that isn't paused can have jobs but no turn after the thread pool destroyed it.
    // Nothing would run them soon, so the wait ends and the result is 1. For a paused queue with
    // jobs it lasts until somebody resumes or deletes it.
    waitUntil(
        [&queue] { return queue->isDeleted || (!queue->hasTurn && (queue->jobs.isEmpty() || !queue->isPaused)); });
    return !queue->isDeleted && queue->jobs.isEmpty() ? 0 : 1;
}

// False: there are jobs to run, but the thread pool takes none.
bool MultiQueueThreadPool::Core::giveTurn(const QueueRef& queue) {
    return queue->hasTurn || queue->isStopped() || queue->jobs.isEmpty() || post(queue);
}

bool MultiQueueThreadPool::Core::post(const QueueRef& queue) {
    struct Posting {
        Posting() { s_isPosting = true; }
        ~Posting() { s_isPosting = false; }
    } posting;
    // A refused Turn is destroyed at the end of this condition, while s_isPosting is still set.
    if (d_threadPool->enqueueJob(Turn(shared_from_this(), queue)) != 0) return false;
    // A turn that posts its successor passes its own count on, so the queue is counted once
    // throughout.
    if (!queue->hasTurn) ++d_numTurns;
    queue->hasTurn = true;
    return true;
}

void MultiQueueThreadPool::Core::takeTurn(const QueueRef& queue) {
    LockGuard guard(d_mutex);
    s_runnersPool = this;
    queue->runner = std::this_thread::get_id();
    ++d_numRunning;
    bool hasNextTurn = false;
    Jobs& jobs = queue->jobs;
    for (int numJobs = 0; !hasNextTurn && !queue->isStopped() && !jobs.isEmpty();) {
        if (jobs.next == jobs.current.size()) {
            jobs.current.clear();
            if (jobs.current.capacity() > MAX_ROOM_KEPT) jobs.current.shrink_to_fit();
            // The two vectors change places, so incoming gets the emptied one and can reuse its
            // memory.
            jobs.current.swap(jobs.incoming);
            jobs.next = 0;
        }
        guard.unlock();
        for (; numJobs < MAX_JOBS_PER_TURN && jobs.next < jobs.current.size() && !queue->isStopped(); ++numJobs) {
            // Moved into a local, so the job and its captures are destroyed right after it ran,
            // with the mutex free.
            const Job job = std::move(jobs.current[jobs.next++]);
            job();
        }
        guard.lock();
        // The count runs on over several batches. With 40 jobs queued, this turn runs 32 and posts
        // another for the remaining 8; with exactly 32 the queue is empty and no turn follows.
        if (numJobs < MAX_JOBS_PER_TURN) continue;
        // Where the thread pool takes no more jobs, this turn goes on.
        numJobs = 0;
        // isStopped() has to come first: a job may have destroyed the pool, and d_threadPool with
        // it, which post() would touch.
        hasNextTurn = !queue->isStopped() && !jobs.isEmpty() && post(queue);
    }
    // Comes before the runner is reset, so whoever waits for the end of the turn finds the jobs
    // already destroyed.
    clearIfDeleted(queue.get());
    s_runnersPool = nullptr;
    queue->runner = std::thread::id();
    --d_numRunning;
    if (!hasNextTurn) {
        queue->hasTurn = false;
        --d_numTurns;
    }
    d_changed.broadcast();
}

// The queue keeps its jobs, for the turn that comes with its next one.
void MultiQueueThreadPool::Core::loseTurn(const QueueRef& queue) {
    LockGuard guard(d_mutex);
    // A deleted queue gets no further turn, so its cleanup has to run now.
    clearIfDeleted(queue.get());
    queue->hasTurn = false;
    --d_numTurns;
    d_changed.broadcast();
}

void MultiQueueThreadPool::Core::clearIfDeleted(Queue* queue) {
    if (!queue->isDeleted) return;
    Jobs unwanted = std::exchange(queue->jobs, {});
    // Destructors of jobs and the cleanup may call this pool, which would lock the mutex again.
    // The jobs were taken out of the queue before, so nobody else sees them half destroyed.
    d_mutex.unlock();
    unwanted.destroy();
    d_mutex.lock();
}

// On a thread of the pool, turns that wait for a thread can't be waited for, nor jobs that wait here themselves.
bool MultiQueueThreadPool::Core::isQuiet() {
    // When two running jobs both call drain(), 2 <= 2 holds and both go on, where waiting for a
    // count of 0 would block them for good.
    return d_threadPool->isWorker() ? d_numRunning <= d_numWaitingRunners : d_numTurns == 0;
}

// False where another thread starts or stops the pool, which may be waiting for this one.
bool MultiQueueThreadPool::Core::waitForState() {
    if (d_state == CHANGING && d_threadPool->isWorker()) return false;
    waitUntil([this]() REQUIRES(d_mutex) { return d_state != CHANGING; });
    return true;
}

template <class Predicate>
void MultiQueueThreadPool::Core::waitUntil(Predicate isReached) {
    // Jobs of another MultiQueueThreadPool on the same threads are not counted in d_numRunning
    // here, so they don't count as waiting either.
    const int self = s_runnersPool == this ? 1 : 0;
    d_numWaitingRunners += self;
    // One more waiting runner can make isQuiet() true for others.
    if (self) d_changed.broadcast();
    while (!isReached()) d_changed.wait(d_mutex);
    d_numWaitingRunners -= self;
}

MultiQueueThreadPool::MultiQueueThreadPool(ThreadPool* threadPool)
    : d_core(std::make_shared<Core>(threadPool, false)) {}

// d_ownPool is declared before d_core, so it exists when the core takes its pointer.
MultiQueueThreadPool::MultiQueueThreadPool(const qormt::ThreadAttributes& attributes, int minThreads, int maxThreads,
                                           int maxIdleTime)
    : d_ownPool(std::make_unique<ThreadPool>(attributes, minThreads, maxThreads, maxIdleTime)),
      d_core(std::make_shared<Core>(d_ownPool.get(), true)) {}

MultiQueueThreadPool::~MultiQueueThreadPool() { shutdown(); }

int MultiQueueThreadPool::start() { return d_core->start(); }
void MultiQueueThreadPool::stop() { d_core->stop(false); }
void MultiQueueThreadPool::shutdown() { d_core->stop(true); }
void MultiQueueThreadPool::drain() { d_core->drain(); }

int MultiQueueThreadPool::createQueue() { return d_core->createQueue(); }
int MultiQueueThreadPool::deleteQueue(int id, Job cleanup) { return d_core->deleteQueue(id, std::move(cleanup)); }
int MultiQueueThreadPool::deleteQueue(int id) { return d_core->deleteQueue(id); }
int MultiQueueThreadPool::enqueueJob(int id, Job job) { return d_core->enqueueJob(id, job); }
int MultiQueueThreadPool::enableQueue(int id) { return d_core->setEnabled(id, true); }
int MultiQueueThreadPool::disableQueue(int id) { return d_core->setEnabled(id, false); }
int MultiQueueThreadPool::pauseQueue(int id) { return d_core->pauseQueue(id); }
int MultiQueueThreadPool::resumeQueue(int id) { return d_core->resumeQueue(id); }
int MultiQueueThreadPool::drainQueue(int id) { return d_core->drainQueue(id); }

}  // namespace Tarnwell::qenmt
