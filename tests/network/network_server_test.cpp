#include "network_server.h"

#include <gtest/gtest.h>

#include <future>

#include "a_ossl_apisslnegotiator.h"
#include "a_ossl_testconnection.h"
#include "apicm_apiconnector.h"
#include "apism_apisessionfactory.h"
#include "network_testclient.h"
#include "qavmt_sessionpool.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::network {
namespace {

using apism::KavmuxSessionNegotiator;
using qavmt::SessionPool;

struct Sessions : apism::ApiSessionFactory {
    struct Listener : apism::ApiSession {
        using ApiSession::ApiSession;
        void handleMessage(const apimsg::MessageProlog&, const qenbb::Blob&) override {}
    };
    std::unique_ptr<apism::ApiSession> allocate(qavmt::AsyncChannel* channel, const apism::SessionInfo& info) override {
        return std::make_unique<Listener>(channel, info, apism::KeepAlive::Config(), nullptr);
    }
};

// Connects, and tells what becomes of it.
class Client {
public:
    explicit Client(int port, int timeoutSecs = 60)
        : d_factory(&d_sessions, KavmuxSessionNegotiator::CLIENT_SIDE, settings(timeoutSecs)) {
        EXPECT_EQ(d_pool.start(), 0);
        qavmt::ConnectOptions options;
        options.serverEndpoint = qavso::IPv4Address("127.0.0.1", port);
        options.timeout = std::chrono::seconds(60);
        int handle;
        const auto note = [this](int state, int, qavmt::Session*, void*) {
            const qormt::LockGuard lock(d_mutex);
            d_states.push_back(state);
            d_hasChanged.signal();
        };
        EXPECT_EQ(d_pool.connect(&handle, note, options, &d_factory), 0);
    }
    ~Client() { d_pool.stop(); }

    int nextState() {
        const qormt::LockGuard lock(d_mutex);
        while (d_states.empty()) d_hasChanged.wait(d_mutex);
        const int state = d_states.front();
        d_states.pop_front();
        return state;
    }

private:
    static KavmuxSessionNegotiator::Settings settings(int timeoutSecs) {
        KavmuxSessionNegotiator::Settings settings;
        settings.timeoutSecs = timeoutSecs;
        return settings;
    }

