/*
 * Tests the pool over real socket pairs and loopback connections. A Peer holds the far end of a
 * channel, and the fixture puts an adapter around each channel at its CHANNEL_UP, records events
 * by source id and lets a test wait for them. Since callbacks run on the pool's threads, the
 * fixture's records are shared under its mutex, and latches order the steps of a test. Sockets
 * with hooks and allocations that fail on demand bring about states that a plain connection seldom
 * reaches. Expected numbers such as -2 or -5 are the literal results of the functions.
 */
#include "qavmt_channelpool.h"

#include <gtest/gtest.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <future>
#include <mutex>
#include <numeric>
#include <thread>

#include "qavmt_channelpoolchannel.h"
#include "qavso_hostresolver.h"
#include "qavso_inetstreamsocket.h"
#include "qenbb_blobutil.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qor_testfailingnew.h"
#include "qormt_afterunlocking.h"
#include "qormt_latch.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavmt {
namespace {

using qavso::SocketImpUtil;
using qormt::Latch;
using Events = std::vector<int>;

// The factory is never destroyed, so a blob that lives on still has it. Its buffers hold 1000
// bytes, so a text of 3000 is spread over several.
qenbb::Blob blobOf(std::string_view text) {
    static auto* const factory = new qenbb::PooledBlobBufferFactory(1000);
    qenbb::Blob blob(factory);
    qenbb::BlobUtil::append(&blob, text.data(), 0, static_cast<int>(text.size()));
    return blob;
}

constexpr auto textOf = qenbb::BlobUtil::bytesOf;

// The other end of a channel.
struct Peer {
    ~Peer() { close(); }
    // Keeps one end of the pair and returns the other, which the caller has to hand to a socket
    // object. Meant for one call per peer, as a second would overwrite the kept descriptor.
    int connect() {
        int pair[2];
        EXPECT_EQ(SocketImpUtil::socketPair(pair, SOCK_STREAM), 0);
        socket = pair[0];
        return pair[1];
    }
    void close() {
        // The exchange leaves -1 behind, so that the destructor does nothing after an explicit
        // close().
        if (socket != -1) SocketImpUtil::close(std::exchange(socket, -1));
    }
    void reset() {
        // Lingering switched on with a time of 0 makes close() reset a TCP connection instead of
        // ending it in an orderly way.
        const linger atOnce{1, 0};
        setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
        close();
    }
    void send(std::string_view text) const {
        // A write may take just a part, so the rest is sent until nothing is left.
        while (!text.empty()) {
            const int length = SocketImpUtil::write(socket, text.data(), text.size());
            ASSERT_GT(length, 0);
            text.remove_prefix(length);
        }
    }
    std::string receive(size_t length) const {
        std::string text(length, '\0');
        for (size_t received = 0; received < length;) {
            const int count = SocketImpUtil::read(text.data() + received, socket, length - received);
            // The end of the connection or an error cuts the text short. Tests rely on this: an
            // empty result for one wanted byte means that the channel's end is closed.
            if (count <= 0) return text.substr(0, received);
            received += count;
        }
        return text;
    }
    int socket = -1;
};

// Holds bytes back in memory of its own, as TLS does: nothing makes its descriptor readable for them.
class BufferingSocket : public qavso::InetStreamSocket {
public:
    BufferingSocket(int handle, std::string held) : InetStreamSocket(handle), d_held(std::move(held)) {}

    bool hasOwnBuffer() const override { return true; }
    // Hands out at most 10 held bytes per call, so 1000 of them take 100 calls. Once they are
    // gone, it reads from the descriptor like its base.
    int readv(const qavso::MutableBuffer* buffers, int count) override {
        if (d_held.empty()) return InetStreamSocket::readv(buffers, count);
        const size_t length =
            qavso::IoVecUtil::scatter(buffers, count, d_held.data(), std::min<size_t>(d_held.size(), 10));
        d_held.erase(0, length);
        return static_cast<int>(length);
    }

private:
    std::string d_held;
};

// A test's hand between a channel and its socket. Where a hook gives a result, the socket isn't asked.
struct HookedSocket : qavso::InetStreamSocket {
    using Hook = std::function<std::optional<int>(size_t length)>;

    // A null hook is allowed and leaves that direction to the real socket.
    HookedSocket(int handle, Hook readHook, Hook writeHook)
        : InetStreamSocket(handle), onRead(readHook), onWrite(writeHook) {}
    int readv(const qavso::MutableBuffer* buffers, int count) override {
        // The hook learns how many bytes the call could move at most, and runs on whichever thread
        // makes the call.
        const auto result = onRead ? onRead(qavso::IoVecUtil::length(buffers, count)) : std::nullopt;
        return result ? *result : InetStreamSocket::readv(buffers, count);
    }
    int writev(const qavso::ConstBuffer* buffers, int count) override {
        const auto result = onWrite ? onWrite(qavso::IoVecUtil::length(buffers, count)) : std::nullopt;
        return result ? *result : InetStreamSocket::writev(buffers, count);
    }

    const Hook onRead, onWrite;
};

// Each import gets the next source id, and waitFor() and events() look at the newest one. A test
// that lets the pool connect or listen sets d_lastSourceId itself.
class ChannelPools : public testing::Test {
protected:
    // The size of 4032 is also that of d_buffers, and collectWhatAReadNeeds picks its pieces
    // around it. The limit of 3 is what haveALimit fills. Tests compare whole lists of events,
    // which timeouts of reads would disturb.
    static ChannelPoolConfiguration settings() {
        ChannelPoolConfiguration configuration;
        configuration.maxIncomingMessageSize = 4032;
        configuration.readTimeout = 0;
        configuration.maxConnections = 3;
        return configuration;
    }

    explicit ChannelPools(const ChannelPoolConfiguration& configuration = settings())
        : d_configuration(configuration) {}

    void SetUp() override { ASSERT_EQ(d_pool.start(), 0); }
    void TearDown() override {
        // A test may have stopped the pool already; stopping it again gives 0 too.
        EXPECT_EQ(d_pool.stop(), 0);
        // The adapters hold channels, which must not outlive the pool. As d_pool is declared last
        // it is destroyed before d_channels, so the map has to be emptied by hand.
        d_channels.clear();
    }

    std::shared_ptr<ChannelPoolChannel> open(Peer* peer, bool allowHalfOpen = false) {
        return import(std::make_unique<qavso::InetStreamSocket>(peer->connect()), allowHalfOpen);
    }
    std::shared_ptr<ChannelPoolChannel> import(std::unique_ptr<qavso::StreamSocket> socket, bool allowHalfOpen = false,
                                               bool alwaysEnqueue = false) {
        // Reading is off at first; a test's first read turns it on, which shows as
        // AUTO_READ_ENABLED.
        EXPECT_EQ(d_pool.import(&socket, ++d_lastSourceId, false, allowHalfOpen, alwaysEnqueue), 0);
        // The adapter is made when this event arrives, so before it there would be nothing to
        // return.
        waitFor(ChannelEvents::CHANNEL_UP);
        std::unique_lock lock(d_mutex);
        return d_channels[d_lastSourceId];
    }

    // Until the newest channel has this event.
    void waitFor(int event) {
        std::unique_lock lock(d_mutex);
        // Looks through all events so far, so one that came before the call counts as well and
        // can't be missed.
        d_changed.wait(lock, [&] {
            const Events& events = d_events[d_lastSourceId];
            return std::find(events.begin(), events.end(), event) != events.end();
        });
    }
    Events events() {
        std::unique_lock lock(d_mutex);
        return d_events[d_lastSourceId];
    }

