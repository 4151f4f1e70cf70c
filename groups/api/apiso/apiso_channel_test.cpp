/*
 * Exercises the channel over a connected pair of real sockets, with a real event manager whose
 * thread runs the callbacks. The fixture gives one end to the channel and keeps the other as the
 * peer, which the tests read, write or close directly. Results travel from the callbacks to the
 * test's thread through promises, so waiting for a future also waits for the channel. Several
 * tests disable the manager before their last checks, so that its thread no longer changes what
 * they look at.
 */
#include "apiso_channel.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <future>
#include <thread>

#include "qavso_inetstreamsocket.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"

using namespace Tarnwell;
using apiso::Channel;
using qavso::SocketImpUtil;

namespace {

constexpr auto toString = qenbb::BlobUtil::bytesOf;

class ChannelTest : public testing::Test {
protected:
    // The limit of 1 << 20 bytes for the outgoing queue is what the tests of large writes are
    // measured against.
    void SetUp() override {
        ASSERT_EQ(d_eventManager.enable(), 0);
        int handles[2];
        ASSERT_EQ(SocketImpUtil::socketPair(handles, SOCK_STREAM), 0);
        d_peer = std::make_unique<qavso::InetStreamSocket>(handles[1]);
        d_channel = std::make_unique<Channel>(std::make_unique<qavso::InetStreamSocket>(handles[0]),
                                              Channel::Settings{&d_eventManager, &d_factory, 1 << 20});
    }

    void send(std::string_view text) { ASSERT_EQ(d_peer->write(text.data(), text.size()), int(text.size())); }

    // Returns less than was asked for when the stream ends or fails, so callers compare the size.
    std::string receive(size_t length) {
        std::string text;
        while (text.size() < length) {
            char buffer[4096];
            // Never asks for more than is missing, so bytes behind the wanted ones stay in the
            // socket.
            const int count = d_peer->read(buffer, std::min(sizeof buffer, length - text.size()));
            if (count <= 0) break;
            text.append(buffer, size_t(count));
        }
        return text;
    }

    // The answer to a read that takes all it needs.
    std::future<std::string> read(int numBytes) {
        // Shared with the callback, which runs after this function has returned.
        auto answer = std::make_shared<std::promise<std::string>>();
        EXPECT_EQ(d_channel->read(numBytes,
                                  [=](int result, int* numConsumed, int*, const qenbb::Blob& data) {
                                      *numConsumed = std::min(numBytes, data.length());
                                      // A failed read answers with its result as text, which tests
                                      // compare with std::to_string of the code.
                                      answer->set_value(result == 0 ? toString(data).substr(0, size_t(numBytes))
                                                                    : std::to_string(result));
                                  }),
                  0);
        return answer->get_future();
    }

    // Members are destroyed from the last to the first, so the channel goes before the factory and
    // the manager it uses.
    qavmt::TcpTimerEventManager d_eventManager;
    // Buffers of 16 bytes make longer reads span several of them, as the 30 bytes in the first
    // test do.
    qenbb::PooledBlobBufferFactory d_factory{16};
    std::unique_ptr<qavso::InetStreamSocket> d_peer;
    std::unique_ptr<Channel> d_channel;
};

}  // namespace

TEST_F(ChannelTest, servesReadsInOrder) {
    auto first = read(5), second = read(30), third = read(3);
    send("hello");
    EXPECT_EQ(first.get(), "hello");
    // These 28 bytes are 2 short for the second read. The next 5 complete it and leave "abc" for
    // the third.
    send("0123456789012345678901234567");
    send("89abc");
    EXPECT_EQ(second.get(), "012345678901234567890123456789");
    EXPECT_EQ(third.get(), "abc");
}

// One request is called three times: it consumes 2 bytes and asks for 2 more until the third call
// leaves the need at 0.
TEST_F(ChannelTest, callsAgainUntilTheRequestHasAll) {
    std::promise<std::vector<std::string>> answer;
    std::vector<std::string> calls;
    ASSERT_EQ(d_channel->read(2,
                              [&](int, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                  // The blob may already hold the bytes of later calls, so only
                                  // the first 2 are kept.
                                  calls.push_back(toString(data).substr(0, 2));
                                  *numConsumed = 2;
                                  *numNeeded = calls.size() < 3 ? 2 : 0;
                                  if (calls.size() == 3) answer.set_value(calls);
                              }),
              0);
    send("aabbcc");
    EXPECT_EQ(answer.get_future().get(), (std::vector<std::string>{"aa", "bb", "cc"}));
}