    Sessions d_sessions;
    apism::NegotiatingSessionFactory d_factory;
    qormt::Mutex d_mutex;
    qormt::Condition d_hasChanged;
    std::deque<int> d_states GUARDED_BY(d_mutex);
    SessionPool d_pool{{}, [](int, int, int, void*) {}};
};

TEST(Server, treatsEachConnectionAsItIsTold) {
    Server server;
    constexpr struct {
        Behaviour::Mood mood;
        int firstStep;
        int state;
    } cases[] = {{Behaviour::GONE, 0, SessionPool::CONNECT_ABORTED},
                 {Behaviour::GONE, 1, SessionPool::CONNECT_ABORTED},
                 {Behaviour::HOSTILE, 0, SessionPool::SESSION_ALLOCATION_FAILED},
                 {Behaviour::HOSTILE, 1, SessionPool::SESSION_ALLOCATION_FAILED},
                 {Behaviour::SILENT, 1, SessionPool::SESSION_ALLOCATION_FAILED}};
    int number = 0;
    for (const auto& [mood, firstStep, state] : cases) {
        server.behave({mood, firstStep}, ++number);
        EXPECT_EQ(Client(server.port(), 1).nextState(), state) << mood << " from step " << firstStep;
    }
    EXPECT_TRUE(server.waitForConnections(0));

    server.behave({Behaviour::SLOW, 0, std::chrono::milliseconds(1)}, 6);
    Client slow(server.port()), friendly(server.port());
    EXPECT_EQ(slow.nextState(), SessionPool::SESSION_UP);
    EXPECT_EQ(friendly.nextState(), SessionPool::SESSION_UP);
    EXPECT_TRUE(server.waitForConnections(2));
}

TEST(Server, changesItsMoodWhileItRuns) {
    Server server;
    server.behave({Behaviour::SILENT});
    Client first(server.port());
    EXPECT_TRUE(server.waitForConnections(1));
    server.behave({Behaviour::FRIENDLY});
    EXPECT_EQ(first.nextState(), SessionPool::SESSION_UP);

    server.behave({Behaviour::GONE}, 1);
    EXPECT_EQ(first.nextState(), SessionPool::SESSION_DOWN);
    Client second(server.port());
    EXPECT_EQ(second.nextState(), SessionPool::SESSION_UP);
    server.behave({Behaviour::HOSTILE});
    EXPECT_EQ(second.nextState(), SessionPool::SESSION_DOWN);
    EXPECT_TRUE(server.waitForConnections(0));
}

TEST(Server, isReachedByEachOfItsPortsUnlessThatIsBlocked) {
    Server server;
    const int second = server.addPort();
    Client client(server.port()), other(second);
    EXPECT_EQ(client.nextState(), SessionPool::SESSION_UP);
    EXPECT_EQ(other.nextState(), SessionPool::SESSION_UP);

    server.block(second);
    EXPECT_EQ(other.nextState(), SessionPool::SESSION_DOWN);
    EXPECT_EQ(Client(second).nextState(), SessionPool::CONNECT_ABORTED);
    EXPECT_TRUE(server.waitForConnections(1));
    server.unblock(second);
    EXPECT_EQ(Client(second).nextState(), SessionPool::SESSION_UP);
}

TEST(Server, givesAPacketToTheNewestHandlerThatWantsIt) {
    Server server;
    const auto answer = [](const char* text) {
        return [text](const Packet& packet) { packet.answer(MessageType::RESPONSE, {text}); };
    };
    server.serve({MessageType::REQUEST}, answer("any"));
    const int seven = server.serve({MessageType::REQUEST, 7}, answer("seven"));
    server.serve({MessageType::REQUEST, 7}, answer("once"), 1);
    server.serve({}, [&](const Packet& packet) { server.passOn(packet); });
    TestClient client(server);
    const auto ask = [&](int code) {
        client.send(MessageType::REQUEST, code, {});
        return client.next().payload.bytes;
    };
    EXPECT_EQ(ask(8), "any");
    EXPECT_EQ(ask(7), "once");
    EXPECT_EQ(ask(7), "seven");
    server.withdraw(seven);
    EXPECT_EQ(ask(7), "any");

    server.hold({MessageType::REQUEST, 9});
    client.send(MessageType::REQUEST, 9, {"held"});
    EXPECT_EQ(server.await({MessageType::REQUEST, 9}).back().payload.bytes, "held");
    client.send(MessageType::REQUEST, 8, {});
    EXPECT_EQ(client.next().header.contextId(), 6u);
    server.release();
    EXPECT_EQ(client.next().header.contextId(), 5u);
    EXPECT_EQ(server.received().size(), 6u);
}

TEST(Server, authorizesClientsOverTls) {
    using apism::SessionInfo;
    qavmt::TcpTimerEventManager eventManager;
    ASSERT_EQ(eventManager.enable(), 0);
    qenbb::PooledBlobBufferFactory buffers(1000);
    const apiso::Channel::Settings channels{&eventManager, &buffers};
    a_ossl::SslStreamSocketFactory sockets(a_ossl::testConfig("client"), &eventManager);
    ASSERT_EQ(sockets.start(), 0);
    a_ossl::ApiSslNegotiatorFactory negotiators({&sockets, channels, std::chrono::seconds(30)});

    constexpr struct {
        bool isAuthorized, staysEncrypted;
        int result;
        SessionInfo::TlsState state;
    } cases[] = {{true, true, apicm::ApiConnector::SUCCESS, SessionInfo::e_TLS},
                 {true, false, apicm::ApiConnector::SUCCESS, SessionInfo::e_TLS_ENDED},
                 {false, true, apicm::ApiConnector::SSL_FAILED, SessionInfo::e_TLS}};
    for (const auto& expected : cases) {
        Settings settings;
        settings.tls = a_ossl::testConfig("server");
        settings.isAuthorized = expected.isAuthorized;
        settings.staysEncrypted = expected.staysEncrypted;
        Server server(settings);
        apicm::HostConfig host;
        host.host = "127.0.0.1";
        host.port = server.port();
        host.connectionParameters.supportSsl = true;

        std::promise<std::pair<int, SessionInfo::TlsState>> outcome;
        std::unique_ptr<qavso::StreamSocket> connection;
        const auto onEnd = [&](int result, std::unique_ptr<qavso::StreamSocket> socket, const SessionInfo& info) {
            connection = std::move(socket);
            outcome.set_value({result, info.tlsState});
        };
        std::make_shared<apicm::ApiConnector>(host, apicm::ApiConnector::Settings{channels, &negotiators}, onEnd)
            ->connect();
        EXPECT_EQ(outcome.get_future().get(), std::pair(expected.result, expected.state));
        EXPECT_TRUE(server.waitForConnections(expected.isAuthorized));
        connection.reset();
        EXPECT_TRUE(server.waitForConnections(0));
    }
}

}  // namespace
}  // namespace Tarnwell::network
