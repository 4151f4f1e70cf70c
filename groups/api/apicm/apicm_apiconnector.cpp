#include "apicm_apiconnector.h"

#include <utility>

#include "apiso_connectorutil.h"
#include "qavso_inetstreamsocket.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apicm {
namespace {

ZRK_LOG_CATEGORY("ApiConnector");

}  // namespace

const char* ApiConnector::resultName(int result) {
    switch (result) {
        case CANCELLED:
            return "connection cancelled";
        case SUCCESS:
            return "success";
        case TCP_FAILED:
            return "failed to establish TCP connection";
        case NEGOTIATION_FAILED:
            return "KAVMUX negotiation error";
        case SSL_FAILED:
            return "SSL negotiation error";
        case TIMED_OUT:
            return "timeout";
        default:
            return "<unknown error>";
    }
}

void ApiConnector::connect() {
    ZRK_LOG(DEBUG) << "Attempting connection to '" << d_host.name << "' host '" << d_host.host << "' port "
                   << d_host.port;
    const std::shared_ptr<apiso::Connector> connector = apiso::ConnectorUtil::createConnector(
        true, {.socks5 = {}, .connectionTimeout = d_host.connectionParameters.negotiationTimeout}, {},
        d_settings.channels.eventManager);
    connector->connect(
        [self = shared_from_this(), connector](int status, int errorCode, int handle) {
            if (status == apiso::Connector::e_CONNECTED) {
                return self->onConnected(std::make_unique<qavso::InetStreamSocket>(handle));
            }
            ZRK_LOG(WARN) << self->d_host.name << ": Failed to connect to " << self->d_host.host << ':'
                          << self->d_host.port << ", status=" << status << ", error " << errorCode << ' '
                          << connector->statusName(errorCode);
            self->finish(TCP_FAILED);
        },
        d_host.host, d_host.port);
}

void ApiConnector::cancel() {
    d_settings.channels.eventManager->execute([self = shared_from_this()] { self->finish(CANCELLED); });
}

void ApiConnector::onConnected(std::unique_ptr<qavso::StreamSocket> socket) {
    if (!d_callback) return;  // cancelled meanwhile
    const ConnectionParameters& parameters = d_host.connectionParameters;
    d_channel = std::make_unique<apiso::Channel>(std::move(socket), d_settings.channels);
    d_channel->setReadOnlyNeeded(true);  // the rest is for the socket's next owner
    if (parameters.keepAlive.disable && d_channel->setSocketOption(SO_KEEPALIVE, SOL_SOCKET, 0) != 0) {
        ZRK_LOG(WARN) << d_host.name << ": Failed to disable KeepAlive";
    }

    const auto deadline = qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(parameters.negotiationTimeout, 0);
    d_timer = d_settings.channels.eventManager->registerTimer(deadline,
                                                              [self = shared_from_this()] { self->finish(TIMED_OUT); });

    apism::KavmuxSessionNegotiator::Settings settings;
    settings.applicationVersion = d_settings.applicationVersion;
    settings.features = parameters.features;
    if (d_settings.describeHost) settings.features += d_settings.describeHost(d_channel->localAddress());
    settings.productType = d_settings.productType;
    const auto negotiator = d_negotiator = std::make_shared<apism::KavmuxSessionNegotiator>(
        d_channel.get(), apism::KavmuxSessionNegotiator::CLIENT_SIDE, std::move(settings),
        [self = shared_from_this()](int result, const apism::SessionInfo& info) { self->onNegotiated(result, info); });
    negotiator->start();
}

void ApiConnector::onNegotiated(int result, const apism::SessionInfo& info) {
    d_negotiator = nullptr;
    if (result != apism::KavmuxSessionNegotiator::e_SUCCESS) {
        ZRK_LOG(WARN) << d_host.name << ": Session negotiation failed for " << d_host.host << ':' << d_host.port
                      << " result = " << result;
        return finish(NEGOTIATION_FAILED);
    }
    d_info = info;
    if (!d_host.connectionParameters.supportSsl) return finish(SUCCESS, d_channel->release());

    const auto onDecided = [self = shared_from_this()](int sslResult, std::unique_ptr<qavso::StreamSocket> socket) {
        if (sslResult == SslNegotiator::SUCCESS) return self->finish(SUCCESS, std::move(socket));
        ZRK_LOG(INFO) << self->d_host.name << ": Error during SSL negotiation with " << self->d_host.host << ':'
                      << self->d_host.port << ": " << SslNegotiator::toString(sslResult);
        self->finish(SSL_FAILED);
    };
    const auto negotiator = d_sslNegotiator =
        d_settings.sslNegotiatorFactory->create(onDecided, std::move(d_channel), &d_info);
    if (const int rc = negotiator->startSslNegotiation()) {
        ZRK_LOG(INFO) << "Failed to start the SSL negotiation, rc=" << rc;
        finish(SSL_FAILED);
    }
}

// What is under way is dropped, and the connection closed, unless its socket is given on.
void ApiConnector::finish(int result, std::unique_ptr<qavso::StreamSocket> socket) {
    const auto self = shared_from_this();
    const ResultCallback callback = std::exchange(d_callback, nullptr);
    if (!callback) return;
    d_settings.channels.eventManager->deregisterTimer(d_timer);
    if (const auto negotiator = std::exchange(d_negotiator, nullptr)) negotiator->cancel();
    if (const auto negotiator = std::exchange(d_sslNegotiator, nullptr)) negotiator->cancel();
    d_channel = nullptr;
    ZRK_LOG(DEBUG) << d_host.name << ": " << resultName(result);
    callback(result, std::move(socket), d_info);
}

}  // namespace Tarnwell::apicm
