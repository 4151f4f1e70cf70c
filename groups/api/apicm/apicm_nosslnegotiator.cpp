#include "apicm_nosslnegotiator.h"

#include <utility>

#include "apimsg_vocabulary.h"
#include "apism_firstmessage.h"
#include "qutl_log.h"

namespace Tarnwell::apicm {
namespace {

using apimsg::MessageType;
using apism::FirstMessage;

}  // namespace

int NoSslNegotiator::startSslNegotiation() {
    ZRK_LOG_CATEGORY("NoSslNegotiator::startSslNegotiation");
    // The bytes behind the server's message stay in the socket, for its next owner.
    const int rc = d_channel->readNeeded(
        FirstMessage::MIN_LENGTH,
        [weak = weak_from_this()](int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
            if (const auto self = weak.lock()) self->onRead(status, numConsumed, numNeeded, data);
        });
    if (rc == 0) return 0;
    ZRK_LOG(WARN) << "Failed to enqueue read request, rc = " << rc;
    return -2;
}

void NoSslNegotiator::cancel() {
    const Callback dropped = std::exchange(d_callback, nullptr);
    if (const auto channel = std::exchange(d_channel, nullptr)) channel->close();
}

void NoSslNegotiator::finish(int result, std::unique_ptr<qavso::StreamSocket> socket) {
    const Callback callback = std::exchange(d_callback, nullptr);
    callback(result, std::move(socket));
}

void NoSslNegotiator::onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
    ZRK_LOG_CATEGORY("NoSslNegotiator::readCallback");
    if (!d_callback) return;
    if (status != qavmt::AsyncChannel::RESULT_SUCCESS) {
        ZRK_LOG(WARN) << "Read from " << d_peer << " failed, status=" << status;
        return finish(TIMEOUT);
    }
    FirstMessage message;
    const int rc = message.read(data);
    if (rc > 0) {
        *numNeeded = rc;
        return;
    }
    if (rc < 0) {
        ZRK_LOG(WARN) << "Damaged message from " << d_peer;
        return finish(FAILED);
    }
    *numConsumed = static_cast<int>(message.length);
    const char* const name = MessageType::toString(message.type);
    if (message.type == MessageType::ALIVE) {
        ZRK_LOG(DEBUG) << "SSL not required for host: " << d_peer;
        std::unique_ptr<qavso::StreamSocket> socket = d_channel->release();
        const int result = socket ? SUCCESS : FAILED;
        return finish(result, std::move(socket));
    }
    if (message.type == MessageType::START_TLS) {
        ZRK_LOG(INFO) << "Received message " << name << " from server, but SSL is not configured.";
    } else {
        ZRK_LOG(INFO) << "Unexpected message " << name << ", failing SSL negotiation.";
    }
    finish(FAILED);
}

}  // namespace Tarnwell::apicm
