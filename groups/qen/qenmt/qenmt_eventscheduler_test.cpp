/*
 * Drives a scheduler by a clock that is moved by hand and lets callbacks append numbers, whose
 * order shows which events ran. advance() moves the clock and waits until what is due has run, so
 * that the test can then read d_numbers without a lock. The destruction of callbacks is tested
 * apart, with a scheduler of its own on the monotonic clock.
 */
#include "qenmt_eventscheduler.h"

#include <gmock/gmock.h>

#include <atomic>
#include <thread>
#include <vector>

#include "qenmt_testtimesource.h"
#include "qormt_latch.h"
#include "qormt_semaphore.h"

using namespace Tarnwell;
using qenmt::EventScheduler;
using qenmt::TestTimeSource;
using qormt::Latch;
using qors::TimeInterval;
using testing::ElementsAre;

namespace {

class EventSchedulerTest : public testing::Test {
protected:
    auto append(int number) {
        return [this, number] { d_numbers.push_back(number); };
    }
    TimeInterval at(int seconds) const { return d_start + TimeInterval(seconds, 0); }
    void advance(int seconds) { d_time.advanceTimeAndWait(TimeInterval(seconds, 0)); }

    // The order of the members matters: the time source needs the scheduler's dispatcher, d_start
    // needs the time source, and the numbers must outlive the scheduler whose thread appends to
    // them.
    std::vector<int> d_numbers;
    EventScheduler d_scheduler;
    TestTimeSource d_time{d_scheduler.dispatcher()};
    const TimeInterval d_start = d_time.now();
};

}  // namespace

TEST_F(EventSchedulerTest, runsEventsInTheirOrder) {
    EventScheduler::EventHandle moved;
    d_scheduler.scheduleEvent(at(2), append(2));
    d_scheduler.scheduleEvent(at(2), append(3));
    d_scheduler.scheduleEvent(&moved, at(9), append(1));
    // An event moved to a time goes before those already queued for it, hence 1 before 2 and 3.
    EXPECT_EQ(d_scheduler.rescheduleEvent(moved, at(2)), 0);
    d_scheduler.scheduleRecurringEvent(TimeInterval(1, 0), append(0), at(2));
    EXPECT_EQ(d_scheduler.start(), 0);
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre());
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(0, 1, 2, 3));  // at equal times recurring events go first
    d_numbers.clear();
    d_scheduler.scheduleEvent(at(4), append(4));
    // The clock goes from 2 to 5. The single event was due at 4, the recurring one at 3, 4 and 5.
    advance(3);
    EXPECT_THAT(d_numbers, ElementsAre(4, 0, 0, 0));  // but an overdue one before them
    d_scheduler.stop();
    d_numbers.clear();
    d_scheduler.scheduleEvent(at(1), append(6));
    // Zero lies before at(1), so 5 runs before 6 although it was queued later. The recurring event
    // is next due at 6 and stays out, as the clock stands at 5.
    d_scheduler.scheduleEvent(TimeInterval(), append(5));  // a time like any other
    EXPECT_EQ(d_scheduler.start(), 0);
    advance(0);
    EXPECT_THAT(d_numbers, ElementsAre(5, 6));
}

TEST_F(EventSchedulerTest, makesUpForTheRunsThatARecurringEventMissed) {
    EXPECT_EQ(d_scheduler.start(), 0);
    d_scheduler.scheduleRecurringEvent(TimeInterval(2, 0), append(1));
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre());
    // The clock now stands at 9, so the runs due at 2, 4, 6 and 8 are made; the fifth is due at
    // 10.
    advance(8);
    EXPECT_THAT(d_numbers, ElementsAre(1, 1, 1, 1));
    advance(1);
    EXPECT_THAT(d_numbers, ElementsAre(1, 1, 1, 1, 1));
    d_scheduler.cancelAllEventsAndWait();
    advance(10);
    EXPECT_EQ(d_numbers.size(), 5u);
}

