/*
 * Ties each request and each accepted connection to a handle in a catalog, whose id comes back
 * with the events of the channel pool. When a channel comes up, makeSession() wraps it and asks
 * the factory for a session, which startSession() starts on the channel's thread. Later events
 * become session states, and data goes to the channel's adapter. An open handle finishes in end(),
 * which takes it out of the catalog first, so that its last callbacks come once. The session
 * belongs to the channel's thread; what closeHandle() shares with that thread is under the
 * handle's mutex.
 */
#include "qavmt_sessionpool.h"

#include <unistd.h>

#include <cstdlib>

#include "qenbb_pooledblobbufferfactory.h"
#include "qors_log.h"

namespace Tarnwell::qavmt {
namespace {

// The state that tells a session's user of a channel's event; 0: he isn't told.
int stateOf(int channelEvent) {
    switch (channelEvent) {
        case ChannelEvents::SEND_BUFFER_FULL:
            return SessionPool::WRITE_CACHE_HIWAT;
        case ChannelEvents::WRITE_QUEUE_LOWWATER:
            return SessionPool::WRITE_CACHE_LOWWAT;
        case ChannelEvents::AUTO_READ_ENABLED:
            return SessionPool::SESSION_AUTO_READ_ENABLED;
        case ChannelEvents::AUTO_READ_DISABLED:
            return SessionPool::SESSION_AUTO_READ_DISABLED;
        case ChannelEvents::CHANNEL_READ_CLOSED:
            return SessionPool::SESSION_READ_CLOSED;
        case ChannelEvents::CHANNEL_WRITE_CLOSED:
            return SessionPool::SESSION_WRITE_CLOSED;
        default:
            return 0;
    }
}

// 30 seconds stand for a configuration that nobody has set: sessions have keep-alives of their own.
ChannelPoolConfiguration prepared(ChannelPoolConfiguration configuration) {
    // Compares with the value of a fresh configuration: the default turns into 0, and any other
    // value passes through.
    if (configuration.readTimeout == ChannelPoolConfiguration().readTimeout) configuration.readTimeout = 0;
    return configuration;
}

}  // namespace

// Held by shared pointers, so it outlasts its removal from the catalog while a thread still uses
// it. The constant fields are read without the lock.
struct SessionPool::Handle {
    Handle(Channel::Type handleType, SessionStateCallback sessionState, SessionFactory* sessionFactory, void* data)
        : type(handleType), callback(std::move(sessionState)), factory(sessionFactory), userData(data) {}

    void notify(int state, Session* about) const { callback(state, id, about, userData); }

    // Returns a copy of the pointer, so the caller's channel stays valid when end() takes the
    // handle's own away meanwhile.
    std::shared_ptr<ChannelPoolChannel> findChannel() {
        const qormt::LockGuard lock(mutex);
        return channel;
    }
    bool isBeingClosed() {
        const qormt::LockGuard lock(mutex);
        return isClosing;
    }

    int id = 0;
    const Channel::Type type;
    const SessionStateCallback callback;
    SessionFactory* const factory;
    void* const userData;

    // Of the channel's thread.
    std::shared_ptr<Session> session;  // while it runs
    // Tells end() that the user already knows of the failure, so that an imported handle isn't
    // reported twice.
    bool hasFailed = false;            // to start

