#include "apiso_channel.h"

#include <algorithm>
#include <atomic>
#include <deque>

#include "qenbb_blobutil.h"
#include "qors_assert.h"
#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("apiso.Channel");

using qavso::SocketEventType;
using qavso::SocketStatus;
using qenbb::BlobUtil;
using qormt::LockGuard;

constexpr int MAX_WRITE_BUFFERS = 64;

// A peer that never stops talking leaves the thread to the others after so many reads and callbacks.
constexpr int MAX_ROUNDS = 64;

int gather(qavso::ConstBuffer* buffers, const qenbb::Blob& blob) {
    const int count = std::min(blob.numDataBuffers(), MAX_WRITE_BUFFERS);
    for (int i = 0; i < count; ++i) {
        const bool isLast = i == blob.numDataBuffers() - 1;
        buffers[i] = {blob.buffer(i).data(), size_t(isLast ? blob.lastDataBufferLength() : blob.buffer(i).size())};
    }
    return count;
}

}  // namespace

struct Channel::Core : std::enable_shared_from_this<Core> {
    struct ReadRequest {
        ReadCallback callback;
        int numNeeded;
        bool isOnlyNeeded;
    };

    Core(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings)
        : d_settings(settings),
          d_handle(socket->handle()),
          d_received(settings.blobBufferFactory),
          d_outgoing(settings.blobBufferFactory),
          d_socket(std::move(socket)) {
        d_socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
        if (d_socket->localAddress(&d_localAddress) != 0) d_localAddress = {};
        if (d_socket->peerAddress(&d_peerAddress) != 0) d_peerAddress = {};
    }

    int enqueueRead(int numBytes, ReadCallback callback, bool isOnlyNeeded) {
        QORS_ASSERT_OPT(numBytes > 0);
        LockGuard guard(d_mutex);
        if (!d_socket) return e_CLOSED;
        d_requests.push_back({std::move(callback), numBytes, isOnlyNeeded});
        const bool isServed = d_isServing || d_requests.size() > 1;
        guard.unlock();
        if (!isServed) d_settings.eventManager->execute([core = shared_from_this()] { core->serveReads(); });
        return 0;
    }

    // ---- Reading, on the event manager's thread

    // Calls back as long as there is enough data, and reads as long as there isn't. Data may also wait inside the
    // socket, so reading comes before waiting.
    void serveReads() {
        LockGuard guard(d_mutex);
        if (d_isServing) return;
        d_isServing = true;
        int numRounds = 0;
        while (d_socket && !d_requests.empty() && ++numRounds <= MAX_ROUNDS) {
            if (d_received.length() >= d_requests.front().numNeeded) {
                ReadRequest request = std::move(d_requests.front());
                d_requests.pop_front();
                serve(std::move(request), &guard);
                continue;
            }
            const int result = readSome();
            if (result == SocketStatus::WOULD_BLOCK) break;
            if (result > 0 || result == SocketStatus::INTERRUPTED) continue;
            guard.unlock();
            close(RESULT_CLOSED);
            guard.lock();
        }
        d_isServing = false;
        watchSocket();
        guard.unlock();
        if (numRounds > MAX_ROUNDS)
            d_settings.eventManager->execute([core = shared_from_this()] { core->serveReads(); });
    }

    void serve(ReadRequest request, LockGuard* guard) REQUIRES(d_mutex) NO_THREAD_SAFETY_ANALYSIS {
        const int numCancels = d_numCancels;
        const qenbb::Blob data = d_received;
        guard->unlock();

        int numConsumed = 0, numNeeded = 0;
        request.callback(RESULT_SUCCESS, &numConsumed, &numNeeded, data);
        QORS_ASSERT_OPT(0 <= numConsumed && numConsumed <= data.length());
        QORS_ASSERT_OPT(0 <= numNeeded);

        guard->lock();
        // The callback may have kept the data, capacity included: its last buffer isn't written any more.
        d_received.trimLastDataBuffer();
        d_received.removeUnusedBuffers();
        BlobUtil::erase(&d_received, 0, numConsumed);
        if (numNeeded > 0 && numCancels == d_numCancels) {
            request.numNeeded = numNeeded;
            d_requests.push_front(std::move(request));
            return;
        }
        guard->unlock();
        if (numNeeded > 0) end(&request, RESULT_CANCELED);
        request = {};
        guard->lock();
    }

