/*
 * Exercises a session pool over real sockets, mostly through the sequence of states that it
 * reports. The fixture hands one end of a socket pair to the pool, keeps the other as the peer,
 * and collects the states under a mutex, where the tests wait for them. An echo session, made by a
 * configurable factory, gives the peer something to observe: its bytes come back while the session
 * lives, and the stream ends once the session is gone. After a test the fixture joins the
 * factory's threads before it stops the pool, then checks that no session is left.
 */
#include "qavmt_sessionpool.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <condition_variable>
#include <filesystem>
#include <future>
#include <mutex>
#include <thread>

#include "qavso_inetstreamsocket.h"
#include "qormt_latch.h"

namespace Tarnwell::qavmt {
namespace {

using qavso::SocketImpUtil;
using States = std::vector<int>;

class EchoSession : public Session {
public:
    EchoSession(AsyncChannel* channel, int startResult) : d_channel(channel), d_startResult(startResult) {}

    int start() override {
        if (d_startResult != 0) return d_startResult;
        // Asks for one byte at least. The callback echoes and consumes all that it is given, say 5
        // of 5 bytes for "hello", and needs 1 more to be called again.
        return d_channel->read(1, [this](int result, int* numConsumed, int* numNeeded, const qenbb::Blob& data) {
            if (result != AsyncChannel::RESULT_SUCCESS) return;
            (void)d_channel->write(data);  // the peer may be gone
            *numConsumed = data.length();
            *numNeeded = 1;
        });
    }
    // Closes the channel also when stop() was not called, so that the peer sees the end of the
    // stream once the session is deleted. After stop() this is a second close.
    ~EchoSession() override { d_channel->close(); }
    int stop() override {
        d_channel->close();
        return 0;
    }
    AsyncChannel* channel() const override { return d_channel; }

private:
    AsyncChannel* const d_channel;
    const int d_startResult;
};

struct EchoFactory : SessionFactory {
    void allocate(AsyncChannel* channel, Callback callback) override {
        auto* const session = allocateResult == 0 ? new EchoSession(channel, startResult) : nullptr;
        // Counted before the callback is called, since the pool may give the session back from
        // within it.
        numSessions += session != nullptr;
        if (answersLater) {
            // The thread reads allocateResult through this when it runs, not when it is made. A
            // test may change the field only after it has seen the outcome of the previous
            // request.
            threads.emplace_back([=, this] { callback(allocateResult, session); });
        } else {
            callback(allocateResult, session);
        }
    }
    void deallocate(Session* session) override {
        // The count drops after the destructor has finished, so 0 means that the channels of all
        // counted sessions have been closed.
        delete session;
        --numSessions;
    }
    int allocateResult = 0, startResult = 0;
    bool answersLater = false;
    std::atomic<int> numSessions{0};
    std::vector<std::thread> threads;
};

class SessionPools : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(d_pool.start(), 0); }
    void TearDown() override {
        // A late answer calls into the pool, so these threads have to end first. Some tests have
        // stopped the pool already; a second stop() must give 0 as well.
        for (std::thread& thread : d_factory.threads) thread.join();
        EXPECT_EQ(d_pool.stop(), 0);
        EXPECT_EQ(d_pool.numSessions(), 0);
        EXPECT_EQ(d_factory.numSessions, 0);
        for (const int peer : d_peers) SocketImpUtil::close(peer);
    }

