#include "zrkapi_platformcontroller.h"

#include <algorithm>
#include <climits>
#include <ostream>
#include <utility>

#include "zrkapi_export.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

namespace Tarnwell {

using qormt::LockGuard;

PlatformController::PlatformController(const Settings& settings, std::shared_ptr<PlatformProxy> proxy,
                                       std::shared_ptr<qenmt::TimerEventScheduler> timerScheduler,
                                       Ref<EventDispatcherImpl> dispatcher,
                                       std::shared_ptr<PointOfPresenceIdList> pointOfPresenceIdList,
                                       std::shared_ptr<PointOfPresenceIdMap> pointOfPresenceIdMap)
    : d_settings(settings),
      d_proxy(std::move(proxy)),
      d_timerScheduler(std::move(timerScheduler)),
      d_dispatcher(std::move(dispatcher)),
      d_pointOfPresenceIdList(std::move(pointOfPresenceIdList)),
      d_pointOfPresenceIdMap(std::move(pointOfPresenceIdMap)),
      d_strategy(
          d_proxy->platformIds(), [this] { onSessionStarted(); }, settings.numStartAttempts, settings.sessionId) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.platformcontroller", settings.sessionId);
    for (const int id : d_proxy->platformIds()) d_platforms.emplace_back(id);
}

// ---- Start and stop

int PlatformController::start(SetupCallback setupCallback) {
    const Step step(this);
    {
        LockGuard guard(d_mutex);
        if (d_isStopped) return fail(STOPPED, "Session stopped");
        if (const int rc = d_proxy->start()) return rc;
        d_setupCallback = std::move(setupCallback);
        d_isRunning = true;
    }
    startAllPlatforms();
    return 0;
}

void PlatformController::stop(bool isAsync) {
    {
        const Step step(this);
        LockGuard guard(d_mutex);
        if (!d_isStopped && !isAnyBusy()) d_endCode = STOPPED;
        d_isStopped = true;
        // A timer that can't be cancelled is just coming, and finds the controller stopped.
        for (Platform& platform : d_platforms) {
            if (platform.timer != NO_TIMER && d_timerScheduler->cancelEvent(platform.timer) == 0) {
                platform.timer = NO_TIMER;
            }
        }
    }
    d_proxy->stop(isAsync);
    if (isAsync) return;
    LockGuard guard(d_mutex);
    while (d_numSteps > 0 || isAnyWaiting()) d_stepEnded.wait(d_mutex);
}

void PlatformController::beginStep() {
    LockGuard guard(d_mutex);
    ++d_numSteps;
}

void PlatformController::endStep() {
    LockGuard guard(d_mutex);
    if (d_numSteps == 1 && d_isRunning && !isAnyBusy() && !isAnyWaiting()) {
        d_isRunning = false;
        d_isStopped = true;
        const int code = d_endCode;
        guard.unlock();
        d_statusCallback(PRIMARY_CONNECTION, TERMINATED);
        postSetupCallback(code, PRIMARY_CONNECTION);
        guard.lock();
    }
    --d_numSteps;
    d_stepEnded.broadcast();
}

bool PlatformController::isAnyBusy() const {
    return std::any_of(d_platforms.begin(), d_platforms.end(),
                       [](const Platform& platform) { return platform.state != Platform::IDLE; });
}

bool PlatformController::isAnyWaiting() const {
    return std::any_of(d_platforms.begin(), d_platforms.end(),
                       [](const Platform& platform) { return platform.timer != NO_TIMER; });
}

template <class Event>
void PlatformController::tellStrategy(Event event) {
    LockGuard strategyGuard(d_strategyMutex);
    {
        LockGuard guard(d_mutex);
        if (d_isStarted || d_isStopped) return;
    }
    event(d_strategy);
}

// ---- Attempts to connect

// Also those that have been given up.
void PlatformController::startAllPlatforms() {
    {
        LockGuard guard(d_mutex);
        for (Platform& platform : d_platforms) platform.numFailures = 0;
    }
    const auto find = [this](size_t index) {
        LockGuard guard(d_mutex);
        return index < d_platforms.size() ? &d_platforms[index] : nullptr;
    };
    for (size_t index = 0; Platform* const platform = find(index); ++index) startPlatform(*platform, false);
}

