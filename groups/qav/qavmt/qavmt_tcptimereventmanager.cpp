/*
 * Runs a loop on one thread that waits for sockets, then runs the queued jobs, then the timers
 * that are due. Calls from other threads become jobs in a queue under a mutex, and a flag set
 * under the same mutex tells them whether the loop sleeps and needs a signal through an event
 * descriptor. While no thread runs, socket calls work on the event manager directly, under that
 * mutex. The state lives in a shared core that the thread holds too, so a callback may destroy the
 * manager and still return into the loop.
 */
#include "qavmt_tcptimereventmanager.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <iterator>
#include <new>
#include <optional>
#include <utility>
#include <vector>

#include "qavso_defaulteventmanager.h"
#include "qencc_timeditemqueue.h"
#include "qormt_latch.h"
#include "qors_assert.h"
#include "qors_descriptor.h"
#include "qors_log.h"
#include "qors_systemtime.h"

#define LOG_ERROR(...) qors::Log::logFormattedMessage(qors::LogSeverity::ERROR, __FILE__, __LINE__, __VA_ARGS__)

namespace Tarnwell::qavmt {
namespace {

constexpr int MAX_NUM_RETRIES = 3;
constexpr int NUM_TIMER_INDEX_BITS = 17;

using EventManager = qavso::EventManager;
using qavso::SocketEventType;

}  // namespace

// Wakes the dispatcher thread. A counter of the system, which is readable once somebody has added to it.
struct TcpTimerEventManager::ControlChannel {
    std::atomic<int> handle{-1};

    ~ControlChannel() { close(); }

    void close() {
        // The handle is -1 before the descriptor is closed, so a second close() does nothing.
        // Other code takes -1 to mean that there is no channel.
        if (handle != -1) ::close(handle.exchange(-1));
    }

    [[nodiscard]] int open() {
        // Being nonblocking matters at both ends: signal() fails with EAGAIN when the counter is
        // full, and drain() does when it is zero, where either would otherwise hang.
        handle = qors::Descriptor::keepOffStandardStreams(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
        if (handle != -1) return 0;
        LOG_ERROR("(PID: %d) Failed to create control channel (platformErrorCode = %d, rc = %d).\n", getpid(), errno,
                  -1);
        return -1;
    }

    void signal() {
        const uint64_t one = 1;
        ssize_t rc = 0;
        do {
            rc = write(handle, &one, sizeof one);
        } while (rc == -1 && errno == EINTR);
        if (rc == sizeof one || errno == EAGAIN) return;  // it is full: the dispatcher knows
        LOG_ERROR("(PID: %d) Failed to communicate request to control channel (platformErrorCode = %d, rc = %d).\n",
                  getpid(), errno, static_cast<int>(rc));
    }

    // One read takes the whole counter and sets it to zero, so several signals cost one wakeup.
    // False means an error such as EBADF: the handle is no longer our event descriptor.
    bool drain() {
        uint64_t count = 0;
        return read(handle, &count, sizeof count) == sizeof count || errno == EAGAIN || errno == EINTR;
    }
};

struct TcpTimerEventManager::Core : std::enable_shared_from_this<Core> {
    struct Job {
        Job(Callback&& callback, bool isOwn) : run(std::move(callback)), isRequest(isOwn) {}

        Callback run;
        bool isRequest;  // comes from a function of this class, and is carried out in any case
    };
    using Timers = qencc::TimedItemQueue<Callback>;

    explicit Core(bool collectTimeMetrics) {
        if (collectTimeMetrics) metrics.emplace(2, qavso::TimeMetrics::IO_CATEGORY);
        events = qavso::DefaultEventManagerUtil::create(metrics ? &*metrics : nullptr);
    }

    // Compares with this core, so the dispatcher of another manager counts as a foreign thread. A
    // thread inside becomeDisabled() counts as the dispatcher.
    bool isDispatcherThread() const { return s_dispatching == this; }

    void run();
    void waitForEvents();
    void runJobs();
    void runTimers();

