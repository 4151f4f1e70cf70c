// Takes packets out of the bytes of a connection.
#pragma once

#include "apimsg_messageprolog.h"
#include "qenbb_blob.h"

namespace Tarnwell::apism {

struct ApiSessionUtil {
    static constexpr int MIN_LENGTH = apimsg::MessageProlog::SHORT_FORM_LENGTH;  // what parsePacket() must have
    static constexpr int MAX_LENGTH = 100 * 1024 * 1024 - 1;

    enum Result { PARSED = 0, INCOMPLETE = 1, UNUSABLE = -1 };

    // Where the next packet begins. It knows its buffer, so that no packet has to be searched for.
    struct Position {
        int offset = 0;
        int bufferIndex = 0;
        int bufferOffset = 0;  // where that buffer begins
    };

    // Reads the packet at the position, in either form, and moves on behind it. The payload, which should be empty
    // before, shares the bytes. INCOMPLETE sets only the number of bytes that the packet needs, which may be any up to
    // INT_MAX. After UNUSABLE prolog and payload are useless.
    [[nodiscard]] static Result parsePacket(apimsg::MessageProlog* prolog, qenbb::Blob* payload, int* numNeeded,
                                            Position* position, const qenbb::Blob& data);
};

}  // namespace Tarnwell::apism
