#include "zrkapi_apiinterfaceimpl.h"

#include <gtest/gtest.h>

#include "apism_testchannel.h"

namespace Tarnwell {
namespace {

using apism::AliveCheckConfig;
using apism::HeartbeatConfig;

TEST(ApiInterfaceImpl, isKeptAliveAsThePeerCan) {
    TransportConfig config;
    config.heartbeats = {5, 60};
    const ApiInterfaceImplFactory factory(config);
    config.options.keepAliveEnabled = false;
    const ApiInterfaceImplFactory disabled(config);
    const struct {
        const char* features;
        int expectedReceiveInterval;  // -1: the peer is asked
    } cases[] = {{"", 60},
                 {"ALIVE_REQUEST_SUPPORTED:0\r\nKEEPALIVE_SEND_INTERVAL:10\r\n", -1},
                 {"KEEPALIVE_SEND_INTERVAL: +10\r\n", 30},
                 {"KEEPALIVE_SEND_INTERVAL:0\r\n", 0},
                 {"KEEPALIVE_SEND_INTERVAL:-5\r\n", 0},
                 {"KEEPALIVE_SEND_INTERVAL:1000000000\r\n", 0},
                 {"KEEPALIVE_SEND_INTERVAL:10s\r\n", 0}};
    for (const auto& c : cases) {
        apism::SessionInfo info;
        apism::SessionInfoUtil::addFeatures(&info, c.features);
        const auto config = factory.chooseKeepAlive(info);
        if (c.expectedReceiveInterval == -1) {
            ASSERT_TRUE(std::holds_alternative<AliveCheckConfig>(config));
            EXPECT_EQ(std::get<AliveCheckConfig>(config).inactivityIntervalMs, 20'000);
        } else {
            ASSERT_TRUE(std::holds_alternative<HeartbeatConfig>(config)) << c.features;
            EXPECT_EQ(std::get<HeartbeatConfig>(config).sendIntervalSecs, 5);
            EXPECT_EQ(std::get<HeartbeatConfig>(config).recvIntervalSecs, c.expectedReceiveInterval) << c.features;
        }
        const auto none = disabled.chooseKeepAlive(info);
        EXPECT_EQ(std::get<HeartbeatConfig>(none).sendIntervalSecs + std::get<HeartbeatConfig>(none).recvIntervalSecs,
                  0);
    }
}

TEST(ApiInterfaceImpl, handsPacketsToItsCallback) {
    apism::TestChannel channel;
    ApiInterfaceImplFactory factory({});
    const auto session = factory.allocate(&channel, {});
    ASSERT_EQ(session->start(), 0);
    apimsg::MessageProlog prolog(1000, 0);
    prolog.setPayloadNumBytes(5);
    ASSERT_EQ(session->sendMessage(prolog, qenbb::BlobUtil::copyOf("hello")), 0);
    const std::string packet = channel.takeWritten();

    int numBytes = 0;
    channel.receive(packet);
    auto& interface = dynamic_cast<ApiInterfaceImpl&>(*session);
    interface.setMessageCallback([&](const auto&, const qenbb::Blob& payload) { numBytes += payload.length(); });
    channel.receive(packet);
    EXPECT_EQ(numBytes, 5);
}

}  // namespace
}  // namespace Tarnwell