    int readSome() REQUIRES(d_mutex) {
        const ReadRequest& request = d_requests.front();
        const int oldLength = d_received.length();
        if (d_received.totalSize() == oldLength) {
            qenbb::BlobBuffer buffer;
            d_settings.blobBufferFactory->allocate(&buffer);
            d_received.appendBuffer(std::move(buffer));
        }
        const auto [index, offset] = BlobUtil::findBufferIndexAndOffset(d_received, oldLength);
        int room = d_received.buffer(index).size() - offset;
        if (d_isReadOnlyNeeded || request.isOnlyNeeded) room = std::min(room, request.numNeeded - oldLength);

        const int result = d_socket->read(d_received.buffer(index).data() + offset, size_t(room));
        if (result > 0) {
            d_received.setLength(oldLength + result);
            ++d_numReadCalls;
            d_numBytesRead += result;
        }
        return result;
    }

    static void end(ReadRequest* request, int result) {
        int numConsumed = 0, numNeeded = 0;
        request->callback(result, &numConsumed, &numNeeded, qenbb::Blob());
    }

    void cancelReads(int result) {
        LockGuard guard(d_mutex);
        ++d_numCancels;
        std::deque<ReadRequest> requests = std::exchange(d_requests, {});
        guard.unlock();
        for (ReadRequest& request : requests) end(&request, result);
    }

    // ---- Writing

    template <class WriteNow, class Enqueue>
    int write(int length, int highWaterMark, WriteNow writeNow, Enqueue enqueue) {
        QORS_ASSERT_OPT(length > 0);
        LockGuard guard(d_mutex);
        if (!d_socket) return e_CLOSED;
        if (highWaterMark < d_outgoing.length()) return e_ABOVE_MARK;
        if (length > d_settings.maxOutgoingBytes - d_outgoing.length()) return e_QUEUE_FULL;

        int numWritten = 0;
        if (d_outgoing.length() == 0) {
            numWritten = writeNow(d_socket.get());
            if (numWritten == SocketStatus::CONNECTION_DEAD) return e_CONNECTION_DEAD;
            numWritten = std::max(numWritten, 0);
            countWritten(numWritten);
            if (numWritten == length) return 0;
        }
        const bool isFirst = d_outgoing.length() == 0;
        enqueue(&d_outgoing, numWritten);
        guard.unlock();
        if (isFirst) d_settings.eventManager->execute([core = shared_from_this()] { core->writeQueued(); });
        return 0;
    }

    void countWritten(int numBytes) {
        if (numBytes <= 0) return;
        ++d_numWriteCalls;
        d_numBytesWritten += numBytes;
    }

    void writeQueued() {
        LockGuard guard(d_mutex);
        while (d_socket && d_outgoing.length() > 0) {
            qavso::ConstBuffer buffers[MAX_WRITE_BUFFERS];
            const int result = d_socket->writev(buffers, gather(buffers, d_outgoing));
            if (result == SocketStatus::WOULD_BLOCK) break;
            if (result == SocketStatus::INTERRUPTED) continue;
            if (result < 0) {
                guard.unlock();
                close(RESULT_CLOSED);
                return;
            }
            countWritten(result);
            BlobUtil::erase(&d_outgoing, 0, result);
        }
        watchSocket();
    }

    // ---- The socket

    // On the event manager's thread, where registrations act at once.
    void watchSocket() REQUIRES(d_mutex) {
        if (!d_socket) return;
        watch(SocketEventType::READ, !d_requests.empty(), &d_isReadWatched, &Core::serveReads);
        watch(SocketEventType::WRITE, d_outgoing.length() > 0, &d_isWriteWatched, &Core::writeQueued);
    }

    void watch(SocketEventType::Enum type, bool isWanted, bool* isWatched, void (Core::*handler)()) REQUIRES(d_mutex) {
        if (isWanted == *isWatched) return;
        *isWatched = isWanted;
        if (isWanted) {
            d_settings.eventManager->registerSocketEvent(
                d_handle, type, [core = shared_from_this(), handler] { (core.get()->*handler)(); });
        } else {
            d_settings.eventManager->deregisterSocketEvent(d_handle, type);
        }
    }

    std::unique_ptr<qavso::StreamSocket> takeSocket() {
        LockGuard guard(d_mutex);
        std::unique_ptr<qavso::StreamSocket> socket = std::move(d_socket);
        guard.unlock();
        if (socket) d_settings.eventManager->deregisterSocket(d_handle);
        return socket;
    }