TEST_F(EventSchedulerTest, tellsWhatBecameOfAnEvent) {
    EXPECT_EQ(d_scheduler.start(), 0);
    for (auto cancel : {&EventScheduler::cancelEvent, &EventScheduler::cancelEventAndWait}) {
        EventScheduler::EventHandle ran, queued, empty;
        EventScheduler::RecurringEventHandle recurring;
        // In the second round d_start is 10 seconds past, and the event still runs at once.
        d_scheduler.scheduleEvent(&ran, d_start, append(1));
        d_scheduler.scheduleEvent(&queued, d_time.now() + TimeInterval(5, 0), append(2));
        d_scheduler.scheduleRecurringEvent(&recurring, TimeInterval(5, 0), append(3));
        advance(0);
        EXPECT_EQ(d_scheduler.rescheduleEvent(ran, at(9)), 1);
        EXPECT_EQ(d_scheduler.rescheduleEventAndWait(empty, at(9)), 3);
        // Rescheduling left the handle as it was, so this gives 1 and not the 3 of an empty
        // handle.
        EXPECT_EQ((d_scheduler.*cancel)(&ran), 1);
        EXPECT_EQ((d_scheduler.*cancel)(&queued), 0);
        EXPECT_EQ((d_scheduler.*cancel)(&recurring), 0);
        EXPECT_EQ((d_scheduler.*cancel)(&queued), 3);
        EXPECT_EQ(recurring, nullptr);
        // Goes past the 5 seconds after which the two cancelled events would have run.
        advance(10);
        EXPECT_THAT(d_numbers, ElementsAre(1));
        d_numbers.clear();
    }
}

TEST_F(EventSchedulerTest, waitsForTheRunningCallbackOnly) {
    EXPECT_EQ(d_scheduler.start(), 0);
    for (bool isRecurring : {false, true}) {
        Latch started(1);
        qormt::Semaphore mayEnd;
        std::atomic<bool> hasEnded{false};
        EventScheduler::EventHandle running, other;
        const auto callback = [&] {
            started.arrive();
            mayEnd.wait();
            hasEnded = true;
        };
        if (isRecurring) {
            d_scheduler.scheduleRecurringEvent(&running, TimeInterval(5, 0), callback, d_time.now());
        } else {
            d_scheduler.scheduleEvent(&running, d_time.now(), callback);
        }
        started.wait();
        // Due when the running one is due again.
        d_scheduler.scheduleRecurringEvent(&other, TimeInterval(5, 0), append(1));
        // The running callback can't end yet, as mayEnd is posted further down. If this call
        // waited for callbacks other than that of its own event, the test would hang here.
        EXPECT_EQ(d_scheduler.cancelEventAndWait(&other), 0);
        // The next call blocks this thread, so another one has to let the callback end.
        std::thread helper([&] { mayEnd.post(); });
        // The recurring event was queued again before its callback began, so there is something to
        // cancel; the single one has left the queue already.
        EXPECT_EQ(d_scheduler.cancelEventAndWait(&running), isRecurring ? 0 : 1);
        EXPECT_TRUE(hasEnded);
        helper.join();
    }
}

TEST_F(EventSchedulerTest, letsCallbacksCancelTheirOwnEventAndStop) {
    EventScheduler::RecurringEventHandle event;
    d_scheduler.scheduleRecurringEvent(
        &event, TimeInterval(1, 0),
        [&] {
            d_numbers.push_back(1);
            // On the scheduler's own thread the three calls return without waiting; otherwise the
            // callback would wait for its own end.
            EXPECT_EQ(d_scheduler.cancelEventAndWait(&event), 0);
            d_scheduler.cancelAllEventsAndWait();
            d_scheduler.stop();
        },
        d_start);
    EXPECT_EQ(d_scheduler.start(), 0);
    advance(5);
    // From this thread stop() does wait for the scheduler's thread, so nothing appends to
    // d_numbers or uses the local handle afterwards.
    d_scheduler.stop();
    EXPECT_THAT(d_numbers, ElementsAre(1));
    EXPECT_EQ(d_scheduler.start(), 0);
}

TEST(EventScheduler, destroysCallbacksWithNoLockHeld) {
    auto scheduler = std::make_unique<EventScheduler>(qors::SystemClockType::e_MONOTONIC);
    std::atomic<int> destroyed{0};
    const auto nosy = [&] {
        // Owns nothing: the deleter runs when the last copy of the callback is destroyed, and
        // calls the scheduler. With the mutex still held at that point, cancelAllEvents() would
        // block for good.
        return std::shared_ptr<EventScheduler>(scheduler.get(), [&](EventScheduler* target) {
            target->cancelAllEvents();
            ++destroyed;
        });
    };
    EventScheduler::EventHandle event;
    scheduler->scheduleEvent(&event, TimeInterval(1, 0), [object = nosy()] {});
    EXPECT_EQ(scheduler->cancelEvent(&event), 0);
    EXPECT_EQ(destroyed, 1);
    // One second on the monotonic clock is normally long past, so the event runs on start, and
    // this time the scheduler's thread destroys the callback.
    scheduler->scheduleEvent(TimeInterval(1, 0), [object = nosy()] {});
    EXPECT_EQ(scheduler->start(), 0);
    while (destroyed < 2) std::this_thread::yield();
}
