#include "apicm_apiconnector.h"

#include <gmock/gmock.h>

#include <future>

#include "apicm_nosslnegotiator.h"
#include "apism_testserver.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell::apicm {
namespace {

using Socket = std::unique_ptr<qavso::StreamSocket>;
using Handshake = apism::KavmuxSessionNegotiator;

HostConfig hostAt(int port, int negotiationTimeout = 30) {
    HostConfig host;
    host.host = "127.0.0.1";
    host.port = port;
    host.connectionParameters.negotiationTimeout = negotiationTimeout;
    host.connectionParameters.supportSsl = true;
    return host;
}

class ApiConnectors : public qutl::LoggerManagerTest {
protected:
    struct Outcome {
        int result;
        Socket socket;
        apism::SessionInfo info;
    };

    ApiConnectors() {
        qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::WARN, 0, 0);
        EXPECT_EQ(d_eventManager.enable(), 0);
    }
    ~ApiConnectors() override { d_eventManager.disable(); }

    std::future<Outcome> create(const HostConfig& host, const qavs5::NetworkDescription& proxies = {}) {
        const auto outcome = std::make_shared<std::promise<Outcome>>();  // throws when it is set twice
        d_connector = ApiConnectorFactory(d_settings)
                          .create(
                              [=](int result, Socket socket, const apism::SessionInfo& info) {
                                  outcome->set_value({result, std::move(socket), info});
                              },
                              host, proxies);
        return outcome->get_future();
    }
    Outcome connect(const HostConfig& host, bool isCancelled = false) {
        auto outcome = create(host);
        EXPECT_EQ(d_connector->connect(), 0);
        if (isCancelled) d_connector->cancel();
        return outcome.get();
    }

    qavmt::TcpTimerEventManager d_eventManager;
    qenbb::PooledBlobBufferFactory d_buffers{1000};
    NoSslNegotiatorFactory d_noSsl;
    ConnectorSettings d_settings{{&d_eventManager, &d_buffers}, &d_noSsl};
    std::shared_ptr<Connector> d_connector;
};

struct Server {
    static Handshake::Settings settings() {
        Handshake::Settings result;
        result.features = "NAME: server\r\n";
        result.compressions = {apimsg::Compression::e_ZLIB};
        return result;
    }
    HostConfig host(int negotiationTimeout = 30) const { return hostAt(server.address().port(), negotiationTimeout); }

    apism::HandlerFactory sessions{[](auto&&...) {}};
    apism::NegotiatingSessionFactory factory{&sessions, Handshake::SERVER_SIDE, settings()};
    apism::TestServer server{&factory};
};

TEST_F(ApiConnectors, giveTheSocketOfANegotiatedConnection) {
    const Server server;
    d_settings.serialNumber = 77;
    d_settings.compressionProvider = [](std::vector<int>* ids) { ids->push_back(apimsg::Compression::e_ZLIB); };
    for (const bool supportsSsl : {true, false}) {
        HostConfig host = server.host();
        host.connectionParameters.supportSsl = supportsSsl;
        host.connectionParameters.keepAlive.disable = supportsSsl;
        const auto [result, socket, info] = connect(host);
        ASSERT_EQ(result, Connector::SUCCESS);
        EXPECT_EQ(info.featuresText, "NAME: server\r\n");
        EXPECT_EQ(info.serialNumber, 77);
        EXPECT_EQ(info.compressionUsed, apimsg::Compression::e_ZLIB);
        int keepsAlive = -1;
        EXPECT_EQ(socket->socketOption(&keepsAlive, SOL_SOCKET, SO_KEEPALIVE), 0);
        EXPECT_EQ(keepsAlive, !supportsSsl);
        if (supportsSsl) continue;
        char alive[24];  // nobody has waited for the server's word on TLS
        socket->setBlockingMode(qavso::BlockingMode::BLOCKING);
        EXPECT_EQ(socket->read(alive, sizeof alive), 24);
    }
    d_settings.sslNegotiatorFactory = nullptr;
    EXPECT_EQ(connect(server.host()).result, -100);
    EXPECT_STREQ(Connector::resultName(-100), "<unknown error>");
    EXPECT_STREQ(Connector::resultName(7), "Socket Transformation Error");
}

TEST_F(ApiConnectors, areBegunOnlyOnce) {
    const Server server;
    EXPECT_EQ(connect(server.host()).result, Connector::SUCCESS);
    EXPECT_EQ(d_connector->connect(), -1);

    auto outcome = create(server.host());
    d_connector->cancel();
    EXPECT_EQ(d_connector->connect(), -1);
    d_connector.reset();
    EXPECT_THROW(outcome.get(), std::future_error);  // nothing was reported
}

