#include "network_connection.h"

#include <array>

#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::network {
namespace {

using apism::KavmuxSessionNegotiator;

constexpr int STOP_TLS = 1202;

}  // namespace

class Connection::Session : public apism::ApiSession {
public:
    explicit Session(Connection* connection)
        : ApiSession(connection->d_channel.get(), connection->d_info, connection->d_services.settings.keepAlive,
                     &connection->d_services.scheduler),
          d_connection(*connection) {}
    ~Session() override { stop(); }

private:
    void handleMessage(const MessageProlog& header, const qenbb::Blob& payload) override {
        if (header.messageType() == MessageType::ALIVE) return;
        d_connection.d_services.onPacket({d_connection.peer(), header, {payload, header.encoding()}});
    }

    Connection& d_connection;
};

Connection::~Connection() {
    if (d_tlsHandshake) d_tlsHandshake->cancel();
    d_channel->cancelRead();
}

void Connection::start() {
    KavmuxSessionNegotiator::Settings settings;
    settings.applicationVersion = {3, 13};
    settings.features = d_services.settings.features;
    const std::string& instanceId = d_services.settings.instanceId;
    if (!instanceId.empty()) settings.features += "CLUSTER_INSTANCE_ID: " + instanceId + "\r\n";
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
    d_session = std::make_unique<Session>(this);
    if (d_session->start() != 0) d_channel->close();
}

void Connection::send(int messageType, std::string_view payload) {
    const MessageProlog header(messageType, apimsg::ServiceCode::COMMUNICATION);
    (void)d_channel->write(qenbb::BlobUtil::copyOf(toBytes(header, {std::string(payload), 0})));
}

void Connection::sendBytes(std::string_view packets) {
    if (d_session && !packets.empty()) (void)d_channel->write(qenbb::BlobUtil::copyOf(packets));
}

}  // namespace Tarnwell::network
