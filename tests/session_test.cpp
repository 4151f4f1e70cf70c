// Sessions as programs use them, against the simulated network.
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <future>
#include <random>
#include <thread>

#include "kit_all.h"
#include "network_referencedata.h"

namespace Tarnwell::kit {
namespace {

constexpr const char* UP = "SessionConnectionUp";
constexpr const char* DOWN = "SessionConnectionDown";
constexpr const char* STARTED = "SessionStarted";
constexpr const char* FAILED = "SessionStartupFailure";
constexpr const char* TERMINATED = "SessionTerminated";

// By every road to the network.
class Sessions : public testing::TestWithParam<Road> {
protected:
    Sessions() { setenv("ZRKAPI_USEAPICM", road == SESSION_POOL ? "0" : "1", 1); }
    ~Sessions() override { unsetenv("ZRKAPI_USEAPICM"); }

    const Road road = GetParam();
    Server server{serverSettings(road)};
};
INSTANTIATE_TEST_SUITE_P(ByConnector, Sessions, testing::Values(CONNECTOR));
INSTANTIATE_TEST_SUITE_P(BySessionPool, Sessions, testing::Values(SESSION_POOL));
INSTANTIATE_TEST_SUITE_P(OverTls, Sessions, testing::Values(TLS));

TEST_P(Sessions, surviveADroppedConnection) {
    Options options(server.port(), road);
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, 1);
    Session session(options);
    EXPECT_EQ(zrkapi_Session_start(session), 0);
    EXPECT_THAT(session.next(2), ElementsAre(UP, STARTED));
    server.behave({Behaviour::GONE}, 1);
    EXPECT_THAT(session.next(2), ElementsAre(DOWN, UP));
    EXPECT_EQ(zrkapi_Session_stop(session), 0);
    EXPECT_THAT(session.next(2), ElementsAre(DOWN, TERMINATED));
    EXPECT_EQ(zrkapi_Session_start(session), ZRKAPI_ERROR_ILLEGAL_STATE);
    EXPECT_TRUE(server.waitForConnections(0));
}

TEST_P(Sessions, endWithTheirLastConnection) {
    Session session(Options(server.port(), road));
    EXPECT_EQ(zrkapi_Session_startAsync(session), 0);
    EXPECT_THAT(session.next(2), ElementsAre(UP, STARTED));
    server.behave({Behaviour::HOSTILE});
    EXPECT_THAT(session.next(2), ElementsAre(DOWN, TERMINATED));
}

TEST_P(Sessions, failWhereNobodyAnswersWell) {
    for (const auto mood : {Behaviour::SILENT, Behaviour::HOSTILE, Behaviour::GONE}) {
        server.behave({mood});
        Options options(server.port(), road);
        zrkapi_SessionOptions_setConnectTimeout(options, 300);
        Session session(options);
        EXPECT_NE(zrkapi_Session_start(session), 0) << mood;
        EXPECT_THAT(session.next(1), ElementsAre(FAILED));
    }
    Session refused(Options(1, road));
    EXPECT_EQ(zrkapi_Session_start(refused), 9);
    const Message failure = refused.next();
    EXPECT_EQ(failure, FAILED);
    EXPECT_THAT(failure.text(), HasSubstr("errorCode = 9"));
}

TEST_P(Sessions, startWithWhicheverServerIsThere) {
    Options options(1, road);
    options.setServer(server.port(), 1);
    Session session(options);
    EXPECT_EQ(zrkapi_Session_start(session), 0);
    EXPECT_THAT(session.next(2), ElementsAre(UP, STARTED));
}

TEST_P(Sessions, waitForASlowServer) {
    server.behave({Behaviour::SLOW, 0, std::chrono::milliseconds(20)});
    EXPECT_EQ(zrkapi_Session_start(Session(Options(server.port(), road))), 0);
}

TEST_P(Sessions, noticeAServerThatHasFallenSilent) {
    Options options(server.port(), road);
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(options, 250), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout(options, 250), 0);
    Session session(options);
    EXPECT_EQ(zrkapi_Session_start(session), 0);
    server.behave({Behaviour::SILENT});
    EXPECT_THAT(session.next(4), ElementsAre(UP, STARTED, DOWN, TERMINATED));
}

