#include "zrkapi_sessioneventmanager.h"

#include <array>
#include <atomic>
#include <optional>
#include <utility>

#include "qormt_condition.h"
#include "qutl_log.h"
#include "zrkapi_adminserviceholder.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_eventbacklog.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qormt::LockGuard;

namespace {

uint64_t makeMark(size_t queueSize, float fraction) {
    const float mark = static_cast<float>(queueSize) * fraction;
    return mark < 0x1p64f ? static_cast<uint64_t>(mark) : UINT64_MAX;  // SIZE_MAX, for no limit, is rounded up
}

// Of a mutex that nobody has used yet. Under a feed the network's thread and the application's take the queue's mutex
// all the time, each for a moment: a sleep and a wake-up cost far more than waiting that moment out.
void letSpinBeforeSleeping(qormt::Mutex* mutex) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_ADAPTIVE_NP);
    pthread_mutex_init(mutex->nativeHandle(), &attributes);
    pthread_mutexattr_destroy(&attributes);
}

// A call of a handler on this thread. One that stops another session may be around a call of that session's handler.
struct HandlerCall {
    explicit HandlerCall(const void* manager) : manager(manager), outer(std::exchange(t_innermost, this)) {}
    ~HandlerCall() { t_innermost = outer; }

    static HandlerCall* find(const void* manager) {
        HandlerCall* call = t_innermost;
        while (call && call->manager != manager) call = call->outer;
        return call;
    }

    static inline thread_local HandlerCall* t_innermost = nullptr;
    const void* const manager;
    HandlerCall* const outer;
    qenmt::Job afterwards;
};

}  // namespace

class SessionEventManager::Core : public std::enable_shared_from_this<Core> {
public:
    // Without a handler there is only the first.
    enum QueueId { STATUS, DATA };

    Core(const Settings& settings, Messages messages, Handler handler, Ref<EventDispatcherImpl> dispatcher);

    int start();
    void close();
    void stop();
    void releaseDispatcher() { d_dispatcher = nullptr; }  // after stop()

    EventPublisher publisher(QueueId id, bool isForced);
    void enqueueFinalEvent(Ref<EventImpl> event);
    void waitForLastEvent();

    bool hasHandler() const { return d_handler != nullptr; }
    Ref<EventImpl> tryRead();
    Ref<EventImpl> read(unsigned timeoutMs);

    uint64_t numPendingEvents() const {
        LockGuard guard(d_mutex);
        return numPending();
    }

private:
    // After so many events, a job gives its thread to others that wait for one.
    static constexpr int EVENTS_PER_TURN = 4;

    struct Queue {
        EventBacklog events;
        Ref<DataLossEvent> dataLoss;  // while it is the last event: further drops join it
        bool hasJob = false;          // on the dispatcher, which will look at the queue again
        bool isBeingHandled = false;  // its events are handled one at a time
    };

    // Whom a publisher has to wake. It does so when it has unlocked, as they would only wait for the mutex.
    struct Sleepers {
        Sleepers() : readers(nullptr) {}
        ~Sleepers() {
            if (readers) readers->signal();
        }

        qenmt::WakeUp worker;
        qormt::Condition* readers;
    };

    uint64_t numPending() const REQUIRES(d_mutex) {
        return d_queues[STATUS].events.size() + d_queues[DATA].events.size() + (d_adminEvent ? 1 : 0);
    }
    bool hasPending(uint64_t count) const REQUIRES(d_mutex) {
        const uint64_t atMost = d_queues[STATUS].events.sizeAtMost() + d_queues[DATA].events.sizeAtMost() + 1;
        return atMost >= count && numPending() >= count;
    }
    bool hasAdminEvent(const Queue& queue) const REQUIRES(d_mutex) {
        return d_adminEvent && &queue == &d_queues[STATUS];
    }
    bool isEmpty(const Queue& queue) const REQUIRES(d_mutex) {
        return queue.events.size() == 0 && !hasAdminEvent(queue);
    }