    // Returns the other end.
    int import(int* handleId, bool isReset = false) {
        int pair[2];
        EXPECT_EQ(SocketImpUtil::socketPair(pair, SOCK_STREAM), 0);
        // Lingering for 0 seconds turns close() into a reset of the connection, without the usual
        // orderly end.
        const linger atOnce{1, 0};
        if (d_closesByReset) setsockopt(pair[1], SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
        if (isReset) {
            setsockopt(pair[0], SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
            // The peer is gone before the pool gets its socket. The number returned below is then
            // no open descriptor, and it stays out of d_peers so that TearDown() doesn't close it
            // again.
            SocketImpUtil::close(pair[0]);
        } else {
            d_peers.push_back(pair[0]);
        }
        std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<qavso::InetStreamSocket>(pair[1]);
        EXPECT_EQ(d_pool.import(handleId, sessionState(), &socket, &d_factory, this), 0);
        return pair[0];
    }

    SessionPool::SessionStateCallback sessionState() {
        return [this](int state, int, Session* session, void* userData) {
            EXPECT_EQ(userData, this);
            const std::unique_lock lock(d_mutex);
            // The sign keeps both facts in one number: state 3 without a session is stored as -3,
            // state 4 with one as 4.
            d_states.push_back(session ? state : -state);
            d_changed.notify_all();
        };
    }
    void waitFor(const States& states) {
        std::unique_lock lock(d_mutex);
        // There is no time limit: a state that never comes leaves the test hanging here. One state
        // too many fails the comparison below, provided that it has arrived by then.
        d_changed.wait(lock, [&] { return d_states.size() >= states.size(); });
        EXPECT_EQ(d_states, states);
    }

    static bool isClosed(int peer) {
        char byte = 0;
        // Zero bytes mean the orderly end of the stream. Data that is still unread, or a failed
        // read, counts as not closed.
        return SocketImpUtil::read(&byte, peer, 1) == 0;
    }

    std::mutex d_mutex;
    std::condition_variable d_changed;
    States d_states;  // negative: without a session
    // Also guarded by d_mutex. The pool's own callback has no session to look at, so these states
    // are stored without a sign.
    States d_poolStates;
    std::vector<int> d_peers;
    bool d_closesByReset = false;
    EchoFactory d_factory;
    // Declared last and so destroyed first, while the mutex, the state lists and the factory that
    // its callbacks use still exist.
    SessionPool d_pool{{.maxConnections = 10'000, .maxThreads = 3, .threadName = {}},
                       [this](int state, int, int, void*) {
                           const std::unique_lock lock(d_mutex);
                           d_poolStates.push_back(state);
                       }};
};

TEST_F(SessionPools, runASessionUntilItsHandleIsClosed) {
    int handleId = 0;
    const int peer = import(&handleId);
    waitFor({1, 13});
    EXPECT_EQ(d_pool.numSessions(), 1);
    char text[8] = {};
    EXPECT_EQ(SocketImpUtil::write(peer, "hello", 5), 5);
    EXPECT_EQ(SocketImpUtil::read(text, peer, sizeof text), 5);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(d_pool.setWriteQueueWatermarks(handleId, 1000, 2000), 0);

    // The channel's thread is held, so that the handle is still there for a second call, which leaves the callback.
    qormt::Latch mayEnd(1), isOver(1);
    EXPECT_EQ(d_pool.executeInHandleThread([&] { mayEnd.wait(); }, handleId), 0);
    EXPECT_EQ(d_pool.closeHandle(handleId,
                                 [&] {
                                     // The callback of closeHandle() comes after the session has
                                     // been given back to the factory, not merely after the
                                     // request to close.
                                     EXPECT_EQ(d_factory.numSessions, 0);
                                     isOver.arrive();
                                 }),
              0);
    EXPECT_EQ(d_pool.closeHandle(handleId), 0);
    mayEnd.arrive();
    isOver.wait();
    waitFor({1, 13, 2});
    EXPECT_TRUE(isClosed(peer));
    EXPECT_EQ(d_pool.closeHandle(handleId), -1);
    EXPECT_EQ(d_pool.setWriteQueueWatermarks(handleId, 1000, 2000), -1);
}

TEST_F(SessionPools, tellOnceOfASessionThatNeverWas) {
    // Covers a connection that was reset before the import, a factory that fails, and a session
    // that fails to start, the last two answered at once and from another thread. A session exists
    // only in the last two rows, hence 4 there and -3 elsewhere.
    const struct {
        int allocateResult, startResult;
        bool answersLater, isReset;
        int expected;
    } cases[] = {
        {0, 0, false, true, -3},  {-1, 0, false, false, -3}, {-1, 0, true, false, -3},
        {0, -1, false, false, 4}, {0, -1, true, false, 4},
    };
    States expected;
    for (const auto& c : cases) {
        d_factory.allocateResult = c.allocateResult;
        d_factory.startResult = c.startResult;
        d_factory.answersLater = c.answersLater;
        int handleId = 0;
        const int peer = import(&handleId, c.isReset);
        expected.push_back(c.expected);
        waitFor(expected);
        EXPECT_TRUE(c.isReset || isClosed(peer));
    }
    // Stopping is the last occasion to report one of these connections a second time, so the
    // unchanged list is compared once more afterwards.
    EXPECT_EQ(d_pool.stop(), 0);
    waitFor(expected);
}

TEST_F(SessionPools, keepAChannelForAFactoryThatAnswersTooLate) {
    struct : EchoFactory {
        // Parks the request instead of answering it. A promise takes one value, so this factory
        // serves a single connection.
        void allocate(AsyncChannel* channel, Callback callback) override { request.set_value({channel, callback}); }
        std::promise<std::pair<AsyncChannel*, Callback>> request;
    } slow;
    int pair[2], handleId = 0;
    ASSERT_EQ(SocketImpUtil::socketPair(pair, SOCK_STREAM), 0);
    d_peers.push_back(pair[0]);
    std::unique_ptr<qavso::StreamSocket> socket = std::make_unique<qavso::InetStreamSocket>(pair[1]);
    EXPECT_EQ(d_pool.import(&handleId, sessionState(), &socket, &slow, this), 0);
    auto [channel, callback] = slow.request.get_future().get();
    // stop() must return although the factory still owes an answer, and the connection is reported
    // as -3 without waiting for it.
    EXPECT_EQ(d_pool.stop(), 0);
    waitFor({-3});

    // The channel pointer that the factory holds has to stay usable after stop(); a write is
    // merely refused.
    EXPECT_EQ(channel->write(qenbb::Blob()), -5);
    slow.numSessions = 1;
    // The exchange moves the callback into a temporary that dies with this statement, so what it
    // holds is released before the checks below. The count was set by hand because this allocate()
    // doesn't count, while deallocate() does.
    std::exchange(callback, nullptr)(0, new EchoSession(channel, 0));
    EXPECT_EQ(slow.numSessions, 0);
    EXPECT_TRUE(isClosed(pair[0]));
}

TEST_F(SessionPools, stopAndStartAgain) {
    for (int round = 0; round < 3; ++round) {
        d_states.clear();
        int handleIds[2];
        const int first = import(&handleIds[0]);
        // Waiting here before the second import fixes the order of the states; otherwise those of
        // the two connections could mix.
        waitFor({1, 13});
        const int second = import(&handleIds[1]);
        waitFor({1, 13, 1, 13});
        EXPECT_EQ(round == 1 ? d_pool.stopAndRemoveChannels() : d_pool.stop(), 0);
        waitFor({1, 13, 1, 13, 2, 2});
        EXPECT_TRUE(isClosed(first));
        EXPECT_TRUE(isClosed(second));
        EXPECT_EQ(d_pool.start(), 0);
    }
}

TEST_F(SessionPools, leaveNoDescriptorBehind) {
    const auto countDescriptors = [] {
        // Listing the directory takes a descriptor itself, which is in both counts and cancels
        // out.
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"),
                             std::filesystem::directory_iterator());
    };
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = std::min<rlim_t>(limit.rlim_max, 8192);
    setrlimit(RLIMIT_NOFILE, &limit);
    // A connection takes two descriptors here, one for either end. With a limit of 8192 that makes
    // 2730 connections and 5460 descriptors, which leaves a third for everything else.
    const int numConnections = static_cast<int>(limit.rlim_cur / 3);
    d_closesByReset = true;  // otherwise their ports stay taken for a minute
    const auto before = countDescriptors();
    for (int i = 0; i < numConnections; ++i) {
        int handleId = 0;
        const int peer = import(&handleId, i % 5 == 1);
        // By the remainder of i, a connection is left idle (0), was reset before the import (1),
        // gets data (2), is shut down for writing by the peer (3), or is closed by its handle (4).
        if (i % 5 == 2) (void)SocketImpUtil::write(peer, "lost", 4);
        if (i % 5 == 3) SocketImpUtil::shutdown(peer, SHUT_WR);
        if (i % 5 == 4) d_pool.closeHandle(handleId);
    }
    EXPECT_EQ(d_pool.stop(), 0);
    for (const int peer : d_peers) SocketImpUtil::close(peer);
    // TearDown() would otherwise close these numbers a second time.
    d_peers.clear();
    EXPECT_EQ(countDescriptors(), before);
    const auto isEnd = [](int state) { return state == 2 || state == -3 || state == 4; };
    // However a connection ended, it must have reported exactly one final state.
    EXPECT_EQ(std::ranges::count_if(d_states, isEnd), numConnections);
}

TEST_F(SessionPools, connect) {
    const auto listener = qavso::InetStreamSocketFactory().allocate();
    qavso::IPv4Address address;
    ASSERT_EQ(listener->bind({"127.0.0.1", 0}), 0);
    ASSERT_EQ(listener->localAddress(&address), 0);
    int handleId = 0;
    EXPECT_EQ(d_pool.connect(&handleId, sessionState(), address, 3, std::chrono::milliseconds(1), &d_factory, this), 0);
    // The address is bound but nobody listens, so all 3 attempts fail: the first two give -8, the
    // last gives -9 and ends the handle.
    waitFor({-8, -8, -9});
    EXPECT_EQ(d_pool.closeHandle(handleId), -1);

    ASSERT_EQ(listener->listen(1), 0);
    ConnectOptions options;
    options.serverEndpoint = address;
    // Far longer than the test takes, so that the pending attempt below ends by closeHandle() and
    // not by its timeout.
    options.timeout = qors::TimeInterval(100, 0);
    EXPECT_EQ(d_pool.connect(&handleId, sessionState(), options, &d_factory, this), 0);
    waitFor({-8, -8, -9, 1, 13});

    // One that nobody answers.
    options.serverEndpoint = qavso::Endpoint{"127.0.0.1", address.port()};
    const auto backlog = qavso::InetStreamSocketFactory().allocate();
    // Nobody accepts, and on Linux a backlog of 1 holds two finished connections: the pool's and
    // this one. The next attempt stays pending.
    ASSERT_EQ(backlog->connect(address), 0);
    EXPECT_EQ(d_pool.connect(&handleId, sessionState(), options, &d_factory, this), 0);
    qormt::Latch isOver(1);
    EXPECT_EQ(d_pool.closeHandle(handleId, [&] { isOver.arrive(); }), 0);
    isOver.wait();
    waitFor({-8, -8, -9, 1, 13, -10});
    EXPECT_EQ(d_pool.stop(), 0);
    EXPECT_EQ(d_poolStates, (States{8, 8, 9, 10}));
}

TEST_F(SessionPools, listen) {
    qavso::SocketOptions reusing;
    reusing.reuseAddress = true;
    int handleId = 0;
    // The flag before the factory contradicts reuseAddress in the options, which is refused with
    // -11; the next call, where both are true, succeeds.
    EXPECT_EQ(d_pool.listen(&handleId, sessionState(), {"127.0.0.1", 0}, 1, false, &d_factory, this, &reusing), -11);
    EXPECT_EQ(d_pool.listen(&handleId, sessionState(), {"127.0.0.1", 0}, 1, true, &d_factory, this, &reusing), 0);
    const qavso::IPv4Address address("127.0.0.1", d_pool.portOfListener(handleId));
    const auto client = qavso::InetStreamSocketFactory().allocate();
    ASSERT_EQ(client->connect(address), 0);
    EXPECT_EQ(client->write("x", 1), 1);
    char byte = 0;
    EXPECT_EQ(client->read(&byte, 1), 1);
    qormt::Latch isOver(1);
    EXPECT_EQ(d_pool.closeHandle(handleId, [&] { isOver.arrive(); }), 0);
    isOver.wait();
    EXPECT_EQ(d_pool.portOfListener(handleId), -1);
    EXPECT_EQ(d_pool.stop(), 0);
    EXPECT_EQ(d_states.back(), 2);
}

}  // namespace
}  // namespace Tarnwell::qavmt
