#include "a_ossl_sslstreamsocketfactory.h"

#include <poll.h>

#include <cstdio>
#include <future>

#include "a_ossl_testconnection.h"

namespace Tarnwell::a_ossl {
namespace {

using namespace std::chrono_literals;
using qavso::SocketStatus;
using Role = StreamSocket::Role;

class SslStreamSocketFactories : public testing::Test {
protected:
    struct Outcome {
        std::unique_ptr<StreamSocket> socket;
        int status;
    };

    void SetUp() override { ASSERT_EQ(d_eventManager.enable(), 0); }
    void TearDown() override { d_eventManager.disable(); }

    std::future<Outcome> handshake(SslStreamSocketFactory* factory, std::unique_ptr<qavso::StreamSocket> connected,
                                   Role role = Role::CLIENT, const qors::TimeInterval& timeOut = 30s) {
        const auto outcome = std::make_shared<std::promise<Outcome>>();
        d_request = factory->allocate(
            std::move(connected), role,
            [=](std::unique_ptr<StreamSocket> socket, int status) {
                outcome->set_value({std::move(socket), status});
            },
            timeOut);
        return outcome->get_future();
    }

    qavmt::TcpTimerEventManager d_eventManager;
    std::shared_ptr<SslStreamFactoryRequest> d_request;
};

TEST_F(SslStreamSocketFactories, encryptBothEnds) {
    const TestCertificates& certificates = TestCertificates::shared();
    SslStreamSocketFactory clients(testConfig("client"), &d_eventManager), servers(testConfig("server"));
    EXPECT_EQ(clients.allocate(TestConnection().client, Role::CLIENT, nullptr, {}), nullptr);
    ASSERT_EQ(clients.start(), 0);
    ASSERT_EQ(servers.start(false), 0);  // with a thread of its own, and its credentials later
    const std::string certificate = certificates.contents("server.pem"), key = certificates.contents("server.key");
    EXPECT_EQ(servers.useCertificateAndKey(key, key, "", ""), -3);
    EXPECT_EQ(servers.useCertificateAndKey(certificate, certificate, "", ""), -4);
    ASSERT_EQ(servers.useCertificateAndKey(certificate, key, "", ""), 0);
    TestConnection connection;
    auto accepted = handshake(&servers, std::move(connection.server), Role::SERVER);
    const Outcome client = handshake(&clients, std::move(connection.client)).get(), server = accepted.get();
    ASSERT_EQ(client.status, 0);
    ASSERT_EQ(server.status, 0);
    writeAll(client.socket.get(), "hello");
    server.socket->setBlockingMode(qavso::BlockingMode::BLOCKING);
    EXPECT_EQ(readAll(server.socket.get(), 5), "hello");
    EXPECT_EQ(servers.stop(), 0);
    EXPECT_EQ(clients.stop(), 0);
    EXPECT_TRUE(d_eventManager.isEnabled());
}

TEST_F(SslStreamSocketFactories, reportWhyThereIsNoSocket) {
    SslStreamSocketFactory factory(testConfig("client"), &d_eventManager);
    ASSERT_EQ(factory.start(), 0);
    {
        TestConnection connection;  // the peer is silent
        const Outcome outcome = handshake(&factory, std::move(connection.client), Role::CLIENT, 10ms).get();
        EXPECT_EQ(outcome.status, SocketStatus::TIMED_OUT);
        EXPECT_EQ(outcome.socket, nullptr);
        EXPECT_GT(readAll(connection.server.get(), 10'000).size(), 0u);  // until the connection is closed
    }
    {
        TestConnection connection;  // the peer closes
        auto outcome = handshake(&factory, std::move(connection.client), Role::CLIENT, {});
        connection.server.reset();
        EXPECT_LT(outcome.get().status, 0);
    }
    {
        TestConnection connection;  // the peer speaks another language
        writeAll(connection.server.get(), "220 mail.example.com ready\r\n");
        EXPECT_EQ(handshake(&factory, std::move(connection.client)).get().status, SocketStatus::UNCLASSIFIED);
    }
}

TEST_F(SslStreamSocketFactories, closeWhatIsCancelled) {
    SslStreamSocketFactory factory(testConfig("client"), &d_eventManager);
    ASSERT_EQ(factory.start(), 0);
    TestConnection connection;
    auto outcome = handshake(&factory, std::move(connection.client));
    d_eventManager.execute([this] { d_request->cancel(); });
    readAll(connection.server.get(), 10'000);
    d_eventManager.disable();
    EXPECT_EQ(d_eventManager.numEvents(), 0);
    EXPECT_THROW(outcome.get(), std::future_error);  // the callback is gone
}

TEST_F(SslStreamSocketFactories, startOnlyWithSoundCredentials) {
    const auto start = [&](auto change) {
        SslStreamSocketFactoryConfig changed = testConfig("client");
        change(&changed);
        return SslStreamSocketFactory(changed, &d_eventManager).start();
    };
    using Config = SslStreamSocketFactoryConfig;
    using Factory = SslStreamSocketFactory;
    EXPECT_EQ(start([](Config* c) { c->certificateBundlePassword = "wrong"; }), Factory::BUNDLE_FAILED);
    EXPECT_EQ(start([](Config* c) { c->certificateBundleFile += "x"; }), Factory::BUNDLE_FAILED);
    EXPECT_EQ(start([](Config* c) { c->certificateBundle = "damaged"; }), Factory::BUNDLE_FAILED);
    EXPECT_EQ(start([](Config* c) { c->trustedCertificatesFile += "x"; }), Factory::TRUST_FAILED);
    EXPECT_EQ(start([](Config* c) { c->trustedCertificates = "not looked at"; }), 0);
    EXPECT_EQ(start([](Config* c) { c->trustedCertificates.swap(c->trustedCertificatesFile); }), Factory::TRUST_FAILED);
    EXPECT_EQ(start([](Config* c) { c->caCertificateFiles = {"missing.pem"}; }), Factory::TRUST_FAILED);
    EXPECT_EQ(start([](Config* c) { *c = {}; }), Factory::CERTIFICATE_FAILED);

    const auto usePemFiles = [](Config* c) {
        *c = {};
        c->certificateFile = TestCertificates::shared().path("client.pem");
        c->privateKey = TestCertificates::shared().contents("client.key");
        c->caCertificateFiles = {TestCertificates::shared().path("authority.pem")};
    };
    EXPECT_EQ(start(usePemFiles), 0);
    EXPECT_EQ(start([&](Config* c) {
                  usePemFiles(c);
                  c->privateKey = TestCertificates::shared().contents("server.key");
              }),
              Factory::PRIVATE_KEY_FAILED);
}

// The openssl program as a server that wants a certificate, and sends every line back reversed.
class OtherServer {
public:
    explicit OtherServer(const std::string& options) {
        const TestCertificates& certificates = TestCertificates::shared();
        const std::string command = "exec openssl s_server -accept 127.0.0.1:0 -naccept 1 -rev -Verify 1 -cert " +
                                    certificates.path("server.pem") + " -key " + certificates.path("server.key") +
                                    " -CAfile " + certificates.path("authority.pem") + ' ' + options + " 2>&1";
        d_output = popen(command.c_str(), "r");
        char line[256];
        int port = 0;
        while (port == 0 && fgets(line, sizeof line, d_output)) (void)sscanf(line, "ACCEPT 127.0.0.1:%d", &port);
        address = {"127.0.0.1", port};
    }
    ~OtherServer() {
        char line[256];
        while (fgets(line, sizeof line, d_output)) continue;  // it ends with its connection
        pclose(d_output);
    }

    qavso::IPv4Address address;

private:
    FILE* d_output;
};

TEST_F(SslStreamSocketFactories, understandOtherServers) {
    SslStreamSocketFactory factory(testConfig("client"), &d_eventManager);
    ASSERT_EQ(factory.start(), 0);
    const struct {
        const char* options;
        bool isAccepted;
    } cases[] = {{"", true}, {"-tls1_2", true}, {"-tls1_1 -cipher ALL:@SECLEVEL=0", false}};
    for (const auto& [options, isAccepted] : cases) {
        const OtherServer server(options);
        auto socket = qavso::InetStreamSocketFactory().allocate();
        ASSERT_EQ(socket->connect(server.address), 0) << options;
        const Outcome outcome = handshake(&factory, std::move(socket)).get();
        ASSERT_EQ(outcome.status == 0, isAccepted) << options;
        if (!isAccepted) continue;
        outcome.socket->setBlockingMode(qavso::BlockingMode::BLOCKING);
        writeAll(outcome.socket.get(), "stressed\n");
        EXPECT_EQ(readAll(outcome.socket.get(), 9), "desserts\n");
        writeAll(outcome.socket.get(), "CLOSE\n");
    }
}

}  // namespace
}  // namespace Tarnwell::a_ossl