    // Reads end with this result.
    void close(int result) {
        std::shared_ptr<qavso::StreamSocket> socket = takeSocket();
        if (!socket) return;
        cancelReads(result);
        // The event manager lets go of the socket before it is closed. The job owns it, also if it never runs.
        qavmt::TcpTimerEventManager* const eventManager = d_settings.eventManager;
        if (!eventManager->isDispatcherThread() && eventManager->isEnabled()) {
            eventManager->execute([socket = std::move(socket)] {});
        }
    }

    const Settings d_settings;
    const int d_handle;
    qavso::IPv4Address d_localAddress, d_peerAddress;

    qormt::Mutex d_mutex;  // no callback under it
    std::deque<ReadRequest> d_requests GUARDED_BY(d_mutex);
    qenbb::Blob d_received GUARDED_BY(d_mutex);  // and not consumed yet
    qenbb::Blob d_outgoing GUARDED_BY(d_mutex);
    std::unique_ptr<qavso::StreamSocket> d_socket GUARDED_BY(d_mutex);  // none once closed
    bool d_isServing GUARDED_BY(d_mutex) = false;
    bool d_isReadOnlyNeeded GUARDED_BY(d_mutex) = false;
    bool d_isReadWatched GUARDED_BY(d_mutex) = false;
    bool d_isWriteWatched GUARDED_BY(d_mutex) = false;
    int d_numCancels GUARDED_BY(d_mutex) = 0;

    std::atomic<int> d_numReadCalls{0}, d_numBytesRead{0}, d_numWriteCalls{0}, d_numBytesWritten{0};
};

Channel::Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings)
    : d_core(std::make_shared<Core>(std::move(socket), settings)) {
    ZRK_LOG(DEBUG) << "Allocated channel at " << static_cast<void*>(this);
}

Channel::~Channel() {
    ZRK_LOG(TRACE) << "Deallocating channel at " << static_cast<void*>(this);
    d_core->close(RESULT_CANCELED);
}

int Channel::timedRead(int numBytes, const qors::TimeInterval&, ReadCallback callback) {
    return d_core->enqueueRead(numBytes, std::move(callback), false);
}

int Channel::timedReadNeeded(int numBytes, const qors::TimeInterval&, ReadCallback callback) {
    return d_core->enqueueRead(numBytes, std::move(callback), true);
}

void Channel::setReadOnlyNeeded(bool isReadOnlyNeeded) {
    LockGuard guard(d_core->d_mutex);
    d_core->d_isReadOnlyNeeded = isReadOnlyNeeded;
}

void Channel::cancelRead() { d_core->cancelReads(RESULT_CANCELED); }

int Channel::write(const qenbb::Blob& data, int highWaterMark) {
    return d_core->write(
        data.length(), highWaterMark,
        [&](qavso::StreamSocket* socket) {
            qavso::ConstBuffer buffers[MAX_WRITE_BUFFERS];
            return socket->writev(buffers, gather(buffers, data));
        },
        [&](qenbb::Blob* outgoing, int offset) { BlobUtil::append(outgoing, data, offset, data.length() - offset); });
}

int Channel::writeRaw(const char* data, int length, int highWaterMark) {
    return d_core->write(
        length, highWaterMark, [&](qavso::StreamSocket* socket) { return socket->write(data, size_t(length)); },
        [&](qenbb::Blob* outgoing, int offset) { BlobUtil::append(outgoing, data, offset, length - offset); });
}

void Channel::close() { d_core->close(RESULT_CLOSED); }

std::unique_ptr<qavso::StreamSocket> Channel::release() {
    std::unique_ptr<qavso::StreamSocket> socket = d_core->takeSocket();
    if (socket) d_core->cancelReads(RESULT_CLOSED);
    return socket;
}

int Channel::setSocketOption(int option, int level, int value) {
    LockGuard guard(d_core->d_mutex);
    return d_core->d_socket ? d_core->d_socket->setOption(level, option, value) : -1;
}

qavso::IPv4Address Channel::localAddress() const { return d_core->d_localAddress; }
qavso::IPv4Address Channel::peerAddress() const { return d_core->d_peerAddress; }
int Channel::numReadCalls() const { return d_core->d_numReadCalls; }
int Channel::numBytesRead() const { return d_core->d_numBytesRead; }
int Channel::numWriteCalls() const { return d_core->d_numWriteCalls; }
int Channel::numBytesWritten() const { return d_core->d_numBytesWritten; }

}  // namespace Tarnwell::apiso
