/*
 * Checks a scheduler of single events and repeating clocks: which callbacks run, in what order,
 * and what happens when they are cancelled, moved, stopped or destroyed in between. The fixture's
 * tests use a clock that moves only when told to, so callbacks that append numbers to d_numbers
 * give an exact sequence. The other tests build a scheduler of their own, to start it late or not
 * at all, or to run it by the system's clocks.
 */
#include "qenmt_timereventscheduler.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <vector>

#include "qenmt_testtimesource.h"
#include "qormt_latch.h"
#include "qormt_semaphore.h"

using namespace Tarnwell;
using qenmt::TestTimeSource;
using qenmt::TimerEventScheduler;
using qormt::Latch;
using qors::SystemClockType;
using qors::SystemTime;
using qors::TimeInterval;
using testing::ElementsAre;

namespace {

const TimeInterval SECOND(1, 0);

class TimerEventSchedulerTest : public testing::Test {
protected:
    // Starts only once d_time is in place. Since d_numbers is declared first, it is destroyed last
    // and outlives the scheduler whose callbacks write to it.
    TimerEventSchedulerTest() { EXPECT_EQ(d_scheduler.start(), 0); }

    auto append(int number) {
        return [this, number] { d_numbers.push_back(number); };
    }
    // Counts from the start of the test, not from now: after advance(2), schedule(3, ...) is due
    // one second later, and schedule(0, ...) is overdue.
    int schedule(int seconds, TimerEventScheduler::Callback callback, uint64_t key = 0) {
        return d_scheduler.scheduleEvent(d_start + TimeInterval(seconds, 0), std::move(callback), key);
    }
    void advance(int seconds) { d_time.advanceTimeAndWait(TimeInterval(seconds, 0)); }

    std::vector<int> d_numbers;
    TimerEventScheduler d_scheduler;
    TestTimeSource d_time{d_scheduler.dispatcher()};
    const TimeInterval d_start = d_time.now();
};

}  // namespace

TEST_F(TimerEventSchedulerTest, runsWhatIsDueInTheOrderOfTimeAndArrival) {
    // The clock comes first and is due in second 2 like two of the events, yet its 0 is expected
    // after their 2 and 3. It isn't among the four that numEvents() counts either.
    const int clock = d_scheduler.startClock(SECOND, append(0), d_start + TimeInterval(2, 0));
    schedule(3, append(4));
    schedule(2, append(2));
    schedule(2, append(3));
    schedule(1, append(1));
    EXPECT_EQ(d_scheduler.numEvents(), 4);
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(1));
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(1, 2, 3, 0));
    EXPECT_EQ(d_scheduler.cancelClock(clock), 0);
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(1, 2, 3, 0, 4));
    EXPECT_EQ(d_scheduler.numEvents(), 0);
}

TEST_F(TimerEventSchedulerTest, makesUpForTheRunsThatAClockMissed) {
    ASSERT_NE(d_scheduler.startClock(TimeInterval(2, 0), append(1)), -1);
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre());
    advance(8);  // 3.5 periods late
    // Second 9 is reached in one step, so the runs of seconds 2, 4, 6 and 8 are made up for one by
    // one. The next comes in second 10, not a whole period after the late ones.
    EXPECT_THAT(d_numbers, ElementsAre(1, 1, 1, 1));
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(1, 1, 1, 1, 1));
    for (const TimeInterval& period : {TimeInterval(), TimeInterval(-1, 0)}) {
        EXPECT_EQ(d_scheduler.startClock(period, append(2)), -1);
    }
    EXPECT_EQ(d_scheduler.numClocks(), 1);
    d_scheduler.cancelAllClocks();
    EXPECT_EQ(d_scheduler.numClocks(), 0);
    advance(10);
    EXPECT_EQ(d_numbers.size(), 5u);
}

