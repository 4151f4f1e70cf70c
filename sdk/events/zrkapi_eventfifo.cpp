#include "zrkapi_eventfifo.h"

namespace Tarnwell {

void EventFifo::pushBack(Ref<EventImpl> event) {
    pushBackQuietly(std::move(event));
    wakeReader();
}

void EventFifo::pushBackQuietly(Ref<EventImpl> event) {
    qormt::LockGuard guard(d_mutex);
    d_events.push(std::move(event));
}

void EventFifo::wakeReader() {
    {
        qormt::LockGuard guard(d_mutex);
        if (d_numSleepers == 0) return;
        --d_numSleepers;
    }
    d_wakeUps.post();
}

bool EventFifo::sleep(const qors::TimeInterval* deadline) {
    ++d_numSleepers;
    d_mutex.unlock();
    bool isWoken = true;
    if (deadline) {
        isWoken = d_wakeUps.waitUntil(*deadline);
    } else {
        d_wakeUps.wait();
    }
    d_mutex.lock();
    if (isWoken) return true;
    if (d_numSleepers > 0) return --d_numSleepers, false;
    d_wakeUps.wait();  // somebody is about to post
    return true;
}

void EventFifo::close() {
    qormt::LockGuard guard(d_mutex);
    d_isClosed = true;
    d_wakeUps.post(std::exchange(d_numSleepers, 0));
}

bool EventFifo::isClosed() {
    qormt::LockGuard guard(d_mutex);
    return d_isClosed;
}

Ref<EventImpl> EventFifo::popFront() {
    qormt::LockGuard guard(d_mutex);
    while (d_events.isEmpty() && !d_isClosed) sleep(nullptr);
    return takeFirst();
}

Ref<EventImpl> EventFifo::timedPopFront(const qors::TimeInterval& deadline) {
    qormt::LockGuard guard(d_mutex);
    while (d_events.isEmpty() && !d_isClosed && sleep(&deadline)) {
    }
    return takeFirst();
}

Ref<EventImpl> EventFifo::tryPopFront() {
    qormt::LockGuard guard(d_mutex);
    return takeFirst();
}

EventFifo::Events EventFifo::removeAll() {
    qormt::LockGuard guard(d_mutex);
    return d_events.takeAll();
}

Ref<EventImpl> EventFifo::takeFirst() { return d_events.isEmpty() ? nullptr : d_events.takeFirst(); }

}  // namespace Tarnwell
