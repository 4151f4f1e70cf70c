#include "qavmt_channel.h"

#include <algorithm>

#include "qormt_afterunlocking.h"
#include "qormt_spinninglockguard.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {
namespace {

using qavso::SocketEventType;
using qavso::SocketStatus;

// A busy connection leaves the thread to the others after so many calls of the system.
constexpr int MAX_ROUNDS = 16;

constexpr int MAX_READ_BUFFERS = 32, MAX_WRITE_BUFFERS = 64;

// Enough for all that a socket holds.
constexpr int MAX_LAST_READS = 1000;

// A caller writes by itself when the last write is so old. Messages that come faster are gathered.
constexpr int64_t IDLE_TIME_NS = 20'000;

}  // namespace

Channel::Channel(std::unique_ptr<qavso::StreamSocket> socket, const Settings& settings,
                 const ChannelPoolConfiguration& configuration, qenbb::BlobBufferFactory* readBuffers,
                 TcpTimerEventManager* manager, Owner* owner)
    : d_socket(std::move(socket)),
      d_settings(settings),
      d_readDataPolicy(configuration.readDataPolicy),
      d_readBuffers(readBuffers),
      d_manager(manager),
      d_owner(owner),
      d_creationTime(qors::SystemTime::nowRealtimeClock()),
      d_numNeeded(std::max(configuration.minIncomingMessageSize, 1)),
      d_lowWater(configuration.writeQueueLowWater),
      d_highWater(configuration.writeQueueHighWater) {
    if (configuration.readTimeout > 0) d_readTimeout.setSecondsFromDouble(configuration.readTimeout);
    d_socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
    qavso::SocketImpUtil::setCloseOnExec(d_socket->handle(), 1);
    d_socket->peerAddress(&d_peerAddress);
    d_socket->localAddress(&d_localAddress);
}

TcpTimerEventManager::Callback Channel::bind(void (Channel::*function)()) {
    return [self = shared_from_this(), function] { (self.get()->*function)(); };
}

TcpTimerEventManager::Callback Channel::bindEvent(int event) {
    return [self = shared_from_this(), event] {
        if (!self->d_isDown) self->raise(event);
    };
}

// For what somebody relies on once he has written or closed. Where there is no memory for the job, the connection ends
// instead: the channel's thread finds that out by reading, and then closes the channel itself.
bool Channel::post(TcpTimerEventManager::Callback job) noexcept {
    try {
        execute(std::move(job));
        return true;
    } catch (const std::bad_alloc&) {
        qavso::SocketImpUtil::shutdown(d_socket->handle(), SHUT_RD);
        return false;
    }
}

void Channel::start(bool enableRead) {
    execute(bindEvent(ChannelEvents::CHANNEL_UP));
    if (enableRead) this->enableRead();
}

// ---- Reading

void Channel::enableRead() {
    if (!isClosed(RECEIVE_CLOSED)) execute(bind(&Channel::startReading));
}

void Channel::disableRead() {
    if (d_manager->isDispatcherThread()) return stopReading();
    if (!isClosed()) post(&Channel::stopReading);
}

void Channel::startReading() {
    if (isClosed(RECEIVE_CLOSED)) return;
    if (!d_isReadEnabled) {
        if (d_manager->registerSocketEvent(d_socket->handle(), SocketEventType::READ, bind(&Channel::readPass)) != 0) {
            shutdown(RECEIVE);
            return;
        }
        d_isReadEnabled = true;
        raise(ChannelEvents::AUTO_READ_ENABLED);
        setReadTimer();
    }
    if (isReading()) deliver();
    readPass();  // the socket may hold bytes that its descriptor doesn't tell of
}

void Channel::stopReading() {
    stopWaitingForReading();
    postEvent(ChannelEvents::AUTO_READ_DISABLED);  // after the callback that may run now
}

void Channel::stopWaitingForReading() {
    d_isReadEnabled = false;
    d_manager->deregisterSocketEvent(d_socket->handle(), SocketEventType::READ);
    d_manager->deregisterTimer(std::exchange(d_readTimer, 0));
    if (std::exchange(d_writesAfterReading, false)) waitForWriting();
}

void Channel::readPass() {
    const int64_t numReadBefore = d_numBytesRead;
    int numRounds = 0;
    while (numRounds < MAX_ROUNDS && isReading() && readSome()) ++numRounds;
    if (numRounds == MAX_ROUNDS && !std::exchange(d_isReadPassPosted, true)) post(&Channel::resumeReadPass);
    if (d_numBytesRead != numReadBefore) setReadTimer();
    if (std::exchange(d_writesAfterReading, false)) writePass();
}

