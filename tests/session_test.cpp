// Sessions as programs use them, against the simulated network.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <malloc.h>
#include <spawn.h>
#include <sys/wait.h>
#include <zrkapi.h>

#include <filesystem>
#include <future>
#include <random>
#include <thread>

#include "a_ossl_testconnection.h"
#include "network_server.h"

namespace {

using Tarnwell::a_ossl::TestCertificates;
using Tarnwell::network::Behaviour;
using Tarnwell::network::Server;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr const char* UP = "SessionConnectionUp";
constexpr const char* DOWN = "SessionConnectionDown";
constexpr const char* STARTED = "SessionStarted";
constexpr const char* FAILED = "SessionStartupFailure";
constexpr const char* TERMINATED = "SessionTerminated";

using Strings = std::vector<std::string>;

enum Road { CONNECTOR, SESSION_POOL, TLS };

struct Options {
    explicit Options(int port, Road road = CONNECTOR) {
        setServer(port, 0);
        zrkapi_SessionOptions_setConnectTimeout(options, 60'000);
        if (road != TLS) return;
        const TestCertificates& certificates = TestCertificates::shared();
        zrkapi_TlsOptions* const tls =
            zrkapi_TlsOptions_createFromFiles(certificates.path("client.p12").c_str(), TestCertificates::PASSWORD,
                                              certificates.path("trusted.p7").c_str());
        zrkapi_SessionOptions_setTlsOptions(options, tls);
        zrkapi_TlsOptions_destroy(tls);
    }
    ~Options() { zrkapi_SessionOptions_destroy(options); }
    void setServer(int port, int index) {
        EXPECT_EQ(
            zrkapi_SessionOptions_setServerAddress(options, "127.0.0.1", static_cast<unsigned short>(port), index), 0);
    }
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
};

Tarnwell::network::Settings serverSettings(Road road) {
    Tarnwell::network::Settings settings;
    if (road == TLS) settings.tls = Tarnwell::a_ossl::testConfig("server");
    return settings;
}

// The types of an event's messages, and the text of the last one.
Strings read(zrkapi_Event* event, std::string* text = nullptr) {
    const auto append = [](const char* data, int length, void* stream) {
        static_cast<std::string*>(stream)->assign(data, length);
        return 0;
    };
    Strings types;
    zrkapi_MessageIterator* const messages = zrkapi_MessageIterator_create(event);
    for (zrkapi_Message* message; zrkapi_MessageIterator_next(messages, &message) == 0;) {
        types.emplace_back(zrkapi_Message_typeString(message));
        if (text) zrkapi_Message_print(message, append, text, 0, -1);
    }
    zrkapi_MessageIterator_destroy(messages);
    zrkapi_Event_release(event);
    return types;
}

// A session that its program reads.
class Session {
public:
    explicit Session(const Options& options)
        : d_session(zrkapi_Session_create(options.options, nullptr, nullptr, nullptr)) {
        EXPECT_NE(d_session, nullptr);
    }
    ~Session() { zrkapi_Session_destroy(d_session); }
    operator zrkapi_Session*() const { return d_session; }

