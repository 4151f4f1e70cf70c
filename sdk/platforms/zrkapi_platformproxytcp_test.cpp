// TCP transports, through a proxy.
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>

#include "apimsg_vocabulary.h"
#include "apism_testserver.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qormt_latch.h"
#include "zrkapi_platformproxyimpl.h"
#include "zrkapi_platformtransporttcp.h"
#include "zrkapi_platformtransporttcpmanager.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;
using testing::MatchesRegex;

namespace {

using Negotiator = apism::KavmuxSessionNegotiator;

struct Server {
    explicit Server(apism::Handler handler, const std::string& features = "")
        : d_sessions(std::move(handler)), d_factory(&d_sessions, Negotiator::SERVER_SIDE, settings(features)) {}

    static Negotiator::Settings settings(const std::string& features) {
        Negotiator::Settings settings;
        settings.features = features;
        return settings;
    }
    ServerAddress address() const { return {"localhost", static_cast<unsigned short>(d_server.address().port())}; }

    apism::HandlerFactory d_sessions;
    apism::NegotiatingSessionFactory d_factory;
    apism::TestServer d_server{&d_factory};
};

// What has been reported, for a thread that waits for it.
class Log {
public:
    template <class... Parts>
    void add(const Parts&... parts) {
        std::ostringstream text;
        ((text << parts << ' '), ...);
        qormt::LockGuard guard(d_mutex);
        d_text += text.str();
        d_changed.broadcast();
    }
    // Waits until there is as much text as this.
    std::string take(const std::string& expected) {
        qormt::LockGuard guard(d_mutex);
        while (d_text.size() < expected.size()) d_changed.wait(d_mutex);
        return std::exchange(d_text, "");
    }
    std::string takeUntilEnd() {
        qormt::LockGuard guard(d_mutex);
        const auto has = [&](const char* event) REQUIRES(d_mutex) { return d_text.find(event) != std::string::npos; };
        while (!has("FAILED") && !has("TERMINATED")) d_changed.wait(d_mutex);
        return std::exchange(d_text, "");
    }

private:
    qormt::Mutex d_mutex;
    qormt::Condition d_changed;
    std::string d_text GUARDED_BY(d_mutex);
};
#define EXPECT_LOG(log, text) EXPECT_EQ((log).take(text), text)

struct Client {
    explicit Client(const ServerAddress& address, const SessionParametersImpl& options = {}) {
        EXPECT_EQ(d_timerScheduler->start(), 0);
        PlatformProxyConfig config;
        config.options = options;
        config.options.serverAddresses = {address};
        config.features = "FUNCTION: CONSUME\r\n";
        config.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
        config.timerScheduler = d_timerScheduler;
        config.messageHandler = [](const MessageProlog& header, const Blob&, const ConnectionContext&) {
            EXPECT_EQ(header.messageType(), MessageType::ALIVE);  // without the adapter, the server's word on TLS
        };
        d_proxy = PlatformProxyImplDefaultFactory().create(config);
        EXPECT_EQ(d_proxy->start(), 0);
    }

    void connect(int timeoutSecs = 30) {
        const auto onEvent = [this](PlatformTransport::EventType type, int reason, const ConnectionContext& context) {
            if (type == PlatformTransport::CONNECTED) d_proxy->setPrimaryConnection(context);
            d_log.add(type, reason);
        };
        ASSERT_EQ(d_proxy->startPlatform(0, onEvent, {timeoutSecs, 0}), 0);
    }

