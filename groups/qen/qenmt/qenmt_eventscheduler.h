// Runs callbacks on a thread of its own: events once, at an absolute time, and recurring events at every interval. It
// gives counted handles instead of the numbers that TimerEventScheduler gives. All operations may be called from any
// thread, also from the callbacks and while the scheduler is stopped.
#pragma once

#include <memory>

#include "qencc_skiplist.h"
#include "qenmt_dispatcher.h"

namespace Tarnwell::qenmt {

class EventScheduler {
public:
    using Callback = Dispatcher::Callback;
    using DispatchFunction = Dispatcher::DispatchFunction;

    struct Event {
        Callback callback;
        qors::TimeInterval interval;  // 0: runs once
    };
    // A handle keeps its event's callback, but not the event in the scheduler.
    using EventHandle = qencc::SkipList<qors::TimeInterval, Event>::NodeHandle;
    using RecurringEventHandle = EventHandle;

    // Times are those of the clock. Callbacks are handed to the dispatch function on the scheduler's thread.
    explicit EventScheduler(qors::SystemClockType::Enum clockType = qors::SystemClockType::e_REALTIME,
                            DispatchFunction dispatchFunction = nullptr);
    ~EventScheduler();  // stops; what is queued is destroyed
    EventScheduler(const EventScheduler&) = delete;
    EventScheduler& operator=(const EventScheduler&) = delete;

    [[nodiscard]] int start(const qormt::ThreadAttributes& attributes = {});  // 0, or -1: no thread could be had
    void stop();  // after the running callback; what is queued stays for the next start

    void scheduleEvent(const qors::TimeInterval& time, Callback callback);
    void scheduleEvent(EventHandle* event, const qors::TimeInterval& time, Callback callback);

    // Without a start time the event is first due after one interval. Runs that were missed are made up for.
    void scheduleRecurringEvent(const qors::TimeInterval& interval, Callback callback,
                                const qors::TimeInterval& startTime = {});
    void scheduleRecurringEvent(RecurringEventHandle* event, const qors::TimeInterval& interval, Callback callback,
                                const qors::TimeInterval& startTime = {});

    // These give 0; 1 when the event has run or was cancelled before; 3 when the handle is empty. Cancelling releases
    // the handle. The waiting forms return when the event's callback isn't running; on the scheduler's own thread they
    // don't wait.
    int rescheduleEvent(const EventHandle& event, const qors::TimeInterval& newTime);
    int rescheduleEventAndWait(const EventHandle& event, const qors::TimeInterval& newTime);
    int cancelEvent(EventHandle* event);
    int cancelEventAndWait(EventHandle* event);
    void cancelAllEvents();
    void cancelAllEventsAndWait();

    std::shared_ptr<Dispatcher> dispatcher() const;  // for a TestTimeSource

private:
    class Core;
    std::shared_ptr<Core> d_core;  // shared with the thread
};

}  // namespace Tarnwell::qenmt
