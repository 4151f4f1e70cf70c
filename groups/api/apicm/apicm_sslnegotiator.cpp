#include "apicm_sslnegotiator.h"

#include <iterator>
#include <utility>

namespace Tarnwell::apicm {

using apism::FirstMessage;

const char* SslNegotiator::toString(int result) {
    static constexpr const char* names[] = {"SUCCESS",      "TIMEOUT",       "FAILED", "SSL_HANDSHAKE_FAILED",
                                            "AUTH_FAILURE", "INTERNAL_ERROR"};
    return result >= 0 && result < int{std::size(names)} ? names[result] : "<unknown resultcode>";
}

ReadingNegotiator::ReadingNegotiator(Callback callback, std::unique_ptr<apism::AsyncChannel> channel,
                                     const Dialect& dialect)
    : d_channel(std::move(channel)),
      d_peer(d_channel->peerAddress()),
      d_callback(std::move(callback)),
      d_dialect(dialect) {}

ReadingNegotiator::~ReadingNegotiator() { ReadingNegotiator::cancel(); }

int ReadingNegotiator::startSslNegotiation() {
    if (std::exchange(d_isStarted, true)) {
        ZRK_LOG_TO(d_dialect.startCategory, WARN)
            << "SSL negotiation already started, cannot call 'startSslNegotiation' multiple times!";
        return -1;
    }
    const int rc = readMessages();
    if (rc != 0) ReadingNegotiator::cancel();
    return rc;
}

void ReadingNegotiator::cancel() {
    const Callback dropped = std::exchange(d_callback, nullptr);
    if (const auto channel = std::exchange(d_channel, nullptr)) channel->close();
}

void ReadingNegotiator::finish(int result, std::unique_ptr<qavso::StreamSocket> socket) {
    const Callback callback = std::exchange(d_callback, nullptr);  // first: closing ends the read
    if (!callback) return;
    if (d_channel) d_channel->close();
    if (result == SUCCESS && !socket) result = d_dialect.lost;  // a moment ago
    callback(result, std::move(socket));
}

int ReadingNegotiator::readMessages() {
    const int rc = d_channel->readNeeded(
        FirstMessage::MIN_LENGTH,
        [weak = weak_from_this()](int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
            if (const auto self = weak.lock()) self->onRead(status, numConsumed, numNeeded, data);
        });
    if (rc == 0) return 0;
    ZRK_LOG_TO(d_dialect.startCategory, WARN) << "Failed to enqueue read request, rc = " << rc;
    return -2;
}

void ReadingNegotiator::onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
    if (isFinished()) return;
    const bool hasData = status == qavmt::AsyncChannel::RESULT_SUCCESS;
    ZRK_LOG_TO(d_dialect.readCategory, TRACE)
        << "status = " << status << ", msg.data()->length() = " << (hasData ? data.length() : -1);
    if (!hasData) {
        ZRK_LOG_TO(d_dialect.readCategory, WARN) << "Read from " << d_peer << " failed, status=" << status;
        return finish(d_dialect.lost);
    }
    ZRK_LOG_TO(d_dialect.readCategory, TRACE) << "Got data of length " << data.length() << " status: " << status;
    FirstMessage message;
    const int rc = message.read(data);
    if (rc > 0) {
        *numNeeded = rc;
        return;
    }
    if (rc < 0) {
        ZRK_LOG_TO(d_dialect.readCategory, WARN) << "Damaged message from " << d_peer;
        return finish(d_dialect.damaged);
    }
    *numConsumed = static_cast<int>(message.length);
    onMessage(message, data);
    if (d_channel && !isFinished()) *numNeeded = FirstMessage::MIN_LENGTH;
}

}  // namespace Tarnwell::apicm
