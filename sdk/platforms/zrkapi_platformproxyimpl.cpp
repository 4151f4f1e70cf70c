#include "zrkapi_platformproxyimpl.h"

#include <algorithm>
#include <numeric>

#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_platformtransportinproc.h"
#include "zrkapi_platformtransporttcpmanager.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qenbb::Blob;
using qormt::LockGuard;

namespace {

// Of a platform for which none could be made: it fails to start, like one whose server isn't there.
class MissingTransport : public PlatformTransport {
public:
    MissingTransport(const ServerAddress& address, int code) : d_address(address), d_code(code) {}

    int start(EventCallback, MessageCallback, const qors::TimeInterval&) override { return d_code; }
    void stop() override {}
    int sendMessage(const MessageProlog&, const Blob&, Loss) override { return d_code; }
    int setAddress(const std::string&) override { return -1; }
    std::string description() const override { return d_address.toString(); }
    std::optional<std::string> getProperty(const std::string&) const override { return std::nullopt; }

private:
    const ServerAddress d_address;
    const int d_code;
};

}  // namespace

std::shared_ptr<PlatformProxy> PlatformProxyImplDefaultFactory::create(const PlatformProxyConfig& config) {
    ZRK_LOG_CATEGORY("zrkapi.PlatformProxyImplDefaultFactory");
    const auto dispatcher = make<EventDispatcherImpl>(2);
    std::unique_ptr<PlatformTransportManager> transports;
    if (PlatformTransportInProcConnectionFactory::numFactories() > 0) {
        ZRK_LOG(INFO) << "Loading IN PROC";
        transports = std::make_unique<PlatformTransportInProcManager>(config.sessionId);
    } else {
        transports = std::make_unique<PlatformTransportTcpManager>(config, dispatcher);
    }
    return std::make_shared<PlatformProxyImpl>(config, std::move(transports), dispatcher);
}

PlatformProxyImpl::PlatformProxyImpl(const PlatformProxyConfig& config,
                                     std::unique_ptr<PlatformTransportManager> transportManager,
                                     Ref<EventDispatcherImpl> dispatcher)
    : d_sessionId(config.sessionId),
      d_maxPendingRequests(config.options.maxPendingRequests),
      d_messageHandler(config.messageHandler),
      d_dispatcher(std::move(dispatcher)),
      d_transportManager(std::move(transportManager)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.platformproxyimpl", d_sessionId);
    for (const ServerAddress& address : config.options.serverAddresses) add(address, true);
}

PlatformProxyImpl::~PlatformProxyImpl() { PlatformProxyImpl::stop(false); }

// ---- Platforms

int PlatformProxyImpl::addPlatform(const ServerAddress& address) { return add(address, false); }

int PlatformProxyImpl::add(const ServerAddress& address, bool isConfigured) {
    LockGuard guard(d_mutex);
    const int id = int(d_connections.size());
    std::shared_ptr<PlatformTransport> transport;
    if (const int rc = d_transportManager->createTransport(&transport, address, id)) {
        transport = std::make_shared<MissingTransport>(address, rc);
    }
    d_connections.push_back(std::make_unique<PlatformConnection>(id, std::move(transport), d_dispatcher.get(),
                                                                 d_maxPendingRequests, d_messageHandler, d_sessionId,
                                                                 isConfigured ? std::optional(address) : std::nullopt));
    if (size_t(id) < d_firstConnections.size()) d_firstConnections[id] = d_connections.back().get();
    return id;
}

int PlatformProxyImpl::setPlatformAddress(int platformId, const ServerAddress& address) {
    PlatformConnection* const connection = findPlatform(platformId);
    return connection ? connection->setAddress(address) : -1;
}

std::vector<PlatformConnection*> PlatformProxyImpl::connections() const {
    LockGuard guard(d_mutex);
    std::vector<PlatformConnection*> result;
    for (const auto& connection : d_connections) result.push_back(connection.get());
    return result;
}

std::vector<int> PlatformProxyImpl::platformIds() const {
    std::vector<int> ids(numPlatforms());
    std::iota(ids.begin(), ids.end(), 0);
    return ids;
}