    Log d_log;
    std::shared_ptr<qenmt::TimerEventScheduler> d_timerScheduler = std::make_shared<qenmt::TimerEventScheduler>();
    std::shared_ptr<PlatformProxy> d_proxy;
};

struct Road {
    explicit Road(const char* variable) { setenv("ZRKAPI_USEAPICM", variable, 1); }
    ~Road() { unsetenv("ZRKAPI_USEAPICM"); }
};

// A transport alone, which sends all it can at once and keeps the rest.
struct Sender {
    explicit Sender(const ServerAddress& address) {
        EXPECT_EQ(d_sessionPool.start(), 0);
        EXPECT_EQ(d_dispatcher->start(), 0);
        const auto connect = [this](const PlatformTransportTcp::SessionStateCallback& callback, const std::string&,
                                    const qavso::IPv4Address& peer, const TimeInterval& timeout) {
            qavmt::ConnectOptions options;
            options.serverEndpoint = peer;
            options.timeout = timeout;
            d_factory.setConnectTimeout(timeout);
            int handle;
            EXPECT_EQ(d_sessionPool.connect(&handle, callback, options, &d_factory), 0);
            return [] {};
        };
        d_transport = std::make_shared<PlatformTransportTcp>(address, connect, &d_sessionPool, d_dispatcher.get(),
                                                             &d_timerScheduler, 1, 0);
        const auto onEvent = [this](PlatformTransport::EventType type, int) { d_log.add(type); };
        EXPECT_EQ(d_transport->start(onEvent, [](const MessageProlog&, const Blob&) {}, {30, 0}), 0);
        EXPECT_LOG(d_log, "CONNECTED ");
    }
    ~Sender() {
        d_transport->stop();
        EXPECT_LOG(d_log, "TERMINATED ");
        EXPECT_EQ(d_dispatcher->stop(), 0);
    }

    int send(int sender, int number, const Blob& payload, Loss loss = Loss::FINAL) {
        MessageProlog header(MessageType::NOTIFICATION, sender);
        header.setContextId(number);
        header.setPayloadNumBytes(payload.length());
        return d_transport->sendMessage(header, payload, loss);
    }

    static qavmt::ChannelPoolConfiguration configuration() {
        qavmt::ChannelPoolConfiguration result;
        result.writeQueueLowWater = 5'000;
        result.writeQueueHighWater = 20'000;
        return result;
    }

    static TransportConfig withoutKeepAlive() {
        TransportConfig config;
        config.sessionKind = TransportConfig::PROVIDER;
        config.options.keepAliveEnabled = false;
        return config;
    }

    using TimeInterval = qors::TimeInterval;
    Log d_log;
    Ref<EventDispatcherImpl> d_dispatcher = make<EventDispatcherImpl>(1);
    qenmt::TimerEventScheduler d_timerScheduler;
    ApiInterfaceImplFactory d_sessions{withoutKeepAlive()};
    ClientSessionFactory d_factory{&d_sessions, 11, ""};
    qavmt::SessionPool d_sessionPool{configuration(), [](int, int, int, void*) {}};
    std::shared_ptr<PlatformTransportTcp> d_transport;
};

}  // namespace

TEST(PlatformTransportTcp, carriesRequestsOnOneConnectionAfterTheOther) {
    const auto answer = [](apism::ApiSession& session, MessageProlog header, const Blob& payload) {
        if (header.messageType() == MessageType::CLOSE) return session.channel()->close();
        if (header.messageType() == MessageType::REQUEST) header.setMessageType(MessageType::RESPONSE);
        EXPECT_EQ(session.sendMessage(header, payload), 0);
    };
    const Server server(answer, "CLUSTER_INSTANCE_ID: instance\r\nOTHER: 1\r\n");
    for (const char* variable : {"", "0"}) {
        const Road road(variable);
        Client client(server.address());
        // The server ends the connection, or sends back what makes the client do it.
        for (const int ending : {MessageType::CLOSE, MessageType::DISCONNECT, MessageType::START_TLS}) {
            client.connect();
            EXPECT_LOG(client.d_log, "CONNECTED 0 ");
            EXPECT_EQ(client.d_proxy->getTransportProperty("LOCAL_IPADDRESS", PRIMARY_CONNECTION), "127.0.0.1");
            EXPECT_EQ(client.d_proxy->getTransportProperty("OTHER", PRIMARY_CONNECTION), std::nullopt);
            EXPECT_EQ(client.d_proxy->getPointOfPresenceId(PRIMARY_CONNECTION), "instance");
            EXPECT_EQ(client.d_proxy->getSessionInfo(PRIMARY_CONNECTION)->status, 0);

            MessageProlog request(MessageType::REQUEST, 1);
            const Blob payload = qenbb::BlobUtil::copyOf("hello");
            request.setPayloadNumBytes(payload.length());
            const auto onResponse = [&](RequestResult::Type result, const MessageProlog&, const Blob& response, int,
                                        const ConnectionContext&) { client.d_log.add(result, response.length()); };
            int id;
            ASSERT_EQ(client.d_proxy->sendRequest(&request, payload, nullptr, onResponse, &id, PRIMARY_CONNECTION), 0);
            EXPECT_LOG(client.d_log, "FINAL_RESPONSE 5 ");

            ASSERT_EQ(client.d_proxy->sendMessageSync(MessageProlog(ending, 0), {}, Loss::FINAL, PRIMARY_CONNECTION),
                      0);
            EXPECT_LOG(client.d_log, "TERMINATED 0 ");
        }
        client.connect();
        client.d_proxy->stop(false);
    }
}