    PublishResult::Enum publish(Ref<EventImpl>&& event, Queue& queue, bool isForced);
    bool drop(const EventImpl& event, Queue& queue) REQUIRES(d_mutex);
    void pushBack(Ref<EventImpl> event, Queue& queue, Sleepers&& sleepers = {}) REQUIRES(d_mutex);
    void announce(Queue& queue, Sleepers&& sleepers = {}) REQUIRES(d_mutex);
    void markSlowConsumer() REQUIRES(d_mutex);
    void clearSlowConsumer() REQUIRES(d_mutex);
    void publishAdminMessage(Ref<zrkapi_Message> message) REQUIRES(d_mutex);
    void releaseFinalEvent() REQUIRES(d_mutex);

    // By the one who has the queue's turn. Null where there is nothing to deliver.
    Ref<EventImpl> take(Queue& queue) EXCLUDES(d_mutex);
    Ref<EventImpl> takeFirst(Queue& queue) REQUIRES(d_mutex);
    void runJob(Queue& queue);
    bool handleSome(Queue& queue) REQUIRES(d_mutex);
    bool isHandlerRunning() const REQUIRES(d_mutex) {
        return d_queues[STATUS].isBeingHandled || d_queues[DATA].isBeingHandled;
    }

    const Settings d_settings;
    const uint64_t d_hiMark, d_loMark;
    const Messages d_messages;
    const Handler d_handler;
    const bool d_ownsDispatcher;
    Ref<EventDispatcherImpl> d_dispatcher;  // null without a handler; goes with the manager, not with a late job
    qutl::ObjectCategory d_category;

    // While the application is not slow, has no warning to come, nothing more can join a loss, and the session goes on,
    // taking an event changes nothing here, and needs no mutex. Changes under it.
    std::atomic<bool> d_isCalm{true};

    // Of threads that read at once: an event's beforeDelivery has run before the next event's begins. Comes first.
    alignas(64) qormt::Mutex d_readerMutex;

    alignas(64) mutable qormt::Mutex d_mutex;
    qormt::Condition d_changed{qors::SystemClockType::e_MONOTONIC};  // for readers, or for those who await the end
    std::array<Queue, 2> d_queues;
    uint64_t d_numDropped GUARDED_BY(d_mutex) = 0;  // since the application became slow
    bool d_isSlow GUARDED_BY(d_mutex) = false;
    bool d_isStopped GUARDED_BY(d_mutex) = false;  // takes no more events
    bool d_isClosed GUARDED_BY(d_mutex) = false;
    Ref<SimpleEventList> d_adminEvent GUARDED_BY(d_mutex);  // comes before the first queue, and takes more messages
    Ref<EventImpl> d_finalEvent GUARDED_BY(d_mutex);        // until it is taken out of the queue
};

SessionEventManager::Core::Core(const Settings& settings, Messages messages, Handler handler,
                                Ref<EventDispatcherImpl> dispatcher)
    : d_settings(settings),
      d_hiMark(makeMark(settings.queueSize, settings.hiWaterMark)),
      d_loMark(makeMark(settings.queueSize, settings.loWaterMark)),
      d_messages(std::move(messages)),
      d_handler(std::move(handler)),
      d_ownsDispatcher(d_handler && !dispatcher),
      d_dispatcher(d_ownsDispatcher ? make<EventDispatcherImpl>(1)
                   : d_handler      ? std::move(dispatcher)
                                    : nullptr) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.sessioneventmanager", settings.sessionId);
    letSpinBeforeSleeping(&d_mutex);
}

int SessionEventManager::Core::start() {
    if (d_hiMark <= d_loMark) {
        constexpr const char* text =
            "Specified slowConsumerHiwatermark should be sufficiently greater than slowConsumerLoWatermark.";
        ZRK_LOG_TO(d_category, WARN) << text;
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s", text);
    }
    if (d_ownsDispatcher && d_dispatcher->start() != 0) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Could not start Dispatcher");
    }
    if (d_dispatcher && !d_dispatcher->isStarted()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Dispatcher has not been started");
    }
    return 0;
}

void SessionEventManager::Core::close() {
    LockGuard guard(d_mutex);
    d_isStopped = d_isClosed = true;
    d_isCalm = false;
    d_changed.broadcast();
}

