#include "apiso_networkconnector.h"

#include "apiso_testproxy.h"

using namespace Tarnwell;
using namespace std::chrono_literals;
using namespace std::string_literals;
using apiso::Listener;
using apiso::NetworkConnector;
using apiso::ScriptedProxy;

namespace {

class ConnectingThroughANetwork : public apiso::Connecting {
protected:
    struct Result {
        int status;
        std::string text;
    };

    // Starts the attempt, and gives it to `meanwhile`.
    template <class Meanwhile>
    Result attempt(const qavs5::NetworkDescription& network, const qors::TimeInterval& proxyTimeout,
                   const qors::TimeInterval& totalTimeout, Meanwhile meanwhile) {
        std::promise<Result> result;
        NetworkConnector connector(network, &d_eventManager);
        const auto attempt = connector.createAttempt(
            [&result](int status, int socketHandle, const qavs5::DetailedStatus& detail) {
                if (status == NetworkConnector::e_SUCCESS) qavso::SocketImpUtil::close(socketHandle);
                result.set_value({status, detail.description});
            },
            proxyTimeout, totalTimeout, {"d", 1});
        connector.startAttempt(attempt);
        meanwhile(&connector, attempt);
        return result.get_future().get();
    }
    Result attempt(const qavs5::NetworkDescription& network, const qors::TimeInterval& proxyTimeout = 10s,
                   const qors::TimeInterval& totalTimeout = {}) {
        return attempt(network, proxyTimeout, totalTimeout, [](auto...) {});
    }
};

}  // namespace

TEST_F(ConnectingThroughANetwork, looksForAChainThatWorks) {
    const struct {
        std::vector<std::string> levels;  // a letter for each proxy behind level 0
        size_t numFirst;                  // proxies of level 0
        std::string hops;                 // to which the proxies are asked to connect; "!" after those that they refuse
        int status;
    } cases[] = {
        {{}, 1, "d", NetworkConnector::e_SUCCESS},
        {{}, 2, "d!d", NetworkConnector::e_SUCCESS},
        {{}, 2, "d!d!", NetworkConnector::e_ERROR},
        {{"ab"}, 1, "ad!bd", NetworkConnector::e_SUCCESS},
        {{"a"}, 2, "ad!ad", NetworkConnector::e_SUCCESS},
        {{"a"}, 2, "a!ad", NetworkConnector::e_SUCCESS},
        {{"a", "xy"}, 1, "axd!ayd", NetworkConnector::e_SUCCESS},
        {{"ab", "xy"}, 1, "axd!ayd!bxd!byd!", NetworkConnector::e_ERROR},
    };
    for (const auto& c : cases) {
        std::vector<ScriptedProxy::Script> scripts(1);
        for (const char hop : c.hops) {
            if (hop == '!') {
                scripts.back().back()[1] = 5;
                scripts.emplace_back();
            } else {
                scripts.back().insert(scripts.back().end(), {"\5\0"s, "\5\0\0\1\0\0\0\0\0\0"s});
            }
        }
        ScriptedProxy proxy(scripts);
        qavs5::NetworkDescription network;
        for (size_t i = 0; i < c.numFirst; ++i) network.appendProxy(0, proxy.address());
        for (size_t i = 0; i < c.levels.size(); ++i) {
            for (const char name : c.levels[i]) network.appendProxy(i + 1, {std::string(1, name), 1});
        }

        EXPECT_EQ(attempt(network).status, c.status) << c.hops;
        std::string hops;
        for (const std::string& request : proxy.requests()) {
            if (request.size() > 5) hops += request[5];
        }
        std::string expected = c.hops;
        std::erase(expected, '!');
        EXPECT_EQ(hops, expected);
    }
    EXPECT_EQ(d_eventManager.numEvents(), 0);
}

