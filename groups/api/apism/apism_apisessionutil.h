// Takes packets out of the bytes of a connection.
#pragma once

#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"

namespace Tarnwell::apism {

struct ApiSessionUtil {
    static constexpr int MIN_LENGTH = apimsg::MessageProlog::SHORT_FORM_LENGTH;  // what parsePacket() must have
    static constexpr int MAX_LENGTH = 100 * 1024 * 1024 - 1;

    // Reads the packet that begins at the offset, in either form, and returns its length. The payload, which should be
    // empty before, shares the bytes. 0 when the packet isn't there whole yet, and then the number of bytes that it
    // needs; -1 when it can't be one, or is longer than MAX_LENGTH: then both outputs are useless.
    [[nodiscard]] static int parsePacket(apimsg::MessageProlog* prolog, qenbb::Blob* payload, int* numNeeded,
                                         const qenbb::Blob& data, int offset);
};

}  // namespace Tarnwell::apism