int PlatformProxyImpl::numPlatforms() const {
    LockGuard guard(d_mutex);
    return int(d_connections.size());
}

ConnectionContext PlatformProxyImpl::connectionContext(int platformId) const {
    const PlatformConnection* const connection = findPlatform(platformId);
    return connection ? connection->connectionContext() : NO_CONNECTION;
}

PlatformConnection* PlatformProxyImpl::findPlatform(int platformId) const {
    if (size_t(platformId) < d_firstConnections.size()) return d_firstConnections[platformId];
    LockGuard guard(d_mutex);
    return platformId >= 0 && size_t(platformId) < d_connections.size() ? d_connections[platformId].get() : nullptr;
}

int PlatformProxyImpl::start() {
    LockGuard guard(d_mutex);
    if (d_isStarted) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "PlatformProxy already started");
    if (!d_dispatcher->isStarted() && d_dispatcher->start() != 0) {
        return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Failed to start thread pool");
    }
    if (d_transportManager->start() != 0) return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Failed to start transport");
    d_isStarted = true;
    return 0;
}

void PlatformProxyImpl::stop(bool isAsync) {
    ZRK_LOG_TO(d_category, DEBUG) << "Stopping PlatformProxy";
    {
        LockGuard guard(d_mutex);
        d_isStarted = false;
    }
    // By their ids, as a list of them takes memory.
    for (int id = 0; id < numPlatforms(); ++id) findPlatform(id)->stop(true);
    if (isAsync) return;
    for (int id = 0; id < numPlatforms(); ++id) findPlatform(id)->stop(false);
    (void)d_dispatcher->stop();  // first, as its jobs use what the manager runs
    d_transportManager->stop();
}

int PlatformProxyImpl::startPlatform(int platformId, EventCallback eventCallback,
                                     const qors::TimeInterval& connectTimeout) {
    PlatformConnection* const connection = findPlatform(platformId);
    // With the lock, as a platform that starts while the proxy stops would stay.
    LockGuard guard(d_mutex);
    if (!d_isStarted) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "PlatformProxy not started");
    if (!connection) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Bad PlatformId");
    return connection->start(std::move(eventCallback), connectTimeout);
}

void PlatformProxyImpl::stopPlatform(int platformId, bool isAsync) {
    if (PlatformConnection* const connection = findPlatform(platformId)) connection->stop(isAsync);
}

// ---- Connections

PlatformConnection* PlatformProxyImpl::findConnection(const ConnectionContext& context) const {
    if (context != PRIMARY_CONNECTION) return findPlatform(context.platformId());
    LockGuard guard(d_mutex);
    return d_primary;
}

void PlatformProxyImpl::setPrimaryConnection(const ConnectionContext& context) {
    PlatformConnection* const connection = findPlatform(context.platformId());
    LockGuard guard(d_mutex);
    d_primary = connection && connection->isCurrent(context) ? connection : nullptr;
}

template <class Operation>
int PlatformProxyImpl::callConnection(const char* operationName, const ConnectionContext& context,
                                      Operation operation) {
    PlatformConnection* const connection = findConnection(context);
    const int rc = connection ? operation(*connection) : PlatformConnection::ENDED;
    if (rc != PlatformConnection::ENDED) return rc;
    ZRK_LOG_TO(d_category, INFO) << operationName << " failed: Bad ConnectionContext";
    return fail(ZRKAPI_ERROR_INVALID_SESSION, "%s failed: Bad ConnectionContext", operationName);
}

int PlatformProxyImpl::sendMessageSync(const MessageProlog& header, const Blob& payload, Loss loss,
                                       const ConnectionContext& context) {
    return callConnection("sendMessageSync", context, [&](PlatformConnection& connection) {
        connection.transport().flush();
        return connection.sendMessage(header, payload, loss, context);
    });
}

int PlatformProxyImpl::sendMessageAsync(const MessageProlog& header, const Blob& payload, Loss loss,
                                        const ConnectionContext& context) {
    return callConnection("sendMessageAsync", context, [&](PlatformConnection& connection) {
        return connection.sendMessage(header, payload, loss, context);
    });
}

