/*
 * Lets client and server negotiators talk to each other, or feeds one of them prepared bytes, and
 * checks what each reports. An End ties a negotiator to its own test channel and keeps the one
 * result that the callback brings, while connect() moves written bytes across until both sides are
 * silent. The tests compare the form and compression agreed on, the packets byte by byte, and the
 * outcome for damaged, cut or oversized input. A result still at PENDING means that the callback
 * hasn't run.
 */
#include "apism_kavmuxsessionnegotiator.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>

#include "apimsg_vocabulary.h"
#include "apism_firstmessage.h"
#include "apism_testchannel.h"
#include "qors_bigendian.h"

namespace Tarnwell::apism {
namespace {

using Negotiator = KavmuxSessionNegotiator;
using Compression = apimsg::Compression;

constexpr int PENDING = -1;

// The callback holds this object's address, so an End has to stay where it was built. The order of
// the members matters too: channel and result exist before the negotiator that uses them, and
// outlive this reference to it.
struct End {
    explicit End(Negotiator::Side side, const Negotiator::Settings& settings = {})
        : negotiator(std::make_shared<Negotiator>(&channel, side, settings,
                                                  [this](int completed, const SessionInfo& negotiated) {
                                                      EXPECT_EQ(result, PENDING);
                                                      result = completed;
                                                      info = negotiated;
                                                      negotiator.reset();
                                                  })) {
        // The callback clears the member, so this second reference keeps the negotiator alive
        // until start() has returned, even when a result comes while it runs.
        const auto started = negotiator;
        started->start();
    }