void Channel::resumeReadPass() {
    d_isReadPassPosted = false;
    readPass();
}

// Reads once, and delivers. Whether to read again without waiting.
bool Channel::readSome() {
    qavso::MutableBuffer buffers[MAX_READ_BUFFERS];
    const int count = prepareRead(std::span(buffers).first(d_numReadBuffers));
    const int length = count > 0 ? d_socket->readv(buffers, count) : SocketStatus::LOCAL_FAILURE;
    if (length < 0) {
        if (length != SocketStatus::INTERRUPTED && length != SocketStatus::WOULD_BLOCK) shutdown(RECEIVE);
        return length == SocketStatus::INTERRUPTED;
    }
    d_numBytesRead += length;
    d_data.setLength(d_data.length() + length);
    deliver();

    const int capacity = static_cast<int>(qavso::IoVecUtil::length(buffers, count));
    if (length == capacity) {
        d_numReadBuffers = std::min(2 * d_numReadBuffers, MAX_READ_BUFFERS);
    } else if (length < capacity / 4) {
        d_numReadBuffers = std::max(d_numReadBuffers - 1, 1);
    }
    return d_socket->hasOwnBuffer() || (length == capacity && d_readDataPolicy == ReadDataPolicy::GREEDY);
}

// Points the buffers at the room behind the data, and returns their number: none when no blob can hold more.
int Channel::prepareRead(std::span<qavso::MutableBuffer> buffers) {
    size_t count = 0;
    if (const std::span<char> room = d_data.room(); !room.empty()) buffers[count++] = {room.data(), room.size()};
    int next = d_data.numDataBuffers();
    for (; count < buffers.size(); ++next) {
        if (next == d_data.numBuffers()) {
            qenbb::BlobBuffer fresh;
            d_readBuffers->allocate(&fresh);
            if (fresh.size() > INT_MAX - d_data.totalSize()) break;
            d_data.appendBuffer(std::move(fresh));
        }
        const qenbb::BlobBuffer& buffer = d_data.buffer(next);
        buffers[count++] = {buffer.data(), static_cast<size_t>(buffer.size())};
    }
    d_data.removeBuffers(next, d_data.numBuffers() - next);
    return static_cast<int>(count);
}

void Channel::deliver() {
    if (d_data.length() < d_numNeeded) return;
    d_numNeeded = 1;
    d_owner->onChannelData(*this, &d_data);
}

// The peer may have ended behind a burst of its own, and a write be the first to notice.
void Channel::readLast() {
    int64_t numReadBefore = -1;
    for (int i = 0; i < MAX_LAST_READS && d_isReadEnabled && d_numBytesRead != numReadBefore; ++i) {
        numReadBefore = d_numBytesRead;
        (void)readSome();
    }
}

void Channel::setReadTimer() {
    if (d_readTimeout == qors::TimeInterval() || !isReading()) return;
    const qors::TimeInterval deadline = qors::SystemTime::nowRealtimeClock() + d_readTimeout;
    if (d_manager->rescheduleTimer(d_readTimer, deadline) == 0) return;
    d_readTimer = d_manager->registerTimer(deadline, bind(&Channel::handleReadTimeout));
}

void Channel::handleReadTimeout() {
    d_readTimer = 0;
    if (!isReading()) return;
    raise(ChannelEvents::READ_TIMEOUT);
    setReadTimer();
}

// ---- Writing

int Channel::write(const FramedBlob& data, int highWaterMark) {
    qormt::SpinningLockGuard lock(d_mutex);
    if (isClosed(SEND_CLOSED)) return NOT_OPEN;
    if (d_closesWhenSent) return CLOSING;
    if (data.length() == 0) return 0;
    d_numBytesRequested += data.length();
    if (d_queueSize > std::min(highWaterMark, d_highWater)) {
        reportFull();
        return highWaterMark <= d_highWater ? ABOVE_MARK : QUEUE_FULL;
    }
    const bool isAlone = d_writer == Writer::NOBODY && qors::TimeUtil::getTimer() - d_lastWriteTimeNs >= IDLE_TIME_NS &&
                         (!d_settings.alwaysEnqueue || d_manager->isDispatcherThread());
    (isAlone ? d_current : d_waiting).append(data);  // before anything changes: memory may run out
    d_maxQueueSize = std::max(d_maxQueueSize, d_queueSize);
    d_queueSize += data.length();
    for (int loss = 0; loss <= int(data.loss); ++loss) d_outputEnds[loss] = {d_numBytesWritten + d_queueSize, {}};
    if (d_writer != Writer::NOBODY) return 0;
    d_writer = isAlone ? Writer::CALLER : Writer::MANAGER;
    lock.unlock();
    const auto send = isAlone ? &Channel::writeDirectly : &Channel::callManager;
    const bool isLeft =
        qormt::AfterUnlocking::leave([self = shared_from_this(), send] { (void)(self.get()->*send)(); });
    return isLeft ? 0 : (this->*send)();
}

