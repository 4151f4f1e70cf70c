// The first message among the bytes that a peer has sent, in either form. All that is exchanged on a connection before
// its session starts is read with it.
#pragma once

#include <cstdint>

#include "qenbb_blob.h"

namespace Tarnwell::apism {

struct FirstMessage {
    static constexpr int MAX_LENGTH = 65536;
    static constexpr int MIN_LENGTH = 8;  // what to ask a channel for at first: it tells the length

    enum Failure { DAMAGED = -1, TOO_LONG = -2 };

    bool isLegacy = true;  // a V0MsgHeader in place of a MessageProlog
    int type = 0;
    uint32_t length = 0;   // header included
    int headerLength = 0;  // may exceed the length: some peers send a legacy header of the wrong form, or a part of it

    // 0 when the message is there whole; the number of bytes that it takes to go on, which is never more than it has;
    // or a Failure. The form and the length are known from MIN_LENGTH bytes on.
    [[nodiscard]] int read(const qenbb::Blob& data);
};

}  // namespace Tarnwell::apism