TEST_F(TimerEventSchedulerTest, movesAndCancelsWhatHasNotBegunToRun) {
    const int moved = schedule(1, append(1), 7), cancelled = schedule(1, append(2), 8);
    // A wrong key changes nothing: had the event moved to d_start, it would run in the advance to
    // second 2.
    EXPECT_EQ(d_scheduler.rescheduleEvent(moved, 8, d_start), 1);
    EXPECT_EQ(d_scheduler.rescheduleEvent(moved, 7, d_start + TimeInterval(3, 0)), 0);
    EXPECT_EQ(d_scheduler.cancelEvent(cancelled, 7), -1);
    EXPECT_EQ(d_scheduler.cancelEvent(cancelled, 8), 0);
    advance(2);
    EXPECT_THAT(d_numbers, ElementsAre());
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(1));
    // The event has run, so its handle is stale. With wait set the calls must fail in the same way
    // and not block.
    for (bool wait : {false, true}) {
        EXPECT_EQ(d_scheduler.cancelEvent(moved, 7, wait), -1);
        EXPECT_EQ(d_scheduler.rescheduleEvent(moved, 7, d_start, wait), 1);
        EXPECT_EQ(d_scheduler.cancelEvent(-1, 0, wait), -1);
        EXPECT_EQ(d_scheduler.cancelClock(-1, wait), -1);
    }
    schedule(9, append(3));
    d_scheduler.cancelAllEvents(true);
    advance(9);
    EXPECT_THAT(d_numbers, ElementsAre(1));
}

TEST_F(TimerEventSchedulerTest, letsCallbacksCancelEachOtherAndThemselves) {
    int own = -1, next = -1, clock = -1;
    own = schedule(1, [&] {
        // The event is already running: it can't be cancelled any more, and waiting for its end
        // from inside would never finish. The next one is due at the same time but hasn't begun,
        // so it can be cancelled.
        EXPECT_EQ(d_scheduler.cancelEvent(own, 0, true), -1);
        EXPECT_EQ(d_scheduler.cancelEvent(next, 0, true), 0);
        EXPECT_EQ(d_scheduler.numEvents(), 0);
    });
    next = schedule(1, append(1));
    clock = d_scheduler.startClock(SECOND, [&] {
        d_numbers.push_back(2);
        EXPECT_EQ(d_scheduler.cancelClock(clock, true), 0);
    });
    advance(5);
    EXPECT_THAT(d_numbers, ElementsAre(2));
}

TEST_F(TimerEventSchedulerTest, waitsForTheCallbackThatItCameTooLateFor) {
    for (bool isClock : {false, true}) {
        Latch started(1);
        qormt::Semaphore mayEnd;
        std::atomic<bool> hasEnded{false};
        const auto callback = [&] {
            started.arrive();
            mayEnd.wait();
            hasEnded = true;
        };
        const int handle = isClock ? d_scheduler.startClock(SECOND, callback) : schedule(0, callback);
        // Doesn't wait for the callbacks, as advance() would: this one blocks until the helper
        // posts.
        d_time.advanceTime(SECOND);
        started.wait();
        std::thread helper([&] { mayEnd.post(); });
        // The event has begun and gives -1, while the clock's later runs can still be cancelled,
        // which gives 0. Either way the call must return after the callback, which uses locals of
        // this loop.
        if (isClock) {
            EXPECT_EQ(d_scheduler.cancelClock(handle, true), 0);
        } else {
            EXPECT_EQ(d_scheduler.cancelEvent(handle, 0, true), -1);
        }
        EXPECT_TRUE(hasEnded);
        helper.join();
    }
}