    // Of so many messages; fewer when one takes longer than half a minute.
    Strings next(int count) {
        Strings types;
        while (static_cast<int>(types.size()) < count) {
            zrkapi_Event* event = nullptr;
            EXPECT_EQ(zrkapi_Session_nextEvent(d_session, &event, 30'000), 0);
            const Strings some = read(event, &d_text);
            if (some.empty()) break;
            types.insert(types.end(), some.begin(), some.end());
        }
        return types;
    }
    const std::string& text() const { return d_text; }  // of the last message

private:
    zrkapi_Session* const d_session;
    std::string d_text;
};

// A session whose events come to a handler, on a thread of the library.
class HandledSession {
public:
    using Reaction = std::function<void(zrkapi_Session*, const std::string& type)>;

    explicit HandledSession(const Options& options, Reaction react = nullptr,
                            zrkapi_EventDispatcher* dispatcher = nullptr)
        : d_react(std::move(react)), d_session(zrkapi_Session_create(options.options, handle, dispatcher, this)) {
        EXPECT_NE(d_session, nullptr);
    }
    ~HandledSession() { destroy(); }
    operator zrkapi_Session*() const { return d_session; }

    // Returns the types of all messages.
    Strings destroy() {
        zrkapi_Session_destroy(std::exchange(d_session, nullptr));
        return std::move(d_types);
    }

private:
    static void handle(zrkapi_Event* event, zrkapi_Session* session, void* userData) {
        HandledSession& self = *static_cast<HandledSession*>(userData);
        for (const std::string& type : read(event)) {
            self.d_types.push_back(type);
            if (self.d_react) self.d_react(session, type);
        }
    }

    const Reaction d_react;
    Strings d_types;  // of the handler, until the session is destroyed
    zrkapi_Session* d_session;
};

// Another process, with this one at its input and its output.
class Program {
public:
    explicit Program(Strings arguments) {
        int input[2], output[2];
        if (pipe2(input, O_CLOEXEC) != 0 || pipe2(output, O_CLOEXEC) != 0) std::abort();
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, input[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, output[1], STDOUT_FILENO);
        if (const char* emulator = getenv("EMULATOR")) arguments.insert(arguments.begin(), emulator);
        std::vector<char*> argv;
        for (std::string& argument : arguments) argv.push_back(argument.data());
        argv.push_back(nullptr);
        if (posix_spawn(&d_process, argv[0], &actions, nullptr, argv.data(), environ) != 0) std::abort();
        posix_spawn_file_actions_destroy(&actions);
        close(input[0]);
        close(output[1]);
        d_input = input[1];
        d_output = fdopen(output[0], "r");
    }
    ~Program() {  // it has to end well when its input does
        close(d_input);
        int status = -1;
        waitpid(d_process, &status, 0);
        EXPECT_EQ(status, 0);
        fclose(d_output);
    }

    void tell(const std::string& line) const { dprintf(d_input, "%s\n", line.c_str()); }
    void interrupt() const { kill(d_process, SIGINT); }

    // What follows the text in the next line that has it.
    std::string await(const std::string& text) const {
        for (char line[1000]; fgets(line, sizeof line, d_output);) {
            if (const char* const found = strstr(line, text.c_str())) return found + text.size();
        }
        ADD_FAILURE() << "The program has ended without printing " << text;
        return "";
    }
    int awaitPort() const { return std::atoi(await("listens on port ").c_str()); }

private:
    pid_t d_process = 0;
    int d_input;
    FILE* d_output;
};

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
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(options.options, 1);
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
        zrkapi_SessionOptions_setConnectTimeout(options.options, 300);
        Session session(options);
        EXPECT_NE(zrkapi_Session_start(session), 0) << mood;
        EXPECT_THAT(session.next(1), ElementsAre(FAILED));
    }
    Session refused(Options(1, road));
    EXPECT_EQ(zrkapi_Session_start(refused), 9);
    EXPECT_THAT(refused.next(1), ElementsAre(FAILED));
    EXPECT_THAT(refused.text(), HasSubstr("errorCode = 9"));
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
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultKeepAliveInactivityTime(options.options, 250), 0);
    EXPECT_EQ(zrkapi_SessionOptions_setDefaultKeepAliveResponseTimeout(options.options, 250), 0);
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
        zrkapi_SessionOptions_setConnectTimeout(options.options, 50);
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options.options, below(2));
        const auto stopAtUp = [](zrkapi_Session* session, const std::string& type) {
            if (type == UP) zrkapi_Session_stopAsync(session);
        };
        HandledSession session(options, below(4) ? HandledSession::Reaction() : stopAtUp,
                               below(2) ? dispatcher : nullptr);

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

