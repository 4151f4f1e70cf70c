// Follows the server's decision on TLS, which comes after the handshake of a connection:
//
//     ALIVE                                       the connection goes on in clear
//     START_TLS, TLS handshake, SSL_AUTH_RESPONSE,
//         then ALIVE                              it goes on encrypted
//         or STOP_TLS                             it goes on in clear
#pragma once

#include "a_ossl_sslstreamsocketfactory.h"
#include "apicm_sslnegotiator.h"
#include "apiso_channel.h"

namespace Tarnwell::apism {
struct FirstMessage;
}

namespace Tarnwell::a_ossl {

class ApiSslNegotiator : public apicm::SslNegotiator, public std::enable_shared_from_this<ApiSslNegotiator> {
public:
    struct Settings {
        SslStreamSocketFactory* socketFactory;  // outlives the negotiator
        apiso::Channel::Settings channel;       // for the messages that come encrypted
        qors::TimeInterval handshakeTimeout;
    };

    ApiSslNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel, apism::SessionInfo* info,
                     const Settings& settings)
        : d_settings(settings),
          d_callback(std::move(callback)),
          d_channel(std::move(channel)),
          d_info(info),
          d_peer(d_channel->peerAddress()) {}
    ~ApiSslNegotiator() override { cancel(); }

    int startSslNegotiation() override;  // -1 when it was started before, -2 when the channel is closed
    void cancel() override;

private:
    using Handler = void (ApiSslNegotiator::*)(const apism::FirstMessage& message, const qenbb::Blob& data);

    int readMessage(Handler handler);
    void onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data);
    void onDecision(const apism::FirstMessage& message, const qenbb::Blob& data);
    void onHandshake(std::unique_ptr<StreamSocket> socket, int status);
    void onAuthorization(const apism::FirstMessage& message, const qenbb::Blob& data);
    void onMode(const apism::FirstMessage& message, const qenbb::Blob& data);
    void finish(int result, std::unique_ptr<qavso::StreamSocket> socket = nullptr);

    const Settings d_settings;
    Callback d_callback;  // none once finished
    std::unique_ptr<apism::AsyncChannel> d_channel;
    std::shared_ptr<SslStreamFactoryRequest> d_handshake;
    apism::SessionInfo* const d_info;
    const qavso::IPv4Address d_peer;
    Handler d_handler = nullptr;  // of the message that is awaited
};

class ApiSslNegotiatorFactory : public apicm::SslNegotiatorFactory {
public:
    explicit ApiSslNegotiatorFactory(const ApiSslNegotiator::Settings& settings) : d_settings(settings) {}

    std::shared_ptr<apicm::SslNegotiator> create(apicm::SslNegotiator::Callback callback,
                                                 std::unique_ptr<apism::AsyncChannel> channel,
                                                 apism::SessionInfo* info) override {
        return std::make_shared<ApiSslNegotiator>(std::move(callback), std::move(channel), info, d_settings);
    }

private:
    const ApiSslNegotiator::Settings d_settings;
};

}  // namespace Tarnwell::a_ossl
