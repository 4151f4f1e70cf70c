#include "zrkapi_platformcontroller.h"

#include <gmock/gmock.h>

#include <climits>
#include <thread>

#include "qenmt_testtimesource.h"
#include "qormt_latch.h"
#include "zrkapi_platformproxyimpl.h"
#include "zrkapi_testtransport.h"

using namespace Tarnwell;
using qors::TimeInterval;
using testing::ElementsAre;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

namespace {

// What becomes of each attempt to connect to a server; the last letter counts for all further ones:
//   F  fails
//   C  connects
//   D  connects, and is lost as soon as the session has started
using Script = std::string;

// A controller over servers, on a clock that stands still. Everything happens step by step, and stop() can come between
// any two of them, or inside any callback.
class Simulation {
public:
    static constexpr int NEVER = INT_MAX;

    Simulation(std::vector<Script> servers, bool autoRestart, int numStartAttempts, int stopMoment = NEVER,
               int numConfiguredPlatforms = -1)
        : d_servers(std::move(servers)), d_stopMoment(stopMoment) {
        PlatformProxyConfig config;
        const int numPlatforms = numConfiguredPlatforms == -1 ? int(d_servers.size()) : numConfiguredPlatforms;
        config.options.serverAddresses.clear();
        for (int i = 0; i < numPlatforms; ++i) config.options.serverAddresses.push_back({"host" + std::to_string(i)});
        PlatformController::Settings settings;
        settings.numConfiguredPlatforms = numPlatforms;
        settings.autoRestart = autoRestart;
        settings.numStartAttempts = numStartAttempts;
        d_proxy = std::make_shared<PlatformProxyImpl>(config, std::make_unique<TestTransportManager>(&d_transports),
                                                      make<EventDispatcherImpl>(2));
        d_controller = std::make_shared<PlatformController>(settings, d_proxy, d_timerScheduler, d_dispatcher, d_list,
                                                            std::make_shared<PointOfPresenceIdMap>());
        EXPECT_EQ(d_timerScheduler->start(), 0);
        EXPECT_EQ(d_dispatcher->start(), 0);
        holdDispatcher();
    }

    ~Simulation() {
        if (!d_isStopped) stop();
        while (step()) {
        }
        d_controller->stop(false);
        d_gate->arrive();
        (void)d_dispatcher->stop();
    }

    // Runs until nothing happens any more, or for this time. Returns what was told.
    std::string run(int seconds = 10) {
        moment();
        d_controller->setStatusCallback([this](const ConnectionContext& context, PlatformController::Status status) {
            const char* const names[] = {"up", "down", "failed", "end"};
            log(names[status], context.platformId());
            moment();
            if (d_onStatus) d_onStatus(context, status);
        });
        d_startResult = d_controller->start([this](int status, const ConnectionContext& context) {
            log(status == 0 ? "started" : "not started: " + std::to_string(status), context.platformId());
            d_isStarted = status == 0;
            moment();
            return status == 0 && d_onStarted ? d_onStarted() : 0;
        });
        moment();
        return resume(seconds);
    }
    std::string resume(int seconds = 10) {
        d_hasJobs = true;
        while ((d_isStopped || d_seconds < seconds) && step()) moment();
        return d_log;
    }

    void stop() {
        d_isStopped = d_hasJobs = true;
        d_controller->stop(true);
    }

    bool isAnythingPending() const {
        int numPlatforms = 0;
        return d_timerScheduler->numEvents() > 0 || d_proxy->numConnectedPlatforms(&numPlatforms) > 0;
    }

    void makeInstance(int platformId, const std::string& id) {  // of a cluster
        transport(platformId).properties["CLUSTER_INSTANCE_ID"] = id;
    }
    void leadToOnePlace(std::initializer_list<int> platformIds) {
        for (const int platformId : platformIds) transport(platformId).properties["ROUTER_ID"] = "router";
    }

    PlatformController::StatusCallback d_onStatus;
    std::function<int()> d_onStarted;  // returns what the session answers

