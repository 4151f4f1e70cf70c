#include "apicm_apiconnector.h"

#include <utility>

#include "apiso_connectorutil.h"
#include "qavso_inetstreamsocket.h"
#include "qenat_print.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apicm {
namespace {

using Handshake = apism::KavmuxSessionNegotiator;

apiso::ConnectorConfiguration withTimeout(apiso::ConnectorConfiguration configuration, const HostConfig& host) {
    if (configuration.connectionTimeout == 0) {
        configuration.connectionTimeout = host.connectionParameters.negotiationTimeout;
    }
    return configuration;
}

}  // namespace

ApiConnector::ApiConnector(const HostConfig& host, const Settings& settings, ResultCallback callback,
                           const qavs5::NetworkDescription& socks5Servers, bool usesNetworkConnector)
    : d_host(host),
      d_settings(settings),
      d_socketConnector(apiso::ConnectorUtil::createConnector(
          usesNetworkConnector, withTimeout(settings.connectorConfiguration, host), socks5Servers, &eventManager())),
      d_callback(std::move(callback)) {
    ZRK_LOG_CATEGORY("ApiConnector::ApiConnector");
    ZRK_LOG(DEBUG) << "Creating ApiConnector @ " << static_cast<void*>(this) << " for host: " << qenat::printed(host);
}

ApiConnector::~ApiConnector() {
    ZRK_LOG_CATEGORY("ApiConnector::~ApiConnector");
    ZRK_LOG(DEBUG) << d_host.name << ": Destroying ApiConnector @ " << static_cast<void*>(this);
}

// For a stage, which the attempt owns. What it reports after the end is dropped.
template <class... Arguments>
auto ApiConnector::completion(void (ApiConnector::*function)(int, Arguments...)) {
    return [weak = weak_from_this(), function](int result, Arguments... arguments) {
        const auto self = weak.lock();
        if (self && self->d_callback) (self.get()->*function)(result, std::forward<Arguments>(arguments)...);
    };
}

int ApiConnector::connect() {
    ZRK_LOG_CATEGORY("ApiConnector::connect");
    ZRK_LOG(DEBUG) << "Attempting connection to '" << d_host.name << "' host '" << d_host.host << "' port "
                   << d_host.port;
    if (d_isUsed.exchange(true)) {
        ZRK_LOG(INFO) << d_host.name << ": Connector already running!!! Ignoring request";
        return -1;
    }
    d_socketConnector->connect(
        [self = shared_from_this()](int status, int errorCode, int handle) {
            self->onConnected(status, errorCode, handle);
        },
        d_host.host, d_host.port);
    return 0;
}

void ApiConnector::cancel() {
    if (d_isUsed.exchange(true)) eventManager().execute([self = shared_from_this()] { self->onCancel(); });
}

void ApiConnector::onConnected(int status, int errorCode, int handle) {
    ZRK_LOG_CATEGORY("ApiConnector::socketConnectorCallback");
    Socket socket;
    if (status == apiso::Connector::e_CONNECTED) socket = std::make_unique<qavso::InetStreamSocket>(handle);
    if (!d_callback) {
        ZRK_LOG(INFO) << d_host.name << ": Connection cancelled. Releasing socket for connection to " << address();
        return;
    }
    if (!socket) {
        ZRK_LOG(WARN) << d_host.name << ": Failed to connect to " << address() << ", status=" << status << ", error "
                      << errorCode << ' ' << d_socketConnector->statusName(errorCode)
                      << (status == apiso::Connector::e_TIMED_OUT ? ", timed out" : "");
        return finish(TCP_FAILED);
    }
    ZRK_LOG(DEBUG) << d_host.name << ": CONNECT successful on socket " << handle << " for host " << address();
    const ConnectionParameters& parameters = d_host.connectionParameters;
    if (parameters.keepAlive.disable && socket->setOption(SOL_SOCKET, SO_KEEPALIVE, 0) != 0) {
        ZRK_LOG(WARN) << d_host.name << ": Failed to disable KeepAlive";
    }
    d_channel = std::make_unique<apiso::Channel>(std::move(socket), d_settings.channels);
    d_channel->setReadOnlyNeeded(true);  // the rest is for the socket's next owner

    const auto deadline = qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(parameters.negotiationTimeout, 0);
    d_timer = eventManager().registerTimer(deadline, [self = shared_from_this()] { self->onTimeout(); });
    if (d_timer != -1) return negotiate();
    ZRK_LOG(WARN) << d_host.name << ": Failed to start KAVMUX negotiator for host " << address();
    finish(INTERNAL_ERROR);
}

void ApiConnector::negotiate() {
    Handshake::Settings settings;
    settings.applicationVersion = d_settings.applicationVersion;
    settings.protocolVersion = d_settings.protocolVersion;
    settings.features = d_host.connectionParameters.features;
    if (d_settings.featureOverrider) d_settings.featureOverrider(&settings.features, *d_channel);
    if (d_settings.compressionProvider) d_settings.compressionProvider(&settings.compressions);
    settings.productType = d_settings.productType;
    settings.serialNumber = d_settings.serialNumber;
    const auto negotiator = d_negotiator = std::make_shared<Handshake>(
        d_channel.get(), Handshake::CLIENT_SIDE, std::move(settings), completion(&ApiConnector::onNegotiated));
    negotiator->start();
}