// Whatever the network does and whoever stops: all calls return, and there is exactly one last event.
TEST_P(Sessions, startAndStopAtAnyMoment) {
    std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    const auto someBehaviour = [&] {
        return Behaviour{static_cast<Behaviour::Mood>(below(5)), below(7), std::chrono::milliseconds(below(10))};
    };
    zrkapi_EventDispatcher* const dispatcher = zrkapi_EventDispatcher_create(3);
    ASSERT_EQ(zrkapi_EventDispatcher_start(dispatcher), 0);
    for (int i = 0; i < 150; ++i) {
        server.behave(someBehaviour());
        Options options(server.port(), road);
        if (below(2)) options.setServer(below(2) ? server.port() : 1, 1);
        zrkapi_SessionOptions_setConnectTimeout(options, 50);
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options, below(2));
        const auto stopAtUp = [](zrkapi_Session* session, const Message& message) {
            if (message == UP) zrkapi_Session_stopAsync(session);
        };
        Session session(options, below(4) ? Session::Reaction() : stopAtUp, below(2) ? dispatcher : nullptr);

        std::vector<std::thread> others;
        const auto soon = [&](auto action) {
            others.emplace_back([=, delay = std::chrono::microseconds(below(1 << below(16)))] {
                std::this_thread::sleep_for(delay);
                action();
            });
        };
        for (int numStops = below(3); numStops > 0; --numStops) {
            soon(
                [&, stop = below(2) ? zrkapi_Session_stop : zrkapi_Session_stopAsync] { EXPECT_EQ(stop(session), 0); });
        }
        if (below(2)) soon([this, behaviour = someBehaviour()] { server.behave(behaviour); });
        const int code = below(2) ? zrkapi_Session_start(session) : zrkapi_Session_startAsync(session);
        for (std::thread& other : others) other.join();

        session.destroy();
        const Messages types = session.drain();
        SCOPED_TRACE(testing::PrintToString(types));
        const auto count = [&](const char* type) { return std::count(types.begin(), types.end(), type); };
        if (types.empty()) {
            EXPECT_EQ(code, ZRKAPI_ERROR_ILLEGAL_STATE);  // stopped before it was started
        } else {
            EXPECT_EQ(types.back(), count(STARTED) ? TERMINATED : FAILED);
            EXPECT_EQ(count(FAILED) + count(TERMINATED), 1);
        }
    }
    zrkapi_EventDispatcher_destroy(dispatcher);
    server.behave({});
    EXPECT_TRUE(server.waitForConnections(0));
}

TEST_P(Sessions, leaveNothingBehind) {
    const auto run = [&](int count) {
        for (int i = 0; i < count; ++i) {
            Session session(Options(server.port(), road));
            EXPECT_EQ(zrkapi_Session_start(session), 0);
            server.behave({Behaviour::GONE});
            EXPECT_THAT(session.next(4), ElementsAre(UP, STARTED, DOWN, TERMINATED));
            server.behave({});
        }
        EXPECT_TRUE(server.waitForConnections(0));
    };
    const Leftovers atFirst;
    run(50);
    const int count = getenv("EMULATOR") ? 50 : road == TLS ? 200 : 1000;  // emulators keep memory of ended threads
    EXPECT_TRUE(leavesNoMemory([&] { run(count); }));
    EXPECT_TRUE(atFirst.noDescriptorsOrThreads());
}

TEST(Session, canBeEndedByTheHandlerOfAnotherOneWithWhichItSharesAThread) {
    Server server;
    zrkapi_EventDispatcher* const dispatcher = zrkapi_EventDispatcher_create(1);
    ASSERT_EQ(zrkapi_EventDispatcher_start(dispatcher), 0);
    Session first(Options(server.port()), nullptr, dispatcher);
    std::promise<void> hasEnded;
    const auto endFirst = [&](zrkapi_Session*, const Message& message) {
        if (message != STARTED) return;
        first.destroy();
        hasEnded.set_value();
    };
    Session second(Options(server.port()), endFirst, dispatcher);
    zrkapi_EventDispatcher_destroy(dispatcher);
    ASSERT_EQ(zrkapi_Session_start(first), 0);
    ASSERT_EQ(zrkapi_Session_start(second), 0);
    hasEnded.get_future().wait();
    EXPECT_THAT(first.drain(), ElementsAre(UP, STARTED, DOWN, TERMINATED));
}

TEST(Session, takesNoDescriptorOfAStandardStreamThatTheProgramHasClosed) {
    const int input = dup(STDIN_FILENO);
    close(STDIN_FILENO);
    Server server;
    Session session(Options(server.port()));
    EXPECT_EQ(zrkapi_Session_start(session), 0);
    EXPECT_EQ(fcntl(STDIN_FILENO, F_GETFD), -1);
    dup2(input, STDIN_FILENO);
    close(input);
}

TEST(Session, showsItsCertificateToServersThatWantTls) {
    setenv("ZRKAPI_USEAPICM", "0", 1);  // a road without TLS, which sessions with a certificate never take
    network::Settings settings = serverSettings(TLS);
    for (const bool staysEncrypted : {true, false}) {
        settings.staysEncrypted = staysEncrypted;
        Server server(settings);
        Session session(Options(server.port(), TLS));
        EXPECT_EQ(zrkapi_Session_start(session), 0);
        const Message up = session.next();
        EXPECT_EQ(up, UP);
        EXPECT_THAT(up.text(), HasSubstr(staysEncrypted ? "Encrypted" : "Verified"));
    }
    unsetenv("ZRKAPI_USEAPICM");
}

Strings networkOn(Road road) {
    Strings command{NETWORK "/simulated_network", "0"};
    if (road == TLS) std::ranges::copy(credentials("server"), std::back_inserter(command));
    return command;
}

