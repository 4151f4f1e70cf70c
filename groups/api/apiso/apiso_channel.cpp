/*
 * Reads and writes one non-blocking stream socket for callers on several threads, while an event
 * manager's thread does the waiting. A read is queued, and serveReads alternates between handing
 * received bytes to the first request and reading more from the socket. A write goes straight to
 * the socket while nothing is queued; writeQueued sends later what the socket didn't take. Both
 * loops then match the watched events to the work that is left. The state sits in a Core behind
 * one mutex, which is released for callbacks, and posted jobs share the Core, so it can outlive
 * its Channel.
 */
#include "apiso_channel.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <deque>

#include "qenbb_blobutil.h"
#include "qors_assert.h"
#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("apiso.Channel");
constinit qutl::CategoryHolder s_writeCategory;
// Messages about queued writes and about the end of watching for WRITE go here, so they can be
// filtered apart from the rest.
constexpr qutl::CategoryScope WRITE_CATEGORY{s_writeCategory, "apiso.Channel.writeCallback"};

using qavso::IoVecUtil;
using qavso::SocketEventType;
using qavso::SocketStatus;
using qenbb::BlobUtil;
using qormt::LockGuard;

// Length of the array on the stack for one writev. What a call doesn't send stays queued, since
// only the returned count is erased.
constexpr int MAX_WRITE_BUFFERS = 64;

// A peer that never stops talking leaves the thread to the others after so many reads and callbacks.
constexpr int MAX_ROUNDS = 64;

// The two statuses left out are worth another try, at once or after an event. The end of the
// stream does count as a failure, so serveReads closes the channel on it.
bool isFailure(int result) {
    return result < 0 && result != SocketStatus::WOULD_BLOCK && result != SocketStatus::INTERRUPTED;
}

struct PlainDialect final : Channel::Dialect {
    // Only a dead connection met while writing a blob is told to the caller. writeRaw gets 0 for
    // the same status and learns of it from a later e_CLOSED.
    int failWrite(bool isRaw, int status) const override {
        if (isRaw || status != SocketStatus::CONNECTION_DEAD) return 0;
        ZRK_LOG(INFO) << "Failed to write to socket buffer, rc from qavso_SocketImpUtil::writev = " << status
                      << ". Return to caller instead of enqueue write.";
        return Channel::e_CONNECTION_DEAD;
    }

    void logMade(const Channel* channel, int) const override {
        ZRK_LOG(DEBUG) << "Allocated channel at " << static_cast<const void*>(channel);
    }
    void logDestroying(const Channel* channel) const override {
        ZRK_LOG(TRACE) << "Deallocating channel at " << static_cast<const void*>(channel);
    }
    void logReadRequest(int numBytes, bool isClosed, int) const override {
        ZRK_LOG(TRACE) << "enqueueRead for " << numBytes << " bytes, status = " << (isClosed ? "closed" : "open");
    }
    // The text can say d_closed = 0 as a constant, because watchSocket gets this far only while
    // the core holds its socket.
    void logWatch(int handle, SocketEventType::Enum type, bool isWatched, int) const override {
        const bool isWrite = type == SocketEventType::WRITE;
        ZRK_LOG_TO(isWrite && !isWatched ? WRITE_CATEGORY : zrkLogScope, TRACE)
            << (isWatched ? "register socket " : "de-register socket ") << handle << " for "
            << (isWrite ? "WRITE" : "READ") << ", d_closed = 0";
    }
    void logRead(int handle, int, int result, int error, int) const override {
        ZRK_LOG(TRACE) << "read(" << handle << ") = " << (result == SocketStatus::END_OF_FILE ? 0 : result)
                       << ", errorCode = " << error;
    }
    void logCallback(int numPending) const override {
        ZRK_LOG(TRACE) << "calling readCallback with data of length " << numPending;
    }
    void logAnswer(int, int numConsumed, int numNeeded) const override {
        ZRK_LOG(TRACE) << "callback returned: nConsumed = " << numConsumed << " nNeeded = " << numNeeded;
    }
    // The offset is a constant 0 too: bytes that were sent are erased from the front of the queue,
    // so each writev starts at its beginning.
    void logQueuedWrite(int handle, int, int length, int result) const override {
        ZRK_LOG_TO(WRITE_CATEGORY, DEBUG)
            << "socket(" << handle << ")->writev(" << length << ") = " << result << " offset = 0";
    }
    void logClose(int handle, bool wasWatched, bool isReleased) const override {
        ZRK_LOG(TRACE) << "processClose for handle " << handle << " deregister=" << int{wasWatched}
                       << " closeSocket=" << int{!isReleased};
    }
};
// Has static storage, since a Core keeps a reference to its dialect and may outlive the Channel.
constexpr PlainDialect PLAIN;

}  // namespace