// One try; what is left is for the channel's thread.
int Channel::writeDirectly() {
    const int result = sendCurrent();
    const bool hasFailed = result < 0 && result != SocketStatus::WOULD_BLOCK;

    qormt::LockGuard lock(d_mutex);
    d_hasCallerWritten.signal();
    countWritten(std::max(result, 0));
    if (hasFailed) closeAfterFailedWrite();
    if (d_queueSize == 0) {
        becomeIdle();
        return 0;
    }
    d_writer = Writer::MANAGER;
    lock.unlock();
    if (!isClosed()) post(&Channel::writePass);
    return hasFailed ? CLOSING : 0;
}

int Channel::callManager() {
    post(&Channel::writePass);
    return 0;
}

// What keeps a pass going is either the socket's event or a posted job, never both.
void Channel::writePass() {
    if (isClosed()) return;
    for (int round = 0; round < MAX_ROUNDS; ++round) {
        if (d_current.isEmpty() && !takeWaiting()) return stopWaitingForWriting();
        const int length = writeSome();
        if (length == SocketStatus::WOULD_BLOCK) return waitForWriting();
        if (length < 0) {
            stopWaitingForWriting();
            qormt::LockGuard lock(d_mutex);
            const bool wasOpen = closeAfterFailedWrite();
            lock.unlock();
            if (!wasOpen) raise(ChannelEvents::MESSAGE_DISCARDED);
            return;
        }
    }
    if (!d_isWriteRegistered) post(&Channel::writePass);
}

int Channel::writeSome() {
    const int length = sendCurrent();
    if (length <= 0) return length;
    const qormt::SpinningLockGuard lock(d_mutex);
    countWritten(length);
    return length;
}

// Sends what the socket takes of the current queue at one go. Returns the number of bytes, or a SocketStatus.
int Channel::sendCurrent() {
    qavso::ConstBuffer buffers[MAX_WRITE_BUFFERS];
    const int count = d_current.gather(buffers);
    int length = SocketStatus::INTERRUPTED;
    while (length == SocketStatus::INTERRUPTED) length = d_socket->writev(buffers, count);
    if (length > 0) d_current.consume(length);
    return length;
}

// Whether there is more to send. Otherwise the caller is the writer no longer.
bool Channel::takeWaiting() {
    const qormt::SpinningLockGuard lock(d_mutex);
    if (d_waiting.isEmpty()) {
        becomeIdle();
        return false;
    }
    std::swap(d_current, d_waiting);
    return true;
}

void Channel::countWritten(int length) {
    d_numBytesWritten += length;
    d_numBytesSent = d_socket->numBytesSent();
    for (Place& place : d_outputEnds) locate(&place);
    d_queueSize -= length;
    d_lastWriteTimeNs = qors::TimeUtil::getTimer();
    reportLowWater();
}

Channel::Place Channel::outputEnd(Loss loss) const {
    const qormt::LockGuard lock(d_mutex);
    return d_outputEnds[int(loss)];
}

bool Channel::isSent(Place* place) const {
    const qormt::LockGuard lock(d_mutex);
    return locate(place);
}

// The last bytes before the place may share a record with some behind it: then they need these, too.
bool Channel::locate(Place* place) const {
    if (!place->socketEnd && d_numBytesWritten >= place->end) {
        place->socketEnd = d_numBytesSent - (d_socket->hasOwnBuffer() ? 0 : d_numBytesWritten - place->end);
    }
    return place->socketEnd.has_value();
}

bool Channel::hasArrived(Place* place) const {
    if (!isSent(place)) return false;
    const int64_t numSent = d_socket->numBytesSent();  // first, as there may be more at any moment
    int numUnacknowledged = 0;
    (void)qavso::SocketImpUtil::getNumBytesUnacknowledged(&numUnacknowledged, d_socket->handle());
    return numSent - numUnacknowledged >= *place->socketEnd;
}

