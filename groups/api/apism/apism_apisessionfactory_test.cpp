/*
 * Checks how session factories turn a channel into a session, or report that there is none. The
 * first test runs a pool of clients against a TestServer, so that handshakes and echoed packets go
 * over many connections at once. The others drive TestChannels by hand and move the bytes between
 * the sides with receive() and takeWritten(). Outcome holds what a factory's callback delivers,
 * and these tests read it right after the call that should have completed it.
 */
#include "apism_apisessionfactory.h"

#include <gtest/gtest.h>

#include "apism_testchannel.h"
#include "apism_testserver.h"
#include "qormt_latch.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;

TEST(SessionFactories, serveManyConnectionsAtOnce) {
    constexpr int NUM_CONNECTIONS = 300, NUM_PACKETS = 10, MESSAGE_TYPE = 1000;
    HandlerFactory echoes([](ApiSession& session, const MessageProlog& prolog, const qenbb::Blob& payload) {
        EXPECT_EQ(session.sessionInfo().featuresText, "NAME: client\r\n");
        EXPECT_EQ(session.sendMessage(prolog, payload), 0);
    });
    NegotiatingSessionFactory serverSide(&echoes, KavmuxSessionNegotiator::SERVER_SIDE, {});
    TestServer server(&serverSide);

    // One count for each echoed packet, 300 * 10 = 3000 in all, so wait() returns only when all
    // the answers are in.
    qormt::Latch answers(NUM_CONNECTIONS * NUM_PACKETS);
    HandlerFactory counters([&](ApiSession&, const MessageProlog& prolog, const qenbb::Blob& payload) {
        if (prolog.messageType() != MESSAGE_TYPE) return;  // the server's word on TLS
        EXPECT_EQ(payload.length(), 5);
        answers.arrive();
    });
    KavmuxSessionNegotiator::Settings settings;
    settings.features = "NAME: client\r\n";
    NegotiatingSessionFactory clientSide(&counters, KavmuxSessionNegotiator::CLIENT_SIDE, settings);
    qavmt::SessionPool clients({}, [](int, int, int, void*) {});
    ASSERT_EQ(clients.start(), 0);

    const auto send = [](int state, int, qavmt::Session* session, void*) {
        EXPECT_TRUE(state == qavmt::SessionPool::SESSION_UP || state == qavmt::SessionPool::SESSION_DOWN) << state;
        // Packets go out only once the session is up; SESSION_DOWN is an accepted state, too, but
        // there is nothing to send then.
        if (state != qavmt::SessionPool::SESSION_UP) return;
        MessageProlog prolog(MESSAGE_TYPE, 0);
        // parsePacket() sizes the payload by this field, so it has to match the 5 bytes of
        // "hello".
        prolog.setPayloadNumBytes(5);
        for (int i = 0; i < NUM_PACKETS; ++i) {
            EXPECT_EQ(static_cast<ApiSession*>(session)->sendMessage(prolog, qenbb::BlobUtil::copyOf("hello")), 0);
        }
    };
    for (int i = 0; i < NUM_CONNECTIONS; ++i) {
        qavmt::ConnectOptions options;
        options.serverEndpoint = server.address();
        options.timeout = std::chrono::seconds(60);
        int handleId;
        ASSERT_EQ(clients.connect(&handleId, send, options, &clientSide), 0);
    }
    answers.wait();
    EXPECT_EQ(clients.numSessions(), NUM_CONNECTIONS);
    EXPECT_EQ(server.numSessions(), NUM_CONNECTIONS);
    clients.stop();
}

// The callback captures this, so an Outcome must stay where it is until it has been called. It
// takes ownership of the session. The result starts at 1, which no test expects, so that a
// callback that never came can't pass for 0 or -1.
struct Outcome {
    qavmt::SessionFactory::Callback callback() {
        return [this](int completed, qavmt::Session* made) {
            result = completed;
            session.reset(made);
        };
    }
    int result = 1;
    std::unique_ptr<qavmt::Session> session;
};

