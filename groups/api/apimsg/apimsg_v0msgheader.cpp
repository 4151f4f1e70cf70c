#include "apimsg_v0msgheader.h"

#include <algorithm>
#include <ostream>

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"

namespace Tarnwell::apimsg {

const char* V0MessageType::toString(unsigned type) {
    if (type == MessageType::CONTROLLER_UNSUBSCRIBE) return "CONTROLLER_DESUBSCRIBE";
    return MessageType::toString(type <= MessageType::START_TLS ? static_cast<int>(type) : -1);
}

V0MsgHeader::V0MsgHeader(bool isShort) {
    d_bytes[14] = isShort;
    setTotalLength(headerLength());
}

// Two of the four words of an address pair stand in the header with their bytes reversed.
std::array<char, V0MsgHeader::ADDRESS_PAIR_LENGTH> V0MsgHeader::addressPair() const {
    std::array<char, ADDRESS_PAIR_LENGTH> pair{};
    if (isShort()) return pair;
    std::reverse_copy(&d_bytes[28], &d_bytes[32], &pair[0]);
    std::reverse_copy(&d_bytes[16], &d_bytes[20], &pair[4]);
    std::copy_n(&d_bytes[32], 4, &pair[8]);
    std::copy_n(&d_bytes[20], 4, &pair[12]);
    return pair;
}

void V0MsgHeader::setAddressPair(std::string_view pair) {
    if (isShort()) return;
    std::reverse_copy(&pair[0], &pair[4], &d_bytes[28]);
    std::reverse_copy(&pair[4], &pair[8], &d_bytes[16]);
    std::copy_n(&pair[8], 4, &d_bytes[32]);
    std::copy_n(&pair[12], 4, &d_bytes[20]);
}

void V0MsgHeader::setTimeOut(uint32_t timeOut) { d_bytes[13] = static_cast<char>(std::min(timeOut / 4, 255u)); }

void V0MsgHeader::setCpuUserId(uint32_t id) {
    if (!isShort()) setField(40, id);
}

void V0MsgHeader::setServiceKey(std::string_view key) {
    if (!isShort()) key.copy(&d_bytes[56], SERVICE_KEY_LENGTH);
}

std::ostream& V0MsgHeader::print(std::ostream& stream) const {
    const auto asSigned = [](uint32_t value) { return static_cast<int32_t>(value); };
    return stream << "Type: " << asSigned(type()) << " Id: " << asSigned(id()) << " ServiceCode: " << serviceCode()
                  << " misc: " << misc() << " Len: " << asSigned(msgLength());
}

int parseMsgHeader(V0MsgHeader* header, const qenbb::Blob& data, int offset) {
    const int available = data.length() - offset;
    if (available < V0MsgHeader::SHORT_LENGTH) return V0MsgHeader::SHORT_LENGTH - available;
    V0MsgHeader read;
    qenbb::BlobUtil::copy(read.d_bytes.data(), data, offset, V0MsgHeader::SHORT_LENGTH);
    if (read.totalLength() < static_cast<uint32_t>(read.headerLength())) return -1;
    if (available < read.headerLength()) return read.headerLength() - available;
    qenbb::BlobUtil::copy(read.d_bytes.data(), data, offset, read.headerLength());
    if (header) *header = read;
    return 0;
}

std::ostream& V0Message::hexDump(std::ostream& stream, const qenbb::Blob& data, int offset) {
    V0MsgHeader header;
    if (parseMsgHeader(&header, data, offset) != 0) return stream;
    const uint32_t available = data.length() - offset;
    const int length = static_cast<int>(std::min(header.totalLength(), available));
    if (!hasSecretPayload(static_cast<int>(header.type()), header.serviceCode())) {
        return qenbb::BlobUtil::hexDump(stream, data, offset, length);
    }
    return qenbb::BlobUtil::hexDump(stream, data, offset, header.headerLength()) << header.msgLength() << " bytes\n";
}

}  // namespace Tarnwell::apimsg
