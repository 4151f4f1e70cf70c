// The channel on which a fresh connection is negotiated, over a plain socket or one with TLS. Only the negotiation runs
// on it; live connections belong to the channel pool.
#pragma once

#include <memory>

#include "apism_asyncchannel.h"
#include "qavmt_tcptimereventmanager.h"

namespace Tarnwell::apiso {

class Channel : public apism::AsyncChannel {
public:
    enum WriteResult {
        e_CLOSED = -2,
        e_ABOVE_MARK = -4,
        e_QUEUE_FULL = -6,  // with these bytes more would wait than the channel takes
        e_CONNECTION_DEAD = -300
    };

    struct Settings {
        qavmt::TcpTimerEventManager* eventManager;  // outlives the channel
        qenbb::BlobBufferFactory* blobBufferFactory;
        int maxOutgoingBytes = INT_MAX;
    };

    // What sets one kind of channel apart from another: what it logs, and how it answers a write that fails.
    struct Dialect {
        // The socket has refused a write with this status while nothing was queued. The write's result; with 0 its
        // bytes are queued, and the channel closes when they are refused again.
        virtual int failWrite(bool isRaw, int status) const = 0;

        virtual void logMade(const Channel*, int /*handle*/) const {}
        virtual void logDestroying(const Channel*) const {}
        virtual void logDestroyed() const {}
        virtual void logReadRequest(int /*numBytes*/, bool /*isClosed*/, int /*numPending*/) const {}
        virtual void logWatch(int /*handle*/, qavso::SocketEventType::Enum, bool /*isWatched*/, int /*result*/) const {}
        virtual void logRead(int /*handle*/, int /*room*/, int /*result*/, int /*error*/, int /*numPending*/) const {}
        virtual void logCallback(int /*numPending*/) const {}
        virtual void logAnswer(int /*handle*/, int /*numConsumed*/, int /*numNeeded*/) const {}
        virtual void logQueuedWrite(int /*handle*/, int /*numBuffers*/, int /*length*/, int /*result*/) const {}
        virtual void logClose(int /*handle*/, bool /*wasWatched*/, bool /*isReleased*/) const {}

    protected:
        ~Dialect() = default;
    };

    // The socket is connected; the channel makes it non-blocking.
    Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings);

    // Ends queued reads with RESULT_CANCELED and closes the socket. May happen in a callback of the channel.
    ~Channel() override;

    int timedRead(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) override;
    int timedReadNeeded(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) override;
    void setReadOnlyNeeded(bool isReadOnlyNeeded) override;
    void cancelRead() override;

    int write(const qenbb::Blob& data, int highWaterMark = INT_MAX) override;
    int writeRaw(const char* data, int length, int highWaterMark) override;

    void close() override;
    std::unique_ptr<qavso::StreamSocket> release() override;

    int setSocketOption(int option, int level, int value) override;
    qavso::IPv4Address localAddress() const override;
    qavso::IPv4Address peerAddress() const override;

    int numReadCalls() const override;
    int numBytesRead() const override;
    int numWriteCalls() const override;
    int numBytesWritten() const override;

protected:
    // The dialect is never destroyed.
    Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings, const Dialect& dialect);

private:
    struct Core;  // what callbacks and posted jobs keep

    const std::shared_ptr<Core> d_core;
};

}  // namespace Tarnwell::apiso