    int numMoments() const { return d_numMoments; }
    int startResult() const { return d_startResult; }
    PlatformController& controller() { return *d_controller; }
    TestTransport& transport(int platformId) { return *d_transports[platformId]; }
    std::vector<PointOfPresenceId> pointsOfPresence() const { return *d_list->list(); }
    std::string nameOf(int platformId) const { return d_proxy->transportDescription({platformId, 0}); }
    std::string primary() const { return d_proxy->transportDescription(PRIMARY_CONNECTION); }

private:
    void moment() {
        if (d_numMoments++ == d_stopMoment) stop();
    }

    void log(const std::string& event, int platformId) {
        if (!d_log.empty()) d_log += ", ";
        d_log += std::to_string(d_seconds) + ' ' + event;
        if (platformId >= 0) d_log += ' ' + std::to_string(platformId);
    }

    // Keeps the jobs that come from now on until the next time; runs those that have come.
    void holdDispatcher() {
        const auto previous = std::exchange(d_gate, std::make_shared<qormt::Latch>(1));
        const auto isReached = std::make_shared<qormt::Latch>(1);
        ASSERT_EQ(d_dispatcher->enqueueOnDispatchQueue([isReached, gate = d_gate] {
            isReached->arrive();
            gate->wait();
        }),
                  0);
        if (previous) previous->arrive();
        isReached->wait();
    }

    // One event of the network, or the jobs that it led to, or a second. False when nothing can happen any more.
    bool step() {
        if (std::exchange(d_hasJobs, false)) {
            holdDispatcher();
            return true;
        }
        d_hasJobs = true;
        for (size_t i = 0; i < d_transports.size(); ++i) {
            if (stepTransport(int(i))) return true;
        }
        if (d_timerScheduler->numEvents() == 0) return d_hasJobs = false;
        ++d_seconds;
        d_time.advanceTimeAndWait({1, 0});
        return true;
    }

    bool stepTransport(int platformId) {
        Attempt& attempt = d_attempts[platformId];
        const TestTransport& transport = *d_transports[platformId];
        const Script& server = d_servers[platformId];
        const bool isStopping = transport.numStops > attempt.numStops;
        if (transport.numStarts > attempt.number) {
            const char outcome = server[std::min(server.size() - 1, size_t(attempt.number))];
            attempt = {transport.numStarts, transport.numStops, outcome};
            if (outcome != 'F' && !isStopping) {
                transport.report(PlatformTransport::CONNECTED);
            } else {
                attempt.outcome = 'F';
                transport.report(PlatformTransport::FAILED, isStopping ? 10 : 9);
            }
            return true;
        }
        if (attempt.outcome == 'F' || (!isStopping && !(attempt.outcome == 'D' && d_isStarted))) return false;
        attempt.outcome = 'F';
        attempt.numStops = transport.numStops;
        transport.report(PlatformTransport::TERMINATED);
        return true;
    }

    struct Attempt {
        int number = 0;
        int numStops = 0;
        char outcome = 'F';
    };

    std::vector<Script> d_servers;
    const int d_stopMoment;
    int d_numMoments = 0;
    int d_seconds = 0;
    int d_startResult = 0;
    bool d_isStopped = false;
    bool d_hasJobs = false;
    std::atomic<bool> d_isStarted = false;
    std::map<int, Attempt> d_attempts;
    std::string d_log;

