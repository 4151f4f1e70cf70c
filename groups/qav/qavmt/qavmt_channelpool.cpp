/*
 * Spreads sockets over a fixed set of event-manager threads and keeps the books on them. A socket
 * that was connected, accepted or imported passes through open(), which checks the limit, reserves
 * an id in the catalog and picks the manager with the fewest channels. Events come back through
 * the private Owner interfaces; CHANNEL_DOWN takes the channel out of the catalog and folds its
 * byte counts into the closed totals. Functions that take an id look it up under d_mutex and then
 * work on a shared pointer with the lock released. Where both mutexes are needed, d_startMutex
 * comes first.
 */
#include "qavmt_channelpool.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <numeric>

#include "qavso_hostresolver.h"
#include "qors_log.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {
namespace {

using qormt::LockGuard;

// In the order of the pool's counters.
std::array<int64_t, 3> countsOf(const Channel& channel) {
    // total() and remove() index this array with Counter, so 0 must be READ, 1 WRITTEN and 2
    // REQUESTED; whoever reorders one has to reorder the other.
    return {channel.numBytesRead(), channel.numBytesWritten(), channel.numBytesRequestedToBeWritten()};
}

// Gives back its first argument, so that callers can set the error and return in one expression. A
// null errorCode means that the caller doesn't want the detail.
int fail(int result, int* errorCode, int error) {
    if (errorCode) *errorCode = error;
    return result;
}

// The result of a socket's function.
int withErrno(int result, int* errorCode) { return result == 0 ? 0 : fail(result, errorCode, errno); }

}  // namespace

// A maxThreads of 0 or less still gives one manager. d_numChannels and d_busyMetrics take their
// sizes from d_managers, which works because d_managers is declared before them. d_busyMetrics
// stays empty when no time is measured.
ChannelPool::ChannelPool(const ChannelPoolConfiguration& configuration, qenbb::BlobBufferFactory* readBuffers,
                         ChannelStateCallback channelState, DataCallback data, PoolStateCallback poolState)
    : d_configuration(configuration),
      d_readBuffers(readBuffers),
      d_channelState(std::move(channelState)),
      d_data(std::move(data)),
      d_poolState(std::move(poolState)),
      d_managers(std::max(configuration.maxThreads, 1)),
      d_numChannels(d_managers.size()),
      d_busyMetrics(configuration.collectTimeMetrics ? d_managers.size() : 0) {
    // The vector was sized with null pointers. After this loop it no longer changes, which is why
    // other functions read it without a lock.
    for (auto& manager : d_managers) manager = std::make_unique<TcpTimerEventManager>(configuration.collectTimeMetrics);
}

// stop() refuses only on a thread of the pool. That thread can't end itself and then go on to
// destroy its manager, so the process ends here instead.
ChannelPool::~ChannelPool() {
    const int rc = stop();
    if (rc == 0) return;
    qors::Log::logFormattedMessage(qors::LogSeverity::ERROR, __FILE__, __LINE__,
                                   "(PID: %d) 'stop' failed in qavmt_ChannelPool's  destructor.rc = %d.\n", getpid(),
                                   rc);
    std::abort();
}

// ---- Start and stop

bool ChannelPool::isOwnThread() const {
    // Guards start() and stop() against their own threads: one that waited for d_startMutex could
    // block a stop() which holds it and waits for that very thread to end.
    return std::any_of(d_managers.begin(), d_managers.end(),
                       [](auto& manager) { return manager->isDispatcherThread(); });
}

int ChannelPool::start() {
    // On a thread of the pool the threads are evidently running, so there is nothing to do, and
    // d_startMutex must not be touched.
    if (isOwnThread()) return 0;
    const LockGuard lock(d_startMutex);
    if (d_isStarted) return 0;
    qormt::ThreadAttributes attributes;
    attributes.stackSize = d_configuration.threadStackSize;
    for (size_t i = 0; i < d_managers.size(); ++i) {
        // Set afresh in each round, or the numbers would pile up: "io" gives "io1" and "io2", not
        // "io1" and "io12".
        attributes.threadName = d_configuration.threadName;
        if (!attributes.threadName.empty() && d_configuration.addManagerIndexToThreadName) {
            attributes.threadName += std::to_string(i + 1);
        }
        // All or nothing: if the third manager fails, the second and then the first are disabled
        // again. d_isStarted stays false, so a later start() tries anew.
        if (const int rc = d_managers[i]->enable(attributes)) {
            while (i > 0) d_managers[--i]->disable();
            return rc;
        }
    }
    d_isStarted = true;
    // Begins the chain of timers in which measure() registers its own next call. Each start needs
    // this, since stopThreads() deregisters what the managers had.
    if (d_configuration.collectTimeMetrics) measure();
    return 0;
}

