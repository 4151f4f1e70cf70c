// The clock of a scheduler under test: it stands still, 1000 days ahead of the system's, until it is advanced. Make it
// before anything is scheduled:
//
//     TestTimeSource time(scheduler.dispatcher());
//     scheduler.scheduleEvent(time.now() + TimeInterval(5, 0), callback);
//     time.advanceTimeAndWait(TimeInterval(5, 0));  // the callback has run
#pragma once

#include <memory>

#include "qenmt_dispatcher.h"

namespace Tarnwell::qenmt {

class TestTimeSource {
public:
    explicit TestTimeSource(std::shared_ptr<Dispatcher> dispatcher);

    qors::TimeInterval now() const;
    // These return the new time; the second when all that is due has run.
    qors::TimeInterval advanceTime(const qors::TimeInterval& amount);
    qors::TimeInterval advanceTimeAndWait(const qors::TimeInterval& amount);

private:
    struct Clock;
    std::shared_ptr<Clock> d_clock;  // shared with the scheduler
    std::shared_ptr<Dispatcher> d_dispatcher;
};

}  // namespace Tarnwell::qenmt
