// Sessions as programs use them, against the simulated network.
#include <gmock/gmock.h>
#include <malloc.h>
#include <zrkapi.h>

#include <filesystem>
#include <random>
#include <thread>

#include "a_ossl_testconnection.h"
#include "network_server.h"

namespace {

using Tarnwell::network::Behaviour;
using Tarnwell::network::Server;
using testing::ElementsAre;

constexpr const char* UP = "SessionConnectionUp";
constexpr const char* DOWN = "SessionConnectionDown";
constexpr const char* STARTED = "SessionStarted";
constexpr const char* FAILED = "SessionStartupFailure";
constexpr const char* TERMINATED = "SessionTerminated";

using Strings = std::vector<std::string>;

struct Options {
    explicit Options(int port) { setServer(port, 0); }
    ~Options() { zrkapi_SessionOptions_destroy(options); }
    void setServer(int port, int index) {
        EXPECT_EQ(
            zrkapi_SessionOptions_setServerAddress(options, "127.0.0.1", static_cast<unsigned short>(port), index), 0);
    }
    zrkapi_SessionOptions* const options = zrkapi_SessionOptions_create();
};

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
    explicit HandledSession(const Options& options)
        : d_session(zrkapi_Session_create(options.options, handle, nullptr, this)) {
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
    static void handle(zrkapi_Event* event, zrkapi_Session*, void* self) {
        Strings& types = static_cast<HandledSession*>(self)->d_types;
        const Strings some = read(event);
        types.insert(types.end(), some.begin(), some.end());
    }

    Strings d_types;  // of the handler, until the session is destroyed
    zrkapi_Session* d_session;
};

// By either road to the network.
class Sessions : public testing::TestWithParam<const char*> {
protected:
    Sessions() { setenv("ZRKAPI_USEAPICM", GetParam(), 1); }
    ~Sessions() override { unsetenv("ZRKAPI_USEAPICM"); }
};
INSTANTIATE_TEST_SUITE_P(ByConnector, Sessions, testing::Values("1"));
INSTANTIATE_TEST_SUITE_P(BySessionPool, Sessions, testing::Values("0"));

TEST_P(Sessions, surviveADroppedConnection) {
    Server server;
    Options options(server.port());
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
    Server server;
    Session session(Options(server.port()));
    EXPECT_EQ(zrkapi_Session_startAsync(session), 0);
    EXPECT_THAT(session.next(2), ElementsAre(UP, STARTED));
    server.behave({Behaviour::HOSTILE});
    EXPECT_THAT(session.next(2), ElementsAre(DOWN, TERMINATED));
}

TEST_P(Sessions, failWhereNobodyAnswersWell) {
    Server server;
    for (const auto mood : {Behaviour::SILENT, Behaviour::HOSTILE, Behaviour::GONE}) {
        server.behave({mood});
        Options options(server.port());
        zrkapi_SessionOptions_setConnectTimeout(options.options, 300);
        Session session(options);
        EXPECT_NE(zrkapi_Session_start(session), 0) << mood;
        EXPECT_THAT(session.next(1), ElementsAre(FAILED));
    }
    Session refused(Options(1));
    EXPECT_NE(zrkapi_Session_start(refused), 0);
    EXPECT_THAT(refused.next(1), ElementsAre(FAILED));
}

TEST_P(Sessions, startWithWhicheverServerIsThere) {
    Server server;
    Options options(1);
    options.setServer(server.port(), 1);
    Session session(options);
    EXPECT_EQ(zrkapi_Session_start(session), 0);
    EXPECT_THAT(session.next(2), ElementsAre(UP, STARTED));
}

// Whatever the network does and whoever stops: all calls return, and there is exactly one last event.
TEST_P(Sessions, startAndStopAtAnyMoment) {
    std::mt19937 random(7);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    Server server;
    for (int i = 0; i < 150; ++i) {
        server.behave({static_cast<Behaviour::Mood>(below(5)), below(5), std::chrono::milliseconds(below(10))});
        Options options(server.port());
        zrkapi_SessionOptions_setConnectTimeout(options.options, 50);
        zrkapi_SessionOptions_setAutoRestartOnDisconnection(options.options, below(2));
        HandledSession session(options);
        std::vector<std::thread> stoppers;
        for (int stopper = below(3); stopper > 0; --stopper) {
            stoppers.emplace_back([&session, delay = std::chrono::microseconds(below(5000)), isAsync = below(2)] {
                std::this_thread::sleep_for(delay);
                EXPECT_EQ(isAsync ? zrkapi_Session_stopAsync(session) : zrkapi_Session_stop(session), 0);
            });
        }
        const int code = below(2) ? zrkapi_Session_start(session) : zrkapi_Session_startAsync(session);
        for (std::thread& stopper : stoppers) stopper.join();
        const Strings types = session.destroy();
        const auto isLast = [](const std::string& type) { return type == FAILED || type == TERMINATED; };
        if (types.empty()) {
            EXPECT_EQ(code, ZRKAPI_ERROR_ILLEGAL_STATE);  // stopped before it was started
        } else {
            EXPECT_TRUE(isLast(types.back())) << testing::PrintToString(types);
            EXPECT_EQ(std::count_if(types.begin(), types.end(), isLast), 1) << testing::PrintToString(types);
        }
    }
    server.behave({});
    EXPECT_TRUE(server.waitForConnections(0));
}

int numEntries(const char* folder) {
    const std::filesystem::directory_iterator entries(folder);
    return static_cast<int>(std::distance(begin(entries), end(entries)));
}

TEST_P(Sessions, leaveNothingBehind) {
    Server server;
    const auto run = [&](int count) {
        for (int i = 0; i < count; ++i) {
            Session session(Options(server.port()));
            EXPECT_EQ(zrkapi_Session_start(session), 0);
            server.behave({Behaviour::GONE});
            EXPECT_THAT(session.next(4), ElementsAre(UP, STARTED, DOWN, TERMINATED));
            server.behave({});
        }
        EXPECT_TRUE(server.waitForConnections(0));
    };
    run(50);
    const int numDescriptors = numEntries("/proc/self/fd"), numThreads = numEntries("/proc/self/task");
    const size_t numBytes = mallinfo2().uordblks;
    run(1000);
    EXPECT_LE(numEntries("/proc/self/fd"), numDescriptors + 5);  // those of the last session may be going just now
    EXPECT_LE(numEntries("/proc/self/task"), numThreads + 5);
    EXPECT_LT(mallinfo2().uordblks, numBytes + 100'000);
}

TEST(Session, showsItsCertificateToServersThatWantTls) {
    using Tarnwell::a_ossl::TestCertificates;
    Tarnwell::network::Settings settings;
    settings.tls = Tarnwell::a_ossl::testConfig("server");
    for (const bool staysEncrypted : {true, false}) {
        settings.staysEncrypted = staysEncrypted;
        Server server(settings);
        Options options(server.port());
        const TestCertificates& certificates = TestCertificates::shared();
        zrkapi_TlsOptions* const tls =
            zrkapi_TlsOptions_createFromFiles(certificates.path("client.p12").c_str(), TestCertificates::PASSWORD,
                                              certificates.path("trusted.p7").c_str());
        zrkapi_SessionOptions_setTlsOptions(options.options, tls);
        zrkapi_TlsOptions_destroy(tls);
        Session session(options);
        EXPECT_EQ(zrkapi_Session_start(session), 0);
        EXPECT_THAT(session.next(1), ElementsAre(UP));
        EXPECT_THAT(session.text(), testing::HasSubstr(staysEncrypted ? "Encrypted" : "Verified"));

        Session plain(Options(server.port()));
        EXPECT_NE(zrkapi_Session_start(plain), 0);
        EXPECT_THAT(plain.next(1), ElementsAre(FAILED));
    }
}

}  // namespace
