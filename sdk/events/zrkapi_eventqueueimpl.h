// The event queue that an application creates and names in a request, to wait for that request's events alone.
#pragma once

#include <atomic>
#include <functional>
#include <map>

#include "qens_processutil.h"
#include "zrkapi_eventfifo.h"

namespace Tarnwell {

class EventQueueImpl : public zrkapi_EventQueue {
public:
    ~EventQueueImpl() override { purge(); }

    void pushBack(Ref<EventImpl> event);

    // Waits for the next event: without limit when the time-out is 0, else until a TIMEOUT event takes its place. None
    // when the application has let go of the queue meanwhile.
    Ref<EventImpl> nextEvent(int timeoutMs);
    Ref<EventImpl> tryNextEvent() { return d_events.tryPopFront(); }

    // The application has let go. From now on the queue keeps no event, and so no id: its last request may release it
    // under any lock.
    void close();

    // Drops the events and cancels the pending requests: none of theirs is left, or comes. A forked child cancels none
    // of its parent's requests, and leaves an inherited queue as it is.
    void purge();

    // In a forked child that hasn't sent or waited with it itself: its locks may be held for ever.
    bool isInherited() const { return !d_process.load().isCurrent(); }

    // How to cancel the request known here by the address of one of its objects. A second registration of the same
    // request changes nothing.
    void addPendingRequest(const void* request, std::function<void()> cancel);
    void removePendingRequest(const void* request);

    // An event of a pending request, which is no longer pending after its last one. That of another request is dropped.
    void pushBackFor(const void* request, Ref<EventImpl> event, bool isLast);

private:
    struct PendingRequest {
        std::function<void()> cancel;
        qens::Process process{};
    };
    using PendingRequests = std::map<const void*, PendingRequest>;

    std::atomic<qens::Process> d_process{};  // that has last sent or waited with it, or else has made it
    EventFifo d_events;
    qormt::Mutex d_mutex;
    PendingRequests d_pendingRequests GUARDED_BY(d_mutex);
    bool d_isClosed GUARDED_BY(d_mutex) = false;
};

}  // namespace Tarnwell
