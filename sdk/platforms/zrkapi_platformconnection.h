// One platform's link to its transport. Gives every request an id that leads its responses back to the sender, keeps
// too many requests from being outstanding, and ends what is outstanding when the connection is lost.
#pragma once

#include <atomic>

#include "qencc_objectcatalog.h"
#include "qormt_condition.h"
#include "qutl_log.h"
#include "zrkapi_connectionrequestlimit.h"
#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_platformproxy.h"

namespace Tarnwell {

// Callbacks run on the transport's threads with no lock held, and must not wait for the connection to end. Its owner
// has stopped it when it is destroyed.
class PlatformConnection {
public:
    using EventType = PlatformTransport::EventType;

    enum State {
        IDLE,
        STARTING,
        STARTED,
        STOPPING,
        STOPPED,
        TERMINATING,  // lost; what was outstanding is being ended
        FAILED
    };

    // The dispatcher outlives the connection, and runs while that does. The address is that of a configured server,
    // which is always tried first.
    PlatformConnection(int platformId, std::shared_ptr<PlatformTransport> transport, EventDispatcherImpl* dispatcher,
                       int maxPendingRequests, PlatformProxy::MessageHandler messageHandler, int sessionId,
                       std::optional<ServerAddress> configuredAddress = {});
    ~PlatformConnection();
    PlatformConnection(const PlatformConnection&) = delete;
    PlatformConnection& operator=(const PlatformConnection&) = delete;

    // All of these are as in PlatformProxy. A callback may start the connection again at once when it is told of the
    // end.
    [[nodiscard]] int start(PlatformProxy::EventCallback eventCallback, const qors::TimeInterval& connectTimeout);
    void stop(bool isAsync);
    bool isStarted() const;
    PlatformTransport::Arrival departureOfRequests() const;

    // Of the last start; NO_CONNECTION before the first one.
    ConnectionContext connectionContext() const {
        const int id = d_connectionId;
        return id == 0 ? NO_CONNECTION : ConnectionContext(d_platformId, id);
    }
    PointOfPresenceId pointOfPresenceId() const;
    PlatformProxy::ConnectionType connectionType() const;

    [[nodiscard]] int setAddress(const ServerAddress& address);
    std::string description() const;
    PlatformTransport& transport() const { return *d_transport; }

    // Where a context is given, these answer for that connection only, or for whichever it is with PRIMARY_CONNECTION.
    static constexpr int ENDED = -1;  // it isn't the current one
    bool isCurrent(const ConnectionContext& context) const {
        return context == connectionContext() || context == PRIMARY_CONNECTION;
    }
    [[nodiscard]] int sendMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss,
                                  const ConnectionContext& context);
    [[nodiscard]] int sendRequest(apimsg::MessageProlog* header, const qenbb::Blob& payload,
                                  PlatformProxy::ResponseCallback callback, int* requestId,
                                  const ConnectionContext& context);
    int cancelRequest(int requestId, const ConnectionContext& context);
    bool dropWaitingRequest(int requestId, const ConnectionContext& context);

private:
    struct Request {
        PlatformProxy::ResponseCallback callback;
        bool holdsPlace = true;  // of the request limit
    };
    using RequestRef = std::shared_ptr<Request>;
    using Requests = qencc::ObjectCatalog<RequestRef>;  // null for one that was lately cancelled
    static std::unique_ptr<Requests> makeRequests();

    int startTransport() REQUIRES(d_mutex);
    bool tryAnnouncedAddress() REQUIRES(d_mutex);
    void onTransportEvent(EventType type, int reason, const ConnectionContext& context);
    void connected() REQUIRES(d_mutex);
    void abortRequests(const ConnectionContext& context);

    void onMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload, const ConnectionContext& context);
    bool hasRequestId(const apimsg::MessageProlog& header, const ConnectionContext& context) const;
    void handleDisconnect(const apimsg::MessageProlog& header, const ConnectionContext& context);
    void handleResponse(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                        const ConnectionContext& context);
    bool isUnawaited(int requestId) const;
    void handleErrorComm(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                         const ConnectionContext& context);
    void logErrorComm(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                      const ConnectionContext& context) const;

    // The request that a response belongs to, or null. Its place goes to the next one when it is complete.
    RequestRef findRequest(int requestId, bool isFinal, bool isComplete);
    void sendWaiting() REQUIRES(d_mutex);
    void retire(int requestId) REQUIRES(d_mutex);

    const int d_platformId;
    const std::shared_ptr<PlatformTransport> d_transport;
    EventDispatcherImpl* const d_dispatcher;
    const PlatformProxy::MessageHandler d_messageHandler;
    const std::optional<ServerAddress> d_configuredAddress;
    qutl::ObjectCategory d_category;

    // Held while the transport starts, stops and sends requests, so that no request goes out on the next connection.
    mutable qormt::Mutex d_mutex;
    qormt::Condition d_changed;
    State d_state GUARDED_BY(d_mutex) = IDLE;
    int d_numReports GUARDED_BY(d_mutex) = 0;  // events that the owner is being told of
    std::string d_description GUARDED_BY(d_mutex);
    PlatformProxy::EventCallback d_eventCallback GUARDED_BY(d_mutex);
    qors::TimeInterval d_connectTimeout GUARDED_BY(d_mutex);
    std::optional<ServerAddress> d_announcedAddress GUARDED_BY(d_mutex);  // of a configured server, if it has another
    bool d_isAtAnnouncedAddress GUARDED_BY(d_mutex) = false;
    std::atomic<int> d_connectionId = 0;  // of the last start; changes under the mutex
    PointOfPresenceId d_pointOfPresenceId GUARDED_BY(d_mutex);
    PlatformProxy::ConnectionType d_connectionType GUARDED_BY(d_mutex) = PlatformProxy::NEVER_CONNECTED;
    std::unique_ptr<Requests> d_requests GUARDED_BY(d_mutex) = makeRequests();
    std::deque<int> d_retiredIds GUARDED_BY(d_mutex);  // the oldest first
    unsigned d_numUnawaited GUARDED_BY(d_mutex) = 0;   // requests
    ConnectionRequestLimit d_limit GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
