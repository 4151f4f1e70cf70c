#include "zrkapi_eventfifo.h"

namespace Tarnwell {

void EventFifo::pushBack(Ref<EventImpl> event) {
    pushBackQuietly(std::move(event));
    wakeReader();
}

void EventFifo::pushBackQuietly(Ref<EventImpl> event) {
    qormt::LockGuard guard(d_mutex);
    d_events.push_back(std::move(event));
}

void EventFifo::pushFront(Ref<EventImpl> event) {
    {
        qormt::LockGuard guard(d_mutex);
        d_events.push_front(std::move(event));
    }
    d_notEmpty.signal();
}

void EventFifo::close() {
    qormt::LockGuard guard(d_mutex);
    d_isClosed = true;
    d_notEmpty.broadcast();
}

bool EventFifo::isClosed() {
    qormt::LockGuard guard(d_mutex);
    return d_isClosed;
}

Ref<EventImpl> EventFifo::popFront() {
    qormt::LockGuard guard(d_mutex);
    while (d_events.empty() && !d_isClosed) d_notEmpty.wait(d_mutex);
    return takeFirst();
}

Ref<EventImpl> EventFifo::timedPopFront(const qors::TimeInterval& deadline) {
    qormt::LockGuard guard(d_mutex);
    while (d_events.empty() && !d_isClosed && d_notEmpty.timedWait(d_mutex, deadline) == 0) {
    }
    return takeFirst();
}

Ref<EventImpl> EventFifo::tryPopFront() {
    qormt::LockGuard guard(d_mutex);
    return takeFirst();
}

EventFifo::Events EventFifo::removeAll() {
    qormt::LockGuard guard(d_mutex);
    return std::exchange(d_events, {});
}

Ref<EventImpl> EventFifo::takeFirst() {
    if (d_events.empty()) return nullptr;
    Ref<EventImpl> event = std::move(d_events.front());
    d_events.pop_front();
    return event;
}

}  // namespace Tarnwell
