#include "a_ossl_sslchannel.h"

#include <future>

#include "a_ossl_testconnection.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::a_ossl {
namespace {

// OpenSSL has taken a record when the socket would block, and must be given it again.
TEST(SslChannel, sendsWhatTheSocketDoesNotTakeAtOnceAndTellsWhenItFails) {
    StreamSocketFactory clients, servers;
    ASSERT_EQ(
        servers.useCertificateBundleFile(TestCertificates::shared().path("server.p12"), TestCertificates::PASSWORD), 0);
    TestConnection connection;
    ASSERT_EQ(connection.client->setOption(SOL_SOCKET, SO_SNDBUF, 4096), 0);
    auto client = clients.allocate(std::move(connection.client), StreamSocket::Role::CLIENT);
    const auto server = servers.allocate(std::move(connection.server), StreamSocket::Role::SERVER);
    auto accepted = std::async(std::launch::async, [&] { return server->handshake(std::chrono::seconds(30)); });
    ASSERT_EQ(client->handshake(std::chrono::seconds(30)), 0);
    ASSERT_EQ(accepted.get(), 0);
    server->setBlockingMode(qavso::BlockingMode::BLOCKING);

    qavmt::TcpTimerEventManager eventManager;
    ASSERT_EQ(eventManager.enable(), 0);
    qenbb::PooledBlobBufferFactory buffers(1000);
    StreamSocket* const socket = client.get();
    SslChannel channel(std::move(client), {&eventManager, &buffers});
    std::string sent;
    for (const char letter : {'a', 'b', 'c'}) {
        const std::string message(300'000, letter);
        ASSERT_EQ(channel.writeRaw(message.data(), static_cast<int>(message.size()), INT_MAX), 0);
        sent += message;
    }
    EXPECT_TRUE(readAll(server.get(), sent.size()) == sent);

    eventManager.disable();
    socket->shutdown(qavso::ShutdownDirection::SEND);
    EXPECT_EQ(channel.writeRaw("x", 1, INT_MAX), -1);
}

}  // namespace
}  // namespace Tarnwell::a_ossl
