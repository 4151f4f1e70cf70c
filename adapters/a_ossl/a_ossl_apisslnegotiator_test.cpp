#include "a_ossl_apisslnegotiator.h"

#include <gmock/gmock.h>
#include <netinet/tcp.h>

#include <future>
#include <thread>

#include "a_ossl_openssl.h"
#include "a_ossl_testconnection.h"
#include "apimsg_vocabulary.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qors_bigendian.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell::a_ossl {
namespace {

using apicm::SslNegotiator;
using apimsg::MessageType;

constexpr int STOP_TLS = 1202;
constexpr qors::TimeInterval PATIENCE{30, 0};

enum Form { SHORT_LEGACY, LONG_LEGACY, PROLOG, SHORT_LEGACY_WITHOUT_FLAG };

std::string message(Form form, int type, const std::string& body = "") {
    constexpr int headerLengths[] = {24, 88, 48, 24};
    std::string header(headerLengths[form], '\0');
    qors::storeBigEndian<uint32_t>(header.data() + 4, static_cast<uint32_t>(header.size() + body.size()));
    if (form == PROLOG) {
        header[0] = 0x10;
        qors::storeBigEndian<uint16_t>(header.data() + 2, static_cast<uint16_t>(type));
        qors::storeBigEndian<uint16_t>(header.data() + 8, static_cast<uint16_t>(header.size() / 4));
    } else {
        qors::storeBigEndian<int32_t>(header.data(), type);
        header[14] = form == SHORT_LEGACY;
    }
    return header + body;
}

std::string authorization(Form form, int status) {
    std::string body(20, '\0');
    qors::storeBigEndian<int32_t>(body.data() + 4, status);
    qors::storeBigEndian<int32_t>(body.data() + 12, 1234);
    qors::storeBigEndian<int32_t>(body.data() + 16, 5678);
    return message(form, MessageType::SSL_AUTH_RESPONSE, body);
}

void writeByteByByte(qavso::StreamSocket* socket, const std::string& bytes) {
    socket->setOption(IPPROTO_TCP, TCP_NODELAY, 1);
    for (const char byte : bytes) writeAll(socket, {&byte, 1});
}

class ApiSslNegotiators : public qutl::LoggerManagerTest {
protected:
    struct Outcome {
        int result;
        std::unique_ptr<qavso::StreamSocket> socket;
    };

    ApiSslNegotiators() {
        qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::WARN, 0, 0);
        for (auto* factory : {&d_clients, &d_servers}) EXPECT_EQ(factory->start(), 0);
        EXPECT_EQ(d_eventManager.enable(), 0);
    }
    ~ApiSslNegotiators() override { d_eventManager.disable(); }

    // Negotiates on the event manager's thread, as attempts to connect do.
    std::future<Outcome> negotiate() {
        d_connection = TestConnection();
        d_info = {};
        const auto outcome = std::make_shared<std::promise<Outcome>>();
        d_eventManager.execute([this, outcome] {
            const apiso::Channel::Settings settings{&d_eventManager, &d_buffers};
            d_negotiator = ApiSslNegotiatorFactory({d_socketFactory, settings, PATIENCE, [this] { ++d_numRefusals; }})
                               .create(
                                   [outcome](int result, std::unique_ptr<qavso::StreamSocket> socket) {
                                       outcome->set_value({result, std::move(socket)});
                                   },
                                   std::make_unique<apiso::Channel>(std::move(d_connection.client), settings), &d_info);
            EXPECT_EQ(d_negotiator->startSslNegotiation(), 0);
            EXPECT_EQ(d_negotiator->startSslNegotiation(), -1);
        });
        return outcome->get_future();
    }

    // The server's end, encrypted.
    std::unique_ptr<StreamSocket> startTls(Form form) {
        writeByteByByte(d_connection.server.get(), message(form, MessageType::START_TLS));
        std::promise<std::unique_ptr<StreamSocket>> encrypted;
        d_servers.allocate(
            std::move(d_connection.server), StreamSocket::Role::SERVER,
            [&](std::unique_ptr<StreamSocket> socket, int) { encrypted.set_value(std::move(socket)); }, PATIENCE);
        auto socket = encrypted.get_future().get();
        socket->setBlockingMode(qavso::BlockingMode::BLOCKING);
        return socket;
    }

    static std::string receive(qavso::StreamSocket* socket, size_t length) {
        socket->setBlockingMode(qavso::BlockingMode::BLOCKING);
        return readAll(socket, length);
    }