TEST_F(ConnectingThroughANetwork, logsItsSteps) {
    ScriptedProxy proxy({{"\5\0"s, "\5\4\0\1"s}});
    qavs5::NetworkDescription network;
    network.appendProxy(0, proxy.address());
    const int takenPort = proxy.address().port;
    NetworkConnector connector(network, &d_eventManager, takenPort, takenPort);
    std::promise<void> hasEnded;
    std::vector<std::string> lines;
    connector.startAttempt(connector.createAttempt([&](auto...) { hasEnded.set_value(); }, {}, {}, {"d", 1}),
                           [&](int severity, std::string_view text) {
                               lines.push_back(std::to_string(severity).append(" ").append(text));
                           });
    hasEnded.get_future().wait();
    const std::string port = std::to_string(takenPort);
    EXPECT_THAT(lines,
                testing::ElementsAre("5 Try TCP connect to proximate proxy (level 0) 0 at address 127.0.0.1:" + port,
                                     "3 Unable to bind source address to a port between " + port + " and " + port +
                                         ", will use a system-assigned port",
                                     "5 TCP connect to proximate proxy (level 0) concluded with result 0 errno=0",
                                     "5 negotiate with proxy 0 at level 0 to connect to d:1",
                                     "5 request connection to domainname d:1",
                                     "5 negotiation with proxy at level 0 concluded with result -2: [ \"connect "
                                     "response: status: host unreachable\" ]"));
    EXPECT_EQ(d_eventManager.disable(), 0);
}

TEST_F(ConnectingThroughANetwork, endsOnce) {
    const Listener silent;
    qavs5::NetworkDescription network;
    network.appendProxy(0, {"127.0.0.1", silent.d_address.port()});

    EXPECT_EQ(attempt(network, 10ms).text, "timeout");
    const Result late = attempt(network, 10s, 10ms);
    EXPECT_EQ(late.status, NetworkConnector::e_TIMEOUT);
    EXPECT_EQ(late.text, "Connection attempt timed out.");
    const Result canceled =
        attempt(network, 10s, 10s, [](NetworkConnector* connector, const NetworkConnector::AttemptHandle& attempt) {
            connector->cancelAttempt(attempt);
            connector->cancelAttempt(attempt);
        });
    EXPECT_EQ(canceled.status, NetworkConnector::e_CANCELED);

    int numCalls = 0;
    NetworkConnector connector(network, &d_eventManager);
    const auto unstarted = connector.createAttempt([&numCalls](auto...) { ++numCalls; }, {}, {}, {"d", 1});
    connector.cancelAttempt(unstarted);
    connector.cancelAttempt(unstarted);
    EXPECT_EQ(numCalls, 1);
    EXPECT_EQ(d_eventManager.numEvents(), 0);
}

TEST_F(ConnectingThroughANetwork, tellsWhyNoProxyCanBeReached) {
    qavs5::NetworkDescription network;
    const apiso::ReservedPort closed;
    network.appendProxy(0, {"127.0.0.1", closed.d_address.port()});
    const Result refused = attempt(network);
    EXPECT_EQ(refused.status, NetworkConnector::e_ERROR);
    EXPECT_EQ(refused.text, "Unable to connect to any proximate proxies, last error -2, errno 111: Connection refused");

    qavs5::NetworkDescription unknown;
    unknown.appendProxy(0, {"no..name", 1080});
    EXPECT_THAT(attempt(unknown).text, testing::StartsWith("Unable to resolve no..name, error code "));
}

TEST_F(ConnectingThroughANetwork, leavesNoSocketWhenTheEventManagerGoes) {
    const Listener proxy;
    qavs5::NetworkDescription network;
    network.appendProxy(0, {"127.0.0.1", proxy.d_address.port()});
    auto eventManager = std::make_unique<qavmt::TcpTimerEventManager>();
    ASSERT_EQ(eventManager->enable(), 0);
    NetworkConnector connector(network, eventManager.get());
    connector.startAttempt(connector.createAttempt([](auto...) { ADD_FAILURE(); }, 10s, 10s, {"d", 1}));

    int handle = -1;
    qavso::IPv4Address peer;
    ASSERT_EQ(qavso::SocketImpUtil::accept(&handle, &peer, proxy.d_handle), 0);
    char request[10];
    EXPECT_EQ(qavso::SocketImpUtil::read(request, handle, sizeof request), 3);
    eventManager.reset();
    EXPECT_LE(qavso::SocketImpUtil::read(request, handle, sizeof request), 0);
    qavso::SocketImpUtil::close(handle);
}