// Of 100 bytes sent the channel may take just the 24 it was asked for, and the released socket
// must still hold the other 76.
TEST_F(ChannelTest, leavesToTheNextOwnerWhatItDoesNotNeed) {
    d_channel->setReadOnlyNeeded(true);
    auto answer = read(24);
    send(std::string(24, 'x') + std::string(76, 'y'));
    EXPECT_EQ(answer.get(), std::string(24, 'x'));
    const auto socket = d_channel->release();
    ASSERT_NE(socket, nullptr);
    char rest[100];
    EXPECT_EQ(socket->read(rest, sizeof rest), 76);
    EXPECT_EQ(d_channel->release(), nullptr);
    EXPECT_EQ(d_channel->read(1, [](int, int*, int*, const qenbb::Blob&) {}), Channel::e_CLOSED);
}

TEST_F(ChannelTest, writesWholeMessagesFromAllThreads) {
    // A small send buffer makes the socket refuse bytes often, so direct and queued writes
    // alternate.
    ASSERT_EQ(d_channel->setSocketOption(SO_SNDBUF, SOL_SOCKET, 4096), 0);
    constexpr int numMessages = 2000;
    std::thread blobs([&] {
        qenbb::Blob blob(&d_factory);
        qenbb::BlobUtil::append(&blob, std::string(100, 'b').c_str(), 0, 100);
        for (int i = 0; i < numMessages; ++i) EXPECT_EQ(d_channel->write(blob), 0);
    });
    std::thread raw([&] {
        for (int i = 0; i < numMessages; ++i)
            EXPECT_EQ(d_channel->writeRaw(std::string(100, 'r').c_str(), 100, INT_MAX), 0);
    });
    // Reads while both threads write. The 400000 bytes in total are below the limit of 1048576, so
    // no write is refused even if the peer falls behind.
    const std::string all = receive(200 * numMessages);
    blobs.join();
    raw.join();
    ASSERT_EQ(all.size(), 200u * numMessages);
    // A block of 100 with two different letters would mean that messages were mixed or cut.
    for (size_t i = 0; i < all.size(); i += 100) ASSERT_EQ(all.substr(i, 100), std::string(100, all[i]));
    EXPECT_EQ(d_eventManager.disable(), 0);  // the last bytes may arrive before they are counted
    EXPECT_EQ(d_channel->numBytesWritten(), 200 * numMessages);
}

TEST_F(ChannelTest, refusesWritesAboveTheMarks) {
    ASSERT_EQ(d_channel->setSocketOption(SO_SNDBUF, SOL_SOCKET, 4096), 0);
    const std::string big(1 << 20, 'x');
    // A quarter is 262144 bytes: within the limit, yet enough to leave some queued.
    const size_t length = big.size() / 4;  // more than the sockets take
    ASSERT_EQ(d_channel->writeRaw(big.data(), int(length), INT_MAX), 0);
    // A mark of 0 is below any queued length.
    EXPECT_EQ(d_channel->writeRaw("x", 1, 0), Channel::e_ABOVE_MARK);
    // As long as the message is exactly as large as the limit, a single queued byte is enough to
    // refuse it.
    EXPECT_EQ(d_channel->writeRaw(big.data(), int(big.size()), INT_MAX), Channel::e_QUEUE_FULL);
    EXPECT_EQ(receive(length).size(), length);
}

// The first read has 4 of its 10 bytes when the peer closes. Those aren't passed to the second
// read, although it needs just 1; both end.
TEST_F(ChannelTest, endsReadsWhenItEnds) {
    auto pending = read(10);
    send("last");
    auto tail = read(1);
    d_peer.reset();
    EXPECT_EQ(pending.get(), std::to_string(Channel::RESULT_CLOSED));
    EXPECT_EQ(tail.get(), std::to_string(Channel::RESULT_CLOSED));
}

TEST_F(ChannelTest, closesWhenItsPeerResetsAndBytesAreQueued) {
    ASSERT_EQ(d_channel->setSocketOption(SO_SNDBUF, SOL_SOCKET, 4096), 0);
    const std::string big(1 << 19, 'x');
    // Accepted with 0, since 524288 bytes fit the queue. The failure can thus show up only later,
    // in writeQueued.
    ASSERT_EQ(d_channel->writeRaw(big.data(), int(big.size()), INT_MAX), 0);
    d_peer.reset();  // with bytes that it hasn't read
    while (d_channel->writeRaw("x", 1, 0) == Channel::e_ABOVE_MARK) std::this_thread::yield();
    // Once the socket is gone this result comes before the check of the mark, which is what ends
    // the loop above.
    EXPECT_EQ(d_channel->writeRaw("x", 1, 0), Channel::e_CLOSED);
    EXPECT_EQ(d_eventManager.disable(), 0);
    // No registration may be left behind by the close.
    EXPECT_EQ(d_eventManager.numEvents(), 0);
}

