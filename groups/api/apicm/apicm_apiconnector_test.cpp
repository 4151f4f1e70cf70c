#include "apicm_apiconnector.h"

#include <gtest/gtest.h>

#include <future>

#include "apicm_nosslnegotiator.h"
#include "apism_testserver.h"
#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::apicm {
namespace {

class Attempts {
public:
    Attempts() { EXPECT_EQ(d_eventManager.enable(), 0); }

    struct Outcome {
        int result;
        bool hasSocket;
        std::string features;
    };
    Outcome connect(int port, int negotiationTimeout = 30, bool isCancelled = false) {
        HostConfig host;
        host.host = "127.0.0.1";
        host.port = port;
        host.connectionParameters.negotiationTimeout = negotiationTimeout;
        host.connectionParameters.supportSsl = true;
        std::promise<Outcome> outcome;
        const auto connector = std::make_shared<ApiConnector>(
            host, d_settings, [&](int result, std::unique_ptr<qavso::StreamSocket> socket, const auto& info) {
                outcome.set_value({result, socket != nullptr, info.featuresText});
            });
        connector->connect();
        if (isCancelled) connector->cancel();
        return outcome.get_future().get();
    }

private:
    qavmt::TcpTimerEventManager d_eventManager;
    qenbb::PooledBlobBufferFactory d_buffers{1000};
    NoSslNegotiatorFactory d_noSsl;
    const ApiConnector::Settings d_settings{{&d_eventManager, &d_buffers}, &d_noSsl};
};

TEST(ApiConnector, givesTheSocketOfANegotiatedConnection) {
    apism::HandlerFactory sessions([](auto&&...) {});
    apism::KavmuxSessionNegotiator::Settings settings;
    settings.features = "NAME: server\r\n";
    apism::NegotiatingSessionFactory serverSide(&sessions, apism::KavmuxSessionNegotiator::SERVER_SIDE, settings);
    apism::TestServer server(&serverSide);
    const Attempts::Outcome outcome = Attempts().connect(server.address().port());
    EXPECT_EQ(outcome.result, ApiConnector::SUCCESS);
    EXPECT_TRUE(outcome.hasSocket);
    EXPECT_EQ(outcome.features, "NAME: server\r\n");
}

TEST(ApiConnector, endsOnceAndLeavesNothingOpen) {
    Attempts attempts;
    const apism::Backlog server(1000);
    const int port = server.address().port(), descriptorsBefore = apism::numDescriptors();
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(attempts.connect(1).result, ApiConnector::TCP_FAILED);
        EXPECT_EQ(attempts.connect(port, 0).result, ApiConnector::TIMED_OUT);
        EXPECT_EQ(attempts.connect(port, 30, true).result, ApiConnector::CANCELLED);
    }
    EXPECT_NEAR(apism::numDescriptors(), descriptorsBefore, 1);  // the last one may be just closing
}

}  // namespace
}  // namespace Tarnwell::apicm
