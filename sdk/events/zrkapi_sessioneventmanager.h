// A session's way to its application: publishers bring events, and the application reads them, or has them handed to
// its handler by a dispatcher. Counts what is pending, warns the application when it is slow, drops subscription data
// when the queue is full, and keeps the session's last event behind all others.
#pragma once

#include <memory>

#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_eventpublisher.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

class SessionEventManager {
public:
    using Handler = std::function<void(Ref<EventImpl>)>;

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

    // Publishers may outlive the manager.
    EventPublisher statusPublisher();
    // For what belongs to subscriptions and requests. With a handler, it doesn't wait behind status events, nor they
    // behind it. Only events through the first of the two are ever dropped from a full queue.
    EventPublisher eventPublisher();
    EventPublisher forcedEventPublisher();

    // The session's last event comes after all that are pending, and when a handler has returned from them; later ones
    // are refused. Null where there is nothing to tell. Only the first call counts.
    void enqueueFinalEvent(Ref<EventImpl> event);
    // With a handler, and once the last event is enqueued: returns when the handler has returned from that. Not for the
    // handler itself. On another job's thread of its dispatcher, which may have no other, it calls the handler there.
    void waitForLastEvent();

    // For a session that the application has let go: nobody waits for events any more, and a handler isn't called
    // again. Doesn't wait.
    void close();

    // Whether the calling thread is inside the handler. If so, it can leave a job for when it has returned from there.
    bool isInHandler() const;
    void runAfterHandler(qenmt::Job job);  // needs no memory for a small one

    // A time-out of 0 milliseconds is none. Gives a TIMEOUT event when nothing comes; null, with the reason as the last
    // error, when there is a handler, or nothing is left after close() or, without a time-out, after the last event.
    Ref<EventImpl> nextEvent(unsigned timeoutMs);
    [[nodiscard]] int tryNextEvent(Ref<EventImpl>* event);  // 0, 1 there is no event, -1 there is a handler

    uint64_t numPendingEvents() const;

private:
    class Core;
    const std::shared_ptr<Core> d_core;  // shared with publishers and with the dispatcher's jobs
};

}  // namespace Tarnwell
