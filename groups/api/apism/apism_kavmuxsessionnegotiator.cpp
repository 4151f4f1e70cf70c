/*
 * Runs the handshake as a state machine behind one timed read. start() sends the server's
 * greeting, or lets the client wait for it. onRead() then takes one whole message at a time, and
 * handleMessage() holds it against the state and passes it on to ask(), grant() or
 * useCompression(). Their return value either keeps the read going or ends the negotiation through
 * finish(). What is learnt on the way gathers in d_info, which the callback gets with the result,
 * and d_isLegacy tells which form is spoken.
 */
#include "apism_kavmuxsessionnegotiator.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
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
// The values of NegotiationResult begin at 0, so -1 can't be mistaken for one of them.
constexpr int CONTINUE = -1;  // in place of a result: the next message is waited for

// Older clients can't read features in a legacy grant.
constexpr VersionNumber FIRST_VERSION_WITH_FEATURES{2, 0};

// Ids beyond the mask can't be told to the peer.
uint32_t bitOf(int compression) { return compression >= 0 && compression < 32 ? 1u << compression : 0; }

std::string hex(uint32_t schemes) {
    char digits[8];
    // 32 bits make at most 8 hex digits, so the array always suffices. It has no terminator, hence
    // the end pointer.
    return {digits, std::to_chars(digits, std::end(digits), schemes, 16).ptr};
}

}  // namespace

KavmuxSessionNegotiator::KavmuxSessionNegotiator(qavmt::AsyncChannel* channel, Side side, Settings settings,
                                                 Callback callback)
    : d_channel(channel), d_side(side), d_settings(std::move(settings)), d_callback(std::move(callback)) {
    d_info.localAddress = channel->localAddress();
    d_info.peerAddress = channel->peerAddress();
    // A client sends these two with its request. A server learns the product type from the client
    // in recordPeer().
    if (side == CLIENT_SIDE) {
        d_info.productType = d_settings.productType;
        d_info.serialNumber = d_settings.serialNumber;
    }
    ZRK_LOG(DEBUG) << "features = " << d_settings.features;
    if (d_settings.compressions.empty()) return;
    ZRK_LOG(INFO) << "Peer: " << d_info.peerAddress << " Compressions: " << d_settings.compressions.size();
}

void KavmuxSessionNegotiator::start() {
    ZRK_LOG(INFO) << "negotiating with " << d_info.peerAddress;
    if (d_side == CLIENT_SIDE) {
        d_state = ALIVE_WAIT;
    } else {
        d_state = CONNECTASK_WAIT;
        ZRK_LOG(DEBUG) << "sending ALIVE to " << d_info.peerAddress;
        const std::string hello = KavmuxSessionUtil::createHello(d_settings.protocolVersion, d_info.localAddress);
        // Leaves before a read is queued, so that the failure is reported only once.
        if (write(hello) != 0) return finish(e_IO_ERROR);
    }

    const int timeoutSecs = d_settings.timeoutSecs > 0 ? d_settings.timeoutSecs : DEFAULT_TIMEOUT_SECS;
    // One deadline covers the whole handshake: the same read goes on from message to message, and
    // none of them extends it.
    const qors::TimeInterval deadline = qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(timeoutSecs, 0);
    ZRK_LOG(DEBUG) << "doing timed read from " << d_info.peerAddress;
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
    // Set before cancelRead(), so that an onRead() caused by it returns at once. No member is
    // touched after that call, since dropping the read's callback may release the last reference
    // to this object; the negotiation's own callback lives on in a local until the end.
    d_state = COMPLETE;
    const Callback dropped = std::exchange(d_callback, nullptr);
    d_channel->cancelRead();
}

void KavmuxSessionNegotiator::finish(int result) {
    d_state = COMPLETE;
    if (result == e_SUCCESS && d_isLegacy) ZRK_LOG(INFO) << "negotiation successful with " << d_info.peerAddress;
    if (result == e_SUCCESS && !d_isLegacy) ZRK_LOG(INFO) << "negotiation successful with " << d_info;
    // Taken out before the call, so that it can't run twice and what it has captured is released
    // when this returns.
    const Callback callback = std::exchange(d_callback, nullptr);
    callback(result, d_info);
}

