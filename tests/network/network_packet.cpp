#include "network_packet.h"

#include <cstdlib>

#include "network_thread.h"
#include "qenbb_blobutil.h"
#include "qensb_memoutstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "qutxml_decoder.h"
#include "qutxml_encoder.h"

namespace Tarnwell::network {

Payload::Payload(const qenbb::Blob& blob, int encoding) : Payload(qenbb::BlobUtil::bytesOf(blob), encoding) {}

Payload::Payload(const qenat::Type& type, const void* message, int encoding) : encoding(encoding) {
    qensb::MemOutStreamBuf output;
    const int rc = encoding == Encoding::e_XML ? qutxml::Encoder().encode(&output, type, message)
                                               : qutber::BerEncoder().encode(&output, type, message);
    if (rc != 0) std::abort();
    bytes = output.view();
}

bool Payload::decode(const qenat::Type& type, void* message) const {
    qensb::FixedMemInStreamBuf input(bytes.data(), bytes.size());
    if (encoding == Encoding::e_XML) return qutxml::Decoder().decode(&input, type, message) == 0;
    return encoding == Encoding::e_BER && qutber::BerDecoder().decode(&input, type, message) == 0;
}

std::string toBytes(MessageProlog header, const Payload& payload) {
    header.setEncoding(payload.encoding);
    header.setPayloadNumBytes(static_cast<uint32_t>(payload.bytes.size()));
    std::string bytes;
    bytes.reserve(header.packetNumBytes());
    bytes.append(header.bytes()).append(payload.bytes).append(header.paddingNumBytes(), '\0');
    return bytes;
}

void Peer::sendBytes(std::string_view packets) const {
    run([&] {
        if (const auto connection = d_connection.lock()) connection->sendBytes(packets);
    });
}

size_t Peer::numBytesWaiting() const {
    return run([&] {
        const auto connection = d_connection.lock();
        return connection ? connection->numBytesWaiting() : 0;
    });
}

std::vector<int> Packet::optionTypes() const {
    std::vector<int> types;
    for (const auto& option : header.options()) types.push_back(option.type());
    return types;
}

std::optional<std::string> Packet::option(int type) const {
    const auto found = header.findOption(type);
    return found == header.optionsEnd() ? std::nullopt : std::optional(std::string(found->data()));
}

MessageProlog Packet::answerHeader(int messageType, Finality finality) const {
    MessageProlog answer(messageType, serviceCode());
    uint32_t contextId[MessageProlog::MAX_CONTEXT_ID_WORDS] = {};
    for (int i = 0; i < header.contextIdNumWords(); ++i) contextId[i] = header.contextId(i);
    answer.setContextId(contextId, header.contextIdNumWords());
    if (finality == PARTIAL) answer.setFlags(MessageProlog::e_PARTIAL);
    return answer;
}

void Packet::fail(int miscValue) const {
    MessageProlog error = answerHeader(MessageType::ERRORCOMM);
    error.setServiceCode(apimsg::ServiceCode::COMMUNICATION);
    (void)error.addOption(OptionType::APP_V0HDR_OPTIONTYPE_MISCVALUE, static_cast<uint32_t>(miscValue));
    peer.send(error);
}

bool Filter::matches(const Packet& packet) const {
    const auto is = [](int wanted, int value) { return wanted == ANY || wanted == value; };
    return is(messageType, packet.messageType()) && is(serviceCode, packet.serviceCode()) &&
           is(connection, packet.peer.number()) && (!condition || condition(packet));
}

}  // namespace Tarnwell::network