struct Channel::Core : std::enable_shared_from_this<Core> {
    struct ReadRequest {
        ReadCallback callback;
        // Counts the unconsumed bytes that must be there in total, not those still to come. A
        // callback that gets 10 bytes, consumes 4 and needs 8 is called again once 2 more have
        // joined the 6 that are left.
        int numNeeded;
        bool isOnlyNeeded;
    };

    // d_handle is declared before d_socket, so the handle is read before the socket is moved away.
    // Keep the members in that order.
    Core(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings, const Dialect& dialect)
        : d_settings(settings),
          d_dialect(dialect),
          d_handle(socket->handle()),
          d_received(settings.blobBufferFactory),
          d_outgoing(settings.blobBufferFactory),
          d_socket(std::move(socket)) {
        // Reads and writes run under the mutex, so a socket that blocks would hold up everyone who
        // waits for it.
        d_socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
        // Asked once, so that the addresses can be had without the lock and after the socket is
        // gone.
        if (d_socket->localAddress(&d_localAddress) != 0) d_localAddress = {};
        if (d_socket->peerAddress(&d_peerAddress) != 0) d_peerAddress = {};
    }

    int enqueueRead(int numBytes, ReadCallback callback, bool isOnlyNeeded) {
        QORS_ASSERT_OPT(numBytes > 0);
        LockGuard guard(d_mutex);
        d_dialect.logReadRequest(numBytes, !d_socket, d_received.length());
        if (!d_socket) return e_CLOSED;
        d_requests.push_back({std::move(callback), numBytes, isOnlyNeeded});
        // A running serveReads looks at the queue again before it stops, and an earlier request
        // already has a job or a registration on its way. Only the first request of an idle queue
        // needs a job.
        const bool isServed = d_isServing || d_requests.size() > 1;
        guard.unlock();
        if (!isServed) post(&Core::serveReads);
        return 0;
    }

    void post(void (Core::*function)()) { d_settings.eventManager->execute(bind(function)); }

    // The shared pointer keeps the core alive for as long as the job or registration exists. It
    // can't be made in the constructor, where no shared_ptr owns the core yet.
    qavmt::TcpTimerEventManager::Callback bind(void (Core::*function)()) {
        return [core = shared_from_this(), function] { (core.get()->*function)(); };
    }

    // ---- Reading, on the event manager's thread

    // Calls back as long as there is enough data, and reads as long as there isn't. Data may also wait inside the
    // socket, so reading comes before waiting.
    void serveReads() {
        LockGuard guard(d_mutex);
        // Callbacks run without the lock, so a second call can get here meanwhile. It leaves, and
        // the running loop serves what was added.
        if (d_isServing) return;
        d_isServing = true;
        int numRounds = 0;
        // The count goes up only while there is a socket and a request, so it reaches 65 only when
        // the limit is what ended the loop.
        while (d_socket && !d_requests.empty() && ++numRounds <= MAX_ROUNDS) {
            if (d_received.length() >= d_requests.front().numNeeded) {
                ReadRequest request = std::move(d_requests.front());
                d_requests.pop_front();
                serve(std::move(request), &guard);
                continue;
            }
            const int result = readSome();
            if (result == SocketStatus::WOULD_BLOCK) break;
            // Bytes that arrived lead to another look at the first request; an interrupted read is
            // simply tried again.
            if (!isFailure(result)) continue;
            // close takes the mutex itself. Afterwards there is no socket, which ends the loop.
            guard.unlock();
            close(RESULT_CLOSED);
            guard.lock();
        }
        d_isServing = false;
        const bool isWatched = watchSocket();
        guard.unlock();
        // Without a registration nothing would wake the waiting requests, so they are ended
        // instead.
        if (!isWatched) return close(RESULT_CLOSED);
        // A registration isn't enough here: bytes that already sit in d_received raise no event on
        // the socket.
        if (numRounds > MAX_ROUNDS) post(&Core::serveReads);
    }