TEST_F(TimerEventSchedulerTest, waitsForAnEventThatIsDueAndCannotBeMovedAnyMore) {
    Latch started(1), isTooLate(1);
    schedule(1, [&] {
        started.arrive();
        isTooLate.wait();
    });
    for (int i = 0; i < 50; ++i) schedule(1, [] { std::this_thread::yield(); });
    const int last = schedule(1, append(1), 7);
    d_time.advanceTime(SECOND);
    started.wait();
    // Due, though not begun, is too late to move. This call must not wait, as the first callback
    // stays blocked until isTooLate arrives.
    EXPECT_EQ(d_scheduler.rescheduleEvent(last, 7, d_start + TimeInterval(9, 0)), 1);
    isTooLate.arrive();
    EXPECT_EQ(d_scheduler.rescheduleEvent(last, 7, d_start + TimeInterval(9, 0), true), 1);
    EXPECT_THAT(d_numbers, ElementsAre(1));
}

TEST_F(TimerEventSchedulerTest, keepsWhatIsQueuedWhileItIsStopped) {
    schedule(1, [this] {
        d_scheduler.stop();
        d_numbers.push_back(1);
    });
    schedule(2, append(2));
    ASSERT_NE(d_scheduler.startClock(TimeInterval(3, 0), append(3)), -1);
    advance(1);
    d_scheduler.stop();
    // Seconds 2 and 3 pass while nothing may run; advance(0) then lets the overdue event and clock
    // catch up without moving the time.
    advance(2);
    EXPECT_THAT(d_numbers, ElementsAre(1));
    EXPECT_EQ(d_scheduler.start(), 0);
    EXPECT_EQ(d_scheduler.start(), 0);
    advance(0);
    EXPECT_THAT(d_numbers, ElementsAre(1, 2, 3));
}

TEST_F(TimerEventSchedulerTest, reachesAnEventByAHandleThatTurnedNegative) {
    int handle = 0;
    for (int i = 0; i < 20'000; ++i) {
        ASSERT_NE(handle = schedule(1, append(i)), -1);
        ASSERT_EQ(d_scheduler.cancelEvent(handle), 0);
    }
    handle = schedule(1, append(0));
    // Negative handles are valid and only -1 means failure, so callers mustn't test for less than
    // 0.
    EXPECT_LT(handle, 0);
    EXPECT_EQ(d_scheduler.rescheduleEvent(handle, 0, d_start + TimeInterval(2, 0)), 0);
    EXPECT_EQ(d_scheduler.cancelEvent(handle), 0);
}

TEST_F(TimerEventSchedulerTest, isNotHeldUpByWhatIsAlwaysDue) {
    std::atomic<bool> isDone{false};
    qor::function<void()> again = [&] {
        // Due at d_start, which never lies ahead, so the event is due again as soon as it has run.
        if (!isDone) schedule(0, again);
    };
    schedule(0, again);
    ASSERT_NE(d_scheduler.startClock(TimeInterval(0, 1), [] {}), -1);
    schedule(1, [&] { isDone = true; });
    d_time.advanceTime(SECOND);
    while (!isDone) std::this_thread::yield();
    d_scheduler.stop();
}

TEST(TimerEventScheduler, canBeDestroyedByItsOwnCallback) {
    auto scheduler = std::make_unique<TimerEventScheduler>();
    auto captured = std::make_shared<int>();
    Latch destroyed(1);
    ASSERT_NE(scheduler->scheduleEvent(TimeInterval(1, 0),
                                       [&] {
                                           scheduler = nullptr;
                                           EXPECT_EQ(captured.use_count(), 2);  // here and in never
                                           destroyed.arrive();
                                       }),
              -1);
    const auto never = [captured] { ADD_FAILURE() << "a callback of a destroyed scheduler"; };
    for (const TimeInterval& time : {TimeInterval(1, 0), SystemTime::nowRealtimeClock() + TimeInterval(60, 0)}) {
        ASSERT_NE(scheduler->scheduleEvent(time, never), -1);
        ASSERT_NE(scheduler->startClock(
                      SECOND, [] {}, time),
                  -1);
    }
    // From the start on, the callback may reset the pointer at any moment, so this thread no
    // longer reads it.
    TimerEventScheduler& reference = *scheduler;
    ASSERT_EQ(reference.start(), 0);
    destroyed.wait();
}

