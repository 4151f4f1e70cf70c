/*
 * Checks a session from outside: bytes go in through a test channel, and what the session hands
 * up, writes or closes is compared with what is expected. Packets for the input are mostly written
 * by another session, then spoilt byte by byte where a test needs bad ones. The tests on
 * keep-alive add a scheduler, whose thread works beside the test's, so they wait on latches or
 * stop the session before they look at the channel. One test runs over real sockets in a session
 * pool, since it depends on what the system knows of sent bytes.
 */
#include "apism_apisession.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "apimsg_vocabulary.h"
#include "apism_testchannel.h"
#include "apism_testserver.h"
#include "qenmt_testtimesource.h"
#include "qormt_latch.h"
#include "qors_systemtime.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;
using qenbb::BlobUtil;
using std::string_literals::operator""s;
using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

constexpr auto textOf = BlobUtil::bytesOf;

// Notes each packet handed up as "type:payload", so that one list shows order, type and content.
// It starts itself, so a test can feed the channel at once.
class TestSession : public ApiSession {
public:
    explicit TestSession(qavmt::AsyncChannel* channel, const KeepAlive::Config& keepAlive = {},
                         Scheduler scheduler = nullptr)
        : ApiSession(channel, {}, keepAlive, scheduler) {
        EXPECT_EQ(start(), 0);
    }
    // The scheduler's thread may be calling isAliveTrafficAllowed(); stopping here ends that while
    // this class's members still exist.
    ~TestSession() override { stop(); }

    void handleMessage(const MessageProlog& prolog, const Blob& payload) override {
        received.push_back(std::to_string(prolog.messageType()) + ':' + textOf(payload));
    }
    bool isAliveTrafficAllowed() const override { return answers; }

    std::vector<std::string> received;
    bool answers = true;
};

// Lets a session of its own write the packet, so the bytes are in the form that sessions send.
// Version 0 in the prolog chooses the legacy form.
std::string packet(int messageType, const std::string& payload, bool isLegacy = false) {
    TestChannel channel;
    TestSession session(&channel);
    MessageProlog prolog(isLegacy ? 0 : 1, 0, messageType, 5);
    prolog.setPayloadNumBytes(static_cast<uint32_t>(payload.size()));
    EXPECT_EQ(session.sendMessage(prolog, BlobUtil::copyOf(payload)), 0);
    return channel.takeWritten();
}

// Overwrites without changing the size: a new length at offset 4 then contradicts the bytes that
// really follow.
std::string withBytes(std::string packet, size_t offset, const std::string& bytes) {
    return packet.replace(offset, bytes.size(), bytes);
}