int ChannelPool::stop() {
    if (isOwnThread()) return -1;
    const LockGuard lock(d_startMutex);
    // While the threads still run, so that channels can send and report their last events.
    // stopThreads() calls closeAll() again for what came in between.
    closeAll();
    stopThreads();
    return 0;
}

int ChannelPool::stopAndRemoveAllChannels() {
    if (isOwnThread()) return -1;
    const LockGuard startLock(d_startMutex);
    // Without a closeAll() before it: the threads are gone when the channels are shut down, so no
    // last events are delivered.
    stopThreads();
    const LockGuard lock(d_mutex);
    // A fresh catalog is what makes the ids start over. One that still has an entry must stay, or
    // that channel could no longer be found or removed.
    if (d_channels->length() == 0) d_channels.emplace();  // unless another thread has just imported one
    return 0;
}

// Empties both maps under the lock but calls their objects after releasing it, because
// onConnected(), onAcceptFailure() and remove() take d_mutex themselves.
void ChannelPool::closeAll() {
    LockGuard lock(d_mutex);
    const auto connectors = std::exchange(d_connectors, {});
    const auto listeners = std::exchange(d_listeners, {});
    lock.unlock();
    for (const auto& [sourceId, connector] : connectors) connector->cancel();
    for (const auto& [serverId, listener] : listeners) listener->close();
    // Last, so that the copy from channels() includes those which connectors and listeners have
    // made up to now.
    for (const auto& [channelId, channel] : channels()) channel->shutdown(Channel::BOTH);
}

// Drops whatever the threads leave behind, without events.
void ChannelPool::stopThreads() {
    for (const auto& manager : d_managers) manager->disable();
    d_isStarted = false;
    // The threads have ended, so nothing that is closed here can report back to the user any more.
    closeAll();
    for (const auto& [channelId, channel] : channels()) {
        // Called directly, as no thread is left to bring CHANNEL_DOWN. A channel that another
        // thread has imported since closeAll() isn't closed, and keeps its entry.
        if (channel->isClosed()) remove(*channel);
    }
    d_clocks.removeAll();
    for (const auto& manager : d_managers) {
        manager->deregisterAll();
        manager->clearExecuteQueue();
    }
}

// ---- Connecting

int ChannelPool::connect(int sourceId, const ConnectOptions& options, int* errorCode) {
    // Done before anything is registered, so that a failure leaves no trace of this source id.
    if (options.socketPtr && *options.socketPtr &&
        (*options.socketPtr)->setBlockingMode(qavso::BlockingMode::NON_BLOCKING) != 0) {
        return fail(-7, errorCode, errno);
    }
    qavso::IPv4Address address;
    if (const auto* fixed = std::get_if<qavso::IPv4Address>(&options.serverEndpoint)) address = *fixed;
    // For a name, at least the port is set here. The look-up comes before d_mutex is taken, since
    // it may take long and would hold up the whole pool.
    if (const auto* endpoint = std::get_if<qavso::Endpoint>(&options.serverEndpoint)) {
        address.setPort(endpoint->port);
        if (options.resolutionMode == ConnectOptions::RESOLVE_AT_CONNECT &&
            qavso::HostResolver::getAddress(&address, endpoint->hostname.c_str(), errorCode) != 0) {
            return -2;
        }
    }
    const LockGuard lock(d_mutex);
    // Inserts a null pointer when the id is new; the same locked stretch fills it. A pointer that
    // is there already means a connection on its way.
    std::shared_ptr<Connector>& connector = d_connectors[sourceId];
    if (connector) return fail(1, errorCode, 0);
    // The cast has to be here, because make_shared can't convert to a private base.
    connector = std::make_shared<Connector>(sourceId, options, address, d_managers[findLeastLoadedManager()].get(),
                                            static_cast<Connector::Owner*>(this));
    // Still under the lock, so that cancelConnect() can't take the connector out between its
    // registration and its start.
    connector->start();
    return 0;
}

