#include "qavmt_channel.h"

#include <algorithm>

#include "qors_systemtime.h"

namespace Tarnwell::qavmt {
namespace {

using qavso::SocketEventType;
using qavso::SocketStatus;

// A busy connection leaves the thread to the others after so many calls of the system.
constexpr int MAX_ROUNDS = 16;

constexpr int64_t IDLE_NANOSECONDS = 20'000;

}  // namespace

void OutgoingBytes::append(const qenbb::Blob& data) {
    const int last = data.numDataBuffers() - 1;
    for (int i = 0; i < last; ++i) d_buffers.push_back(data.buffer(i));
    if (last >= 0) d_buffers.push_back(data.buffer(last).slice(0, data.lastDataBufferLength()));
}

int OutgoingBytes::gather(qavso::ConstBuffer* buffers, int maximum) const {
    const int count = static_cast<int>(std::min<size_t>(d_buffers.size() - d_first, maximum));
    for (int i = 0; i < count; ++i) {
        const qenbb::BlobBuffer& buffer = d_buffers[d_first + i];
        buffers[i] = {buffer.data(), static_cast<size_t>(buffer.size())};
    }
    if (count > 0) buffers[0] = {d_buffers[d_first].data() + d_offset, buffers[0].length - d_offset};
    return count;
}

void OutgoingBytes::consume(int length) {
    d_offset += length;
    while (d_first < d_buffers.size() && d_offset >= d_buffers[d_first].size()) {
        d_offset -= d_buffers[d_first].size();
        d_buffers[d_first++].reset();
    }
    if (!isEmpty()) return;
    d_buffers.clear();
    d_first = 0;
}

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
      d_lowWater(configuration.writeQueueLowWater),
      d_highWater(configuration.writeQueueHighWater) {
    if (configuration.readTimeout > 0) d_readTimeout.setSecondsFromDouble(configuration.readTimeout);
    d_socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
    qavso::SocketImpUtil::setCloseOnExec(d_socket->handle(), 1);
    d_socket->peerAddress(&d_peerAddress);
    d_socket->localAddress(&d_localAddress);
}

void Channel::post(void (Channel::*function)()) {
    d_manager->execute([self = shared_from_this(), function] { (self.get()->*function)(); });
}

void Channel::postEvent(int event) {
    d_manager->execute([self = shared_from_this(), event] {
        if (!self->d_isDown) self->raise(event);
    });
}

void Channel::start(bool enableRead) {
    postEvent(ChannelEvent::CHANNEL_UP);
    if (enableRead) this->enableRead();
}

void Channel::enableRead() { post(&Channel::startReading); }

void Channel::disableRead() {
    if (d_manager->isDispatcherThread()) {
        stopReading();
    } else {
        post(&Channel::stopReading);
    }
}

void Channel::startReading() {
    if (isClosed(RECEIVE_CLOSED)) return;
    if (!d_isReadEnabled) {
        const auto handler = [self = shared_from_this()] { self->readPass(); };
        if (d_manager->registerSocketEvent(d_socket->handle(), SocketEventType::READ, handler) != 0) {
            shutdown(RECEIVE);
            return;
        }
        d_isReadEnabled = true;
        raise(ChannelEvent::AUTO_READ_ENABLED);
        setReadTimer();
    }
    if (d_data.length() > 0) d_owner->onChannelData(*this, &d_data);
    readPass();  // the socket may hold bytes that its descriptor doesn't tell of
}

void Channel::stopReading() {
    d_manager->deregisterSocketEvent(d_socket->handle(), SocketEventType::READ);
    removeReadTimer();
    d_isReadEnabled = false;
    if (std::exchange(d_writesAfterReading, false)) waitForWriting();
    postEvent(ChannelEvent::AUTO_READ_DISABLED);  // after the callback that may run now
}

void Channel::readPass() {
    for (int round = 0; round < MAX_ROUNDS; ++round) {
        if (!d_isReadEnabled || isClosed(RECEIVE_CLOSED)) return;
        const int numBuffers = prepareRead();
        const int capacity = static_cast<int>(qavso::IoVecUtil::length(d_readVector.data(), numBuffers));
        const int length = d_socket->readv(d_readVector.data(), numBuffers);
        if (length == SocketStatus::INTERRUPTED) continue;
        if (length == SocketStatus::WOULD_BLOCK) {
            if (std::exchange(d_writesAfterReading, false)) writePass();
            return setReadTimer();
        }
        if (length < 0) {
            shutdown(RECEIVE);
            return;
        }
        d_numBytesRead += length;
        d_data.setLength(d_data.length() + length);
        d_owner->onChannelData(*this, &d_data);
        if (length == capacity) {
            d_numReadBuffers = std::min<int>(d_numReadBuffers + 1, d_readVector.size());
        } else if (length < capacity / 4) {
            d_numReadBuffers = (d_numReadBuffers + 1) / 2;
        }
        const bool mayHoldMore = length == capacity && d_readDataPolicy == ReadDataPolicy::GREEDY;
        if (!mayHoldMore && !d_socket->hasOwnBuffer()) return setReadTimer();
    }
    if (std::exchange(d_isReadPassPosted, true)) return;
    d_manager->execute([self = shared_from_this()] {
        self->d_isReadPassPosted = false;
        self->readPass();
    });
}

// Points the read vector at the room behind the data: as much as the connection has filled lately.
int Channel::prepareRead() {
    int count = 0;
    int next = d_data.numDataBuffers();
    if (next > 0) {
        const qenbb::BlobBuffer& last = d_data.buffer(next - 1);
        const int used = d_data.lastDataBufferLength();
        if (used < last.size()) d_readVector[count++] = {last.data() + used, static_cast<size_t>(last.size() - used)};
    }
    for (; count < d_numReadBuffers; ++next) {
        if (next == d_data.numBuffers()) {
            qenbb::BlobBuffer fresh;
            d_readBuffers->allocate(&fresh);
            d_data.appendBuffer(std::move(fresh));
        }
        const qenbb::BlobBuffer& buffer = d_data.buffer(next);
        d_readVector[count++] = {buffer.data(), static_cast<size_t>(buffer.size())};
    }
    d_data.removeBuffers(next, d_data.numBuffers() - next);
    return count;
}

void Channel::setReadTimer() {
    if (d_readTimeout == qors::TimeInterval() || !d_isReadEnabled) return;
    const qors::TimeInterval deadline = qors::SystemTime::nowRealtimeClock() + d_readTimeout;
    if (d_readTimer != 0 && d_manager->rescheduleTimer(d_readTimer, deadline) == 0) return;
    d_readTimer = d_manager->registerTimer(deadline, [self = shared_from_this()] { self->handleReadTimeout(); });
}

void Channel::removeReadTimer() { d_manager->deregisterTimer(std::exchange(d_readTimer, 0)); }

void Channel::handleReadTimeout() {
    if (isClosed(RECEIVE_CLOSED)) return;
    raise(ChannelEvent::READ_TIMEOUT);
    setReadTimer();
}

int Channel::write(const qenbb::Blob& data, int highWaterMark) {
    const int length = data.length();
    if (length == 0) return 0;
    {
        const qormt::LockGuard lock(d_writeMutex);
        if (isClosed(SEND_CLOSED) || d_closesWhenSent) return -3;
        d_numBytesRequested += length;
        if (d_queueSize > std::min(highWaterMark, d_highWater)) {
            reportFull();
            return highWaterMark <= d_highWater ? -4 : -2;
        }
        d_maxQueueSize = std::max(d_maxQueueSize, d_queueSize);
        d_queueSize += length;
        const bool mayWrite = !d_settings.alwaysEnqueue || d_manager->isDispatcherThread();
        const bool isIdle =
            d_writer == Writer::NOBODY && qors::TimeUtil::getTimer() - d_lastWriteTime >= IDLE_NANOSECONDS;
        if (!mayWrite || !isIdle) {
            d_waiting.append(data);
            if (d_writer == Writer::NOBODY) {
                d_writer = Writer::MANAGER;
                post(&Channel::writePass);
            }
            return 0;
        }
        d_writer = Writer::CALLER;
    }
    d_current.append(data);
    const int result = writeSome();
    const bool hasFailed = result < 0 && result != SocketStatus::WOULD_BLOCK;
    if (hasFailed) shutdown(SEND);
    finishDirectWrite();
    return hasFailed ? -3 : 0;
}

// Hands what is left to the channel's thread.
void Channel::finishDirectWrite() {
    const qormt::LockGuard lock(d_writeMutex);
    const bool isDone = d_current.isEmpty() && d_waiting.isEmpty() && !d_closesWhenSent;
    d_writer = isDone ? Writer::NOBODY : Writer::MANAGER;
    if (!isDone) post(&Channel::writePass);
    if (d_isDownHeldBack) post(&Channel::handleDown);
}

// Sends what the socket takes at one go. Returns the number of bytes, or a SocketStatus.
int Channel::writeSome() {
    const int count = d_current.gather(d_writeVector.data(), static_cast<int>(d_writeVector.size()));
    int length = 0;
    do {
        length = d_socket->writev(d_writeVector.data(), count);
    } while (length == SocketStatus::INTERRUPTED);
    if (length <= 0) return length;
    d_numBytesWritten += length;
    d_current.consume(length);
    const qormt::LockGuard lock(d_writeMutex);
    d_queueSize -= length;
    d_lastWriteTime = qors::TimeUtil::getTimer();
    reportLowWater();
    return length;
}

bool Channel::takeWaiting() {
    const qormt::LockGuard lock(d_writeMutex);
    if (d_waiting.isEmpty()) {
        d_writer = Writer::NOBODY;
        return false;
    }
    std::swap(d_current, d_waiting);
    return true;
}

// What keeps a pass going is either the socket's event or a posted job, never both.
void Channel::writePass() {
    if (isClosed(CLOSED)) return;
    for (int round = 0; round < MAX_ROUNDS; ++round) {
        if (d_current.isEmpty() && !takeWaiting()) return finishWriting();
        const int length = writeSome();
        if (length == SocketStatus::WOULD_BLOCK) return waitForWriting();
        if (length < 0) {
            stopWaitingForWriting();
            if (shutdown(SEND) != 0) raise(ChannelEvent::MESSAGE_DISCARDED);
            return;
        }
    }
    if (!d_isWriteRegistered) post(&Channel::writePass);
}

void Channel::finishWriting() {
    stopWaitingForWriting();
    {
        const qormt::LockGuard lock(d_writeMutex);
        if (!std::exchange(d_closesWhenSent, false)) return;
    }
    shutdown(SEND);
}

void Channel::waitForWriting() {
    d_writesAfterReading = d_isReadEnabled && d_socket->writesAfterReading();
    if (d_writesAfterReading) return stopWaitingForWriting();  // there is room: it would be ready all the time
    if (d_isWriteRegistered) return;
    const auto handler = [self = shared_from_this()] { self->writePass(); };
    d_isWriteRegistered = d_manager->registerSocketEvent(d_socket->handle(), SocketEventType::WRITE, handler) == 0;
    if (!d_isWriteRegistered) shutdown(SEND);
}

void Channel::stopWaitingForWriting() {
    if (!std::exchange(d_isWriteRegistered, false)) return;
    d_manager->deregisterSocketEvent(d_socket->handle(), SocketEventType::WRITE);
}

void Channel::reportFull() {
    if (!std::exchange(d_isFull, true)) postEvent(ChannelEvent::SEND_BUFFER_FULL);
}

void Channel::reportLowWater() {
    if (!d_isFull || d_queueSize > d_lowWater) return;
    d_isFull = false;
    postEvent(ChannelEvent::WRITE_QUEUE_LOWWATER);
}

void Channel::setWriteQueueWatermarks(int lowWater, int highWater) {
    const qormt::LockGuard lock(d_writeMutex);
    d_lowWater = lowWater;
    d_highWater = highWater;
    if (d_queueSize >= highWater) reportFull();
    reportLowWater();
}

int Channel::directionsOf(int kind) {
    if (!d_settings.allowHalfOpenConnections) return CLOSED;
    switch (kind) {
        case RECEIVE:
            return RECEIVE_CLOSED;
        case SEND:
            return SEND_CLOSED;
        case GRACEFUL: {
            const qormt::LockGuard lock(d_writeMutex);
            d_closesWhenSent = d_queueSize > 0;
            return d_closesWhenSent ? RECEIVE_CLOSED : CLOSED;
        }
        default:
            return CLOSED;
    }
}

int Channel::shutdown(int kind) {
    const auto self = shared_from_this();
    const int directions = directionsOf(kind);
    const int before = d_shutdownState.fetch_or(directions);
    const int closedNow = directions & ~before;
    if (!closedNow) return 1;
    if (d_settings.allowHalfOpenConnections) {
        if (closedNow & RECEIVE_CLOSED) post(&Channel::handleReadClosed);
        if (closedNow & SEND_CLOSED) postEvent(ChannelEvent::CHANNEL_WRITE_CLOSED);
    }
    if ((before | directions) != CLOSED) return 0;
    d_owner->onChannelClosed(*this);
    post(&Channel::handleDown);
    return 0;
}

void Channel::handleReadClosed() {
    d_manager->deregisterSocketEvent(d_socket->handle(), SocketEventType::READ);
    removeReadTimer();
    raise(ChannelEvent::CHANNEL_READ_CLOSED);
}

void Channel::handleDown() {
    {
        const qormt::LockGuard lock(d_writeMutex);
        d_isDownHeldBack = d_writer == Writer::CALLER;
        if (d_isDownHeldBack) return;
    }
    // A burst before the end isn't held back: what the socket still takes without waiting goes out.
    while (!d_current.isEmpty() || takeWaiting()) {
        if (writeSome() <= 0) {
            raise(ChannelEvent::MESSAGE_DISCARDED);
            break;
        }
    }
    d_manager->deregisterSocket(d_socket->handle());
    removeReadTimer();
    d_isDown = true;
    raise(ChannelEvent::CHANNEL_DOWN);
}

int64_t Channel::numBytesRequestedToBeWritten() const {
    const qormt::LockGuard lock(d_writeMutex);
    return d_numBytesRequested;
}

int64_t Channel::writeQueueSize() const {
    const qormt::LockGuard lock(d_writeMutex);
    return d_queueSize;
}

int64_t Channel::recordedMaxWriteQueueSize() const {
    const qormt::LockGuard lock(d_writeMutex);
    return d_maxQueueSize;
}

void Channel::resetRecordedMaxWriteQueueSize() {
    const qormt::LockGuard lock(d_writeMutex);
    d_maxQueueSize = d_queueSize;
}

}  // namespace Tarnwell::qavmt
