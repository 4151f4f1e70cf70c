/*
 * Cuts one packet at a time out of the received bytes of a connection. parsePacket() sets a Packet
 * on the position, reads the length, and chooses by the first byte between the legacy parser and
 * the one for the newer form. Packet hides that the bytes may be spread over several buffers: it
 * gives out headers in one piece and shares payloads without copying them. The offset moves on
 * only behind a packet that was parsed, so after INCOMPLETE the same position can be used again
 * with more data.
 */
#include "apism_apisessionutil.h"

#include <algorithm>
#include <climits>
#include <string>

#include "apimsg_v0msgheader.h"
#include "apimsg_vocabulary.h"
#include "apimsgu_messageutil.h"
#include "qors_bigendian.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using qenbb::Blob;

constexpr int SHORT = MessageProlog::SHORT_FORM_LENGTH;

// The bytes from a packet's start on. Callers know that those they ask for are there.
class Packet {
public:
    // Moves the buffer fields forward to the buffer that holds the offset. With buffers of 100 and
    // 50 bytes and offset 120, index 0 becomes 1, bufferOffset becomes 100 and d_start 20. The
    // loop ends only at a buffer that has this byte, so there must be one, and it can't go back to
    // an earlier buffer.
    Packet(const Blob& data, ApiSessionUtil::Position* position) : d_data(data) {
        while (position->offset - position->bufferOffset >= data.buffer(position->bufferIndex).size()) {
            position->bufferOffset += data.buffer(position->bufferIndex++).size();
        }
        d_index = position->bufferIndex;
        d_start = position->offset - position->bufferOffset;
    }

    bool isInOneBuffer(int length) const { return length <= d_data.buffer(d_index).size() - d_start; }

    // The first bytes side by side, until the next call. Nearly always they lie so.
    const char* head(int length) {
        if (isInOneBuffer(length)) return d_data.buffer(d_index).data() + d_start;
        char* copy = d_shortCopy;
        // Up to 256 bytes fit into the object itself; only a longer header, at most 4 * 65535 =
        // 262140 bytes, needs the string.
        if (length > int{sizeof d_shortCopy}) {
            d_longCopy.resize(length);
            copy = d_longCopy.data();
        }
        // The lambda is mutable since next advances from piece to piece; forEachPiece() calls one
        // and the same copy of it.
        forEachPiece(0, length, [next = copy](const qenbb::BlobBuffer& buffer, int start, int size) mutable {
            next = std::copy_n(buffer.data() + start, size, next);
        });
        return copy;
    }

    void share(Blob* destination, int offset, int length) const {
        forEachPiece(offset, length, [=](const qenbb::BlobBuffer& buffer, int start, int size) {
            destination->appendBuffer(buffer.slice(start, size));
        });
        // This sets the whole length rather than adding to it, hence the payload has to be empty
        // before.
        destination->setLength(length);
    }

private:
    // An offset may reach beyond the first buffer. With start at 32 and a buffer of 25 bytes, size
    // is negative, the buffer is skipped, and start becomes 7 in the next one. Empty buffers are
    // skipped in the same way.
    template <class Function>
    void forEachPiece(int offset, int length, Function function) const {
        for (int index = d_index, start = d_start + offset; length > 0; ++index) {
            const qenbb::BlobBuffer& buffer = d_data.buffer(index);
            const int size = std::min(buffer.size() - start, length);
            if (size > 0) {
                function(buffer, start, size);
                length -= size;
            }
            start = std::max(start - buffer.size(), 0);
        }
    }

    const Blob& d_data;
    int d_index, d_start;
    char d_shortCopy[256];
    std::string d_longCopy;
};

bool parsePacketVn(MessageProlog* prolog, Blob* payload, Packet* packet, int length) {
    ZRK_LOG_CATEGORY("ApiSessionUtil::parsePacketVn");
    // A packet of the short form may end after SHORT bytes, so no more are asked for than it has.
    // In the long form the next two bytes count the header in units of 4 bytes: 5 means 20.
    const char* const head = packet->head(std::min(length, SHORT + 2));
    const bool isShort = head[1] & 0x80;
    if (!isShort && length < SHORT + 2) return false;
    const int headerLength = isShort ? SHORT : 4 * qors::loadBigEndian<uint16_t>(head + SHORT);
    // head() relies on the bytes being there, so a header can't be allowed to claim more than the
    // packet has.
    if (headerLength > length) return false;
    if (prolog->load(packet->head(headerLength), headerLength) != headerLength) {
        ZRK_LOG(TRACE) << "Load prolog ("
                       << (packet->isInOneBuffer(headerLength) ? "single buffer" : "multiple buffers") << ") failed";
        return false;
    }
    packet->share(payload, headerLength, static_cast<int>(prolog->payloadNumBytes()));
    return true;
}

bool parsePacketV0(MessageProlog* prolog, Blob* payload, const Blob& data, int offset) {
    ZRK_LOG_CATEGORY("ApiSessionUtil::parsePacketV0");
    using apimsgu::MessageUtil;
    apimsg::V0MsgHeader header;
    if (const int rc = parseMsgHeader(&header, data, offset)) {
        ZRK_LOG(TRACE) << "Parse msg header failed, ret: " << rc;
        return false;
    }
    // Ticks have a conversion of their own. Either way the caller gets a MessageProlog and needn't
    // know which form came in.
    const bool isTick = header.type() == apimsg::MessageType::TICKDATA;
    const int rc = isTick ? MessageUtil::convertFromV0Tick(prolog, payload, data, offset)
                          : MessageUtil::convertFromV0(prolog, payload, data, offset);
    if (rc != 0) ZRK_LOG(TRACE) << (isTick ? "Convert from V0 tick failed" : "Convert from V0 failed");
    return rc == 0;
}

}  // namespace

ApiSessionUtil::Result ApiSessionUtil::parsePacket(MessageProlog* prolog, Blob* payload, int* numNeeded,
                                                   Position* position, const Blob& data) {
    Packet packet(data, position);
    const char* const head = packet.head(MIN_LENGTH);
    // The field is unsigned. Without the limit, 0xffffffff would become a negative int and be
    // taken for too short a length.
    const int length = static_cast<int>(std::min<uint32_t>(qors::loadBigEndian<uint32_t>(head + 4), INT_MAX));
    if (length < MIN_LENGTH) {
        ZRK_LOG_CATEGORY("ApiSessionUtil::parsePacket");
        ZRK_LOG(WARN) << "Invalid packet length: " << length;
        return UNUSABLE;
    }
    // Subtracted, because offset + length could overflow with a length near INT_MAX.
    if (length > data.length() - position->offset) {
        *numNeeded = length;
        return INCOMPLETE;
    }
    const bool isLegacy = (head[0] & 0x7f) == 0;
    const bool isParsed = isLegacy ? parsePacketV0(prolog, payload, data, position->offset)
                                   : parsePacketVn(prolog, payload, &packet, length);
    if (!isParsed) return UNUSABLE;
    // The buffer fields may lag behind now; the next Packet brings them up to the new offset.
    position->offset += length;
    return PARSED;
}

}  // namespace Tarnwell::apism