int ChannelPool::connect(const ConnectOptions::Server& server, int numAttempts, const qors::TimeInterval& interval,
                         int sourceId, int* errorCode) {
    ConnectOptions options;
    options.serverEndpoint = server;
    options.numAttempts = numAttempts;
    options.timeout = interval;
    return connect(sourceId, options, errorCode);
}

// Taking the node out hands the connector to one caller alone. When success and cancelConnect()
// race, the loser gets null and does nothing.
std::shared_ptr<Connector> ChannelPool::removeConnector(int sourceId) {
    const LockGuard lock(d_mutex);
    const auto node = d_connectors.extract(sourceId);
    return node ? node.mapped() : nullptr;
}

void ChannelPool::cancelConnect(int sourceId) {
    if (const auto connector = removeConnector(sourceId)) connector->cancel();
}

bool ChannelPool::onConnected(Connector& connector, std::unique_ptr<qavso::StreamSocket>* socket) {
    const ConnectOptions& options = connector.options();
    // The channel id of 0 is a placeholder that open() replaces.
    const Channel::Settings settings{0, connector.sourceId(), Channel::CONNECTED, options.allowHalfOpenConnections,
                                     options.alwaysEnqueue};
    // The connector leaves the map after the channel has been made, so there is no moment at which
    // the source id belongs to neither. When the pool is full, socket and connector both stay
    // where they are.
    if (!open(socket, settings, options.enableRead)) return false;
    removeConnector(connector.sourceId());
    return true;
}

void ChannelPool::onConnectFailure(Connector& connector, int event, int errorCode, bool isLast) {
    const int sourceId = connector.sourceId();
    // Before the callback, so that the user can call connect() with the same source id from within
    // it.
    if (isLast) removeConnector(sourceId);
    d_poolState(event, sourceId, errorCode, isLast);
}

// ---- Listening

int ChannelPool::listen(int serverId, const ListenOptions& options, int* errorCode) {
    // Built before the lock is taken, since leastLoadedManager() takes it too.
    const auto listener =
        std::make_shared<Listener>(serverId, options, &leastLoadedManager(), static_cast<Listener::Owner*>(this));
    const LockGuard lock(d_mutex);
    if (d_listeners.contains(serverId)) return fail(1, errorCode, 0);
    // Opened under the lock, so that two calls with one id can't both succeed. A listener enters
    // the map only when it is open.
    const int rc = listener->open(errorCode);
    if (rc == 0) d_listeners[serverId] = listener;
    return rc;
}

int ChannelPool::listen(const qavso::IPv4Address& address, int backlog, int serverId, bool reuseAddress,
                        const qavso::SocketOptions* socketOptions, int* errorCode) {
    const auto options = ListenOptions::make(address, backlog, reuseAddress, socketOptions);
    // No options come back when the flag contradicts the socket options, for instance reuseAddress
    // false beside options that set it to true.
    return options ? listen(serverId, *options, errorCode) : fail(ListenOptions::CONFLICTING_REUSE, errorCode, 0);
}

int ChannelPool::close(int serverId) {
    LockGuard lock(d_mutex);
    const auto node = d_listeners.extract(serverId);
    lock.unlock();
    if (!node) return -1;
    node.mapped()->close();
    return 0;
}

std::shared_ptr<Listener> ChannelPool::findListener(int serverId) const {
    const LockGuard lock(d_mutex);
    const auto listener = d_listeners.find(serverId);
    return listener == d_listeners.end() ? nullptr : listener->second;
}

int ChannelPool::serverAddress(qavso::IPv4Address* result, int serverId) const {
    const auto listener = findListener(serverId);
    if (listener) *result = listener->localAddress();
    return listener ? 0 : -1;
}

// Takes the level before the option, unlike setServerSocketOption(), which has them the other way
// round. Both are ints, so the compiler won't notice a mix-up.
int ChannelPool::getServerSocketOption(int* result, int level, int option, int serverId, int* errorCode) const {
    const auto listener = findListener(serverId);
    return listener ? withErrno(listener->socket().socketOption(result, level, option), errorCode) : 1;
}

int ChannelPool::setServerSocketOption(int option, int level, int value, int serverId, int* errorCode) {
    const auto listener = findListener(serverId);
    return listener ? withErrno(listener->socket().setOption(level, option, value), errorCode) : 1;
}