void KavmuxSessionNegotiator::onRead(int status, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
    // The channel may still call after cancel() or finish(); there is no callback left to report
    // to then.
    if (d_state == COMPLETE) return;
    if (status != qavmt::AsyncChannel::RESULT_SUCCESS) {
        ZRK_LOG(DEBUG) << " read failed, result: " << status << " from " << d_info.peerAddress;
        return finish(status == qavmt::AsyncChannel::RESULT_TIMEOUT ? e_TIMEOUT : e_IO_ERROR);
    }

    FirstMessage message;
    const int rc = message.read(data);
    int result;
    // The first greeting has to come in the legacy form, even from a server that speaks the newer
    // one. This is checked ahead of rc, so that a wrong greeting fails without waiting for the
    // rest of it. With fewer than MIN_LENGTH bytes isLegacy is still true, and the next branch
    // asks for more.
    if (!message.isLegacy && d_state == ALIVE_WAIT) {
        char major = 0;
        qenbb::BlobUtil::copy(&major, data, 0, 1);
        ZRK_LOG(DEBUG) << " negotiation error. ALIVE_WAIT == d_state  mj: " << int{uint8_t(major)} << " from "
                       << d_info.peerAddress;
        result = e_PROTOCOL_ERROR;
    } else if (rc > 0) {
        *numNeeded = rc;
        // Nothing is kept of the incomplete message: the next call decodes it again from its first
        // byte.
        return;
    } else if (rc < 0 || message.headerLength > static_cast<int>(message.length) || (message.isLegacy && !d_isLegacy)) {
        // Besides damaged and oversized messages, this refuses a header that claims more than its
        // message, and a legacy message after the newer form was settled.
        result = refuseFraming(message, rc);
    } else {
        // This is how a server learns the form: a request in the newer one turns d_isLegacy to
        // false, and the condition above keeps it from turning back.
        d_isLegacy = message.isLegacy;
        result = handleMessage(message, data);
    }
    if (result == CONTINUE) *numNeeded = FirstMessage::MIN_LENGTH;
    // Only the message itself is consumed when it was understood. If 60 bytes begin with a message
    // of 24, the other 36 stay in the channel, for the next step or for the session. After a
    // failure all of them go.
    const bool isUnderstood = result == CONTINUE || result == e_SUCCESS || result == e_NOT_GRANTED;
    *numConsumed = isUnderstood ? static_cast<int>(message.length) : data.length();
    // Last, because the callback may already use the channel, which needs the number of consumed
    // bytes set.
    if (result != CONTINUE) finish(result);
}

int KavmuxSessionNegotiator::refuseFraming(const FirstMessage& message, int failure) const {
    // A legacy message on a connection that has settled on the newer form is logged like a prolog
    // that can't be loaded.
    const bool isLegacy = message.isLegacy && d_isLegacy;
    if (failure == FirstMessage::TOO_LONG) {
        if (isLegacy) ZRK_LOG(DEBUG) << " bad msgLen: " << message.length << " from " << d_info.peerAddress;
        if (!isLegacy) ZRK_LOG(WARN) << "Invalid PacketLength " << message.length << " from " << d_info.peerAddress;
        return e_PROTOCOL_ERROR;
    }
    ZRK_LOG(DEBUG) << (isLegacy ? " parseMsgHeader failed and returned bytesNeeded: -1" : "prolog.load() failed")
                   << " from " << d_info.peerAddress;
    return e_IO_ERROR;
}

int KavmuxSessionNegotiator::refuseType(const FirstMessage& message) const {
    // The reason only makes the log text; the result is the same for each type.
    const auto reason = [&]() -> std::string {
        if (message.isLegacy) return " bad msg.type(): " + std::to_string(message.type);
        if (message.type == MessageType::ALIVE) return " ALIVE was not expected";
        if (message.type == MessageType::CONNECTASK) return "received unexpected CONNECTASK";
        if (message.type == MessageType::CONNECTGRANT) return " CONNECTGRANT not expected ";
        return " bad message type:  " + std::to_string(message.type);
    };
    ZRK_LOG(DEBUG) << reason() << " from " << d_info.peerAddress;
    return e_PROTOCOL_ERROR;
}