void SessionEventManager::Core::stop() {
    close();
    EventBacklog::Rest status, data;  // outlive the guards, as do the others: their end can call the application
    std::array<Ref<EventImpl>, 4> others;
    LockGuard turn(d_readerMutex);
    LockGuard guard(d_mutex);
    while (isHandlerRunning()) d_changed.wait(d_mutex);
    ZRK_LOG_TO(d_category, DEBUG) << "Stopped. " << numPending() << " pending events from session dropped.";
    status = d_queues[STATUS].events.takeAll();
    data = d_queues[DATA].events.takeAll();
    others = {std::move(d_queues[STATUS].dataLoss), std::move(d_queues[DATA].dataLoss), std::move(d_adminEvent),
              std::move(d_finalEvent)};
}

// ---- In

EventPublisher SessionEventManager::Core::publisher(QueueId id, bool isForced) {
    return [self = shared_from_this(), &queue = d_queues[d_handler ? id : STATUS], isForced](Ref<EventImpl> event) {
        return self->publish(std::move(event), queue, isForced);
    };
}

PublishResult::Enum SessionEventManager::Core::publish(Ref<EventImpl>&& event, Queue& queue, bool isForced) {
    Sleepers sleepers;  // outlives the guard
    LockGuard guard(d_mutex);
    if (d_isStopped) {
        ZRK_LOG_TO(d_category, DEBUG) << "Dropping " << (isForced ? "forced event " : "event ") << event->eventType()
                                      << " because SessionEventManager already stopped.";
        return PublishResult::STOPPED;
    }
    if (!isForced && hasPending(d_settings.queueSize) && drop(*event, queue)) return PublishResult::DROPPED;
    pushBack(std::move(event), queue, std::move(sleepers));
    if (d_isSlow || !hasPending(d_hiMark)) return PublishResult::QUEUED;
    markSlowConsumer();
    return isForced ? PublishResult::QUEUED : PublishResult::SLOW;
}

bool SessionEventManager::Core::drop(const EventImpl& event, Queue& queue) {
    const auto* const droppable = dynamic_cast<const DroppableEvent*>(&event);
    if (!droppable) return false;
    if (!queue.dataLoss || !queue.dataLoss->absorb(event)) {
        Ref<DataLossEvent> dataLoss = droppable->createDataLossEvent();
        pushBack(dataLoss, queue);
        queue.dataLoss = std::move(dataLoss);
        d_isCalm = false;
    }
    if (d_numDropped++ == 0) {
        ZRK_LOG_TO(d_category, WARN) << "Slow consumer: event queue is full, events are being dropped.";
    }
    ZRK_LOG_TO(d_category, TRACE) << "Dropping event " << event.eventType();
    return true;
}

void SessionEventManager::Core::pushBack(Ref<EventImpl> event, Queue& queue, Sleepers&& sleepers) {
    queue.dataLoss = nullptr;
    announce(queue, std::move(sleepers));
    queue.events.push(std::move(event));
}

// Sees to it that somebody takes the event that comes next, once the mutex is free.
void SessionEventManager::Core::announce(Queue& queue, Sleepers&& sleepers) {
    if (!d_handler) sleepers.readers = &d_changed;
    if (!d_handler || queue.hasJob) return;
    const auto job = [self = shared_from_this(), &queue] { self->runJob(queue); };
    queue.hasJob = d_dispatcher->enqueueJob(job, &sleepers.worker) == 0;
    if (!queue.hasJob) ZRK_LOG_TO(d_category, ERROR) << "The dispatcher refuses to deliver events.";
}

void SessionEventManager::Core::markSlowConsumer() {
    d_isSlow = true;
    d_isCalm = false;
    ZRK_LOG_TO(d_category, WARN) << "Marking Session as slow because current number of pending events = "
                                 << numPending() << " exceed the slowConsumerWarningHiThreshold option set to "
                                 << d_hiMark;
    publishAdminMessage(d_messages.slowConsumerWarning());
}