void ChannelPool::onAccepted(Listener& listener, std::unique_ptr<qavso::StreamSocket> socket) {
    const ListenOptions& options = listener.options();
    const Channel::Settings settings{0, listener.serverId(), Channel::ACCEPTED, options.allowHalfOpenConnections,
                                     options.alwaysEnqueue};
    // On failure the socket is still in the parameter and is destroyed on return; the user learns
    // of it through the server's id.
    if (!open(&socket, settings, options.enableRead)) {
        d_poolState(PoolEvents::CHANNEL_LIMIT, listener.serverId(), 0, false);
    }
}

void ChannelPool::onAcceptFailure(Listener& listener, int event, int errorCode) {
    // A listener may have closed itself on the failure. The pointers are compared because its id
    // may belong to a newer listener by now, which must stay.
    if (listener.isClosed() && findListener(listener.serverId()).get() == &listener) close(listener.serverId());
    d_poolState(event, listener.serverId(), errorCode, false);
}

// ---- Channels come and go

int ChannelPool::import(std::unique_ptr<qavso::StreamSocket>* socket, int sourceId, bool enableRead,
                        bool allowHalfOpenConnections, bool alwaysEnqueue) {
    return open(socket, {0, sourceId, Channel::IMPORTED, allowHalfOpenConnections, alwaysEnqueue}, enableRead) ? 0 : -1;
}

// Takes the socket, unless the pool is full.
bool ChannelPool::open(std::unique_ptr<qavso::StreamSocket>* socket, Channel::Settings settings, bool enableRead) {
    // Held throughout, so that the check of the limit and the new entry are one step, and nobody
    // sees the null entry below.
    const LockGuard lock(d_mutex);
    if (d_channels->length() >= d_configuration.maxConnections) return false;
    // The channel wants its id when it is constructed, so the id is reserved with a null pointer
    // first. An id of 0 means that the catalog gave none; the socket hasn't been moved yet.
    settings.channelId = d_channels->add(nullptr);
    if (settings.channelId == 0) return false;
    const size_t index = findLeastLoadedManager();
    ++d_numChannels[index];
    const auto channel = std::make_shared<Channel>(std::move(*socket), settings, d_configuration, d_readBuffers,
                                                   d_managers[index].get(), static_cast<Channel::Owner*>(this));
    // In the catalog before it starts, so that its first events find it there.
    d_channels->replace(settings.channelId, channel);
    channel->start(enableRead);
    if (d_channels->length() == d_configuration.maxConnections) {
        // Reported by the channel that fills the last place: with a limit of 3, by the third. It
        // goes through the channel's thread because d_mutex is held here and callbacks must come
        // without it. Accepted channels report 0 instead of a source id.
        channel->execute([this, sourceId = settings.type == Channel::ACCEPTED ? 0 : settings.sourceId] {
            d_poolState(PoolEvents::CHANNEL_LIMIT, sourceId, 0, false);
        });
    }
    return true;
}

void ChannelPool::onChannelEvent(Channel& channel, int event) {
    // Before the callback, so that the user finds the place free and may import another socket
    // from within it.
    if (event == ChannelEvents::CHANNEL_DOWN) remove(channel);
    d_channelState(channel, event);
}

// The caller holds a reference to the channel.
void ChannelPool::remove(const Channel& channel) {
    const LockGuard lock(d_mutex);
    // Decides who does the bookkeeping: a second call for the same channel ends here, and nothing
    // is counted twice.
    if (d_channels->remove(channel.id()) != 0) return;
    --d_numChannels[indexOf(channel.manager())];
    // Under the same lock as the removal, so that total() finds these bytes either in the catalog
    // or here, never in both.
    for (int counter = 0; counter < NUM_COUNTERS; ++counter) d_closedTotals[counter] += countsOf(channel)[counter];
}

std::vector<ChannelPool::Channels::Entry> ChannelPool::channels() const {
    const LockGuard lock(d_mutex);
    return d_channels->entries();
}

std::shared_ptr<Channel> ChannelPool::findChannel(int channelId) const {
    // Declared before the lock and so destroyed after it: should this be the last reference, the
    // channel isn't destroyed under d_mutex. A closed channel gives null even while it waits in
    // the catalog for its CHANNEL_DOWN.
    std::shared_ptr<Channel> channel;
    const LockGuard lock(d_mutex);
    return d_channels->find(channelId, &channel) == 0 && !channel->isClosed() ? channel : nullptr;
}

// ---- Channels by their ids

std::shared_ptr<qavso::StreamSocket> ChannelPool::streamSocket(int channelId) const {
    const auto channel = findChannel(channelId);
    // Points to the socket but shares ownership of the channel, so the socket can't vanish while
    // the result is held.
    return {channel, channel ? &channel->socket() : nullptr};
}