void Channel::becomeIdle() {
    d_writer = Writer::NOBODY;
    if (d_closesWhenSent) close(SEND_CLOSED);
}

void Channel::waitForWriting() {
    d_writesAfterReading = isReading() && d_socket->writesAfterReading();
    if (d_writesAfterReading) return stopWaitingForWriting();  // there is room: it would be ready all the time
    if (d_isWriteRegistered) return;
    d_isWriteRegistered =
        d_manager->registerSocketEvent(d_socket->handle(), SocketEventType::WRITE, bind(&Channel::writePass)) == 0;
    if (!d_isWriteRegistered) shutdown(SEND);
}

void Channel::stopWaitingForWriting() {
    if (!std::exchange(d_isWriteRegistered, false)) return;
    d_manager->deregisterSocketEvent(d_socket->handle(), SocketEventType::WRITE);
}

void Channel::reportFull() {
    if (!std::exchange(d_isFull, true)) postEvent(ChannelEvents::SEND_BUFFER_FULL);
}

void Channel::reportLowWater() {
    if (!d_isFull || d_queueSize > d_lowWater) return;
    d_isFull = false;
    postEvent(ChannelEvents::WRITE_QUEUE_LOWWATER);
}

void Channel::setWriteQueueWatermarks(std::optional<int> lowWater, std::optional<int> highWater) {
    const qormt::LockGuard lock(d_mutex);
    if (isClosed()) return;
    d_lowWater = lowWater.value_or(d_lowWater);
    d_highWater = highWater.value_or(d_highWater);
    if (highWater && d_queueSize >= d_highWater) reportFull();
    reportLowWater();
}

// ---- Closing

int Channel::shutdown(int kind) {
    const qormt::LockGuard lock(d_mutex);
    if (kind == GRACEFUL && d_queueSize > 0) d_closesWhenSent = true;
    const bool keepsSending = kind == RECEIVE || (kind == GRACEFUL && d_closesWhenSent);
    return close(keepsSending ? RECEIVE_CLOSED : kind == SEND ? SEND_CLOSED : CLOSED) ? 0 : 1;
}

// Whether that was open. Whoever finds the channel closed under the mutex knows that its last events are posted.
bool Channel::close(int directions) {
    if (!d_settings.allowHalfOpenConnections) directions = CLOSED;
    const int closedNow = directions & ~d_shutdownState.fetch_or(directions);
    if (!closedNow) return false;
    if (d_settings.allowHalfOpenConnections) {
        if (closedNow & RECEIVE_CLOSED) post(&Channel::handleReadClosed);
        if (closedNow & SEND_CLOSED) postEvent(ChannelEvents::CHANNEL_WRITE_CLOSED);
    }
    if (isClosed() && !post(&Channel::handleDown)) d_shutdownState &= ~closedNow;
    return true;
}

// What the peer had sent still goes to the owner.
bool Channel::closeAfterFailedWrite() {
    if (!isClosed(RECEIVE_CLOSED)) post(&Channel::readLast);
    return close(SEND_CLOSED);
}

void Channel::handleReadClosed() {
    stopWaitingForReading();
    raise(ChannelEvents::CHANNEL_READ_CLOSED);
}

void Channel::handleDown() {
    {
        // A direct write is one call of the system, which doesn't wait.
        const qormt::LockGuard lock(d_mutex);
        while (d_writer == Writer::CALLER) d_hasCallerWritten.wait(d_mutex);
    }
    // A burst before the end isn't held back: what the socket still takes without waiting goes out.
    while (!d_current.isEmpty() || takeWaiting()) {
        if (writeSome() <= 0) {
            raise(ChannelEvents::MESSAGE_DISCARDED);
            break;
        }
    }
    stopWaitingForReading();
    d_manager->deregisterSocket(d_socket->handle());
    d_isDown = true;
    raise(ChannelEvents::CHANNEL_DOWN);
}

// ---- Statistics

int64_t Channel::numBytesRequestedToBeWritten() const {
    const qormt::LockGuard lock(d_mutex);
    return d_numBytesRequested;
}

int64_t Channel::writeQueueSize() const {
    const qormt::LockGuard lock(d_mutex);
    return d_queueSize;
}

int64_t Channel::recordedMaxWriteQueueSize() const {
    const qormt::LockGuard lock(d_mutex);
    return d_maxQueueSize;
}

void Channel::resetRecordedMaxWriteQueueSize() {
    const qormt::LockGuard lock(d_mutex);
    d_maxQueueSize = d_queueSize;
}

}  // namespace Tarnwell::qavmt
