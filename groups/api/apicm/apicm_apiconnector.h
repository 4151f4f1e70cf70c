// One attempt to connect to a server: the TCP connection, the handshake, the server's decision on TLS, and a
// transformation of the socket if somebody wants one.
#pragma once

#include <atomic>
#include <vector>

#include "apicm_connector.h"
#include "apicm_sockettransformer.h"
#include "apicm_sslnegotiator.h"
#include "apism_kavmuxsessionnegotiator.h"
#include "apiso_channel.h"
#include "apiso_connector.h"

namespace Tarnwell::apicm {

// Changes the features that the server is told, once there is a channel to it.
using FeatureOverrider = qor::function<void(std::string* features, const qavmt::AsyncChannel& channel)>;

// What all attempts of one owner share. The factories outlive them.
struct ConnectorSettings {
    apiso::Channel::Settings channels;
    SslNegotiatorFactory* sslNegotiatorFactory;  // for hosts that support TLS

    // For the handshake.
    int productType = 0;
    int serialNumber = 0;
    apism::VersionNumber applicationVersion{};
    apism::VersionNumber protocolVersion{1, 0};
    FeatureOverrider featureOverrider{};
    qor::function<void(std::vector<int>* compressions)> compressionProvider{};

    // Without a time-out of its own the TCP connection has as long as the host's negotiation, which follows it.
    apiso::ConnectorConfiguration connectorConfiguration{};
    SocketTransformerFactory* socketTransformerFactory = nullptr;
};

// All its work happens on the thread of the event manager, and so does the callback. What keeps it alive is what it
// waits for there: when the event manager drops that, the attempt goes, with its connection and without a word.
class ApiConnector : public Connector, public std::enable_shared_from_this<ApiConnector> {
public:
    using Settings = ConnectorSettings;

    // Hold it by std::shared_ptr. For the last two see apiso::ConnectorUtil.
    ApiConnector(const HostConfig& host, const Settings& settings, ResultCallback callback,
                 const qavs5::NetworkDescription& socks5Servers = {}, bool usesNetworkConnector = true);
    ~ApiConnector() override;

    int connect() override;
    void cancel() override;

private:
    using Socket = std::unique_ptr<qavso::StreamSocket>;

    template <class... Arguments>
    auto completion(void (ApiConnector::*function)(int, Arguments...));

    void onConnected(int status, int errorCode, int handle);
    void negotiate();
    void onNegotiated(int result, const apism::SessionInfo& info);
    void onDecided(int result, Socket socket);
    void onTransformed(int result, Socket socket);
    void onTimeout();
    void onCancel();
    void finish(int result, Socket socket = nullptr);

    std::string address() const { return d_host.host + ':' + std::to_string(d_host.port); }
    qavmt::TcpTimerEventManager& eventManager() const { return *d_settings.channels.eventManager; }

    const HostConfig d_host;
    const Settings d_settings;
    const std::unique_ptr<apiso::Connector> d_socketConnector;
    std::atomic<bool> d_isUsed{false};  // begun or cancelled

    ResultCallback d_callback;  // until the attempt has ended
    int d_timer = 0;
    apism::SessionInfo d_info;
    std::unique_ptr<apism::AsyncChannel> d_channel;  // until the decision on TLS
    std::shared_ptr<apism::KavmuxSessionNegotiator> d_negotiator;
    std::shared_ptr<SslNegotiator> d_sslNegotiator;
    std::shared_ptr<SocketTransformer> d_transformer;
};

class ApiConnectorFactory : public ConnectorFactory {
public:
    explicit ApiConnectorFactory(ConnectorSettings settings) : d_settings(std::move(settings)) {}

    std::shared_ptr<Connector> create(Connector::ResultCallback callback, const HostConfig& host,
                                      const qavs5::NetworkDescription& socks5Servers) override {
        return std::make_shared<ApiConnector>(host, d_settings, std::move(callback), socks5Servers,
                                              d_usesNetworkConnector);
    }

    // Whether proxies are passed as a chain, level by level; else only one of the first level is.
    void setUseNetworkConnector(bool isUsed) { d_usesNetworkConnector = isUsed; }
    bool usesNetworkConnector() const { return d_usesNetworkConnector; }

private:
    const ConnectorSettings d_settings;
    std::atomic<bool> d_usesNetworkConnector{true};
};

}  // namespace Tarnwell::apicm
