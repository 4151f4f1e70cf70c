// Many connections on a few threads. A channel comes from a connection that the pool opens, or from a socket that is
// handed to it, and stays with one thread for its life.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "qavmt_channel.h"
#include "qavmt_clocktable.h"
#include "qavmt_connector.h"
#include "qavmt_listener.h"
#include "qencc_objectcatalog.h"
#include "qormt_mutex.h"

namespace Tarnwell::qavmt {

// Outlives whoever holds one of its channels. Any thread may call every function. Callbacks come on the threads of the
// pool, with no lock held.
class ChannelPool : private Channel::Owner, private Connector::Owner, private Listener::Owner {
public:
    using ChannelStateCallback = qor::function<void(Channel& channel, int event)>;
    using DataCallback = qor::function<void(Channel& channel, qenbb::Blob* data)>;
    // For a connection that failed, isLast tells that there won't be another attempt.
    using PoolStateCallback = qor::function<void(int event, int sourceId, int errorCode, bool isLast)>;

    struct HandleInfo {
        int handle;  // the descriptor
        Channel::Type type;
        int channelId;  // -1 for a server, and for a connection on its way
        qors::TimeInterval creationTime;
        qormt::ThreadUtil::Handle dispatcherThread;
        int userId;  // of the server, or of the source
    };

    // The factory gives the buffers that are read into, and outlives the pool.
    ChannelPool(const ChannelPoolConfiguration& configuration, qenbb::BlobBufferFactory* readBuffers,
                ChannelStateCallback channelState, DataCallback data, PoolStateCallback poolState);
    ~ChannelPool();

    [[nodiscard]] int start();  // 0, or the error of a thread that didn't start
    // Closes every channel, whose last events still come, and whatever is about to become one; then ends the threads
    // and all clocks. 0, or -1 from a thread of the pool.
    int stop();
    int stopAndRemoveAllChannels();  // the same without last writes and events; channel ids start afresh

    // ---- Where channels come from. Source ids are the caller's, and come back with every event of the channel.

    // 0; 1 a connection with this source id is on its way already; -2 the host name can't be resolved; -7 the caller's
    // socket can't be made non-blocking.
    [[nodiscard]] int connect(int sourceId, const ConnectOptions& options, int* errorCode = nullptr);
    [[nodiscard]] int connect(const ConnectOptions::Server& server, int numAttempts, const qors::TimeInterval& interval,
                              int sourceId, int* errorCode = nullptr);
    void cancelConnect(int sourceId);  // nothing when there is a channel already
    // 0, or -1 and the socket stays with the caller: the pool is full.
    [[nodiscard]] int import(std::unique_ptr<qavso::StreamSocket>* socket, int sourceId, bool enableRead,
                             bool allowHalfOpenConnections = false, bool alwaysEnqueue = false);

    // 0; 1 there is a server of this id; or what Listener::open() gives. Its channels have its id as their source id.
    [[nodiscard]] int listen(int serverId, const ListenOptions& options, int* errorCode = nullptr);
    // The same, or ListenOptions::CONFLICTING_REUSE.
    [[nodiscard]] int listen(const qavso::IPv4Address& address, int backlog, int serverId, bool reuseAddress,
                             const qavso::SocketOptions* socketOptions = nullptr, int* errorCode = nullptr);

    // -1 when there is no such server.
    int close(int serverId);  // its channels stay
    int serverAddress(qavso::IPv4Address* result, int serverId) const;
    // 1 when there is no such server; else as its socket.
    int getServerSocketOption(int* result, int level, int option, int serverId, int* errorCode = nullptr) const;
    int setServerSocketOption(int option, int level, int value, int serverId, int* errorCode = nullptr);

    // ---- Channels, for those who keep the id. Who keeps the channel asks that, and saves the look-up.

    std::shared_ptr<Channel> findChannel(int channelId) const;               // null when it is closed
    std::shared_ptr<qavso::StreamSocket> streamSocket(int channelId) const;  // keeps its channel
    int getChannelContext(int channelId) const;
    void setChannelContext(int channelId, int context);

    // As the channel, and Channel::NOT_OPEN without one. The vector's bytes are copied.
    [[nodiscard]] int write(int channelId, const qenbb::Blob& data, int highWaterMark = INT_MAX);
    [[nodiscard]] int writeIovecs(int channelId, const qavso::ConstBuffer* buffers, int count);

    // As the channel, and -1 without one.
    int shutdown(int channelId, int kind = Channel::BOTH);
    int enableRead(int channelId);
    int disableRead(int channelId);
    int executeInChannelThread(TcpTimerEventManager::Callback job, int channelId);
    int getLocalAddress(qavso::IPv4Address* result, int channelId) const;
    int setWriteQueueWatermarks(int channelId, std::optional<int> lowWater, std::optional<int> highWater);
    int resetRecordedMaxWriteQueueSize(int channelId);

