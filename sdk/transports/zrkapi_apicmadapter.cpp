#include "zrkapi_apicmadapter.h"

#include "apicm_apiconnector.h"
#include "zrkapi_clientsessionfactory.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

using apicm::Connector;
using qavmt::SessionPool;

namespace {

constexpr int MAX_OUTGOING_BYTES = 16 << 20;

int wholeSeconds(int64_t milliseconds) { return static_cast<int>((milliseconds + 999) / 1000); }

apicm::ConnectionParameters parametersOf(const TransportConfig& config, const std::string& features) {
    apicm::ConnectionParameters parameters;
    parameters.features = features;
    if (const auto& tls = config.options.tlsOptions) {
        parameters.sslHandshakeTimeout = wholeSeconds(tls->tlsHandshakeTimeoutMs);
    }
    parameters.supportSsl = true;  // the server decides
    return parameters;
}

}  // namespace

ApicmAdapter::ApicmAdapter(const TransportConfig& config, const std::string& features,
                           apism::ApiSessionFactory* sessions, SessionPool* sessionPool,
                           std::unique_ptr<apicm::ConnectorFactory> connectors)
    : d_parameters(parametersOf(config, features)),
      d_hasTlsOptions(config.options.tlsOptions),
      d_blobBufferFactory(config.blobBufferFactory),
      d_sessionPool(sessionPool),
      d_sessionFactory(sessions),
      d_channels{&d_eventManager, d_blobBufferFactory.get(), MAX_OUTGOING_BYTES},
      d_tls(config.options.tlsOptions, d_channels, config.sessionId),
      d_connectors(connectors ? std::move(connectors) : makeConnectorFactory(config.sessionKind)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.transporttcp.apicmadapter", config.sessionId);
}

std::unique_ptr<apicm::ConnectorFactory> ApicmAdapter::makeConnectorFactory(int productType) {
    return std::make_unique<apicm::ApiConnectorFactory>(
        apicm::ConnectorSettings{.channels = d_channels,
                                 .sslNegotiatorFactory = d_tls.negotiatorFactory(),
                                 .productType = productType,
                                 .applicationVersion = ClientSessionFactory::libraryVersion(),
                                 .featureOverrider = ClientSessionFactory::addHostFeatures});
}

int ApicmAdapter::start() {
    ZRK_LOG_TO(d_category, DEBUG) << "Starting ApicmAdapter";
    if (const int rc = d_tls.start()) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to start AosslAdapter" << rc;
        return -1;
    }
    if (const int rc = d_eventManager.enable()) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to start TcpTimerEventManager, error = " << rc;
        return -2;
    }
    return 0;
}

void ApicmAdapter::stop() {
    ZRK_LOG_TO(d_category, DEBUG) << "Stopping ApicmAdapter";
    d_tls.stop();
    if (const int rc = d_eventManager.disable()) {
        ZRK_LOG_TO(d_category, WARN) << "Failed to stop TcpTimerEventManager, error = " << rc;
    }
    // The attempts go with what they wait for.
    d_eventManager.deregisterAll();
    d_eventManager.clearExecuteQueue();
}

std::function<void()> ApicmAdapter::connect(SessionPool::SessionStateCallback callback, const std::string& name,
                                            const qavso::IPv4Address& address, const qors::TimeInterval& timeout) {
    char host[qavso::IPv4Address::IP_TEXT_SIZE];
    address.formatIpAddress(host);
    ZRK_LOG_TO(d_category, DEBUG) << "Connection attempt to " << address;
    apicm::HostConfig config{.name = name, .host = host, .port = address.port(), .connectionParameters = d_parameters};
    apicm::ConnectionParameters& parameters = config.connectionParameters;
    parameters.negotiationTimeout = wholeSeconds(timeout.totalMilliseconds());
    if (!d_hasTlsOptions) parameters.sslHandshakeTimeout = parameters.negotiationTimeout;

    const auto onResult = [this, address, callback = std::move(callback)](
                              int result, std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info) {
        if (result == Connector::SUCCESS) {
            ZRK_LOG_TO(d_category, DEBUG) << "Connection to " << address << " succeeded.";
            result = import(std::move(socket), info, callback);
        }
        if (result != Connector::SUCCESS) callback(stateOf(result), 0, nullptr, nullptr);
    };
    const std::shared_ptr<Connector> connector = d_connectors->create(onResult, config, {});
    if (connector->connect() != 0) {
        ZRK_LOG_TO(d_category, INFO) << "Failed to start connection attempt";
        onResult(Connector::INTERNAL_ERROR, nullptr, {});
    }
    return [attempt = std::weak_ptr(connector)] {
        if (const auto living = attempt.lock()) living->cancel();
    };
}

int ApicmAdapter::import(std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info,
                         const SessionPool::SessionStateCallback& callback) {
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
    return Connector::INTERNAL_ERROR;
}

int ApicmAdapter::stateOf(int result) const {
    switch (result) {
        case Connector::CANCELLED:
            ZRK_LOG_TO(d_category, DEBUG) << "Connection cancelled";
            return SessionPool::CONNECT_ABORTED;
        case Connector::TCP_FAILED:
            ZRK_LOG_TO(d_category, INFO) << "Failed to establish TCP connection.";
            return SessionPool::CONNECT_FAILED;
        case Connector::NEGOTIATION_FAILED:
            ZRK_LOG_TO(d_category, WARN) << "Failed KAVMUX session negotiation.";
            break;
        case Connector::SSL_FAILED:
            ZRK_LOG_TO(d_category, WARN) << "Failed SSL negotiation with remote endpoint.";
            break;
        case Connector::TIMED_OUT:
            ZRK_LOG_TO(d_category, WARN) << "Connection attempt timed out.";
            break;
        case Connector::CHANNEL_FAILED:
        case Connector::INTERNAL_ERROR:
            ZRK_LOG_TO(d_category, WARN) << "Internal error (" << result << ')';
            break;
    }
    return SessionPool::SESSION_ALLOCATION_FAILED;
}

}  // namespace Tarnwell
