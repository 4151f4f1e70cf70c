/*
 * Finds out form, type and lengths of a handshake message from the bytes that are there so far.
 */
#include "apism_firstmessage.h"

#include <algorithm>

#include "apimsg_v0msgheader.h"
#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::apism {

int FirstMessage::read(const qenbb::Blob& data) {
    if (data.length() < MIN_LENGTH) return MIN_LENGTH;
    char start[apimsg::V0MsgHeader::SHORT_LENGTH] = {};
    qenbb::BlobUtil::copy(start, data, 0, std::min<int>(data.length(), sizeof start));

    isLegacy = start[0] == 0;
    length = qors::loadBigEndian<uint32_t>(start + 4);
    // Compared while still unsigned, so that the cast below can't overflow.
    if (length > MAX_LENGTH) return TOO_LONG;
    const int numBytes = static_cast<int>(length);
    if (data.length() < numBytes) return numBytes;

    if (isLegacy) {
        type = qors::loadBigEndian<int32_t>(start);
        headerLength = start[14] & 1 ? apimsg::V0MsgHeader::SHORT_LENGTH : apimsg::V0MsgHeader::LONG_LENGTH;
        return numBytes < apimsg::V0MsgHeader::SHORT_LENGTH ? DAMAGED : 0;
    }
    type = qors::loadBigEndian<uint16_t>(start + 2);
    const bool isShort = start[1] & 0x80;
    if (!isShort && numBytes < MIN_LENGTH + 2) return DAMAGED;
    // The long form counts its header in units of 4 bytes: 5 means 20. A count below 2 gives less
    // than MIN_LENGTH and is refused below.
    headerLength = isShort ? MIN_LENGTH : 4 * qors::loadBigEndian<uint16_t>(start + MIN_LENGTH);
    return headerLength < MIN_LENGTH || numBytes < headerLength ? DAMAGED : 0;
}

}  // namespace Tarnwell::apism
