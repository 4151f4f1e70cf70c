#include "apism_apisessionutil.h"

#include <algorithm>
#include <string>

#include "apimsg_vocabulary.h"
#include "apimsgu_messageutil.h"
#include "qenbb_blobutil.h"
#include "qors_bigendian.h"
#include "qutl_log.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using qenbb::Blob;
using qenbb::BlobUtil;

int parseLegacy(MessageProlog* prolog, Blob* payload, const Blob& data, int offset, int messageType) {
    using apimsgu::MessageUtil;
    return messageType == apimsg::MessageType::TICKDATA ? MessageUtil::convertFromV0Tick(prolog, payload, data, offset)
                                                        : MessageUtil::convertFromV0(prolog, payload, data, offset);
}

// Nearly always a packet lies in one buffer, and is read there.
int parse(MessageProlog* prolog, Blob* payload, const Blob& data, int offset, int length) {
    const auto [index, start] = BlobUtil::findBufferIndexAndOffset(data, offset);
    const qenbb::BlobBuffer& buffer = data.buffer(index);
    const bool isInOneBuffer = length <= buffer.size() - start;
    std::string copy;
    const auto read = [&, start = start](int numBytes) {
        if (isInOneBuffer) return static_cast<const char*>(buffer.data() + start);
        copy.resize(numBytes);
        BlobUtil::copy(copy.data(), data, offset, numBytes);
        return static_cast<const char*>(copy.data());
    };

    constexpr int SHORT = MessageProlog::SHORT_FORM_LENGTH;
    const char* const head = read(std::min(length, SHORT + 2));
    const bool isShort = head[1] & 0x80;
    if (!isShort && length < SHORT + 2) return -1;
    const int headerLength = isShort ? SHORT : 4 * qors::loadBigEndian<uint16_t>(head + SHORT);
    if (headerLength > length || prolog->load(read(headerLength), headerLength) != headerLength) return -1;
    const auto payloadLength = static_cast<int>(prolog->payloadNumBytes());
    if (isInOneBuffer && payloadLength > 0) {
        payload->appendDataBuffer(buffer.slice(start + headerLength, payloadLength));
    } else {
        BlobUtil::append(payload, data, offset + headerLength, payloadLength);
    }
    return 0;
}

}  // namespace

int ApiSessionUtil::parsePacket(MessageProlog* prolog, Blob* payload, int* numNeeded, const Blob& data, int offset) {
    ZRK_LOG_CATEGORY("ApiSessionUtil::parsePacket");
    char copy[MIN_LENGTH];
    const char* const start = BlobUtil::contiguousRangeOrCopy(copy, data, offset, MIN_LENGTH, 1);
    const auto announced = qors::loadBigEndian<uint32_t>(start + 4);
    if (announced < MIN_LENGTH || announced > MAX_LENGTH) {
        ZRK_LOG(WARN) << "Invalid packet length: " << announced;
        return -1;
    }
    const int length = static_cast<int>(announced);
    if (length > data.length() - offset) {
        *numNeeded = length;
        return 0;
    }
    const bool isLegacy = (start[0] & 0x7f) == 0;
    const int rc = isLegacy ? parseLegacy(prolog, payload, data, offset, qors::loadBigEndian<int32_t>(start))
                            : parse(prolog, payload, data, offset, length);
    return rc == 0 ? length : -1;
}

}  // namespace Tarnwell::apism
