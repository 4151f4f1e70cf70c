/*
 * Keeps clocks by id and runs each through a timer of its manager. A periodic clock sets its next
 * timer before its callback runs, while a single one leaves the table first, so its id is free
 * again by then.
 */
#include "qavmt_clocktable.h"

namespace Tarnwell::qavmt {

int ClockTable::add(int clockId, TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                    const qors::TimeInterval& period, TcpTimerEventManager* manager) {
    const std::shared_ptr<Clock> clock(new Clock{clockId, std::move(callback), period, manager, startTime});
    const qormt::LockGuard lock(d_mutex);
    // Checked before a timer is set, so a rejected clock leaves none behind.
    if (!d_clocks.try_emplace(clockId, clock).second) return 1;
    setTimer(clock);
    return 0;
}

void ClockTable::setTimer(const std::shared_ptr<Clock>& clock) {
    // The weak pointer lets a removed clock go even if its timer still fires.
    clock->timer = clock->manager->registerTimer(clock->nextTime, [this, weak = std::weak_ptr(clock)] {
        if (const auto due = weak.lock()) run(due);
    });
}

void ClockTable::run(const std::shared_ptr<Clock>& clock) {
    {
        const qormt::LockGuard lock(d_mutex);
        const auto place = d_clocks.find(clock->id);
        // The id may belong to a newer clock by now, hence the second comparison.
        if (place == d_clocks.end() || place->second != clock) return;  // removed meanwhile
        if (clock->period > qors::TimeInterval()) {
            // Counts from the due time, not from now, so delays don't add up: start 10 and period
            // 5 give 15, then 20.
            clock->nextTime += clock->period;
            setTimer(clock);
        } else {
            d_clocks.erase(place);
        }
    }
    clock->callback();
}

void ClockTable::removeAll() {
    // Declared before the lock, so the callbacks are destroyed after it is released.
    std::map<int, std::shared_ptr<Clock>> clocks;
    const qormt::LockGuard lock(d_mutex);
    clocks.swap(d_clocks);
    for (const auto& [clockId, clock] : clocks) clock->manager->deregisterTimer(clock->timer);
}

void ClockTable::remove(int clockId) {
    std::shared_ptr<Clock> clock;
    const qormt::LockGuard lock(d_mutex);
    const auto node = d_clocks.extract(clockId);
    if (!node) return;
    clock = node.mapped();
    clock->manager->deregisterTimer(clock->timer);
}

}  // namespace Tarnwell::qavmt
