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
    wakeReader();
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
    while (d_events.empty() && !d_isClosed) sleep(nullptr);
    return takeFirst();
}

Ref<EventImpl> EventFifo::timedPopFront(const qors::TimeInterval& deadline) {
    qormt::LockGuard guard(d_mutex);
    while (d_events.empty() && !d_isClosed && sleep(&deadline)) {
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