TEST(ApiSession, handsUpPacketsInOrderHoweverTheyArrive) {
    // The short form has a head of 8 bytes: type 0x04d2 is 1234, and length 0x0c is 12, for the
    // head, "pay" and one byte of padding. The padding must not be handed up.
    const std::string large(10'000, 'x'), shortForm = "\1\xa6\4\xd2\0\0\0\x0cpay\0"s;
    const std::string bytes = packet(900, "a") + packet(MessageType::TICKDATA, "tick12", true) + packet(1999, "") +
                              shortForm + packet(1000, large) + packet(1000, "odd", true) + packet(1001, "end");
    // Pieces of 1 and 7 bytes cut even the shortest head, 4032 cuts the large payload, and the
    // last length delivers everything in one read.
    for (const size_t pieceLength : {size_t{1}, size_t{7}, size_t{4032}, bytes.size()}) {
        TestChannel channel;
        TestSession session(&channel);
        for (size_t i = 0; i < bytes.size(); i += pieceLength) channel.receive(bytes.substr(i, pieceLength));
        EXPECT_THAT(session.received,
                    ElementsAre("900:a", "965:tick12", "1999:", "1234:pay", "1000:" + large, "1000:odd", "1001:end"));
        EXPECT_EQ(channel.numUnread(), 0);
        EXPECT_TRUE(channel.isOpen());
    }
}

TEST(ApiSession, closesTheChannelOnWhatIsNoPacket) {
    const std::string good = packet(1000, ""), legacy = packet(1000, "", true);
    // Types 900 to 1999 are taken, so 899 and 2000 lie just outside. The length at offset 4 counts
    // the head too: 7 and 8 are too small for the 24 bytes of this one, 0x17 is 23 for a legacy
    // head of 24, and the last entry claims 7 with a head of 8.
    const std::string bad[] = {
        packet(899, ""),
        packet(2000, ""),
        withBytes(good, 4, "\0\0\0\7"s),
        withBytes(good, 4, "\0\0\0\x08"s),
        withBytes(good, 4, "\x80\0\0\0"s),
        withBytes(good, 4, "\xff\xff\xff\xff"),
        withBytes(good, 4, "\6\x40\0\0"s),  // 100 MB
        withBytes(good, 8, "\xff\xff"),
        withBytes(good, 10, "\xc1"),  // padding without room for it
        withBytes(legacy, 4, "\0\0\0\x17"s),
        "\1\x86\4\xd2\0\0\0\7"s,
    };
    for (const std::string& bytes : bad) {
        TestChannel channel;
        TestSession session(&channel);
        // The packet before the bad one must still be handed up, the one after it must not:
        // reading ends where the stream stops making sense.
        channel.receive(good + bytes + good);
        EXPECT_THAT(session.received, ElementsAre("1000:")) << &bytes - bad;
        EXPECT_FALSE(channel.isOpen());
        EXPECT_EQ(session.sendMessage(MessageProlog(), Blob()), -2);
    }
    TestChannel channel;
    TestSession session(&channel);
    // 0x063fffff is 104,857,599, one below the length refused above. The session keeps the channel
    // open and waits for the rest.
    channel.receive(withBytes(good, 4, "\6\x3f\xff\xff"));
    EXPECT_TRUE(channel.isOpen());
}

TEST(ApiSession, answersWhoAsksWhetherItIsAlive) {
    MessageProlog request(MessageType::ALIVE_REQUEST, 0);
    const uint32_t contextId[] = {1, 2, 3};
    request.setContextId(contextId, 3);
    ASSERT_TRUE(request.addOption(22, std::string("12345678")));
    std::string bytes(request.prologNumBytes(), '\0');
    ASSERT_TRUE(request.store(bytes.data(), request.prologNumBytes(), false));

    TestChannel channel;
    TestSession session(&channel);
    channel.receive(bytes + packet(MessageType::ALIVE_RESPONSE, "") + packet(MessageType::ALIVE_REQUEST, "", true));
    // The answer is the request with its type changed to 0x0501 at offset 2; context id and option
    // come back untouched. The response in the middle draws no answer, and a legacy request gets a
    // legacy one.
    EXPECT_EQ(channel.takeWritten(), withBytes(bytes, 2, "\5\1") + packet(MessageType::ALIVE_RESPONSE, "", true));
    EXPECT_THAT(session.received, ElementsAre());

    // The request is still consumed, but nothing is written.
    session.answers = false;
    channel.receive(bytes);
    EXPECT_EQ(channel.takeWritten(), "");
}

TEST(ApiSession, sendsTheSameBytesInEveryWay) {
    const std::string expected = packet(1000, "odd"), legacy = packet(1000, "odd", true);
    // The head takes 24 bytes; a zero fills the three bytes of payload up to four.
    EXPECT_EQ(expected.substr(24), "odd\0"s);
    // Legacy packets have no padding: the length 0x1b is 27, 24 for the head and 3 for "odd". Type
    // 0x03e8 is 1000.
    EXPECT_EQ(legacy, "\0\0\3\xe8\0\0\0\x1b\0\0\0\0\0\0\1\0\0\0\0\0\0\0\0\5odd"s);
    TestChannel channel;
    TestSession session(&channel);
    const auto prolog = std::make_shared<MessageProlog>(1000, 5);
    prolog->setPayloadNumBytes(3);
    // The cut after 5 bytes falls inside the length field, so the buffers must go out joined and
    // in order.
    const qavso::ConstBuffer pieces[] = {{expected.data(), 5}, {expected.data() + 5, expected.size() - 5}};
    EXPECT_EQ(session.sendMessage(prolog, BlobUtil::copyOf("odd")), 0);
    EXPECT_EQ(session.writeBlob(BlobUtil::copyOf(expected)), 0);
    EXPECT_EQ(session.writeIovecs(pieces, 2), 0);
    EXPECT_EQ(session.sendMessageV0(*prolog, BlobUtil::copyOf("odd")), 0);
    EXPECT_EQ(channel.takeWritten(), expected + expected + expected + legacy);
}

TEST(ApiSession, endsEveryCheckOfThePeerOnce) {
    qenmt::TimerEventScheduler scheduler;
    qenmt::TestTimeSource time(scheduler.dispatcher());
    ASSERT_EQ(scheduler.start(), 0);
    std::vector<int> results;
    const auto note = [&](int result) { results.push_back(result); };
    TestChannel channel, peerChannel;
    TestSession peer(&peerChannel);
    // Nothing travels between the two channels until this is called, so a test decides whether an
    // answer is in time.
    const auto answer = [&] {
        peerChannel.receive(channel.takeWritten());
        channel.receive(peerChannel.takeWritten());
    };
    EXPECT_EQ(peer.checkPeer(1000, note), -1);  // it has heartbeats
    {
        // The callback writes to results, which lives outside this block because the session's
        // destruction still reports to it.
        TestSession session(&channel, AliveCheckConfig(), &scheduler);
        EXPECT_EQ(session.checkPeer(0, note), -1);
        ASSERT_EQ(session.checkPeer(1000, note), 0);
        // The round trip is measured in real time, not the test's. Two steps of a clock cut to
        // milliseconds mean more than one has passed: asked at 5.9, read as 5, the loop ends at
        // 7.0 or later.
        const int64_t askedAt = qors::SystemTime::nowRealtimeClock().totalMilliseconds();
        while (qors::SystemTime::nowRealtimeClock().totalMilliseconds() < askedAt + 2) std::this_thread::yield();
        answer();
        EXPECT_GE(session.roundTripMicroseconds(), 1000);
        EXPECT_LT(session.roundTripMicroseconds(), 300'000'000);

        ASSERT_EQ(session.checkPeer(1000, note), 0);
        // Reaches the time-out of 1000 ms exactly. The answer that follows finds the check gone
        // and must not call back again.
        time.advanceTimeAndWait(std::chrono::seconds(1));
        answer();  // too late

        ASSERT_EQ(session.checkPeer(1000, note), 0);
        // Closing leaves the open check open; it ends with the session. The next question can't be
        // sent, so it is refused at once and adds no result.
        channel.close();
        EXPECT_EQ(session.checkPeer(1000, note), -3);
    }
    EXPECT_THAT(results, ElementsAre(PeerChecks::ANSWERED, PeerChecks::TIMED_OUT, PeerChecks::SESSION_DESTROYED));
    EXPECT_EQ(scheduler.numEvents(), 0);
}

// Tells other threads what happens to it.
class ClosingChannel : public TestChannel {
public:
    // A session may close its channel more than once, but the latch counts a single arrival. It is
    // released before the channel is really closed.
    void close() override {
        if (isOpen()) d_isClosed.arrive();
        TestChannel::close();
    }
    int write(const Blob& data, int highWaterMark) override {
        d_hasWritten = true;
        return TestChannel::write(data, highWaterMark);
    }
    qormt::Latch d_isClosed{1};
    std::atomic<bool> d_hasWritten{false};
};

TEST(ApiSession, asksASilentPeerAndThenCloses) {
    qenmt::TimerEventScheduler scheduler;
    ASSERT_EQ(scheduler.start(), 0);
    ClosingChannel channel;
    TestSession session(&channel, AliveCheckConfig{1, 1, 2}, &scheduler);
    channel.d_isClosed.wait();
    // The latch opens while the check may still be running on the scheduler's thread; stop() waits
    // for it, so the written bytes are complete.
    session.stop();
    const std::string request = packet(MessageType::ALIVE_REQUEST, "");
    EXPECT_EQ(channel.takeWritten().size(), 2 * request.size());
}

// One end of any pair of sockets: those that aren't TCP don't tell what the peer has acknowledged.
struct PairedSocket : qavso::InetStreamSocket {
    using InetStreamSocket::InetStreamSocket;
    // The factory finds a session's info by this pair of addresses, which a Unix socket doesn't
    // have. The comma makes the function assign and then return 0.
    int localAddress(qavso::IPv4Address* address) const override { return *address = {"127.0.0.1", 1}, 0; }
    int peerAddress(qavso::IPv4Address* address) const override { return *address = {"127.0.0.1", 2}, 0; }
};

using LoggedApiSession = qutl::LoggerManagerTest;

TEST_F(LoggedApiSession, warnsOfAHugePacketAndTakesIt) {
    qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::WARN, 0, 0);
    TestChannel channel;
    TestSession session(&channel);
    // 1 << 24 is 16,777,216 bytes of payload: enough for a warning, yet under the limit at which
    // the channel is closed.
    channel.receive(packet(1000, std::string(1 << 24, 'x')));
    EXPECT_EQ(session.received.size(), 1u);
    EXPECT_THAT(observer->takeLines(), ElementsAre(EndsWith(", messageType: 1000, SVC: UNKNOWN(0X5 5)")));
}

