#include "apism_kavmuxsessionnegotiator.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "apimsg_vocabulary.h"
#include "apism_firstmessage.h"
#include "qenbb_blobutil.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

ZRK_LOG_CATEGORY("apism_KavmuxSessionNegotiator");

using apimsg::MessageType;
using Signal = apimsg::ConnectHandshakeMessage::Signal;

constexpr int DEFAULT_TIMEOUT_SECS = 60;
constexpr int CONTINUE = -1;  // in place of a result: the next message is waited for

// Older clients can't read features in a legacy grant.
constexpr VersionNumber FIRST_VERSION_WITH_FEATURES{2, 0};

}  // namespace

KavmuxSessionNegotiator::KavmuxSessionNegotiator(qavmt::AsyncChannel* channel, Side side, Settings settings,
                                                 Callback callback)
    : d_channel(channel), d_side(side), d_settings(std::move(settings)), d_callback(std::move(callback)) {
    d_info.localAddress = channel->localAddress();
    d_info.peerAddress = channel->peerAddress();
    if (side == CLIENT_SIDE) {
        d_info.productType = d_settings.productType;
        d_info.serialNumber = d_settings.serialNumber;
    }
    ZRK_LOG(DEBUG) << "features = " << d_settings.features;
}

void KavmuxSessionNegotiator::start() {
    ZRK_LOG(INFO) << "negotiating with " << d_info.peerAddress;
    if (d_side == CLIENT_SIDE) {
        d_state = ALIVE_WAIT;
    } else {
        d_state = CONNECTASK_WAIT;
        ZRK_LOG(DEBUG) << "sending ALIVE to " << d_info.peerAddress;
        const std::string hello = KavmuxSessionUtil::createHello(d_settings.protocolVersion, d_info.localAddress);
        if (write(hello) != 0) return finish(e_IO_ERROR);
    }

    const int timeoutSecs = d_settings.timeoutSecs > 0 ? d_settings.timeoutSecs : DEFAULT_TIMEOUT_SECS;
    const qors::TimeInterval deadline = qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(timeoutSecs, 0);
    const int rc = d_channel->timedRead(
        FirstMessage::MIN_LENGTH, deadline,
        [self = shared_from_this()](int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
            const auto negotiator = self;  // also when this callback is destroyed meanwhile
            negotiator->onRead(status, numConsumed, numNeeded, data);
        });
    if (rc != 0) {
        ZRK_LOG(DEBUG) << " read failed rc: " << rc << " from " << d_info.peerAddress;
        finish(e_IO_ERROR);
    }
}

void KavmuxSessionNegotiator::cancel() {
    if (d_state == COMPLETE) return;
    ZRK_LOG(INFO) << "Cancelling read during negotiation with " << d_info.peerAddress << ". Current state: "
                  << std::array{"INITIAL", "ALIVE_WAIT", "CONNECTGRANT_WAIT", "CONNECTASK_WAIT"}[d_state];
    d_state = COMPLETE;
    const Callback dropped = std::exchange(d_callback, nullptr);
    d_channel->cancelRead();
}

void KavmuxSessionNegotiator::finish(int result) {
    d_state = COMPLETE;
    if (result == e_SUCCESS) ZRK_LOG(INFO) << "negotiation successful with " << d_info;
    const Callback callback = std::exchange(d_callback, nullptr);
    callback(result, d_info);
}

void KavmuxSessionNegotiator::onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
    if (d_state == COMPLETE) return;
    if (status != qavmt::AsyncChannel::RESULT_SUCCESS) {
        ZRK_LOG(DEBUG) << " read failed, result: " << status << " from " << d_info.peerAddress;
        return finish(status == qavmt::AsyncChannel::RESULT_TIMEOUT ? e_TIMEOUT : e_IO_ERROR);
    }

    FirstMessage message;
    const int rc = message.read(data);
    if (rc > 0) {
        *numNeeded = rc;
        return;
    }
    int result;
    if (rc == FirstMessage::TOO_LONG) {
        ZRK_LOG(WARN) << "Invalid PacketLength " << message.length << " from " << d_info.peerAddress;
        result = e_PROTOCOL_ERROR;
    } else if (rc != 0 || (message.isLegacy && !d_isLegacy)) {
        ZRK_LOG(DEBUG) << " parseMsgHeader failed and returned bytesNeeded: " << rc << " from " << d_info.peerAddress;
        result = e_IO_ERROR;
    } else {
        d_isLegacy = message.isLegacy;
        result = handleMessage(message, data);
    }
    if (result == CONTINUE) *numNeeded = FirstMessage::MIN_LENGTH;
    const bool isUnderstood = result == CONTINUE || result == e_SUCCESS || result == e_NOT_GRANTED;
    *numConsumed = isUnderstood ? static_cast<int>(message.length) : data.length();
    if (result != CONTINUE) finish(result);
}

