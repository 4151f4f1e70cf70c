#include "network_providers.h"

#include <gmock/gmock.h>

#include "apimsg_serviceregistration.h"
#include "network_streams.h"
#include "network_testclient.h"

namespace Tarnwell::network {
namespace {

using namespace apimsg;
using testing::ElementsAre;

struct ProvidersTest : testing::Test {
    void registerQuotes() {
        provider.send(MessageType::REGISTER_SUBSCRIPTION_SERVICE_REQUEST, 700,
                      RegisterSubscriptionServiceRequest{"//zrk/quotes", 700, "group", 5, {{{{{0, 9}, 1}}, {}}}});
        EXPECT_EQ(provider.next().messageType(), 1275);
    }
    void subscribe(TestClient& client) {
        client.send(MessageType::SUBSCRIPTION_REQUEST, 0,
                    SubscriptionRequest{{}, false, false, {"//zrk/quotes/a"}, {}, {}});
    }
    void agree(const Packet& request) {
        provider.send(request.answerHeader(1209), SubscriptionResponse{{{"", {}, -2, -2, {}, {}, {}, {}}}});
    }

    Server server;
    Providers& providers = server.subject<Providers>();
    TestClient provider{server}, consumer{server};
};

TEST_F(ProvidersTest, haveWhatTheyRegisteredAndDidNotWithdraw) {
    registerQuotes();
    providers.refuse(702);
    provider.send(MessageType::REGISTER_REQUEST_SERVICE_REQUEST, 0, RegisterRequestServiceRequest{{{701}, {702}}});
    const auto outcomes = provider.next().payload.decode<RegisterRequestServiceResponse>().value().list;
    EXPECT_EQ(outcomes.at(1).resultCode.resultText, "Refused");
    EXPECT_THAT(providers.codes(), ElementsAre(700, 701));

    provider.send(MessageType::SUB_SERVICE_CODE_STATUS, 0, SubServiceCodeStatus{{{700, {}, {{0, 6}}}}});
    provider.send(MessageType::DEREGISTER_SERVICE, 0, DeregisterService{{{701}}});
    EXPECT_EQ(providers.awaitRegistrations(1).at(0).ranges.numCovered(), 3u);
    server.behave({Behaviour::GONE});
    providers.awaitRegistrations(0);
}

TEST_F(ProvidersTest, keepATopicThatOneLeavesWhileAnotherJoins) {
    registerQuotes();
    std::optional<TestClient> first(server);
    subscribe(*first);
    agree(provider.next());
    EXPECT_EQ(first->next().messageType(), 1209);

    subscribe(consumer);
    const Packet second = provider.next();
    first.reset();
    server.subject<Streams>().awaitStreams(0);
    agree(second);
    const auto result = consumer.next().payload.decode<SubscriptionResponse>().value().subscriptionResult.at(0);
    provider.send(MessageType::SUBSCRIPTION_DATA, 0, Ticks().add(-3, Tick(2)).add(-2, Tick(1)).payload());
    EXPECT_EQ(consumer.next().payload.bytes, Ticks().add(result.subscriptionStreamId, Tick(1)).payload().bytes);

    consumer.send(MessageType::UNSUBSCRIPTION_REQUEST, 0, DesubscriptionRequest{{result.subscriptionHandle}});
    EXPECT_THAT(provider.next().payload.decode<DesubscriptionRequest>().value().subscriptionHandle, ElementsAre(-2));
}

TEST_F(ProvidersTest, getRequestsAndCancelsAndFailTheRestWhenTheyGo) {
    provider.send(MessageType::REGISTER_REQUEST_SERVICE_REQUEST, 0, RegisterRequestServiceRequest{{{701}}});
    provider.next();
    for (const char* text : {"one", "two"}) consumer.send(MessageType::REQUEST, 701, Payload(text));
    const Packet one = provider.next(), two = provider.next();
    provider.send(two.answerHeader(MessageType::RESPONSE, Packet::PARTIAL), Payload("some"));
    const Packet partial = consumer.next();
    EXPECT_EQ(partial.header.contextId(), 2u);
    EXPECT_EQ(partial.header.flags(), MessageProlog::e_PARTIAL);

    consumer.send(partial.answerHeader(MessageType::CANCEL), {});
    EXPECT_EQ(provider.next().header.contextId(), two.header.contextId());
    provider.send(MessageType::DEREGISTER_SERVICE, 0, DeregisterService{{{701}}});
    const Packet failure = consumer.next();
    EXPECT_EQ(failure.messageType(), MessageType::ERRORCOMM);
    EXPECT_EQ(failure.header.contextId(), 1u);
}

}  // namespace
}  // namespace Tarnwell::network