    qavmt::TcpTimerEventManager d_eventManager;
    SslStreamSocketFactory d_clients{testConfig("client"), &d_eventManager},
        d_servers{testConfig("server"), &d_eventManager};
    qenbb::PooledBlobBufferFactory d_buffers{1000};
    SslStreamSocketFactory* d_socketFactory = &d_clients;
    int d_numRefusals = 0;
    TestConnection d_connection;
    apism::SessionInfo d_info;
    std::shared_ptr<SslNegotiator> d_negotiator;
};

// What the server sends behind its last message is for the next owner of the connection.
TEST_F(ApiSslNegotiators, stayInClearAfterAlive) {
    for (const Form form : {SHORT_LEGACY, LONG_LEGACY, PROLOG}) {
        auto outcome = negotiate();
        writeByteByByte(d_connection.server.get(), message(form, MessageType::ALIVE) + "hello");
        const auto [result, socket] = outcome.get();
        ASSERT_EQ(result, SslNegotiator::SUCCESS);
        EXPECT_EQ(receive(socket.get(), 5), "hello");
        EXPECT_EQ(d_info.tlsState, apism::SessionInfo::e_NO_TLS);
    }
}

TEST_F(ApiSslNegotiators, encryptWhenTheServerAsksForIt) {
    for (const Form form : {SHORT_LEGACY, LONG_LEGACY, PROLOG, SHORT_LEGACY_WITHOUT_FLAG}) {
        auto outcome = negotiate();
        const auto server = startTls(form);
        writeAll(server.get(), authorization(form, 0) + message(form, MessageType::ALIVE) + "hello");  // one record
        const auto [result, socket] = outcome.get();
        ASSERT_EQ(result, SslNegotiator::SUCCESS);
        EXPECT_EQ(receive(socket.get(), 5), "hello");
        EXPECT_EQ(d_info.tlsState, apism::SessionInfo::e_TLS);
        EXPECT_FALSE(d_info.negotiatedCipher.empty());
        EXPECT_EQ(d_info.serialNumber, 1234);
        EXPECT_EQ(d_info.asid, 5678);
    }
}

TEST_F(ApiSslNegotiators, goOnInClearAfterStopTls) {
    auto outcome = negotiate();
    auto server = startTls(PROLOG);
    writeByteByByte(server.get(), message(PROLOG, MessageType::ALIVE) + authorization(PROLOG, 0));  // out of turn
    writeAll(server.get(), message(PROLOG, STOP_TLS));
    const auto plainServer = server->releaseTransport();
    writeAll(plainServer.get(), "hello");
    const auto [result, socket] = outcome.get();
    ASSERT_EQ(result, SslNegotiator::SUCCESS);
    EXPECT_EQ(receive(socket.get(), 5), "hello");
    EXPECT_EQ(d_info.tlsState, apism::SessionInfo::e_TLS_ENDED);
}

TEST_F(ApiSslNegotiators, endWhenTheAuthorizationFails) {
    const std::string damaged = message(SHORT_LEGACY, MessageType::SSL_AUTH_RESPONSE, std::string(19, '\0'));
    const std::pair<std::string, int> cases[] = {{authorization(LONG_LEGACY, 1), SslNegotiator::INTERNAL_ERROR},
                                                 {authorization(LONG_LEGACY, 2), SslNegotiator::TIMEOUT},
                                                 {authorization(LONG_LEGACY, 3), SslNegotiator::AUTH_FAILURE},
                                                 {authorization(LONG_LEGACY, 7), SslNegotiator::INTERNAL_ERROR},
                                                 {damaged, SslNegotiator::INTERNAL_ERROR}};
    for (const auto& [answer, expected] : cases) {
        auto outcome = negotiate();
        const auto server = startTls(PROLOG);
        writeAll(server.get(), answer);
        const auto [result, socket] = outcome.get();
        EXPECT_EQ(result, expected);
        EXPECT_EQ(socket, nullptr);
        EXPECT_EQ(readAll(server.get(), 1), "");  // closed
    }
    EXPECT_EQ(d_numRefusals, 1);
}