TEST(TimerEventScheduler, runsAtTimesOfEitherClock) {
    for (auto clock : {SystemClockType::e_REALTIME, SystemClockType::e_MONOTONIC}) {
        std::vector<int> numbers;
        Latch done(1);
        std::vector<TimeInterval> times;
        TimerEventScheduler scheduler(clock, [&](const TimerEventScheduler::Callback& callback) {
            times.push_back(SystemTime::now(clock));
            callback();
        });
        const TimeInterval time = SystemTime::now(clock) + TimeInterval(0, 5'000'000);
        // Equal times stay in order, however the clocks are read.
        for (int i = 0; i < 100; ++i) {
            ASSERT_NE(scheduler.scheduleEvent(time, [&, i] { numbers.push_back(i); }), -1);
        }
        ASSERT_NE(scheduler.scheduleEvent(TimeInterval(INT64_MAX, 0), [] {}), -1);
        // Queued last for the same time, so all 100 numbers are there when it arrives.
        ASSERT_NE(scheduler.scheduleEvent(time, [&] { done.arrive(); }), -1);
        ASSERT_EQ(scheduler.start(), 0);
        done.wait();
        scheduler.stop();
        EXPECT_EQ(numbers.size(), 100u);
        EXPECT_TRUE(std::is_sorted(numbers.begin(), numbers.end()));
        EXPECT_GE(times.front() + TimeInterval(0, 1'000'000), time);
    }
}

TEST(TimerEventScheduler, refusesWhatDoesNotFit) {
    TimerEventScheduler scheduler(SystemClockType::e_MONOTONIC, nullptr, 255, 0);
    int numEvents = 0, numClocks = 0;
    while (scheduler.scheduleEvent(SECOND, [] {}) != -1) ++numEvents;
    while (scheduler.startClock(SECOND, [] {}) != -1) ++numClocks;
    EXPECT_EQ(numEvents, 510);
    EXPECT_EQ(numClocks, 254);
    EXPECT_EQ(scheduler.numClocks(), 254);

    // With no lock held.
    const auto countEvents = [&](void*) { numEvents = -scheduler.numEvents(); };
    // A shared_ptr calls its deleter even for a null pointer, so destroying the refused callback
    // calls numEvents(). That could deadlock if the scheduler held its lock meanwhile; the minus
    // sign shows that the deleter ran.
    TimerEventScheduler::Callback refused = [object = std::shared_ptr<void>(nullptr, countEvents)] {};
    EXPECT_EQ(scheduler.scheduleEvent(SECOND, std::move(refused)), -1);
    EXPECT_EQ(numEvents, -510);
}

TEST(TimerEventScheduler, losesAndDoublesNothingUnderLoad) {
    TimerEventScheduler scheduler;
    ASSERT_EQ(scheduler.start(), 0);
    std::atomic<int> scheduled{0}, cancelled{0}, runs{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 1000; ++round) {
                const TimeInterval now = SystemTime::nowRealtimeClock();
                const int handle = scheduler.scheduleEvent(now + TimeInterval(0, round % 3 * 10'000), [&] { ++runs; });
                if (handle != -1) ++scheduled;
                // Odd rounds cancel: 1, 5 and 9 wait, 3, 7 and 11 don't. A cancel that comes too
                // late isn't counted, as the callback then counts itself in runs.
                if (round % 2 && scheduler.cancelEvent(handle, 0, round % 4 == 1) == 0) ++cancelled;
                if (round % 100 == 0) {
                    scheduler.stop();
                    EXPECT_EQ(scheduler.start(), 0);
                }
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    while (scheduler.numEvents() > 0) std::this_thread::yield();
    // An event that is running is no longer in numEvents(), so the last ++runs may still be under
    // way.
    scheduler.stop();
    EXPECT_EQ(runs + cancelled, scheduled);
}
