#include "qavso_defaulteventmanager.h"

#include <gtest/gtest.h>
#include <sys/time.h>

#include <csignal>

#include "qavso_socketimputil.h"
#include "qavso_waittime.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavso {
namespace {

using enum SocketEventType::Enum;

struct Pair {
    Pair() { EXPECT_EQ(SocketImpUtil::socketPair(ends, SOCK_STREAM), 0); }
    ~Pair() {
        for (const int end : ends) SocketImpUtil::close(end);
    }
    int ends[2];
};

template <class Manager>
struct EventManagers : testing::Test {
    EventManager::Callback note(const char* word) {
        return [this, word] { d_calls += word; };
    }
    std::string dispatch() {
        d_calls.clear();
        d_manager.dispatch(qors::TimeInterval());
        return d_calls;
    }

    Pair d_pair;
    std::string d_calls;
    Manager d_manager;
};

using Managers = testing::Types<DefaultEventManager<Platform::EPOLL>, DefaultEventManager<Platform::POLL>>;
TYPED_TEST_SUITE(EventManagers, Managers);

TYPED_TEST(EventManagers, callWhatIsRegistered) {
    auto& manager = this->d_manager;
    const int socket = this->d_pair.ends[0];
    EXPECT_EQ(manager.registerSocketEvent(socket, READ, this->note("replaced")), 0);
    EXPECT_EQ(manager.registerSocketEvent(socket, READ, this->note("read ")), 0);
    EXPECT_EQ(manager.registerSocketEvent(socket, WRITE, this->note("write ")), 0);
    EXPECT_EQ(manager.numEvents(), 2);
    EXPECT_EQ(manager.numSocketEvents(socket), 2);
    EXPECT_EQ(this->dispatch(), "write ");
    EXPECT_EQ(SocketImpUtil::write(this->d_pair.ends[1], "x", 1), 1);
    EXPECT_EQ(this->dispatch(), "read write ");
    manager.deregisterSocketEvent(socket, WRITE);
    manager.deregisterSocketEvent(socket, WRITE);
    EXPECT_FALSE(manager.isRegistered(socket, WRITE));
    EXPECT_EQ(this->dispatch(), "read ");
    EXPECT_EQ(manager.deregisterSocket(socket), 1);
    EXPECT_EQ(manager.deregisterSocket(socket), 0);
    EXPECT_EQ(this->dispatch(), "");
    EXPECT_EQ(manager.dispatch(), 0);  // nothing to wait for
    EXPECT_EQ(manager.registerSocketEvent(-1, READ, this->note("never")), -1);
}

TYPED_TEST(EventManagers, callBothSidesOfABrokenSocket) {
    const int socket = this->d_pair.ends[0];
    const linger reset{1, 0};
    setsockopt(this->d_pair.ends[1], SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
    SocketImpUtil::close(this->d_pair.ends[1]);
    EXPECT_EQ(this->d_manager.registerSocketEvent(socket, ACCEPT, this->note("accept ")), 0);
    EXPECT_EQ(this->d_manager.registerSocketEvent(socket, CONNECT, this->note("connect ")), 0);
    EXPECT_EQ(this->dispatch(), "accept connect ");
    this->d_manager.deregisterAll();
    this->d_pair.ends[1] = -1;
}

TYPED_TEST(EventManagers, forgetWhatACallbackRemoved) {
    // Both sockets are ready. The first callback removes both, and puts another socket where the other one was.
    Pair other;
    const int sockets[] = {this->d_pair.ends[0], other.ends[0]};
    for (const int i : {0, 1}) {
        const auto callback = [&, i] {
            this->d_calls += "first ";
            for (const int socket : sockets) this->d_manager.deregisterSocket(socket);
            EXPECT_EQ(this->d_manager.registerSocketEvent(sockets[1 - i], WRITE, this->note("new ")), 0);
        };
        EXPECT_EQ(this->d_manager.registerSocketEvent(sockets[i], WRITE, callback), 0);
    }
    EXPECT_EQ(this->dispatch(), "first ");
    EXPECT_EQ(this->dispatch(), "new ");
}

TYPED_TEST(EventManagers, waitUntilADeadline) {
    EXPECT_EQ(this->d_manager.registerSocketEvent(this->d_pair.ends[0], READ, this->note("read ")), 0);
    const qors::TimeInterval deadline = qors::SystemTime::nowMonotonicClock() + qors::TimeInterval(0, 2'500'000);
    EXPECT_EQ(this->d_manager.dispatch(deadline), 0);
    EXPECT_GE(qors::SystemTime::nowMonotonicClock(), deadline);
    EXPECT_EQ(SocketImpUtil::write(this->d_pair.ends[1], "x", 1), 1);
    EXPECT_EQ(this->d_manager.dispatch(qors::TimeInterval(INT64_MAX, 0)), 1);
}

TEST(WaitTime, isNeverTooShort) {
    const std::pair<qors::TimeInterval, int> cases[] = {
        {{0, -1}, 0}, {{}, 0}, {{0, 1}, 1}, {{1, 0}, 1000}, {{1, 1500}, 1001}, {{25 * 24 * 3600, 0}, INT_MAX}};
    for (const auto& [remaining, milliseconds] : cases) EXPECT_EQ(toWaitTimeMs(remaining), milliseconds) << remaining;
}

TYPED_TEST(EventManagers, endOnSignalsOnlyWhereAsked) {
    EXPECT_EQ(this->d_manager.registerSocketEvent(this->d_pair.ends[0], READ, this->note("read ")), 0);
    const auto previous = std::signal(SIGALRM, [](int) {});
    const itimerval everyMillisecond{{0, 1000}, {0, 1000}}, never{};
    setitimer(ITIMER_REAL, &everyMillisecond, nullptr);
    EXPECT_EQ(this->d_manager.dispatch(EventManager::ENDS_ON_SIGNAL), -1);
    EXPECT_EQ(this->d_manager.dispatch(qors::SystemTime::nowMonotonicClock() + qors::TimeInterval(0, 5'000'000)), 0);
    setitimer(ITIMER_REAL, &never, nullptr);
    std::signal(SIGALRM, previous);
}

}  // namespace
}  // namespace Tarnwell::qavso
