// A session: connects its platforms, tells the application what becomes of them, and ends, once. Its parts are built
// by the constructor, and nothing runs before start().
//
// d_mutex guards the state, and the events that tell of a new state are queued under it. No part is called or stopped
// under it.
#pragma once

#include <atomic>
#include <optional>

#include "apimu_timecache.h"
#include "zrkapi_sessionoperations.h"
#include "zrkapi_sessionstatusevents.h"

namespace Tarnwell {

class SessionImpl : public zrkapi_Session {
public:
    using EventHandler = std::function<void(Ref<EventImpl>, SessionImpl*)>;

    enum State {
        IDLE,
        STARTING,
        STARTED,
        STOPPED_WHILE_STARTING,  // the outcome of the start is still to come
        STOPPING,                // the end is still to come
        STOPPED
    };

    struct Settings {
        SessionParametersImpl options;
        std::shared_ptr<PlatformProxyFactory> platformProxyFactory = nullptr;  // null for the real network
        EventHandler eventHandler = nullptr;                 // without one, the application reads the events
        Ref<EventDispatcherImpl> eventDispatcher = nullptr;  // for the handler; null for one of the session's own

        // For a session within another one; these are a consumer's.
        int sessionId = nextSessionId();
        PlatformProxyConfig::SessionKind kind = PlatformProxyConfig::CONSUMER;
        std::optional<std::string> features = std::nullopt;  // for the servers, in place of a consumer's
        int keepAliveSendIntervalSecs = 0;
        PlatformProxy::MessageHandler messageHandler = nullptr;  // in place of processMessage(), which it may call
        SessionParts::Hooks hooks = {};
        // For what is published but doesn't go straight to the connections: the function that it gives tells whether
        // they have all that was accepted by now. What comes back from a lost connection has to leave again.
        std::function<PlatformTransport::Arrival()> departureHook = [] { return [] { return true; }; };
        // The last connection is lost for good: nothing more may be accepted for it.
        std::function<void()> terminationHook = [] {};
        std::shared_ptr<qenmt::TimerEventScheduler> timerScheduler = nullptr;  // its owner starts and stops it
    };

    explicit SessionImpl(const Settings& settings);
    ~SessionImpl() override;  // stops

    static int nextSessionId();  // 1, 2 and so on, for sessions of every kind

    // 0, and then "SessionStarted" or, as the last event, "SessionStartupFailure"; or a code and no event. Without
    // isAsync it returns when the session is started, or the code of the failure.
    [[nodiscard]] int start(bool isAsync);
    // For good. Without isAsync it first sends what was published, and returns when the session has ended and a handler
    // has returned from the last event. In that handler it doesn't wait for the end, nor a consumer's for its output.
    void stop(bool isAsync);

    SessionImpl& inner() { return *this; }
    bool isInherited() const { return d_internalDispatcher->isInherited(); }  // by a forked child
    State state() const { return d_state; }
    SessionEventManager& events() { return *d_eventManager; }
    SessionOperations& operations() { return d_operations; }
    const SessionContext& context() const { return d_parts.context(); }
    std::shared_ptr<ServiceManager> serviceManager() const;
    std::shared_ptr<ServiceRegistrar> serviceRegistrar() const;  // null without a registration hook

    // Every packet that answers no request, on the thread that has read it.
    void processMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                        const ConnectionContext& connection) const {
        d_parts.processMessage(header, payload, connection);
    }

    // For the library's own requests: without identity, on any connection, and again after a fail-over. As the request
    // provider's send.
    [[nodiscard]] int sendInternalRequest(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                          const OwnedCorrelationId& id, RequestProvider::ResponseCallback callback,
                                          const qors::TimeInterval& timeout);

    [[nodiscard]] int checkStarted() const;

    // Whether everything that was published has reached the servers' systems, at the latest after this time.
    bool flushPublishedEvents(unsigned timeoutMs);
    int numDiscards() const { return d_numDiscards; }  // ends of the session that found something still to be sent

private:
    SessionEventManager::Handler makeHandler(const EventHandler& handler);
    std::shared_ptr<PlatformProxy> makePlatformProxy(const Settings& settings);
    SessionContext makeContext(int sessionId) const;
    int startComponents();
    void stopTimerScheduler();

    // What the platform controller reports.
    int startResult(int code);  // other than 0: not accepted, as the connection is lost already
    void terminate();
    void connectionStatusChanged(const ConnectionContext& context, PlatformController::Status status);

    // Made first of all: sets logging up, where this is the first session, and says what the session was given.
    struct Category : qutl::ObjectCategory {
        explicit Category(const Settings& settings);
    };

    struct StartOutcome {
        int code;
        const char* failure;
    };

    const Category d_category;
    const SessionParametersImpl d_options;
    const bool d_isProvider;
    const std::function<PlatformTransport::Arrival()> d_departureHook;
    const std::function<void()> d_terminationHook;

    qormt::Mutex d_mutex;
    qormt::Condition d_changed{qors::SystemClockType::e_MONOTONIC};
    std::atomic<State> d_state{IDLE};  // changes with the mutex held
    std::optional<StartOutcome> d_startOutcome GUARDED_BY(d_mutex);
    bool d_isFinalEventDue GUARDED_BY(d_mutex) = false;     // from an accepted start on
    bool d_areConnectionsLost GUARDED_BY(d_mutex) = false;  // before the start had an outcome
    std::atomic<int> d_stopTimer{-1};                       // stops the parts of a session that has ended by itself
    std::atomic<int> d_numDiscards{0};

    const Ref<EventDispatcherImpl> d_internalDispatcher;  // one thread, which runs nothing of the application
    const bool d_ownsTimerScheduler;
    const std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler;
    std::shared_ptr<const apimu::TimeCache> d_timeCache;  // between connections; its thread is of the starting process
    const std::shared_ptr<const AdminServiceHolder> d_adminServiceHolder;
    const std::shared_ptr<qenbb::BlobBufferFactory> d_blobBufferFactory;
    const std::shared_ptr<PlatformProxy> d_platformProxy;
    const SessionStatusEvents d_statusEvents;
    const std::unique_ptr<SessionEventManager> d_eventManager;
    const EventPublisher d_statusPublisher;
    const std::shared_ptr<PlatformController> d_platformController;
    SessionParts d_parts;
    SessionOperations d_operations;
};

}  // namespace Tarnwell
