// Keeps a session connected: starts its platforms, restarts those that fail or are lost, gives up the hopeless ones,
// and chooses the primary connection. Tells the session of every connection, whether it has started, and of the end.
//
// The end comes exactly once after every start() that gave 0, whatever the network does and whenever stop() is called:
// when no platform is connected, connecting or waiting for its next attempt.
#pragma once

#include <deque>
#include <map>
#include <memory>

#include "qormt_condition.h"
#include "zrkapi_eventdispatcherimpl.h"
#include "zrkapi_platformproxy.h"
#include "zrkapi_sessionstartedstrategy.h"

namespace Tarnwell {

class PlatformController : public std::enable_shared_from_this<PlatformController> {
public:
    enum Status {
        CONNECTION_UP,
        CONNECTION_DOWN,
        CONNECTION_FAILED,  // an attempt has failed, and another one will follow
        TERMINATED          // the end; the context is PRIMARY_CONNECTION
    };
    // Runs on the thread that noticed the event, with no lock held; must not wait for connections to end. What is told
    // of one connection comes in order; nothing comes after TERMINATED.
    using StatusCallback = std::function<void(const ConnectionContext&, Status)>;

    // Whether the session has started: 0 and the first connection, or why not and PRIMARY_CONNECTION. Runs on the
    // event dispatcher. Where it doesn't accept a start, it returns another number than 0 and is called again, with the
    // next connection or at the end. A session that has started isn't told the reason of the end.
    using SetupCallback = std::function<int(int status, const ConnectionContext&)>;

    static constexpr int STOPPED = -1'000'000;  // the reason when nothing was going on at stop()

    struct Settings {
        int sessionId = 0;
        int numConfiguredPlatforms = 1;  // the others belong to instances of clusters
        qors::TimeInterval connectTimeout{5, 0};
        qors::TimeInterval reconnectionInterval{3, 0};
        bool autoRestart = false;
        int numStartAttempts = 1;  // failures in a row after which a platform is given up; INT_MAX: never
    };

    // An instance that a cluster service has announced; the id is its point-of-presence id.
    struct ClusterInstance {
        std::string id;
        std::string ipaddress;
        int port = 0;

        bool operator==(const ClusterInstance&) const = default;
    };

    // Held by std::shared_ptr. Delayed starts run on the timer scheduler; the setup callback runs on the dispatcher,
    // which has one thread.
    PlatformController(const Settings& settings, std::shared_ptr<PlatformProxy> proxy,
                       std::shared_ptr<qenmt::TimerEventScheduler> timerScheduler, Ref<EventDispatcherImpl> dispatcher,
                       std::shared_ptr<PointOfPresenceIdList> pointOfPresenceIdList,
                       std::shared_ptr<PointOfPresenceIdMap> pointOfPresenceIdMap);

    void setStatusCallback(StatusCallback callback) { d_statusCallback = std::move(callback); }  // before start()

    // Once. 0, and then the callbacks, maybe before this returns; or a code, and no callback: STOPPED after stop().
    [[nodiscard]] int start(SetupCallback setupCallback);
    // For good. Without isAsync it returns when all connections have ended and no status callback runs any more.
    void stop(bool isAsync);

    // ---- For whoever asks the servers about their clusters

    // The connection's server belongs to no cluster; or it does, and the session knows the others.
    void isolatedSuccess(const ConnectionContext& context);
    void clusterSuccess(const ConnectionContext& context);

    void addEndpoint(int masterPlatformId, const ClusterInstance& instance);  // -1: no master
    void removeEndpoint(const PointOfPresenceId& id);  // its connection stays as long as it lasts

    const std::shared_ptr<PointOfPresenceIdList>& pointOfPresenceIdList() const { return d_pointOfPresenceIdList; }
    const std::shared_ptr<PointOfPresenceIdMap>& pointOfPresenceIdMap() const { return d_pointOfPresenceIdMap; }

private:
    static constexpr int NO_TIMER = -1;

    struct Platform {
        enum State {
            IDLE,
            BUSY,  // connecting, or its last connection's end is still being told
            CONNECTED
        };

        explicit Platform(int platformId) : id(platformId) {}

        const int id;
        State state = IDLE;
        ConnectionContext connection = NO_CONNECTION;  // the last one that was up
        int timer = NO_TIMER;                          // of the delayed start
        int numFailures = 0;                           // in a row, since any platform has connected
        qors::TimeInterval nextImmediateRestart;       // not before this time
        // Of an instance: as announced. Of a configured server: where its connection leads, or has led when it was
        // dropped as a double.
        std::optional<PointOfPresenceId> pointOfPresenceId;
        bool isActive = true;  // others have been retired, and aren't started
    };

