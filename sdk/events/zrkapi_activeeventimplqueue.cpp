#include "zrkapi_activeeventimplqueue.h"

#include "qutl_log.h"

namespace Tarnwell {

using qormt::LockGuard;

void ActiveEventImplQueue::pushBack(Ref<EventImpl> event) {
    LockGuard guard(d_mutex);
    if (!d_isEnabled) return;
    d_events.push_back(std::move(event));
    if (d_state == IDLE) post();
}

void ActiveEventImplQueue::pushFront(Ref<EventImpl> event) {
    LockGuard guard(d_mutex);
    if (!d_isEnabled) return;
    d_events.push_front(std::move(event));
    if (d_state == IDLE) post();
}

EventFifo::Events ActiveEventImplQueue::removeAll() {
    LockGuard guard(d_mutex);
    d_isEnabled = false;
    Events events = std::exchange(d_events, {});
    while (d_state == RUNNING) d_jobEnded.wait(d_mutex);
    return events;
}

void ActiveEventImplQueue::post() {
    d_state = POSTED;
    if (d_dispatcher->enqueueJob([self = shared_from_this()] { self->run(); }) == 0) return;
    ZRK_LOG_CATEGORY("zrkapi.activeeventimplqueue");
    ZRK_LOG(ERROR) << "The dispatcher refuses to deliver events. The next event will try again.";
    d_state = IDLE;
}

void ActiveEventImplQueue::run() {
    int numDelivered = 0;
    while (Ref<EventImpl> event = next(numDelivered++)) d_consumer(std::move(event));
}

// None when the job has to end.
Ref<EventImpl> ActiveEventImplQueue::next(int numDelivered) {
    LockGuard guard(d_mutex);
    d_state = IDLE;
    const bool isTurnOver = numDelivered > 0 && numDelivered % EVENTS_PER_JOB == 0;
    if (!d_events.empty() && isTurnOver && d_dispatcher->numPendingJobs() > 0) post();
    if (d_events.empty() || d_state == POSTED) {
        d_jobEnded.broadcast();
        return nullptr;
    }
    d_state = RUNNING;
    return takeFirst();
}

}  // namespace Tarnwell