void PlatformController::startPlatform(Platform& platform, bool isFromTimer) {
    ZRK_LOG_TO(d_category, DEBUG) << aboutPlatform("Starting platform", platform.id);
    {
        LockGuard guard(d_mutex);
        if (isFromTimer) platform.timer = NO_TIMER;
        const char* refusal = nullptr;
        const bool isDouble = findTwin(platform);
        if (platform.state != Platform::IDLE || platform.timer != NO_TIMER) {
            refusal = "Already starting, started or scheduled starting";
        } else if (!platform.isActive) {
            refusal = "Platform is not active.";
        } else if (isDouble) {
            refusal = "Another platform is connected to the same server.";
        } else if (d_isStopped) {
            refusal = "Start refused due to stopped controller";
        }
        if (refusal) {
            ZRK_LOG_TO(d_category, DEBUG) << refusal;
            guard.unlock();
            if (isDouble) excuseFromStart(platform);
            return;
        }
        platform.state = Platform::BUSY;
        const int rc = exported([&] {  // without memory it fails, too
            return d_proxy->startPlatform(
                platform.id,
                [weak = weak_from_this(), &platform](PlatformProxy::EventType type, int code,
                                                     const ConnectionContext& context) {
                    if (const auto self = weak.lock()) self->onConnectionEvent(platform, type, code, context);
                },
                d_settings.connectTimeout);
        });
        if (rc == 0) return;
        ZRK_LOG_TO(d_category, DEBUG)
            << aboutPlatform("Failed to start platform", platform.id).addAttribute("ResultCode", rc);
    }
    platformFailed(platform, ZRKAPI_ERROR_IO_ERROR);
}

void PlatformController::delayStart(Platform& platform) {
    const qors::TimeInterval& interval = d_settings.reconnectionInterval;
    ZRK_LOG_TO(d_category, DEBUG)
        << (LogMessage() << "Delay start platform with interval " << interval).addAttribute("PlatformId", platform.id);
    LockGuard guard(d_mutex);
    if (d_isStopped || platform.state != Platform::IDLE || platform.timer != NO_TIMER) return;
    platform.timer =
        d_timerScheduler->scheduleEvent(d_timerScheduler->now() + interval, [weak = weak_from_this(), &platform] {
            const auto self = weak.lock();
            if (!self) return;
            const Step step(self.get());
            self->startPlatform(platform, true);
        });
}

void PlatformController::platformFailed(Platform& platform, int code) {
    bool isRetried = false;
    {
        LockGuard guard(d_mutex);
        platform.state = Platform::IDLE;
        d_endCode = code;
        if (d_isStopped) return;
        const bool isDouble = findTwin(platform);
        const bool isTriedForever =
            d_settings.autoRestart && (d_settings.numStartAttempts == INT_MAX || (d_isStarted && !d_connected.empty()));
        if (!isTriedForever) ++platform.numFailures;
        isRetried = platform.isActive && !isDouble && d_settings.autoRestart &&
                    (isTriedForever || platform.numFailures < d_settings.numStartAttempts);
        if (!isRetried && !isDouble) {
            ZRK_LOG_TO(d_category, WARN) << (LogMessage() << "Platform failed " << platform.numFailures
                                                          << " consecutive connect attempts, stopped trying to "
                                                             "reconnect.")
                                                .addAttribute("PlatformId", platform.id);
        }
    }
    tellStrategy([&](SessionStartedStrategy& strategy) { strategy.fail(platform.id); });
    if (!isRetried) return;
    d_statusCallback(ConnectionContext(platform.id, ConnectionContext::nextConnectionId()), CONNECTION_FAILED);
    delayStart(platform);
}

// When its connection has ended after the session's start, or was dropped here.
void PlatformController::restartPlatform(Platform& platform) {
    {
        LockGuard guard(d_mutex);
        platform.state = Platform::IDLE;
        d_endCode = ZRKAPI_ERROR_SERVICE_NOT_FOUND;  // for a session that is just refusing to start
        if (!d_settings.autoRestart) {
            ++platform.numFailures;
            return;
        }
    }
    startAgain(platform);
}

// A server that drops every connection at once isn't asked again without a pause.
void PlatformController::startAgain(Platform& platform) {
    bool isImmediate = false;
    {
        LockGuard guard(d_mutex);
        if (platform.state != Platform::IDLE || !platform.isActive || findTwin(platform)) return;
        const qors::TimeInterval now = d_timerScheduler->now();
        isImmediate = now >= platform.nextImmediateRestart;
        if (isImmediate) platform.nextImmediateRestart = now + d_settings.reconnectionInterval;
    }
    isImmediate ? startPlatform(platform, false) : delayStart(platform);
}