void ApiConnector::onNegotiated(int result, const apism::SessionInfo& info) {
    ZRK_LOG_CATEGORY("ApiConnector::negotiatorCallback");
    d_info = info;
    d_negotiator = nullptr;
    if (result != Handshake::e_SUCCESS) {
        ZRK_LOG(WARN) << d_host.name << ": Session negotiation failed for " << address() << " result = " << result;
        return finish(NEGOTIATION_FAILED);
    }
    if (!d_host.connectionParameters.supportSsl) {
        ZRK_LOG(DEBUG) << d_host.name << ": No SSL needed for " << d_host.host;
        return onDecided(SslNegotiator::SUCCESS, d_channel->release());
    }
    if (!d_settings.sslNegotiatorFactory) {
        ZRK_LOG(INFO) << "Host '" << d_host.name << "'(" << address()
                      << ") requires SSL, but no SslNegotiator available";
        return finish(NO_SSL_NEGOTIATOR);
    }
    const auto negotiator = d_sslNegotiator =
        d_settings.sslNegotiatorFactory->create(completion(&ApiConnector::onDecided), std::move(d_channel), &d_info);
    if (const int rc = negotiator->startSslNegotiation()) {
        ZRK_LOG(INFO) << "Failed to start the SSL negotiation, rc=" << rc;
        finish(SSL_FAILED);
    }
}

void ApiConnector::onDecided(int result, Socket socket) {
    ZRK_LOG_CATEGORY("ApiConnector::sslCompletedCallback");
    d_sslNegotiator = nullptr;
    if (result != SslNegotiator::SUCCESS) {
        ZRK_LOG(INFO) << d_host.name << ": Error during SSL negotiation with " << address() << ": "
                      << SslNegotiator::toString(result);
        return finish(SSL_FAILED);
    }
    ZRK_LOG(DEBUG) << d_host.name << ": Completed SSL negotiation with " << address() << " successfully.";
    if (!d_settings.socketTransformerFactory) {
        ZRK_LOG(DEBUG) << d_host.name << ": No socket transformation needed for " << d_host.host;
        return onTransformed(SocketTransformer::SUCCESS, std::move(socket));
    }
    const auto transformer = d_transformer = d_settings.socketTransformerFactory->create(
        std::move(socket), d_info, completion(&ApiConnector::onTransformed));
    if (const int rc = transformer->start()) {
        ZRK_LOG(INFO) << "Failed to start the socket transformation, rc=" << rc;
        finish(TRANSFORMATION_FAILED);
    }
}

void ApiConnector::onTransformed(int result, Socket socket) {
    ZRK_LOG_CATEGORY("ApiConnector::socketTransformCompletedCallback");
    const auto transformer = std::exchange(d_transformer, nullptr);  // nothing to cancel
    if (result != SocketTransformer::SUCCESS) {
        ZRK_LOG(INFO) << "Error during socket transformation for " << d_info << ": "
                      << SocketTransformer::toString(result);
        return finish(TRANSFORMATION_FAILED);
    }
    ZRK_LOG(DEBUG) << "Completed socket transformation for " << d_info << " successfully.";
    finish(SUCCESS, std::move(socket));
}

void ApiConnector::onTimeout() {
    ZRK_LOG_CATEGORY("ApiConnector::timeout");
    d_timer = 0;
    ZRK_LOG(INFO) << d_host.name << ": Timeout while establishing connection to " << address();
    if (d_negotiator) {
        ZRK_LOG(INFO) << d_host.name << ": Timer triggered while doing KAVMUX session negotiation.  Cancelling.";
    }
    finish(TIMED_OUT);
}

void ApiConnector::onCancel() {
    ZRK_LOG_CATEGORY("ApiConnector::negotiatorCallback");
    if (d_negotiator) ZRK_LOG(INFO) << d_host.name << ": Connection cancelled. Releasing channel and socket.";
    finish(CANCELLED);
}

// The first result is the only one. What is under way is dropped, and the connection closed, unless its socket is given
// on.
void ApiConnector::finish(int result, Socket socket) {
    const auto self = shared_from_this();
    const ResultCallback callback = std::exchange(d_callback, nullptr);
    if (!callback) return;
    eventManager().deregisterTimer(d_timer);
    if (const auto stage = std::exchange(d_negotiator, nullptr)) stage->cancel();
    if (const auto stage = std::exchange(d_sslNegotiator, nullptr)) stage->cancel();
    if (const auto stage = std::exchange(d_transformer, nullptr)) stage->cancel();
    d_channel = nullptr;
    callback(result, std::move(socket), d_info);
}

}  // namespace Tarnwell::apicm
