#include "network_connection.h"

#include <array>

#include "apimsg_vocabulary.h"
#include "apimsgu_messageutil.h"
#include "qors_bigendian.h"
#include "qutl_log.h"

namespace Tarnwell::network {
namespace {

ZRK_LOG_CATEGORY("network.Connection");

using apimsg::MessageProlog;
using apimsg::MessageType;
using apism::KavmuxSessionNegotiator;

constexpr int STOP_TLS = 1202;

// What clients can ask for once they are connected.
class Session : public apism::ApiSession {
public:
    using ApiSession::ApiSession;
    ~Session() override { stop(); }

private:
    void handleMessage(const MessageProlog& prolog, const qenbb::Blob&) override {
        if (prolog.messageType() == MessageType::ALIVE) return;
        ZRK_LOG(ERROR) << "Nobody serves " << MessageType::toString(prolog.messageType());
    }
};

}  // namespace

Connection::~Connection() {
    if (d_tlsHandshake) d_tlsHandshake->cancel();
    d_channel->cancelRead();
}

void Connection::start() {
    KavmuxSessionNegotiator::Settings settings;
    settings.applicationVersion = {3, 13};
    settings.features = d_services.settings.features;
    settings.sendsAlive = false;
    const auto onNegotiated = [weak = weak_from_this()](int result, const apism::SessionInfo& info) {
        const auto self = weak.lock();
        if (!self) return;
        if (result != KavmuxSessionNegotiator::e_SUCCESS) return self->d_channel->close();
        self->d_info = info;
        self->decideOnTls();
    };
    std::make_shared<KavmuxSessionNegotiator>(d_channel.get(), KavmuxSessionNegotiator::SERVER_SIDE, settings,
                                              onNegotiated)
        ->start();
}

void Connection::decideOnTls() {
    if (!d_services.tls) {
        send(MessageType::ALIVE);
        return beginSession();
    }
    send(MessageType::START_TLS);
    d_channel->takeWithoutReading([this] {
        d_tlsHandshake = d_services.tls->allocate(
            d_channel->release(), a_ossl::StreamSocket::Role::SERVER,
            [weak = weak_from_this()](std::unique_ptr<a_ossl::StreamSocket> socket, int status) {
                const auto self = weak.lock();
                if (!self) return;
                if (status != 0) return self->d_channel->close();
                self->authorize(std::move(socket));
            },
            std::chrono::seconds(10));
    });
}

void Connection::authorize(std::unique_ptr<a_ossl::StreamSocket> socket) {
    a_ossl::StreamSocket* const encrypted = socket.get();
    d_channel->resume(std::move(socket));

    const Settings& settings = d_services.settings;
    std::array<char, 20> answer{};
    qors::storeBigEndian<uint32_t>(&answer[4], settings.isAuthorized ? 0 : 3);
    send(MessageType::SSL_AUTH_RESPONSE, {answer.data(), answer.size()});
    if (settings.isAuthorized && settings.staysEncrypted) {
        send(MessageType::ALIVE);
        return beginSession();
    }
    if (settings.isAuthorized) send(STOP_TLS);
    d_channel->takeWithoutReading([=, this] {
        if (!d_services.settings.isAuthorized) return d_channel->close();
        const auto released = d_channel->release();
        d_channel->resume(encrypted->releaseTransport());
        beginSession();
    });
}

void Connection::beginSession() {
    d_session =
        std::make_unique<Session>(d_channel.get(), d_info, d_services.settings.keepAlive, &d_services.scheduler);
    if (d_session->start() != 0) d_channel->close();
}

void Connection::send(int messageType, std::string_view payload) {
    MessageProlog prolog(messageType, apimsg::ServiceCode::COMMUNICATION);
    prolog.setPayloadNumBytes(static_cast<uint32_t>(payload.size()));
    qenbb::Blob message(&d_services.buffers);
    apimsgu::MessageUtil::writeMessage(&message, prolog, payload);
    (void)d_channel->write(message);
}

}  // namespace Tarnwell::network
