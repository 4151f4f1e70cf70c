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

int parse(MessageProlog* prolog, Blob* payload, const Blob& data, int offset, int length) {
    constexpr int SHORT = MessageProlog::SHORT_FORM_LENGTH, UP_TO_LENGTH = SHORT + 2;
    // Most headers lie in one buffer, and are read there.
    char room[1024];
    std::string largeRoom;
    const char* header = BlobUtil::contiguousRangeOrCopy(room, data, offset, std::min(length, UP_TO_LENGTH), 1);
    const bool isShort = header[1] & 0x80;
    if (!isShort && length < UP_TO_LENGTH) return -1;
    const int headerLength = isShort ? SHORT : 4 * qors::loadBigEndian<uint16_t>(header + SHORT);
    if (headerLength > length) return -1;
    if (headerLength > int{sizeof room}) largeRoom.resize(headerLength);
    header =
        BlobUtil::contiguousRangeOrCopy(largeRoom.empty() ? room : largeRoom.data(), data, offset, headerLength, 1);
    if (prolog->load(header, headerLength) != headerLength) return -1;
    BlobUtil::append(payload, data, offset + headerLength, static_cast<int>(prolog->payloadNumBytes()));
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
