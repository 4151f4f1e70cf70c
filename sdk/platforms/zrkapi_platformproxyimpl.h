// The proxy over platform connections.
#pragma once

#include <array>
#include <atomic>

#include "zrkapi_platformconnection.h"

namespace Tarnwell {

class PlatformProxyImpl : public PlatformProxy {
public:
    // The dispatcher is the proxy's own; the transport manager may share it.
    PlatformProxyImpl(const PlatformProxyConfig& config, std::unique_ptr<PlatformTransportManager> transportManager,
                      Ref<EventDispatcherImpl> dispatcher);
    ~PlatformProxyImpl() override;  // stops

    int addPlatform(const ServerAddress& address) override;
    int setPlatformAddress(int platformId, const ServerAddress& address) override;
    std::vector<int> platformIds() const override;
    int numPlatforms() const override;
    ConnectionContext connectionContext(int platformId) const override;

    int start() override;
    void stop(bool isAsync) override;
    int startPlatform(int platformId, EventCallback eventCallback, const qors::TimeInterval& connectTimeout) override;
    void stopPlatform(int platformId, bool isAsync) override;

    void setPrimaryConnection(const ConnectionContext& context) override;
    int sendMessageSync(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss,
                        const ConnectionContext& context) override;
    int sendMessageAsync(const apimsg::MessageProlog& header, const qenbb::Blob& payload, Loss loss,
                         const ConnectionContext& context) override;
    void flush(const ConnectionContext& context) override;
    int sendRequest(apimsg::MessageProlog* header, const qenbb::Blob& payload, const UserHandleImpl* identity,
                    ResponseCallback callback, int* requestId, const ConnectionContext& context) override;
    int cancelRequest(int requestId, const ConnectionContext& context) override;
    bool dropWaitingRequest(int requestId, const ConnectionContext& context) override;

    bool isConnected(const ConnectionContext& context) const override;
    int numConnectedPlatforms(int* numPlatforms) const override;
    PlatformTransport::Arrival departureOfRequests() const override;
    PlatformTransport::Arrival arrivalOfOutput() const override;
    int numLosses() const override;

    std::string transportDescription(const ConnectionContext& context) const override;
    PointOfPresenceId getPointOfPresenceId(const ConnectionContext& context) const override;
    ConnectionType getConnectionType(const ConnectionContext& context) const override;
    std::optional<std::string> getTransportProperty(const std::string& name,
                                                    const ConnectionContext& context) const override;
    std::optional<EncryptionInfo> getSessionInfo(const ConnectionContext& context) const override;

private:
    int add(const ServerAddress& address, bool isConfigured);

    // Connections stay where they are until the proxy is destroyed, so that they are used without the lock.
    std::vector<PlatformConnection*> connections() const;
    PlatformConnection* findPlatform(int platformId) const;                      // null: there is none
    PlatformConnection* findConnection(const ConnectionContext& context) const;  // it may have another context now

    // What the operation answers on that connection.
    template <class Operation>
    int callConnection(const char* operationName, const ConnectionContext& context, Operation operation);

    // Of what the function makes for each connection.
    template <class MakeArrival>
    PlatformTransport::Arrival allOf(MakeArrival makeArrival) const;

    const int d_sessionId;
    const int d_maxPendingRequests;
    const MessageHandler d_messageHandler;
    qutl::ObjectCategory d_category;
    const Ref<EventDispatcherImpl> d_dispatcher;
    const std::unique_ptr<PlatformTransportManager> d_transportManager;

    mutable qormt::Mutex d_mutex;
    std::vector<std::unique_ptr<PlatformConnection>> d_connections GUARDED_BY(d_mutex);  // by platform id
    PlatformConnection* d_primary GUARDED_BY(d_mutex) = nullptr;
    bool d_isStarted GUARDED_BY(d_mutex) = false;
    // So that senders find them without the lock.
    std::array<std::atomic<PlatformConnection*>, 16> d_firstConnections{};
};

// Over TCP; or within the process, where somebody has registered a server there.
class PlatformProxyImplDefaultFactory : public PlatformProxyFactory {
public:
    std::shared_ptr<PlatformProxy> create(const PlatformProxyConfig& config) override;
};

}  // namespace Tarnwell