    // Whatever can change a platform's state, and tells of it, happens within a step. The last step to end looks
    // whether the controller has come to its end. So there is no moment in which an idle platform is overlooked that is
    // about to start, and nothing is told after the end.
    class Step {
    public:
        explicit Step(PlatformController* controller) : d_controller(*controller) { d_controller.beginStep(); }
        ~Step() { d_controller.endStep(); }
        Step(const Step&) = delete;
        Step& operator=(const Step&) = delete;

    private:
        PlatformController& d_controller;
    };
    void beginStep();
    void endStep();
    bool isAnyBusy() const REQUIRES(d_mutex);
    bool isAnyWaiting() const REQUIRES(d_mutex);  // for its next attempt

    // Each of these is part of a step.
    void startAllPlatforms();
    void startPlatform(Platform& platform, bool isFromTimer);
    void delayStart(Platform& platform);
    void platformFailed(Platform& platform, int code);
    void restartPlatform(Platform& platform);
    void startAgain(Platform& platform);
    void onConnectionEvent(Platform& platform, PlatformProxy::EventType type, int reason,
                           const ConnectionContext& context);
    void onConnected(Platform& platform, const ConnectionContext& context);
    void onTerminated(Platform& platform, const ConnectionContext& context);

    bool acceptPointOfPresence(Platform& platform, const ConnectionContext& context) REQUIRES(d_mutex);
    void excuseFromStart(const Platform& platform);
    // Another one that is connected to the same server, or null.
    const Platform* findTwin(const Platform& platform) const REQUIRES(d_mutex);
    std::vector<Platform*> releasePlatforms(Platform& lost) REQUIRES(d_mutex);
    void addSubscriptionRouting(const PointOfPresenceId& id, const ConnectionContext& context);
    void removeSubscriptionRouting(const PointOfPresenceId& id, const ConnectionContext& context);
    void choosePrimaryConnection() REQUIRES(d_mutex);
    void logConnectivity(Status change);
    bool isConnected(const ConnectionContext& context) const REQUIRES(d_mutex);

    using StrategyEvent = void (SessionStartedStrategy::*)(int platformId);
    template <class Event>
    void tellStrategy(Event event);  // until the session has started, or will never do so
    void reportDiscovery(StrategyEvent event, const ConnectionContext& context);
    void applyDiscovery(StrategyEvent event, int platformId) REQUIRES(d_strategyMutex);
    void onSessionStarted();

    void postSetupCallback(int status, const ConnectionContext& context);
    void runSetupCallback(int status, const ConnectionContext& context);

    const Settings d_settings;
    const std::shared_ptr<PlatformProxy> d_proxy;
    const std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler;
    const Ref<EventDispatcherImpl> d_dispatcher;
    const std::shared_ptr<PointOfPresenceIdList> d_pointOfPresenceIdList;
    const std::shared_ptr<PointOfPresenceIdMap> d_pointOfPresenceIdMap;
    qutl::ObjectCategory d_category;
    StatusCallback d_statusCallback;

    // Taken before the other mutex, since the strategy's callback needs that one.
    qormt::Mutex d_strategyMutex;
    SessionStartedStrategy d_strategy GUARDED_BY(d_strategyMutex);
    std::map<int, StrategyEvent> d_earlyDiscoveries GUARDED_BY(d_strategyMutex);  // by platform id

    // Held during calls of the proxy that don't wait, so that its events come when the states are right.
    mutable qormt::Mutex d_mutex;
    qormt::Condition d_stepEnded;
    int d_numSteps GUARDED_BY(d_mutex) = 0;
    std::deque<Platform> d_platforms GUARDED_BY(d_mutex);  // grows only; platforms stay where they are
    // In the order in which they came up. The first one is the primary connection.
    std::vector<Platform*> d_connected GUARDED_BY(d_mutex);
    SetupCallback d_setupCallback GUARDED_BY(d_mutex);  // until the session knows whether it has started
    bool d_isRunning GUARDED_BY(d_mutex) = false;       // from start() to the end
    bool d_isStarted GUARDED_BY(d_mutex) = false;       // the session
    bool d_isStopped GUARDED_BY(d_mutex) = false;
    int d_endCode GUARDED_BY(d_mutex) = STOPPED;  // why the last platform came to rest; never 0
};

std::ostream& operator<<(std::ostream& stream, const PlatformController::ClusterInstance& instance);

}  // namespace Tarnwell
