/*
 * Runs encrypted stream sockets against each other, and in one test against plain OpenSSL, over
 * connected pairs from TestConnection. The fixture gives two factories their credentials before
 * each test, and connect() turns the pair in d_connection into the blocking ends d_client and
 * d_server. It uses the pair up, so a test that connects twice has to put a new one there first.
 * Both ends live in one process, so where one has to wait for the other, one of them runs on
 * another thread. The last two tests hand a socket to a channel pool, whose threads then do the
 * reading and writing.
 */
#include "a_ossl_streamsocket.h"

#include <gmock/gmock.h>
#include <netinet/tcp.h>

#include <cstdio>
#include <future>
#include <numeric>
#include <thread>

#include "a_ossl_openssl.h"
#include "a_ossl_testconnection.h"
#include "qavmt_channelpool.h"
#include "qavmt_channelpoolchannel.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qormt_latch.h"
#include "qors_systemtime.h"

namespace Tarnwell::a_ossl {
namespace {

using namespace std::chrono_literals;
using qavso::IoWaitType;
using qavso::SocketStatus;
using Role = StreamSocket::Role;

// A duration, as handshake() takes it. waitForIO() takes a point in time instead.
constexpr qors::TimeInterval LONG_ENOUGH{30, 0};

class StreamSockets : public testing::Test {
protected:
    // Gives a factory the credentials of that name and the authority to trust. Tests use it for
    // factories of their own, too.
    void prepare(StreamSocketFactory* factory, const std::string& name) const {
        const std::string bundle = d_certificates.contents(name + ".p12");
        EXPECT_EQ(factory->useCertificateBundle(bundle, TestCertificates::PASSWORD), 0);
        // No function to ask, and no certificates that sign for themselves: a peer must come from
        // a trusted authority.
        factory->setVerifyCallback(nullptr, false);
        EXPECT_EQ(
            factory->addTrustedCertificates(d_certificates.contents("trusted.p7"), StreamSocketFactory::PKCS7_DER, ""),
            0);
    }

    void SetUp() override {
        prepare(&d_clients, "client");
        prepare(&d_servers, "server");
    }

    // Both ends encrypted and blocking.
    void connect() {
        d_client = d_clients.allocate(std::move(d_connection.client), Role::CLIENT);
        d_server = d_servers.allocate(std::move(d_connection.server), Role::SERVER);
        // Each handshake waits for messages of the other end. One after the other on this thread,
        // the first would only run into its time limit.
        auto accepted = std::async(std::launch::async, [&] { return d_server->handshake(LONG_ENOUGH); });
        EXPECT_EQ(d_client->handshake(LONG_ENOUGH), 0);
        EXPECT_EQ(accepted.get(), 0);
        // Sockets start non-blocking, but most tests want reads and writes that wait instead of
        // answering WOULD_BLOCK.
        for (StreamSocket* socket : {d_client.get(), d_server.get()}) {
            socket->setBlockingMode(qavso::BlockingMode::BLOCKING);
        }
    }

