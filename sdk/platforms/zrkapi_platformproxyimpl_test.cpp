#include "zrkapi_platformproxyimpl.h"

#include <gmock/gmock.h>

#include "zrkapi_testtransport.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::ElementsAre;

namespace {

struct Proxy {
    Proxy() {
        PlatformProxyConfig config;
        config.options.serverAddresses = {{"first", 1}, {"second", 2}};
        d_proxy = std::make_unique<PlatformProxyImpl>(config, std::make_unique<TestTransportManager>(&d_transports),
                                                      make<EventDispatcherImpl>(2));
    }
    ~Proxy() {
        d_proxy->stop(true);
        for (const auto& transport : d_transports) {
            if (transport->eventCallback) transport->report(PlatformTransport::TERMINATED);
        }
    }

    int start(int platformId) {
        const auto onEvent = [this](PlatformTransport::EventType, int, const ConnectionContext& context) {
            d_context = context;
        };
        return d_proxy->startPlatform(platformId, onEvent, {5, 0});
    }

    ConnectionContext connect(int platformId) {
        EXPECT_EQ(start(platformId), 0);
        d_transports[platformId]->report(PlatformTransport::CONNECTED);
        return d_context;
    }

    TestTransportManager::Transports d_transports;
    std::unique_ptr<PlatformProxyImpl> d_proxy;
    ConnectionContext d_context = NO_CONNECTION;
};

}  // namespace

TEST(PlatformProxy, startsPlatformsWhileItIsStarted) {
    Proxy fixture;
    PlatformProxyImpl& proxy = *fixture.d_proxy;
    constexpr int illegal = ZRKAPI_ERROR_ILLEGAL_STATE;
    EXPECT_TRUE(failsWith(fixture.start(0), illegal, "PlatformProxy not started"));
    EXPECT_EQ(proxy.start(), 0);
    EXPECT_TRUE(failsWith(proxy.start(), illegal, "PlatformProxy already started"));
    for (const int platformId : {-1, 2}) EXPECT_TRUE(failsWith(fixture.start(platformId), illegal, "Bad PlatformId"));

    EXPECT_EQ(proxy.addPlatform({"third", 3}), 2);
    EXPECT_THAT(proxy.platformIds(), ElementsAre(0, 1, 2));
    EXPECT_EQ(proxy.connectionContext(2), NO_CONNECTION);
    const ConnectionContext context = fixture.connect(2);
    EXPECT_EQ(proxy.connectionContext(2), context);
    fixture.connect(1);
    int numPlatforms = 0;
    EXPECT_EQ(proxy.numConnectedPlatforms(&numPlatforms), 2);
    EXPECT_EQ(numPlatforms, 3);

    proxy.stop(true);
    EXPECT_TRUE(failsWith(fixture.start(0), illegal, "PlatformProxy not started"));
}

TEST(PlatformProxy, answersForTheConnectionThatIsMeant) {
    Proxy fixture;
    PlatformProxyImpl& proxy = *fixture.d_proxy;
    ASSERT_EQ(proxy.start(), 0);
    const ConnectionContext first = fixture.connect(0), lost = fixture.connect(1);
    fixture.d_transports[1]->report(PlatformTransport::TERMINATED);
    const ConnectionContext second = fixture.connect(1);
    fixture.d_transports[1]->properties["LOCAL_IPADDRESS"] = "127.0.0.2";

    const auto isServed = [&](const ConnectionContext& context) {
        apimsg::MessageProlog header;
        int id = 0;
        const int codes[] = {proxy.sendMessageSync(header, {}, Loss::FINAL, context),
                             proxy.sendMessageAsync(header, {}, Loss::FINAL, context),
                             proxy.sendRequest(
                                 &header, {}, nullptr, [](auto&&...) {}, &id, context),
                             proxy.cancelRequest(id, context)};
        const bool isServed = codes[0] == 0;
        for (const int code : codes) EXPECT_EQ(code, isServed ? 0 : ZRKAPI_ERROR_INVALID_SESSION);
        EXPECT_EQ(proxy.isConnected(context), isServed);
        EXPECT_EQ(proxy.getSessionInfo(context).has_value(), isServed);
        return isServed;
    };
    EXPECT_TRUE(isServed(first));
    EXPECT_TRUE(isServed(second));
    for (const ConnectionContext& stranger : {lost, {7, 1}, NO_CONNECTION, PRIMARY_CONNECTION}) {
        EXPECT_FALSE(isServed(stranger)) << stranger;
        EXPECT_EQ(proxy.getTransportProperty("LOCAL_IPADDRESS", stranger), std::nullopt);
    }
    EXPECT_TRUE(failsWith(proxy.sendMessageSync({}, {}, Loss::FINAL, lost), ZRKAPI_ERROR_INVALID_SESSION,
                          "sendMessageSync failed: Bad ConnectionContext"));

    proxy.setPrimaryConnection(second);
    EXPECT_TRUE(isServed(PRIMARY_CONNECTION));
    EXPECT_EQ(proxy.getConnectionProperty(PlatformProxy::LOCAL_IPADDRESS, PRIMARY_CONNECTION), "127.0.0.2");
    EXPECT_EQ(proxy.transportDescription(lost), "second:2");
}

TEST(PlatformProxy, waitsForOutputOnlyBeforeSynchronousSends) {
    Proxy fixture;
    PlatformProxyImpl& proxy = *fixture.d_proxy;
    ASSERT_EQ(proxy.start(), 0);
    const ConnectionContext context = fixture.connect(1);
    EXPECT_EQ(proxy.sendMessageAsync({}, {}, Loss::FINAL, context), 0);
    EXPECT_EQ(fixture.d_transports[1]->numFlushes, 0);
    EXPECT_EQ(proxy.sendMessageSync({}, {}, Loss::FINAL, context), 0);
    EXPECT_EQ(fixture.d_transports[1]->numFlushes, 1);

    EXPECT_TRUE(proxy.arrivalOfOutput()());
    fixture.d_transports[1]->queueSize = 1;
    EXPECT_FALSE(proxy.arrivalOfOutput()());
}
