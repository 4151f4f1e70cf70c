#include "zrkapi_sessioneventmanager.h"

#include <optional>
#include <utility>

#include "zrkapi_adminserviceholder.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

namespace {

uint64_t makeMark(size_t queueSize, float fraction) {
    return static_cast<uint64_t>(static_cast<float>(queueSize) * fraction);
}

}  // namespace

SessionEventManager::SessionEventManager(const Settings& settings, Messages messages, Handler handler,
                                         Ref<EventDispatcherImpl> dispatcher)
    : d_settings(settings),
      d_hiMark(makeMark(settings.queueSize, settings.hiWaterMark)),
      d_loMark(makeMark(settings.queueSize, settings.loWaterMark)),
      d_messages(std::move(messages)),
      d_handler(std::move(handler)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.sessioneventmanager", settings.sessionId);
    if (!d_handler) {
        d_queues.push_back({std::make_shared<EventFifo>()});
        return;
    }
    if (!dispatcher) d_ownDispatcher = dispatcher = make<EventDispatcherImpl>(1);
    d_dispatcher = dispatcher;
    const auto consume = [this](Ref<EventImpl> event) { deliver(std::move(event)); };
    for (int i = 0; i < 2; ++i) {
        d_queues.push_back({std::make_shared<ActiveEventImplQueue>(d_dispatcher, consume)});
    }
}

SessionEventManager::~SessionEventManager() {
    stop();
    if (d_ownDispatcher) (void)d_ownDispatcher->stop();
}

int SessionEventManager::start() {
    if (d_hiMark <= d_loMark) {
        constexpr const char* text =
            "Specified slowConsumerHiwatermark should be sufficiently greater than slowConsumerLoWatermark.";
        ZRK_LOG_TO(d_category, WARN) << text;
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text);
    }
    if (d_ownDispatcher && d_ownDispatcher->start() != 0) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Could not start Dispatcher");
    }
    if (d_dispatcher && !d_dispatcher->isStarted()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Dispatcher has not been started");
    }
    return 0;
}

void SessionEventManager::stop() {
    {
        LockGuard guard(d_mutex);
        d_isStopped = true;
    }
    removeAllEvents();
    LockGuard guard(d_mutex);
    d_isLastEventDelivered = true;  // there won't be any
    d_lastEventDelivered.broadcast();
    ZRK_LOG_TO(d_category, DEBUG) << "Stopped. " << std::exchange(d_numPending, 0)
                                  << " pending events from session dropped.";
}

// The events are destroyed with no lock held: that can call the application.
void SessionEventManager::removeAllEvents() {
    for (const Queue& queue : d_queues) queue.events->removeAll();
}

// ---- In

EventPublisher SessionEventManager::statusPublisher() { return publisher(&d_queues.front(), true); }
EventPublisher SessionEventManager::eventPublisher() { return publisher(&d_queues.back(), false); }
EventPublisher SessionEventManager::forcedEventPublisher() { return publisher(&d_queues.back(), true); }

EventPublisher SessionEventManager::publisher(Queue* queue, bool isForced) {
    return [this, queue, isForced](Ref<EventImpl> event) { return publish(std::move(event), *queue, isForced); };
}

PublishResult::Enum SessionEventManager::publish(Ref<EventImpl> event, Queue& queue, bool isForced) {
    Ref<EventImpl> replaced;  // outlives the guard
    LockGuard guard(d_mutex);
    if (d_isStopped) {
        ZRK_LOG_TO(d_category, DEBUG) << "Dropping " << (isForced ? "forced event " : "event ") << event->eventType()
                                      << " because SessionEventManager already stopped.";
        return PublishResult::STOPPED;
    }
    if (!isForced && d_numPending >= d_settings.queueSize && drop(*event, queue, &replaced)) {
        return PublishResult::DROPPED;
    }
    pushBack(std::move(event), queue);
    if (d_isSlow || d_numPending < d_hiMark) return PublishResult::QUEUED;
    markSlowConsumer();
    return isForced ? PublishResult::QUEUED : PublishResult::SLOW;
}

bool SessionEventManager::drop(const EventImpl& event, Queue& queue, Ref<EventImpl>* replaced) {
    const auto* const droppable = dynamic_cast<const DroppableEvent*>(&event);
    if (!droppable) return false;
    if (!queue.isDataLossLast || !queue.dataLoss->absorb(event)) {
        *replaced = std::exchange(queue.dataLoss, droppable->createDataLossEvent());
        pushBack(queue.dataLoss, queue);
        queue.isDataLossLast = true;
    }
    if (d_numDropped++ == 0) {
        ZRK_LOG_TO(d_category, WARN) << "Slow consumer: event queue is full, events are being dropped.";
    }
    ZRK_LOG_TO(d_category, TRACE) << "Dropping event " << event.eventType();
    return true;
}

void SessionEventManager::pushBack(Ref<EventImpl> event, Queue& queue) {
    ++d_numPending;
    queue.isDataLossLast = false;
    queue.events->pushBack(std::move(event));
}