    // Enters and leaves with the lock held, but gives it up for the callback. The request is out
    // of the queue by then, so cancelReads can't find it; the change of d_numCancels tells that it
    // was canceled meanwhile.
    void serve(ReadRequest request, LockGuard* guard) REQUIRES(d_mutex) NO_THREAD_SAFETY_ANALYSIS {
        const int numCancels = d_numCancels;
        const qenbb::Blob data = d_received;
        guard->unlock();

        int numConsumed = 0, numNeeded = 0;
        d_dialect.logCallback(data.length());
        request.callback(RESULT_SUCCESS, &numConsumed, &numNeeded, data);
        d_dialect.logAnswer(d_handle, numConsumed, numNeeded);
        QORS_ASSERT_OPT(0 <= numConsumed && numConsumed <= data.length());
        QORS_ASSERT_OPT(0 <= numNeeded);

        guard->lock();
        // The callback may have kept the data, capacity included: its last buffer isn't written any more.
        d_received.trimLastDataBuffer();
        // With the spare capacity gone, the total size equals the length, and the next readSome
        // starts a new buffer.
        d_received.removeUnusedBuffers();
        BlobUtil::erase(&d_received, 0, numConsumed);
        // The request returns to the front, so later ones can't overtake it. A close on another
        // thread has either raised the count by now or will still find the request in the queue.
        if (numNeeded > 0 && numCancels == d_numCancels) {
            request.numNeeded = numNeeded;
            d_requests.push_front(std::move(request));
            return;
        }
        guard->unlock();
        if (numNeeded > 0) end(&request, RESULT_CANCELED);
        // Destroys the callback while the lock is off, as the destructors of what it captured may
        // call the channel.
        request = {};
        guard->lock();
    }

    // Needs a socket and a first request that lacks bytes, which makes the room below positive.
    // One call fills at most the rest of one buffer.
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
        // With 24 bytes needed and 10 received, at most 14 are read; what follows them stays in
        // the socket for its next owner.
        if (d_isReadOnlyNeeded || request.isOnlyNeeded) room = std::min(room, request.numNeeded - oldLength);