    qormt::Mutex mutex;
    std::shared_ptr<ChannelPoolChannel> channel GUARDED_BY(mutex);
    qor::function<void()> closeCallback GUARDED_BY(mutex);
    bool isClosing GUARDED_BY(mutex) = false;
    // Set when end() has collected the close callback; from then on closeHandle() refuses, as
    // nobody would run another.
    bool hasEnded GUARDED_BY(mutex) = false;
};

// The channel pool is declared last, so it is built after the buffers and the catalog that it
// relies on, and destroyed before them. A maxIncomingMessageSize of 0 still gives a buffer size of
// 1.
SessionPool::SessionPool(const ChannelPoolConfiguration& configuration, PoolStateCallback poolState,
                         qenbb::BlobBufferFactory* readBuffers)
    : d_ownBuffers(readBuffers ? nullptr
                               : std::make_unique<qenbb::PooledBlobBufferFactory>(
                                     std::max(configuration.maxIncomingMessageSize, 1))),
      d_poolState(std::move(poolState)),
      d_channelPool(
          prepared(configuration), readBuffers ? readBuffers : d_ownBuffers.get(),
          [this](Channel& channel, int event) { onChannelEvent(channel, event); },
          [this](Channel& channel, qenbb::Blob* data) { onChannelData(channel, data); },
          [this](int event, int sourceId, int errorCode, bool isLast) {
              onPoolEvent(event, sourceId, errorCode, isLast);
          }) {}

SessionPool::~SessionPool() {
    const int rc = stop();
    if (rc == 0) return;
    qors::Log::logFormattedMessage(qors::LogSeverity::ERROR, __FILE__, __LINE__,
                                   "(PID: %d) 'stop' failed in qavmt_SessionPool's  destructor.rc = %d.\n", getpid(),
                                   rc);
    // Going on would destroy the pool while its threads can still call back into it.
    std::abort();
}

int SessionPool::start() { return d_channelPool.start(); }

int SessionPool::stop() { return endAll(d_channelPool.stop()); }

int SessionPool::stopAndRemoveChannels() { return endAll(d_channelPool.stopAndRemoveAllChannels()); }

int SessionPool::endAll(int stopResult) {
    if (stopResult != 0) return stopResult;
    // Ends what no channel's end has ended, such as listeners and connects still under way. The
    // threads have stopped by now, so this thread may touch the sessions.
    for (const auto& entry : d_handles.entries()) end(entry.handle);
    return 0;
}

std::shared_ptr<ChannelPoolChannel> SessionPool::findChannel(int handleId) const {
    const auto handle = findHandle(handleId);
    return handle ? handle->findChannel() : nullptr;
}

std::shared_ptr<SessionPool::Handle> SessionPool::findHandle(int handleId) const {
    std::shared_ptr<Handle> handle;
    return d_handles.find(handleId, &handle) == 0 ? handle : nullptr;
}

// Catalogues the handle and hands out its id before the channel is opened, because a pool thread
// may look it up before openChannel() returns. If opening fails, the handle is removed directly
// and not through end(), so the user gets the result but no callback.
template <class Open>
int SessionPool::open(int* handleId, std::shared_ptr<Handle> handle, const Open& openChannel) {
    *handleId = handle->id = d_handles.add(handle);
    if (handle->id == 0) return -1;
    const int rc = openChannel(handle->id);
    if (rc != 0) d_handles.remove(handle->id);
    return rc;
}

int SessionPool::connect(int* handleId, SessionStateCallback callback, const ConnectOptions& options,
                         SessionFactory* factory, void* userData, int* errorCode) {
    auto handle = std::make_shared<Handle>(Channel::CONNECTING, std::move(callback), factory, userData);
    return open(handleId, std::move(handle), [&](int id) { return d_channelPool.connect(id, options, errorCode); });
}

int SessionPool::connect(int* handleId, SessionStateCallback callback, const ConnectOptions::Server& server,
                         int numAttempts, const qors::TimeInterval& interval, SessionFactory* factory, void* userData,
                         int* errorCode) {
    ConnectOptions options;
    options.serverEndpoint = server;
    options.numAttempts = numAttempts;
    options.timeout = interval;
    return connect(handleId, std::move(callback), options, factory, userData, errorCode);
}

int SessionPool::import(int* handleId, SessionStateCallback callback, std::unique_ptr<qavso::StreamSocket>* socket,
                        SessionFactory* factory, void* userData, bool allowHalfOpenConnections, bool alwaysEnqueue) {
    auto handle = std::make_shared<Handle>(Channel::IMPORTED, std::move(callback), factory, userData);
    return open(handleId, std::move(handle), [&](int id) {
        return d_channelPool.import(socket, id, false, allowHalfOpenConnections, alwaysEnqueue);
    });
}

int SessionPool::listen(int* handleId, SessionStateCallback callback, const ListenOptions& options,
                        SessionFactory* factory, void* userData, int* errorCode) {
    auto handle = std::make_shared<Handle>(Channel::LISTENING, std::move(callback), factory, userData);
    return open(handleId, std::move(handle), [&](int id) { return d_channelPool.listen(id, options, errorCode); });
}

int SessionPool::listen(int* handleId, SessionStateCallback callback, const qavso::IPv4Address& address, int backlog,
                        bool reuseAddress, SessionFactory* factory, void* userData,
                        const qavso::SocketOptions* socketOptions, int* errorCode) {
    const auto options = ListenOptions::make(address, backlog, reuseAddress, socketOptions);
    // Returns before a handle is made, so *handleId stays as it was.
    if (!options) return ListenOptions::CONFLICTING_REUSE;
    return listen(handleId, std::move(callback), *options, factory, userData, errorCode);
}

int SessionPool::portOfListener(int handleId) const {
    qavso::IPv4Address address;
    return d_channelPool.serverAddress(&address, handleId) == 0 ? address.port() : -1;
}

int SessionPool::closeHandle(int handleId, qor::function<void()> closeCallback) {
    const auto handle = findHandle(handleId);
    if (!handle) return -1;
    std::shared_ptr<ChannelPoolChannel> channel;
    {
        const qormt::LockGuard lock(handle->mutex);
        if (handle->hasEnded) return -1;
        // Of two callbacks the later replaces the earlier; a call without one leaves the earlier
        // in place.
        if (closeCallback) std::swap(handle->closeCallback, closeCallback);
        // Sets the flag and reads the channel under one lock, as makeSession() checks the flag and
        // stores the channel under the same one. Either this call sees the channel and closes it,
        // or makeSession() sees the flag and drops the connection.
        handle->isClosing = true;
        channel = handle->channel;
    }
    if (channel) {
        channel->close();  // the end of the channel is the end of the handle
    } else {
        // A listener or a connect under way has no channel whose end could end the handle, so a
        // job on the pool does it.
        d_channelPool.execute([this, handleId] { end(handleId); });
    }
    return 0;
}

int SessionPool::executeInHandleThread(qor::function<void()> job, int handleId) {
    const auto channel = findChannel(handleId);
    // -2 while the handle exists without a channel, as for a listener or a connect under way.
    if (!channel) return findHandle(handleId) ? -2 : -1;
    return d_channelPool.executeInChannelThread(std::move(job), channel->channel().id());
}

int SessionPool::setWriteQueueWatermarks(int handleId, int lowWater, int highWater) {
    const auto channel = findChannel(handleId);
    return channel ? d_channelPool.setWriteQueueWatermarks(channel->channel().id(), lowWater, highWater) : -1;
}

void SessionPool::onChannelEvent(Channel& channel, int event) {
    if (event == ChannelEvents::CHANNEL_UP) return makeSession(channel);
    if (event == ChannelEvents::CHANNEL_DOWN) return end(channel.context());
    const int state = stateOf(event);
    const auto handle = findHandle(channel.context());
    // The session is stored only after its start() has succeeded, so events before that are
    // dropped.
    if (state != 0 && handle && handle->session) handle->notify(state, handle->session.get());
}

void SessionPool::onChannelData(Channel& channel, qenbb::Blob* data) {
    if (const auto adapter = findChannel(channel.context())) adapter->onData(data);
}

void SessionPool::onPoolEvent(int event, int sourceId, int errorCode, bool isLast) {
    // Concerns no single handle, so it goes to the pool's callback alone, before the lookup.
    if (event == PoolEvents::CHANNEL_LIMIT) return d_poolState(CHANNEL_LIMIT_REACHED, 0, 0, nullptr);
    const auto handle = findHandle(sourceId);
    if (!handle || handle->isBeingClosed() || event == PoolEvents::ACCEPT_TIMEOUT) return;
    // With three failing attempts the user hears CONNECT_ATTEMPT_FAILED twice, then CONNECT_FAILED
    // once, from end().
    if (isLast) return end(sourceId, CONNECT_FAILED, errorCode);
    const int state = event == PoolEvents::ERROR_ACCEPTING ? ACCEPT_FAILED : CONNECT_ATTEMPT_FAILED;
    handle->notify(state, nullptr);
    d_poolState(state, sourceId, errorCode, handle->userData);
}

void SessionPool::makeSession(Channel& channel) {
    int handleId = channel.settings().sourceId;
    auto handle = findHandle(handleId);
    if (handle && handle->type == Channel::LISTENING) {
        // The listener's handle serves as a pattern and stays in the catalog for the next
        // connection.
        handle = std::make_shared<Handle>(Channel::ACCEPTED, handle->callback, handle->factory, handle->userData);
        handleId = handle->id = d_handles.add(handle);
    }
    // A peer address of 0 is taken for a dead socket. end() then reports it according to the
    // handle's type, and does nothing if there is no handle.
    if (!handle || channel.peerAddress().address() == 0) {
        channel.shutdown(Channel::BOTH);
        return end(handleId);
    }
    const auto adapter = std::make_shared<ChannelPoolChannel>(channel.shared_from_this());
    {
        const qormt::LockGuard lock(handle->mutex);
        if (!handle->isClosing) handle->channel = adapter;
    }
    if (!handle->findChannel()) {
        // closeHandle() came first, found no channel and queued end() itself, so only the
        // connection has to go.
        channel.shutdown(Channel::BOTH);
        return;
    }
    // Later events find the handle by this context. If listener 5 accepts a connection that gets
    // handle 6, the source id is 5 and the context 6. It has to be set before allocate(), which
    // may call back at once.
    channel.setContext(handleId);
    // The factory may take its time: the channel lasts as long as its callback, and then as long as the session.
    handle->factory->allocate(
        adapter.get(), [this, handleId, adapter, factory = handle->factory](int result, Session* made) {
            std::shared_ptr<Session> session;
            // The deleter gives the session back to its factory wherever the last reference is
            // dropped, and holds the adapter so that the channel outlives the session.
            if (made) session.reset(made, [adapter, factory](Session* unwanted) { factory->deallocate(unwanted); });
            // The handle may have ended while the factory was at work; the session then goes
            // straight back.
            if (!findHandle(handleId)) return;
            TcpTimerEventManager& manager = adapter->channel().manager();
            // The handle's session and hasFailed have no lock, so startSession() must run on the
            // channel's thread.
            if (manager.isDispatcherThread()) return startSession(handleId, result, session);
            // Keeps nothing on this thread, whatever it does next: stop() doesn't wait for it.
            manager.execute(
                [this, handleId, result, session = std::move(session)] { startSession(handleId, result, session); });
        });
}

void SessionPool::startSession(int handleId, int result, const std::shared_ptr<Session>& session) {
    const auto handle = findHandle(handleId);
    if (!handle) return;
    const bool isAllocated = result == 0 && session;
    if (isAllocated && session->start() == 0) {
        // Stored only now, so that end() stops, and reports as down, only a session that was
        // reported as up.
        handle->session = session;
        ++d_numSessions;
        return handle->notify(SESSION_UP, session.get());
    }
    // Set before the channel is closed, since that leads to end(), which reads it.
    handle->hasFailed = true;
    handle->notify(isAllocated ? SESSION_START_FAILED : SESSION_ALLOCATION_FAILED,
                   isAllocated ? session.get() : nullptr);
    handle->findChannel()->close();
}

// Once for every handle: on its channel's thread, or in stop() when the threads have ended.
void SessionPool::end(int handleId, int finalState, int errorCode) {
    std::shared_ptr<Handle> handle;
    // Whoever removes the handle does the rest; a later call for the same id finds nothing and
    // returns.
    if (d_handles.remove(handleId, &handle) != 0) return;
    std::shared_ptr<Session> session = std::move(handle->session);
    if (session) {
        --d_numSessions;
        // Stopped before SESSION_DOWN is reported, but kept until the reset below, so the pointer
        // is still valid in the callback.
        session->stop();
        handle->notify(SESSION_DOWN, session.get());
    } else if (handle->type == Channel::CONNECTING) {
        d_channelPool.cancelConnect(handleId);
        // If the last attempt of handle 7 fails, the pool's callback gets CONNECT_FAILED with
        // source 7; if the handle is closed earlier, it gets CONNECT_ABORTED with source 0.
        const int state = finalState ? finalState : int{CONNECT_ABORTED};
        handle->notify(state, nullptr);
        d_poolState(state, finalState ? handleId : 0, errorCode, handle->userData);
    } else if (handle->type == Channel::LISTENING) {
        // The user gets no state for this. Connections accepted earlier have handles of their own,
        // which stay.
        d_channelPool.close(handleId);
    } else if (handle->type == Channel::IMPORTED && !handle->hasFailed) {
        // The connection ended before a session was started, and nothing has told the user so far.
        handle->notify(SESSION_ALLOCATION_FAILED, nullptr);
    }

    std::shared_ptr<ChannelPoolChannel> channel;
    qor::function<void()> closeCallback;
    {
        const qormt::LockGuard lock(handle->mutex);
        // Under the same lock as the swaps: a closeHandle() before this has its callback collected
        // here, and one after it gets -1.
        handle->hasEnded = true;
        channel.swap(handle->channel);
        std::swap(closeCallback, handle->closeCallback);
    }
    if (channel) {
        channel->cancelRead();
        channel->close();
    }
    // Lets go of the session and then the channel before the close callback, which is thus the
    // last thing that the user hears of the handle.
    session.reset();
    channel.reset();
    if (closeCallback) closeCallback();
}

}  // namespace Tarnwell::qavmt
