/*
 * Runs jobs, timers and socket events through a TcpTimerEventManager on real threads and socket
 * pairs, and checks their order, the returned codes and the counts left behind. Tests often
 * register work while the manager is disabled, so that it is waiting when enable() starts the
 * dispatcher. Plain locals that callbacks write are read only after a latch, drain() or disable()
 * has made the test's thread wait for them.
 */
#include "qavmt_tcptimereventmanager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <numeric>
#include <thread>
#include <vector>

#include "qavso_socketimputil.h"
#include "qormt_latch.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {
namespace {

using qavso::SocketEventType;
using qavso::SocketImpUtil;
using qormt::Latch;
using qors::TimeInterval;

const TimeInterval PAST;

TimeInterval fromNow(int64_t milliseconds) {
    TimeInterval time = qors::SystemTime::nowRealtimeClock();
    time.addMilliseconds(milliseconds);
    return time;
}

struct SocketPair {
    SocketPair() { EXPECT_EQ(SocketImpUtil::socketPair(ends, SOCK_STREAM), 0); }
    ~SocketPair() {
        for (const int end : ends) SocketImpUtil::close(end);
    }
    int ends[2];
};

// Waits until everything that was posted before has run, and the timers due by then.
void drain(TcpTimerEventManager& manager) {
    // One pass isn't enough for a job that posts another: with "before" and the first latch
    // queued, "from within" lands behind that latch. The second latch is posted after the first
    // was reached, and so behind it. The manager must be enabled, or the wait never ends.
    for (int pass = 0; pass < 2; ++pass) {
        Latch done(1);
        manager.execute([&] { done.arrive(); });
        done.wait();
    }
}

TEST(TcpTimerEventManager, runsJobsInOrderOnItsThread) {
    TcpTimerEventManager manager;
    std::string calls;
    manager.execute([&] {
        calls += "before ";
        EXPECT_TRUE(manager.isDispatcherThread());
        EXPECT_EQ(manager.enable(), 0);
        EXPECT_EQ(manager.disable(), 1);
        manager.execute([&] { calls += "from within "; });
    });
    EXPECT_EQ(manager.disable(), 0);
    EXPECT_FALSE(manager.isEnabled());
    EXPECT_EQ(manager.enable(), 0);
    EXPECT_EQ(manager.enable(), 0);
    EXPECT_TRUE(manager.isEnabled());
    drain(manager);
    manager.execute([&] { calls += "last"; });
    EXPECT_EQ(manager.disable(), 0);  // after what was posted
    EXPECT_EQ(calls, "before from within last");
    manager.execute([&] { calls += "never"; });
    manager.clearExecuteQueue();
    EXPECT_EQ(manager.enable(), 0);
    drain(manager);
    EXPECT_EQ(calls, "before from within last");
}

TEST(TcpTimerEventManager, losesNothingWhileItIsSwitchedOnAndOff) {
    constexpr int THREADS = 4, JOBS = 3000;
    TcpTimerEventManager manager;
    // Needs no lock: only dispatchers append, one job at a time, and the test reads the lists
    // after the last disable().
    std::vector<std::vector<int>> runs(THREADS);
    std::atomic<int> numTimersRun{0}, numWorking{THREADS};
    SocketPair pair;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < THREADS; ++thread) {
        threads.emplace_back([&, thread] {
            for (int job = 0; job < JOBS; ++job) {
                manager.execute([&runs, thread, job] { runs[thread].push_back(job); });
                const int cancelled = manager.registerTimer(fromNow(100'000), [] { ADD_FAILURE(); });
                manager.registerTimer(PAST, [&] { ++numTimersRun; });
                manager.deregisterTimer(cancelled);
                if (job % 100 == 0) {
                    EXPECT_EQ(manager.isRegistered(pair.ends[0], SocketEventType::READ), 0);
                }
            }
            --numWorking;
        });
    }
    while (numWorking > 0) {
        EXPECT_EQ(manager.enable(), 0);
        EXPECT_EQ(manager.disable(), 0);
    }
    for (std::thread& thread : threads) thread.join();
    // The loop leaves the manager disabled, perhaps with work still waiting. This last round runs
    // it; then 4 * 3000 = 12'000 timers must have been called, and each list must read 0 to 2999
    // without gap, repeat or swap.
    EXPECT_EQ(manager.enable(), 0);
    drain(manager);
    EXPECT_EQ(manager.disable(), 0);
    std::vector<int> expected(JOBS);
    std::iota(expected.begin(), expected.end(), 0);
    for (const auto& run : runs) EXPECT_EQ(run, expected);
    EXPECT_EQ(numTimersRun, THREADS * JOBS);
    EXPECT_EQ(manager.numEvents(), 0);
}

// disable() has to wait for the running job, which waits for the posting thread. If disable() kept
// a lock that execute() or deregisterSocket() needs, all would wait forever. Socket 1000 was never
// registered, which deregisterSocket() has to bear.
TEST(TcpTimerEventManager, stopsWhileACallbackWaitsForAnotherCaller) {
    TcpTimerEventManager manager;
    ASSERT_EQ(manager.enable(), 0);
    Latch isRunning(1), hasPosted(1);
    manager.execute([&] {
        isRunning.arrive();
        hasPosted.wait();
    });
    isRunning.wait();
    std::thread stopping([&] { EXPECT_EQ(manager.disable(), 0); });
    std::thread posting([&] {
        manager.execute([] {});
        manager.deregisterSocket(1000);
        hasPosted.arrive();
    });
    stopping.join();
    posting.join();

    // The new thread may get the id of the dispatcher that has ended.
    std::thread([&] { EXPECT_EQ(manager.enable(), 0); }).join();
    drain(manager);
}

TEST(TcpTimerEventManager, servesSockets) {
    TcpTimerEventManager manager;
    SocketPair pair;
    Latch isReadable(1);
    char byte = 0;
    // The same registrations are made twice, before and after enable(). The second replaces the
    // first, so the counts stay at one for the socket and two in all.
    for (const bool isEnabled : {false, true}) {
        if (isEnabled) {
            ASSERT_EQ(manager.enable(), 0);
        }
        EXPECT_EQ(manager.registerSocketEvent(pair.ends[0], SocketEventType::READ,
                                              [&] {
                                                  EXPECT_EQ(SocketImpUtil::read(&byte, pair.ends[0], 1), 1);
                                                  isReadable.arrive();
                                              }),
                  0);
        EXPECT_EQ(manager.registerSocketEvent(pair.ends[1], SocketEventType::READ, [] {}), 0);
        EXPECT_EQ(manager.isRegistered(pair.ends[0], SocketEventType::READ), 1);
        EXPECT_EQ(manager.isRegistered(pair.ends[0], SocketEventType::WRITE), 0);
        EXPECT_EQ(manager.numSocketEvents(pair.ends[0]), 1);
        EXPECT_EQ(manager.numEvents(), 2);
    }
    EXPECT_EQ(SocketImpUtil::write(pair.ends[1], "x", 1), 1);
    isReadable.wait();
    EXPECT_EQ(byte, 'x');
    manager.deregisterSocketEvent(pair.ends[0], SocketEventType::READ);
    EXPECT_EQ(manager.numSocketEvents(pair.ends[0]), 0);
    manager.deregisterAllSocketEvents();
    EXPECT_EQ(manager.numSocketEvents(pair.ends[1]), 0);
    EXPECT_EQ(manager.numTotalSocketEvents(), 0);
    drain(manager);  // it still can be woken
}

// All but the 2 ms timer are long due when enable() is called, so the order comes from their
// times: PAST, 2 and 3 seconds, then the two of 5 seconds in the order of registration.
TEST(TcpTimerEventManager, runsTimersByTimeAndAge) {
    TcpTimerEventManager manager;
    std::string calls;
    const auto note = [&](const char* word) { return [&calls, word] { calls += word; }; };
    const TimeInterval sameTime(5, 0);
    Latch isLast(1);
    manager.registerTimer(fromNow(2), [&] { isLast.arrive(); });
    manager.registerTimer(sameTime, note("first "));
    manager.registerTimer(sameTime, note("second "));
    int cancelled = 0;
    // The callback reads running and cancelled by reference. Both have their values by then,
    // because nothing is called before enable().
    const int running = manager.registerTimer(PAST, [&] {
        calls += "past ";
        // A timer that is being called counts as gone: moving it gives 1, against 0 for the
        // waiting one below, and cancelling it is allowed.
        EXPECT_EQ(manager.rescheduleTimer(running, PAST), 1);
        manager.deregisterTimer(running);
        manager.deregisterTimer(cancelled);
        // Though its time is as early as any, it waits until the timers already due have been
        // called, and so comes last in calls.
        manager.registerTimer(PAST, note("next pass "));
    });
    cancelled = manager.registerTimer(TimeInterval(1, 0), note("cancelled "));
    manager.registerTimer(TimeInterval(2, 0), note("later "));
    const int moved = manager.registerTimer(sameTime, note("moved "));
    EXPECT_EQ(manager.rescheduleTimer(moved, TimeInterval(3, 0)), 0);
    ASSERT_EQ(manager.enable(), 0);
    isLast.wait();
    drain(manager);
    EXPECT_EQ(manager.disable(), 0);
    EXPECT_EQ(calls, "past later moved first second next pass ");
    EXPECT_EQ(manager.numTimers(), 0);

    // The manager is disabled again, so these timers pile up without being called. The 131'070th
    // still fits and the next gets -1; the timers from above must have given up their places.
    for (int i = 0; i < 131'070; ++i) ASSERT_NE(manager.registerTimer(sameTime, {}), -1);
    EXPECT_EQ(manager.registerTimer(sameTime, {}), -1);
}

TEST(TcpTimerEventManager, cancelsWhatIsDueFromATimer) {
    TcpTimerEventManager manager;
    Latch hasRun(1);
    manager.registerTimer(PAST, [&] {
        manager.deregisterAll();
        hasRun.arrive();
    });
    manager.registerTimer(PAST, [] { ADD_FAILURE(); });
    ASSERT_EQ(manager.enable(), 0);
    hasRun.wait();
    drain(manager);
}

// An object whose end calls back into the manager, wherever the last reference to it goes.
struct CallsAtItsEnd {
    CallsAtItsEnd(TcpTimerEventManager* eventManager, std::atomic<int>* count)
        : manager(eventManager), numEnds(count) {}
    // Each of these calls would hang if the manager dropped a callback while it held a lock that
    // the call needs.
    ~CallsAtItsEnd() {
        manager->execute([] {});
        manager->deregisterTimer(timer);
        manager->deregisterSocket(1000);
        ++*numEnds;
    }
    TcpTimerEventManager* manager;
    std::atomic<int>* numEnds;
    int timer = manager->registerTimer(fromNow(100'000), [] {});
};

TEST(TcpTimerEventManager, destroysCallbacksWithoutLocks) {
    std::atomic<int> numEnds{0};
    SocketPair pair;
    {
        TcpTimerEventManager manager;
        const auto owner = [&] { return [object = std::make_shared<CallsAtItsEnd>(&manager, &numEnds)] {}; };
        for (const bool isEnabled : {true, false}) {
            if (isEnabled) {
                ASSERT_EQ(manager.enable(), 0);
            } else {
                EXPECT_EQ(manager.disable(), 0);
            }
            manager.execute(owner());
            manager.registerTimer(PAST, owner());
            manager.deregisterTimer(manager.registerTimer(fromNow(100'000), owner()));
            manager.registerSocketEvent(pair.ends[0], SocketEventType::READ, owner());
            manager.registerSocketEvent(pair.ends[0], SocketEventType::READ, owner());
            manager.registerSocketEvent(pair.ends[1], SocketEventType::WRITE, owner());
            manager.deregisterSocket(pair.ends[1]);
            if (isEnabled) drain(manager);
        }
        manager.clearExecuteQueue();
    }
    // Two rounds of six: a job, a due timer, a cancelled timer, two READ callbacks, the second
    // replacing the first, and a WRITE callback. What the disabled round left waiting ended in
    // clearExecuteQueue() or with the manager.
    EXPECT_EQ(numEnds, 12);
}

TEST(TcpTimerEventManager, mayEndInItsOwnCallbacks) {
    SocketPair pair;
    const auto failure = [] { ADD_FAILURE(); };
    enum Place { JOB, TIMER, SOCKET };
    for (const Place place : {JOB, TIMER, SOCKET}) {
        auto* manager = new TcpTimerEventManager;
        Latch mayEnd(1), hasEnded(1);
        ASSERT_EQ(manager->enable(), 0);
        manager->execute([&] {
            // Holds the dispatcher until the test's thread has finished posting this job;
            // otherwise the manager could be deleted while that call to execute() is still inside
            // it.
            mayEnd.wait();
            // The deleter runs even for a null pointer, once the last copy of end is gone. The
            // first job holds one itself, so hasEnded can't arrive while that job still uses the
            // loop's locals.
            const auto end = [&, atItsEnd = std::shared_ptr<void>(nullptr, [&](void*) { hasEnded.arrive(); })] {
                manager->execute(failure);
                manager->registerTimer(PAST, failure);
                delete manager;
            };
            if (place == JOB) manager->execute(end);
            if (place == SOCKET) manager->registerSocketEvent(pair.ends[0], SocketEventType::WRITE, end);
            // Queued behind end, it must be dropped with the manager. The TIMER case clears it
            // from the queue instead, and the SOCKET case leaves it out, since a job could run
            // before the socket's turn.
            if (place != SOCKET) manager->execute(failure);
            if (place == TIMER) {
                manager->clearExecuteQueue();
                manager->registerTimer(PAST, end);
            }
            manager->registerTimer(fromNow(100'000), failure);
        });
        mayEnd.arrive();
        hasEnded.wait();
    }
}

}  // namespace
}  // namespace Tarnwell::qavmt