        const int result = d_socket->read(d_received.buffer(index).data() + offset, size_t(room));
        // Taken at once, before another call can change errno.
        const int error = result < SocketStatus::END_OF_FILE ? errno : 0;
        // When nothing was read the length stays as it was, and a buffer just added serves the
        // next attempt.
        if (result > 0) {
            d_received.setLength(oldLength + result);
            ++d_numReadCalls;
            d_numBytesRead += result;
        }
        d_dialect.logRead(d_handle, room, result, error, d_received.length());
        return result;
    }

    // The last call of a request: it gets an empty blob, and the counts it sets are ignored. Call
    // it without the lock.
    static void end(ReadRequest* request, int result) {
        int numConsumed = 0, numNeeded = 0;
        request->callback(result, &numConsumed, &numNeeded, qenbb::Blob());
    }

    void cancelReads(int result) {
        LockGuard guard(d_mutex);
        // Reaches the request whose callback is running, which isn't in the queue.
        ++d_numCancels;
        // The queue is emptied before the callbacks run, so a read that one of them starts is not
        // canceled along with the old ones.
        std::deque<ReadRequest> requests = std::exchange(d_requests, {});
        guard.unlock();
        for (ReadRequest& request : requests) end(&request, result);
    }

    // ---- Writing

    template <class WriteNow, class Enqueue>
    int write(int length, int highWaterMark, bool isRaw, WriteNow writeNow, Enqueue enqueue) {
        // Holds the lock from the checks to the queueing, so messages of several threads don't
        // mix. writeNow tries the socket, and enqueue appends what is left from an offset on.
        QORS_ASSERT_OPT(length > 0);
        LockGuard guard(d_mutex);
        if (!d_socket) return e_CLOSED;
        // The mark is compared with what already waits, without the new bytes. A mark of 0 thus
        // accepts a write only when the queue is empty.
        if (highWaterMark < d_outgoing.length()) return e_ABOVE_MARK;
        // Subtracting avoids the overflow that adding two large lengths could cause. The whole
        // message must fit, even if the socket would take part of it at once.
        if (length > d_settings.maxOutgoingBytes - d_outgoing.length()) return e_QUEUE_FULL;

        // Writing directly past queued bytes would put them out of order.
        const bool isFirst = d_outgoing.length() == 0;
        int numWritten = 0;
        if (isFirst) {
            numWritten = writeNow(d_socket.get());
            if (isFailure(numWritten)) {
                if (const int result = d_dialect.failWrite(isRaw, numWritten)) return result;
            }
            // A status becomes 0, so the whole message is queued. If the socket took 30 of 100
            // bytes, the other 70 are queued from offset 30.
            numWritten = std::max(numWritten, 0);
            countWritten(numWritten);
            if (numWritten == length) return 0;
        }
        enqueue(&d_outgoing, numWritten);
        guard.unlock();
        // A queue that wasn't empty already has its job or its registration for WRITE.
        if (isFirst) post(&Core::writeQueued);
        return 0;
    }

    void countWritten(int numBytes) {
        if (numBytes <= 0) return;
        ++d_numWriteCalls;
        d_numBytesWritten += numBytes;
    }

    // Runs as the job after a first queued write and as the handler of WRITE events. It sends
    // until the queue is empty or the socket takes no more.
    void writeQueued() {
        LockGuard guard(d_mutex);
        int result = 0;
        while (d_socket && d_outgoing.length() > 0 && (result >= 0 || result == SocketStatus::INTERRUPTED)) {
            qavso::ConstBuffer buffers[MAX_WRITE_BUFFERS];
            const int count = IoVecUtil::loadFromBlob(buffers, d_outgoing);
            result = d_socket->writev(buffers, count);
            d_dialect.logQueuedWrite(d_handle, count, int(IoVecUtil::length(buffers, count)), result);
            countWritten(result);
            BlobUtil::erase(&d_outgoing, 0, std::max(result, 0));
        }
        // Watches for WRITE while bytes are left and stops when there are none; an idle socket
        // that stays writable would otherwise wake the thread again and again.
        if (!isFailure(result) && watchSocket()) return;
        guard.unlock();
        close(RESULT_CLOSED);
    }

    // ---- The socket

    // On the event manager's thread, where registrations act at once. False when the system refuses.
    bool watchSocket() REQUIRES(d_mutex) {
        // With no request waiting READ isn't watched, so the peer's bytes stay in the socket.
        return !d_socket ||
               (watch(SocketEventType::READ, !d_requests.empty(), &d_isReadWatched, &Core::serveReads) &&
                watch(SocketEventType::WRITE, d_outgoing.length() > 0, &d_isWriteWatched, &Core::writeQueued));
    }

    // Calls the event manager only on a change. A refused registration leaves the flag false, and
    // deregistering counts as a success.
    bool watch(SocketEventType::Enum type, bool isWanted, bool* isWatched, void (Core::*handler)()) REQUIRES(d_mutex) {
        if (isWanted == *isWatched) return true;
        int result = 0;
        if (isWanted) {
            result = d_settings.eventManager->registerSocketEvent(d_handle, type, bind(handler));
        } else {
            d_settings.eventManager->deregisterSocketEvent(d_handle, type);
        }
        d_dialect.logWatch(d_handle, type, isWanted, result);
        *isWatched = isWanted && result == 0;
        return result == 0;
    }

    // Whoever comes first gets the socket and others get null, so close, release and the
    // destructor may meet. From here on the core counts as closed.
    std::unique_ptr<qavso::StreamSocket> takeSocket(bool isReleased) {
        LockGuard guard(d_mutex);
        std::unique_ptr<qavso::StreamSocket> socket = std::move(d_socket);
        const bool isWatched = d_isReadWatched || d_isWriteWatched;
        guard.unlock();
        if (!socket) return nullptr;
        d_dialect.logClose(d_handle, isWatched, isReleased);
        if (isWatched) d_settings.eventManager->deregisterSocket(d_handle);
        return socket;
    }

    // Reads end with this result.
    void close(int result) {
        // A shared_ptr keeps the lambda below copyable.
        std::shared_ptr<qavso::StreamSocket> socket = takeSocket(false);
        if (!socket) return;
        // The socket is already gone, so a callback that asks for another read gets e_CLOSED.
        cancelReads(result);
        // The event manager lets go of the socket before it is closed. The job owns it, also if it never runs.
        qavmt::TcpTimerEventManager* const eventManager = d_settings.eventManager;
        // On the dispatcher's thread the deregistration has taken effect, and a disabled manager
        // would not run the job. In both cases the socket closes on return.
        if (!eventManager->isDispatcherThread() && eventManager->isEnabled()) {
            eventManager->execute([socket = std::move(socket)] {});
        }
    }

    const Settings d_settings;
    const Dialect& d_dialect;
    const int d_handle;
    qavso::IPv4Address d_localAddress, d_peerAddress;

    qormt::Mutex d_mutex;  // no callback under it
    std::deque<ReadRequest> d_requests GUARDED_BY(d_mutex);
    qenbb::Blob d_received GUARDED_BY(d_mutex);  // and not consumed yet
    qenbb::Blob d_outgoing GUARDED_BY(d_mutex);
    std::unique_ptr<qavso::StreamSocket> d_socket GUARDED_BY(d_mutex);  // none once closed
    // Stays true while a callback runs without the lock.
    bool d_isServing GUARDED_BY(d_mutex) = false;
    bool d_isReadOnlyNeeded GUARDED_BY(d_mutex) = false;
    bool d_isReadWatched GUARDED_BY(d_mutex) = false;
    bool d_isWriteWatched GUARDED_BY(d_mutex) = false;
    int d_numCancels GUARDED_BY(d_mutex) = 0;

    // Atomic, because the getters read them without the mutex.
    std::atomic<int> d_numReadCalls{0}, d_numBytesRead{0}, d_numWriteCalls{0}, d_numBytesWritten{0};
};