int KavmuxSessionNegotiator::handleMessage(const FirstMessage& message, const qenbb::Blob& data) {
    ConnectPacket packet;
    // The framing was sound, but the content is not: this ends like a damaged header, with
    // e_IO_ERROR.
    if (packet.load(data, d_info.peerAddress) != 0) return refuseFraming(message, FirstMessage::DAMAGED);

    // A server that speaks the new form may greet again.
    const bool isHello =
        message.type == MessageType::ALIVE && d_state == (message.isLegacy ? ALIVE_WAIT : CONNECTGRANT_WAIT);
    // Only a server gets into CONNECTASK_WAIT and only a client into CONNECTGRANT_WAIT, so the
    // state also tells the side. A grant that comes ahead of the greeting, for example, is
    // refused.
    const bool isRequest = message.type == MessageType::CONNECTASK && d_state == CONNECTASK_WAIT;
    const bool isGrant = message.type == MessageType::CONNECTGRANT && d_state == CONNECTGRANT_WAIT;
    if (!isHello && !isRequest && !isGrant) return refuseType(message);
    ZRK_LOG(DEBUG) << "received " << MessageType::toString(message.type) << " from " << d_info.peerAddress;
    if (isHello) return ask(data);

    // Before the grant is made, since grant() needs the client's version, product type and
    // compressions, and also before e_NOT_GRANTED, so that a mere listener learns who has asked.
    recordPeer(packet);
    if (isGrant) return d_isLegacy ? int{e_SUCCESS} : useCompression();
    return d_settings.onlyListens ? int{e_NOT_GRANTED} : grant();
}

int KavmuxSessionNegotiator::ask(const qenbb::Blob& hello) {
    // Only the first greeting settles the form. A repeated one finds CONNECTGRANT_WAIT and just
    // has the request sent again. With a major version of 0 in the settings, the offer isn't
    // looked at and the legacy form stays.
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
    request.message = apimsg::ConnectHandshakeMessage{static_cast<uint32_t>(getpid()), Signal::e_ASK,
                                                      static_cast<uint32_t>(d_info.serialNumber),
                                                      static_cast<uint32_t>(d_info.productType), d_settings.features};
    if (d_isLegacy) {
        ZRK_LOG(DEBUG) << "sending CONNECTASK to " << d_info.peerAddress;
    } else {
        // Each id becomes a bit: 1 and 3 give 2 | 8 = 10, which the log shows as "a".
        for (const int id : d_settings.compressions) request.compressionSchemes |= bitOf(id);
        // Kept for useCompression(), which accepts only what was asked for here.
        const uint32_t asked = d_info.compressionSchemesAsked = request.compressionSchemes;
        ZRK_LOG(DEBUG) << "sending CONNECTASK " << (asked ? "compression: " + hex(asked) + ' ' : "") << d_info;
    }
    return write(request.bytes()) == 0 ? CONTINUE : int{e_IO_ERROR};
}

int KavmuxSessionNegotiator::grant() {
    // A legacy client gets features from application version 2.0 on; in the newer form they are
    // always told.
    const bool tellsFeatures = !d_isLegacy || d_info.applicationVersion >= FIRST_VERSION_WITH_FEATURES;
    if (!tellsFeatures && !d_settings.features.empty()) {
        ZRK_LOG(DEBUG) << "Sending features on CONNECTGRANT disabled legacy appVersion " << d_info.applicationVersion;
    }
    // Must come before the grant is put together, which carries the chosen scheme.
    if (!d_isLegacy) chooseCompression();
    ZRK_LOG(DEBUG) << "sending CONNECTGRANT to " << d_info.peerAddress;
    const std::string answer = KavmuxSessionUtil::createConnectGrant(
        d_isLegacy, d_settings.protocolVersion, d_settings.applicationVersion, d_info.productType, Signal::e_GRANT,
        tellsFeatures ? d_settings.features : "", d_info.compressionSchemesGranted);
    if (write(answer) != 0) return e_IO_ERROR;
    if (!d_settings.sendsAlive) return e_SUCCESS;
    ZRK_LOG(DEBUG) << "sending ALIVE to " << d_info.peerAddress;
    // When this write fails, a legacy negotiation still succeeds, as the grant is out; in the
    // newer form it fails with e_IO_ERROR.
    return write(KavmuxSessionUtil::createAlive(d_isLegacy)) == 0 || d_isLegacy ? e_SUCCESS : e_IO_ERROR;
}