// Nothing is queued here, so each write tries the socket itself and can return the dead connection
// directly.
TEST_F(ChannelTest, tellsAWriterOfADeadConnection) {
    ASSERT_EQ(d_peer->setLingerOptions({1, 0}), 0);
    d_peer.reset();
    int result = 0;
    while ((result = d_channel->write(qenbb::BlobUtil::copyOf("x"))) == 0) std::this_thread::yield();
    EXPECT_EQ(result, Channel::e_CONNECTION_DEAD);
}

// The read reports that it would block, which leads serveReads to register the handle. When that
// is refused, the read must end rather than wait forever.
TEST_F(ChannelTest, closesWhenItsSocketCannotBeWatched) {
    struct Unwatchable : qavso::InetStreamSocket {
        Unwatchable() : InetStreamSocket(open("/dev/null", O_RDONLY | O_CLOEXEC)) {}
        int read(void*, size_t) override { return qavso::SocketStatus::WOULD_BLOCK; }
    };
    d_channel =
        std::make_unique<Channel>(std::make_unique<Unwatchable>(), Channel::Settings{&d_eventManager, &d_factory});
    EXPECT_EQ(read(1).get(), std::to_string(Channel::RESULT_CLOSED));
}

TEST_F(ChannelTest, mayBeReleasedInItsOwnCallback) {
    std::promise<std::unique_ptr<qavso::StreamSocket>> released;
    // Needs exactly 2 of the 5 bytes, so the other 3 are still in the socket that the callback
    // releases.
    ASSERT_EQ(d_channel->readNeeded(
                  2, [&](int, int*, int*, const qenbb::Blob&) { released.set_value(d_channel->release()); }),
              0);
    // Queued before the data comes, so it is waiting when the release ends it.
    auto next = read(1);
    send("abcde");
    const auto socket = released.get_future().get();
    EXPECT_EQ(next.get(), std::to_string(Channel::RESULT_CLOSED));
    EXPECT_EQ(d_eventManager.disable(), 0);
    EXPECT_EQ(d_eventManager.numEvents(), 0);
    char rest[10];
    EXPECT_EQ(socket->read(rest, sizeof rest), 3);
}

TEST_F(ChannelTest, leavesTheThreadToOthersWhileItsPeerFloods) {
    // This request never finishes by itself: it consumes everything and asks for 1 more byte each
    // time.
    ASSERT_EQ(d_channel->read(1,
                              [](int, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                  *numConsumed = data.length();
                                  *numNeeded = 1;
                              }),
              0);
    std::thread flood([&] {
        const std::string bytes(1 << 16, 'x');
        // Ends when the channel closes its end and the write fails.
        while (d_peer->write(bytes.data(), bytes.size()) > 0) {
        }
    });
    std::promise<void> hasRun;
    while (d_channel->numBytesRead() < 1 << 16) std::this_thread::yield();
    // Gets its turn only if serveReads gives up the thread between its rounds, although the peer
    // keeps sending.
    d_eventManager.execute([&] { hasRun.set_value(); });
    EXPECT_EQ(hasRun.get_future().wait_for(std::chrono::seconds(10)), std::future_status::ready);
    d_channel->close();
    flood.join();
}

TEST_F(ChannelTest, mayBeDestroyedInItsOwnCallback) {
    std::promise<int> ended;
    ASSERT_EQ(d_channel->read(1,
                              [&](int result, int*, int* numNeeded, const qenbb::Blob&) {
                                  if (result != 0) return ended.set_value(result);
                                  // Destroys the channel and then asks for more. The destructor
                                  // has raised the count of cancels, so the request is called once
                                  // more, with RESULT_CANCELED.
                                  d_channel.reset();
                                  *numNeeded = 1;
                              }),
              0);
    send("x");
    EXPECT_EQ(ended.get_future().get(), Channel::RESULT_CANCELED);
    char byte;
    // No byte and no waiting: the channel's end is closed.
    EXPECT_LE(d_peer->read(&byte, 1), 0);
}

// A disabled manager would not run the job that normally holds the socket, so the destructor has
// to close it on the calling thread.
TEST_F(ChannelTest, closesItsSocketAlsoWithoutADispatcher) {
    EXPECT_EQ(d_eventManager.disable(), 0);
    d_channel.reset();
    char byte;
    EXPECT_LE(d_peer->read(&byte, 1), 0);
}
