// A channel without a socket, for tests: they take what was written to it, and put in what shall arrive.
#pragma once

#include <deque>
#include <string>
#include <utility>

#include "apism_asyncchannel.h"
#include "qavso_inetstreamsocket.h"
#include "qenbb_blobutil.h"

namespace Tarnwell::apism {

// Everything happens in the thread of the caller: reads queue up in d_reads, and their callbacks
// run inside receive(), endReads(), cancelRead() or close(). There is no locking and no timer, so
// a read never times out by itself; a test passes the result it wants to endReads().
class TestChannel : public AsyncChannel {
public:
    // Appends the bytes to those that nobody has consumed yet, and serves reads.
    void receive(const std::string& bytes) {
        qenbb::Blob arrived = qenbb::BlobUtil::copyOf(bytes);
        d_received.appendDataBuffersFrom(&arrived);
        // Strictly in order: a read at the front that needs more bytes holds up those behind it,
        // even if they need fewer.
        while (!d_reads.empty() && d_received.length() >= d_reads.front().numNeeded) {
            Read read = std::move(d_reads.front());
            // Taken off before its callback runs, since that may queue another read or end all of
            // them.
            d_reads.pop_front();
            int numConsumed = 0;
            read.numNeeded = 0;
            const qenbb::Blob data = d_received;
            read.callback(RESULT_SUCCESS, &numConsumed, &read.numNeeded, data);
            qenbb::BlobUtil::erase(&d_received, 0, numConsumed);
            // A callback that sets numNeeded wants to go on, and keeps its place before reads
            // queued meanwhile. The number counts from what is left after the erase: with 6 bytes
            // there, consuming 4 and asking for 8 waits until 6 more arrive.
            if (read.numNeeded != 0) d_reads.push_front(std::move(read));
        }
    }
    std::string takeWritten() { return std::exchange(d_written, {}); }
    int numUnread() const { return d_received.length(); }
    bool isOpen() const { return d_isOpen; }
    bool isReading() const { return !d_reads.empty(); }

    void endReads(int result) {
        // The queue is emptied first, so a read that a callback starts is not ended by this loop
        // but stays for later.
        for (const Read& read : std::exchange(d_reads, {})) {
            int numConsumed = 0, numNeeded = 0;
            read.callback(result, &numConsumed, &numNeeded, {});
        }
    }

    // Only queues the read: bytes that are already there are not handed over until the next
    // receive().
    int timedRead(int numBytes, const qors::TimeInterval&, ReadCallback callback) override {
        if (!d_isOpen) return -2;
        d_reads.push_back({numBytes, std::move(callback)});
        return 0;
    }
    int timedReadNeeded(int numBytes, const qors::TimeInterval& timeOut, ReadCallback callback) override {
        return timedRead(numBytes, timeOut, std::move(callback));
    }
    int write(const qenbb::Blob& data, int) override {
        if (!d_isOpen) return -2;
        d_written += qenbb::BlobUtil::bytesOf(data);
        return 0;
    }
    int writeRaw(const char* data, int length, int) override {
        d_written.append(data, length);
        return 0;
    }
    void cancelRead() override { endReads(RESULT_CANCELED); }
    void close() override {
        // The flag falls before the callbacks run, so a read they try to start gets -2. A second
        // close() does nothing.
        if (std::exchange(d_isOpen, false)) endReads(RESULT_CLOSED);
    }
    std::unique_ptr<qavso::StreamSocket> release() override {
        close();
        return std::make_unique<qavso::InetStreamSocket>(-1);
    }

    int setSocketOption(int, int, int) override { return 0; }
    qavso::IPv4Address localAddress() const override { return {"127.0.0.1", 8194}; }
    qavso::IPv4Address peerAddress() const override { return {"127.0.0.1", 50000}; }
    void setReadOnlyNeeded(bool) override {}
    int numReadCalls() const override { return 0; }
    int numBytesRead() const override { return 0; }
    int numWriteCalls() const override { return 0; }
    int numBytesWritten() const override { return 0; }

private:
    struct Read {
        int numNeeded;
        ReadCallback callback;
    };

    qenbb::Blob d_received;
    std::string d_written;
    std::deque<Read> d_reads;
    bool d_isOpen = true;
};

}  // namespace Tarnwell::apism
