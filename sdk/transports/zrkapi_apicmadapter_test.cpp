#include "zrkapi_apicmadapter.h"

#include <gmock/gmock.h>

#include "apism_testserver.h"
#include "qenbb_pooledblobbufferfactory.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell {
namespace {

using namespace std::chrono_literals;
using qavmt::SessionPool;

// Makes attempts that do nothing: the test ends them.
struct Connectors : apicm::ConnectorFactory {
    struct Attempt : apicm::Connector {
        int connect() override { return 0; }
        void cancel() override {}
    };
    std::shared_ptr<apicm::Connector> create(apicm::Connector::ResultCallback callback, const apicm::HostConfig& host,
                                             const qavs5::NetworkDescription&) override {
        lastCallback = std::move(callback);
        lastHost = host;
        return std::make_shared<Attempt>();
    }

    apicm::Connector::ResultCallback lastCallback;
    apicm::HostConfig lastHost;
};

class ApicmAdapters : public qutl::LoggerManagerTest {
protected:
    ApicmAdapters() {
        qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::INFO, 0, 0);
        d_config.blobBufferFactory = std::make_shared<qenbb::PooledBlobBufferFactory>(1000);
    }

    void makeAdapter() {
        auto connectors = std::make_unique<Connectors>();
        d_connectors = connectors.get();
        d_adapter.emplace(d_config, "A:1\r\n", &d_sessions, &d_pool, std::move(connectors));
    }
    std::function<void()> connect(const qors::TimeInterval& timeout, qavso::IPv4Address address = {"127.0.0.1", 1}) {
        return d_adapter->connect([this](int state, auto&&...) { d_states.push_back(state); }, "name", address,
                                  timeout);
    }

    TransportConfig d_config;
    apism::HandlerFactory d_sessions{nullptr};
    std::optional<ApicmAdapter> d_adapter;
    SessionPool d_pool{{}, [](auto&&...) {}};  // not started
    Connectors* d_connectors = nullptr;
    std::vector<int> d_states;
};

TEST_F(ApicmAdapters, giveAttemptsWholeSeconds) {
    makeAdapter();
    connect(1ms);
    EXPECT_EQ(d_connectors->lastHost.connectionParameters.negotiationTimeout, 1);
    EXPECT_EQ(d_connectors->lastHost.connectionParameters.sslHandshakeTimeout, 1);

    d_config.options.tlsOptions.emplace().tlsHandshakeTimeoutMs = 2500;
    makeAdapter();
    connect(5000ms);
    EXPECT_EQ(d_connectors->lastHost.connectionParameters.negotiationTimeout, 5);
    EXPECT_EQ(d_connectors->lastHost.connectionParameters.sslHandshakeTimeout, 3);
    EXPECT_EQ(d_adapter->start(), -1);  // there are no credentials
}

TEST_F(ApicmAdapters, tellOfFailuresAsThePoolWould) {
    const struct {
        int result, state;
        const char* line;
    } cases[] = {{-1, 10, ""},
                 {1, 9, "INFO .* Failed to establish TCP connection."},
                 {3, 3, "WARN .* Failed KAVMUX session negotiation."},
                 {4, 3, "WARN .* Failed SSL negotiation with remote endpoint."},
                 {5, 3, "WARN .* Connection attempt timed out."},
                 {6, 3, "WARN .* Internal error \\(6\\)"},
                 {7, 3, ""}};
    makeAdapter();
    for (const auto& [result, state, line] : cases) {
        connect(1s);
        d_connectors->lastCallback(result, nullptr, {});
        EXPECT_EQ(std::exchange(d_states, {}), std::vector{state}) << result;
        const std::vector<std::string> lines = observer->takeLines();
        EXPECT_THAT(lines.empty() ? "" : lines.back(), testing::MatchesRegex(line));
    }
}

TEST_F(ApicmAdapters, closeWhatIsUnderWayWhenTheyStop) {
    const apism::Backlog server(100);
    d_adapter.emplace(d_config, "", &d_sessions, &d_pool);
    ASSERT_EQ(d_adapter->start(), 0);
    d_adapter->stop();
    const int descriptorsBefore = apism::numDescriptors();
    for (int i = 0; i < 20; ++i) {
        ASSERT_EQ(d_adapter->start(), 0);
        const auto cancel = connect(300s, server.address());
        if (i % 2 == 0) {  // in the handshake; else wherever it is
            const auto negotiates = testing::Contains(testing::HasSubstr("negotiating with"));
            while (!testing::Value(observer->takeLines(), negotiates)) std::this_thread::yield();
        }
        d_adapter->stop();
        observer->takeLines();
        EXPECT_EQ(apism::numDescriptors(), descriptorsBefore);
        cancel();
    }
    EXPECT_THAT(d_states, testing::IsEmpty());
}

}  // namespace
}  // namespace Tarnwell