TEST(SessionFactories, reportWhenThereIsNoSession) {
    HandlerFactory none(nullptr);
    NegotiatingSessionFactory factory(&none, KavmuxSessionNegotiator::CLIENT_SIDE, {});
    TestChannel refused, unmade;
    Outcome refusal, failure;
    factory.allocate(&refused, refusal.callback());
    // The client still waits for the greeting here, so closing ends the negotiation before there
    // is anything to make a session from.
    refused.close();
    EXPECT_EQ(refusal.result, -1);

    factory.allocate(&unmade, failure.callback());
    // Greeting and grant arrive in one piece, so the handshake can run to its end without a
    // server. What is left to prevent a session is the HandlerFactory made with nullptr.
    unmade.receive(KavmuxSessionUtil::createHello({1, 6}, {}) +
                   KavmuxSessionUtil::createConnectGrant(false, {1, 6}, {}, 0, 16, ""));
    EXPECT_EQ(failure.result, -1);
}

TEST(SessionFactories, offerAliveRequestsAndTheCompressionsOfTheMoment) {
    // The id 40 has no bit in the 32-bit mask of the handshake, so it is passed over although it
    // comes first, and LZ4 is agreed on.
    const auto supply = [](std::vector<int>* ids) { *ids = {40, apimsg::Compression::e_LZ4}; };
    HandlerFactory sessions([](auto&&...) {});
    NegotiatingSessionFactory clients(&sessions, KavmuxSessionNegotiator::CLIENT_SIDE, {}, supply),
        servers(&sessions, KavmuxSessionNegotiator::SERVER_SIDE, {}, supply);
    // Added twice on purpose: the client must find the feature only once in the text.
    servers.addAliveRequestFeature();
    servers.addAliveRequestFeature();
    TestChannel client, server;
    Outcome atClient, atServer;
    clients.allocate(&client, atClient.callback());
    servers.allocate(&server, atServer.callback());
    // Greeting, request and grant, in this order: each step delivers what the one before has made
    // the other side write.
    client.receive(server.takeWritten());
    server.receive(client.takeWritten());
    client.receive(server.takeWritten());
    ASSERT_EQ(atClient.result, 0);
    const SessionInfo& info = static_cast<ApiSession&>(*atClient.session).sessionInfo();
    EXPECT_EQ(info.featuresText, "ALIVE_REQUEST_SUPPORTED: 1\r\n");
    EXPECT_EQ(info.compressionUsed, apimsg::Compression::e_LZ4);
}

TEST(SessionFactories, knowChannelsThatWereNegotiatedBefore) {
    using std::string_literals::operator""s;
    TestChannel channel;
    SessionInfo info;
    info.peerAddress = channel.peerAddress();
    info.localAddress = channel.localAddress();
    HandlerFactory some([](auto&&...) {});
    ApiPreEstablishedSessionFactory factory(&some);
    factory.add(info);
    // The same addresses with another pid: the later entry counts, as the 77 below shows.
    info.pid = 77;
    factory.add(info);

    Outcome first, second;
    factory.allocate(&channel, first.callback());
    // An entry serves one session. The second allocate() finds none left, and neither does the
    // first remove() below.
    factory.allocate(&channel, second.callback());
    EXPECT_EQ(first.result, 0);
    EXPECT_EQ(static_cast<ApiSession&>(*first.session).sessionInfo().pid, 77);
    // The s suffix keeps the zeros inside the literal. The 8 + 6 + 1 + 9 bytes make up the 24 that
    // the length field, 0x18, states.
    EXPECT_EQ(channel.takeWritten(), "\0\0\3\xd8\0\0\0\x18"s + std::string(6, '\0') + "\1"s + std::string(9, '\0'));
    EXPECT_EQ(second.result, -1);

    EXPECT_EQ(factory.remove(info), -1);
    factory.add(info);
    EXPECT_EQ(factory.remove(info), 0);
}

}  // namespace
}  // namespace Tarnwell::apism
