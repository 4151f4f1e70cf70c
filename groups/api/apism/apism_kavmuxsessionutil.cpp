/*
 * Writes and reads the handshake packets in both forms. ConnectPacket is their common shape:
 * bytes() picks the form by isLegacy, load() recognises it by the first byte, and
 * createConnectGrant() fills such a packet and calls bytes(). The server's hello stands apart: it
 * is always legacy, yet four bytes within its header offer a protocol version, which
 * offeredVersion() reads back.
 */
#include "apism_kavmuxsessionutil.h"

#include <unistd.h>

#include <algorithm>
#include <array>

#include "apimsg_messageprolog.h"
#include "apimsg_v0msgheader.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_connecthandshakemessageutil.h"
#include "qenbb_blobutil.h"
#include "qors_bigendian.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using apimsg::OptionType;
using apimsg::V0MsgHeader;

constexpr int SERVICE_CODE = apimsg::ServiceCode::COMMUNICATION;  // of what the server sends
constexpr uint32_t GRANT_ID = 0xC0000000;

// In the server's first message: two marker bytes, and the protocol version that it offers.
constexpr int OFFER = 24;
// Unsigned like the bytes that offeredVersion() compares it with; as a signed char it would be
// negative and never match them.
constexpr unsigned char OFFER_MARKER = 0xBB;

// Fills up with zero bytes or cuts, because load() ignores a service key option that is shorter
// than this.
std::string padded(std::string text) {
    text.resize(V0MsgHeader::SERVICE_KEY_LENGTH);
    return text;
}

V0MsgHeader legacyHeader(int messageType, int serviceCode, const std::string& text = {}) {
    V0MsgHeader header(false);
    header.setType(messageType);
    header.setServiceCode(serviceCode);
    header.setServiceKey(text);
    return header;
}

}  // namespace

// The message must be set, as both forms write it without asking.
std::string ConnectPacket::bytes() const {
    const bool isGrant = messageType == MessageType::CONNECTGRANT;
    const int serviceCode = isGrant ? SERVICE_CODE : 0;
    if (isLegacy) {
        V0MsgHeader header = legacyHeader(messageType, serviceCode, applicationVersion.toPeerText());
        if (isGrant) header.setId(GRANT_ID);
        return apimsgu::ConnectHandshakeMessageUtil::create(header, *message);
    }

    MessageProlog prolog(protocolVersion.majorVersion(), protocolVersion.minorVersion(), messageType, serviceCode);
    if (compressionSchemes != 0) {
        std::array<char, 8> words{};  // the first is reserved
        qors::storeBigEndian<uint32_t>(&words[4], compressionSchemes);
        (void)prolog.addOption(OptionType::PROTOCOL_OPTION_SUPPORTED_ENCODINGS, {words.data(), words.size()});
    }
    (void)prolog.addOption(OptionType::PROTOCOL_OPTION_SERVICE_KEY, padded(applicationVersion.toPeerText()));
    // The fixed 28 bytes and the features are the room that store() gets, and the length it
    // returns trims the body. Features of 5 bytes make 33, which is the payload length announced;
    // the 3 bytes of padding that follow aren't part of it.
    std::string body(28 + message->features.size(), '\0');
    body.resize(message->store(body.data(), static_cast<int>(body.size())));
    prolog.setPayloadNumBytes(static_cast<uint32_t>(body.size()));
    body.resize(body.size() + prolog.paddingNumBytes());
    return std::string(prolog.bytes()) + body;
}