    const TestCertificates& d_certificates = TestCertificates::shared();
    StreamSocketFactory d_clients, d_servers;
    TestConnection d_connection;
    std::unique_ptr<StreamSocket> d_client, d_server;
};

// The byte at offset i is i modulo 256, as the char wraps around: offset 300 holds 44. So bytes
// that are lost, doubled or swapped show up in a comparison, unless they are shifted by a multiple
// of 256.
std::string pattern(size_t length) {
    std::string text(length, '\0');
    std::iota(text.begin(), text.end(), '\0');
    return text;
}

TEST_F(StreamSockets, readAndWriteAtTheSameTime) {
    connect();
    const std::string sent = pattern(1'000'000);
    // Both ends write more than they could count on the buffers between them to hold. If a blocked
    // write kept the same socket from reading, neither end would drain the other and the test
    // would hang.
    std::thread clientWriter([&] { writeAll(d_client.get(), sent); });
    std::thread serverWriter([&] { writeAll(d_server.get(), sent); });
    auto received = std::async(std::launch::async, [&] { return readAll(d_client.get(), sent.size()); });
    // EXPECT_EQ would print both strings, a megabyte each, when they differ.
    EXPECT_TRUE(readAll(d_server.get(), sent.size()) == sent);
    EXPECT_TRUE(received.get() == sent);
    clientWriter.join();
    serverWriter.join();
}

TEST_F(StreamSockets, useCredentialsOfOlderTools) {
    d_certificates.bundle("client", "old.p12", TestCertificates::AS_OLDER_TOOLS);
    const std::string bundle = d_certificates.contents("old.p12");
    // The second bundle for this factory, after the one from SetUp(). It has to load, and the
    // handshake has to show the same client certificate.
    ASSERT_EQ(d_clients.useCertificateBundle(bundle, TestCertificates::PASSWORD), 0);
    connect();
    EXPECT_EQ(d_server->getPeerCertificate(), d_certificates.contents("client.pem"));
}

TEST_F(StreamSockets, gatherAndScatterBuffers) {
    connect();
    const std::string sent = pattern(100'000);
    std::vector<qavso::ConstBuffer> pieces;
    // Makes pieces of 0, 1, 4, 13, 40 bytes and so on up to 29524, which are 44281 together; the
    // twelfth is cut from 88573 to the remaining 55719. So there is an empty piece, many that fit
    // into one TLS record of at most 16384 bytes, and some that need several.
    for (size_t offset = 0, size = 0; offset < sent.size(); offset += size, size = size * 3 + 1) {
        size = std::min(size, sent.size() - offset);
        pieces.emplace_back(sent.data() + offset, size);
    }
    std::thread writer([&] { EXPECT_EQ(d_client->writev(pieces.data(), int(pieces.size())), int(sent.size())); });
    std::string received;
    while (received.size() < sent.size()) {
        std::string first(3, '\0'), second(20'000, '\0');
        const qavso::MutableBuffer buffers[] = {{first.data(), first.size()}, {second.data(), second.size()}};
        const int length = d_server->readv(buffers, 2);
        ASSERT_GT(length, 0);
        // The first buffer is filled before the second, so joined they are in the order of the
        // stream, and the length cuts off what wasn't filled. A length of 10 means 3 bytes of the
        // first and 7 of the second.
        received += (first + second).substr(0, length);
    }
    writer.join();
    EXPECT_TRUE(received == sent);
}

TEST_F(StreamSockets, tellHowTheConnectionEnded) {
    char byte;
    connect();
    // The destructor tells the peer about the end, which is why the client sees END_OF_FILE here
    // and not below.
    d_server.reset();
    EXPECT_EQ(d_client->read(&byte, 1), SocketStatus::END_OF_FILE);
    d_client->shutdown(qavso::ShutdownDirection::SEND);
    EXPECT_LT(d_client->write(&byte, 1), 0);

    // The first connect() has moved both ends out of the old pair.
    d_connection = TestConnection();
    connect();
    // Nobody keeps the returned transport, so it is destroyed with this statement, and d_server
    // has nothing left through which it could announce the end.
    d_server->releaseTransport();  // closed without a word
    EXPECT_EQ(d_client->read(&byte, 1), SocketStatus::UNCLASSIFIED);
}

TEST_F(StreamSockets, readWhatCameBeforeTheEndThatWritesHaveMet) {
    connect();
    const std::string sent = pattern(50'000);
    // Nobody reads before the last line, so all of this has to fit into the buffers between the
    // ends. With a much larger amount the blocking write would never return.
    writeAll(d_server.get(), sent);
    d_server.reset();
    while (d_client->write("two", 3) > 0) std::this_thread::yield();
    // The loop may succeed a few times, until the transport learns that the peer is gone. After
    // its first failure, the next write must still report a dead connection.
    EXPECT_EQ(d_client->write("x", 1), SocketStatus::CONNECTION_DEAD);
    // Failed writes must not throw away what had arrived before.
    EXPECT_TRUE(readAll(d_client.get(), sent.size()) == sent);
}

TEST_F(StreamSockets, waitUntilTheyAreReady) {
    connect();
    d_client->setBlockingMode(qavso::BlockingMode::NON_BLOCKING);
    // A function, because deadlines are points in time: a stored value would be over by the second
    // wait.
    const auto inAMoment = [] { return qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(1ms); };
    char bytes[2];
    EXPECT_EQ(d_client->read(bytes, 1), SocketStatus::WOULD_BLOCK);
    EXPECT_EQ(d_client->waitForIO(IoWaitType::READ, inAMoment()), SocketStatus::TIMED_OUT);
    // Nothing has come to read but there is room to write, so it returns at once without a
    // deadline.
    EXPECT_EQ(d_client->waitForIO(IoWaitType::READ_WRITE), IoWaitType::WRITE);
    writeAll(d_server.get(), "ab");
    EXPECT_EQ(d_client->waitForIO(IoWaitType::READ), IoWaitType::READ);
    // Takes only the 'a'. The 'b' has left the transport and the descriptor no longer shows it, so
    // the next wait must look into the socket itself to call it readable.
    EXPECT_EQ(d_client->read(bytes, 1), 1);
    EXPECT_EQ(d_client->waitForIO(IoWaitType::READ_WRITE, inAMoment()), IoWaitType::READ_WRITE);  // already decrypted
}

TEST_F(StreamSockets, showTheCertificateOfThePeer) {
    connect();
    EXPECT_NE(d_client->cipherDescription().find("Mac="), std::string::npos);
    EXPECT_EQ(d_client->getPeerCertificate(), d_certificates.contents("server.pem"));
    // The tool prints "serial=", upper case hex digits and a newline. The loop below builds the
    // same from the raw bytes: 0A FF becomes "serial=0AFF".
    d_certificates.run("x509 -in server.pem -noout -serial >serial");
    std::string serial = "serial=";
    // Unsigned matters: as a negative char, 0x9C would be printed as FFFFFF9C and cut to "FF" by
    // the small array.
    for (const unsigned char byte : d_client->getPeerCertificateSerialNumber()) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", byte);
        serial += digits;
    }
    EXPECT_EQ(d_certificates.contents("serial"), serial + '\n');
    std::ostringstream description;
    EXPECT_EQ(d_client->printPeerCertificate(description), 0);
    EXPECT_THAT(description.str(), testing::HasSubstr("Subject: CN=server\n"));
    EXPECT_EQ(d_client->checkPeerHostName("SERVER.example.com"), 0);
    // OpenSSL's own host check can take a leading dot as any host below that domain. Here it has
    // to count as another name.
    EXPECT_EQ(d_client->checkPeerHostName(".example.com"), -1);
    // This is the common name in the subject, which doesn't stand in for a host name.
    EXPECT_EQ(d_client->checkPeerHostName("server"), -1);
}

TEST_F(StreamSockets, goOnInClear) {
    connect();
    writeAll(d_server.get(), "secret");
    // From here on the server's bytes go out in clear, directly behind the encrypted "secret".
    const auto transport = d_server->releaseTransport();
    writeAll(transport.get(), "public");
    EXPECT_EQ(readAll(d_client.get(), 6), "secret");
    // The client's socket must not have read beyond the last encrypted message, or "public" would
    // be missing from the transport.
    const auto rest = d_client->releaseTransport();
    // The encrypted socket keeps its transport non-blocking, whatever its own mode is.
    rest->setBlockingMode(qavso::BlockingMode::BLOCKING);
    EXPECT_EQ(readAll(rest.get(), 6), "public");
}

TEST_F(StreamSockets, trustOnlyServersOfTheirAuthority) {
    const TestCertificates others;
    d_certificates.issueExpired();
    // Besides the good server: a certificate of the right authority that isn't accepted for a
    // server, one that has expired, and one with the right name from another authority.
    const struct {
        const TestCertificates& issuer;
        const char* name;
        bool isTrusted;
    } cases[] = {{d_certificates, "server", true},
                 {d_certificates, "client", false},
                 {d_certificates, "expired", false},
                 {others, "server", false}};
    for (const auto& [issuer, name, isTrusted] : cases) {
        StreamSocketFactory servers;
        const std::string bundle = issuer.contents(std::string(name) + ".p12");
        ASSERT_EQ(servers.useCertificateBundle(bundle, TestCertificates::PASSWORD), 0);
        TestConnection connection;
        const auto server = servers.allocate(std::move(connection.server), Role::SERVER);
        auto accepted = std::async(std::launch::async, [&] { return server->handshake(LONG_ENOUGH); });
        auto client = d_clients.allocate(std::move(connection.client), Role::CLIENT);
        EXPECT_EQ(client->handshake(LONG_ENOUGH) == 0, isTrusted) << name;
        EXPECT_EQ(client->isHandshakeComplete(), isTrusted);
        // Closing this end first keeps a server whose handshake isn't over from waiting for the
        // rest of its time. How it ended there doesn't matter, only that the thread is done with
        // the socket.
        client.reset();
        accepted.get();
    }

    // A server that signs for itself is accepted only where that is allowed.
    others.bundle("authority", "authority.p12");
    for (const bool isAllowed : {false, true}) {
        StreamSocketFactory clients, servers;
        // This factory trusts no authority of its own, so the flag alone decides.
        clients.setVerifyCallback(nullptr, isAllowed);
        ASSERT_EQ(servers.useCertificateBundle(others.contents("authority.p12"), TestCertificates::PASSWORD), 0);
        TestConnection connection;
        const auto server = servers.allocate(std::move(connection.server), Role::SERVER);
        auto accepted = std::async(std::launch::async, [&] { return server->handshake(LONG_ENOUGH); });
        auto client = clients.allocate(std::move(connection.client), Role::CLIENT);
        EXPECT_EQ(client->handshake(LONG_ENOUGH) == 0, isAllowed);
        // The modulus has 2048 / 8 = 256 bytes, without a leading zero for the sign. After a
        // refused handshake there is no certificate to take a key from.
        EXPECT_EQ(client->getPeerCertificatePublicKey().bytes.size(), isAllowed ? 256u : 0u);  // of 2048 bits
        client.reset();
        accepted.get();
    }
}

TEST_F(StreamSockets, askTheVerifyFunctionAlsoWhenTheirFactoryIsGone) {
    std::string shown;
    std::ostringstream trace;
    {
        StreamSocketFactory clients(1, Context::DEFAULT_CIPHERS, {.reporting = {.traceStream = &trace}});
        prepare(&clients, "client");
        // Keeps the text and refuses: empty() is false for any certificate that is shown.
        const auto refuse = [&shown](std::string_view pemText) { return (shown = pemText).empty(); };
        clients.setVerifyCallback(refuse, false);
        // The factory ends with this block, before the handshake, so the socket has to hold on to
        // the function and the settings by itself.
        d_client = clients.allocate(std::move(d_connection.client), Role::CLIENT);
    }
    d_server = d_servers.allocate(std::move(d_connection.server), Role::SERVER);
    auto accepted = std::async(std::launch::async, [&] { return d_server->handshake(LONG_ENOUGH); });
    EXPECT_EQ(d_client->handshake(LONG_ENOUGH), SocketStatus::UNCLASSIFIED);
    EXPECT_LT(accepted.get(), 0);
    EXPECT_EQ(shown, d_certificates.contents("server.pem"));
    // The expression has to match the whole text, so the failure must be reported exactly once.
    EXPECT_THAT(trace.str(),
                testing::MatchesRegex("SSL_ERROR_SSL \\(handshake\\) return=-1, errno=[^\n]*, mode=connect, "
                                      "SSL handshake state=[^\n]*, peer=127.0.0.1:[0-9]+\n"
                                      "SSL error queue: \\[[^\n]*\\] \nSSL stats connects: [^\n]*\n"));
    // The client's handshake ran on this thread, and OpenSSL keeps its error queue per thread. A
    // leftover entry could make a later, unrelated call look failed.
    EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST_F(StreamSockets, listenAndConnect) {
    const auto listener = d_servers.allocate(qavso::InetStreamSocketFactory().allocate(), Role::SERVER);
    listener->setBlockingMode(qavso::BlockingMode::BLOCKING);
    qavso::IPv4Address address;
    // With port 0 the system picks a free one, which localAddress() then tells.
    ASSERT_EQ(listener->bind({"127.0.0.1", 0}), 0);
    ASSERT_EQ(listener->listen(1), 0);
    ASSERT_EQ(listener->localAddress(&address), 0);
    std::thread server([&] {
        std::unique_ptr<qavso::StreamSocket> socket;
        ASSERT_EQ(listener->accept(&socket), 0);
        // Reads all five bytes before it sends them back.
        writeAll(socket.get(), readAll(socket.get(), 5));
    });
    const auto client = d_clients.allocate();
    client->setBlockingMode(qavso::BlockingMode::BLOCKING);
    ASSERT_EQ(client->connect(address), 0);
    // Neither end calls handshake() in this test: the first data brings it about.
    writeAll(client.get(), "hello");
    EXPECT_EQ(readAll(client.get(), 5), "hello");
    server.join();
}

// Until the server has answered, writing waits for its bytes: the thread of a channel pool mustn't spin meanwhile.
TEST_F(StreamSockets, writeAgainWhenTheServerHasNegotiatedAnew) {
    const std::unique_ptr<SSL_CTX, Deleter<SSL_CTX_free>> context(SSL_CTX_new(TLS_server_method()));
    // TLS 1.3 has no renegotiation.
    SSL_CTX_set_max_proto_version(context.get(), TLS1_2_VERSION);
    SSL_CTX_use_certificate_file(context.get(), d_certificates.path("server.pem").c_str(), SSL_FILETYPE_PEM);
    SSL_CTX_use_PrivateKey_file(context.get(), d_certificates.path("server.key").c_str(), SSL_FILETYPE_PEM);
    const std::unique_ptr<SSL, Deleter<SSL_free>> server(SSL_new(context.get()));
    // The descriptor still belongs to d_connection.server, which must stay open as long as this
    // server is used.
    SSL_set_fd(server.get(), d_connection.server->handle());
    auto accepted = std::async(std::launch::async, [&] { return SSL_accept(server.get()); });
    std::unique_ptr<qavso::StreamSocket> socket = d_clients.allocate(std::move(d_connection.client), Role::CLIENT);
    ASSERT_EQ(static_cast<StreamSocket&>(*socket).handshake(LONG_ENOUGH), 0);
    ASSERT_EQ(accepted.get(), 1);

    // Only marks the wish; the next call sends the request to the client.
    SSL_renegotiate(server.get());
    ASSERT_EQ(SSL_do_handshake(server.get()), 1);  // only asks for it
    char byte;
    // The request makes the descriptor readable but brings no data. The wait has to take it in and
    // go on until the deadline, instead of reporting READ.
    ASSERT_EQ(socket->waitForIO(IoWaitType::READ, qors::SystemTime::nowRealtimeClock() + qors::TimeInterval(50ms)),
              SocketStatus::TIMED_OUT);
    // The new handshake needs the server's answer, which comes only with SSL_read() below. So
    // writing has to wait for reading.
    EXPECT_EQ(socket->write("x", 1), SocketStatus::WOULD_BLOCK);
    EXPECT_TRUE(socket->writesAfterReading());

    qenbb::PooledBlobBufferFactory buffers(4032);
    qavmt::ChannelPoolConfiguration configuration;
    configuration.collectTimeMetrics = false;
    std::promise<std::shared_ptr<qavmt::Channel>> channel;
    qavmt::ChannelPool pool(
        configuration, &buffers,
        [&](qavmt::Channel& raw, int event) {
            if (event == qavmt::ChannelEvents::AUTO_READ_ENABLED) channel.set_value(raw.shared_from_this());
        },
        [](qavmt::Channel&, qenbb::Blob*) {}, [](int, int, int, bool) {});
    ASSERT_EQ(pool.start(), 0);
    ASSERT_EQ(pool.import(&socket, 1, true), 0);
    // The channel accepts the message although the socket can't send it yet.
    EXPECT_EQ(channel.get_future().get()->write(qenbb::BlobUtil::copyOf("x")), 0);
    // Answers the client's new handshake on the way, which at last lets the pool send the byte.
    EXPECT_EQ(SSL_read(server.get(), &byte, 1), 1);
    EXPECT_EQ(byte, 'x');
    pool.stop();
}

// Four threads write to a peer that sends as much at the same time; the messages have to arrive whole.
TEST_F(StreamSockets, serveAChannelPool) {
    constexpr int NUM_WRITERS = 4, NUM_MESSAGES = 2000, LENGTH = 200;
    // 4 * 2000 * 200 = 1,600,000 bytes, in each direction.
    constexpr size_t TOTAL = size_t{NUM_WRITERS} * NUM_MESSAGES * LENGTH;
    connect();
    qormt::Latch isUp(1), isReceived(1);
    size_t numReceived = 0;
    std::shared_ptr<qavmt::ChannelPoolChannel> channel;
    qenbb::PooledBlobBufferFactory buffers(4032);
    qavmt::ChannelPoolConfiguration configuration;
    configuration.readTimeout = 0;
    qavmt::ChannelPool pool(
        configuration, &buffers,
        [&](qavmt::Channel& raw, int event) {
            if (event != qavmt::ChannelEvents::CHANNEL_UP) return;
            // Set before the latch opens, as the test's thread uses the channel right after
            // isUp.wait().
            channel = std::make_shared<qavmt::ChannelPoolChannel>(raw.shared_from_this());
            isUp.arrive();
        },
        [&](qavmt::Channel&, qenbb::Blob* data) { channel->onData(data); }, [](int, int, int, bool) {});
    ASSERT_EQ(pool.start(), 0);

    writeAll(d_server.get(), "early");  // in a record that is decrypted before the pool has the socket
    char first;
    // Leaves "arly" decrypted inside the socket. No more bytes come for now, so a pool that only
    // watched the descriptor would never deliver these four.
    ASSERT_EQ(d_client->read(&first, 1), 1);
    std::unique_ptr<qavso::StreamSocket> socket = std::move(d_client);
    ASSERT_EQ(pool.import(&socket, 1, false), 0);
    isUp.wait();
    qormt::Latch isEarlyThere(1);
    ASSERT_EQ(channel->read(4,
                            [&](int, int* numConsumed, int*, const qenbb::Blob&) {
                                *numConsumed = 4;
                                isEarlyThere.arrive();
                            }),
              0);
    isEarlyThere.wait();

    ASSERT_EQ(channel->read(1,
                            [&](int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                // A read that ends without success brings nothing to count.
                                if (result != qavmt::AsyncChannel::RESULT_SUCCESS) return;
                                *numConsumed = data.length();
                                // Takes whatever is there and asks for one more byte until the
                                // total is reached; then 0 ends the read.
                                numReceived += data.length();
                                *numNeeded = numReceived < TOTAL;
                                if (numReceived == TOTAL) isReceived.arrive();
                            }),
              0);
    std::vector<std::thread> threads;
    threads.emplace_back([&] { writeAll(d_server.get(), std::string(TOTAL, 'x')); });
    for (int writer = 0; writer < NUM_WRITERS; ++writer) {
        threads.emplace_back([&, writer] {
            // Each writer has its own letter, 'a' to 'd', which the check at the end relies on.
            const qenbb::Blob message = qenbb::BlobUtil::copyOf(std::string(LENGTH, char('a' + writer)));
            for (int i = 0; i < NUM_MESSAGES; ++i) {
                while (channel->write(message) == -2) std::this_thread::yield();
            }
        });
    }
    // Reads while another thread writes to the same socket. Without it the pool's output would
    // pile up.
    const std::string received = readAll(d_server.get(), TOTAL);
    ASSERT_EQ(received.size(), TOTAL);
    // All messages are 200 bytes long, so each starts at a multiple of 200 and must consist of one
    // letter. The order among the writers is free, but a mixed piece means that two messages got
    // into each other.
    for (size_t i = 0; i < TOTAL; i += LENGTH) ASSERT_EQ(received.substr(i, LENGTH), std::string(LENGTH, received[i]));
    isReceived.wait();
    for (std::thread& thread : threads) thread.join();
    // Stopped before the channel is let go, because the pool's callbacks use it.
    pool.stop();
    channel.reset();
}

}  // namespace
}  // namespace Tarnwell::a_ossl