void KavmuxSessionNegotiator::recordPeer(const ConnectPacket& packet) {
    const bool isGrant = packet.messageType == MessageType::CONNECTGRANT;
    d_info.applicationVersion = packet.applicationVersion;
    // An empty mask leaves the field as it was.
    if (packet.compressionSchemes != 0) {
        ZRK_LOG(DEBUG) << "Got compression option on " << MessageType::toString(packet.messageType) << ' '
                       << hex(packet.compressionSchemes);
        (isGrant ? d_info.compressionSchemesGranted : d_info.compressionSchemesAsked) = packet.compressionSchemes;
    }
    const VersionNumber& protocol = packet.protocolVersion;
    // The exchange stores the peer's version and yields the old one. It has to stand ahead of
    // isGrant, or the version in a request would not be stored; only the log line depends on the
    // rest.
    if (!packet.isLegacy && std::exchange(d_info.protocolVersion, protocol) != protocol && isGrant) {
        ZRK_LOG(DEBUG) << "Updating protocol version to " << protocol.majorVersion() << '.' << protocol.minorVersion()
                       << " for " << d_info.peerAddress;
    }
    if (!packet.message) return;
    const apimsg::ConnectHandshakeMessage& message = *packet.message;
    d_info.pid = static_cast<int>(message.pid);
    // The product type in a legacy grant is not taken over, so the client keeps the one from its
    // settings.
    if (!packet.isLegacy || !isGrant) d_info.productType = static_cast<int>(message.productType);
    d_info.featuresText = message.features;
    const int numFeatures = SessionInfoUtil::addFeatures(&d_info, message.features);
    ZRK_LOG(DEBUG) << "Client: " << d_info.peerAddress << ", Unparsed Features Length: " << message.features.size()
                   << ", Unparsed Features: " << message.features << ", Parsed Tokens: " << numFeatures;
}

// The server takes the first of its own that the client has asked for.
void KavmuxSessionNegotiator::chooseCompression() {
    const uint32_t asked = d_info.compressionSchemesAsked;
    const auto& supported = d_settings.compressions;
    // The order of the server's list decides, not that of the bits: with {3, 1} against a mask of
    // 0xa both match, and 3 is taken. An id beyond the mask has no bit and never matches.
    const auto choice = std::find_if(supported.begin(), supported.end(), [=](int id) { return asked & bitOf(id); });
    if (asked == 0) {
        ZRK_LOG(DEBUG) << "No compression asked for session with  " << d_info.peerAddress;
    } else if (choice == supported.end() || *choice == apimsg::Compression::e_NONE) {
        ZRK_LOG(DEBUG) << "Could not negotiate compression for session with  " << d_info.peerAddress
                       << " asked: " << hex(asked);
    } else {
        ZRK_LOG(DEBUG) << "GRANT compression " << apimsg::Compression::toString(*choice) << " to "
                       << d_info.peerAddress;
        // Both are set together: the id for this side's session, and its single bit for the grant.
        d_info.compressionUsed = *choice;
        d_info.compressionSchemesGranted = bitOf(*choice);
    }
}

int KavmuxSessionNegotiator::useCompression() {
    const uint32_t asked = d_info.compressionSchemesAsked, granted = d_info.compressionSchemesGranted;
    // Bits that were granted without being asked for drop out: asked 2 and granted 6 leave 2, a
    // single bit, from which countr_zero() below gets the id 1.
    const uint32_t agreed = asked & granted;
    const std::string masks = " asked: " + hex(asked) + ", granted: " + hex(granted);
    // With more than one bit left, the client couldn't tell which compression the server will use.
    if (std::popcount(agreed) > 1) {
        ZRK_LOG(DEBUG) << "Negotiation failure, many compression schemeson GRANT from " << d_info.peerAddress << ','
                       << masks;
        return e_PROTOCOL_ERROR;
    }
    if (agreed != 0) {
        d_info.compressionUsed = std::countr_zero(agreed);
        ZRK_LOG(DEBUG) << "GRANTED compression " << apimsg::Compression::toString(d_info.compressionUsed) << " from "
                       << d_info.peerAddress << ',' << masks;
    } else if (asked != 0) {
        // Nothing in common is no failure: the session still starts, and compressionUsed is left
        // alone.
        ZRK_LOG(DEBUG) << "Could not negotiate compression for session with  " << d_info.peerAddress << masks;
    } else {
        ZRK_LOG(DEBUG) << "No compression asked for session with  " << d_info.peerAddress;
    }
    return e_SUCCESS;
}

int KavmuxSessionNegotiator::write(const std::string& bytes) {
    // The result is passed on as it is; the callers decide whether a failed write ends the
    // negotiation.
    const int rc = d_channel->write(qenbb::BlobUtil::copyOf(bytes));
    if (rc != 0) {
        ZRK_LOG(DEBUG) << (d_isLegacy ? " write failed rc: " : "writeMessageNew failed with rc: ") << rc << " from "
                       << d_info.peerAddress;
    }
    return rc;
}

}  // namespace Tarnwell::apism