using PooledApiSession = qutl::LoggerManagerTest;

TEST_F(PooledApiSession, takesWrittenBytesForASignOfLifeWhereTheyHoldUpTheQuestion) {
    qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::DEBUG, 0, 0);
    qenmt::TimerEventScheduler scheduler;
    ASSERT_EQ(scheduler.start(), 0);
    HandlerFactory sessions([](auto&&...) {});
    ApiPreEstablishedSessionFactory factory(&sessions);  // which writes 24 bytes
    const std::string tooMuch(10'000'000, 'x');          // for the systems of both ends
    const struct {
        bool isTcp;
        std::string more;
        bool isSignOfLife;
    } cases[] = {{true, "", false}, {true, "x", false}, {true, tooMuch, true}, {false, "", false}, {false, "x", true}};
    for (const auto& c : cases) {
        int handles[2];
        ASSERT_EQ(c.isTcp ? qavso::SocketImpUtil::socketPair(handles, SOCK_STREAM)
                          : socketpair(AF_UNIX, SOCK_STREAM, 0, handles),
                  0);
        std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<PairedSocket>(handles[0]);
        const qavso::InetStreamSocket silentPeer(handles[1]);
        qavso::TcpProgress progress;
        // Where the system can't tell TCP progress, the expectation below falls back to the rule
        // for other sockets: bytes beyond the first 24 count.
        const bool isKnown = qavso::SocketImpUtil::getTcpProgress(&progress, handles[0]) == 0;
        SessionInfo info;
        socket->localAddress(&info.localAddress);
        socket->peerAddress(&info.peerAddress);
        // Must come before the import: without an entry for its addresses the factory refuses the
        // channel.
        factory.add(info);

        // Declared before the pool, and so destroyed after it, because the pool's threads report
        // to both.
        std::promise<ApiSession*> up;
        qormt::Latch isDown(1);
        qavmt::SessionPool pool({}, [](auto&&...) {});
        const auto onState = [&](int state, int, qavmt::Session* session, void*) {
            if (state == qavmt::SessionPool::SESSION_UP) up.set_value(static_cast<ApiSession*>(session));
            if (state == qavmt::SessionPool::SESSION_DOWN) isDown.arrive();
        };
        int handle = 0;
        ASSERT_EQ(pool.start(), 0);
        ASSERT_EQ(pool.import(&handle, onState, &socket, &factory), 0);
        ApiSession* const session = up.get_future().get();
        ASSERT_EQ(session->writeBlob(BlobUtil::copyOf(c.more)), 0);
        // Waits for the factory's 24 bytes and at least one more if there are any: 24, or 25 even
        // for the 10,000,000, which can't all leave while the peer doesn't read.
        const qavmt::Channel& channel = static_cast<qavmt::ChannelPoolChannel*>(session->channel())->channel();
        while (channel.numBytesWritten() < 24 + std::min<int64_t>(std::ssize(c.more), 1)) std::this_thread::yield();

        ASSERT_TRUE(session->setKeepAliveMechanism(AliveCheckConfig{1, 1, 1}, &scheduler));
        // The peer stays silent in every case, so a sign of life only delays the end.
        isDown.wait();
        const std::vector<std::string> lines = observer->takeLines();
        const auto isActivity = [](auto& line) { return line.ends_with("Channel metrics caused activity"); };
        EXPECT_EQ(std::ranges::any_of(lines, isActivity), isKnown ? c.isSignOfLife : !c.more.empty()) << &c - cases;
        EXPECT_THAT(lines, Contains(StartsWith("WARN Apisession.aliveCheck Alive Request Retries exhausted (2) on [")));
        EXPECT_THAT(lines, Contains(EndsWith(" prev channel state: Open")));
    }
}