    TestChannel channel;
    int result = PENDING;
    SessionInfo info;
    std::shared_ptr<Negotiator> negotiator;
};

// Carries bytes between the two, so many at a time.
void connect(End* client, End* server, size_t pieceLength = 100'000) {
    const auto carry = [=](End* from, End* to) {
        const std::string bytes = from->channel.takeWritten();
        for (size_t i = 0; i < bytes.size(); i += pieceLength) to->channel.receive(bytes.substr(i, pieceLength));
        return !bytes.empty();
    };
    // The server speaks first, so its bytes are carried first; the client's turn comes when the
    // server has written nothing new. A round in which neither has written ends the loop.
    while (carry(server, client) || carry(client, server)) {
    }
}

Negotiator::Settings settingsOf(VersionNumber application, VersionNumber protocol, const char* features) {
    Negotiator::Settings settings;
    settings.applicationVersion = application;
    settings.protocolVersion = protocol;
    settings.features = features;
    return settings;
}

// Version 0.0 on either side leads to the legacy form; otherwise both end at 1.6, even where both
// are set to 1.0. The trailing length is that of one ALIVE in the form agreed on, 24 bytes in the
// new one and 88 in the legacy one.
TEST(Handshake, agreesOnTheFormThatBothKnow) {
    const struct {
        VersionNumber clientProtocol, serverProtocol, clientApplication, expectedProtocol;
        const char *features, *featuresAtClient;
        int trailingLength;
    } cases[] = {
        {{1, 0}, {1, 0}, {3, 13, 1, 1}, {1, 6}, "A:1\r\n", "A:1\r\n", 24},
        {{1, 6}, {1, 6}, {1, 9, 9, 9}, {1, 6}, "A:1\r\n", "A:1\r\n", 24},
        {{1, 6}, {1, 6}, {3, 13}, {1, 6}, "", "", 24},
        {{0, 0}, {1, 6}, {2, 0}, {0, 0}, "A:1\r\n", "A:1\r\n", 88},
        {{1, 6}, {0, 0}, {2, 0}, {0, 0}, "", "", 88},
        {{1, 6}, {0, 0}, {1, 9, 9, 9}, {0, 0}, "A:1\r\n", "", 88},  // too old to read features in this form
    };
    for (const auto& c : cases) {
        // Single bytes make every header and body arrive in parts; the large size hands over at
        // once all that was written.
        for (const size_t pieceLength : {1, 100'000}) {
            auto clientSettings = settingsOf(c.clientApplication, c.clientProtocol, c.features);
            clientSettings.productType = 7;
            End client(Negotiator::CLIENT_SIDE, clientSettings);
            End server(Negotiator::SERVER_SIDE, settingsOf({4, 5}, c.serverProtocol, c.features));
            connect(&client, &server, pieceLength);

            EXPECT_EQ(client.result, Negotiator::e_SUCCESS);
            EXPECT_EQ(server.result, Negotiator::e_SUCCESS);
            EXPECT_EQ(client.info.protocolVersion, c.expectedProtocol);
            EXPECT_EQ(server.info.protocolVersion, c.expectedProtocol);
            EXPECT_EQ(client.info.applicationVersion, VersionNumber(4, 5));
            EXPECT_EQ(server.info.applicationVersion, c.clientApplication);
            EXPECT_EQ(client.info.featuresText, c.featuresAtClient);
            EXPECT_EQ(server.info.featuresText, c.features);
            EXPECT_EQ(server.info.findFeature("A") != nullptr, *c.features != '\0');
            // Only the client's settings name a product. createConnectGrant() writes 0 for it in a
            // legacy grant, and the client has to report 7 even so.
            EXPECT_EQ(client.info.productType, 7);
            EXPECT_EQ(server.info.productType, 7);
            EXPECT_EQ(client.info.pid, getpid());
            EXPECT_EQ(server.info.pid, getpid());
            // The server's word on TLS is left to whoever comes next.
            EXPECT_EQ(client.channel.numUnread(), c.trailingLength);
            EXPECT_FALSE(client.channel.isReading());
        }
    }
}

// The first entry in the server's list that the client names too wins, whatever the client's
// order. With {none, zlib} at the server and {zlib, lz4} at the client that is zlib, as this
// client doesn't name none. Without a common entry it is none.
TEST(Handshake, choosesTheServersFavouriteCompression) {
    const int none = Compression::e_NONE, zlib = Compression::e_ZLIB, lz4 = Compression::e_LZ4;
    const struct {
        std::vector<int> client, server;
        int used;
    } cases[] = {{{zlib, lz4}, {lz4, zlib}, lz4},
                 {{zlib, lz4}, {none, zlib}, zlib},
                 {{zlib, lz4}, {}, none},
                 {{none, zlib}, {none, zlib}, none},
                 {{}, {zlib}, none}};
    for (const auto& c : cases) {
        Negotiator::Settings clientSettings, serverSettings;
        clientSettings.compressions = c.client;
        serverSettings.compressions = c.server;
        End client(Negotiator::CLIENT_SIDE, clientSettings), server(Negotiator::SERVER_SIDE, serverSettings);
        connect(&client, &server);
        EXPECT_EQ(client.result, Negotiator::e_SUCCESS);
        for (const End* end : {&client, &server}) {
            EXPECT_EQ(end->info.compressionUsed, c.used);
            EXPECT_EQ(end->info.compressionSchemesGranted, c.used == none ? 0 : 1u << c.used);
        }
    }
}

TEST(Handshake, writesItsPacketsAsPeersExpectThem) {
    using std::string_literals::operator""s;
    End server(Negotiator::SERVER_SIDE);
    const std::string hello = server.channel.takeWritten();
    // The length 0x58 is 88 bytes. The offer, 1.0 by default, stands at offset 24, after 8 bytes
    // of type and length and 16 zeros.
    EXPECT_EQ(hello, "\0\0\3\xd8\0\0\0\x58"s + std::string(16, '\0') + "\xbb\xbb\1\0"s + std::string(24, '\0') +
                         "\0\0\0\x09hello from 127.0.0.1/8194"s + std::string(7, '\0'));

    Negotiator::Settings settings = settingsOf({3, 13, 1, 1}, {1, 0}, "A:1\r\n");
    settings.compressions = {Compression::e_ZLIB, Compression::e_LZ4};
    End client(Negotiator::CLIENT_SIDE, settings);
    client.channel.receive(hello);
    char pid[4];
    qors::storeBigEndian<int>(pid, getpid());
    // The length 0x6c = 108 is the sum of 24 bytes at the start, options of 12 and 36, and a body
    // of 33 with 3 of padding. In the first option 0x0a sets bits 1 and 3, one for each scheme in
    // the settings.
    EXPECT_EQ(client.channel.takeWritten(),
              "\1\6\3\xb7\0\0\0\x6c\0\x12\xc1\5"s + std::string(12, '\0') + "\0\x0a\0\3\0\0\0\0\0\0\0\x0a"s +
                  "\0\3\0\x09Version 3.13.1.1"s + std::string(16, '\0') + "\0\0\0\0"s + std::string(pid, 4) +
                  "\0\0\0\1"s + std::string(12, '\0') + "\0\0\0\5A:1\r\n"s + std::string(3, '\0'));
    // A header of 88 bytes and a body of 33 give 0x79 = 121, without padding. Signal 16 appears as
    // 0x10, but product 7 leaves no trace.
    EXPECT_EQ(KavmuxSessionUtil::createConnectGrant(true, {1, 6}, {3, 13, 1, 1}, 7, 16, "A:1\r\n"),
              "\0\0\3\xb8\0\0\0\x79\xc0\0\0\0"s + std::string(40, '\0') + "\0\0\0\x09Version 3.13.1.1"s +
                  std::string(16 + 4, '\0') + std::string(pid, 4) + "\0\0\0\x10"s + std::string(12, '\0') +
                  "\0\0\0\5A:1\r\n"s);
    EXPECT_EQ(KavmuxSessionUtil::createAlive(false), "\1\6\3\xd8\0\0\0\x18\0\6\1\5\0\0\0\x09"s + std::string(8, '\0'));
}

// A length of 65536 is still waited for, and 65537 is refused at once. An ALIVE ahead of the grant
// is passed over. A body cut short doesn't prevent success, as ConnectPacket::load() reports no
// error for it and just leaves the message empty.
TEST(Handshake, endsOnceWhateverThePeerSends) {
    const std::string hello = KavmuxSessionUtil::createHello({1, 6}, {});
    const std::string grant = KavmuxSessionUtil::createConnectGrant(false, {1, 6}, {4, 5}, 0, 16, "");
    // The 6 sets bits 1 and 2, so this grants two schemes where the client accepts one at most.
    const std::string twoSchemes = KavmuxSessionUtil::createConnectGrant(false, {1, 6}, {4, 5}, 0, 16, "", 6);
    const auto withLength = [](std::string message, uint32_t length) {
        qors::storeBigEndian<uint32_t>(&message[4], length);
        return message;
    };
    const struct {
        std::string bytes;
        int result;
    } cases[] = {
        {grant, Negotiator::e_PROTOCOL_ERROR},  // without a greeting
        {withLength(hello, 23), Negotiator::e_IO_ERROR},
        {withLength(hello, 0x80000000), Negotiator::e_PROTOCOL_ERROR},
        {withLength(hello, 65537), Negotiator::e_PROTOCOL_ERROR},
        {withLength(hello, 65536), PENDING},
        {hello + withLength(grant, 65536) + std::string(65536 - grant.size(), '\0'), Negotiator::e_SUCCESS},
        {hello + withLength(KavmuxSessionUtil::createAlive(false), 0), Negotiator::e_IO_ERROR},
        {hello + withLength(grant, uint32_t(grant.size() - 4)), Negotiator::e_SUCCESS},  // with half a body
        {hello + hello, Negotiator::e_IO_ERROR},
        {hello + withLength(grant, 7), Negotiator::e_IO_ERROR},
        {hello + withLength(grant, 65537), Negotiator::e_PROTOCOL_ERROR},
        {hello + withLength(grant, 65536), PENDING},
        {hello + KavmuxSessionUtil::createAlive(false) + grant, Negotiator::e_SUCCESS},
        {hello + twoSchemes, Negotiator::e_PROTOCOL_ERROR},
    };
    for (const auto& c : cases) {
        Negotiator::Settings settings;
        settings.compressions = {Compression::e_ZLIB, Compression::e_LZW};
        End client(Negotiator::CLIENT_SIDE, settings);
        client.channel.receive(c.bytes);
        EXPECT_EQ(client.result, c.result) << &c - cases;
        // Closing has to bring a result to the cases still pending, and no second one to the
        // others, which the check in the callback would catch.
        client.channel.close();
        EXPECT_NE(client.result, PENDING);
    }
    // Greeting and grant cut anywhere, from no bytes at all to one byte short, leave the client
    // waiting. As no callback has run, the member still points to the negotiator for cancel().
    for (size_t length = 0; length < hello.size() + grant.size(); ++length) {
        End client(Negotiator::CLIENT_SIDE);
        client.channel.receive((hello + grant).substr(0, length));
        EXPECT_EQ(client.result, PENDING);
        client.negotiator->cancel();
    }
}

TEST(Handshake, reportsTimeoutsAndNothingOnceCancelled) {
    End silent(Negotiator::CLIENT_SIDE);
    silent.channel.endReads(qavmt::AsyncChannel::RESULT_TIMEOUT);
    EXPECT_EQ(silent.result, Negotiator::e_TIMEOUT);

    End cancelled(Negotiator::SERVER_SIDE);
    // Shows whether anything else holds on to the negotiator after cancel(): once the End drops
    // its own reference, the object has to be gone.
    const std::weak_ptr<Negotiator> negotiator = cancelled.negotiator;
    cancelled.negotiator->cancel();
    cancelled.negotiator.reset();
    EXPECT_EQ(cancelled.result, PENDING);
    EXPECT_TRUE(negotiator.expired());

    Negotiator::Settings settings;
    // Such a server still reports what it learned from the CONNECTASK, but sends no grant, so the
    // client stays pending.
    settings.onlyListens = true;
    End client(Negotiator::CLIENT_SIDE, settingsOf({3, 13}, {1, 0}, "A:1\r\n")),
        server(Negotiator::SERVER_SIDE, settings);
    connect(&client, &server);
    EXPECT_EQ(server.result, Negotiator::e_NOT_GRANTED);
    EXPECT_EQ(server.info.applicationVersion, VersionNumber(3, 13));
    EXPECT_EQ(client.result, PENDING);
    client.negotiator->cancel();
}

}  // namespace
}  // namespace Tarnwell::apism