// ---- Connections

void PlatformController::onConnectionEvent(Platform& platform, PlatformProxy::EventType type, int reason,
                                           const ConnectionContext& context) {
    const Step step(this);
    {
        LockGuard guard(d_mutex);
        ZRK_LOG_TO(d_category, INFO) << (LogMessage() << "Connection: " << context << " received event: " << type
                                                      << " with reason: " << reason
                                                      << " current connection state: " << int(platform.state))
                                            .addAttribute("PlatformId", platform.id);
        if (platform.state == Platform::IDLE) return;  // it has ended already
    }
    switch (type) {
        case PlatformTransport::CONNECTED:
            return onConnected(platform, context);
        case PlatformTransport::FAILED:
            return platformFailed(platform, reason != 0 ? reason : ZRKAPI_ERROR_IO_ERROR);
        case PlatformTransport::TERMINATED:
            return onTerminated(platform, context);
    }
}

void PlatformController::onConnected(Platform& platform, const ConnectionContext& context) {
    const bool isNamed = d_proxy->getConnectionType(context) == PlatformProxy::NAMED_SERVER;
    {
        LockGuard guard(d_mutex);
        if (isNamed && !acceptPointOfPresence(platform, context)) {
            guard.unlock();
            excuseFromStart(platform);
            return d_proxy->stopPlatform(platform.id, true);
        }
        if (!d_isStarted) ZRK_LOG_TO(d_category, DEBUG) << "First successful connection: " << context;
        platform.state = Platform::CONNECTED;
        platform.connection = context;
        d_connected.push_back(&platform);
        if (d_connected.size() == 1) choosePrimaryConnection();
    }
    d_statusCallback(context, CONNECTION_UP);
    logConnectivity(CONNECTION_UP);

    if (isNamed) {
        tellStrategy([&](SessionStartedStrategy& strategy) REQUIRES(d_strategyMutex) {
            strategy.subscriptionManagementConnected(platform.id);
            const auto discovery = d_earlyDiscoveries.extract(platform.id);
            if (discovery) applyDiscovery(discovery.mapped(), platform.id);
        });
        if (!d_proxy->getConnectionProperty(PlatformProxy::CLUSTER_INFO_SUPPORTED, context)) isolatedSuccess(context);
    } else {
        tellStrategy([&](SessionStartedStrategy& strategy) { strategy.legacySuccess(platform.id); });
    }
    startAllPlatforms();
}

// False for a connection that leads where another one leads already, or not where the cluster service has said.
bool PlatformController::acceptPointOfPresence(Platform& platform, const ConnectionContext& context) {
    if (!platform.isActive) return false;
    const PointOfPresenceId id = d_proxy->getPointOfPresenceId(context);
    if (platform.pointOfPresenceId && platform.pointOfPresenceId != id) {
        ZRK_LOG_TO(d_category, WARN) << "Point of presence id (" << id << ") does not match the id ("
                                     << *platform.pointOfPresenceId
                                     << ") specified by the cluster service for endpoint ["
                                     << d_proxy->transportDescription(context) << "].Terminating the connection.";
        platform.isActive = false;
        return false;
    }
    platform.pointOfPresenceId = id;
    if (const Platform* const twin = findTwin(platform)) {
        ZRK_LOG_TO(d_category, INFO) << "Dropping connection to platform " << platform.id
                                     << " with same point of presence id (" << id << ") as platform " << twin->id;
        return false;
    }
    addSubscriptionRouting(id, context);
    return true;
}

// The session doesn't wait for a platform whose server is connected already, or is a wrong one.
void PlatformController::excuseFromStart(const Platform& platform) {
    tellStrategy([&](SessionStartedStrategy& strategy) {
        LockGuard guard(d_mutex);
        const Platform* const twin = findTwin(platform);  // it may have been lost since
        const bool isConnected = platform.state == Platform::CONNECTED;
        guard.unlock();
        if (twin) return strategy.mergePlatforms(platform.id, twin->id);
        if (!isConnected) strategy.fail(platform.id);
    });
}

const PlatformController::Platform* PlatformController::findTwin(const Platform& platform) const {
    if (!platform.pointOfPresenceId) return nullptr;
    const auto twin = std::find_if(d_connected.begin(), d_connected.end(), [&](const Platform* other) {
        return other != &platform && other->pointOfPresenceId == platform.pointOfPresenceId;
    });
    return twin == d_connected.end() ? nullptr : *twin;
}

