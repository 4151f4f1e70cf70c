#include "qavmt_channelpool.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <numeric>

#include "qavso_hostresolver.h"
#include "qors_log.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {
namespace {

ChannelPool::ByteTotals totalsOf(const Channel& channel) {
    return {channel.numBytesRead(), channel.numBytesWritten(), channel.numBytesRequestedToBeWritten()};
}

}  // namespace

ChannelPool::ChannelPool(const ChannelPoolConfiguration& configuration, qenbb::BlobBufferFactory* readBuffers,
                         ChannelStateCallback channelState, DataCallback data, PoolStateCallback poolState)
    : d_configuration(configuration),
      d_readBuffers(readBuffers),
      d_channelState(std::move(channelState)),
      d_data(std::move(data)),
      d_poolState(std::move(poolState)) {
    for (int i = 0; i < std::max(configuration.maxThreads, 1); ++i) {
        d_managers.push_back(std::make_unique<Manager>(configuration.collectTimeMetrics));
    }
}

ChannelPool::~ChannelPool() {
    const int rc = stop();
    if (rc == 0) return;
    qors::Log::logFormattedMessage(qors::LogSeverity::ERROR, __FILE__, __LINE__,
                                   "(PID: %d) 'stop' failed in qavmt_ChannelPool's  destructor.rc = %d.\n", getpid(),
                                   rc);
    std::abort();
}

int ChannelPool::start() {
    const qormt::LockGuard lock(d_startMutex);
    if (d_isStarted) return 0;
    qormt::ThreadAttributes attributes;
    attributes.stackSize = d_configuration.threadStackSize;
    for (size_t i = 0; i < d_managers.size(); ++i) {
        attributes.threadName = d_configuration.threadName;
        if (!attributes.threadName.empty() && d_configuration.addManagerIndexToThreadName) {
            attributes.threadName += std::to_string(i + 1);
        }
        if (const int rc = d_managers[i]->events.enable(attributes)) {
            while (i > 0) d_managers[--i]->events.disable();
            return rc;
        }
    }
    d_isStarted = true;
    if (d_configuration.collectTimeMetrics) measure();
    return 0;
}

int ChannelPool::stop() {
    const auto isOwnThread = [](const auto& manager) { return manager->events.isDispatcherThread(); };
    if (std::any_of(d_managers.begin(), d_managers.end(), isOwnThread)) return -1;
    const qormt::LockGuard lock(d_startMutex);
    closeAll();
    for (const auto& manager : d_managers) manager->events.disable();
    d_isStarted = false;
    closeAll();  // what came meanwhile
    d_clocks.removeAll();
    for (const auto& manager : d_managers) {
        manager->events.deregisterAll();
        manager->events.clearExecuteQueue();
    }
    return 0;
}

void ChannelPool::closeAll() {
    std::map<int, std::shared_ptr<Connector>> connectors;
    {
        const qormt::LockGuard lock(d_connectorsMutex);
        connectors.swap(d_connectors);
    }
    std::map<int, std::shared_ptr<Listener>> listeners;
    {
        const qormt::LockGuard lock(d_listenersMutex);
        listeners.swap(d_listeners);
    }
    for (const auto& [serverId, listener] : listeners) listener->close();
    for (const auto& entry : d_channels.entries()) {
        if (entry.object) entry.object->shutdown(Channel::BOTH);
    }
}

int ChannelPool::connect(int sourceId, const ConnectOptions& options, int* errorCode) {
    qavso::IPv4Address address;
    if (const auto* fixed = std::get_if<qavso::IPv4Address>(&options.serverEndpoint)) address = *fixed;
    if (const auto* endpoint = std::get_if<qavso::Endpoint>(&options.serverEndpoint)) {
        address.setPort(endpoint->port);
        if (options.resolutionMode == ConnectOptions::RESOLVE_AT_CONNECT &&
            qavso::HostResolver::getAddress(&address, endpoint->hostname.c_str(), errorCode) != 0) {
            return -2;
        }
    }
    const qormt::LockGuard lock(d_connectorsMutex);
    std::shared_ptr<Connector>& connector = d_connectors[sourceId];
    if (connector) {
        if (errorCode) *errorCode = 0;
        return 1;
    }
    connector = std::make_shared<Connector>(sourceId, options, address, &leastLoadedManager().events,
                                            static_cast<Connector::Owner*>(this));
    connector->start();
    return 0;
}