int ConnectPacket::load(const qenbb::Blob& data, const qavso::IPv4Address& peer) {
    ZRK_LOG_CATEGORY("apism_KavmuxSessionNegotiator");
    *this = {};
    char firstByte = 0;
    qenbb::BlobUtil::copy(&firstByte, data, 0, 1);
    // The legacy form begins with a zero byte, the new one with its major version, such as 1.
    isLegacy = firstByte == 0;
    if (isLegacy) {
        // In this form the message is set whatever the type, and the result is 0.
        const V0MsgHeader header = apimsgu::ConnectHandshakeMessageUtil::load(&message.emplace(), data);
        messageType = static_cast<int>(header.type());
        if (!header.isShort()) applicationVersion = VersionNumber::fromPeerText(header.serviceKey());
        return 0;
    }

    const std::string bytes = qenbb::BlobUtil::bytesOf(data);
    MessageProlog prolog;
    const int prologLength = prolog.load(bytes.data(), static_cast<int>(bytes.size()));
    if (prologLength < 0) return -1;
    messageType = prolog.messageType();
    protocolVersion = {static_cast<uint8_t>(prolog.versionMajor()), static_cast<uint8_t>(prolog.versionMinor())};
    // Other options are passed over. Where one of these two is missing, its field keeps the
    // default from the reset above.
    for (const MessageProlog::Option& option : prolog.options()) {
        if (option.type() == OptionType::PROTOCOL_OPTION_SUPPORTED_ENCODINGS) {
            compressionSchemes = option.dataWord(1);
        } else if (option.type() == OptionType::PROTOCOL_OPTION_SERVICE_KEY &&
                   option.data().size() >= V0MsgHeader::SERVICE_KEY_LENGTH) {
            applicationVersion = VersionNumber::fromPeerText(option.data().substr(0, V0MsgHeader::SERVICE_KEY_LENGTH));
        }
    }
    // Other types, such as ALIVE, come back without a message too, so its absence means damage
    // only for these two.
    if (messageType != MessageType::CONNECTASK && messageType != MessageType::CONNECTGRANT) return 0;
    const int length = static_cast<int>(prolog.payloadNumBytes());
    // A damaged body still ends in 0: type, versions and schemes remain usable, and the caller has
    // to look at the message itself. An announced length of 0 counts as too small without a call
    // to load().
    const int rc = length == 0 ? -1 : message.emplace().load(&bytes[prologLength], length);
    if (rc != 0) message.reset();
    if (rc == -1) {
        ZRK_LOG(WARN) << "received a message smaller than apimsg::ConnectMsg";
    } else if (rc != 0) {
        ZRK_LOG(WARN) << "payload is invalid -  payloadLen=" << length << " load rc=" << rc << " from " << peer;
    }
    return 0;
}

std::string KavmuxSessionUtil::createHello(const VersionNumber& protocolVersion,
                                           const qavso::IPv4Address& localAddress) {
    char address[qavso::IPv4Address::IP_TEXT_SIZE];
    localAddress.formatIpAddress(address);
    // The longest text, 11 + 15 + 1 + 5 characters, just fills the 32 bytes of the service key.
    const std::string text = std::string("hello from ") + address + '/' + std::to_string(localAddress.port());
    std::string bytes(legacyHeader(MessageType::ALIVE, SERVICE_CODE, text).bytes());
    // Overwrites part of the finished header; version 1.6 gives BB BB 01 06. A major version of 0
    // is written as well, and offeredVersion() takes it for no offer.
    bytes[OFFER] = bytes[OFFER + 1] = static_cast<char>(OFFER_MARKER);
    bytes[OFFER + 2] = static_cast<char>(protocolVersion.majorVersion());
    bytes[OFFER + 3] = static_cast<char>(protocolVersion.minorVersion());
    return bytes;
}

VersionNumber KavmuxSessionUtil::offeredVersion(const qenbb::Blob& hello) {
    V0MsgHeader header;
    // Short headers have to be turned away before bytes 24 to 27 are copied below.
    if (parseMsgHeader(&header, hello, 0) != 0 || header.isShort()) return {};
    std::array<unsigned char, 4> offer;
    std::copy_n(&header.bytes()[OFFER], offer.size(), offer.begin());
    if (offer[0] != OFFER_MARKER || offer[1] != OFFER_MARKER || offer[2] == 0) return {};
    return {offer[2], offer[3]};
}

std::string KavmuxSessionUtil::createAlive(bool isLegacy) {
    if (isLegacy) return std::string(legacyHeader(MessageType::ALIVE, SERVICE_CODE).bytes());
    return std::string(MessageProlog(MessageType::ALIVE, SERVICE_CODE).bytes());
}

std::string KavmuxSessionUtil::createConnectGrant(bool isLegacy, const VersionNumber& protocolVersion,
                                                  const VersionNumber& applicationVersion, int productType, int signal,
                                                  const std::string& features, uint32_t compressionSchemes) {
    // The product is zeroed here because it belongs to the body, which both forms share. Version
    // and schemes can be passed on as they are, since bytes() leaves them out of the legacy form.
    const apimsg::ConnectHandshakeMessage message{static_cast<uint32_t>(getpid()), static_cast<uint32_t>(signal), 0,
                                                  isLegacy ? 0 : static_cast<uint32_t>(productType), features};
    return ConnectPacket{MessageType::CONNECTGRANT, isLegacy,           protocolVersion,
                         applicationVersion,        compressionSchemes, message}
        .bytes();
}

}  // namespace Tarnwell::apism