    std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
    qenmt::TestTimeSource d_time{d_timerScheduler->dispatcher()};
    Ref<EventDispatcherImpl> d_dispatcher = make<EventDispatcherImpl>(1);
    std::shared_ptr<qormt::Latch> d_gate;
    std::shared_ptr<PointOfPresenceIdList> d_list = std::make_shared<PointOfPresenceIdList>();
    TestTransportManager::Transports d_transports;
    std::shared_ptr<PlatformProxyImpl> d_proxy;
    std::shared_ptr<PlatformController> d_controller;
};

const struct Case {
    std::vector<Script> servers;
    bool autoRestart;
    int numStartAttempts;
    std::string log;          // the second, what was told, and the platform
    bool areDoubles = false;  // the first two lead to one server
} CASES[] = {
    {{"F"}, false, 1, "0 end, 0 not started: 9"},
    {{"F"}, false, 3, "0 end, 0 not started: 9"},
    {{"F"}, true, 1, "0 end, 0 not started: 9"},
    {{"F"}, true, 3, "0 failed 0, 3 failed 0, 6 end, 6 not started: 9"},
    {{"F"}, true, INT_MAX, "0 failed 0, 3 failed 0, 6 failed 0, 9 failed 0"},
    {{"FFC"}, true, 3, "0 failed 0, 3 failed 0, 6 up 0, 6 started 0"},
    {{"F", "C"}, false, 1, "0 up 1, 0 started 1"},

    {{"DF"}, false, 1, "0 up 0, 0 started 0, 0 down 0, 0 end"},
    {{"DF"}, true, 1, "0 up 0, 0 started 0, 0 down 0, 0 end"},
    {{"DF"}, true, 3, "0 up 0, 0 started 0, 0 down 0, 0 failed 0, 3 failed 0, 6 end"},
    {{"DF"}, true, INT_MAX, "0 up 0, 0 started 0, 0 down 0, 0 failed 0, 3 failed 0, 6 failed 0, 9 failed 0"},
    // At once, and then not before the interval has passed.
    {{"DDDC"}, true, 1, "0 up 0, 0 started 0, 0 down 0, 0 up 0, 0 down 0, 3 up 0, 3 down 0, 3 up 0"},

    // While another platform is up, there is no limit.
    {{"DF", "C"}, false, 1, "0 up 0, 0 started 0, 0 down 0, 0 up 1"},
    {{"DF", "C"}, true, 1, "0 up 0, 0 started 0, 0 down 0, 0 up 1, 0 failed 0, 3 failed 0, 6 failed 0, 9 failed 0"},

    // A double is tried when the other connection has ended.
    {{"FC", "DF"}, false, 1, "0 up 1, 0 started 1, 0 down 1, 0 end", true},
    {{"FC", "DFC"}, true, 1, "0 up 1, 0 started 1, 0 down 1, 0 up 0, 0 failed 1", true},
    {{"FC", "DC", "C"}, true, 1, "0 up 1, 0 started 1, 0 down 1, 0 up 0, 0 up 2", true},
    {{"FCD", "DC"}, true, 1, "0 up 1, 0 started 1, 0 down 1, 0 up 0, 0 down 0, 0 up 1", true},
};

}  // namespace

TEST(PlatformController, connectsAndGivesUp) {
    for (const Case& c : CASES) {
        Simulation simulation(c.servers, c.autoRestart, c.numStartAttempts);
        if (c.areDoubles) simulation.leadToOnePlace({0, 1});
        EXPECT_EQ(simulation.run(), c.log) << testing::PrintToString(c.servers) << c.autoRestart << c.numStartAttempts;
    }
}

// Before and after every event, second and job, and inside every callback.
TEST(PlatformController, endsOnceWheneverItIsStopped) {
    for (const Case& c : CASES) {
        Simulation undisturbed(c.servers, c.autoRestart, c.numStartAttempts);
        if (c.areDoubles) undisturbed.leadToOnePlace({0, 1});
        undisturbed.run();
        for (int moment = 0; moment < undisturbed.numMoments(); ++moment) {
            Simulation simulation(c.servers, c.autoRestart, c.numStartAttempts, moment);
            if (c.areDoubles) simulation.leadToOnePlace({0, 1});
            const std::string log = simulation.run();
            SCOPED_TRACE(testing::PrintToString(c.servers) + " at moment " + std::to_string(moment) + ": " + log);
            if (moment == 0) {
                EXPECT_EQ(simulation.startResult(), PlatformController::STOPPED);
                EXPECT_EQ(log, "");
                continue;
            }
            EXPECT_EQ(simulation.startResult(), 0);
            const size_t end = log.find(" end");
            ASSERT_NE(end, std::string::npos);
            const bool isStarted = log.find(" started ") < end;
            EXPECT_THAT(log.substr(end + 4), MatchesRegex(isStarted ? "" : ", [0-9]+ not started: -?[0-9]+"));
            EXPECT_FALSE(simulation.isAnythingPending());
        }
    }
}