TEST_F(ApiSslNegotiators, endWhenTheServerMisbehaves) {
    auto outcome = negotiate();
    std::string tooShort = message(SHORT_LEGACY, MessageType::ALIVE);
    tooShort[7] = 23;
    writeAll(d_connection.server.get(), tooShort);
    EXPECT_EQ(outcome.get().result, SslNegotiator::INTERNAL_ERROR);

    outcome = negotiate();
    writeAll(d_connection.server.get(), message(PROLOG, MessageType::START_TLS) + "this is no TLS");
    EXPECT_EQ(outcome.get().result, SslNegotiator::SSL_HANDSHAKE_FAILED);

    outcome = negotiate();
    d_connection.server.reset();
    EXPECT_EQ(outcome.get().result, SslNegotiator::FAILED);
}

// With TLS 1.3 the client's handshake has succeeded by then.
TEST_F(ApiSslNegotiators, warnOfWhatTheServerSaysAgainstTheCertificate) {
    const TestCertificates &certificates = TestCertificates::shared(), others;
    certificates.issueExpired();
    const std::pair<std::string, const char*> cases[] = {{certificates.path("expired.p12"), "certificate expired"},
                                                         {others.path("client.p12"), "unknown ca"}};
    for (const int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
        const std::unique_ptr<SSL_CTX, Deleter<SSL_CTX_free>> context(SSL_CTX_new(TLS_server_method()));
        SSL_CTX_set_max_proto_version(context.get(), version);
        SSL_CTX_use_certificate_file(context.get(), certificates.path("server.pem").c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context.get(), certificates.path("server.key").c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_load_verify_file(context.get(), certificates.path("authority.pem").c_str());
        SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
        for (const auto& [bundle, objection] : cases) {
            SslStreamSocketFactoryConfig config = testConfig("client");
            config.certificateBundleFile = bundle;
            SslStreamSocketFactory clients(config, &d_eventManager);
            ASSERT_EQ(clients.start(), 0);
            d_socketFactory = &clients;
            auto outcome = negotiate();
            writeAll(d_connection.server.get(), message(PROLOG, MessageType::START_TLS));
            const std::unique_ptr<SSL, Deleter<SSL_free>> server(SSL_new(context.get()));
            SSL_set_fd(server.get(), d_connection.server->handle());
            EXPECT_LE(SSL_accept(server.get()), 0);
            ERR_clear_error();
            d_connection.server.reset();
            EXPECT_NE(outcome.get().result, SslNegotiator::SUCCESS);
            EXPECT_THAT(
                observer->takeLines(),
                testing::Contains(testing::MatchesRegex(std::string("WARN a_ossl .*alert ") + objection + ".*")));
        }
    }
}

TEST_F(ApiSslNegotiators, failWithoutSocketsToEncrypt) {
    SslStreamSocketFactory notStarted({}, &d_eventManager);
    for (auto* const factory : std::array<SslStreamSocketFactory*, 2>{nullptr, &notStarted}) {
        d_socketFactory = factory;
        auto outcome = negotiate();
        writeAll(d_connection.server.get(), message(PROLOG, MessageType::START_TLS));
        EXPECT_EQ(outcome.get().result, SslNegotiator::FAILED);
        EXPECT_EQ(readAll(d_connection.server.get(), 1), "");  // closed
    }
}

TEST_F(ApiSslNegotiators, closeTheConnectionWhenCancelled) {
    const auto cancel = [this] { d_eventManager.execute([this] { d_negotiator->cancel(); }); };
    auto outcome = negotiate();
    cancel();
    EXPECT_EQ(readAll(d_connection.server.get(), 1), "");
    EXPECT_EQ(outcome.get().result, SslNegotiator::CANCELLED);

    outcome = negotiate();  // in the TLS handshake
    writeAll(d_connection.server.get(), message(PROLOG, MessageType::START_TLS));
    EXPECT_EQ(readAll(d_connection.server.get(), 5).size(), 5u);
    cancel();
    readAll(d_connection.server.get(), 10'000);
    EXPECT_EQ(outcome.get().result, SslNegotiator::CANCELLED);

    for (const std::string& sent :
         {std::string(), authorization(PROLOG, 0)}) {  // before the authorization, and behind it
        outcome = negotiate();
        const auto server = startTls(PROLOG);
        writeAll(server.get(), sent);
        d_negotiator->cancel();  // from another thread, and twice
        d_negotiator->cancel();
        EXPECT_EQ(readAll(server.get(), 1), "");
        EXPECT_EQ(outcome.get().result, SslNegotiator::CANCELLED);
    }
}

}  // namespace
}  // namespace Tarnwell::a_ossl