    void onEvent(Channel& channel, int event) {
        const std::unique_lock lock(d_mutex);
        // By reference, so that CHANNEL_UP fills the place in the map. This happens before the
        // event is recorded, and whoever waits for the event finds the adapter.
        auto& adapter = d_channels[channel.settings().sourceId];
        if (event == ChannelEvents::CHANNEL_UP) {
            adapter = std::make_shared<ChannelPoolChannel>(channel.shared_from_this());
        }
        d_events[channel.settings().sourceId].push_back(event);
        d_changed.notify_all();
    }
    void onData(Channel& channel, qenbb::Blob* data) {
        std::unique_lock lock(d_mutex);
        // A copy of the pointer, so that the adapter stays alive without the lock. The lock is
        // released because the adapter runs a test's read callbacks, which may use the fixture
        // themselves.
        const auto adapter = d_channels[channel.settings().sourceId];
        lock.unlock();
        adapter->onData(data);
    }
    void onPoolEvent(int event, int, int, bool isLast) {
        const std::unique_lock lock(d_mutex);
        // The sign carries isLast: two failures with more attempts to come and a final one are
        // recorded as E, E, -E.
        d_poolEvents.push_back(isLast ? -event : event);
        d_changed.notify_all();
    }

    std::mutex d_mutex;
    std::condition_variable d_changed;
    int d_lastSourceId = 0;
    std::map<int, Events> d_events;
    std::map<int, std::shared_ptr<ChannelPoolChannel>> d_channels;
    Events d_poolEvents;
    qenbb::PooledBlobBufferFactory d_buffers{4032};
    const ChannelPoolConfiguration d_configuration;
    // The last member, so that it is constructed after everything its callbacks use, and destroyed
    // before it.
    ChannelPool d_pool{d_configuration, &d_buffers, [this](Channel& channel, int event) { onEvent(channel, event); },
                       [this](Channel& channel, qenbb::Blob* data) { onData(channel, data); },
                       [this](int event, int sourceId, int errorCode, bool isLast) {
                           onPoolEvent(event, sourceId, errorCode, isLast);
                       }};
};

TEST_F(ChannelPools, collectWhatAReadNeeds) {
    Peer peer;
    const auto channel = open(&peer);
    std::string sent(10'000'000, '\0');
    // The pattern repeats after 1280 bytes, which doesn't divide 4032, so a lost or misplaced
    // buffer would show.
    for (size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<char>(i * 7 / 5);
    // Single bytes, then one less than a buffer, exactly a buffer, one more, and many buffers at
    // once.
    const struct {
        size_t piece, total;
    } cases[] = {{1, 5000}, {4031, sent.size()}, {4032, sent.size()}, {4033, sent.size()}, {200'000, sent.size()}};
    for (const auto& c : cases) {
        Latch isThere(1);
        int numCalls = 0;
        const auto callback = [&](int result, int* numConsumed, int*, const qenbb::Blob& data) {
            EXPECT_EQ(result, AsyncChannel::RESULT_SUCCESS);
            // Not EXPECT_EQ, which would print up to 10 million bytes on a failure.
            EXPECT_TRUE(textOf(data) == sent.substr(0, c.total)) << c.piece;
            *numConsumed = data.length();
            // The callback must come once, when all the bytes are there, however many pieces they
            // came in. Reading the count after the wait is in order, because the latch comes
            // behind the increment.
            ++numCalls;
            isThere.arrive();
        };
        EXPECT_EQ(channel->read(static_cast<int>(c.total), callback), 0);
        for (size_t offset = 0; offset < c.total; offset += c.piece) {
            peer.send(std::string_view(sent).substr(offset, std::min(c.piece, c.total - offset)));
        }
        isThere.wait();
        EXPECT_EQ(numCalls, 1);
    }
}

TEST_F(ChannelPools, serveReadsOneAfterTheOther) {
    Peer peer;
    const auto channel = open(&peer);
    std::string calls;
    Latch areServed(2), isLast(1);
    const auto take = [&](int length, Latch* latch) {
        return [&calls, length, latch](int, int* numConsumed, int*, const qenbb::Blob& data) {
            calls += textOf(data) + '|';
            *numConsumed = length;
            latch->arrive();
        };
    };
    // A callback sees everything that is there, not just what it asked for. Of 15 bytes the first
    // takes 4 and leaves 11; the second takes 8 and leaves "DEF", which serves the read of 3 below
    // without another send.
    EXPECT_EQ(channel->read(4, take(4, &areServed)), 0);
    EXPECT_EQ(channel->read(8, take(8, &areServed)), 0);
    peer.send("123456789ABCDEF");
    areServed.wait();
    EXPECT_EQ(channel->read(3, take(3, &isLast)), 0);  // is there already
    isLast.wait();
    EXPECT_EQ(calls, "123456789ABCDEF|56789ABCDEF|DEF|");

    // A request that stays, and takes more or less than there is.
    calls.clear();
    Latch isDone(1);
    int round = 0;
    EXPECT_EQ(channel->read(1,
                            [&](int, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                calls += textOf(data) + '|';
                                // Round 0 sees "abc", takes nothing and asks for 6, which "def"
                                // completes. Round 1 takes 2 of the 6 and asks for 4, which are
                                // there already. Round 2 claims 100 of the 4, which counts as all,
                                // and needs no more, so the request ends.
                                static constexpr int CONSUMED[] = {-1, 2, 100}, NEEDED[] = {6, 4, 0};
                                *numConsumed = CONSUMED[round];
                                *numNeeded = NEEDED[round];
                                // Sent from within the callback, so that these bytes can't be part
                                // of the first call.
                                if (round == 0) peer.send("def");
                                if (++round == 3) isDone.arrive();
                            }),
              0);
    peer.send("abc");
    isDone.wait();
    EXPECT_EQ(calls, "abc|abcdef|cdef|");
}

TEST_F(ChannelPools, keepWhatNobodyTook) {
    Peer peer;
    const auto channel = open(&peer);
    const std::string sent(1'000'000, 'x');
    for (int round = 0; round < 3; ++round) {
        Latch isThere(1);
        // The callback leaves numConsumed as it was given, so nothing is taken.
        EXPECT_EQ(channel->read(1'000'000,
                                [&](int, int*, int*, const qenbb::Blob& data) {
                                    EXPECT_TRUE(textOf(data) == sent);
                                    isThere.arrive();
                                }),
                  0);
        // Sent once; rounds 1 and 2 must be served from what round 0 left behind.
        if (round == 0) peer.send(sent);
        isThere.wait();
    }
}

TEST_F(ChannelPools, findWhatASocketHoldsBack) {
    Peer peer;
    const std::string held(1000, 'x');
    Latch isThere(1);
    // The peer sends nothing, so the descriptor never becomes readable. All 1000 bytes can come
    // only if the channel goes on reading a socket that has a buffer of its own.
    EXPECT_EQ(import(std::make_unique<BufferingSocket>(peer.connect(), held))
                  ->read(1000,
                         [&](int, int*, int*, const qenbb::Blob& data) {
                             EXPECT_EQ(textOf(data), held);
                             isThere.arrive();
                         }),
              0);
    isThere.wait();
}

TEST_F(ChannelPools, endReadsThatWait) {
    Peer peer;
    const auto channel = open(&peer);
    std::string results;
    const auto note = [&](Latch* latch) {
        return [&results, latch](int result, int*, int*, const qenbb::Blob& data) {
            // Writes the result and an exclamation mark if there was data, so "0! " is a success
            // with bytes.
            results += std::to_string(result) + (data.length() ? "! " : " ");
            if (latch) latch->arrive();
        };
    };
    Latch areOver(2), areCancelled(1), isCancelled(1);
    peer.send("x");  // not enough for the first, which holds up the second until its time is over
    EXPECT_EQ(channel->timedRead(5, qors::TimeInterval(1, 0), note(&areOver)), 0);
    EXPECT_EQ(channel->read(1,
                            [&](int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                note (&areOver)(result, numConsumed, numNeeded, data);
                                *numConsumed = 1;
                            }),
              0);
    areOver.wait();
    // This time won't come during the test, so cancelRead() has to end both reads. Waiting for the
    // second is enough, since they end in order.
    EXPECT_EQ(channel->timedRead(5, qors::TimeInterval(INT64_MAX, 0), note(nullptr)), 0);
    EXPECT_EQ(channel->read(5, note(&areCancelled)), 0);
    channel->cancelRead();
    areCancelled.wait();
    // The first timed out with 1 and no data, which let the second have the "x" with 0; then both
    // later reads were cancelled with 4.
    EXPECT_EQ(results, "1 0! 4 4 ");

    // One that is cancelled while it is served, and wants more.
    results.clear();
    EXPECT_EQ(channel->read(1,
                            [&](int result, int*, int* numNeeded, const qenbb::Blob&) {
                                results += std::to_string(result) + ' ';
                                *numNeeded = 100;
                                if (result == AsyncChannel::RESULT_CANCELED) return isCancelled.arrive();
                                // Cancels the request that is being served. Although this call
                                // asks for 100 bytes more, the request must be called once again
                                // with the cancellation, hence "0 4 ".
                                channel->cancelRead();
                            }),
              0);
    peer.send("x");
    isCancelled.wait();
    EXPECT_EQ(results, "0 4 ");

    // The "x" that nobody took is far less than 100 bytes, so this read is still waiting at
    // close(), which must drop it without a call.
    EXPECT_EQ(channel->read(100, [](int, int*, int*, const qenbb::Blob&) { ADD_FAILURE(); }), 0);
    channel->close();
    // After close() both functions refuse at once, without waiting for CHANNEL_DOWN, and each has
    // its own code.
    EXPECT_EQ(channel->read(1, note(nullptr)), -6);
    EXPECT_EQ(channel->write(blobOf("x")), -5);
    waitFor(ChannelEvents::CHANNEL_DOWN);
    EXPECT_EQ(d_pool.findChannel(channel->channel().id()), nullptr);
}

TEST_F(ChannelPools, writeWholeMessagesInOrder) {
    // Eight threads write at the same time. Each message names its writer and number, then repeats
    // the writer's letter up to a line break, so the reader can tell mixed, lost and reordered
    // bytes apart.
    constexpr int WRITERS = 8, MESSAGES = 4000;
    Peer peer;
    const auto channel = open(&peer);
    std::atomic<int> numRefused{0};
    std::atomic<int64_t> numBytes{0};
    Latch isFull(1);
    std::vector<std::thread> writers;
    for (int writer = 0; writer < WRITERS; ++writer) {
        writers.emplace_back([&, writer] {
            for (int number = 0; number < MESSAGES; ++number) {
                std::string text = std::to_string(writer) + ' ' + std::to_string(number) + ' ';
                // Every seventh message is long, so the sizes on both sides of a 1000-byte buffer
                // take turns.
                text.append(number % 7 == 0 ? 3000 : 20, 'a' + writer).append("\n");
                const qenbb::Blob message = blobOf(text);
                int rc = 0;
                // A refused message hasn't been taken in part, so the same one can be tried again
                // until the queue has room.
                while ((rc = channel->write(message)) == -2) {
                    if (++numRefused == 1) isFull.arrive();
                    std::this_thread::yield();
                }
                EXPECT_EQ(rc, 0);
                numBytes += static_cast<int64_t>(text.size());
            }
        });
    }
    std::thread reader([&] {
        // Reading begins only after a write was refused. Otherwise a quick reader might keep the
        // queue from ever filling up.
        isFull.wait();
        std::vector<int> next(WRITERS);
        std::string received;
        char buffer[1000];
        for (int numMessages = 0; numMessages < WRITERS * MESSAGES;) {
            const int count = SocketImpUtil::read(buffer, peer.socket, sizeof buffer);
            ASSERT_GT(count, 0);
            received.append(buffer, count);
            size_t start = 0;
            // Handles the complete lines and leaves the beginning of the next message for the
            // following read.
            for (size_t end = 0; (end = received.find('\n', start)) != std::string::npos; start = end + 1) {
                int writer = 0, number = 0, length = 0;
                // %n doesn't count as a conversion, so 2 is the full result. For "3 14 ddd" it
                // sets length to 5, where the letters begin.
                ASSERT_EQ(std::sscanf(received.c_str() + start, "%d %d %n", &writer, &number, &length), 2);
                ASSERT_EQ(number, next[writer]++);
                // The first character that isn't the writer's letter must be the line break;
                // anything else is a byte of another message.
                ASSERT_EQ(received.find_first_not_of(static_cast<char>('a' + writer), start + length), end);
                ++numMessages;
            }
            received.erase(0, start);
        }
    });
    for (std::thread& writer : writers) writer.join();
    reader.join();
    channel->close();
    waitFor(ChannelEvents::CHANNEL_DOWN);
    // Compared after CHANNEL_DOWN, when the counter is final.
    EXPECT_EQ(channel->channel().numBytesWritten(), numBytes);
    Events marks;
    std::ranges::copy_if(events(), std::back_inserter(marks), [](int event) {
        return event == ChannelEvents::SEND_BUFFER_FULL || event == ChannelEvents::WRITE_QUEUE_LOWWATER;
    });
    EXPECT_FALSE(marks.empty());
    // The marks must take turns, beginning with the full buffer: even places are SEND_BUFFER_FULL,
    // odd ones WRITE_QUEUE_LOWWATER. Two of a kind in a row would mean a missed or repeated event.
    for (size_t i = 0; i < marks.size(); ++i) {
        EXPECT_EQ(marks[i], i % 2 ? ChannelEvents::WRITE_QUEUE_LOWWATER : ChannelEvents::SEND_BUFFER_FULL);
    }
}

TEST_F(ChannelPools, tellWhatOfTheirOutputHasArrived) {
    Peer peer;
    const auto adapter = open(&peer);
    const Channel& channel = adapter->channel();
    const auto write = [&](Loss loss) { EXPECT_EQ(adapter->writeFramed({blobOf("x"), loss}, INT_MAX), 0); };
    const auto hasArrived = [&](Loss loss) {
        // Takes the place anew in each call, so the answer is about the output up to this moment.
        Channel::Place end = channel.outputEnd(loss);
        return channel.hasArrived(&end);
    };
    // Nothing has been written yet, so nothing is missing.
    EXPECT_TRUE(hasArrived(Loss::HARMLESS));
    write(Loss::FINAL);
    while (!hasArrived(Loss::FINAL)) std::this_thread::yield();

    // The socket has bytes of its own to send, such as an alert, and more than the peer's system takes.
    const std::string own(300'000, 'x');
    // Written past the channel, straight to its socket, while the peer doesn't read. A refusal
    // counts as 0 bytes and is tried again, until the system has taken all 300,000 and later
    // messages wait behind them.
    for (size_t numSent = 0; numSent < own.size();) {
        numSent += std::max(channel.socket().write(own.data(), own.size() - numSent), 0);
    }
    write(Loss::UNNOTICED);
    // The last message was of another kind, so it doesn't move the end that is asked for here. In
    // the same way, a HARMLESS message leaves the FINAL answer as it was.
    EXPECT_TRUE(hasArrived(Loss::HARMLESS));
    write(Loss::HARMLESS);
    EXPECT_FALSE(hasArrived(Loss::HARMLESS));
    EXPECT_TRUE(hasArrived(Loss::FINAL));
    // Remembered before the next message, so that it marks the end of the HARMLESS one.
    Channel::Place end = channel.outputEnd(Loss::HARMLESS);
    write(Loss::FINAL);
    EXPECT_FALSE(hasArrived(Loss::FINAL));
    // The socket's own bytes and four messages of one byte each.
    EXPECT_EQ(peer.receive(own.size() + 4).size(), own.size() + 4);
    while (!channel.hasArrived(&end) || !hasArrived(Loss::FINAL)) std::this_thread::yield();
}

// A peer can't decrypt the beginning of a record.
TEST_F(ChannelPools, countEncryptedOutputAsArrivedOnlyWithWhatLeftTogetherWithIt) {
    for (const bool isEncrypted : {false, true}) {
        Peer peer;
        const int handle = peer.connect();
        // A BufferingSocket with nothing held serves as the encrypted one: what counts here is
        // that it reports a buffer of its own.
        const auto adapter = import(isEncrypted ? std::make_unique<BufferingSocket>(handle, "")
                                                : std::make_unique<qavso::InetStreamSocket>(handle),
                                    false, true);
        const Channel& channel = adapter->channel();
        Latch isWritten(1);
        // Holds up the channel's thread. As this channel always enqueues, both messages are in the
        // queue when the thread goes on, and can leave together.
        adapter->channel().execute([&] { isWritten.wait(); });
        EXPECT_EQ(adapter->write(blobOf("x"), INT_MAX), 0);
        // Taken between the two writes, so it marks the end of the "x" alone.
        Channel::Place end = channel.outputEnd(Loss::UNNOTICED);
        EXPECT_EQ(adapter->write(qenbb::BlobUtil::copyOf(std::string(1'000'000, 'y')), INT_MAX), 0);
        isWritten.arrive();

        // Bytes sent, less those the peer's system hasn't acknowledged. From 1 on, the "x" itself
        // is certain to have arrived.
        const auto numArrived = [&] {  // the peer's system takes a part
            const int64_t numSent = channel.socket().numBytesSent();
            int numUnacknowledged = 0;
            EXPECT_EQ(SocketImpUtil::getNumBytesUnacknowledged(&numUnacknowledged, handle), 0);
            return numSent - numUnacknowledged;
        };
        while (!channel.isSent(&end) || numArrived() < 1) std::this_thread::yield();
        // The peer hasn't read yet, so a good part of the million bytes is still on its way. Plain
        // output counts as arrived with its own byte; encrypted output has to wait for the rest
        // that left with it.
        EXPECT_EQ(channel.hasArrived(&end), !isEncrypted);
        EXPECT_EQ(peer.receive(1'000'001).size(), 1'000'001u);
        while (!channel.hasArrived(&end)) std::this_thread::yield();
    }
}

// Whether an allocation of the call has failed, which may have been the first, the second, and so on.
template <class Call>
bool failsAt(int number, const Call& call) {
    // The given allocation fails for as long as this object lives. Calling with 1, 2, 3 and so on
    // until false comes back therefore walks through each allocation of the call.
    const qor::FailingNew failing(number);
    try {
        call();
    } catch (const std::bad_alloc&) {
    }
    // Asked of the object rather than concluded from an exception, since the call may have dealt
    // with the failure itself.
    return failing.hasFailed();
}

TEST_F(ChannelPools, sendWhatTheyTookAndNoMoreWhereMemoryRunsOut) {
    // A write straight to the socket, one while an AfterUnlocking exists, and one that also has to
    // go through the queue.
    const struct { bool isUnderLocks, isQueued; } cases[] = {{false, false}, {true, false}, {true, true}};
    for (const auto& c : cases) {
        Peer peer;
        const auto channel = import(std::make_unique<qavso::InetStreamSocket>(peer.connect()), false, c.isQueued);
        for (int i = 0; i < 2; ++i) {  // gives both lists of the thread's jobs room
            Latch hasRun(1);
            channel->channel().execute([&] { hasRun.arrive(); });
            hasRun.wait();
        }
        Latch mayGoOn(1);
        // Keeps the queue from being emptied while allocations fail, so that all the messages pile
        // up in it.
        if (c.isQueued) channel->channel().execute([&] { mayGoOn.wait(); });

        const std::string text(5000, 'x');
        const qenbb::Blob payload = blobOf(text);
        std::string expected;
        const auto failsToWrite = [&](int number) {
            // The number of the failing allocation opens the message, so the peer's text shows
            // which attempts got through.
            const std::string header = std::to_string(number);
            bool isTaken = false;
            const bool hasFailed = failsAt(number, [&] {
                // Ends inside the call, so what it has put off is run while the allocation can
                // still fail.
                std::optional<qormt::AfterUnlocking> afterUnlocking;
                if (c.isUnderLocks) afterUnlocking.emplace();
                isTaken = channel->writeFramed({header, payload, "end"}, INT_MAX) == 0;
            });
            // Decided by the result, not by the failure: a message may have been taken although an
            // allocation failed afterwards. If the write threw, isTaken is still false and none of
            // its bytes may arrive.
            if (isTaken) expected += header + text + "end";
            return hasFailed;
        };
        // No call makes that many allocations, so this one must go through undisturbed.
        EXPECT_FALSE(failsToWrite(INT_MAX));
        for (int number = 1; failsToWrite(number);) ++number;
        mayGoOn.arrive();
        // Compares the whole stream, so a lost message and a piece of a refused one both show.
        EXPECT_TRUE(peer.receive(expected.size()) == expected);
    }
}

TEST_F(ChannelPools, endAConnectionWhoseThreadCantBeCalled) {
    const std::function<void(Channel&)> calls[] = {[](Channel& channel) { (void)channel.write(blobOf("x")); },
                                                   [](Channel& channel) { channel.shutdown(Channel::BOTH); }};
    for (const auto& call : calls) {
        Peer peer;
        // The socket never accepts a byte, so a write can't finish on the caller's thread and
        // needs the channel's.
        const auto block = [](size_t) { return qavso::SocketStatus::WOULD_BLOCK; };
        const auto adapter = import(std::make_unique<HookedSocket>(peer.connect(), nullptr, block));
        Channel& channel = adapter->channel();
        EXPECT_EQ(adapter->read(1, [](auto&&...) {}), 0);
        // The jobs that import and read have caused are over by then, and what fills the list
        // below is the test's own.
        waitFor(ChannelEvents::AUTO_READ_ENABLED);

        Latch isHeld(1), mayGoOn(1);
        channel.execute([&] {
            isHeld.arrive();
            mayGoOn.wait();
        });
        isHeld.wait();
        // With the thread held, each success adds a job that needed no memory. The first failure
        // shows that the list is full, and that the next call to the thread must allocate.
        while (!failsAt(1, [&] { channel.execute([] {}); })) {  // until its list of jobs needs more room
        }
        // Repeats the call with each of its allocations failing in turn. Although the thread may
        // not have been told, the channel must still come to its end once it runs again.
        for (int number = 1; failsAt(number, [&] { call(channel); });) ++number;
        mayGoOn.arrive();
        waitFor(ChannelEvents::CHANNEL_DOWN);
    }
}

TEST_F(ChannelPools, surviveAPeerThatResets) {
    Peer peer;
    const auto channel = open(&peer);
    EXPECT_EQ(channel->read(1, [](int, int*, int*, const qenbb::Blob&) {}), 0);
    Latch areWriting(4);
    std::vector<std::thread> writers;
    for (int writer = 0; writer < 4; ++writer) {
        writers.emplace_back([&] {
            const qenbb::Blob message = blobOf("message");
            EXPECT_EQ(channel->write(message), 0);
            // Four writers arrive here, and the test's own thread waits for them before it resets
            // the connection.
            areWriting.arriveAndWait();  // the queue has room for the first messages only while nobody floods it
            int rc = 0;
            while (rc == 0 || rc == -2) rc = channel->write(message);
            EXPECT_TRUE(rc == -3 || rc == -5) << rc;  // the first where this very write has failed
            EXPECT_EQ(channel->write(message), -5);
        });
    }
    areWriting.wait();
    peer.reset();
    for (std::thread& writer : writers) writer.join();
    waitFor(ChannelEvents::CHANNEL_DOWN);
    // After stop() no further event can come, so the count of one CHANNEL_DOWN at the very end is
    // final.
    EXPECT_EQ(d_pool.stop(), 0);
    EXPECT_EQ(std::ranges::count(events(), ChannelEvents::CHANNEL_DOWN), 1);
    EXPECT_EQ(events().back(), ChannelEvents::CHANNEL_DOWN);
}

TEST_F(ChannelPools, sendABurstBeforeTheEnd) {
    Peer peer;
    const auto channel = open(&peer);
    std::string expected;
    for (int i = 0; i < 100; ++i) {
        expected += std::to_string(i);
        EXPECT_EQ(channel->write(blobOf(std::to_string(i))), 0);
    }
    // Without half-open connections this closes at once, yet the 190 digits of the 100 small
    // writes must all reach the peer.
    channel->close();
    EXPECT_EQ(peer.receive(expected.size()), expected);
    waitFor(ChannelEvents::CHANNEL_DOWN);
}

TEST_F(ChannelPools, receiveABurstBeforeTheEndThatAWriteNotices) {
    Peer peer;
    const auto channel = open(&peer);
    const std::string sent(100'000, 'x');
    peer.send(sent);
    // The peer is gone before the channel reads, so the answers below run into an error while
    // received bytes are still waiting.
    peer.close();
    std::string received;
    const auto answer = [&](int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
        if (result != AsyncChannel::RESULT_SUCCESS) return;  // the end of the pool cancels it
        // Takes what is there and asks for 1 more byte, so the request stays until the end.
        received += textOf(data);
        *numConsumed = data.length();
        *numNeeded = 1;
        (void)channel->write(blobOf("answer"));
    };
    EXPECT_EQ(channel->read(1, answer), 0);
    waitFor(ChannelEvents::CHANNEL_DOWN);
    // The failed writes must not cost any of the 100,000 bytes that came before the end.
    EXPECT_EQ(received.size(), sent.size());
}

TEST_F(ChannelPools, stopBehindAWriteThatIsOnItsWay) {
    Peer peer;
    Latch isWriting(1), mayGoOn(1);
    const auto holdFirst = [&, isFirst = true](size_t) mutable {
        // Holds only the first write inside the socket's call, on the writer's own thread; later
        // ones pass.
        if (std::exchange(isFirst, false)) {
            isWriting.arrive();
            mayGoOn.wait();
        }
        return std::nullopt;
    };
    const auto channel = import(std::make_unique<HookedSocket>(peer.connect(), nullptr, holdFirst));
    std::thread writer([&] { EXPECT_EQ(channel->write(blobOf("first ")), 0); });
    isWriting.wait();
    // Returns at once although the first write is stuck, so this message has to wait in the queue.
    EXPECT_EQ(channel->write(blobOf("second")), 0);

    auto stopped = std::async(std::launch::async, [&] { return d_pool.stop(); });
    // stop() must not overtake the write that is under way; that it is still waiting after 20 ms
    // shows this.
    EXPECT_EQ(stopped.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    mayGoOn.arrive();
    EXPECT_EQ(stopped.get(), 0);
    writer.join();
    // No MESSAGE_DISCARDED among them: both messages of 6 bytes left before the end, which makes
    // the 12 below.
    EXPECT_EQ(events(), (Events{ChannelEvents::CHANNEL_UP, ChannelEvents::CHANNEL_DOWN}));
    EXPECT_EQ(d_pool.bytesWrittenTotal(), 12);
    EXPECT_EQ(peer.receive(12), "first second");
}

TEST_F(ChannelPools, repeatWhatASignalInterrupts) {
    Peer peer;
    const auto interruptEveryOther = [count = 0](size_t) mutable {
        // The first call is interrupted, the second goes through, and so on. Reading and writing
        // each get a copy of the lambda and count separately, so both directions begin with an
        // interruption.
        return ++count % 2 ? std::optional<int>(qavso::SocketStatus::INTERRUPTED) : std::nullopt;
    };
    const auto channel =
        import(std::make_unique<HookedSocket>(peer.connect(), interruptEveryOther, interruptEveryOther));
    EXPECT_EQ(channel->read(4, [&](int, int*, int*, const qenbb::Blob& data) { EXPECT_EQ(channel->write(data), 0); }),
              0);
    peer.send("ping");
    EXPECT_EQ(peer.receive(4), "ping");
}

TEST_F(ChannelPools, leaveAllWritingToTheirThreadWhereAsked) {
    Peer peer;
    // Keeps the id of the thread that will call write(), so the hook can tell that the socket is
    // written to by another.
    const auto checkThread = [caller = std::this_thread::get_id()](size_t) {
        EXPECT_NE(std::this_thread::get_id(), caller);
        return std::nullopt;
    };
    const auto channel = import(std::make_unique<HookedSocket>(peer.connect(), nullptr, checkThread), false, true);
    EXPECT_EQ(channel->write(blobOf("x")), 0);
    EXPECT_EQ(peer.receive(1), "x");
}

TEST_F(ChannelPools, refuseWritesAboveTheMarks) {
    using enum ChannelEvents::Enum;
    Peer peer;
    const auto channel = open(&peer);
    const int id = channel->channel().id();
    // A small send buffer, so that most of the 4 MiB message stays in the queue.
    ASSERT_EQ(channel->setSocketOption(SO_SNDBUF, SOL_SOCKET, 4096), 0);
    const qenbb::Blob message = blobOf(std::string(4 << 20, 'x')), byte = blobOf("y");
    EXPECT_EQ(channel->write(qenbb::Blob()), 0);
    // Accepted even with a mark of 0, because the queue was empty.
    EXPECT_EQ(channel->write(message, 0), 0);  // what counts is the queue before it
    EXPECT_EQ(channel->write(byte), -2);
    // Both marks are exceeded now. The one given with the call decides, with -4, where the
    // channel's own gives -2.
    EXPECT_EQ(channel->write(byte, 1 << 20), -4);
    waitFor(SEND_BUFFER_FULL);
    // The peer reads nothing. Raising the low mark to 5 MiB above a queue of about 4 is enough to
    // bring the low-water event.
    EXPECT_EQ(d_pool.setWriteQueueWatermarks(id, 5 << 20, 6 << 20), 0);
    waitFor(WRITE_QUEUE_LOWWATER);
    EXPECT_EQ(events(), (Events{CHANNEL_UP, SEND_BUFFER_FULL, WRITE_QUEUE_LOWWATER}));
    EXPECT_EQ(channel->write(byte), 0);
    // Refused bytes count as requested too: three writes of one byte, though just one was taken.
    EXPECT_EQ(channel->channel().numBytesRequestedToBeWritten(), message.length() + 3);
    EXPECT_GT(channel->channel().recordedMaxWriteQueueSize(), 1 << 20);

    channel->close();  // without halves, at once
    waitFor(CHANNEL_DOWN);
    // What is left in the queue is dropped, which MESSAGE_DISCARDED reports before the end.
    EXPECT_EQ(events(), (Events{CHANNEL_UP, SEND_BUFFER_FULL, WRITE_QUEUE_LOWWATER, MESSAGE_DISCARDED, CHANNEL_DOWN}));
}

TEST_F(ChannelPools, sendEverythingBeforeAGracefulEnd) {
    using enum ChannelEvents::Enum;
    Peer peer;
    const auto channel = open(&peer, true);
    ASSERT_EQ(channel->setSocketOption(SO_SNDBUF, SOL_SOCKET, 65536), 0);
    const std::string text(2 << 20, 'x');
    EXPECT_EQ(channel->write(blobOf(text)), 0);
    // With half-open connections allowed, reading ends first and new writes get -3, while the 2
    // MiB in the queue are still sent. CHANNEL_WRITE_CLOSED follows when they are out.
    channel->close();
    waitFor(CHANNEL_READ_CLOSED);
    EXPECT_EQ(channel->write(blobOf("late")), -3);
    EXPECT_EQ(peer.receive(text.size()).size(), text.size());
    waitFor(CHANNEL_DOWN);
    EXPECT_EQ(events(), (Events{CHANNEL_UP, CHANNEL_READ_CLOSED, CHANNEL_WRITE_CLOSED, CHANNEL_DOWN}));
}

TEST_F(ChannelPools, serveOthersWhileOnePeerFloods) {
    Peer flooding, quiet;
    EXPECT_EQ(open(&flooding)->read(1,
                                    [](int, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                        *numConsumed = data.length();
                                        *numNeeded = 1;
                                    }),
              0);
    // Writes without a pause until the connection is closed, so the first channel always has
    // something to read.
    std::thread flood([&] {
        const std::string text(1'000'000, 'x');
        while (SocketImpUtil::write(flooding.socket, text.data(), text.size()) > 0) {
        }
    });
    // The pool has a single thread here, so this channel shares it with the flooded one. Each ping
    // can be answered only if the thread leaves the flood in between.
    const auto channel = open(&quiet);
    EXPECT_EQ(channel->read(1,
                            [&](int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
                                // stop() cancels the read, and that call must not write.
                                if (result != AsyncChannel::RESULT_SUCCESS) return;
                                EXPECT_EQ(channel->write(data), 0);
                                *numConsumed = data.length();
                                *numNeeded = 1;
                            }),
              0);
    for (int i = 0; i < 100; ++i) {
        quiet.send("ping");
        EXPECT_EQ(quiet.receive(4), "ping");
    }
    EXPECT_EQ(d_pool.stop(), 0);
    d_channels.clear();  // the last owners of the sockets, which close them
    flood.join();
}

TEST_F(ChannelPools, closeHalvesSeparatelyWhereAllowed) {
    using enum ChannelEvents::Enum;
    Peer peer;
    auto channel = open(&peer, true);
    // Starts reading, without which the peer's end of output wouldn't be noticed.
    EXPECT_EQ(channel->read(1, [](int, int*, int*, const qenbb::Blob&) {}), 0);
    SocketImpUtil::shutdown(peer.socket, SHUT_WR);
    waitFor(CHANNEL_READ_CLOSED);
    // The peer has closed only its sending half, so the other direction still works until close().
    EXPECT_EQ(channel->write(blobOf("still")), 0);
    EXPECT_EQ(peer.receive(5), "still");
    channel->close();
    waitFor(CHANNEL_DOWN);
    EXPECT_EQ(events(),
              (Events{CHANNEL_UP, AUTO_READ_ENABLED, CHANNEL_READ_CLOSED, CHANNEL_WRITE_CLOSED, CHANNEL_DOWN}));
}

TEST_F(ChannelPools, haveALimit) {
    Peer peers[4];
    for (int i = 0; i < 3; ++i) open(&peers[i]);
    {
        std::unique_lock lock(d_mutex);
        d_changed.wait(lock, [&] { return !d_poolEvents.empty(); });
        // Exactly one event, from the third channel; the first two leave the limit unreached.
        EXPECT_EQ(d_poolEvents, Events{PoolEvents::CHANNEL_LIMIT});
    }
    std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<qavso::InetStreamSocket>(peers[3].connect());
    EXPECT_EQ(d_pool.import(&socket, 4, false), -1);
    // A refused socket stays with its owner, and is used again below.
    EXPECT_NE(socket, nullptr);
    peers[2].close();
    // The channel with source id 3 belongs to peers[2]. Its place is free when CHANNEL_DOWN
    // arrives, because the pool removes a channel before it tells the user.
    d_channels[3]->close();
    waitFor(ChannelEvents::CHANNEL_DOWN);
    EXPECT_EQ(d_pool.import(&socket, 4, false), 0);
}

TEST_F(ChannelPools, connect) {
    const auto listener = qavso::InetStreamSocketFactory().allocate();
    qavso::IPv4Address address;
    // Bound but not listening yet: the port is reserved, and connections to it are refused.
    ASSERT_EQ(listener->bind({"127.0.0.1", 0}), 0);
    ASSERT_EQ(listener->localAddress(&address), 0);

    // Nobody listens yet.
    EXPECT_EQ(d_pool.connect(qavso::Endpoint{"127.0.0.1", address.port()}, 3, std::chrono::milliseconds(1), 7), 0);
    {
        std::unique_lock lock(d_mutex);
        d_changed.wait(lock, [&] { return d_poolEvents.size() == 3; });
        // Three attempts, and the negative number marks the last. After it the source id 7 is free
        // for the next connect.
        EXPECT_EQ(d_poolEvents,
                  (Events{PoolEvents::ERROR_CONNECTING, PoolEvents::ERROR_CONNECTING, -PoolEvents::ERROR_CONNECTING}));
    }
    ASSERT_EQ(listener->listen(1), 0);
    // This channel doesn't come from import(), so waitFor() has to be told which source id to look
    // at.
    d_lastSourceId = 7;
    ConnectOptions options;
    options.serverEndpoint = address;
    options.timeout = qors::TimeInterval(10, 0);
    options.socketOptions.emplace().tcpNoDelay = true;
    options.localAddress = qavso::IPv4Address("127.0.0.1", 0);
    EXPECT_EQ(d_pool.connect(7, options), 0);
    waitFor(ChannelEvents::AUTO_READ_ENABLED);
    EXPECT_EQ(d_channels[7]->peerAddress(), address);
}

TEST_F(ChannelPools, keepTheDistanceBetweenAttempts) {
    // Names are resolved at the start of each attempt. The second comes before a clock that is due after 1.5 distances.
    static std::atomic<int> numAttempts;
    // The counter is static and outlives a run, so a repeated test has to begin at 0 again.
    numAttempts = 0;
    const auto before = qavso::HostResolver::setResolveByNameCallback([](auto* addresses, const char*, int, int*) {
        ++numAttempts;
        addresses->emplace_back("127.0.0.1", 0);
        return 0;
    });
    const auto refusing = qavso::InetStreamSocketFactory().allocate();
    qavso::IPv4Address address;
    ASSERT_EQ(refusing->bind({"127.0.0.1", 0}), 0);
    ASSERT_EQ(refusing->localAddress(&address), 0);
    ConnectOptions options;
    options.serverEndpoint = qavso::Endpoint{"server", address.port()};
    options.resolutionMode = ConnectOptions::RESOLVE_PER_ATTEMPT;
    options.numAttempts = 2;
    options.timeout = std::chrono::milliseconds(40);
    std::promise<int> numInTime;
    d_pool.execute([&] {
        EXPECT_EQ(d_pool.connect(7, options), 0);
        // The first connection can't have ended in between, since this job occupies the pool's
        // only thread; the id is therefore still taken.
        EXPECT_EQ(d_pool.connect(7, options), 1);
        // 1.5 times the distance of 40 ms. The second attempt, due after 40, must come before it.
        // The time is taken right after connect(), not when the clock is registered.
        const auto time = qors::SystemTime::nowRealtimeClock() + std::chrono::milliseconds(60);
        d_pool.execute(
            [&, time] { EXPECT_EQ(d_pool.registerClock([&] { numInTime.set_value(numAttempts); }, time, {}, 1), 0); });
    });
    EXPECT_EQ(numInTime.get_future().get(), 2);
    // Stopped before the old callback is put back, so that no thread of the pool resolves a name
    // during the change.
    EXPECT_EQ(d_pool.stop(), 0);
    qavso::HostResolver::setResolveByNameCallback(before);
}

TEST_F(ChannelPools, listen) {
    ListenOptions options;
    options.serverAddress = qavso::IPv4Address("127.0.0.1", 0);
    options.socketOptions.reuseAddress = true;
    // A million nanoseconds, so that accepting times out after 1 ms.
    options.timeout = qors::TimeInterval(0, 1'000'000);
    EXPECT_EQ(d_pool.listen(7, options), 0);
    EXPECT_EQ(d_pool.listen(7, options), 1);
    qavso::IPv4Address address;
    EXPECT_EQ(d_pool.serverAddress(&address, 7), 0);
    int value = 0;
    EXPECT_EQ(d_pool.setServerSocketOption(SO_KEEPALIVE, SOL_SOCKET, 1, 7), 0);
    EXPECT_EQ(d_pool.getServerSocketOption(&value, SOL_SOCKET, SO_KEEPALIVE, 7), 0);
    EXPECT_EQ(value, 1);
    int error = 0;
    // The flag says false and the options say true, which is refused before a socket is opened.
    // With the flag alone, the next call gets as far as the address, which is in use.
    EXPECT_EQ(d_pool.listen(address, 1, 8, false, &options.socketOptions), -11);
    EXPECT_EQ(d_pool.listen(address, 1, 8, true, nullptr, &error), -4);
    EXPECT_EQ(error, EADDRINUSE);
    {
        std::unique_lock lock(d_mutex);
        // Waits for a second event, which shows that accepting goes on after a timeout.
        d_changed.wait(lock, [&] { return d_poolEvents.size() >= 2; });
        EXPECT_EQ(d_poolEvents[1], PoolEvents::ACCEPT_TIMEOUT);
    }
    const auto client = qavso::InetStreamSocketFactory().allocate();
    ASSERT_EQ(client->connect(address), 0);
    // Accepted channels have the server's id as their source id.
    d_lastSourceId = 7;
    waitFor(ChannelEvents::AUTO_READ_ENABLED);
    const auto handles = d_pool.getHandleStatistics();
    // The listener comes first, without a channel id, then the channel that it accepted.
    ASSERT_EQ(handles.size(), 2U);
    EXPECT_EQ(std::tie(handles[0].type, handles[0].channelId, handles[0].userId),
              std::tuple(Channel::LISTENING, -1, 7));
    EXPECT_EQ(std::tie(handles[1].type, handles[1].channelId, handles[1].userId),
              std::tuple(Channel::ACCEPTED, 0x800000, 7));
    EXPECT_EQ(d_pool.close(7), 0);
    EXPECT_EQ(d_pool.close(7), -1);
    // Closing the server leaves its channels alone, so this byte must still reach the client.
    EXPECT_EQ(d_channels[7]->write(blobOf("x")), 0);
    char byte = 0;
    EXPECT_EQ(client->read(&byte, 1), 1);
}

TEST_F(ChannelPools, countBytes) {
    Peer peers[2];
    // The first round resets the total while its channel is open, the second only reads it. The
    // reset leaves -5 for the closed channels, which the first channel's end brings back to 0, so
    // the second round sees its own 5 bytes alone.
    for (const bool isReset : {true, false}) {
        const auto channel = open(&peers[isReset]);
        EXPECT_EQ(channel->write(blobOf("12345")), 0);
        EXPECT_EQ(peers[isReset].receive(5), "12345");
        EXPECT_EQ(isReset ? d_pool.bytesRequestedTotalAndReset() : d_pool.bytesRequestedTotal(), 5);
        channel->close();
        waitFor(ChannelEvents::CHANNEL_DOWN);
    }
    EXPECT_EQ(d_pool.bytesRequestedTotal(), 5);
    // This total was never reset, so it has the bytes of both rounds.
    EXPECT_EQ(d_pool.bytesWrittenTotal(), 10);
    EXPECT_EQ(d_pool.bytesReadTotal(), 0);
    EXPECT_EQ(d_pool.busyMetrics().size(), 1U);
    EXPECT_LE(d_pool.busyMetricsAverage(), 100);
}

TEST_F(ChannelPools, knowChannelsByTheirIds) {
    Peer peer;
    const auto channel = open(&peer);
    const int id = channel->channel().id();
    const qavso::ConstBuffer pieces[] = {{"ab", 2}, {"c", 1}};
    qavso::IPv4Address local, remote;
    int isSet = 0, index = -1;
    linger lingering{};
    int64_t numRead = -1, numRequested = -1, numWritten = -1, maxSize = -1, size = -1;
    // Each call runs twice, first with the channel and then without it. The order matters: options
    // are set before they are read, and shutdown() is last because it ends the channel for the
    // second pass.
    const struct {
        std::function<int()> call;
        int withoutChannel;
    } cases[] = {
        {[&] { return d_pool.writeIovecs(id, pieces, 2); }, -5},
        {[&] { return d_pool.write(id, blobOf("d")); }, -5},
        {[&] { return d_pool.enableRead(id); }, -1},
        {[&] { return d_pool.disableRead(id); }, -1},
        {[&] { return d_pool.executeInChannelThread([] {}, id); }, -1},
        {[&] { return d_pool.getLocalAddress(&local, id); }, -1},
        {[&] { return d_pool.setWriteQueueWatermarks(id, 10, std::nullopt); }, -1},
        {[&] { return d_pool.resetRecordedMaxWriteQueueSize(id); }, -1},
        {[&] { return d_pool.getPeerAddress(&remote, id); }, 1},
        {[&] { return d_pool.setSocketOption(TCP_NODELAY, IPPROTO_TCP, 1, id); }, 1},
        {[&] { return d_pool.getSocketOption(&isSet, TCP_NODELAY, IPPROTO_TCP, id); }, 1},
        {[&] {
             return d_pool.setLingerOptions({1, 5}, id);
         },
         1},
        {[&] { return d_pool.getLingerOptions(&lingering, id); }, 1},
        {[&] { return d_pool.getChannelStatistics(&numRead, &numRequested, &numWritten, id); }, 1},
        {[&] { return d_pool.getChannelWriteQueueSize(&maxSize, &size, id); }, 1},
        {[&] { return d_pool.getChannelManagerIndex(&index, id); }, 1},
        {[&] { return d_pool.shutdown(id); }, -1},
    };
    for (const auto& c : cases) EXPECT_EQ(c.call(), 0) << &c - cases;
    // The channel is closed as soon as shutdown() returns, so there is no wait for CHANNEL_DOWN.
    // Each function must now give its own code for a missing channel.
    for (const auto& c : cases) EXPECT_EQ(c.call(), c.withoutChannel) << &c - cases;
    EXPECT_EQ(peer.receive(4), "abcd");
    EXPECT_EQ(std::tie(local, remote), std::tuple(channel->localAddress(), channel->peerAddress()));
    // The second pass hasn't touched the results. Requested are 3 bytes from writeIovecs() and 1
    // from write(), which makes 4.
    EXPECT_EQ(std::tie(isSet, lingering.l_linger, numRead, numRequested, index), std::tuple(1, 5, 0, 4, 0));
}

TEST_F(ChannelPools, countIdsAfreshWhenAllChannelsAreRemoved) {
    Peer peers[3];
    EXPECT_EQ(open(&peers[0])->channel().id(), 0x800000);
    EXPECT_EQ(d_pool.shutdown(0x800000), 0);
    waitFor(ChannelEvents::CHANNEL_DOWN);
    // The id of a channel that has gone isn't given out again right away: the next one is higher
    // by 0x1000000.
    EXPECT_EQ(open(&peers[1])->channel().id(), 0x1800000);
    EXPECT_EQ(d_pool.stopAndRemoveAllChannels(), 0);
    // No CHANNEL_DOWN, since the threads had ended before the channel was closed.
    EXPECT_EQ(events(), Events{ChannelEvents::CHANNEL_UP});
    // Gives up the adapters, which still hold their channels, so that the peer sees the end of the
    // connection.
    d_channels.clear();
    EXPECT_EQ(peers[1].receive(1), "");
    ASSERT_EQ(d_pool.start(), 0);
    // The new catalog begins with the same id as the first one did.
    EXPECT_EQ(open(&peers[2])->channel().id(), 0x800000);
}

class ImpatientChannelPools : public ChannelPools {
protected:
    // Two threads, a short timeout for reads, and at least 3 bytes before data are passed on.
    ImpatientChannelPools()
        : ChannelPools({.maxThreads = 2,
                        .readTimeout = 0.002,
                        .minIncomingMessageSize = 3,
                        .threadName = {},
                        .readDataPolicy = ReadDataPolicy::ROUND_ROBIN}) {}
};

TEST_F(ImpatientChannelPools, tellOfSilenceWhileTheyRead) {
    Peer peers[2];
    const auto other = open(&peers[0]), channel = open(&peers[1]);
    // The pool gives a new channel to the thread with the fewest: the first goes to manager 0, the
    // second to manager 1.
    EXPECT_NE(&other->channel().manager(), &channel->channel().manager());
    const std::string rest(100'000, 'x');
    EXPECT_EQ(channel->read(1,
                            [&, numCalls = 0](int, int*, int* numNeeded, const qenbb::Blob& data) mutable {
                                // The single "a" is below the minimum of 3 and must not be passed
                                // on, although the read asks for just 1 byte.
                                EXPECT_GE(data.length(), 3);
                                // The first call asks for all 100,001 bytes and takes none; the
                                // second then has them and lets the request end, which turns
                                // reading off.
                                if (++numCalls == 1) *numNeeded = 1 + static_cast<int>(rest.size());
                            }),
              0);
    peers[1].send("a");
    while (std::ranges::count(events(), ChannelEvents::READ_TIMEOUT) < 3) std::this_thread::yield();
    peers[1].send(rest);
    waitFor(ChannelEvents::AUTO_READ_DISABLED);
    // Manager 1 serves this channel alone, so nothing may be registered there once reading is off.
    EXPECT_EQ(d_pool.managerNumEvents(1), 0);
}

TEST(ChannelPool, closesAChannelWhoseDataNoBlobCanHold) {
    struct : qenbb::BlobBufferFactory {
        // Claims 1 << 28 bytes on top of a single char. That works because the socket's hook below
        // reports bytes as read without storing them.
        void allocate(qenbb::BlobBuffer* buffer) override { buffer->reset(std::make_shared<char>(), 1 << 28); }
    } neverTouched;
    Latch isDown(1);
    ChannelPool pool(
        {}, &neverTouched,
        [&](Channel&, int event) {
            if (event == ChannelEvents::CHANNEL_DOWN) isDown.arrive();
        },
        [](Channel&, qenbb::Blob*) {}, [](int, int, int, bool) {});
    Peer peer;
    std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<HookedSocket>(
        peer.connect(), [](size_t room) { return static_cast<int>(room); }, nullptr);
    ASSERT_EQ(pool.start(), 0);
    ASSERT_EQ(pool.import(&socket, 1, true), 0);
    isDown.wait();
    // A blob's length is an int. Seven such buffers make 1,879,048,192 bytes and fit; an eighth
    // would reach 1 << 31, so the channel has to close instead.
    EXPECT_EQ(pool.bytesReadTotal(), 7 << 28);
}

TEST_F(ChannelPools, haveClocks) {
    Peer peer;
    const int channelId = open(&peer)->channel().id();
    Latch hasTicked(3), isOver(1);
    // One second after the epoch is long gone, so such a clock is due at once. The empty interval
    // means no repetition.
    const qors::TimeInterval past(1, 0), none;
    EXPECT_EQ(d_pool.registerClock([&] { hasTicked.arrive(); }, past, qors::TimeInterval(1, 0), 5), 0);
    // The id 5 is taken by the ticking clock, which gives 1; the next call names a channel that
    // doesn't exist, which gives 2.
    EXPECT_EQ(d_pool.registerClock([] {}, past, none, 5), 1);
    EXPECT_EQ(d_pool.registerClock([] {}, past, none, 6, 12345), 2);
    hasTicked.wait();
    d_pool.deregisterClock(5);
    EXPECT_EQ(d_pool.registerClock([&] { isOver.arrive(); }, past, none, 5, channelId), 0);
    isOver.wait();
    // The id must be free again although the one-time clock has only just called back. This new
    // clock is never due; the stop in TearDown() has to drop it without a call.
    EXPECT_EQ(d_pool.registerClock([] { ADD_FAILURE(); }, qors::TimeInterval(INT64_MAX, 0), none, 5), 0);
}

}  // namespace
}  // namespace Tarnwell::qavmt
