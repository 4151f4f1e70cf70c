// One thread, the dispatcher, that waits for sockets and timers and runs what other threads hand to it. Every
// connection lives on such a thread.
//
// All callbacks run on the dispatcher thread, one at a time, and are destroyed with no lock held. Any thread may call
// every function. Calls from the dispatcher thread act at once; those of other threads act there a little later, in the
// order in which they were made, and wait for it only in disable(), isRegistered() and numSocketEvents(). While there
// is no dispatcher thread, socket functions act at once, and jobs and timers wait for the next one.
#pragma once

#include <memory>

#include "qavso_socketeventtype.h"
#include "qavso_timemetrics.h"
#include "qor_function.h"
#include "qormt_mutex.h"
#include "qormt_threadutil.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qavmt {

class TcpTimerEventManager {
public:
    using Callback = qor::function<void()>;

    explicit TcpTimerEventManager(bool collectTimeMetrics = true);

    // Stops the dispatcher thread; jobs and timers that are left don't run. May be called from a callback: the thread
    // then ends when that returns.
    ~TcpTimerEventManager();
    TcpTimerEventManager(const TcpTimerEventManager&) = delete;
    TcpTimerEventManager& operator=(const TcpTimerEventManager&) = delete;

    // Starts the dispatcher thread, where there is none. 0, or what ThreadUtil::create() gives; -1 without descriptors.
    [[nodiscard]] int enable(const qormt::ThreadAttributes& attributes = {});
    // Ends the dispatcher thread, after the jobs that it has by now. 0; 1 from the dispatcher thread, which runs on.
    int disable();
    bool isEnabled() const;
    bool isDispatcherThread() const;
    qormt::ThreadUtil::Handle dispatcherThread() const;  // the last one that was started

    void execute(Callback job);
    void clearExecuteQueue();  // destroys the jobs that wait, without running them

    // Deregister a socket before it is closed. 0, or -1 when the system refuses the socket, which other threads than
    // the dispatcher don't learn.
    int registerSocketEvent(int handle, qavso::SocketEventType::Enum type, Callback callback);
    void deregisterSocketEvent(int handle, qavso::SocketEventType::Enum type);
    void deregisterSocket(int handle);
    void deregisterAllSocketEvents();
    int isRegistered(int handle, qavso::SocketEventType::Enum type);  // 1 or 0
    int numSocketEvents(int handle);
    int numTotalSocketEvents() const;
    static bool hasLimitedSocketCapacity() { return false; }

    // Timers are set by the realtime clock, and don't move when that is set. Returns the timer's id, which may be
    // negative and is never 0; -1 when there are too many. A timer that another thread than the dispatcher deregisters
    // may be about to run.
    int registerTimer(const qors::TimeInterval& time, Callback callback);
    int rescheduleTimer(int id, const qors::TimeInterval& time);  // 0, or 1 when it has run or never was
    void deregisterTimer(int id);
    void deregisterAllTimers();
    int numTimers() const;

    void deregisterAll();
    int numEvents() const { return numTimers() + numTotalSocketEvents(); }

    // Of the dispatcher thread; null when they aren't collected.
    qavso::TimeMetrics* timeMetrics() const;

private:
    struct ControlChannel;
    struct Core;  // what the dispatcher thread works on, and keeps until it ends

    const std::shared_ptr<Core> d_core;
    qormt::Mutex d_lifecycleMutex;  // held while the thread starts and ends; nothing else waits for it
};

}  // namespace Tarnwell::qavmt
