// Many connections on a few threads. A channel comes from a connection that the pool opens, or from a socket that is
// handed to it, and stays with one thread for its life.
#pragma once

#include <atomic>
#include <map>
#include <memory>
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

    // The factory gives the buffers that are read into, and outlives the pool.
    ChannelPool(const ChannelPoolConfiguration& configuration, qenbb::BlobBufferFactory* readBuffers,
                ChannelStateCallback channelState, DataCallback data, PoolStateCallback poolState);
    ~ChannelPool();

    [[nodiscard]] int start();  // 0, or the error of a thread that didn't start
    // Closes every channel, whose last events still come, and whatever is about to become one; then ends the threads
    // and all clocks. 0, or -1 from a thread of the pool.
    int stop();

    // Source ids are the caller's, and come back with every event of the channel.
    //
    // 0; 1 a connection with this source id is on its way already; -2 the host name can't be resolved.
    [[nodiscard]] int connect(int sourceId, const ConnectOptions& options, int* errorCode = nullptr);
    void cancelConnect(int sourceId);  // nothing when there is a channel already
    // 0, or -1 and the socket stays with the caller: the pool is full.
    [[nodiscard]] int import(std::unique_ptr<qavso::StreamSocket>* socket, int sourceId, bool enableRead,
                             bool allowHalfOpenConnections = false, bool alwaysEnqueue = false);

    // 0; 1 there is a server of this id; or what Listener::open() gives. Its channels have its id as their source id.
    [[nodiscard]] int listen(int serverId, const ListenOptions& options, int* errorCode = nullptr);
    int close(int serverId);  // its channels stay; -1: there is no such server
    std::shared_ptr<Listener> findListener(int serverId);

    std::shared_ptr<Channel> findChannel(int channelId) const;  // null when it is closed
    void execute(TcpTimerEventManager::Callback job);           // on the thread with the fewest channels

    // As ClockTable::add(), on the channel's thread, though the clock outlives the channel; 2: there is no such
    // channel. Without a channel: on the thread with the fewest.
    [[nodiscard]] int registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                                    const qors::TimeInterval& period, int clockId, int channelId);
    [[nodiscard]] int registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                                    const qors::TimeInterval& period, int clockId);
    void deregisterClock(int clockId) { d_clocks.remove(clockId); }

    struct ByteTotals {
        ByteTotals& operator+=(const ByteTotals& other);
        int64_t numRead = 0, numWritten = 0, numRequestedToBeWritten = 0;
    };
    // Of all channels, since the pool was made or the totals were last reset.
    ByteTotals byteTotals(bool isReset = false);

    // How busy each thread was in the last whole metrics interval, in percent; nothing when that isn't measured.
    std::vector<int> busyMetrics();
    int busyMetricsAverage();

private:
    struct Manager {
        explicit Manager(bool collectTimeMetrics) : events(collectTimeMetrics) {}
        TcpTimerEventManager events;
        std::atomic<int> numChannels{0};
    };

    void onChannelEvent(Channel& channel, int event) override { d_channelState(channel, event); }
    void onChannelData(Channel& channel, qenbb::Blob* data) override { d_data(channel, data); }
    void onChannelClosed(Channel& channel) override;
    bool onConnected(Connector& connector, std::unique_ptr<qavso::StreamSocket>* socket) override;
    void onConnectFailure(Connector& connector, int event, int errorCode, bool isLast) override;

    void onAccepted(Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) override;
    void onAcceptFailure(Listener& listener, int event, int errorCode) override;

    bool open(std::unique_ptr<qavso::StreamSocket>* socket, Channel::Settings settings, bool enableRead);
    void closeAll();
    void measure();
    std::shared_ptr<Connector> removeConnector(int sourceId);
    Manager& leastLoadedManager();

    const ChannelPoolConfiguration d_configuration;
    qenbb::BlobBufferFactory* const d_readBuffers;
    const ChannelStateCallback d_channelState;
    const DataCallback d_data;
    const PoolStateCallback d_poolState;

    std::vector<std::unique_ptr<Manager>> d_managers;
    qencc::ObjectCatalog<std::shared_ptr<Channel>> d_channels;
    std::atomic<int> d_numChannels{0};

    ClockTable d_clocks;

    qormt::Mutex d_metricsMutex;
    ByteTotals d_closedTotals GUARDED_BY(d_metricsMutex);  // of channels that are closed, less what was reset
    std::vector<int> d_busyMetrics GUARDED_BY(d_metricsMutex);

    qormt::Mutex d_startMutex;
    bool d_isStarted GUARDED_BY(d_startMutex) = false;

    // By the ids that their users chose.
    qormt::Mutex d_connectorsMutex;
    std::map<int, std::shared_ptr<Connector>> d_connectors GUARDED_BY(d_connectorsMutex);
    qormt::Mutex d_listenersMutex;
    std::map<int, std::shared_ptr<Listener>> d_listeners GUARDED_BY(d_listenersMutex);
};

}  // namespace Tarnwell::qavmt
