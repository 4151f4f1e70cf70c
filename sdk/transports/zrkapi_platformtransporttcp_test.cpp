// How attempts to connect find the host. What the transport does with connections is tested through a proxy.
#include "zrkapi_platformtransporttcp.h"

#include <gtest/gtest.h>

#include <future>

#include "qavso_hostresolver.h"
#include "qenmt_testtimesource.h"
#include "qormt_latch.h"

using namespace Tarnwell;
using namespace std::chrono_literals;
using qavmt::SessionPool;

namespace {

struct HostName : testing::Test {
    HostName() {
        EXPECT_EQ(d_dispatcher->start(), 0);
        EXPECT_EQ(d_timerScheduler.start(), 0);
    }
    ~HostName() override {
        EXPECT_EQ(d_dispatcher->stop(), 0);
        qavso::HostResolver::setResolveByNameCallback(d_resolver);
    }

    // What the attempt has failed with. No server is ever there.
    std::future<int> start(std::chrono::milliseconds timeout = std::chrono::minutes(5)) {
        const auto reason = std::make_shared<std::promise<int>>();
        const auto onEvent = [=](PlatformTransport::EventType, int code) { reason->set_value(code); };
        EXPECT_EQ(d_transport->start(onEvent, nullptr, timeout), 0);
        return reason->get_future();
    }
    PlatformTransportTcp::CancelFunction connect(const PlatformTransportTcp::SessionStateCallback& callback,
                                                 const qavso::IPv4Address& address, const qors::TimeInterval& timeout) {
        std::ostringstream text;
        text << address;
        d_peers.push_back(text.str());
        d_timeouts.push_back(timeout);
        callback(SessionPool::CONNECT_FAILED, 0, nullptr, nullptr);
        return [] {};
    }

    // Before that and after it the dispatcher's only thread does all that there is to do.
    void passTime(std::chrono::milliseconds time) {
        const auto finishJobs = [this] {
            qormt::Latch finished(1);
            EXPECT_EQ(d_dispatcher->enqueueJob([&] { finished.arrive(); }), 0);
            finished.wait();
        };
        finishJobs();
        d_time.advanceTimeAndWait(time);
        finishJobs();
    }

    const qavso::HostResolver::ResolveByNameCallback d_resolver = qavso::HostResolver::currentResolveByNameCallback();
    std::vector<std::string> d_peers;
    std::vector<qors::TimeInterval> d_timeouts;
    qenmt::TimerEventScheduler d_timerScheduler;
    qenmt::TestTimeSource d_time{d_timerScheduler.dispatcher()};
    const Ref<EventDispatcherImpl> d_dispatcher = make<EventDispatcherImpl>(1);
    const std::shared_ptr<PlatformTransportTcp> d_transport = std::make_shared<PlatformTransportTcp>(
        ServerAddress{"server", 8194},
        [this](const auto& callback, auto&&, const auto& address, const auto& timeout) {
            return connect(callback, address, timeout);
        },
        nullptr, d_dispatcher.get(), &d_timerScheduler, 1, 0);
};

}  // namespace

TEST_F(HostName, isLookedUpWhereNobodyWaits) {
    static qormt::Latch mayAnswer(1);
    static std::atomic<int> numQuestions = 0;
    qavso::HostResolver::setResolveByNameCallback([](auto* addresses, const char*, int, int*) {
        ++numQuestions;
        mayAnswer.wait();
        *addresses = {{"127.0.0.1", 0}};
        return 0;
    });
    for (const auto& [timeout, timeForLookup] : {std::pair(1ms, 2s), {5000ms, 6s}, {120'000ms, 121s}}) {
        std::future<int> late = start(timeout);
        passTime(timeForLookup - 1ms);
        EXPECT_EQ(late.wait_for(0s), std::future_status::timeout);
        passTime(1ms);
        EXPECT_EQ(late.get(), SessionPool::CONNECT_FAILED);
    }
    std::future<int> stopped = start();
    d_transport->stop();
    EXPECT_EQ(stopped.get(), SessionPool::CONNECT_ABORTED);
    EXPECT_EQ(d_peers, std::vector<std::string>());

    std::future<int> last = start(5000ms);  // waits for the same answer
    passTime(5999ms);
    mayAnswer.arrive();
    EXPECT_EQ(last.get(), SessionPool::CONNECT_FAILED);
    EXPECT_EQ(d_peers, std::vector<std::string>{"127.0.0.1:8194"});
    EXPECT_EQ(d_timeouts, std::vector<qors::TimeInterval>{5s});
    EXPECT_EQ(numQuestions, 1);
}

TEST_F(HostName, mayBeUnknown) {
    qavso::HostResolver::setResolveByNameCallback([](auto*, const char*, int, int*) { return 7; });
    for (int i = 0; i < 2; ++i) EXPECT_EQ(start().get(), -1);
}

TEST_F(HostName, leadsToItsAddressesInTurn) {
    static std::vector<qavso::IPv4Address> answer;
    qavso::HostResolver::setResolveByNameCallback([](auto* addresses, const char*, int, int*) {
        *addresses = answer;
        return 0;
    });
    const qavso::IPv4Address first("10.0.0.1", 0), second("10.0.0.2", 0), third("10.0.0.3", 0);
    for (const auto& addresses : {std::vector{first, second}, {first, second}, {first, second}, {third, first}}) {
        answer = addresses;
        EXPECT_EQ(start().get(), SessionPool::CONNECT_FAILED);
    }
    EXPECT_EQ(d_peers, (std::vector<std::string>{"10.0.0.1:8194", "10.0.0.2:8194", "10.0.0.1:8194", "10.0.0.3:8194"}));
}