void SessionEventManager::Core::clearSlowConsumer() {
    d_isSlow = false;
    ZRK_LOG_TO(d_category, DEBUG) << "Session is no longer slow because current number of pending events = "
                                  << numPending()
                                  << " no longer exceeds the slowConsumerWarningLoThreshold option set to " << d_loMark;
    ZRK_LOG_TO(d_category, WARN) << "Marking Session is no longer slow. Dropped " << d_numDropped
                                 << " events when consumer was slow.";
    if (!d_isStopped) return publishAdminMessage(d_messages.slowConsumerWarningCleared(std::exchange(d_numDropped, 0)));
    ZRK_LOG_TO(d_category, DEBUG) << "Dropping event " << int(AdminMessageType::SLOW_CONSUMER_WARNING_CLEARED)
                                  << " because SessionEventManager already stopped.";
}

// Ahead of everything that is pending. Messages that the application hasn't read yet share one event.
void SessionEventManager::Core::publishAdminMessage(Ref<zrkapi_Message> message) {
    if (d_adminEvent) return d_adminEvent->addMessage(std::move(message));
    auto event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_ADMIN);
    event->addMessage(std::move(message));
    announce(d_queues[STATUS]);
    d_adminEvent = std::move(event);
}

void SessionEventManager::Core::enqueueFinalEvent(Ref<EventImpl> event) {
    LockGuard guard(d_mutex);
    if (d_isStopped) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Final event enqued";
    d_isStopped = true;
    d_isCalm = false;
    d_finalEvent = std::move(event);
    releaseFinalEvent();
    d_changed.broadcast();
}

void SessionEventManager::Core::releaseFinalEvent() {
    if (d_finalEvent && numPending() == 0 && !isHandlerRunning()) pushBack(d_finalEvent, d_queues[STATUS]);
}

// ---- Out

Ref<EventImpl> SessionEventManager::Core::take(Queue& queue) {
    if (d_isCalm.load(std::memory_order_relaxed)) {
        if (Ref<EventImpl> event = queue.events.takeFetched()) return event;
    }
    LockGuard guard(d_mutex);
    return d_handler && d_isClosed ? nullptr : takeFirst(queue);
}

Ref<EventImpl> SessionEventManager::Core::takeFirst(Queue& queue) {
    releaseFinalEvent();  // the event before it may have gone without the mutex
    Ref<EventImpl> event = hasAdminEvent(queue) ? std::move(d_adminEvent) : queue.events.take();
    if (event && event == d_finalEvent) {
        ZRK_LOG_TO(d_category, INFO) << "Last event delivered";
        d_finalEvent = nullptr;
        d_changed.broadcast();  // other readers would wait for ever
    }
    if (event == queue.dataLoss) queue.dataLoss = nullptr;  // it holds ids of the application's
    if (d_isSlow && numPending() <= d_loMark) clearSlowConsumer();
    if (!d_isCalm) {
        d_isCalm = !d_isSlow && !d_adminEvent && !d_isStopped && !d_queues[STATUS].dataLoss && !d_queues[DATA].dataLoss;
    }
    releaseFinalEvent();
    return event;
}

Ref<EventImpl> SessionEventManager::Core::tryRead() {
    while (true) {
        Ref<EventImpl> event;  // outlives the guards
        LockGuard turn(d_readerMutex);
        event = take(d_queues[STATUS]);
        if (!event) return nullptr;
        event->beforeDelivery();
        if (!event->isInternal()) return event;
    }
}

Ref<EventImpl> SessionEventManager::Core::read(unsigned timeoutMs) {
    std::optional<qors::TimeInterval> deadline;  // the clock is read only when there is a reason to wait
    while (true) {
        if (Ref<EventImpl> event = tryRead()) return event;
        if (timeoutMs != 0 && !deadline) {
            deadline = qors::SystemTime::nowMonotonicClock() + std::chrono::milliseconds(timeoutMs);
        }
        LockGuard guard(d_mutex);
        while (isEmpty(d_queues[STATUS]) && !d_finalEvent) {
            if (d_isClosed || (d_isStopped && !deadline)) {
                return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Session has ended"), nullptr;
            }
            if (!deadline) {
                d_changed.wait(d_mutex);
            } else if (d_changed.timedWait(d_mutex, *deadline) != 0 && isEmpty(d_queues[STATUS])) {
                return make<SimpleEventList>(ZRKAPI_EVENTTYPE_TIMEOUT);
            }
        }
    }
}