void PlatformController::onTerminated(Platform& platform, const ConnectionContext& context) {
    bool wasConnected = false, isStarted = false;
    std::vector<Platform*> released;
    {
        LockGuard guard(d_mutex);
        isStarted = d_isStarted;
        wasConnected = platform.state == Platform::CONNECTED;
        platform.state = Platform::BUSY;
        if (wasConnected) {
            if (platform.isActive && platform.pointOfPresenceId) {
                removeSubscriptionRouting(*platform.pointOfPresenceId, context);
            }
            const bool wasPrimary = d_connected.front() == &platform;
            std::erase(d_connected, &platform);
            if (wasPrimary && !d_connected.empty()) choosePrimaryConnection();
            released = releasePlatforms(platform);
        }
    }
    if (wasConnected) {
        d_statusCallback(context, CONNECTION_DOWN);
        logConnectivity(CONNECTION_DOWN);
    }
    isStarted || !wasConnected ? restartPlatform(platform) : platformFailed(platform, ZRKAPI_ERROR_SERVICE_NOT_FOUND);
    for (Platform* other : released) {
        tellStrategy([&](SessionStartedStrategy& strategy) {
            SessionStartedStrategy::PlatformState state;
            if (strategy.platformState(other->id, &state) == 0) return;
            strategy.addAssociated(platform.id, other->id);
            strategy.fail(other->id);  // nothing waits for it
        });
        startAgain(*other);
    }
}

// The others that may be tried again since this one isn't connected any more: its doubles; and when no platform is
// left, whatever the program has named, though it was retired.
std::vector<PlatformController::Platform*> PlatformController::releasePlatforms(Platform& lost) {
    std::vector<Platform*> released;
    const std::optional<PointOfPresenceId> id = lost.pointOfPresenceId;
    for (Platform& platform : d_platforms) {
        const bool isConfigured = platform.id < d_settings.numConfiguredPlatforms;
        const bool isDouble = id && platform.pointOfPresenceId == id;
        const bool isNeeded = isConfigured && !platform.isActive && d_connected.empty();
        if (isNeeded) platform.isActive = true;
        if (isConfigured && isDouble) platform.pointOfPresenceId.reset();
        if (d_settings.autoRestart && &platform != &lost && (isDouble || isNeeded)) released.push_back(&platform);
    }
    return released;
}

void PlatformController::addSubscriptionRouting(const PointOfPresenceId& id, const ConnectionContext& context) {
    ZRK_LOG_TO(d_category, DEBUG) << "Adding connection: " << context << ", router id: " << id
                                  << " for subscription routing";
    d_pointOfPresenceIdList->add(id);
    d_pointOfPresenceIdMap->add(id, context);
}

void PlatformController::removeSubscriptionRouting(const PointOfPresenceId& id, const ConnectionContext& context) {
    ZRK_LOG_TO(d_category, DEBUG) << "Removing " << context << " from subscription routing";
    d_pointOfPresenceIdList->remove(id);
    d_pointOfPresenceIdMap->remove(id, context);
}

void PlatformController::choosePrimaryConnection() {
    const ConnectionContext& context = d_connected.front()->connection;
    ZRK_LOG_TO(d_category, DEBUG) << "Connection: " << context << " is primary";
    d_proxy->setPrimaryConnection(context);
}

void PlatformController::logConnectivity(Status change) {
    LockGuard guard(d_mutex);
    if (d_isStopped) return;
    if (d_isStarted && change == CONNECTION_UP && d_connected.size() == 1) {
        ZRK_LOG_TO(d_category, WARN) << "Connectivity restored.";
    } else if (d_isStarted && change == CONNECTION_DOWN && d_connected.empty()) {
        ZRK_LOG_TO(d_category, WARN) << "Connectivity lost, no connected endpoints.";
    } else {
        ZRK_LOG_TO(d_category, DEBUG) << d_connected.size() << " out of " << d_platforms.size()
                                      << " connections are connected.";
    }
}

bool PlatformController::isConnected(const ConnectionContext& context) const {
    return std::any_of(d_connected.begin(), d_connected.end(),
                       [&](const Platform* platform) { return platform->connection == context; });
}

// ---- Whether the session has started

void PlatformController::isolatedSuccess(const ConnectionContext& context) {
    reportDiscovery(&SessionStartedStrategy::isolatedSuccess, context);
}

