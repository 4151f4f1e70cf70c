// One client of the simulated network, from the greeting to the end of its session.
#pragma once

#include <optional>

#include "a_ossl_sslstreamsocketfactory.h"
#include "apism_apisession.h"
#include "apism_kavmuxsessionnegotiator.h"
#include "network_moodychannel.h"
#include "network_packet.h"

namespace Tarnwell::network {

// What the server is like towards all its clients.
struct Settings {
    int port = 0;  // 0: any that is free, which the server then names
    std::string features = "ALIVE_REQUEST_SUPPORTED: 1\r\n";
    std::string instanceId;  // one that has it is an instance of a cluster, and routes subscriptions
    apism::KeepAlive::Config keepAlive = apism::HeartbeatConfig{30, 0};

    // With credentials the server authorizes its clients over TLS.
    std::optional<a_ossl::SslStreamSocketFactoryConfig> tls;
    bool isAuthorized = true;
    bool staysEncrypted = true;  // after the authorization

    bool recordsPackets = true;  // until the server ends, or is told to forget them
};

// Lives on the thread of its channel.
class Connection : public Outlet, public std::enable_shared_from_this<Connection> {
public:
    // What all connections of a server share.
    struct Services {
        Settings settings;
        qenmt::TimerEventScheduler scheduler;
        std::unique_ptr<a_ossl::SslStreamSocketFactory> tls;
        std::function<void(const Packet&)> onPacket;
    };

    Connection(int number, std::shared_ptr<MoodyChannel> channel, Services* services)
        : d_number(number), d_services(*services), d_channel(std::move(channel)) {}
    ~Connection() override;

    void start();
    MoodyChannel& channel() const { return *d_channel; }
    Peer peer() { return {d_number, weak_from_this()}; }

    // Whether the client has been let in. Nothing is sent to it before.
    bool hasSession() const { return d_session != nullptr; }
    void sendBytes(std::string_view packets) override;
    size_t numBytesWaiting() const override { return d_channel->numBytesWaiting(); }

private:
    class Session;

    void decideOnTls();
    void authorize(std::unique_ptr<a_ossl::StreamSocket> socket);
    void beginSession();
    void send(int messageType, std::string_view payload = {});

    const int d_number;
    Services& d_services;
    const std::shared_ptr<MoodyChannel> d_channel;
    apism::SessionInfo d_info;
    std::shared_ptr<a_ossl::SslStreamFactoryRequest> d_tlsHandshake;
    std::unique_ptr<apism::ApiSession> d_session;
};

}  // namespace Tarnwell::network