std::shared_ptr<Connector> ChannelPool::removeConnector(int sourceId) {
    const qormt::LockGuard lock(d_connectorsMutex);
    const auto node = d_connectors.extract(sourceId);
    return node ? node.mapped() : nullptr;
}

void ChannelPool::cancelConnect(int sourceId) {
    if (const auto connector = removeConnector(sourceId)) connector->cancel();
}

bool ChannelPool::onConnected(Connector& connector, std::unique_ptr<qavso::StreamSocket>* socket) {
    const ConnectOptions& options = connector.options();
    const Channel::Settings settings{0, connector.sourceId(), Channel::CONNECTED, options.allowHalfOpenConnections,
                                     options.alwaysEnqueue};
    if (!open(socket, settings, options.enableRead)) return false;
    removeConnector(connector.sourceId());
    return true;
}

void ChannelPool::onConnectFailure(Connector& connector, int event, int errorCode, bool isLast) {
    const int sourceId = connector.sourceId();
    if (isLast) removeConnector(sourceId);
    d_poolState(event, sourceId, errorCode, isLast);
}

int ChannelPool::listen(int serverId, const ListenOptions& options, int* errorCode) {
    const auto listener = std::make_shared<Listener>(serverId, options, &leastLoadedManager().events,
                                                     static_cast<Listener::Owner*>(this));
    const qormt::LockGuard lock(d_listenersMutex);
    if (d_listeners.contains(serverId)) {
        if (errorCode) *errorCode = 0;
        return 1;
    }
    const int rc = listener->open(errorCode);
    if (rc == 0) d_listeners[serverId] = listener;
    return rc;
}

int ChannelPool::close(int serverId) {
    const auto listener = findListener(serverId);
    if (!listener) return -1;
    listener->close();
    const qormt::LockGuard lock(d_listenersMutex);
    d_listeners.erase(serverId);
    return 0;
}

std::shared_ptr<Listener> ChannelPool::findListener(int serverId) {
    const qormt::LockGuard lock(d_listenersMutex);
    const auto listener = d_listeners.find(serverId);
    return listener == d_listeners.end() ? nullptr : listener->second;
}

void ChannelPool::onAccepted(Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) {
    const ListenOptions& options = listener.options();
    const Channel::Settings settings{0, listener.serverId(), Channel::ACCEPTED, options.allowHalfOpenConnections,
                                     options.alwaysEnqueue};
    if (!open(&socket, settings, options.enableRead)) {
        d_poolState(PoolEvent::CHANNEL_LIMIT, listener.serverId(), 0, false);
    }
}

void ChannelPool::onAcceptFailure(Listener& listener, int event, int errorCode) {
    d_poolState(event, listener.serverId(), errorCode, false);
}

int ChannelPool::import(std::unique_ptr<qavso::StreamSocket>* socket, int sourceId, bool enableRead,
                        bool allowHalfOpenConnections, bool alwaysEnqueue) {
    return open(socket, {0, sourceId, Channel::IMPORTED, allowHalfOpenConnections, alwaysEnqueue}, enableRead) ? 0 : -1;
}

