/*
 * Opens TCP connections, negotiates them outside the session pool and then imports the finished
 * socket, so that the caller sees ordinary pool states. connect() starts an ApiConnector with the
 * shared channel and TLS settings. When that completes, import() takes over the socket, or
 * stateOf() turns the failure into a pool state for the callback. start() brings up TLS and the
 * event manager that the channels are given, so it comes before the first connect().
 */
#include "zrkapi_apicmadapter.h"

#include "zrkapi_clientsessionfactory.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using apicm::ApiConnector;
using qavmt::SessionPool;

namespace {

constexpr int MAX_OUTGOING_BYTES = 16 << 20;
// Must differ from ApiConnector's own results, SUCCESS above all, because it travels through the
// same variable in connect().
constexpr int IMPORT_FAILED = 6;  // beside the results of an attempt

}  // namespace

// Members are initialised in the order of their declaration, and the class must keep it:
// d_channels points to d_eventManager, d_tls takes d_channels, and d_settings takes both
// d_channels and d_tls.
ApicmAdapter::ApicmAdapter(const PlatformProxyConfig& config, const std::string& features,
                           apism::ApiSessionFactory* sessions, SessionPool* sessionPool)
    : d_features(features),
      d_blobBufferFactory(config.blobBufferFactory),
      d_sessionPool(sessionPool),
      d_sessionFactory(sessions),
      d_channels{&d_eventManager, d_blobBufferFactory.get(), MAX_OUTGOING_BYTES},
      d_tls(config.tlsOptions, d_channels, config.sessionId),
      d_settings{d_channels, d_tls.negotiatorFactory(), config.sessionKind, ClientSessionFactory::libraryVersion(),
                 ClientSessionFactory::describeHost} {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.transporttcp.apicmadapter", config.sessionId);
}

int ApicmAdapter::start() {
    ZRK_LOG_TO(d_category, DEBUG) << "Starting ApicmAdapter";
    // TLS goes first, so that the event manager stays disabled when the TLS options are refused.
    if (const int rc = d_tls.start()) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to start AosslAdapter" << rc;
        return rc;
    }
    const int rc = d_eventManager.enable();
    if (rc != 0) ZRK_LOG_TO(d_category, WARN) << "Failed to start TcpTimerEventManager, error = " << rc;
    return rc;
}

void ApicmAdapter::stop() {
    ZRK_LOG_TO(d_category, DEBUG) << "Stopping ApicmAdapter";
    d_eventManager.disable();
}

std::shared_ptr<ApiConnector> ApicmAdapter::connect(SessionPool::SessionStateCallback callback, const std::string& name,
                                                    const qavso::IPv4Address& address,
                                                    const qors::TimeInterval& timeout) {
    char host[qavso::IPv4Address::IP_TEXT_SIZE];
    address.formatIpAddress(host);
    apicm::HostConfig config;
    config.name = name;
    config.host = host;
    config.port = address.port();
    config.connectionParameters.features = d_features;
    // Rounds up to whole seconds, so that a short timeout doesn't turn into 0: 1 ms gives 1, 1500
    // ms gives 2, and 0 stays 0.
    config.connectionParameters.negotiationTimeout = int((timeout.totalMilliseconds() + 999) / 1000);
    config.connectionParameters.supportSsl = true;
    // The completion captures this, so the adapter must still exist when an attempt completes.
    const auto connector = std::make_shared<ApiConnector>(
        config, d_settings,
        [this, callback = std::move(callback)](int result, std::unique_ptr<qavso::StreamSocket> socket,
                                               const apism::SessionInfo& info) {
            // A failed import replaces SUCCESS, and the next line then reports it like a failed
            // attempt. After a good import the callback hears from the pool instead, through
            // onState.
            if (result == ApiConnector::SUCCESS) result = import(std::move(socket), info, callback);
            if (result != ApiConnector::SUCCESS) callback(stateOf(result), 0, nullptr, nullptr);
        });
    connector->connect();
    return connector;
}

int ApicmAdapter::import(std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info,
                         const SessionPool::SessionStateCallback& callback) {
    // The pool gets d_sessionFactory to make the session, so the negotiated info has to be in
    // there before the import. Where no session comes of it, the entry has to be removed again.
    d_sessionFactory.add(info);
    const auto onState = [this, info, callback](int state, int handle, qavmt::Session* session, void* userData) {
        // The pool makes no session of a connection that is lost already.
        if (state == SessionPool::SESSION_ALLOCATION_FAILED) d_sessionFactory.remove(info);
        callback(state, handle, session, userData);
    };
    int handle = 0;
    if (d_sessionPool->import(&handle, onState, &socket, &d_sessionFactory) == 0) return 0;
    ZRK_LOG_TO(d_category, INFO) << "Failed to import connection into session pool";
    d_sessionFactory.remove(info);
    // The callback isn't called here: the nonzero result makes connect() do it.
    return IMPORT_FAILED;
}

// Takes failures only, as SUCCESS would end in the default branch. Failed negotiation, failed SSL
// and a timeout give the caller the same state; just the log tells them apart.
int ApicmAdapter::stateOf(int result) const {
    switch (result) {
        case ApiConnector::CANCELLED:
            ZRK_LOG_TO(d_category, DEBUG) << "Connection cancelled";
            return SessionPool::CONNECT_ABORTED;
        case ApiConnector::TCP_FAILED:
            ZRK_LOG_TO(d_category, INFO) << "Failed to establish TCP connection.";
            return SessionPool::CONNECT_FAILED;
        case ApiConnector::NEGOTIATION_FAILED:
            ZRK_LOG_TO(d_category, WARN) << "Failed KAVMUX session negotiation.";
            return SessionPool::SESSION_ALLOCATION_FAILED;
        case ApiConnector::SSL_FAILED:
            ZRK_LOG_TO(d_category, WARN) << "Failed SSL negotiation with remote endpoint.";
            return SessionPool::SESSION_ALLOCATION_FAILED;
        case ApiConnector::TIMED_OUT:
            ZRK_LOG_TO(d_category, WARN) << "Connection attempt timed out.";
            return SessionPool::SESSION_ALLOCATION_FAILED;
        // IMPORT_FAILED has no case of its own and arrives here, logged as "Internal error (6)".
        default:
            ZRK_LOG_TO(d_category, WARN) << "Internal error (" << result << ')';
            return SessionPool::SESSION_ALLOCATION_FAILED;
    }
}

}  // namespace Tarnwell
