#include "a_ossl_apisslnegotiator.h"

#include "a_ossl_sslchannel.h"
#include "apimsg_v0msgheader.h"
#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qors_bigendian.h"
#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

ZRK_LOG_CATEGORY("ApiSslNegotiator::readCallback");
constinit qutl::CategoryHolder s_startCategory;

using apimsg::MessageType;
using apism::FirstMessage;

constexpr int STOP_TLS = 1202;

// The body of SSL_AUTH_RESPONSE: numbers of four bytes.
struct Authorization {
    static constexpr int LENGTH = 20;
    enum Status { PASSED, ERROR, TIMED_OUT, REFUSED };

    explicit Authorization(const qenbb::Blob& data, int offset) {
        char body[LENGTH];
        qenbb::BlobUtil::copy(body, data, offset, LENGTH);
        status = qors::loadBigEndian<uint32_t>(body + 4);
        serialNumber = qors::loadBigEndian<int32_t>(body + 12);
        clientId = qors::loadBigEndian<int32_t>(body + 16);
    }

    uint32_t status;
    int serialNumber;
    int clientId;
};

}  // namespace

constinit const ApiSslNegotiator::Dialect ApiSslNegotiator::DIALECT{
    {s_startCategory, "ApiSslNegotiator::startSslNegotiation"}, zrkLogScope, FAILED, INTERNAL_ERROR};

ApiSslNegotiator::ApiSslNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel,
                                   apism::SessionInfo* info, const Settings& settings)
    : ReadingNegotiator(std::move(callback), std::move(channel), DIALECT), d_settings(settings), d_info(info) {
    ZRK_LOG_CATEGORY("ApiSslNegotiator::ApiSslNegotiator");
    ZRK_LOG(DEBUG) << "Created instance @" << static_cast<void*>(this) << " for connection to " << d_peer;
}

ApiSslNegotiator::~ApiSslNegotiator() {
    ZRK_LOG_CATEGORY("ApiSslNegotiator::~ApiSslNegotiator");
    ZRK_LOG(DEBUG) << "Destroying instance @" << static_cast<void*>(this);
    if (const auto handshake = d_handshake.lock()) handshake->cancel();
}

void ApiSslNegotiator::cancel() {
    const auto end = [self = std::static_pointer_cast<ApiSslNegotiator>(shared_from_this())] {
        if (self->isFinished()) return;
        ZRK_LOG(DEBUG) << "read callback executed after cancellation";
        if (const auto handshake = self->d_handshake.lock()) handshake->cancel();
        self->finish(CANCELLED);
    };
    qavmt::TcpTimerEventManager* const eventManager = d_settings.channel.eventManager;
    eventManager->isDispatcherThread() ? end() : eventManager->execute(end);
}

void ApiSslNegotiator::onDecision(const FirstMessage& message, const qenbb::Blob&) {
    if (message.type == MessageType::ALIVE) {
        ZRK_LOG(DEBUG) << "SSL not required for host: " << d_peer;
        finish(SUCCESS, d_channel->release());
    } else if (message.type == MessageType::START_TLS) {
        startTls();
    }
}

void ApiSslNegotiator::startTls() {
    ZRK_LOG_CATEGORY("ApiSslNegotiator::startSsl");
    if (!d_settings.socketFactory) {
        ZRK_LOG(ERROR) << "Unable to allocate SSL stream socket for " << d_peer
                       << ", no SslStreamSocketFactory provided.";
        return finish(FAILED);
    }
    std::unique_ptr<qavso::StreamSocket> socket = d_channel->release();
    if (!socket) return finish(FAILED);
    d_channel.reset();
    const auto handshake = d_settings.socketFactory->allocate(
        std::move(socket), StreamSocket::Role::CLIENT,
        [weak = weak_from_this()](std::unique_ptr<StreamSocket> encrypted, int status) {
            const auto self = std::static_pointer_cast<ApiSslNegotiator>(weak.lock());
            if (self) self->onHandshake(std::move(encrypted), status);
        },
        d_settings.handshakeTimeout);
    d_handshake = handshake;
    if (handshake) return;
    ZRK_LOG(ERROR) << "Unable to allocate SSL stream socket for " << d_peer << ", rc = -1";
    finish(FAILED);
}

