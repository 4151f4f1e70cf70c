// A whole session over the transport within a process.
#include <gtest/gtest.h>

#include <future>

#include "zrkapi_sessionimpl.h"
#include "zrkapi_testinprocserver.h"

using namespace Tarnwell;
using apimsg::MessageProlog;
using apimsg::MessageType;

TEST(PlatformTransportInProc, carriesASessionToTheServerWhoseNameComesFirst) {
    TestInProcServer second("b"), first("a");
    EXPECT_EQ(TestInProcServer::Factory::numFactories(), 2);
    const Ref<SessionImpl> session = make<SessionImpl>(SessionImpl::Settings());
    EXPECT_EQ(second.address, "");
    EXPECT_EQ(first.address, "127.0.0.1:8194");
    for (const char* name : {"ALIVE_REQUEST_SUPPORTED", "APIVANT_SUPPORTED"}) {
        EXPECT_EQ(first.clientProperties(name), "Y");
    }
    EXPECT_EQ(first.clientProperties("apivant_supported"), std::nullopt);

    ASSERT_EQ(session->start(false), 0);
    PlatformProxy& proxy = *session->context().platformProxy;
    EXPECT_EQ(proxy.transportDescription(PRIMARY_CONNECTION), "InProc: 127.0.0.1:8194");
    EXPECT_EQ(proxy.getPointOfPresenceId(PRIMARY_CONNECTION), "router");
    MessageProlog request(MessageType::REQUEST, 1);
    std::promise<RequestResult::Type> result;
    const auto onResponse = [&](RequestResult::Type type, auto&&...) { result.set_value(type); };
    ASSERT_EQ(proxy.sendRequest(&request, {}, nullptr, onResponse, nullptr, PRIMARY_CONNECTION), 0);
    EXPECT_EQ(result.get_future().get(), RequestResult::FINAL_RESPONSE);
    session->stop(false);
    EXPECT_EQ(session->events().numPendingEvents(), 3u);  // and the last one behind them
}

TEST(PlatformTransportInProc, failsTheStartOfASessionWhenItCantBeMade) {
    std::shared_ptr<PlatformTransport> transport;
    EXPECT_EQ(PlatformTransportInProcManager(1).createTransport(&transport, {}, 0), -1);
    const TestInProcServer server("a", 7);
    EXPECT_EQ(make<SessionImpl>(SessionImpl::Settings())->start(false), ZRKAPI_ERROR_IO_ERROR);
}