void SessionEventManager::markSlowConsumer() {
    d_isSlow = true;
    ZRK_LOG_TO(d_category, WARN) << "Marking Session as slow because current number of pending events = "
                                 << d_numPending << " exceed the slowConsumerWarningHiThreshold option set to "
                                 << d_hiMark;
    publishAdminMessage(d_messages.slowConsumerWarning());
}

void SessionEventManager::clearSlowConsumer() {
    d_isSlow = false;
    ZRK_LOG_TO(d_category, DEBUG) << "Session is no longer slow because current number of pending events = "
                                  << d_numPending
                                  << " no longer exceeds the slowConsumerWarningLoThreshold option set to " << d_loMark;
    ZRK_LOG_TO(d_category, WARN) << "Marking Session is no longer slow. Dropped " << d_numDropped
                                 << " events when consumer was slow.";
    if (!d_isStopped) return publishAdminMessage(d_messages.slowConsumerWarningCleared(std::exchange(d_numDropped, 0)));
    ZRK_LOG_TO(d_category, DEBUG) << "Dropping event " << int(AdminMessageType::SLOW_CONSUMER_WARNING_CLEARED)
                                  << " because SessionEventManager already stopped.";
}

// Ahead of everything that is pending. Messages that the application hasn't read yet share one event.
void SessionEventManager::publishAdminMessage(Ref<zrkapi_Message> message) {
    if (d_adminEvent) return d_adminEvent->addMessage(std::move(message));
    d_adminEvent = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN);
    d_adminEvent->addMessage(std::move(message));
    ++d_numPending;
    d_queues.front().events->pushFront(d_adminEvent);
}

void SessionEventManager::enqueueFinalEvent(Ref<EventImpl> event) {
    LockGuard guard(d_mutex);
    if (d_isStopped) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Final event enqued";
    d_isStopped = true;
    d_finalEvent = event;
    if (d_numPending == 0) pushBack(std::move(event), d_queues.front());
}

// ---- Out

// On the thread that has taken the event out of its queue, before the application has it.
void SessionEventManager::onEventDequeued(EventImpl& event) {
    event.beforeDelivery();

    LockGuard guard(d_mutex);
    if (d_numPending > 0) --d_numPending;
    if (&event == d_adminEvent.get()) d_adminEvent = nullptr;
    if (&event == d_finalEvent.get()) {
        ZRK_LOG_TO(d_category, INFO) << "Last event delivered";
        d_finalEvent = nullptr;
        d_isLastEventDelivered = true;
        d_lastEventDelivered.broadcast();
    }
    if (d_isSlow && d_numPending <= d_loMark) clearSlowConsumer();
    if (d_numPending == 0 && d_finalEvent) pushBack(d_finalEvent, d_queues.front());
}

void SessionEventManager::deliver(Ref<EventImpl> event) {
    onEventDequeued(*event);
    if (!event->isInternal()) d_handler(std::move(event));
}

// In place of the dispatcher, whose jobs then find nothing to do.
void SessionEventManager::deliverTheRest() {
    LockGuard guard(d_mutex);
    if (std::exchange(d_isRestTakenOver, true)) return;
    guard.unlock();
    for (const Queue& queue : d_queues) {
        for (Ref<EventImpl>& event : queue.events->removeAll()) deliver(std::move(event));
    }
    guard.lock();
    Ref<EventImpl> finalEvent = d_finalEvent;  // when it was behind others, its queue hasn't taken it any more
    guard.unlock();
    if (finalEvent) deliver(std::move(finalEvent));
}

void SessionEventManager::waitForLastEvent() {
    if (!d_dispatcher) return;
    if (d_dispatcher->isOwnThread()) deliverTheRest();
    {
        LockGuard guard(d_mutex);
        while (!d_isLastEventDelivered) d_lastEventDelivered.wait(d_mutex);
    }
    removeAllEvents();
}

Ref<EventImpl> SessionEventManager::nextEvent(unsigned timeoutMs) {
    if (d_dispatcher) return nullptr;
    EventFifo& events = *d_queues.front().events;
    std::optional<qors::TimeInterval> deadline;  // the clock is read only when there is a reason to wait
    while (true) {
        Ref<EventImpl> event = timeoutMs == 0 ? events.popFront() : events.tryPopFront();
        if (!event) {
            if (!deadline) deadline = qors::SystemTime::nowMonotonicClock() + std::chrono::milliseconds(timeoutMs);
            event = events.timedPopFront(*deadline);
        }
        if (!event) return make<SimpleEventList>(ZRKAPI_EVENTTYPE_TIMEOUT);
        onEventDequeued(*event);
        if (!event->isInternal()) return event;
    }
}

int SessionEventManager::tryNextEvent(Ref<EventImpl>* event) {
    if (d_dispatcher) return -1;
    while (Ref<EventImpl> next = d_queues.front().events->tryPopFront()) {
        onEventDequeued(*next);
        if (next->isInternal()) continue;
        *event = std::move(next);
        return 0;
    }
    return 1;
}

uint64_t SessionEventManager::numPendingEvents() const {
    LockGuard guard(d_mutex);
    return d_numPending;
}

}  // namespace Tarnwell