TEST(ApiSession, takesAnotherMechanismWithASchedulerOfOneKind) {
    qenmt::EventScheduler events;
    qenmt::TimerEventScheduler timers;
    ASSERT_EQ(events.start(), 0);
    ClosingChannel channel;
    TestSession session(&channel);
    EXPECT_FALSE(session.setKeepAliveMechanism(HeartbeatConfig{1000, 0}));
    EXPECT_TRUE(session.setKeepAliveMechanism(HeartbeatConfig{1000, 0}, &events));
    // A refusal changes nothing: the next call names no scheduler and goes on with the first.
    EXPECT_FALSE(session.setKeepAliveMechanism(HeartbeatConfig{1000, 0}, &timers));
    EXPECT_TRUE(session.setKeepAliveMechanism(AliveCheckConfig{1, 1, 1}));
    channel.d_isClosed.wait();
    session.stop();
    EXPECT_EQ(channel.takeWritten().substr(2, 2), "\5\0"s);  // an ALIVE_REQUEST
}

TEST(ApiSession, stopsWhileItIsChecked) {
    qenmt::TimerEventScheduler scheduler;
    ASSERT_EQ(scheduler.start(), 0);
    for (int i = 0; i < 1000; ++i) {
        ClosingChannel channel;
        // Most rounds destroy the session at once, before or around its first check after 1 ms.
        // Every tenth waits for the first write, so that destruction meets a check in progress. A
        // limit of 1000 keeps the session from giving up by itself.
        TestSession session(&channel, AliveCheckConfig{1, 1, 1000}, &scheduler);
        while (i % 10 == 0 && scheduler.numEvents() > 0 && !channel.d_hasWritten) std::this_thread::yield();
    }
    EXPECT_EQ(scheduler.numEvents(), 0);
}

}  // namespace
}  // namespace Tarnwell::apism
