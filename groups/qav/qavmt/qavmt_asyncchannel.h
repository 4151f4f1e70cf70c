// A connection as sessions see it: reads that wait for enough bytes and then call back, and writes that never wait.
#pragma once

#include <climits>

#include "qavmt_framedblob.h"
#include "qavso_ipv4address.h"
#include "qenbb_blob.h"
#include "qor_function.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qavmt {

class AsyncChannel {
public:
    enum ReadResult {
        RESULT_SUCCESS = 0,   // there is enough data
        RESULT_TIMEOUT = 1,   // there wasn't in time
        RESULT_CLOSED = 2,    // the channel was closed
        RESULT_CANCELED = 4,  // by cancelRead(), or by the channel's end
    };

    // After a success, data holds all bytes that nobody has consumed yet, and the callback says how many of them it has
    // consumed, and how many it needs after that to be called again: 0 ends the request. Both are 0 at first. What the
    // callback keeps of the data it shares.
    using ReadCallback = qor::function<void(int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data)>;

    virtual ~AsyncChannel() = default;

    // Requests are served one after the other, on the channel's thread. 0, or a negative number and no callback. The
    // time-out is a time of the realtime clock; 0 is none.
    [[nodiscard]] virtual int timedRead(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) = 0;
    [[nodiscard]] int read(int numBytes, ReadCallback callback) { return timedRead(numBytes, {}, std::move(callback)); }

    // Sends the data, or shares them until they are sent. 0, or a negative number and nothing is sent: that depends on
    // the channel, and may come of more bytes waiting than the mark.
    [[nodiscard]] virtual int write(const qenbb::Blob& data, int highWaterMark = INT_MAX) = 0;
    [[nodiscard]] virtual int writeFramed(const FramedBlob& message, int highWaterMark) {
        return write(message.toBlob(), highWaterMark);
    }

    virtual int setSocketOption(int option, int level, int value) = 0;
    virtual void cancelRead() = 0;
    virtual void close() = 0;
    virtual qavso::IPv4Address localAddress() const = 0;
    virtual qavso::IPv4Address peerAddress() const = 0;
};

}  // namespace Tarnwell::qavmt
