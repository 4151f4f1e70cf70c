#include "zrkapi_platformproxyimpl.h"

#include <algorithm>
#include <numeric>

#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using qenbb::Blob;
using qormt::LockGuard;

PlatformProxyImpl::PlatformProxyImpl(const PlatformProxyConfig& config,
                                     std::unique_ptr<PlatformTransportManager> transportManager,
                                     Ref<EventDispatcherImpl> dispatcher)
    : d_sessionId(config.sessionId),
      d_maxPendingRequests(config.maxPendingRequests),
      d_messageHandler(config.messageHandler),
      d_dispatcher(std::move(dispatcher)),
      d_transportManager(std::move(transportManager)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.platformproxyimpl", d_sessionId);
    for (const ServerAddress& address : config.serverAddresses) PlatformProxyImpl::addPlatform(address);
}

PlatformProxyImpl::~PlatformProxyImpl() { PlatformProxyImpl::stop(false); }

// ---- Platforms

int PlatformProxyImpl::addPlatform(const ServerAddress& address) {
    LockGuard guard(d_mutex);
    const int id = int(d_connections.size());
    d_connections.push_back(std::make_unique<PlatformConnection>(id, d_transportManager->createTransport(address, id),
                                                                 d_dispatcher.get(), d_maxPendingRequests,
                                                                 d_messageHandler, d_sessionId));
    return id;
}

void PlatformProxyImpl::setPlatformAddress(int platformId, const ServerAddress& address) {
    if (PlatformConnection* const connection = findPlatform(platformId)) connection->transport().setAddress(address);
}

std::vector<PlatformConnection*> PlatformProxyImpl::connections() const {
    LockGuard guard(d_mutex);
    std::vector<PlatformConnection*> result;
    for (const auto& connection : d_connections) result.push_back(connection.get());
    return result;
}

std::vector<int> PlatformProxyImpl::platformIds() const {
    std::vector<int> ids(connections().size());
    std::iota(ids.begin(), ids.end(), 0);
    return ids;
}

PlatformConnection* PlatformProxyImpl::findPlatform(int platformId) const {
    LockGuard guard(d_mutex);
    return platformId >= 0 && size_t(platformId) < d_connections.size() ? d_connections[platformId].get() : nullptr;
}

int PlatformProxyImpl::start() {
    LockGuard guard(d_mutex);
    if (d_isStarted) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "PlatformProxy already started");
    if (!d_dispatcher->isStarted() && d_dispatcher->start() != 0) {
        return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Failed to start thread pool");
    }
    if (const int rc = d_transportManager->start()) return rc;
    d_isStarted = true;
    return 0;
}

void PlatformProxyImpl::stop(bool isAsync) {
    ZRK_LOG_TO(d_category, DEBUG) << "Stopping PlatformProxy";
    {
        LockGuard guard(d_mutex);
        d_isStarted = false;
    }
    for (PlatformConnection* connection : connections()) connection->stop(true);
    if (isAsync) return;
    for (PlatformConnection* connection : connections()) connection->stop(false);
    d_transportManager->stop();
    (void)d_dispatcher->stop();
}

int PlatformProxyImpl::startPlatform(int platformId, EventCallback eventCallback,
                                     const qors::TimeInterval& connectTimeout) {
    PlatformConnection* const connection = findPlatform(platformId);
    if (!connection) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "Bad PlatformId");
    // With the lock, as a platform that starts while the proxy stops would stay.
    LockGuard guard(d_mutex);
    if (!d_isStarted) return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "PlatformProxy not started");
    return connection->start(std::move(eventCallback), connectTimeout);
}

void PlatformProxyImpl::stopPlatform(int platformId, bool isAsync) {
    if (PlatformConnection* const connection = findPlatform(platformId)) connection->stop(isAsync);
}

// ---- Connections

PlatformConnection* PlatformProxyImpl::findConnection(const ConnectionContext& context) const {
    if (context != primaryConnection()) return findPlatform(context.platformId());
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

int PlatformProxyImpl::sendMessageSync(const MessageProlog& header, const Blob& payload,
                                       const ConnectionContext& context) {
    return callConnection("sendMessageSync", context, [&](PlatformConnection& connection) {
        connection.transport().flush();
        return connection.sendMessage(header, payload, context);
    });
}

int PlatformProxyImpl::sendMessageAsync(const MessageProlog& header, const Blob& payload,
                                        const ConnectionContext& context) {
    return callConnection("sendMessageAsync", context, [&](PlatformConnection& connection) {
        return connection.sendMessage(header, payload, context);
    });
}

int PlatformProxyImpl::sendRequest(MessageProlog* header, const Blob& payload, ResponseCallback callback,
                                   int* requestId, const ConnectionContext& context) {
    return callConnection("sendRequest", context, [&](PlatformConnection& connection) {
        return connection.sendRequest(header, payload, std::move(callback), requestId, context);
    });
}

int PlatformProxyImpl::cancelRequest(int requestId, const ConnectionContext& context) {
    return callConnection("cancelRequest", context,
                          [&](PlatformConnection& connection) { return connection.cancelRequest(requestId, context); });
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

bool PlatformProxyImpl::hasPendingWrites() const {
    const auto all = connections();
    return std::any_of(all.begin(), all.end(),
                       [](const auto* connection) { return connection->transport().writeQueueSize() > 0; });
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