void SessionEventManager::Core::runJob(Queue& queue) {
    LockGuard guard(d_mutex);
    while (handleSome(queue)) {
        if (!d_isClosed && !isEmpty(queue) && d_dispatcher->numPendingJobs() > 0) {
            queue.hasJob = false;
            return announce(queue);
        }
    }
    queue.hasJob = false;
}

// Until the queue is empty, or something else needs the thread. False when there is nothing to do for it. Releases the
// mutex meanwhile.
bool SessionEventManager::Core::handleSome(Queue& queue) {
    if (isEmpty(queue) || queue.isBeingHandled || d_isClosed) return false;
    queue.isBeingHandled = true;
    Ref<EventImpl> event = takeFirst(queue);
    d_mutex.unlock();

    qenmt::Job afterwards;
    {
        HandlerCall call(this);
        for (unsigned count = 1; event; ++count) {
            event->beforeDelivery();
            if (!event->isInternal()) d_handler(std::move(event));
            event = nullptr;
            if (call.afterwards || (count % EVENTS_PER_TURN == 0 && d_dispatcher->numPendingJobs() > 0)) break;
            event = take(queue);
        }
        afterwards = std::move(call.afterwards);
    }

    d_mutex.lock();
    queue.isBeingHandled = false;
    if (d_isStopped) {
        releaseFinalEvent();
        d_changed.broadcast();
    }
    if (afterwards) {
        d_mutex.unlock();
        std::exchange(afterwards, nullptr)();
        d_mutex.lock();
    }
    return true;
}

void SessionEventManager::Core::waitForLastEvent() {
    if (!d_handler) return;
    const bool isOfDispatcher = d_dispatcher->isOwnThread();
    LockGuard guard(d_mutex);
    releaseFinalEvent();  // where there was no memory for that before
    while (isHandlerRunning() || !(d_isClosed || (d_isStopped && numPending() == 0))) {
        if (!isOfDispatcher || !(handleSome(d_queues[STATUS]) || handleSome(d_queues[DATA]))) d_changed.wait(d_mutex);
    }
}

// ---- The manager

SessionEventManager::SessionEventManager(const Settings& settings, Messages messages, Handler handler,
                                         Ref<EventDispatcherImpl> dispatcher)
    : d_core(std::make_shared<Core>(settings, std::move(messages), std::move(handler), std::move(dispatcher))) {}

SessionEventManager::~SessionEventManager() {
    stop();
    d_core->releaseDispatcher();
}

int SessionEventManager::start() { return d_core->start(); }
void SessionEventManager::stop() { d_core->stop(); }
void SessionEventManager::close() { d_core->close(); }

EventPublisher SessionEventManager::statusPublisher() { return d_core->publisher(Core::STATUS, true); }
EventPublisher SessionEventManager::eventPublisher() { return d_core->publisher(Core::DATA, false); }
EventPublisher SessionEventManager::forcedEventPublisher() { return d_core->publisher(Core::DATA, true); }

void SessionEventManager::enqueueFinalEvent(Ref<EventImpl> event) { d_core->enqueueFinalEvent(std::move(event)); }
void SessionEventManager::waitForLastEvent() { d_core->waitForLastEvent(); }

bool SessionEventManager::isInHandler() const { return HandlerCall::find(d_core.get()); }

void SessionEventManager::runAfterHandler(qenmt::Job job) {
    HandlerCall::find(d_core.get())->afterwards = std::move(job);
}

Ref<EventImpl> SessionEventManager::nextEvent(unsigned timeoutMs) {
    if (!d_core->hasHandler()) return d_core->read(timeoutMs);
    return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "nextEvent cannot be used in conjunction with a event handler"), nullptr;
}

int SessionEventManager::tryNextEvent(Ref<EventImpl>* event) {
    if (d_core->hasHandler()) return -1;
    Ref<EventImpl> next = d_core->tryRead();
    if (!next) return 1;
    *event = std::move(next);
    return 0;
}

uint64_t SessionEventManager::numPendingEvents() const { return d_core->numPendingEvents(); }

}  // namespace Tarnwell
