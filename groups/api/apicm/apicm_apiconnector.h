// One attempt to connect to a server: the TCP connection, the handshake, and the server's decision on TLS.
#pragma once

#include "apicm_hostconfig.h"
#include "apicm_sslnegotiator.h"
#include "apism_kavmuxsessionnegotiator.h"
#include "apiso_channel.h"

namespace Tarnwell::apicm {

// All its work happens on the thread of the event manager. It keeps itself alive until it has ended.
class ApiConnector : public std::enable_shared_from_this<ApiConnector> {
public:
    enum Result { CANCELLED = -1, SUCCESS = 0, TCP_FAILED = 1, NEGOTIATION_FAILED = 3, SSL_FAILED = 4, TIMED_OUT = 5 };
    static const char* resultName(int result);

    // The socket comes with a success only.
    using ResultCallback =
        qor::function<void(int result, std::unique_ptr<qavso::StreamSocket> socket, const apism::SessionInfo& info)>;

    // What all attempts of one owner share.
    struct Settings {
        apiso::Channel::Settings channels;
        SslNegotiatorFactory* sslNegotiatorFactory;  // outlives the attempts
        int productType = 0;
        apism::VersionNumber applicationVersion{};
        // Lines that are added to the features, once it is known from where the server is reached.
        qor::function<std::string(const qavso::IPv4Address& localAddress)> describeHost{};
    };

    // The negotiation time-out holds for the TCP connection, and again for all that follows. Hold it by
    // std::shared_ptr.
    ApiConnector(const HostConfig& host, const Settings& settings, ResultCallback callback)
        : d_host(host), d_settings(settings), d_callback(std::move(callback)) {}

    // Any thread may call these. The callback comes exactly once after connect(), on the event manager's thread.
    void connect();
    void cancel();

private:
    void onConnected(std::unique_ptr<qavso::StreamSocket> socket);
    void onNegotiated(int result, const apism::SessionInfo& info);
    void finish(int result, std::unique_ptr<qavso::StreamSocket> socket = nullptr);

    const HostConfig d_host;
    const Settings d_settings;
    ResultCallback d_callback;  // until the attempt has ended
    int d_timer = 0;
    std::unique_ptr<apism::AsyncChannel> d_channel;  // until the decision on TLS
    std::shared_ptr<apism::KavmuxSessionNegotiator> d_negotiator;
    apism::SessionInfo d_info;
    std::shared_ptr<SslNegotiator> d_sslNegotiator;
};

}  // namespace Tarnwell::apicm