    // As the channel or its socket, and 1 without one.
    int getPeerAddress(qavso::IPv4Address* result, int channelId) const;
    int getSocketOption(int* result, int option, int level, int channelId, int* errorCode = nullptr) const;
    int setSocketOption(int option, int level, int value, int channelId, int* errorCode = nullptr);
    int getLingerOptions(linger* result, int channelId, int* errorCode = nullptr) const;
    int setLingerOptions(const linger& options, int channelId, int* errorCode = nullptr);
    int getChannelStatistics(int64_t* numRead, int64_t* numRequestedToBeWritten, int64_t* numWritten,
                             int channelId) const;
    int getChannelWriteQueueSize(int64_t* maxSize, int64_t* currentSize, int channelId) const;
    int getChannelManagerIndex(int* result, int channelId) const;

    // ---- The threads

    void execute(TcpTimerEventManager::Callback job);  // on the thread with the fewest channels

    // As ClockTable::add(), on the channel's thread, though the clock outlives the channel; 2: there is no such
    // channel. Without a channel: on the thread with the fewest.
    [[nodiscard]] int registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                                    const qors::TimeInterval& period, int clockId, int channelId);
    [[nodiscard]] int registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                                    const qors::TimeInterval& period, int clockId);
    void deregisterClock(int clockId) { d_clocks.remove(clockId); }

    // ---- Statistics

    // Of all channels, since the pool was made or this total was last reset.
    int64_t bytesReadTotal() { return total(READ, false); }
    int64_t bytesWrittenTotal() { return total(WRITTEN, false); }
    int64_t bytesRequestedTotal() { return total(REQUESTED, false); }
    int64_t bytesReadTotalAndReset() { return total(READ, true); }
    int64_t bytesWrittenTotalAndReset() { return total(WRITTEN, true); }
    int64_t bytesRequestedTotalAndReset() { return total(REQUESTED, true); }

    // How busy each thread was in the last whole metrics interval, in percent; nothing when that isn't measured.
    std::vector<int> busyMetrics() const;
    int busyMetricsAverage() const;
    int managerNumEvents(int managerIndex) const { return d_managers[managerIndex]->numEvents(); }

    std::vector<HandleInfo> getHandleStatistics() const;  // servers, then connections on their way, then channels

private:
    enum Counter { READ, WRITTEN, REQUESTED, NUM_COUNTERS };
    using Channels = qencc::ObjectCatalog<std::shared_ptr<Channel>>;

    void onChannelEvent(Channel& channel, int event) override;
    void onChannelData(Channel& channel, qenbb::Blob* data) override { d_data(channel, data); }
    bool onConnected(Connector& connector, std::unique_ptr<qavso::StreamSocket>* socket) override;
    void onConnectFailure(Connector& connector, int event, int errorCode, bool isLast) override;
    void onAccepted(Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) override;
    void onAcceptFailure(Listener& listener, int event, int errorCode) override;

    bool isOwnThread() const;
    void closeAll();
    void stopThreads() REQUIRES(d_startMutex);

    bool open(std::unique_ptr<qavso::StreamSocket>* socket, Channel::Settings settings, bool enableRead);
    void remove(const Channel& channel);
    std::vector<Channels::Entry> channels() const;
    std::shared_ptr<Listener> findListener(int serverId) const;
    std::shared_ptr<Connector> removeConnector(int sourceId);
    size_t findLeastLoadedManager() const REQUIRES(d_mutex);
    TcpTimerEventManager& leastLoadedManager() const;
    size_t indexOf(const TcpTimerEventManager& manager) const;

    int64_t total(Counter counter, bool isReset);
    void measure();

    const ChannelPoolConfiguration d_configuration;
    qenbb::BlobBufferFactory* const d_readBuffers;
    const ChannelStateCallback d_channelState;
    const DataCallback d_data;
    const PoolStateCallback d_poolState;
    std::vector<std::unique_ptr<TcpTimerEventManager>> d_managers;
    ClockTable d_clocks;

    qormt::Mutex d_startMutex;  // held while the threads start and end; they never take it
    bool d_isStarted GUARDED_BY(d_startMutex) = false;

    mutable qormt::Mutex d_mutex;
    std::optional<Channels> d_channels GUARDED_BY(d_mutex){std::in_place};       // until their CHANNEL_DOWN
    std::vector<int> d_numChannels GUARDED_BY(d_mutex);                          // of each manager
    std::map<int, std::shared_ptr<Connector>> d_connectors GUARDED_BY(d_mutex);  // by the ids that their users chose
    std::map<int, std::shared_ptr<Listener>> d_listeners GUARDED_BY(d_mutex);
    int64_t d_closedTotals[NUM_COUNTERS] GUARDED_BY(d_mutex) = {};  // of channels that are gone, less what was reset
    std::vector<int> d_busyMetrics GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qavmt
