#include "apism_apisession.h"

#include <gmock/gmock.h>

#include "apimsg_vocabulary.h"
#include "apism_testchannel.h"
#include "qormt_latch.h"
#include "qors_bigendian.h"

namespace Tarnwell::apism {
namespace {

using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;
using qenbb::BlobUtil;
using std::string_literals::operator""s;
using testing::ElementsAre;

std::string textOf(const Blob& blob) {
    std::string text(blob.length(), '\0');
    BlobUtil::copy(text.data(), blob, 0, blob.length());
    return text;
}

class TestSession : public ApiSession {
public:
    explicit TestSession(qavmt::AsyncChannel* channel, const KeepAlive::Config& keepAlive = {},
                         qenmt::TimerEventScheduler* scheduler = nullptr)
        : ApiSession(channel, {}, keepAlive, scheduler) {
        EXPECT_EQ(start(), 0);
    }
    ~TestSession() override { stop(); }

    void handleMessage(const MessageProlog& prolog, const Blob& payload) override {
        received.push_back(std::to_string(prolog.messageType()) + ':' + textOf(payload));
    }

    std::vector<std::string> received;
};

std::string packet(int messageType, const std::string& payload, bool isLegacy = false) {
    TestChannel channel;
    TestSession session(&channel);
    MessageProlog prolog(isLegacy ? 0 : 1, 0, messageType, 5);
    prolog.setPayloadNumBytes(static_cast<uint32_t>(payload.size()));
    EXPECT_EQ(session.sendMessage(prolog, BlobUtil::copyOf(payload)), 0);
    return channel.takeWritten();
}

std::string withBytes(std::string packet, size_t offset, const std::string& bytes) {
    return packet.replace(offset, bytes.size(), bytes);
}

TEST(ApiSession, handsUpPacketsInOrderHoweverTheyArrive) {
    const std::string large(10'000, 'x'), shortForm = "\1\xa6\4\xd2\0\0\0\x0cpay\0"s;
    const std::string bytes = packet(900, "a") + packet(MessageType::TICKDATA, "tick12", true) + packet(1999, "") +
                              shortForm + packet(1000, large) + packet(1000, "odd", true) + packet(1001, "end");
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
        channel.receive(good + bytes + good);
        EXPECT_THAT(session.received, ElementsAre("1000:")) << &bytes - bad;
        EXPECT_FALSE(channel.isOpen());
        EXPECT_EQ(session.sendMessage(MessageProlog(), Blob()), -2);
    }
    TestChannel channel;
    TestSession session(&channel);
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
    EXPECT_EQ(channel.takeWritten(), withBytes(bytes, 2, "\5\1") + packet(MessageType::ALIVE_RESPONSE, "", true));
    EXPECT_THAT(session.received, ElementsAre());
}

// Tells when it is closed.
class ClosingChannel : public TestChannel {
public:
    void close() override {
        d_isClosed.arrive();
        TestChannel::close();
    }
    qormt::Latch d_isClosed{1};
};

TEST(ApiSession, asksASilentPeerAndThenCloses) {
    qenmt::TimerEventScheduler scheduler;
    ASSERT_EQ(scheduler.start(), 0);
    ClosingChannel channel;
    TestSession session(&channel, AliveCheckConfig{1, 1, 2}, &scheduler);
    channel.d_isClosed.wait();
    session.stop();
    const std::string request = packet(MessageType::ALIVE_REQUEST, "");
    EXPECT_EQ(channel.takeWritten().size(), 2 * request.size());
}

TEST(ApiSession, stopsWhileItIsChecked) {
    qenmt::TimerEventScheduler scheduler;
    ASSERT_EQ(scheduler.start(), 0);
    for (int i = 0; i < 1000; ++i) {
        TestChannel channel;
        TestSession session(&channel, AliveCheckConfig{1, 1, 1000}, &scheduler);
    }
    EXPECT_EQ(scheduler.numEvents(), 0);
}

}  // namespace
}  // namespace Tarnwell::apism
