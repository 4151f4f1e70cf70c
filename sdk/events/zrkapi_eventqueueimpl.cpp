#include "zrkapi_eventqueueimpl.h"

#include "zrkapi_export.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

void EventQueueImpl::pushBack(Ref<EventImpl> event) {
    qormt::LockGuard guard(d_mutex);
    if (!d_isClosed) d_events.pushBack(std::move(event));
}

Ref<EventImpl> EventQueueImpl::nextEvent(int timeoutMs) {
    d_process = qens::Process();
    if (timeoutMs == 0) return d_events.popFront();
    qors::TimeInterval deadline = qors::SystemTime::nowMonotonicClock();
    deadline.addMilliseconds(timeoutMs);
    Ref<EventImpl> event = d_events.timedPopFront(deadline);
    return event || d_events.isClosed() ? event : make<SimpleEventList>(ZRKAPI_EVENTTYPE_TIMEOUT);
}

void EventQueueImpl::close() {
    EventFifo::Events events;  // outlive the guard
    qormt::LockGuard guard(d_mutex);
    d_isClosed = true;
    events = d_events.removeAll();
    d_events.close();
}

void EventQueueImpl::purge() {
    if (isInherited()) return;
    PendingRequests requests;
    EventFifo::Events events;
    {
        qormt::LockGuard guard(d_mutex);
        requests.swap(d_pendingRequests);
        events = d_events.removeAll();
    }
    for (const auto& [address, request] : requests) {
        if (request.process.isCurrent()) request.cancel();
    }
}

void EventQueueImpl::addPendingRequest(const void* request, std::function<void()> cancel) {
    d_process = qens::Process();
    qormt::LockGuard guard(d_mutex);
    d_pendingRequests.try_emplace(request, PendingRequest{std::move(cancel)});
}

void EventQueueImpl::removePendingRequest(const void* request) {
    PendingRequests::node_type removed;  // outlives the guard
    qormt::LockGuard guard(d_mutex);
    removed = d_pendingRequests.extract(request);
}

void EventQueueImpl::pushBackFor(const void* request, Ref<EventImpl> event, bool isLast) {
    PendingRequests::node_type removed;  // outlives the guard
    qormt::LockGuard guard(d_mutex);
    const auto found = d_pendingRequests.find(request);
    if (found == d_pendingRequests.end()) return;
    if (isLast) removed = d_pendingRequests.extract(found);
    if (!d_isClosed) d_events.pushBackQuietly(std::move(event));
    guard.unlock();
    d_events.wakeReader();
}

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_EventQueue* zrkapi_EventQueue_create() {
    return exported([]() -> zrkapi_EventQueue* { return make<EventQueueImpl>().detach(); });
}

int zrkapi_EventQueue_destroy(zrkapi_EventQueue* queue) {
    if (!queue || static_cast<EventQueueImpl*>(queue)->isInherited()) return 0;
    static_cast<EventQueueImpl*>(queue)->close();
    queue->release();
    return 0;
}

zrkapi_Event* zrkapi_EventQueue_nextEvent(zrkapi_EventQueue* queue, int timeoutMs) {
    if (nonNull({{queue, "Null EventQueue"}})) return nullptr;
    return exported([&]() -> zrkapi_Event* {
        Ref<EventImpl> event = Ref(static_cast<EventQueueImpl*>(queue))->nextEvent(timeoutMs);
        if (!event) fail(ZRKAPI_ERROR_ILLEGAL_STATE, "The EventQueue has been destroyed");
        return event.detach();
    });
}

int zrkapi_EventQueue_tryNextEvent(zrkapi_EventQueue* queue, zrkapi_Event** event) {
    if (int rc = nonNull({{queue, "Null EventQueue"}, {event, "Null EventPointer"}})) return rc;
    Ref<EventImpl> next = static_cast<EventQueueImpl*>(queue)->tryNextEvent();
    if (!next) return 1;
    *event = next.detach();
    return 0;
}

int zrkapi_EventQueue_purge(zrkapi_EventQueue* queue) {
    if (int rc = nonNull({{queue, "Null EventQueue"}})) return rc;
    return exported([&] { return static_cast<EventQueueImpl*>(queue)->purge(), 0; });
}