TEST(PlatformController, tellsTheReasonWhenTheConnectionIsLostWhileTheSessionStarts) {
    Simulation simulation({"C"}, false, 1);
    simulation.d_onStarted = [&] {
        simulation.transport(0).report(PlatformTransport::TERMINATED);
        return -1;
    };
    simulation.run();
    EXPECT_EQ(simulation.resume(),
              "0 up 0, 0 started 0, 0 down 0, 0 end, 0 not started: " + std::to_string(ZRKAPI_ERROR_SERVICE_NOT_FOUND));
}

TEST(PlatformController, takesAFailureWithoutAReasonForAFailure) {
    Simulation simulation({"F"}, false, 1);
    EXPECT_EQ(simulation.run(0), "");
    simulation.transport(0).report(PlatformTransport::FAILED, 0);
    EXPECT_EQ(simulation.resume(), "0 end, 0 not started: " + std::to_string(ZRKAPI_ERROR_IO_ERROR));
}

TEST(PlatformController, takesALackOfMemoryForAFailure) {
    Simulation simulation({"C"}, true, 2);
    simulation.transport(0).hasMemory = false;
    EXPECT_EQ(simulation.run(1), "0 failed 0");
    simulation.transport(0).hasMemory = true;
    EXPECT_EQ(simulation.resume(), "0 failed 0, 3 up 0, 3 started 0");
}

TEST(PlatformController, endsWithItsLastConnectionThoughADoubleNeverFailed) {
    Simulation simulation({"C", "C"}, false, 1);
    simulation.leadToOnePlace({0, 1});
    simulation.run();
    simulation.transport(0).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.resume(), "0 up 0, 0 started 0, 0 down 0, 0 end");
}

TEST(PlatformController, makesTheOldestConnectionThePrimaryOne) {
    Simulation simulation({"FC", "C", "C"}, false, 1);
    EXPECT_EQ(simulation.run(), "0 up 1, 0 started 1, 0 up 0, 0 up 2");
    EXPECT_EQ(simulation.primary(), "host1:8194");
    simulation.transport(1).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.primary(), "host0:8194");
}

TEST(PlatformController, dropsASecondConnectionToTheSamePlace) {
    Simulation simulation({"C", "C", "C"}, true, 1);
    simulation.leadToOnePlace({0, 1});
    EXPECT_EQ(simulation.run(), "0 up 0, 0 started 0, 0 up 2");
    EXPECT_THAT(simulation.pointsOfPresence(), ElementsAre("router"));
    EXPECT_EQ(simulation.transport(1).numStarts, 1);
}

TEST(PlatformController, startsTheSessionByADoubleOfALostConnection) {
    Simulation simulation({"CF", "C"}, true, 1);
    simulation.leadToOnePlace({0, 1});
    for (const int platformId : {0, 1}) simulation.transport(platformId).properties["CLUSTER_INFO_SUPPORTED"] = "1";
    EXPECT_EQ(simulation.run(1), "0 up 0");
    simulation.transport(0).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.resume(1), "0 up 0, 0 down 0, 0 up 1, 0 started 1, 0 failed 0");
}

TEST(PlatformController, prefersAConnectionToAnAnnouncedAddress) {
    Simulation simulation({"C", "FC", "F"}, true, 1, Simulation::NEVER, 2);
    simulation.makeInstance(0, "a");
    simulation.makeInstance(1, "b");
    simulation.run(1);
    simulation.controller().addEndpoint(0, {"b", "10.0.0.1", 1});
    EXPECT_EQ(simulation.resume(5), "0 up 0, 0 started 0, 0 failed 1, 1 failed 2, 3 up 1");
}

TEST(PlatformController, needsNoSecondConnectionToAnInstanceThatHasLeft) {
    Simulation simulation({"C", "FC", "C"}, true, 1, Simulation::NEVER, 2);
    simulation.makeInstance(0, "a");
    simulation.makeInstance(1, "b");
    simulation.run(1);
    simulation.controller().addEndpoint(0, {"b", "10.0.0.1", 1});
    simulation.makeInstance(2, "b");
    simulation.resume(2);
    simulation.controller().removeEndpoint("b");
    EXPECT_EQ(simulation.resume(), "0 up 0, 0 started 0, 0 failed 1, 1 up 2");
    simulation.transport(2).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.resume(), "0 up 0, 0 started 0, 0 failed 1, 1 up 2, 3 down 2, 3 up 1");
    EXPECT_THAT(simulation.pointsOfPresence(), ElementsAre("a", "b"));
}

