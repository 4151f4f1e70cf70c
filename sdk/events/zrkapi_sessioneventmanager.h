// A session's way to its application: publishers bring events, and the application reads them, or has them handed to
// its handler by a dispatcher. Counts what is pending, warns the application when it is slow, drops subscription data
// when the queue is full, and keeps the session's last event behind all others.
#pragma once

#include <memory>
#include <vector>

#include "qutl_log.h"
#include "zrkapi_activeeventimplqueue.h"
#include "zrkapi_eventpublisher.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

class SessionEventManager {
public:
    using Handler = ActiveEventImplQueue::Consumer;

    struct Settings {
        int sessionId = 0;
        size_t queueSize = 10'000;
        float hiWaterMark = 0.75;  // the application is slow from here on, down to the other mark
        float loWaterMark = 0.5;
    };

    // The messages that tell the application that it is slow, and that it no longer is.
    struct Messages {
        std::function<Ref<zrkapi_Message>()> slowConsumerWarning;
        std::function<Ref<zrkapi_Message>(uint64_t numDropped)> slowConsumerWarningCleared;
    };

    // Without a handler the application reads the events. With one, a dispatcher of one thread is made if none is
    // given.
    SessionEventManager(const Settings& settings, Messages messages, Handler handler = nullptr,
                        Ref<EventDispatcherImpl> dispatcher = nullptr);
    ~SessionEventManager();  // stops

    [[nodiscard]] int start();  // may be tried again
    void stop();                // drops what is pending, and returns when the handler has returned

    EventPublisher statusPublisher();
    // For what belongs to subscriptions and requests. With a handler, it doesn't wait behind status events, nor they
    // behind it. Only events through the first of the two are ever dropped from a full queue.
    EventPublisher eventPublisher();
    EventPublisher forcedEventPublisher();

    // The session's last event comes after all that are pending; later ones are refused. Only the first call counts.
    void enqueueFinalEvent(Ref<EventImpl> event);
    // With a handler, and once the last event is enqueued: returns when the handler has returned from that. Not for the
    // handler itself. On another job's thread of its dispatcher, which may have no other, it calls the handler there.
    void waitForLastEvent();

    // A time-out of 0 milliseconds is none. Gives a TIMEOUT event when nothing comes, and null when there is a handler.
    Ref<EventImpl> nextEvent(unsigned timeoutMs);
    [[nodiscard]] int tryNextEvent(Ref<EventImpl>* event);  // 0, 1 there is no event, -1 there is a handler

    uint64_t numPendingEvents() const;

private:
    struct Queue {
        std::shared_ptr<EventFifo> events;
        Ref<DataLossEvent> dataLoss = nullptr;
        bool isDataLossLast = false;  // then further drops join it
    };

    EventPublisher publisher(Queue* queue, bool isForced);
    PublishResult::Enum publish(Ref<EventImpl> event, Queue& queue, bool isForced);
    bool drop(const EventImpl& event, Queue& queue, Ref<EventImpl>* replaced) REQUIRES(d_mutex);
    void pushBack(Ref<EventImpl> event, Queue& queue) REQUIRES(d_mutex);
    void markSlowConsumer() REQUIRES(d_mutex);
    void clearSlowConsumer() REQUIRES(d_mutex);
    void publishAdminMessage(Ref<zrkapi_Message> message) REQUIRES(d_mutex);

    void onEventDequeued(EventImpl& event);
    void deliver(Ref<EventImpl> event);
    void deliverTheRest();
    void removeAllEvents();

    const Settings d_settings;
    const uint64_t d_hiMark, d_loMark;
    const Messages d_messages;
    const Handler d_handler;
    qutl::ObjectCategory d_category;
    Ref<EventDispatcherImpl> d_ownDispatcher;
    Ref<EventDispatcherImpl> d_dispatcher;  // null without a handler

    mutable qormt::Mutex d_mutex;
    // Status events in the first one, others in the last one, which is the same without a handler.
    std::vector<Queue> d_queues;
    qormt::Condition d_lastEventDelivered;
    uint64_t d_numPending GUARDED_BY(d_mutex) = 0;
    uint64_t d_numDropped GUARDED_BY(d_mutex) = 0;  // since the application became slow
    bool d_isSlow GUARDED_BY(d_mutex) = false;
    bool d_isStopped GUARDED_BY(d_mutex) = false;
    bool d_isRestTakenOver GUARDED_BY(d_mutex) = false;  // from the dispatcher, by a thread that waits for it
    bool d_isLastEventDelivered GUARDED_BY(d_mutex) = false;
    Ref<SimpleEventList> d_adminEvent GUARDED_BY(d_mutex);  // at the front of the first queue, and takes more messages
    Ref<EventImpl> d_finalEvent GUARDED_BY(d_mutex);        // until it is taken out of the queue
};

}  // namespace Tarnwell