int ChannelPool::getChannelContext(int channelId) const {
    const auto channel = findChannel(channelId);
    return channel ? channel->context() : 0;
}

void ChannelPool::setChannelContext(int channelId, int context) {
    if (const auto channel = findChannel(channelId)) channel->setContext(context);
}

int ChannelPool::write(int channelId, const qenbb::Blob& data, int highWaterMark) {
    const auto channel = findChannel(channelId);
    return channel ? channel->write(data, highWaterMark) : Channel::NOT_OPEN;
}

int ChannelPool::writeIovecs(int channelId, const qavso::ConstBuffer* buffers, int count) {
    // One buffer of exactly the summed length, so "ab" and "c" end up side by side in 3 bytes.
    const qenbb::BlobBuffer room(static_cast<int>(qavso::IoVecUtil::length(buffers, count)));
    qenbb::Blob data(&room, 1);
    qavso::IoVecUtil::appendToBlob(&data, buffers, count);
    return write(channelId, data);
}

int ChannelPool::shutdown(int channelId, int kind) {
    const auto channel = findChannel(channelId);
    return channel ? channel->shutdown(kind) : -1;
}

int ChannelPool::enableRead(int channelId) {
    const auto channel = findChannel(channelId);
    if (channel) channel->enableRead();
    return channel ? 0 : -1;
}

int ChannelPool::disableRead(int channelId) {
    const auto channel = findChannel(channelId);
    if (channel) channel->disableRead();
    return channel ? 0 : -1;
}

int ChannelPool::executeInChannelThread(TcpTimerEventManager::Callback job, int channelId) {
    const auto channel = findChannel(channelId);
    if (channel) channel->execute(std::move(job));
    return channel ? 0 : -1;
}

int ChannelPool::getLocalAddress(qavso::IPv4Address* result, int channelId) const {
    const auto channel = findChannel(channelId);
    if (channel) *result = channel->localAddress();
    return channel ? 0 : -1;
}

int ChannelPool::setWriteQueueWatermarks(int channelId, std::optional<int> lowWater, std::optional<int> highWater) {
    const auto channel = findChannel(channelId);
    if (channel) channel->setWriteQueueWatermarks(lowWater, highWater);
    return channel ? 0 : -1;
}

int ChannelPool::resetRecordedMaxWriteQueueSize(int channelId) {
    const auto channel = findChannel(channelId);
    if (channel) channel->resetRecordedMaxWriteQueueSize();
    return channel ? 0 : -1;
}

int ChannelPool::getPeerAddress(qavso::IPv4Address* result, int channelId) const {
    const auto channel = findChannel(channelId);
    if (channel) *result = channel->peerAddress();
    return channel ? 0 : 1;
}

// The option comes before the level here, while the socket's own function wants the level first.
int ChannelPool::getSocketOption(int* result, int option, int level, int channelId, int* errorCode) const {
    const auto socket = streamSocket(channelId);
    return socket ? withErrno(socket->socketOption(result, level, option), errorCode) : 1;
}

int ChannelPool::setSocketOption(int option, int level, int value, int channelId, int* errorCode) {
    const auto socket = streamSocket(channelId);
    return socket ? withErrno(socket->setOption(level, option, value), errorCode) : 1;
}

int ChannelPool::getLingerOptions(linger* result, int channelId, int* errorCode) const {
    const auto socket = streamSocket(channelId);
    return socket ? withErrno(socket->lingerOptions(result), errorCode) : 1;
}

int ChannelPool::setLingerOptions(const linger& options, int channelId, int* errorCode) {
    const auto socket = streamSocket(channelId);
    return socket ? withErrno(socket->setLingerOptions(options), errorCode) : 1;
}

int ChannelPool::getChannelStatistics(int64_t* numRead, int64_t* numRequestedToBeWritten, int64_t* numWritten,
                                      int channelId) const {
    const auto channel = findChannel(channelId);
    if (!channel) return 1;
    *numRead = channel->numBytesRead();
    *numRequestedToBeWritten = channel->numBytesRequestedToBeWritten();
    *numWritten = channel->numBytesWritten();
    return 0;
}

int ChannelPool::getChannelWriteQueueSize(int64_t* maxSize, int64_t* currentSize, int channelId) const {
    const auto channel = findChannel(channelId);
    if (!channel) return 1;
    *maxSize = channel->recordedMaxWriteQueueSize();
    *currentSize = channel->writeQueueSize();
    return 0;
}