// Whatever a cluster service has told of them.
TEST(PlatformController, triesAllConfiguredServersWhenItHasNoConnection) {
    Simulation simulation({"C", "C"}, true, 1, Simulation::NEVER, 1);
    simulation.makeInstance(0, "a");
    simulation.run(1);
    simulation.controller().removeEndpoint("a");
    simulation.transport(0).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.resume(1), "0 up 0, 0 started 0, 0 down 0, 0 up 0");

    // It restarts with a new id, and then again.
    simulation.controller().addEndpoint(0, {"b", "127.0.0.1", 1});
    simulation.makeInstance(1, "b");
    simulation.controller().removeEndpoint("a");
    simulation.transport(0).report(PlatformTransport::TERMINATED);
    simulation.resume(1);
    EXPECT_THAT(simulation.pointsOfPresence(), ElementsAre("b"));
    for (const int platformId : {0, 1}) simulation.makeInstance(platformId, "c");
    simulation.transport(1).report(PlatformTransport::TERMINATED);
    simulation.resume(5);
    EXPECT_THAT(simulation.pointsOfPresence(), ElementsAre("c"));
}

TEST(PlatformController, waitsForWhatTheServerTellsOfItsCluster) {
    for (const bool isEarly : {true, false}) {
        ConnectionContext connection = NO_CONNECTION;
        Simulation simulation({"C"}, false, 1);
        simulation.transport(0).properties = {{"CLUSTER_INSTANCE_ID", "instance"}, {"CLUSTER_INFO_SUPPORTED", "1"}};
        simulation.d_onStatus = [&](const ConnectionContext& context, PlatformController::Status) {
            connection = context;
            if (isEarly) simulation.controller().isolatedSuccess(context);
        };
        EXPECT_EQ(simulation.run(), isEarly ? "0 up 0, 0 started 0" : "0 up 0");
        if (!isEarly) simulation.controller().clusterSuccess(connection);
        EXPECT_EQ(simulation.resume(), "0 up 0, 0 started 0");
    }
}

TEST(PlatformController, triesThoseAgainThatFailedWhileTheSessionWasStarting) {
    for (const bool autoRestart : {true, false}) {
        ConnectionContext connection = NO_CONNECTION;
        Simulation simulation({"C", "FFFC"}, autoRestart, 1);
        simulation.transport(0).properties = {{"CLUSTER_INSTANCE_ID", "instance"}, {"CLUSTER_INFO_SUPPORTED", "1"}};
        simulation.d_onStatus = [&](const ConnectionContext& context, auto) { connection = context; };
        EXPECT_EQ(simulation.run(), "0 up 0");
        simulation.controller().isolatedSuccess(connection);
        EXPECT_EQ(simulation.resume(),
                  autoRestart ? "0 up 0, 0 started 0, 0 failed 1, 3 failed 1, 6 up 1" : "0 up 0, 0 started 0");
    }
}

TEST(PlatformController, triesAConfiguredServerAtItsOwnAddressAndThenAtTheAnnouncedOne) {
    Simulation simulation({"CFCFFC"}, true, 2);
    simulation.makeInstance(0, "a");
    simulation.run(1);
    simulation.controller().addEndpoint(0, {"a", "10.0.0.1", 1});
    simulation.transport(0).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.resume(1), "0 up 0, 0 started 0, 0 down 0, 0 up 0");
    EXPECT_EQ(simulation.transport(0).address, "10.0.0.1:1");
    EXPECT_EQ(simulation.primary(), "host0:8194");

    simulation.transport(0).report(PlatformTransport::TERMINATED);
    EXPECT_EQ(simulation.resume(), "0 up 0, 0 started 0, 0 down 0, 0 up 0, 0 down 0, 3 failed 0, 6 up 0");
    EXPECT_EQ(simulation.transport(0).address, "host0:8194");
}

