// The byte channel on which a connection is negotiated, over a plain socket or over TLS. Beside what every channel can
// do, it can read without taking more bytes from the socket than asked for, and hand the socket on to another owner.
#pragma once

#include <memory>

#include "qavmt_asyncchannel.h"
#include "qavso_streamsocket.h"

namespace Tarnwell::apism {

// Read callbacks run on the thread of the channel's event manager, one at a time and under no lock of the channel; all
// other operations may be called from any thread. close() and release() end every queued read with RESULT_CLOSED.
//
// Writes answer 0 when the bytes were written or queued, -2 when the channel is closed, -4 when more bytes are queued
// already than the high-water mark of this write, and another negative number when they can't be taken.
class AsyncChannel : public qavmt::AsyncChannel {
public:
    // While this request is the first in the queue, the channel takes only the bytes from the socket that it lacks.
    [[nodiscard]] virtual int timedReadNeeded(int numBytes, const qors::TimeInterval& timeOut,
                                              ReadCallback callback) = 0;
    [[nodiscard]] int readNeeded(int numBytes, ReadCallback callback) {
        return timedReadNeeded(numBytes, {}, std::move(callback));
    }

    // Copies the bytes that the socket doesn't take at once.
    [[nodiscard]] virtual int writeRaw(const char* data, int length, int highWaterMark) = 0;

    // As close(), but hands the socket on to the caller. None when the channel is closed already.
    virtual std::unique_ptr<qavso::StreamSocket> release() = 0;

    // Every read then takes only what is needed from the socket.
    virtual void setReadOnlyNeeded(bool isReadOnlyNeeded) = 0;

    // Since the channel was made.
    virtual int numReadCalls() const = 0;
    virtual int numBytesRead() const = 0;
    virtual int numWriteCalls() const = 0;
    virtual int numBytesWritten() const = 0;
};

}  // namespace Tarnwell::apism
