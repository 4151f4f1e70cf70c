#include "network_streams.h"

#include "network_marketdata.h"
#include "network_testclient.h"

namespace Tarnwell::network {
namespace {

using namespace apimsg;

const std::string ALDER = MarketData::topic("ALDR");

struct StreamsTest : testing::Test {
    static Settings instance() {
        Settings settings;
        settings.instanceId = "one";
        return settings;
    }
    void subscribe(std::vector<std::string> topics) {
        client.send(MessageType::SUBSCRIPTION_REQUEST, 0, SubscriptionRequest{{}, false, true, topics, {}, {}});
    }
    template <class Response>
    Response next(int messageType, int flags = 0) {
        const Packet packet = client.next();
        EXPECT_EQ(packet.messageType(), messageType);
        EXPECT_EQ(packet.header.flags(), flags);
        return packet.payload.decode<Response>().value();
    }

    Server server{instance()};
    Streams& streams = server.subject<Streams>();
    TestClient client{server};
};

TEST_F(StreamsTest, areSubscribedInOneStepAndEndWithTheirConnection) {
    server.subject<MarketData>().tickAtOnce();
    subscribe({ALDER, MarketData::topic("NONE")});
    const auto results = next<SubscriptionResponse>(1209).subscriptionResult;
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(results[0].uts, ALDER);
    EXPECT_EQ(results[0].resultCode.result.value(), 0);
    EXPECT_EQ(results[1].resultCode.resultText, "No such topic");
    EXPECT_EQ(client.next().payload.bytes.substr(8, 8), bigEndian(results[0].subscriptionStreamId, 8));

    EXPECT_EQ(streams.awaitStream(ALDER).handle, results[0].subscriptionHandle);
    server.behave({Behaviour::GONE});
    streams.awaitStreams(0);
}

TEST_F(StreamsTest, areRoutedOpenedRecappedAndClosed) {
    client.send(MessageType::RESOLVEANDROUTE_REQUEST, 0, ResolveAndRouteRequest{{{5, ALDER}}, {}});
    const auto resolved = next<ResolveAndRouteResponse>(1289).resultList.at(0);
    EXPECT_EQ(resolved.resolveAndRouteId, 5);
    const RoutedStream& routed =
        resolved.choice.get<ResolveAndRouteResultChoice::topicRouting>().routedStreamList.at(0);
    EXPECT_EQ(routed.routeResult.value().route.value().routerId, "one");

    client.send(MessageType::OPEN_REQUEST, 0,
                OpenRequest{{{6, routed.dataSet.uts, {}, DisableSubscriptionData()}}, {}});
    const int64_t handle =
        next<OpenResponse>(1291).resultList.at(0).choice.get<OpenResultChoice::opened>().streamHandle;
    server.subject<MarketData>().tick();  // which this stream doesn't want
    client.send(MessageType::RECAP_REQUEST, 0, RecapRequest{{{handle, {}}}});
    EXPECT_EQ(next<RecapResponse>(1295).recapResults.at(0).subscriptionHandle, handle);
    EXPECT_EQ(client.next().payload.bytes.substr(22, 6), fromHex("270F 00000C01"));

    client.send(MessageType::CLOSE, 0, Close{{handle}});
    streams.awaitStreams(0);
    EXPECT_EQ(streams.closedHandles(), std::vector{handle});
}

TEST_F(StreamsTest, waitForASourceThatDecidesLater) {
    struct Late : Subject, Source {
        explicit Late(Server* server) { server->subject<Streams>().addSource(this); }
        bool has(const std::string& uts) const override { return uts == "late"; }
        void open(const Stream&, Verdict given) override { verdict = given; }
        Verdict verdict;
    };
    Late& late = server.subject<Late>();
    subscribe({"late", ALDER});
    EXPECT_EQ(next<SubscriptionResponse>(1209, MessageProlog::e_PARTIAL).subscriptionResult.at(0).uts, ALDER);
    run([&] { late.verdict({}); });
    EXPECT_EQ(next<SubscriptionResponse>(1209).subscriptionResult.at(0).uts, "late");
    streams.awaitStreams(2);
}

}  // namespace
}  // namespace Tarnwell::network