void PlatformProxyImpl::flush(const ConnectionContext& context) {
    PlatformConnection* const connection = findConnection(context);
    if (connection && connection->isCurrent(context)) connection->transport().flush();
}

int PlatformProxyImpl::sendRequest(MessageProlog* header, const Blob& payload, const UserHandleImpl* identity,
                                   ResponseCallback callback, int* requestId, const ConnectionContext& context) {
    return callConnection("sendRequest", context, [&](PlatformConnection& connection) {
        if (identity) {
            identity->replaceAuthorization(header,
                                           context == PRIMARY_CONNECTION ? connection.connectionContext() : context);
        }
        return connection.sendRequest(header, payload, std::move(callback), requestId, context);
    });
}

int PlatformProxyImpl::cancelRequest(int requestId, const ConnectionContext& context) {
    return callConnection("cancelRequest", context,
                          [&](PlatformConnection& connection) { return connection.cancelRequest(requestId, context); });
}

bool PlatformProxyImpl::dropWaitingRequest(int requestId, const ConnectionContext& context) {
    PlatformConnection* const connection = findConnection(context);
    return connection && connection->dropWaitingRequest(requestId, context);
}

bool PlatformProxyImpl::isConnected(const ConnectionContext& context) const {
    const PlatformConnection* const connection = findConnection(context);
    return connection && connection->isCurrent(context) && connection->isStarted();
}

int PlatformProxyImpl::numConnectedPlatforms(int* numPlatforms) const {
    const auto all = connections();
    *numPlatforms = int(all.size());
    return int(std::count_if(all.begin(), all.end(), [](const auto* connection) { return connection->isStarted(); }));
}

template <class MakeArrival>
PlatformTransport::Arrival PlatformProxyImpl::allOf(MakeArrival makeArrival) const {
    std::vector<PlatformTransport::Arrival> open;
    for (const PlatformConnection* connection : connections()) open.push_back(makeArrival(*connection));
    return [open = std::move(open)]() mutable {
        std::erase_if(open, [](const auto& hasArrived) { return hasArrived(); });
        return open.empty();
    };
}

PlatformTransport::Arrival PlatformProxyImpl::departureOfRequests() const {
    return allOf([](const PlatformConnection& connection) { return connection.departureOfRequests(); });
}

PlatformTransport::Arrival PlatformProxyImpl::arrivalOfOutput() const {
    return allOf([](const PlatformConnection& connection) { return connection.transport().arrivalOfOutput(); });
}

int PlatformProxyImpl::numLosses() const {
    int count = 0;
    for (const PlatformConnection* connection : connections()) count += connection->transport().numLosses();
    return count;
}

std::string PlatformProxyImpl::transportDescription(const ConnectionContext& context) const {
    const PlatformConnection* const connection = findConnection(context);
    return connection ? connection->description() : "";
}

PointOfPresenceId PlatformProxyImpl::getPointOfPresenceId(const ConnectionContext& context) const {
    const PlatformConnection* const connection = findConnection(context);
    return connection ? connection->pointOfPresenceId() : "";
}

PlatformProxy::ConnectionType PlatformProxyImpl::getConnectionType(const ConnectionContext& context) const {
    const PlatformConnection* const connection = findConnection(context);
    return connection ? connection->connectionType() : NEVER_CONNECTED;
}

std::optional<std::string> PlatformProxyImpl::getTransportProperty(const std::string& name,
                                                                   const ConnectionContext& context) const {
    const PlatformConnection* const connection = findConnection(context);
    return connection && connection->isCurrent(context) ? connection->transport().getProperty(name) : std::nullopt;
}

std::optional<PlatformProxy::EncryptionInfo> PlatformProxyImpl::getSessionInfo(const ConnectionContext& context) const {
    const PlatformConnection* const connection = findConnection(context);
    return connection && connection->isCurrent(context) ? connection->transport().sessionInfo() : std::nullopt;
}

}  // namespace Tarnwell
