// Keeps a session connected: starts its platforms, restarts those that fail or are lost, gives up the hopeless ones,
// and chooses the primary connection. Tells the session of every connection, whether it has started, and of the end.
//
// The end comes exactly once after every start() that gave 0, whatever the network does and whenever stop() is called:
// when no platform is connected, connecting or waiting for its next attempt.
#pragma once

#include <deque>
#include <map>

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
        TERMINATED          // the end; the context is primaryConnection()
    };
    // Runs on the thread that noticed the event, with no lock held; must not wait for connections to end. What is told
    // of one connection comes in order; nothing comes after TERMINATED.
    using StatusCallback = std::function<void(const ConnectionContext&, Status)>;

    // Whether the session has started: 0 and the first connection, or why not and primaryConnection(). Runs on the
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

    // Once. 0, and then the callbacks; or a code, and no callback: STOPPED after stop().
    [[nodiscard]] int start(StatusCallback statusCallback, SetupCallback setupCallback);
    // For good. Without isAsync it returns when all connections have ended and no status callback runs any more.
    void stop(bool isAsync);

    // ---- For whoever asks the servers about their clusters

    // The connection's server belongs to no cluster; or it does, and the session knows the others.
    void isolatedSuccess(const ConnectionContext& context);
    void clusterSuccess(const ConnectionContext& context);

    void addEndpoint(int masterPlatformId, const ClusterInstance& instance);  // -1: no master
    void removeEndpoint(const PointOfPresenceId& id);  // its connection stays as long as it lasts
};

std::ostream& operator<<(std::ostream& stream, const PlatformController::ClusterInstance& instance);

}  // namespace Tarnwell