TEST(PlatformController, connectsToTheInstancesOfACluster) {
    Simulation simulation({"C", "C", "C"}, true, 1, Simulation::NEVER, 1);
    simulation.makeInstance(0, "a");
    simulation.run();
    PlatformController& controller = simulation.controller();
    controller.addEndpoint(0, {"b", "127.0.0.2", 70'000});
    simulation.makeInstance(1, "b");
    controller.addEndpoint(0, {"c", "127.0.0.3", 1});
    simulation.makeInstance(2, "another");
    simulation.resume();
    EXPECT_EQ(simulation.transport(1).address, "127.0.0.2:4464");
    EXPECT_THAT(simulation.pointsOfPresence(), UnorderedElementsAre("a", "b"));

    controller.addEndpoint(-1, {"b", "127.0.0.3", 1});
    EXPECT_EQ(simulation.nameOf(1), "127.0.0.2:4464");  // the connection still leads there
    simulation.transport(1).report(PlatformTransport::TERMINATED);
    simulation.resume();
    EXPECT_EQ(simulation.nameOf(1), "127.0.0.3:1");

    controller.removeEndpoint("b");
    EXPECT_THAT(simulation.pointsOfPresence(), ElementsAre("a"));
    simulation.transport(1).report(PlatformTransport::TERMINATED);
    simulation.resume();
    EXPECT_EQ(simulation.transport(1).numStarts, 2);
    controller.addEndpoint(0, {"b", "127.0.0.4", 1});
    simulation.resume();
    EXPECT_EQ(simulation.transport(1).address, "127.0.0.4:1");
    EXPECT_THAT(simulation.pointsOfPresence(), UnorderedElementsAre("a", "b"));
}

// Fails, or connects and is lost, in turn, on the threads of the network.
struct BusyTransport : TestTransport {
    int start(EventCallback onEvent, MessageCallback, const TimeInterval&) override {
        return network->enqueueJob([onEvent = std::move(onEvent), isFailure = ++numStarts % 2 == 0] {
            if (isFailure) return onEvent(FAILED, 9);
            onEvent(CONNECTED, 0);
            onEvent(TERMINATED, 0);
        });
    }
    Ref<EventDispatcherImpl> network;
};

struct BusyTransportManager : PlatformTransportManager {
    int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress&, int) override {
        const auto busy = std::make_shared<BusyTransport>();
        busy->network = d_network;
        *transport = busy;
        return 0;
    }
    int start() override { return 0; }
    void stop() override {}

    Ref<EventDispatcherImpl> d_network = make<EventDispatcherImpl>(3);
};

TEST(PlatformController, endsOnceWithEventsFromSeveralThreads) {
    for (int round = 0; round < 100; ++round) {
        PlatformProxyConfig config;
        config.options.serverAddresses.resize(3);
        PlatformController::Settings settings;
        settings.numConfiguredPlatforms = 3;
        settings.autoRestart = true;
        settings.numStartAttempts = INT_MAX;
        settings.reconnectionInterval = {0, 0};
        const auto timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
        const auto dispatcher = make<EventDispatcherImpl>(1);
        ASSERT_EQ(timerScheduler->start(), 0);
        ASSERT_EQ(dispatcher->start(), 0);
        const auto controller = std::make_shared<PlatformController>(
            settings,
            std::make_shared<PlatformProxyImpl>(config, std::make_unique<BusyTransportManager>(),
                                                make<EventDispatcherImpl>(1)),
            timerScheduler, dispatcher, std::make_shared<PointOfPresenceIdList>(),
            std::make_shared<PointOfPresenceIdMap>());

        std::atomic<int> numReports = 0, numEnds = 0, numOutcomes = 0;
        const auto onStatus = [&](const ConnectionContext&, PlatformController::Status status) {
            EXPECT_EQ(numEnds, 0);
            numEnds += status == PlatformController::TERMINATED;
            ++numReports;
        };
        controller->setStatusCallback(onStatus);
        ASSERT_EQ(controller->start([&](int, const ConnectionContext&) { return ++numOutcomes, 0; }), 0);
        while (numReports < round) std::this_thread::yield();
        controller->stop(false);
        EXPECT_EQ(numEnds, 1);
        (void)dispatcher->stop();
        EXPECT_EQ(numOutcomes, 1);
    }
}