int ChannelPool::getChannelManagerIndex(int* result, int channelId) const {
    const auto channel = findChannel(channelId);
    if (channel) *result = static_cast<int>(indexOf(channel->manager()));
    return channel ? 0 : 1;
}

// ---- The threads

size_t ChannelPool::findLeastLoadedManager() const {
    // Ties go to the lowest index: counts of 2, 1 and 1 give 1. Connectors and listeners aren't
    // counted.
    return std::min_element(d_numChannels.begin(), d_numChannels.end()) - d_numChannels.begin();
}

TcpTimerEventManager& ChannelPool::leastLoadedManager() const {
    const LockGuard lock(d_mutex);
    return *d_managers[findLeastLoadedManager()];
}

// The manager must be one of the pool's, or the loop runs past the end.
size_t ChannelPool::indexOf(const TcpTimerEventManager& manager) const {
    size_t index = 0;
    while (d_managers[index].get() != &manager) ++index;
    return index;
}

void ChannelPool::execute(TcpTimerEventManager::Callback job) { leastLoadedManager().execute(std::move(job)); }

int ChannelPool::registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                               const qors::TimeInterval& period, int clockId, int channelId) {
    const auto channel = findChannel(channelId);
    return channel ? d_clocks.add(clockId, std::move(callback), startTime, period, &channel->manager()) : 2;
}

int ChannelPool::registerClock(TcpTimerEventManager::Callback callback, const qors::TimeInterval& startTime,
                               const qors::TimeInterval& period, int clockId) {
    return d_clocks.add(clockId, std::move(callback), startTime, period, &leastLoadedManager());
}

// ---- Statistics

int64_t ChannelPool::total(Counter counter, bool isReset) {
    const LockGuard lock(d_mutex);
    int64_t sum = d_closedTotals[counter];
    for (const auto& [channelId, channel] : d_channels->entries()) sum += countsOf(*channel)[counter];
    // Open channels keep their own counters, so a reset makes the closed total negative. With 100
    // closed and 40 open bytes the sum is 140 and leaves -40; the next call gives -40 + 40 = 0.
    if (isReset) d_closedTotals[counter] -= sum;
    return sum;
}

// Runs first on the caller of start(), then on the first manager's thread. The reset makes each
// percentage cover just the time since the last call.
void ChannelPool::measure() {
    const LockGuard lock(d_mutex);
    for (size_t i = 0; i < d_managers.size(); ++i) {
        qavso::TimeMetrics& metrics = *d_managers[i]->timeMetrics();
        d_busyMetrics[i] = metrics.percentage(qavso::TimeMetrics::CPU_CATEGORY);
        metrics.resetAll();
    }
    qors::TimeInterval interval;
    interval.setSecondsFromDouble(d_configuration.metricsInterval);
    d_managers[0]->registerTimer(qors::SystemTime::nowRealtimeClock() + interval, [this] { measure(); });
}

std::vector<int> ChannelPool::busyMetrics() const {
    const LockGuard lock(d_mutex);
    return d_busyMetrics;
}

int ChannelPool::busyMetricsAverage() const {
    const std::vector<int> metrics = busyMetrics();
    // Rounded down: 50 and 25 give 37. Without measurements the check avoids a division by zero.
    return metrics.empty() ? 0 : std::accumulate(metrics.begin(), metrics.end(), 0) / static_cast<int>(metrics.size());
}

std::vector<ChannelPool::HandleInfo> ChannelPool::getHandleStatistics() const {
    std::vector<HandleInfo> result;
    const auto add = [&](const auto& user, int handle, Channel::Type type, int channelId, int userId) {
        // Leaves out whoever has no descriptor at the moment.
        if (handle == -1) return;
        result.push_back({handle, type, channelId, user->creationTime(), user->manager().dispatcherThread(), userId});
    };
    const LockGuard lock(d_mutex);
    for (const auto& [id, listener] : d_listeners)
        add(listener, listener->socket().handle(), Channel::LISTENING, -1, id);
    for (const auto& [id, connector] : d_connectors) add(connector, connector->handle(), Channel::CONNECTING, -1, id);
    for (const auto& [id, channel] : d_channels->entries()) {
        add(channel, channel->socket().handle(), channel->settings().type, id, channel->settings().sourceId);
    }
    return result;
}

}  // namespace Tarnwell::qavmt