void PlatformController::clusterSuccess(const ConnectionContext& context) {
    reportDiscovery(&SessionStartedStrategy::clusterSuccess, context);
}

void PlatformController::reportDiscovery(StrategyEvent event, const ConnectionContext& context) {
    tellStrategy([&](SessionStartedStrategy&) REQUIRES(d_strategyMutex) {
        LockGuard guard(d_mutex);
        const bool isCurrent = isConnected(context);
        guard.unlock();
        if (isCurrent) applyDiscovery(event, context.platformId());
    });
}

// The report can come before the strategy knows of the connection: it is then kept until it does.
void PlatformController::applyDiscovery(StrategyEvent event, int platformId) {
    SessionStartedStrategy::PlatformState state;
    if (d_strategy.platformState(platformId, &state) != 0) return;
    if (state < SessionStartedStrategy::DISCOVERING) {
        d_earlyDiscoveries[platformId] = event;
    } else if (state == SessionStartedStrategy::DISCOVERING) {
        (d_strategy.*event)(platformId);
    }
}

void PlatformController::onSessionStarted() {
    LockGuard guard(d_mutex);
    if (!d_isStarted && !d_connected.empty()) postSetupCallback(0, d_connected.front()->connection);
}

void PlatformController::postSetupCallback(int status, const ConnectionContext& context) {
    const int rc = d_dispatcher->enqueueOnDispatchQueue([weak = weak_from_this(), status, context] {
        if (const auto self = weak.lock()) self->runSetupCallback(status, context);
    });
    if (rc != 0) ZRK_LOG_TO(d_category, ERROR) << "EventDispatcher has failed to dispatch a job.";
}

void PlatformController::runSetupCallback(int status, const ConnectionContext& context) {
    const bool isSuccess = status == 0;
    SetupCallback callback;
    {
        LockGuard guard(d_mutex);
        if (!d_setupCallback || (isSuccess && !isConnected(context))) return;
        callback = d_setupCallback;
        d_isStarted = isSuccess;  // already now, so that a connection that is lost meanwhile is restarted
    }
    int rc = -1;
    try {
        rc = callback(status, context);
    } catch (...) {
        ZRK_LOG_TO(d_category, INFO) << "Exception thrown in SetupCallback";
    }
    {
        LockGuard guard(d_mutex);
        if (isSuccess && rc != 0) {
            d_isStarted = false;
            return;
        }
        d_setupCallback = nullptr;
    }
    if (!isSuccess || !d_settings.autoRestart) return;
    const Step step(this);
    startAllPlatforms();
}

// ---- Clusters

void PlatformController::addEndpoint(int masterPlatformId, const ClusterInstance& instance) {
    const Step step(this);
    const ServerAddress address{instance.ipaddress, static_cast<unsigned short>(instance.port)};
    Platform* platform = nullptr;  // the connected one, where several lead to the instance
    {
        LockGuard guard(d_mutex);
        for (Platform& known : d_platforms) {
            if (known.pointOfPresenceId != instance.id) continue;
            if (!platform || known.state == Platform::CONNECTED) platform = &known;
            if (known.state == Platform::CONNECTED && !known.isActive) {
                addSubscriptionRouting(instance.id, known.connection);
            }
            known.isActive = true;
            if (d_proxy->setPlatformAddress(known.id, address) != 0) {
                ZRK_LOG_TO(d_category, WARN) << "Failed to set address of platform " << known.id << " to "
                                             << instance.ipaddress << ':' << instance.port;
            }
        }
        if (!platform) {
            platform = &d_platforms.emplace_back(d_proxy->addPlatform(address));
            platform->pointOfPresenceId = instance.id;
        }
    }
    if (masterPlatformId >= 0) {
        tellStrategy([&](SessionStartedStrategy& strategy) { strategy.addAssociated(masterPlatformId, platform->id); });
    }
    startPlatform(*platform, false);
}

void PlatformController::removeEndpoint(const PointOfPresenceId& id) {
    LockGuard guard(d_mutex);
    for (Platform& platform : d_platforms) {
        if (platform.pointOfPresenceId != id) continue;
        if (platform.state == Platform::CONNECTED && platform.isActive) {
            removeSubscriptionRouting(id, platform.connection);
        }
        platform.isActive = false;
    }
}

std::ostream& operator<<(std::ostream& stream, const PlatformController::ClusterInstance& instance) {
    return stream << instance.id << '|' << instance.ipaddress << ':' << instance.port;
}

}  // namespace Tarnwell