int KavmuxSessionNegotiator::handleMessage(const FirstMessage& message, const qenbb::Blob& data) {
    ZRK_LOG(DEBUG) << "received " << MessageType::toString(message.type) << " from " << d_info.peerAddress;
    // A server that speaks the new form may greet again.
    const bool isHello =
        message.type == MessageType::ALIVE && d_state == (message.isLegacy ? ALIVE_WAIT : CONNECTGRANT_WAIT);
    if (isHello) return ask(data);

    ConnectPacket packet;
    const bool isRequest = message.type == MessageType::CONNECTASK && d_state == CONNECTASK_WAIT;
    const bool isGrant = message.type == MessageType::CONNECTGRANT && d_state == CONNECTGRANT_WAIT;
    if (!isRequest && !isGrant) {
        ZRK_LOG(DEBUG) << " bad message type:  " << message.type << " from " << d_info.peerAddress;
        return e_PROTOCOL_ERROR;
    }
    if (packet.load(data, d_info.peerAddress) != 0) {
        ZRK_LOG(DEBUG) << "prolog.load() failed from " << d_info.peerAddress;
        return e_IO_ERROR;
    }
    recordPeer(packet);
    if (isGrant) return useCompression(packet.compressionSchemes);
    return d_settings.onlyListens ? int{e_NOT_GRANTED} : grant(packet);
}

int KavmuxSessionNegotiator::ask(const qenbb::Blob& hello) {
    if (d_state == ALIVE_WAIT && d_settings.protocolVersion.majorVersion() != 0) {
        d_info.protocolVersion = KavmuxSessionUtil::offeredVersion(hello);
        d_isLegacy = d_info.protocolVersion == VersionNumber();
    }
    d_state = CONNECTGRANT_WAIT;

    ConnectPacket request;
    request.messageType = MessageType::CONNECTASK;
    request.isLegacy = d_isLegacy;
    request.protocolVersion = d_settings.protocolVersion;
    request.applicationVersion = d_settings.applicationVersion;
    request.message = {static_cast<uint32_t>(getpid()), Signal::e_ASK, static_cast<uint32_t>(d_info.serialNumber),
                       static_cast<uint32_t>(d_info.productType), d_settings.features};
    if (!d_isLegacy) {
        for (const int id : d_settings.compressions) request.compressionSchemes |= 1u << id;
        d_info.compressionSchemesAsked = request.compressionSchemes;
    }
    ZRK_LOG(DEBUG) << "sending CONNECTASK " << d_info;
    return write(request.bytes()) == 0 ? CONTINUE : int{e_IO_ERROR};
}

int KavmuxSessionNegotiator::grant(const ConnectPacket& request) {
    const bool tellsFeatures = !request.isLegacy || d_info.applicationVersion >= FIRST_VERSION_WITH_FEATURES;
    if (!request.isLegacy) {
        const uint32_t asked = d_info.compressionSchemesAsked = request.compressionSchemes;
        const auto isAsked = [=](int id) { return asked >> id & 1; };
        const auto& supported = d_settings.compressions;
        const auto choice = std::find_if(supported.begin(), supported.end(), isAsked);
        if (choice != supported.end() && *choice != apimsg::Compression::e_NONE) {
            d_info.compressionUsed = *choice;
            d_info.compressionSchemesGranted = 1u << *choice;
        }
    }
    ZRK_LOG(DEBUG) << "sending CONNECTGRANT to " << d_info.peerAddress;
    int rc = write(KavmuxSessionUtil::createConnectGrant(
        request.isLegacy, d_settings.protocolVersion, d_settings.applicationVersion, d_info.productType,
        Signal::e_GRANT, tellsFeatures ? d_settings.features : "", d_info.compressionSchemesGranted));
    if (rc == 0 && d_settings.sendsAlive) rc = write(KavmuxSessionUtil::createAlive(request.isLegacy));
    return rc == 0 ? e_SUCCESS : e_IO_ERROR;
}

void KavmuxSessionNegotiator::recordPeer(const ConnectPacket& packet) {
    const apimsg::ConnectHandshakeMessage& message = packet.message;
    d_info.applicationVersion = packet.applicationVersion;
    if (!packet.isLegacy) d_info.protocolVersion = packet.protocolVersion;
    d_info.pid = static_cast<int>(message.pid);
    const bool isLegacyGrant = packet.isLegacy && packet.messageType == MessageType::CONNECTGRANT;
    if (!isLegacyGrant) d_info.productType = static_cast<int>(message.productType);
    d_info.featuresText = message.features;
    const int numFeatures = SessionInfoUtil::addFeatures(&d_info, message.features);
    ZRK_LOG(DEBUG) << "Client: " << d_info.peerAddress << ", Unparsed Features Length: " << message.features.size()
                   << ", Unparsed Features: " << message.features << ", Parsed Tokens: " << numFeatures;
}

int KavmuxSessionNegotiator::useCompression(uint32_t schemes) {
    d_info.compressionSchemesGranted = schemes;
    const uint32_t agreed = d_info.compressionSchemesAsked & schemes;
    if (std::popcount(agreed) > 1) {
        ZRK_LOG(DEBUG) << "Negotiation failure, many compression schemes on GRANT from " << d_info.peerAddress
                       << ", asked: " << std::hex << d_info.compressionSchemesAsked << ", granted: " << schemes;
        return e_PROTOCOL_ERROR;
    }
    if (agreed != 0) d_info.compressionUsed = std::countr_zero(agreed);
    return e_SUCCESS;
}

int KavmuxSessionNegotiator::write(const std::string& bytes) {
    const int rc = d_channel->write(qenbb::BlobUtil::copyOf(bytes));
    if (rc != 0) ZRK_LOG(DEBUG) << " write failed rc: " << rc << " from " << d_info.peerAddress;
    return rc;
}

}  // namespace Tarnwell::apism