// Takes the socket, unless the pool is full.
bool ChannelPool::open(std::unique_ptr<qavso::StreamSocket>* socket, Channel::Settings settings, bool enableRead) {
    int numChannels = d_numChannels;
    do {
        if (numChannels >= d_configuration.maxConnections) return false;
    } while (!d_numChannels.compare_exchange_weak(numChannels, numChannels + 1));
    settings.channelId = d_channels.add(nullptr);
    if (settings.channelId == 0) {
        --d_numChannels;
        return false;
    }
    Manager& manager = leastLoadedManager();
    ++manager.numChannels;
    const auto channel = std::make_shared<Channel>(std::move(*socket), settings, d_configuration, d_readBuffers,
                                                   &manager.events, static_cast<Channel::Owner*>(this));
    d_channels.replace(settings.channelId, channel);
    channel->start(enableRead);
    if (numChannels + 1 == d_configuration.maxConnections) {
        manager.events.execute([this, sourceId = settings.type == Channel::ACCEPTED ? 0 : settings.sourceId] {
            d_poolState(PoolEvent::CHANNEL_LIMIT, sourceId, 0, false);
        });
    }
    return true;
}

void ChannelPool::onChannelClosed(Channel& channel) {
    {
        const qormt::LockGuard lock(d_metricsMutex);
        d_closedTotals += totalsOf(channel);
        d_channels.remove(channel.id());
    }
    --d_numChannels;
    for (const auto& manager : d_managers) {
        if (&manager->events == &channel.manager()) --manager->numChannels;
    }
}

std::shared_ptr<Channel> ChannelPool::findChannel(int channelId) const {
    std::shared_ptr<Channel> channel;
    return d_channels.find(channelId, &channel) == 0 ? channel : nullptr;
}

ChannelPool::Manager& ChannelPool::leastLoadedManager() {
    return **std::min_element(d_managers.begin(), d_managers.end(),
                              [](const auto& a, const auto& b) { return a->numChannels < b->numChannels; });
}

void ChannelPool::execute(TcpTimerEventManager::Callback job) { leastLoadedManager().events.execute(std::move(job)); }

int ChannelPool::registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                               const qors::TimeInterval& period, int clockId, int channelId) {
    const auto channel = findChannel(channelId);
    return channel ? d_clocks.add(clockId, std::move(callback), startTime, period, &channel->manager()) : 2;
}

int ChannelPool::registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                               const qors::TimeInterval& period, int clockId) {
    return d_clocks.add(clockId, std::move(callback), startTime, period, &leastLoadedManager().events);
}

ChannelPool::ByteTotals& ChannelPool::ByteTotals::operator+=(const ByteTotals& other) {
    numRead += other.numRead;
    numWritten += other.numWritten;
    numRequestedToBeWritten += other.numRequestedToBeWritten;
    return *this;
}

ChannelPool::ByteTotals ChannelPool::byteTotals(bool isReset) {
    const qormt::LockGuard lock(d_metricsMutex);
    ByteTotals open;
    for (const auto& entry : d_channels.entries()) {
        if (entry.object) open += totalsOf(*entry.object);
    }
    ByteTotals totals = d_closedTotals;
    totals += open;
    if (isReset) d_closedTotals = {-open.numRead, -open.numWritten, -open.numRequestedToBeWritten};
    return totals;
}

void ChannelPool::measure() {
    std::vector<int> percentages;
    for (const auto& manager : d_managers) {
        qavso::TimeMetrics& metrics = *manager->events.timeMetrics();
        percentages.push_back(metrics.percentage(qavso::TimeMetrics::CPU_CATEGORY));
        metrics.resetAll();
    }
    {
        const qormt::LockGuard lock(d_metricsMutex);
        d_busyMetrics.swap(percentages);
    }
    qors::TimeInterval interval;
    interval.setSecondsFromDouble(d_configuration.metricsInterval);
    d_managers[0]->events.registerTimer(qors::SystemTime::nowRealtimeClock() + interval, [this] { measure(); });
}

std::vector<int> ChannelPool::busyMetrics() {
    const qormt::LockGuard lock(d_metricsMutex);
    return d_busyMetrics;
}

int ChannelPool::busyMetricsAverage() {
    const std::vector<int> metrics = busyMetrics();
    return metrics.empty() ? 0 : std::accumulate(metrics.begin(), metrics.end(), 0) / static_cast<int>(metrics.size());
}

}  // namespace Tarnwell::qavmt