    void post(Callback&& run, bool isRequest);
    void wake();
    std::shared_ptr<Core> takeSleeper() REQUIRES(mutex);
    std::vector<Job> takeJobs(bool areRequests) REQUIRES(mutex);
    void becomeDisabled();

    // Does something with the sockets: here and now if nobody else is at them, otherwise on the dispatcher thread.
    template <class Action>
    int onSockets(Action action);
    // Waits for the answer.
    template <class Question>
    int askSockets(Question question);

    int watchControlChannel();
    void rebuildControlChannel();

    qors::TimeInterval toMonotonicTime(const qors::TimeInterval& realtime);

    // On whose behalf this thread handles sockets.
    static thread_local const Core* s_dispatching;

    qormt::Mutex mutex;
    std::vector<Job> jobs GUARDED_BY(mutex);
    qormt::ThreadUtil::Handle thread GUARDED_BY(mutex) = qormt::ThreadUtil::invalidHandle();
    bool isEnabled GUARDED_BY(mutex) = false;
    bool isWaiting GUARDED_BY(mutex) = false;  // the dispatcher doesn't see new jobs and timers until it is woken

    Timers timers{NUM_TIMER_INDEX_BITS};
    ControlChannel controlChannel;
    // A copy of the event manager's count without the control channel, so that other threads can
    // read it without asking the dispatcher.
    std::atomic<int> numSocketEvents{0};
    std::atomic<int64_t> clockOffset{0};  // nanoseconds from the realtime to the monotonic clock
    // The event manager gets a pointer to this, so it has to be declared before it and destroyed
    // after it.
    std::optional<qavso::TimeMetrics> metrics;