TEST(Session, needsACertificateForANetworkWithTls) {
    Program network(networkOn(TLS));
    const int port = network.awaitPort();
    EXPECT_EQ(zrkapi_Session_start(Session(Options(port, TLS))), 0);
    Session plain{Options(port)};
    EXPECT_NE(zrkapi_Session_start(plain), 0);
    EXPECT_THAT(plain.next(1), ElementsAre(FAILED));
}

bool isTrueInAForkedChild(const std::function<bool()>& condition) {
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        _exit(condition() ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return status == 0;
}

TEST(Session, belongsToTheProcessThatStartsIt) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "Under this sanitizer a forked child can't start threads";
#endif
    Program network({NETWORK "/simulated_network", "0"});
    Session session(Options(network.awaitPort()));
    network.tell("instance one");  // only such a server has snapshots
    network.await("This is the instance");
    const auto open = [&] { return zrkapi_Session_openService(session, "//zrk/refdata"); };
    EXPECT_TRUE(isTrueInAForkedChild([&] {  // as in a program that becomes a daemon
        return zrkapi_Session_start(session) == 0 && open() == 0 && zrkapi_Session_stop(session) == 0 &&
               open() == ZRKAPI_ERROR_ILLEGAL_STATE;
    }));
    ASSERT_OK(zrkapi_Session_start(session));
    zrkapi_CorrelationId id{}, requestId{};
    zrkapi_RequestTemplate* quotes = nullptr;
    ASSERT_OK(
        zrkapi_Session_createSnapshotRequestTemplate(&quotes, session, "//zrk/mktdata/ticker/ALDR", nullptr, &id));
    EXPECT_TRUE(isTrueInAForkedChild([&] {
        return open() == ZRKAPI_ERROR_ILLEGAL_STATE &&
               zrkapi_Session_sendRequestTemplate(session, quotes, &requestId) == ZRKAPI_ERROR_ILLEGAL_STATE &&
               session.subscribe({{"//zrk/mktdata/ticker/ALDR", 1}}) == ZRKAPI_ERROR_ILLEGAL_STATE;
    }));
    EXPECT_OK(open());
    EXPECT_OK(zrkapi_RequestTemplate_release(quotes));
}

TEST(Session, keepsItsRequestsWhenAForkedChildLetsGoOfThem) {
    network::Settings settings;
    settings.instanceId = "one";
    Server server(settings);
    const Filter recaps{MessageType::RECAP_REQUEST}, requests{MessageType::REQUEST, network::ReferenceData::ECHO_CODE};
    for (const Filter& unanswered : {recaps, requests}) server.hold(unanswered);
    Session session{Options(server.port())};
    session.start();
    const Request echo = Request(session.open("//zrk/refdata"), "Echo").set("text", "hello");
    Queue queue;
    ASSERT_OK(session.send(echo, 1, queue));
    Id id = 2;
    zrkapi_RequestTemplate* quotes = nullptr;
    ASSERT_OK(
        zrkapi_Session_createSnapshotRequestTemplate(&quotes, session, "//zrk/mktdata/ticker/ALDR", nullptr, &id));
    session.await("RequestTemplateAvailable");
    server.await(recaps);

    server.forgetPackets();
    EXPECT_TRUE(isTrueInAForkedChild(
        [&] { return zrkapi_EventQueue_purge(queue) == 0 && zrkapi_RequestTemplate_release(quotes) == 0; }));
    ASSERT_OK(session.send(echo, 3));
    server.await(requests);
    EXPECT_EQ(server.received().size(), 1u);
    EXPECT_OK(zrkapi_RequestTemplate_release(quotes));
}

TEST(Example, endsWithCtrlCWhileThereIsNoServer) {
    setenv("ZRKAPI_LOGLEVEL", "WARN", 1);
    for (Strings command : {Strings{"/subscribe", "localhost", "1", "ALDR"},
                            {"/quote_board", "localhost", "1", "ALDR"},
                            {"/entitlements", "localhost", "1"},
                            {"/publish_quotes", "localhost", "1"},
                            {"/failover", "localhost:1", "127.0.0.1:1"}}) {
        command[0].insert(0, EXAMPLES);
        Program example(command);
        example.await("Failed to connect");
        example.interrupt();
    }
    setenv("ZRKAPI_LOGLEVEL", "OFF", 1);
}

TEST(Example, printsEventsAsTheyComeUntilItIsInterrupted) {
    for (const Road road : {CONNECTOR, TLS}) {
        Program network(networkOn(road));
        const std::string port = std::to_string(network.awaitPort());
        Strings command{EXAMPLES "/session_events", "localhost", port};
        if (road == TLS) std::ranges::copy(exampleCredentials(), std::back_inserter(command));
        Program example(command);
        example.await(road == TLS ? "Encrypted" : "Clear");
        example.await(STARTED);
        network.tell("gone 1");
        for (const char* type : {DOWN, UP}) example.await(type);
        example.interrupt();
        for (const char* type : {DOWN, TERMINATED}) example.await(type);
    }
}

}  // namespace
}  // namespace Tarnwell::kit
