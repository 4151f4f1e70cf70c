/*
 * Sets up the way by which a session's TCP transports connect, and runs the adapter and the pool
 * behind it. The constructor chooses the way once for all transports; createTransport() then gives
 * each of them a connect function for that way. These functions refer back to this manager, so it
 * has to outlive the transports. start() brings up the adapter and then the pool, and stop() ends
 * them in the same order.
 */
#include "zrkapi_platformtransporttcpmanager.h"

#include "zrkapi_errorutil.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using qavmt::SessionPool;

namespace {

qavmt::ChannelPoolConfiguration makePoolConfiguration() {
    qavmt::ChannelPoolConfiguration configuration;
    configuration.writeQueueLowWater = 4 << 20;
    configuration.writeQueueHighWater = 16 << 20;
    configuration.readTimeout = 0;
    configuration.maxIncomingMessageSize = 4032;
    configuration.collectTimeMetrics = false;
    return configuration;
}

}  // namespace

// TLS options decide for the adapter even where the variable is "0"; any other value does so
// without them. The adapter is given the address of a pool that is constructed after it, so its
// constructor may keep the pointer but not use the pool.
PlatformTransportTcpManager::PlatformTransportTcpManager(const TransportConfig& config,
                                                         Ref<EventDispatcherImpl> dispatcher)
    : d_sessionId(config.sessionId),
      d_sessionKind(config.sessionKind),
      d_usesAdapter(config.options.tlsOptions || LoggingUtil::getEnv("ZRKAPI_USEAPICM") != "0"),
      d_features(config.features + "ALIVE_REQUEST_SUPPORTED:1\r\n"),
      d_dispatcher(std::move(dispatcher)),
      d_timerScheduler(config.timerScheduler),
      d_sessions(config),
      d_adapter(config, d_features, &d_sessions, &d_sessionPool),
      d_sessionPool(makePoolConfiguration(), [](int, int, int, void*) {}) {}

int PlatformTransportTcpManager::start() {
    if (d_adapter.start() != 0) return -2;
    if (d_sessionPool.start() == 0) return 0;
    // The adapter is already running at this point, so it is stopped before the failure is
    // returned.
    stop();
    return fail(ZRKAPI_ERROR_INTERNAL_ERROR, "Failed to start session pool");
}

void PlatformTransportTcpManager::stop() {
    d_adapter.stop();
    d_sessionPool.stop();
}

int PlatformTransportTcpManager::createTransport(std::shared_ptr<PlatformTransport>* transport,
                                                 const ServerAddress& address, int platformId) {
    const auto connectByAdapter = [this](PlatformTransportTcp::SessionStateCallback callback, const std::string& name,
                                         const qavso::IPv4Address& peer, const qors::TimeInterval& timeout) {
        return d_adapter.connect(std::move(callback), name, peer, timeout);
    };
    *transport = std::make_shared<PlatformTransportTcp>(
        address, d_usesAdapter ? PlatformTransportTcp::ConnectFunction(connectByAdapter) : connectByPool(),
        &d_sessionPool, d_dispatcher.get(), d_timerScheduler.get(), d_sessionId, platformId);
    return 0;
}

PlatformTransportTcp::ConnectFunction PlatformTransportTcpManager::connectByPool() {
    // A deque keeps its elements in place when it grows at the end, so the reference captured
    // below stays good as more transports are made.
    ClientSessionFactory& factory = d_clientFactories.emplace_back(&d_sessions, d_sessionKind, d_features);
    return [this, &factory](const PlatformTransportTcp::SessionStateCallback& callback, const std::string&,
                            const qavso::IPv4Address& peer, const qors::TimeInterval& timeout) {
        factory.setConnectTimeout(timeout);
        qavmt::ConnectOptions options;
        options.serverEndpoint = peer;
        options.timeout = timeout;
        int handle = 0;
        if (d_sessionPool.connect(&handle, callback, options, &factory) != 0) {
            // The failure is told within this call, so the caller must be ready for it before it
            // has the closing function.
            callback(SessionPool::CONNECT_FAILED, 0, nullptr, nullptr);
        }
        return [this, handle] { d_sessionPool.closeHandle(handle); };
    };
}

}  // namespace Tarnwell