TEST_F(ApiConnectors, goThroughTheProxiesThatTheyAreGiven) {
    const Server server;
    qavs5::NetworkDescription proxies;
    proxies.appendProxy(0, {"127.0.0.1", 1});  // nobody is there
    auto outcome = create(server.host(), proxies);
    ASSERT_EQ(d_connector->connect(), 0);
    EXPECT_EQ(outcome.get().result, Connector::TCP_FAILED);
}

// Its transformers start with a code, and then report a result or are silent.
struct Transformers : SocketTransformerFactory {
    struct Transformer : SocketTransformer {
        int start() override {
            if (factory->result) callback(*factory->result, *factory->result == SUCCESS ? std::move(socket) : nullptr);
            return factory->startResult;
        }
        void cancel() override {}

        const Transformers* factory;
        Socket socket;
        Callback callback;
    };

    std::shared_ptr<SocketTransformer> create(Socket socket, const apism::SessionInfo&,
                                              SocketTransformer::Callback callback) override {
        const auto transformer = std::make_shared<Transformer>();
        transformer->factory = this;
        transformer->socket = std::move(socket);
        transformer->callback = std::move(callback);
        return transformer;
    }

    int startResult = 0;
    std::optional<int> result;
};

TEST_F(ApiConnectors, letATransformerHaveTheLastWord) {
    const Server server;
    Transformers transformers;
    d_settings.socketTransformerFactory = &transformers;
    const struct {
        int startResult;
        std::optional<int> result;
        int expected;
    } cases[] = {{0, SocketTransformer::SUCCESS, Connector::SUCCESS},
                 {0, SocketTransformer::FAILED, Connector::TRANSFORMATION_FAILED},
                 {-1, std::nullopt, Connector::TRANSFORMATION_FAILED},
                 {0, std::nullopt, Connector::TIMED_OUT}};
    for (const auto& c : cases) {
        std::promise<void> isSet;
        d_eventManager.execute([&] {
            transformers.startResult = c.startResult;
            transformers.result = c.result;
            isSet.set_value();
        });
        isSet.get_future().wait();
        const Outcome outcome = connect(server.host(c.expected == Connector::TIMED_OUT ? 1 : 30));
        EXPECT_EQ(outcome.result, c.expected);
        EXPECT_EQ(outcome.socket != nullptr, c.expected == Connector::SUCCESS);
    }
}

TEST_F(ApiConnectors, tellWhenNobodyAnswers) {
    const apism::Backlog full(0);
    const auto first = qavso::InetStreamSocketFactory().allocate();
    ASSERT_EQ(first->connect(full.address()), 0);
    EXPECT_EQ(connect(hostAt(full.address().port(), 1)).result, Connector::TCP_FAILED);
    EXPECT_THAT(observer->takeLines(),
                testing::ElementsAre(testing::MatchesRegex(
                    "WARN .*: Failed to connect to .*, status=2, error 0 \\(\\* NA \\*\\), timed out")));
}

TEST_F(ApiConnectors, endOnceAndLeaveNothingOpen) {
    const apism::Backlog server(1000);
    const int port = server.address().port(), descriptorsBefore = apism::numDescriptors();
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(connect(hostAt(port), true).result, Connector::CANCELLED);
        EXPECT_EQ(connect(hostAt(1)).result, Connector::TCP_FAILED);
        EXPECT_EQ(connect(hostAt(port, 0)).result, Connector::TIMED_OUT);
    }
    while (d_eventManager.numEvents() > 0) std::this_thread::yield();  // a cancelled one may still be connecting
    EXPECT_EQ(connect(hostAt(1)).result, Connector::TCP_FAILED);       // and by now it is closed
    EXPECT_NEAR(apism::numDescriptors(), descriptorsBefore, 1);        // the last one may be just closing
}

TEST_F(ApiConnectors, goWithWhatTheyWaitFor) {
    const apism::Backlog server(1);
    std::promise<void> isConnected;
    d_settings.featureOverrider = [&](std::string*, const qavmt::AsyncChannel&) { isConnected.set_value(); };
    auto outcome = create(hostAt(server.address().port()));
    ASSERT_EQ(d_connector->connect(), 0);
    const std::weak_ptr<Connector> attempt = std::exchange(d_connector, nullptr);
    isConnected.get_future().wait();
    d_eventManager.disable();
    EXPECT_FALSE(attempt.expired());
    d_eventManager.deregisterAll();
    EXPECT_TRUE(attempt.expired());
}

}  // namespace
}  // namespace Tarnwell::apicm