Channel::Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings)
    : Channel(std::move(socket), settings, PLAIN) {}

Channel::Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings, const Dialect& dialect)
    : d_core(std::make_shared<Core>(std::move(socket), settings, dialect)) {
    dialect.logMade(this, d_core->d_handle);
}

// In a callback of the channel, the job that is running still holds the core, so serve can finish
// on it.
Channel::~Channel() {
    d_core->d_dialect.logDestroying(this);
    d_core->close(RESULT_CANCELED);
    d_core->d_dialect.logDestroyed();
}

// With false a read may take in more than was asked for; the surplus waits in d_received for the
// next request.
int Channel::timedRead(int numBytes, const qors::TimeInterval&, ReadCallback callback) {
    return d_core->enqueueRead(numBytes, std::move(callback), false);
}

int Channel::timedReadNeeded(int numBytes, const qors::TimeInterval&, ReadCallback callback) {
    return d_core->enqueueRead(numBytes, std::move(callback), true);
}

// Works from the next readSome on. Bytes received earlier stay in d_received.
void Channel::setReadOnlyNeeded(bool isReadOnlyNeeded) {
    LockGuard guard(d_core->d_mutex);
    d_core->d_isReadOnlyNeeded = isReadOnlyNeeded;
}

void Channel::cancelRead() { d_core->cancelReads(RESULT_CANCELED); }

int Channel::write(const qenbb::Blob& data, int highWaterMark) {
    return d_core->write(
        data.length(), highWaterMark, false,
        [&](qavso::StreamSocket* socket) {
            qavso::ConstBuffer buffers[MAX_WRITE_BUFFERS];
            return socket->writev(buffers, IoVecUtil::loadFromBlob(buffers, data));
        },
        [&](qenbb::Blob* outgoing, int offset) { BlobUtil::append(outgoing, data, offset, data.length() - offset); });
}

int Channel::writeRaw(const char* data, int length, int highWaterMark) {
    return d_core->write(
        length, highWaterMark, true, [&](qavso::StreamSocket* socket) { return socket->write(data, size_t(length)); },
        [&](qenbb::Blob* outgoing, int offset) { BlobUtil::append(outgoing, data, offset, length - offset); });
}

void Channel::close() { d_core->close(RESULT_CLOSED); }

// Bytes in d_received don't go along with the socket. Whoever hands it on mid-stream has to limit
// the reads beforehand.
std::unique_ptr<qavso::StreamSocket> Channel::release() {
    std::unique_ptr<qavso::StreamSocket> socket = d_core->takeSocket(true);
    if (socket) d_core->cancelReads(RESULT_CLOSED);
    return socket;
}

// Takes the option before the level, while the socket's setOption wants the level first.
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
