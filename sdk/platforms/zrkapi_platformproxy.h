// A session's one door to its platforms: the servers that it was given, or has learnt of, each of them reached by one
// connection at a time. Others name a connection by its context, and ask the proxy to send on it.
#pragma once

#include <memory>
#include <vector>

#include "qenbb_blob.h"
#include "qor_function.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_platformtransport.h"
#include "zrkapi_pointofpresence.h"
#include "zrkapi_requestresult.h"
#include "zrkapi_transportconfig.h"
#include "zrkapi_userhandleimpl.h"

namespace Tarnwell {

// Any thread may call it. Callbacks run with no lock of the proxy held, on the thread that read the packet or noticed
// the event: they must not wait for that connection.
//
// Where an operation takes a context, it fails when that connection has ended, even if its platform has a new one.
// PRIMARY_CONNECTION stands for the one that was last made primary.
class PlatformProxy {
public:
    using EventType = PlatformTransport::EventType;
    using EncryptionInfo = PlatformTransport::EncryptionInfo;

    using EventCallback = std::function<void(EventType, int reason, const ConnectionContext&)>;
    using MessageHandler =
        std::function<void(const apimsg::MessageProlog& header, const qenbb::Blob& payload, const ConnectionContext&)>;
    using ResponseCallback = qor::function<void(RequestResult::Type, const apimsg::MessageProlog& header,
                                                const qenbb::Blob& payload, int requestId, const ConnectionContext&)>;

    enum ConnectionType {
        NEVER_CONNECTED,
        ANONYMOUS_SERVER,  // its point-of-presence id is made up here
        NAMED_SERVER       // a router or an instance of a cluster, which has told its id
    };

    enum ConnectionProperty { LOCAL_IPADDRESS, CLUSTER_INFO_SUPPORTED, SUBMGMT_SUPPORTED };

    virtual ~PlatformProxy() = default;

    // ---- Platforms. Their ids are 0, 1, 2 and so on.

    virtual int addPlatform(const ServerAddress& address) = 0;  // its id
    // For the next start: 0 or -1. A configured server keeps its own address, and is tried at this one when it doesn't
    // answer there.
    [[nodiscard]] virtual int setPlatformAddress(int platformId, const ServerAddress& address) = 0;
    virtual std::vector<int> platformIds() const = 0;
    virtual int numPlatforms() const = 0;
    virtual ConnectionContext connectionContext(int platformId) const = 0;  // of its last start, or NO_CONNECTION

    [[nodiscard]] virtual int start() = 0;
    // Ends all connections. Without isAsync it returns when they have ended, and all threads of the proxy with them.
    virtual void stop(bool isAsync) = 0;

    // 0, and then CONNECTED or FAILED, and TERMINATED after CONNECTED; or a code, and no event. Events never run inside
    // this call.
    [[nodiscard]] virtual int startPlatform(int platformId, EventCallback eventCallback,
                                            const qors::TimeInterval& connectTimeout) = 0;
    virtual void stopPlatform(int platformId, bool isAsync) = 0;

    // ---- Connections

    virtual void setPrimaryConnection(const ConnectionContext& context) = 0;

    // 0 when the packet is written or waits to be written. The synchronous form first waits while too much output is
    // waiting; callbacks must not use it.
    [[nodiscard]] virtual int sendMessageSync(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                              Loss loss, const ConnectionContext& context) = 0;
    [[nodiscard]] virtual int sendMessageAsync(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                                               Loss loss, const ConnectionContext& context) = 0;

    // Waits while too much output is waiting, but not on the thread that writes it, nor for a connection that has
    // ended.
    virtual void flush(const ConnectionContext& context) = 0;

    // Puts the request's id into the header, and who the identity is on that connection, if there is one. 0, and then
    // the callback gets the responses, maybe before this returns but never inside it; or a code, and no callback. Never
    // waits. Without a callback nobody awaits an answer: the request holds no place among the pending ones, and ends
    // with its sending, like a message whose loss is final.
    [[nodiscard]] virtual int sendRequest(apimsg::MessageProlog* header, const qenbb::Blob& payload,
                                          const UserHandleImpl* identity, ResponseCallback callback, int* requestId,
                                          const ConnectionContext& context) = 0;
    // Ids start anew on every connection: name the request's own, never the primary one. A response that has been read
    // already may still reach the callback when this has returned; nothing else does.
    virtual int cancelRequest(int requestId, const ConnectionContext& context) = 0;

    // Forgets a request that still waits for a place, where messages overtake it. One that has been written goes on:
    // false.
    virtual bool dropWaitingRequest(int requestId, const ConnectionContext& context) = 0;

    virtual bool isConnected(const ConnectionContext& context) const = 0;
    virtual int numConnectedPlatforms(int* numPlatforms) const = 0;

    // Tells whether none waits any more of the requests that wait by now for a place among a connection's pending ones.
    virtual PlatformTransport::Arrival departureOfRequests() const = 0;

    // As those of the transports, for all of them. Requests are sent again, or whoever has sent them hears of their
    // end.
    virtual PlatformTransport::Arrival arrivalOfOutput() const = 0;
    virtual int numLosses() const = 0;

    // A configured server as the program has named it, wherever the connection leads; an instance by the address that
    // it leads to. Also when the connection has ended; so are the next two.
    virtual std::string transportDescription(const ConnectionContext& context) const = 0;
    virtual PointOfPresenceId getPointOfPresenceId(const ConnectionContext& context) const = 0;
    virtual ConnectionType getConnectionType(const ConnectionContext& context) const = 0;

    // What the server has told of itself: LOCAL_IPADDRESS, CLUSTER_INFO_SUPPORTED, CLUSTER_INSTANCE_ID and so on.
    virtual std::optional<std::string> getTransportProperty(const std::string& name,
                                                            const ConnectionContext& context) const = 0;
    std::optional<std::string> getConnectionProperty(ConnectionProperty property,
                                                     const ConnectionContext& context) const;
    virtual std::optional<EncryptionInfo> getSessionInfo(const ConnectionContext& context) const = 0;
};

// What a proxy needs of its session.
struct PlatformProxyConfig : TransportConfig {
    PlatformProxy::MessageHandler messageHandler;  // for all messages that answer no request
};

class PlatformProxyFactory {
public:
    virtual ~PlatformProxyFactory() = default;
    virtual std::shared_ptr<PlatformProxy> create(const PlatformProxyConfig& config) = 0;
};

}  // namespace Tarnwell
