#include "apism_firstmessage.h"

#include <algorithm>

#include "apimsg_messageprolog.h"
#include "apimsg_v0msgheader.h"
#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::apism {

int FirstMessage::read(const qenbb::Blob& data) {
    using apimsg::MessageProlog;
    if (data.length() < MessageProlog::SHORT_FORM_LENGTH) return MessageProlog::SHORT_FORM_LENGTH;
    char start[MIN_LENGTH] = {};
    qenbb::BlobUtil::copy(start, data, 0, std::min(data.length(), MIN_LENGTH));

    isLegacy = start[0] == 0;
    const bool isShortProlog = !isLegacy && (start[1] & 0x80);
    if (!isShortProlog && data.length() < MIN_LENGTH) return MIN_LENGTH;
    type = isLegacy ? qors::loadBigEndian<int32_t>(start) : qors::loadBigEndian<uint16_t>(start + 2);
    if (isLegacy) {
        headerLength = start[14] & 1 ? apimsg::V0MsgHeader::SHORT_LENGTH : apimsg::V0MsgHeader::LONG_LENGTH;
    } else {
        headerLength = isShortProlog ? MessageProlog::SHORT_FORM_LENGTH : 4 * qors::loadBigEndian<uint16_t>(start + 8);
    }
    length = qors::loadBigEndian<uint32_t>(start + 4);
    if (length > MAX_LENGTH) return TOO_LONG;
    const int numBytes = static_cast<int>(length);
    if (headerLength < MessageProlog::SHORT_FORM_LENGTH || numBytes < headerLength) return DAMAGED;
    return data.length() < numBytes ? numBytes : 0;
}

}  // namespace Tarnwell::apism
