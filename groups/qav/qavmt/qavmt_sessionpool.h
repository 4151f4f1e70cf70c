// Runs a session over each connection: over those that it opens, and over connected sockets that it is given. Every
// such request has a handle until its connection has ended.
#pragma once

#include <atomic>
#include <memory>

#include "qavmt_channelpool.h"
#include "qavmt_channelpoolchannel.h"
#include "qavmt_session.h"
#include "qencc_objectcatalog.h"

namespace Tarnwell::qavmt {

// Any thread may call every function. Callbacks come on the threads of the pool, the last ones also in stop(), and with
// no lock held.
class SessionPool {
public:
    enum SessionState {
        SESSION_UP = 1,
        SESSION_DOWN = 2,               // only after SESSION_UP; the session goes back to its factory next
        SESSION_ALLOCATION_FAILED = 3,  // also when an imported socket turns out to be dead
        SESSION_START_FAILED = 4,
        WRITE_CACHE_LOWWAT = 5,
        WRITE_CACHE_HIWAT = 6,
        ACCEPT_FAILED = 7,
        CONNECT_ATTEMPT_FAILED = 8,  // there will be another
        CONNECT_FAILED = 9,
        CONNECT_ABORTED = 10,
        SESSION_READ_CLOSED = 11,
        SESSION_WRITE_CLOSED = 12,
        SESSION_AUTO_READ_ENABLED = 13,
        SESSION_AUTO_READ_DISABLED = 14
    };

    using SessionStateCallback = qor::function<void(int state, int handleId, Session* session, void* userData)>;
    // The states of connecting, again, and PoolEvents::CHANNEL_LIMIT as 1.
    using PoolStateCallback = qor::function<void(int state, int source, int errorCode, void* userData)>;

    static constexpr int CHANNEL_LIMIT_REACHED = 1;

    // The factory gives the buffers that are read into; without one the pool has its own.
    SessionPool(const ChannelPoolConfiguration& configuration, PoolStateCallback poolState,
                qenbb::BlobBufferFactory* readBuffers = nullptr);
    ~SessionPool();

    [[nodiscard]] int start();
    // Ends every session and closes every connection before it returns. 0, or -1 from a thread of the pool.
    int stop();
    int stopAndRemoveChannels();  // the same, without a last write

    // Handle ids may be negative, and are never 0. Factories outlive the pool.
    //
    // These return what ChannelPool gives; when that isn't 0 there is no handle, and no callback.
    [[nodiscard]] int connect(int* handleId, SessionStateCallback callback, const ConnectOptions& options,
                              SessionFactory* factory, void* userData = nullptr, int* errorCode = nullptr);
    [[nodiscard]] int connect(int* handleId, SessionStateCallback callback, const ConnectOptions::Server& server,
                              int numAttempts, const qors::TimeInterval& interval, SessionFactory* factory,
                              void* userData = nullptr, int* errorCode = nullptr);
    [[nodiscard]] int import(int* handleId, SessionStateCallback callback, std::unique_ptr<qavso::StreamSocket>* socket,
                             SessionFactory* factory, void* userData = nullptr, bool allowHalfOpenConnections = false,
                             bool alwaysEnqueue = false);

    // Every connection that comes gets a handle of its own, with the callback, factory and user data of this one.
    [[nodiscard]] int listen(int* handleId, SessionStateCallback callback, const ListenOptions& options,
                             SessionFactory* factory, void* userData = nullptr, int* errorCode = nullptr);
    [[nodiscard]] int listen(int* handleId, SessionStateCallback callback, const qavso::IPv4Address& address,
                             int backlog, bool reuseAddress, SessionFactory* factory, void* userData = nullptr,
                             const qavso::SocketOptions* socketOptions = nullptr, int* errorCode = nullptr);
    int portOfListener(int handleId) const;  // -1: there is none

    // Ends whatever the handle stands for. The callback comes last of all. 0, or -1 for an unknown handle.
    int closeHandle(int handleId, qor::function<void()> closeCallback = {});

    void execute(qor::function<void()> job) { d_channelPool.execute(std::move(job)); }
    int executeInHandleThread(qor::function<void()> job, int handleId);  // -1: no such handle; -2: no connection yet

    int setWriteQueueWatermarks(int handleId, int lowWater, int highWater);  // -1: there is no connection
    std::vector<int> busyMetrics() const { return d_channelPool.busyMetrics(); }
    int numSessions() const { return d_numSessions; }

private:
    struct Handle;

    void onChannelEvent(Channel& channel, int event);
    void onChannelData(Channel& channel, qenbb::Blob* data);
    void onPoolEvent(int event, int sourceId, int errorCode, bool isLast);

    template <class Open>
    int open(int* handleId, std::shared_ptr<Handle> handle, const Open& openChannel);
    void makeSession(Channel& channel);
    void startSession(int handleId, int result, const std::shared_ptr<Session>& session);
    int endAll(int stopResult);
    void end(int handleId, int finalState = 0, int errorCode = 0);
    std::shared_ptr<Handle> findHandle(int handleId) const;
    std::shared_ptr<ChannelPoolChannel> findChannel(int handleId) const;

    const std::unique_ptr<qenbb::BlobBufferFactory> d_ownBuffers;
    const PoolStateCallback d_poolState;
    std::atomic<int> d_numSessions{0};
    qencc::ObjectCatalog<std::shared_ptr<Handle>> d_handles;
    ChannelPool d_channelPool;
};

}  // namespace Tarnwell::qavmt