        const Strings types = session.destroy();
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

int numEntries(const char* folder) {
    const std::filesystem::directory_iterator entries(folder);
    return static_cast<int>(std::distance(begin(entries), end(entries)));
}

// Threads are gone a moment after they have told that they are done.
bool fallsTo(int count, const char* folder) {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(5);  // sooner than idle ones go
    while (numEntries(folder) > count && std::chrono::steady_clock::now() < deadline) std::this_thread::yield();
    return numEntries(folder) <= count;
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
    const int numDescriptors = numEntries("/proc/self/fd"), numThreads = numEntries("/proc/self/task");
    run(50);
    const size_t numBytes = mallinfo2().uordblks;
    run(getenv("EMULATOR") ? 50 : road == TLS ? 200 : 1000);  // an emulator keeps memory for every thread there was
    EXPECT_TRUE(fallsTo(numDescriptors, "/proc/self/fd"));
    EXPECT_TRUE(fallsTo(numThreads, "/proc/self/task"));
    // The free memory that threads keep for themselves counts as used, unless they are told to keep none.
    EXPECT_LT(mallinfo2().uordblks, numBytes + (getenv("GLIBC_TUNABLES") ? 20'000 : 500'000));
}

TEST(Session, canBeEndedByTheHandlerOfAnotherOneWithWhichItSharesAThread) {
    Server server;
    zrkapi_EventDispatcher* const dispatcher = zrkapi_EventDispatcher_create(1);
    ASSERT_EQ(zrkapi_EventDispatcher_start(dispatcher), 0);
    HandledSession first(Options(server.port()), nullptr, dispatcher);
    std::promise<Strings> types;
    const auto endFirst = [&](zrkapi_Session*, const std::string& type) {
        if (type == STARTED) types.set_value(first.destroy());
    };
    HandledSession second(Options(server.port()), endFirst, dispatcher);
    zrkapi_EventDispatcher_destroy(dispatcher);
    ASSERT_EQ(zrkapi_Session_start(first), 0);
    ASSERT_EQ(zrkapi_Session_start(second), 0);
    EXPECT_THAT(types.get_future().get(), ElementsAre(UP, STARTED, DOWN, TERMINATED));
}

TEST(Session, showsItsCertificateToServersThatWantTls) {
    setenv("ZRKAPI_USEAPICM", "0", 1);  // a road without TLS, which sessions with a certificate never take
    Tarnwell::network::Settings settings = serverSettings(TLS);
    for (const bool staysEncrypted : {true, false}) {
        settings.staysEncrypted = staysEncrypted;
        Server server(settings);
        Session session(Options(server.port(), TLS));
        EXPECT_EQ(zrkapi_Session_start(session), 0);
        EXPECT_THAT(session.next(1), ElementsAre(UP));
        EXPECT_THAT(session.text(), HasSubstr(staysEncrypted ? "Encrypted" : "Verified"));
    }
    unsetenv("ZRKAPI_USEAPICM");
}

TEST(Session, needsACertificateForANetworkWithTls) {
    const TestCertificates& certificates = TestCertificates::shared();
    const Program network({NETWORK "/simulated_network", "0", certificates.path("server.p12"),
                           TestCertificates::PASSWORD, certificates.path("trusted.p7")});
    const int port = network.awaitPort();
    EXPECT_EQ(zrkapi_Session_start(Session(Options(port, TLS))), 0);
    Session plain{Options(port)};
    EXPECT_NE(zrkapi_Session_start(plain), 0);
    EXPECT_THAT(plain.next(1), ElementsAre(FAILED));
}

TEST(Example, printsEventsAsTheyComeUntilItIsInterrupted) {
    const TestCertificates& certificates = TestCertificates::shared();
    for (const bool usesTls : {false, true}) {
        const auto withCredentials = [&](Strings command, const char* bundle) {
            const Strings tls{certificates.path(bundle), TestCertificates::PASSWORD, certificates.path("trusted.p7")};
            if (usesTls) command.insert(command.end(), tls.begin(), tls.end());
            return command;
        };
        const Program network(withCredentials({NETWORK "/simulated_network", "0"}, "server.p12"));
        const Program example(withCredentials(
            {EXAMPLES "/session_events", "localhost", std::to_string(network.awaitPort())}, "client.p12"));
        example.await(usesTls ? "Encrypted" : "Clear");
        example.await(STARTED);
        network.tell("gone 1");
        for (const char* type : {DOWN, UP}) example.await(type);
        example.interrupt();
        for (const char* type : {DOWN, TERMINATED}) example.await(type);
    }
}

}  // namespace