// Whatever the server does, and also when the attempt is stopped at once.
TEST(PlatformTransportTcp, endsEveryAttemptOnce) {
    const int descriptorsBefore = apism::numDescriptors();
    {
        const apism::Backlog silent(1000), full(0);
        const auto first = qavso::InetStreamSocketFactory().allocate();
        ASSERT_EQ(first->connect(full.address()), 0);

        const Negotiator::Settings toTheDecision = Server::settings("ALIVE_REQUEST_SUPPORTED:1\r\n");
        Negotiator::Settings toTheGrant = toTheDecision, toTheGreeting = toTheDecision;
        toTheGrant.sendsAlive = false;
        toTheGreeting.onlyListens = true;
        apism::SilentFactory greets(toTheGreeting), grants(toTheGrant), decides(toTheDecision);
        const apism::TestServer greeting(&greets), granting(&grants), deciding(&decides);
        const Server resetting(nullptr);

        constexpr const char* LOST = "CONNECTED 0 TERMINATED 0 ";
        const struct {
            int port;
            std::string events, eventsWithoutAdapter;
        } cases[] = {
            {1, "FAILED 9 ", "FAILED 9 "},
            {full.address().port(), "FAILED 9 ", "FAILED 9 "},
            {silent.address().port(), "FAILED 3 ", "FAILED 3 "},
            {greeting.address().port(), "FAILED 3 ", "FAILED 3 "},
            {granting.address().port(), "FAILED 3 ", LOST},  // nobody waits for the decision on TLS
            {deciding.address().port(), LOST, LOST},
            {resetting.address().port, "FAILED 3 |CONNECTED 0 TERMINATED 0 ", "FAILED 3 |CONNECTED 0 TERMINATED 0 "},
        };
        SessionParametersImpl impatient;
        impatient.defaultKeepAliveInactivityTime = impatient.defaultKeepAliveResponseTimeout = 20;
        for (const char* variable : {"", "0"}) {
            const Road road(variable);
            const auto eventsOf = [&](const auto& c) { return *variable ? c.eventsWithoutAdapter : c.events; };
            std::deque<Client> clients, stopped;
            for (const auto& c : cases) {
                const ServerAddress address{"127.0.0.1", static_cast<unsigned short>(c.port)};
                clients.emplace_back(address, impatient).connect(eventsOf(c).starts_with("FAILED") ? 1 : 1'000);
                stopped.emplace_back(address).connect(1'000);
            }
            for (size_t i = 0; i < clients.size(); ++i) {
                SCOPED_TRACE(std::string(variable) + " case " + std::to_string(i));
                stopped[i].d_proxy->stop(false);
                EXPECT_THAT(stopped[i].d_log.takeUntilEnd(), MatchesRegex("FAILED [0-9]+ |CONNECTED 0 TERMINATED 0 "));
                EXPECT_THAT(clients[i].d_log.takeUntilEnd(), MatchesRegex(eventsOf(cases[i])));
                clients[i].d_proxy->stop(false);
                for (Client* client : {&clients[i], &stopped[i]}) EXPECT_LOG(client->d_log, "");
            }
        }
    }
    EXPECT_EQ(apism::numDescriptors(), descriptorsBefore);
}

TEST(PlatformTransportTcp, takesOnlyAddressesWithAPort) {
    const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(1);
    PlatformTransportTcp transport({"first", 1}, nullptr, nullptr, dispatcher.get(), nullptr, 1, 0);
    for (const char* address : {"host", "host:", "host:0", "host:65536", "host:1x", "host:-1", "a:b:1"}) {
        EXPECT_EQ(transport.setAddress(address), -1) << address;
    }
    EXPECT_EQ(transport.description(), "first:1");
    for (const char* address : {"host:65535", ":8194"}) {
        EXPECT_EQ(transport.setAddress(address), 0);
        EXPECT_EQ(transport.description(), address);
    }
}

// The attempt has its outcome, and that is told, while the call that began it is still under way.
TEST(PlatformTransportTcp, isOutOfItsManagerBeforeThatStops) {
    struct Manager : PlatformTransportManager {
        int createTransport(std::shared_ptr<PlatformTransport>* transport, const ServerAddress& address, int) override {
            const auto connect = [this](const PlatformTransportTcp::SessionStateCallback& callback, auto&&...) {
                callback(qavmt::SessionPool::CONNECT_FAILED, 0, nullptr, nullptr);
                isTold.arrive();
                EXPECT_EQ(isStopped.get_future().wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
                return [] {};
            };
            *transport = std::make_shared<PlatformTransportTcp>(address, connect, nullptr, dispatcher.get(),
                                                                &timerScheduler, 1, 0);
            return 0;
        }
        int start() override { return 0; }
        void stop() override {
            std::call_once(once, [this] { isStopped.set_value(); });
        }

        qormt::Latch isTold{1};
        std::once_flag once;
        std::promise<void> isStopped;
        const Ref<EventDispatcherImpl> dispatcher = make<EventDispatcherImpl>(1);
        qenmt::TimerEventScheduler timerScheduler;
    };
    auto* const manager = new Manager;
    PlatformProxyConfig config;
    PlatformProxyImpl proxy(config, std::unique_ptr<Manager>(manager), manager->dispatcher);
    ASSERT_EQ(proxy.start(), 0);
    ASSERT_EQ(proxy.startPlatform(0, [](auto&&...) {}, {}), 0);
    manager->isTold.wait();
    proxy.stop(false);
}

TEST(PlatformTransportTcp, doesNotStartWithTlsOptionsThatCantBeUsed) {
    PlatformProxyConfig config;
    config.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
    config.options.tlsOptions.emplace();
    const auto proxy = PlatformProxyImplDefaultFactory().create(config);
    EXPECT_TRUE(failsWith(proxy->start(), ZRKAPI_ERROR_INTERNAL_ERROR, "Failed to start transport"));
}

TEST(PlatformTransportTcp, keepsTheOrderOfEveryThreadWhenTheServerIsSlow) {
    constexpr int NUM_THREADS = 4, NUM_MESSAGES = 5'000;
    qormt::Latch mayRead(1), isDone(NUM_THREADS * NUM_MESSAGES);
    int last[NUM_THREADS] = {};
    const Server server([&](apism::ApiSession&, const MessageProlog& header, const Blob&) {
        mayRead.wait();
        EXPECT_EQ(header.contextId(), uint32_t(++last[header.serviceCode()]));
        isDone.arrive();
    });
    Sender sender(server.address());
    const Blob payload = qenbb::BlobUtil::copyOf(std::string(3000, 'x'));  // in all, more than the system buffers
    std::vector<std::thread> threads;
    for (int i = 0; i < NUM_THREADS; ++i) {
        threads.emplace_back([&, i] {
            for (int number = 1; number <= NUM_MESSAGES; ++number) EXPECT_EQ(sender.send(i, number, payload), 0);
        });
    }
    for (std::thread& thread : threads) thread.join();
    const PlatformTransport::Arrival hasArrived = sender.d_transport->arrivalOfOutput();
    EXPECT_FALSE(hasArrived());
    EXPECT_EQ(sender.d_transport->sessionInfo().has_value(), false);
    mayRead.arrive();
    sender.d_transport->flush();
    EXPECT_EQ(sender.d_transport->sessionInfo().has_value(), true);
    isDone.wait();
}

// What has arrived before the end, and what is on its way then, in the socket and in three queues before it.
TEST(PlatformTransportTcp, countsAnEndThatLosesWhatNobodySendsAgain) {
    const struct {
        Loss first;
        std::vector<Loss> others;
        int numLosses;
    } cases[] = {{Loss::FINAL, {}, 0},
                 {Loss::FINAL, {Loss::HARMLESS, Loss::HARMLESS, Loss::HARMLESS}, 0},
                 {Loss::HARMLESS, {Loss::FINAL, Loss::HARMLESS, Loss::HARMLESS}, 1},
                 {Loss::HARMLESS, {Loss::HARMLESS, Loss::HARMLESS, Loss::FINAL}, 1}};
    const Blob payload = qenbb::BlobUtil::copyOf(std::string(10'000'000, 'x'));
    for (const auto& c : cases) {
        qormt::Latch mayRead(1);
        const Server server([&](apism::ApiSession&, const MessageProlog&, const Blob&) { mayRead.wait(); });
        std::shared_ptr<PlatformTransport> transport;
        {
            Sender sender(server.address());
            transport = sender.d_transport;
            EXPECT_EQ(sender.send(0, 0, {}, c.first), 0);
            const PlatformTransport::Arrival hasArrived = transport->arrivalOfOutput();
            for (const Loss loss : c.others) EXPECT_EQ(sender.send(0, 1, payload, loss), 0);
            while (!hasArrived()) std::this_thread::yield();
            EXPECT_EQ(transport->arrivalOfOutput()(), c.others.empty());
        }
        EXPECT_EQ(transport->numLosses(), c.numLosses);
        mayRead.arrive();
    }
}

TEST(PlatformTransportTcp, letsThoseGoWhoWaitForALostConnection) {
    qormt::Latch mayRead(1);
    const Server server([&](apism::ApiSession&, const MessageProlog&, const Blob&) { mayRead.wait(); });
    {
        Sender sender(server.address());
        const Blob payload = qenbb::BlobUtil::copyOf(std::string(10'000'000, 'x'));
        for (int i = 0; i < 3; ++i) EXPECT_EQ(sender.send(0, i, payload), 0);
        std::thread waiting([&] { sender.d_transport->flush(); });
        sender.d_transport->stop();
        waiting.join();
        EXPECT_TRUE(
            failsWith(sender.send(0, 9, payload), ZRKAPI_ERROR_INVALID_SESSION, "sendMessage failed: not connected"));
    }
    mayRead.arrive();
}

TEST(PlatformTransportTcp, refusesMessagesThatAreTooLarge) {
    constexpr int MAX_LENGTH = 12'582'911;
    qormt::Latch isReceived(1);
    const Server server([&](apism::ApiSession&, const MessageProlog&, const Blob& payload) {
        EXPECT_EQ(payload.length(), MAX_LENGTH);
        isReceived.arrive();
    });
    Sender sender(server.address());
    EXPECT_TRUE(failsWith(sender.send(0, 1, qenbb::BlobUtil::copyOf(std::string(MAX_LENGTH + 1, 'x'))),
                          ZRKAPI_ERROR_IO_ERROR, "Message is too large to send."));
    EXPECT_EQ(sender.send(0, 2, qenbb::BlobUtil::copyOf(std::string(MAX_LENGTH, 'x'))), 0);
    isReceived.wait();
}

TEST(PlatformTransportTcp, sendsNothingForAForkedChild) {
    Log received;
    const Server server(
        [&](apism::ApiSession&, const MessageProlog& header, const Blob&) { received.add(header.serviceCode()); });
    Sender sender(server.address());
    const pid_t child = fork();
    if (child == 0) _exit(sender.send(1, 0, {}) == ZRKAPI_ERROR_INVALID_SESSION ? 0 : 1);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(sender.send(2, 0, {}), 0);
    EXPECT_LOG(received, "2 ");
}
