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

namespace Tarnwell::a_ossl {

class ApiSslNegotiator : public apicm::ReadingNegotiator {
public:
    struct Settings {
        SslStreamSocketFactory* socketFactory;  // outlives the negotiator; without one, START_TLS is a failure
        apiso::Channel::Settings channel;       // for the messages that come encrypted; its thread is the negotiator's
        qors::TimeInterval handshakeTimeout;
        qor::function<void()> onAuthorizationFailure{};  // before AUTH_FAILURE is reported
    };

    ApiSslNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel, apism::SessionInfo* info,
                     const Settings& settings);
    ~ApiSslNegotiator() override;

    void cancel() override;  // from any thread; reports CANCELLED, unless there was a result before

private:
    static const Dialect DIALECT;

    void onMessage(const apism::FirstMessage& message, const qenbb::Blob& data) override {
        (this->*d_handler)(message, data);
    }
    void onDecision(const apism::FirstMessage& message, const qenbb::Blob& data);
    void startTls();
    void onHandshake(std::unique_ptr<StreamSocket> socket, int status);
    void onAuthorization(const apism::FirstMessage& message, const qenbb::Blob& data);
    void onMode(const apism::FirstMessage& message, const qenbb::Blob& data);

    const Settings d_settings;
    apism::SessionInfo* const d_info;
    std::weak_ptr<SslStreamFactoryRequest> d_handshake;  // the event manager keeps it
    void (ApiSslNegotiator::*d_handler)(const apism::FirstMessage&, const qenbb::Blob&) = &ApiSslNegotiator::onDecision;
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