    // The rest belongs to the dispatcher thread; while there is none, the sockets belong to the holder of the mutex.
    std::unique_ptr<EventManager> events;
    int numControlChannelReinitializations = 0;
    // Looked at between rounds only. The jobs and due timers of the round in which it is set still
    // run, unless the manager is destroyed.
    bool isStopping = false;
    std::vector<Job> currentJobs;  // and timers: those before the next one have run
    size_t nextJob = 0;
    std::vector<Timers::Item> currentTimers;
    size_t nextTimer = 0;
};

thread_local const TcpTimerEventManager::Core* TcpTimerEventManager::Core::s_dispatching = nullptr;

void TcpTimerEventManager::Core::run() {
    s_dispatching = this;
    if (metrics) metrics->switchTo(qavso::TimeMetrics::CPU_CATEGORY);
    while (!isStopping) {
        waitForEvents();
        runJobs();
        runTimers();
    }
    if (metrics) metrics->switchTo(qavso::TimeMetrics::IO_CATEGORY);
    s_dispatching = nullptr;
}

void TcpTimerEventManager::Core::waitForEvents() {
    bool mayWait = false;
    {
        const qormt::LockGuard lock(mutex);
        // Looking for jobs and announcing the sleep are one step under the mutex. A job posted
        // before it is found here; one posted after it sees the flag and sends a signal.
        mayWait = isWaiting = jobs.empty();
    }
    qors::TimeInterval deadline;  // long ago
    int numTimers = 0;
    // Taking at most 0 items, this only asks for the number of timers and the next deadline. It
    // must follow the announcement above: an earlier timer added after this reading then finds the
    // flag set and wakes the dispatcher.
    if (mayWait) timers.popExpired({}, 0, nullptr, &numTimers, &deadline);
    // Without jobs and timers this sleeps until a socket is ready. With jobs waiting, the deadline
    // is still the one long past, so the sockets are polled and the jobs follow at once.
    const int rc = mayWait && numTimers == 0 ? events->dispatch() : events->dispatch(deadline);
    // The wait may fail for harmless reasons. Reading from the control channel shows whether its
    // descriptor is still ours, and only if not is it replaced.
    if (rc < 0 && !controlChannel.drain()) rebuildControlChannel();
}

void TcpTimerEventManager::Core::runJobs() {
    {
        const qormt::LockGuard lock(mutex);
        isWaiting = false;
        // The swap lets the jobs run without the mutex. What they post lands in the other vector
        // and waits for the next round, so that sockets and timers get their turn in between.
        jobs.swap(currentJobs);
    }
    while (nextJob < currentJobs.size()) {
        // The job is moved to the stack and the index advanced before the call, because the job
        // may destroy the manager, which empties currentJobs. It is also destroyed before the next
        // one starts.
        const Callback run = std::move(currentJobs[nextJob++].run);
        run();
    }
    currentJobs.clear();
    nextJob = 0;
}

void TcpTimerEventManager::Core::runTimers() {
    if (timers.length() == 0) return;
    // The clock is read once per round. A timer that a callback sets for a time already past runs
    // in the next round, not in this loop.
    timers.popExpired(qors::SystemTime::nowMonotonicClock(), INT_MAX, &currentTimers);
    while (nextTimer < currentTimers.size()) {
        const Callback run = std::move(currentTimers[nextTimer++].data);
        // Empty if an earlier callback of this round has deregistered the timer.
        if (run) run();
    }
    currentTimers.clear();
    nextTimer = 0;
}

// This core, if the caller has to wake its dispatcher. That may get to the job by itself, which may destroy the manager
// before the caller has given the signal.
std::shared_ptr<TcpTimerEventManager::Core> TcpTimerEventManager::Core::takeSleeper() {
    // Clearing the flag means one signal per sleep: the first caller wakes the dispatcher and
    // later ones just add their jobs. It is cleared for the dispatcher too, which is awake and
    // gets to the queue by itself.
    return std::exchange(isWaiting, false) && !isDispatcherThread() ? shared_from_this() : nullptr;
}

void TcpTimerEventManager::Core::post(Callback&& run, bool isRequest) {
    qormt::LockGuard lock(mutex);
    jobs.emplace_back(std::move(run), isRequest);
    const auto sleeper = takeSleeper();
    lock.unlock();
    // Sent after unlocking, so that the woken thread doesn't run straight into the held mutex.
    if (sleeper) controlChannel.signal();
}

void TcpTimerEventManager::Core::wake() {
    // The dispatcher looks at the timers again before its next sleep.
    if (isDispatcherThread()) return;
    qormt::LockGuard lock(mutex);
    const auto sleeper = takeSleeper();
    lock.unlock();
    if (sleeper) controlChannel.signal();
}

template <class Action>
int TcpTimerEventManager::Core::onSockets(Action action) {
    std::vector<qavso::SocketCallbackRegistry::SharedCallback> removed;  // destroyed after the lock
    const auto act = [&] {
        const int rc = action(*events);
        // With the channel open and 3 events registered, 2 are counted.
        numSocketEvents = events->numEvents() - (controlChannel.handle != -1);
        removed = events->takeRemoved();
        return rc;
    };
    if (isDispatcherThread()) return act();
    qormt::LockGuard lock(mutex);
    // This check and the adding of the job below share one lock. Otherwise a request could slip in
    // after becomeDisabled() had looked for the last time, and askSockets() would wait forever.
    if (!isEnabled) return act();
    // On the dispatcher thread the job calls this function again, which then acts directly. Its
    // result is dropped; the caller has already got 0.
    jobs.emplace_back([this, action = std::move(action)]() mutable { onSockets(std::move(action)); }, true);
    const auto sleeper = takeSleeper();
    lock.unlock();
    if (sleeper) controlChannel.signal();
    return 0;
}

template <class Question>
int TcpTimerEventManager::Core::askSockets(Question question) {
    int answer = 0;
    qormt::Latch isAnswered(1);
    // Captures by reference hold because this function doesn't return before the answer. On the
    // dispatcher thread the question is answered within the call, so the latch is already open at
    // the wait.
    onSockets([&](EventManager& manager) {
        answer = question(manager);
        isAnswered.arrive();
        return 0;
    });
    isAnswered.wait();
    return answer;
}

std::vector<TcpTimerEventManager::Core::Job> TcpTimerEventManager::Core::takeJobs(bool areRequests) {
    // Moves the wanted jobs to the end and keeps the order in both groups. Of a request A, a job B
    // and a request C, asking for requests returns A and C and leaves B.
    const auto rest =
        std::stable_partition(jobs.begin(), jobs.end(), [=](const Job& job) { return job.isRequest != areRequests; });
    std::vector<Job> taken(std::make_move_iterator(rest), std::make_move_iterator(jobs.end()));
    jobs.erase(rest, jobs.end());
    return taken;
}

void TcpTimerEventManager::Core::becomeDisabled() {
    // Takes the dispatcher's part once its thread has ended or failed to start. Without this, a
    // request would find the manager enabled and queue itself again without end. The old value is
    // restored, as the caller may be the dispatcher of another manager.
    const Core* const previous = std::exchange(s_dispatching, this);
    while (true) {
        // Those that came too late for the dispatcher thread: somebody may be waiting for an answer.
        std::vector<Job> requests;
        {
            const qormt::LockGuard lock(mutex);
            requests = takeJobs(true);
            // Cleared under the same lock that finds no requests left; from then on callers act on
            // the sockets themselves. Ordinary jobs stay for the next thread.
            isEnabled = !requests.empty();
        }
        if (requests.empty()) break;
        for (const Job& request : requests) request.run();
    }
    s_dispatching = previous;
}

int TcpTimerEventManager::Core::watchControlChannel() try {
    return events->registerSocketEvent(controlChannel.handle, SocketEventType::READ, [this] {
        if (!controlChannel.drain()) rebuildControlChannel();
    });
} catch (const std::bad_alloc&) {
    return -1;
}

// Somebody else has closed our descriptors. The old one may be his by now: it is left alone.
void TcpTimerEventManager::Core::rebuildControlChannel() {
    // Never reset, so the fourth loss of the channel in the life of a core fails the assertion.
    ++numControlChannelReinitializations;
    QORS_ASSERT_OPT(numControlChannelReinitializations <= MAX_NUM_RETRIES);
    // Must come before open(), which overwrites the handle and may get the same number from the
    // system again.
    events->deregisterSocket(controlChannel.handle);
    int rc = controlChannel.open();
    QORS_ASSERT_OPT(0 == rc);
    rc = watchControlChannel();
    if (rc != 0) {
        LOG_ERROR(
            "(PID: %d) Failed to register controlChannel for READ events in qavmt_TcpTimerEventManager constructor "
            "(platformErrorCode: %d, rc = %d).\n",
            getpid(), errno, rc);
    }
    QORS_ASSERT_OPT(0 == rc);
}

// Two readings of the clocks are never equally far apart. Timers of one time must stay in order, so an offset serves
// until the clocks have really moved against each other. A reading during which the thread was held up says nothing.
qors::TimeInterval TcpTimerEventManager::Core::toMonotonicTime(const qors::TimeInterval& realtime) {
    constexpr int64_t TOLERANCE_NS = 1'000'000;
    int64_t before = 0, now = 0, after = 0;
    do {
        before = qors::TimeUtil::getTimer();
        now = qors::SystemTime::nowRealtimeClock().totalNanoseconds();
        after = qors::TimeUtil::getTimer();
    } while (after - before > TOLERANCE_NS);
    int64_t offset = clockOffset;
    // If the realtime clock shows 1000 s and the monotonic one 40 s, the offset is -960 s, and a
    // timer for 1005 s is due at 45 s. A new reading that differs by 0.2 ms changes nothing; one
    // that differs by 3 ms replaces the offset for later calls.
    if (std::abs(after - now - offset) > TOLERANCE_NS) clockOffset = offset = after - now;
    return realtime + qors::TimeInterval(0, offset);
}

TcpTimerEventManager::TcpTimerEventManager(bool collectTimeMetrics)
    : d_core(std::make_shared<Core>(collectTimeMetrics)) {}

TcpTimerEventManager::~TcpTimerEventManager() {
    if (disable() == 1) {
        // The thread's first callback may be what destroys the manager, so this waits until the
        // enable() that started the thread has let go of the mutex.
        const qormt::LockGuard lifecycle(d_lifecycleMutex);
        d_core->isStopping = true;
        // No thread can join itself, so it is detached and ends after the running callback. The
        // core, and with it the control channel, lasts until then.
        qormt::ThreadUtil::detach(dispatcherThread());
        // Leaves currentJobs empty, which ends the loop in runJobs() as soon as the running job
        // returns.
        const std::vector<Core::Job> unwanted = std::move(d_core->currentJobs);
    }
    deregisterAll();
    clearExecuteQueue();
}

int TcpTimerEventManager::enable(const qormt::ThreadAttributes& attributes) {
    // Comes before the lifecycle mutex: disable() holds that while it joins this very thread, and
    // both would wait forever.
    if (isDispatcherThread()) return 0;
    const qormt::LockGuard lifecycle(d_lifecycleMutex);
    {
        const qormt::LockGuard lock(d_core->mutex);
        if (d_core->isEnabled) return 0;
        if (d_core->controlChannel.handle == -1) {
            int rc = d_core->controlChannel.open();
            if (rc != 0) return rc;
            rc = d_core->watchControlChannel();
            if (rc != 0) {
                LOG_ERROR(
                    "(PID: %d) Failed to register controlChannel for READ events in qavmt_TcpTimerEventManager "
                    "enable() (rc = %d).\n",
                    getpid(), rc);
                d_core->controlChannel.close();
                return rc;
            }
        }
        // Set before the thread exists, so that from here on other threads queue their socket
        // calls instead of touching what the new thread is about to use. The channel stays open
        // after disable() and is used again.
        d_core->isEnabled = true;
        d_core->isStopping = false;
    }
    qormt::LockGuard lock(d_core->mutex);  // the thread's first callback may ask for its handle
    const int rc =
        qormt::ThreadUtil::createWithSignalsBlocked(&d_core->thread, attributes, [core = d_core] { core->run(); });
    lock.unlock();
    // Requests may have been queued while the manager counted as enabled; they are carried out
    // here.
    if (rc != 0) d_core->becomeDisabled();
    return rc;
}

int TcpTimerEventManager::disable() {
    if (isDispatcherThread()) return 1;
    const qormt::LockGuard lifecycle(d_lifecycleMutex);
    if (!isEnabled()) return 0;
    // Posted as a request, so that clearExecuteQueue() can't remove it and leave the join below
    // waiting. Jobs queued before it run first.
    d_core->post([core = d_core.get()] { core->isStopping = true; }, true);
    qormt::ThreadUtil::join(dispatcherThread());
    d_core->becomeDisabled();
    return 0;
}

bool TcpTimerEventManager::isEnabled() const {
    const qormt::LockGuard lock(d_core->mutex);
    return d_core->isEnabled;
}

bool TcpTimerEventManager::isDispatcherThread() const { return d_core->isDispatcherThread(); }

qormt::ThreadUtil::Handle TcpTimerEventManager::dispatcherThread() const {
    const qormt::LockGuard lock(d_core->mutex);
    return d_core->thread;
}

void TcpTimerEventManager::execute(Callback job) { d_core->post(std::move(job), false); }

void TcpTimerEventManager::clearExecuteQueue() {
    // The end of a job may add another.
    for (std::vector<Core::Job> unwanted;; unwanted.clear()) {
        // The lock ends with the loop body and the jobs are destroyed in the loop's step after it,
        // since their destructors may call execute(), which takes the same mutex. Jobs that the
        // dispatcher has already taken still run.
        const qormt::LockGuard lock(d_core->mutex);
        unwanted = d_core->takeJobs(false);
        if (unwanted.empty()) return;
    }
}

int TcpTimerEventManager::registerSocketEvent(int handle, SocketEventType::Enum type, Callback callback) {
    return d_core->onSockets([handle, type, callback = std::move(callback)](EventManager& manager) mutable {
        return manager.registerSocketEvent(handle, type, std::move(callback));
    });
}

void TcpTimerEventManager::deregisterSocketEvent(int handle, SocketEventType::Enum type) {
    d_core->onSockets([=](EventManager& manager) {
        manager.deregisterSocketEvent(handle, type);
        return 0;
    });
}

void TcpTimerEventManager::deregisterSocket(int handle) {
    d_core->onSockets([=](EventManager& manager) { return manager.deregisterSocket(handle); });
}

void TcpTimerEventManager::deregisterAllSocketEvents() {
    d_core->onSockets([core = d_core.get()](EventManager& manager) {
        const int numOwn = core->controlChannel.handle != -1;
        // With the channel open and nothing else registered this is 1 == 1, and there is nothing
        // to remove.
        if (manager.numEvents() == numOwn) return 0;
        manager.deregisterAll();
        if (numOwn == 0) return 0;
        // Removing everything took the control channel along. Unless it is watched again, no
        // signal would end the dispatcher's sleep.
        const int rc = core->watchControlChannel();
        if (rc != 0) {
            LOG_ERROR(
                "(PID: %d) Failed to register controlChannel after 'deregisterAllSocketEvents' "
                "(platformErrorCode: %d, rc = %d),\n",
                getpid(), errno, rc);
        }
        QORS_ASSERT_OPT(0 == rc);
        return 0;
    });
}

int TcpTimerEventManager::isRegistered(int handle, SocketEventType::Enum type) {
    return d_core->askSockets([=](EventManager& manager) { return manager.isRegistered(handle, type); });
}

int TcpTimerEventManager::numSocketEvents(int handle) {
    return d_core->askSockets([=](EventManager& manager) { return manager.numSocketEvents(handle); });
}

int TcpTimerEventManager::numTotalSocketEvents() const { return d_core->numSocketEvents; }

int TcpTimerEventManager::registerTimer(const qors::TimeInterval& time, Callback callback) {
    bool isEarliest = false;
    const int id = d_core->timers.add(d_core->toMonotonicTime(time), std::move(callback), 0, &isEarliest);
    // The dispatcher may be asleep until a later deadline, or without one. A timer that isn't the
    // earliest needs no signal, as the wakeup before it reads the deadline anew.
    if (isEarliest) d_core->wake();
    return id;
}

int TcpTimerEventManager::rescheduleTimer(int id, const qors::TimeInterval& time) {
    bool isEarliest = false;
    const int rc = d_core->timers.update(id, 0, d_core->toMonotonicTime(time), &isEarliest);
    // A timer moved to a later time may leave the old deadline in place: the dispatcher then
    // wakes, finds nothing due and sleeps again.
    if (isEarliest) d_core->wake();
    return rc;
}

void TcpTimerEventManager::deregisterTimer(int id) {
    if (d_core->timers.remove(id) == 0 || !isDispatcherThread()) return;
    // It may be due, and next in line after the one that runs now.
    for (size_t i = d_core->nextTimer; i < d_core->currentTimers.size(); ++i) {
        Core::Timers::Item& timer = d_core->currentTimers[i];
        if (timer.handle != id) continue;
        // The entry stays, emptied, so that the indices hold. If 7, 8 and 9 are due and the
        // callback of 7 deregisters 9, nextTimer is 1, the search finds index 2, and runTimers()
        // runs 8 and skips 9.
        const Callback unwanted = std::exchange(timer.data, {});
        return;
    }
}

void TcpTimerEventManager::deregisterAllTimers() {
    d_core->timers.removeAll();
    // Timers already taken for this round are no longer in the queue. Moving them out empties the
    // vector, so runTimers() stops after the callback that is running.
    if (isDispatcherThread()) const std::vector<Core::Timers::Item> unwanted = std::move(d_core->currentTimers);
}

int TcpTimerEventManager::numTimers() const { return d_core->timers.length(); }

void TcpTimerEventManager::deregisterAll() {
    deregisterAllTimers();
    deregisterAllSocketEvents();
}

qavso::TimeMetrics* TcpTimerEventManager::timeMetrics() const { return d_core->metrics ? &*d_core->metrics : nullptr; }

}  // namespace Tarnwell::qavmt
