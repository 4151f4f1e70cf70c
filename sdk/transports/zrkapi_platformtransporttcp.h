// The transport over TCP: one connection after the other to one server.
#pragma once

#include <atomic>
#include <deque>
#include <thread>

#include "qavmt_sessionpool.h"
#include "qenmt_timereventscheduler.h"
#include "qormt_condition.h"
#include "qutl_log.h"
#include "zrkapi_apiinterfaceimpl.h"
#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_hostlookup.h"
#include "zrkapi_platformtransport.h"

namespace Tarnwell {

// Held by std::shared_ptr. Sends from the caller's thread while the connection takes it, and keeps what comes while it
// doesn't. An attempt to connect begins on the dispatcher; everything else happens on the connection's thread.
class PlatformTransportTcp : public PlatformTransport, public std::enable_shared_from_this<PlatformTransportTcp> {
public:
    using SessionStateCallback = qavmt::SessionPool::SessionStateCallback;
    using CancelFunction = std::function<void()>;

    // Connects, and then gives the callback the states of the session; or the one with which the attempt has failed.
    // Any thread may cancel an attempt, which changes nothing when the session is up.
    using ConnectFunction =
        std::function<CancelFunction(SessionStateCallback callback, const std::string& name,
                                     const qavso::IPv4Address& address, const qors::TimeInterval& timeout)>;

    // The pool, the dispatcher and the timers outlive all attempts. The dispatcher is stopped before the pool is: an
    // attempt may still be at work there when its end has been told.
    PlatformTransportTcp(const ServerAddress& address, ConnectFunction connect, qavmt::SessionPool* sessionPool,
                         EventDispatcherImpl* dispatcher, qenmt::TimerEventScheduler* timerScheduler, int sessionId,
                         int platformId);

    int start(EventCallback eventCallback, MessageCallback messageCallback,
              const qors::TimeInterval& connectTimeout) override;
    void stop() override;

    int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss) override;
    void flush() override;  // on the connection's thread it doesn't wait
    Arrival arrivalOfOutput() override;
    int numLosses() const override { return d_numLosses; }

    int setAddress(const std::string& address) override;
    std::string description() const override;
    std::optional<std::string> getProperty(const std::string& name) const override;  // the last server's
    std::optional<EncryptionInfo> sessionInfo() const override;                      // while it is STARTED

private:
    enum State {
        IDLE,
        STARTING,
        STARTED,
        STOPPING,  // the session is being closed
        STOPPED,
        CONNECT_FAILED,
        HIWATERMARK,      // started, and messages wait here
        WAITING_TO_CLOSE  // stopped while starting
    };
    enum class SendResult { SENT, FULL, CLOSED, REFUSED };

    // What one start() has begun. Its outcome is noted with the mutex held.
    struct Attempt {
        const EventCallback eventCallback;
        const MessageCallback messageCallback;
        const ServerAddress address;
        const qors::TimeInterval connectTimeout;
        bool hasConnected = false;
        std::atomic<bool> hasFailed{false};
    };

    struct PendingMessage {
        apimsg::MessageProlog header;
        qenbb::Blob payload;
        Loss loss;
    };

    void findHost(const std::shared_ptr<Attempt>& attempt);
    void endLookup(const std::shared_ptr<Attempt>& attempt, int failure, const HostLookup::Addresses& answer);
    void connect(const std::shared_ptr<Attempt>& attempt, qavso::IPv4Address peer);
    void onSessionState(const std::shared_ptr<Attempt>& attempt, int state, int handle, qavmt::Session* session);
    void onSessionUp(const std::shared_ptr<Attempt>& attempt, int handle, ApiInterfaceImpl* session);
    void onSessionDown(const Attempt& attempt);
    void onFailed(Attempt& attempt, int reason);
    void setState(State state) REQUIRES(d_mutex);

    SendResult send(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss) REQUIRES(d_mutex);
    void sendPending();
    bool hasLostOutput() const REQUIRES(d_mutex);

    std::string peer() const;
    std::string describeConnection() const REQUIRES(d_mutex);
    void logPoolState(int severity, const std::string& text) const;
    void logIgnored(int severity, const char* reason) const REQUIRES(d_mutex);

    const ConnectFunction d_connect;
    qavmt::SessionPool* const d_sessionPool;
    EventDispatcherImpl* const d_dispatcher;
    const int d_queue;
    qenmt::TimerEventScheduler* const d_timerScheduler;
    qutl::ObjectCategory d_category;
    std::atomic<int> d_numLosses{0};

    // Also held while somebody sends, so that the session stays meanwhile.
    mutable qormt::Mutex d_mutex;
    qormt::Condition d_changed;
    ApiInterfaceImpl* d_session GUARDED_BY(d_mutex) = nullptr;
    State d_state GUARDED_BY(d_mutex) = IDLE;
    ServerAddress d_address GUARDED_BY(d_mutex);
    std::shared_ptr<HostLookup> d_lookup GUARDED_BY(d_mutex);  // until an attempt has used its answer
    std::shared_ptr<Attempt> d_lookingUp GUARDED_BY(d_mutex);  // the attempt that waits for the answer
    int d_lookupTimer GUARDED_BY(d_mutex) = -1;
    qavso::IPv4Address d_hostAddress GUARDED_BY(d_mutex);  // the last one that was tried for a name
    std::string d_peer GUARDED_BY(d_mutex);                // the address that the last attempt has found
    CancelFunction d_cancel GUARDED_BY(d_mutex);           // of the attempt
    int d_handle GUARDED_BY(d_mutex) = 0;                  // of the session
    bool d_isTellingEnd GUARDED_BY(d_mutex) = false;       // senders don't know yet what they have to send again
    std::thread::id d_thread GUARDED_BY(d_mutex);          // of the connection
    apism::SessionInfo d_sessionInfo GUARDED_BY(d_mutex);  // also when the connection has ended
    std::deque<PendingMessage> d_pending GUARDED_BY(d_mutex);
    int64_t d_numKept GUARDED_BY(d_mutex) = 0;  // messages that have had to wait, those that still do included
    std::atomic<bool> d_isFull{false};          // the state is HIWATERMARK; flush() looks at it before it locks
};

}  // namespace Tarnwell