void ApiSslNegotiator::onHandshake(std::unique_ptr<StreamSocket> socket, int status) {
    ZRK_LOG_CATEGORY("ApiSslNegotiator::allocateCallback");
    if (status != 0) {
        ZRK_LOG(ERROR) << "SSL Handshake failed with " << d_peer << ", result = " << status;
        return finish(SSL_HANDSHAKE_FAILED);
    }
    d_info->negotiatedCipher = socket->cipherDescription();
    d_info->tlsState = apism::SessionInfo::e_TLS;
    ZRK_LOG(INFO) << "Passed SSL handshake for " << d_peer << ", cipher: " << d_info->negotiatedCipher;
    d_channel = std::make_unique<SslChannel>(std::move(socket), d_settings.channel);
    d_handler = &ApiSslNegotiator::onAuthorization;
    if (readMessages() != 0) finish(FAILED);
}

void ApiSslNegotiator::onAuthorization(const FirstMessage& message, const qenbb::Blob& data) {
    ZRK_LOG_CATEGORY("ApiSslNegotiator::processAuthorizationResponse");
    if (message.type != MessageType::SSL_AUTH_RESPONSE) return;
    const int length = static_cast<int>(message.length);
    // Some peers send a short header without saying so.
    const int headerLength = message.headerLength > length ? apimsg::V0MsgHeader::SHORT_LENGTH : message.headerLength;
    if (length < headerLength + Authorization::LENGTH) {
        ZRK_LOG(WARN) << "SSL_AUTH response length invalid: " << length;
        return finish(INTERNAL_ERROR);
    }
    const Authorization authorization(data, headerLength);
    switch (authorization.status) {
        case Authorization::PASSED:
            ZRK_LOG(INFO) << "Passed Authorization (Serial Number: " << authorization.serialNumber
                          << ", ClientId: " << authorization.clientId << ") for " << d_peer;
            d_info->asid = authorization.clientId;
            d_info->serialNumber = authorization.serialNumber;
            d_handler = &ApiSslNegotiator::onMode;
            return;
        case Authorization::TIMED_OUT:
            ZRK_LOG(ERROR) << "SSL Authorization timed out!";
            return finish(TIMEOUT);
        case Authorization::REFUSED:
            ZRK_LOG(ERROR) << "SSL Authorization failed!";
            if (d_settings.onAuthorizationFailure) d_settings.onAuthorizationFailure();
            return finish(AUTH_FAILURE);
        case Authorization::ERROR:
            ZRK_LOG(ERROR) << "Internal Error during SSL Authorization!";
            return finish(INTERNAL_ERROR);
        default:
            ZRK_LOG(ERROR) << "Failed SSL Authorization, reason: " << authorization.status;
            return finish(INTERNAL_ERROR);
    }
}

void ApiSslNegotiator::onMode(const FirstMessage& message, const qenbb::Blob&) {
    if (message.type == MessageType::ALIVE) {
        finish(SUCCESS, d_channel->release());
    } else if (message.type == STOP_TLS) {
        ZRK_LOG(DEBUG) << "Got STOP_TLS from " << d_peer;
        d_info->tlsState = apism::SessionInfo::e_TLS_ENDED;
        const auto socket = d_channel->release();
        finish(SUCCESS, socket ? static_cast<StreamSocket&>(*socket).releaseTransport() : nullptr);
    } else {
        ZRK_LOG(WARN) << "Unexpected messageType " << message.type << " while waiting for SSL_MODE.";
    }
}

}  // namespace Tarnwell::a_ossl
