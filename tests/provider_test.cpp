// A provider's topics, subscribers and responses, as its program and the network meet them.
#include <future>
#include <latch>
#include <thread>

#include "apimsg_schemabasedevent.h"
#include "apimsg_subscription.h"
#include "apimsg_subscriptiondata.h"
#include "apimsg_topicstring.h"
#include "kit_all.h"
#include "network_providers.h"
#include "network_resolvers.h"

namespace Tarnwell::kit {
namespace {

using network::Providers;
using network::Registration;
using network::Resolvers;

const std::string QUOTES = Providers::QUOTES, BONDS = Resolvers::BONDS, FUNDS = Resolvers::FUNDS;
constexpr int AUTO_REGISTER = ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES;

struct HistoryRequest {
    std::string symbol;
    int numDays = 0;

    ATTRIBUTES(HistoryRequest) = {ATTRIBUTE(symbol), ATTRIBUTE(numDays)};
};

uint32_t askForHistory(Providers& providers, int numDays = 1) {
    return providers.ask(providers.awaitRegistration(Providers::HISTORY_CODE),
                         {MessageType::REQUEST, Providers::HISTORY_CODE}, HistoryRequest{"a", numDays});
}

Id idOf(const Message& message) { return zrkapi_Message_correlationId(message.handle(), 0); }

Formatter responseTo(const Message& request, zrkapi_Service* service, const char* type = "History") {
    const Id id = idOf(request);
    return Formatter::response(service, &id, type);
}

bool isPartial(const Packet& packet) { return packet.header.flags() & network::MessageProlog::e_PARTIAL; }

// The topics to create, or to resolve. Their ids are 0, 1 and so on.
class TopicList {
public:
    enum Call { CREATE, CREATE_ASYNC, RESOLVE, RESOLVE_ASYNC };

    TopicList(Call call, const Strings& topics) : d_call(call) {
        for (size_t i = 0; i < topics.size(); ++i) {
            const Id id(i);
            require(creates() ? zrkapi_TopicList_add(d_topics.get(), topics[i].c_str(), &id)
                              : zrkapi_ResolutionList_add(d_resolutions.get(), topics[i].c_str(), &id));
        }
    }

    bool creates() const { return d_call == CREATE || d_call == CREATE_ASYNC; }

    [[nodiscard]] int handTo(zrkapi_ProviderSession* session, int mode = 0) const {
        switch (d_call) {
            case CREATE:
                return zrkapi_ProviderSession_createTopics(session, d_topics.get(), mode, nullptr);
            case CREATE_ASYNC:
                return zrkapi_ProviderSession_createTopicsAsync(session, d_topics.get(), mode, nullptr);
            case RESOLVE:
                return zrkapi_ProviderSession_resolve(session, d_resolutions.get(), mode, nullptr);
            default:
                return zrkapi_ProviderSession_resolveAsync(session, d_resolutions.get(), mode, nullptr);
        }
    }

    int status(const Id& id) const {
        int status = -1;
        require(creates() ? zrkapi_TopicList_status(d_topics.get(), &status, &id)
                          : zrkapi_ResolutionList_status(d_resolutions.get(), &status, &id));
        return status;
    }
    Message message(const Id& id) const {
        zrkapi_Message* message = nullptr;
        require(creates() ? zrkapi_TopicList_message(d_topics.get(), &message, &id)
                          : zrkapi_ResolutionList_message(d_resolutions.get(), &message, &id));
        return {message, 0};
    }

private:
    Call d_call;
    std::shared_ptr<zrkapi_TopicList> d_topics{zrkapi_TopicList_create(nullptr), zrkapi_TopicList_destroy};
    std::shared_ptr<zrkapi_ResolutionList> d_resolutions{zrkapi_ResolutionList_create(nullptr),
                                                         zrkapi_ResolutionList_destroy};
};

// Leaves the resolution of its own topics to the network.
void offerBonds(Publisher& publisher) {
    zrkapi_ServiceRegistrationOptions* const options = zrkapi_ServiceRegistrationOptions_create();
    zrkapi_ServiceRegistrationOptions_setPartsToRegister(
        options, ZRKAPI_REGISTRATIONPARTS_PUBLISHING | ZRKAPI_REGISTRATIONPARTS_SUBSCRIBER_RESOLUTION);
    require(zrkapi_ProviderSession_registerService(publisher, Resolvers::BONDS, nullptr, options));
    zrkapi_ServiceRegistrationOptions_destroy(options);
}

// ---- Topics

class Topics : public testing::TestWithParam<Style> {};
INSTANTIATE_TEST_SUITE_P(, Topics, testing::Values(Style{PULLED, CONNECTOR}, Style{HANDLED, TLS}),
                         testing::PrintToStringParamName());

TEST_P(Topics, areCreatedAndResolvedOnAllThreeRoadsInOneCall) {
    Server server(serverSettings(GetParam().road));
    Resolvers& resolvers = server.subject<Resolvers>();
    resolvers.setTopicsPerPacket(1);
    for (const std::string& service : {BONDS, FUNDS}) {
        resolvers.resolveTo(service + "/a", service + "/A?source=1");
        resolvers.refuse(service + "/b");
    }
    const Strings asked{QUOTES + "/a", BONDS + "/a", BONDS + "/b", FUNDS + "/a", FUNDS + "/b", "//zrk/nowhere/a"};
    const Strings resolved{QUOTES + "/a", BONDS + "/A?source=1", "", FUNDS + "/A?source=1", "", ""};
    const int resolutionStatus[] = {1, 1, 4, 1, 4, 3};

    const std::pair<TopicList::Call, int> calls[] = {{TopicList::CREATE, 0},
                                                     {TopicList::CREATE_ASYNC, 0},
                                                     {TopicList::RESOLVE, 0},
                                                     {TopicList::RESOLVE_ASYNC, 0},
                                                     {TopicList::RESOLVE, 16}};
    for (const auto& [call, clientMode] : calls) {
        SCOPED_TRACE(std::to_string(call) + " in client mode " + std::to_string(clientMode));
        const Options options(server.port(), GetParam().road);
        zrkapi_SessionOptions_setClientMode(options, clientMode);
        Publisher publisher(options, GetParam().mode);
        publisher.start();
        offerBonds(publisher);
        const TopicList list(call, asked);
        ASSERT_OK(list.handTo(publisher, AUTO_REGISTER));

        std::map<int64_t, Messages> told;
        for (size_t numLeft = asked.size() * (list.creates() ? 2 : 1); numLeft > 0;) {
            const Message message = publisher.next();
            if (message.eventType() == ZRKAPI_EVENTTYPE_SERVICE_STATUS) continue;
            told[message.id()].push_back(message);
            --numLeft;
        }
        for (size_t i = 0; i < asked.size(); ++i) {
            SCOPED_TRACE(asked[i]);
            const bool isGood = !resolved[i].empty();
            const Message& resolution = told[i].at(0);
            EXPECT_EQ(resolution.eventType(), ZRKAPI_EVENTTYPE_RESOLUTION_STATUS);
            EXPECT_EQ(list.status(i), list.creates() ? 2 - isGood : resolutionStatus[i]);
            EXPECT_EQ(list.message(i).handle(), told[i].back().handle());
            if (list.creates()) {
                EXPECT_EQ(told[i].at(1), isGood ? "TopicCreated" : "TopicCreateFailure");
                EXPECT_EQ(told[i].at(1)["topic"].string(), asked[i]);
            }
            if (isGood) {
                EXPECT_EQ(resolution["resolvedTopic"].string(), resolved[i]);
                zrkapi_Topic* topic = nullptr;
                (void)zrkapi_ProviderSession_getTopic(publisher, resolution.handle(), &topic);
                EXPECT_EQ(Topic(topic) != nullptr, list.creates() || clientMode == 16);
            } else if (resolutionStatus[i] == 4) {
                EXPECT_EQ(resolution["reason"]["description"].string(), "Unknown topic");
            }
        }
    }
    const Packet request = server.received({MessageType::REQUEST, Resolvers::OBJECT_ID_CODE}).at(0);
    EXPECT_EQ(request.payload.decode<apimsg::ObjectIdResolveRequest>().value().topics.at(1).pricingSource, "DESK");
}

TEST(Resolution, isAskedAgainOnANewConnectionOrEndsWithTheSession) {
    for (const bool reconnects : {true, false}) {
        Server server;
        Options options(server.port());
        Publisher publisher(reconnects ? options.reconnecting() : options);
        publisher.start();
        offerBonds(publisher);
        server.serve(
            {MessageType::RESOLVE_REQUEST}, [&](const Packet&) { server.behave({Behaviour::GONE}, 1); }, 1);
        const TopicList list(TopicList::CREATE, {BONDS + "/a"});
        ASSERT_OK(list.handTo(publisher));
        EXPECT_EQ(list.message(0), reconnects ? "TopicCreated" : "TopicCreateFailure");
    }
}

// ---- Subscribers

// What a server has got of a provider's streams, once there are so many packets: "stream:number" for a tick, with "/"
// and the event id for others, and the names in a list of topics.
Strings awaitEvents(const Server& server, size_t numPackets) {
    Strings events;
    for (const Packet& packet : server.await({MessageType::SUBSCRIPTION_DATA}, numPackets)) {
        for (apimsg::SubscriptionDataMsgIterator each(packet.payload.bytes); each.nextEvent();) {
            const apimsg::SubscriptionDataEvent& event = each.event();
            std::string& text = events.emplace_back(std::to_string(int64_t(event.streamId())));
            text += ':' + std::to_string(event.seqno().value());
            if (event.eventId() != 1) text += '/' + std::to_string(event.eventId());
            const network::Payload part(std::string(apimsg::SchemaBasedEventReader(event).schemaPart()));
            if (part.bytes.empty()) continue;
            const auto topics = part.decode<apimsg::TopicAvailableEvent>().value();
            for (const apimsg::TopicEventEntry& entry : topics.list) text += ' ' + entry.topic;
        }
    }
    return events;
}

// A provider of quotes on two servers.
struct Providing : testing::Test {
    Providing() {
        publisher.start();
        service = publisher.offer(Providers::QUOTES);
        for (Server& server : servers) registrationOn(server);
    }

    static Registration registrationOn(Server& server) {
        server.subject<Providers>().awaitRegistration(Providers::HISTORY_CODE);  // the last part
        return server.subject<Providers>().awaitRegistration(Providers::QUOTES_CODE);
    }
    // Returns with the final reply.
    static void ask(Server& server, int messageType, const network::Payload& request) {
        const uint32_t id = server.subject<Providers>().ask(registrationOn(server), {messageType, 0}, request);
        server.await(
            {.condition = [id](const Packet& reply) { return reply.header.contextId() == id && !isPartial(reply); }});
    }
    static void subscribe(Server& server, const std::string& name, int lastNumber = 0) {
        apimsg::SubscriptionRequest request;
        request.topicStringList = {QUOTES + '/' + name};
        request.contextList = {{0, lastNumber}};
        ask(server, MessageType::SUBSCRIPTION_REQUEST, request);
    }
    // The next ones, whatever is said of connections and services meanwhile.
    Messages next(size_t count) {
        Messages messages;
        while (messages.size() < count) {
            const Message message = publisher.next();
            if (!message.type().starts_with("Se")) messages.push_back(message);
        }
        return messages;
    }

    Server servers[2];
    Server &first = servers[0], &second = servers[1];
    Publisher publisher{Options(first.port()).setServer(second.port(), 1).reconnecting()};
    zrkapi_Service* service;
};

TEST_F(Providing, sendsTicksToWhoSubscribedAndRecapsToWhoAsked) {
    const Topic a = publisher.create(QUOTES + "/a"), b = publisher.create(QUOTES + "/b");
    subscribe(first, "a");
    EXPECT_THAT(next(3), ElementsAre("TopicSubscribed", "TopicActivated", "TopicRecap"));
    subscribe(second, "a");
    const Message asked = next(1).at(0);
    subscribe(second, "b", 41);
    next(3);

    const Id id = idOf(asked);
    ASSERT_OK(publisher.publish(Formatter(service).recap(a, &id, ZRKAPI_FRAGMENT_START).set("bid", 1)));
    ASSERT_OK(publisher.publish(
        Formatter(service).recap(a, &id, ZRKAPI_FRAGMENT_END).message("Quote", a).message("Quote", b)));
    EXPECT_THAT(awaitEvents(second, 2), ElementsAre("-2:1/10000", "-2:1/10000", "-2:2", "-3:42"));

    ask(first, MessageType::RESUBSCRIPTION_REQUEST, apimsg::ResubscriptionRequest{false, {{QUOTES + "/a", -2}}, {}});
    const Message askedAgain = next(1).at(0);
    EXPECT_EQ(askedAgain["isSolicited"].string(), "true");
    const Id secondId = idOf(askedAgain);
    ASSERT_OK(publisher.publish(Formatter(service).recap(a, &secondId)));
    EXPECT_THAT(awaitEvents(first, 2), ElementsAre("-2:2", "-2:2/9999"));

    ask(second, MessageType::UNSUBSCRIPTION_REQUEST, apimsg::DesubscriptionRequest{{-2, -3}});
    EXPECT_THAT(next(2), ElementsAre("TopicDeactivated", "TopicUnsubscribed"));
    EXPECT_TRUE(zrkapi_Topic_isActive(a) && !zrkapi_Topic_isActive(b));
    first.behave({Behaviour::GONE}, 1);
    EXPECT_EQ(next(2).at(1)["reason"].string(), "Connection on which the topic is available has gone down");
    EXPECT_FALSE(zrkapi_Topic_isActive(a));
}

TEST_F(Providing, replaysTicksWithItsOwnNumbersToALateSubscriber) {
    const Topic topic = publisher.create(QUOTES + "/a");
    for (const int number : {15, 16, 18}) {
        const Formatter event(service);
        ASSERT_OK(zrkapi_EventFormatter_appendMessageSeq(event, "Quote", nullptr, topic, number));
        ASSERT_OK(publisher.publish(event));
    }
    subscribe(first, "a", 15);
    EXPECT_THAT(awaitEvents(first, 2), ElementsAre("-2:16", "-2:18"));
    subscribe(second, "a", 10);
    const Messages told = next(3);
    ASSERT_THAT(told, ElementsAre("TopicSubscribed", "TopicActivated", "TopicRecap"));

    const Formatter recaps(service);
    const Id id = idOf(told[2]);
    ASSERT_OK(zrkapi_EventFormatter_appendRecapMessageSeq(recaps, topic, &id, 18));
    ASSERT_OK(zrkapi_EventFormatter_appendFragmentedRecapMessageSeq(recaps, "Quote", nullptr, topic,
                                                                    ZRKAPI_FRAGMENT_NONE, 19));
    ASSERT_OK(publisher.publish(recaps));
    EXPECT_THAT(awaitEvents(second, 1), ElementsAre("-2:18/10000", "-2:19"));
}

TEST_F(Providing, announcesTopicsAsTheyAreCreatedDeletedAndTerminated) {
    const Topic a = publisher.create(QUOTES + "/a");
    subscribe(first, "ZRK:CONTROL/TOPICLIST");
    subscribe(second, "b");
    const Message subscribed = next(1).at(0);

    const std::shared_ptr<zrkapi_TopicList> list(zrkapi_TopicList_create(nullptr), zrkapi_TopicList_destroy);
    const Id id = 1;
    ASSERT_OK(zrkapi_TopicList_addFromMessage(list.get(), subscribed.handle(), &id));
    ASSERT_OK(zrkapi_ProviderSession_createTopics(publisher, list.get(), 0, nullptr));
    const Messages created = next(3);
    EXPECT_THAT(created, ElementsAre("TopicCreated", "TopicActivated", "TopicRecap"));
    const Topic b = publisher.topicOf(created[0]);

    zrkapi_Topic* handles[] = {a, b};
    ASSERT_OK(zrkapi_ProviderSession_deleteTopics(publisher, &handles[0], 1));
    ASSERT_OK(zrkapi_ProviderSession_terminateSubscriptionsOnTopics(publisher, &handles[1], 1, "Delisted"));
    EXPECT_THAT(next(4), ElementsAre("TopicDeleted", "TopicDeactivated", "TopicUnsubscribed", "TopicDeleted"));
    EXPECT_THAT(awaitEvents(first, 4), ElementsAre("-3:1/10002 a", "-3:2/10002 b", "-3:3/10003 a", "-3:4/10003 b"));
    const auto lost = second.await({MessageType::SUBSCRIPTION_LOST}).at(0).payload.decode<apimsg::SubscriptionLost>();
    EXPECT_THAT(lost.value().subscriptionStreamId, ElementsAre(-4));
    EXPECT_EQ(lost->result.at(0).resultText, "Delisted");
}

TEST(Provider, isGivenWhatComesDuringItsRegistrationAtTheEnd) {
    Server server;
    Providers& providers = server.subject<Providers>();
    Publisher publisher{Options(server.port())};
    publisher.start();
    const Filter lastPart{MessageType::REGISTER_REQUEST_SERVICE_REQUEST};
    server.hold(lastPart);
    Id id = 1;
    ASSERT_OK(zrkapi_ProviderSession_registerServiceAsync(publisher, Resolvers::BONDS, nullptr, &id, nullptr));
    server.await(lastPart);

    providers.ask(providers.awaitRegistration(Resolvers::SUBSCRIBER_RESOLUTION_CODE),
                  {MessageType::RESOLVE_REQUEST, Resolvers::SUBSCRIBER_RESOLUTION_CODE},
                  apimsg::ResolveRequest{{BONDS + "/a"}, {}, {}});
    providers.subscribe(providers.awaitRegistration(Resolvers::BONDS_CODE), {BONDS + "/a", "no topic"});
    EXPECT_FALSE(isPartial(server.await({MessageType::SUBSCRIPTION_RESPONSE}).at(0)));
    EXPECT_THAT(publisher.drain(), IsEmpty());

    server.release();
    publisher.await("ServiceRegistered");
    publisher.await("PermissionRequest");
    EXPECT_EQ(publisher.next(), "TopicSubscribed");
    EXPECT_TRUE(isPartial(server.await({MessageType::SUBSCRIPTION_RESPONSE}, 2).at(1)));
}

// ---- Responses

TEST_F(Providing, learnsOnceOfEachRequestThatEndsWithoutItsFinalResponse) {
    const auto request = [&](Server& server) {
        const uint32_t contextId = askForHistory(server.subject<Providers>());
        const Message message = next(1).at(0);
        EXPECT_EQ(message.eventType(), ZRKAPI_EVENTTYPE_REQUEST);
        EXPECT_EQ(message["symbol"].string(), "a");
        const Formatter response = responseTo(message, service);
        EXPECT_OK(zrkapi_ProviderSession_sendResponse(publisher, response, true));
        return std::tuple(contextId, message.id(), response);
    };
    const auto expectEnd = [&](const auto& open, const char* description) {
        const Message failure = next(1).at(0);
        EXPECT_EQ(failure, "RequestFailure");
        EXPECT_EQ(failure.id(), std::get<1>(open));
        EXPECT_EQ(failure["reason"]["description"].string(), description);
        EXPECT_EQ(zrkapi_ProviderSession_sendResponse(publisher, std::get<2>(open), false), ZRKAPI_ERROR_ILLEGAL_ARG);
    };
    const auto answered = request(second), cancelled = request(second), deregistered = request(second);
    const auto lost = request(first);

    ASSERT_OK(zrkapi_ProviderSession_sendResponse(publisher, std::get<2>(answered), false));
    const std::vector<Packet> responses = second.await({MessageType::RESPONSE}, 4);
    EXPECT_TRUE(isPartial(responses[0]) && !isPartial(responses[3]));
    EXPECT_EQ(responses[3].header.contextId(), std::get<0>(answered));

    second.subject<Providers>().cancel(std::get<0>(cancelled));
    expectEnd(cancelled, "Request is cancelled");
    first.behave({Behaviour::GONE}, 1);
    expectEnd(lost, "Request is cancelled due to lost connection");
    ASSERT_OK(zrkapi_ProviderSession_deregisterService(publisher, Providers::QUOTES));
    expectEnd(deregistered, "Request is cancelled");
    EXPECT_THAT(publisher.drain(), testing::Not(testing::Contains("RequestFailure")));
}

TEST(Provider, grantsAndRefusesItsOwnTopicsOneByOneWhereItIsTheirResolver) {
    Server server;
    Publisher publisher{Options(server.port())};
    publisher.start();
    zrkapi_Service* const service = publisher.offer(Resolvers::BONDS);
    const TopicList list(TopicList::RESOLVE_ASYNC, {BONDS + "/a", BONDS + "/b"});
    ASSERT_OK(list.handTo(publisher));
    const Message request = publisher.await("PermissionRequest");
    EXPECT_THAT(request["topics"].strings(), ElementsAre(BONDS + "/a", BONDS + "/b"));

    const Formatter grant = responseTo(request, service, "PermissionResponse");
    grant.push("topicPermissions").pushItem().set("topic", BONDS + "/a").set("result", 0).set("subServiceCode", 5);
    const Formatter refusal = responseTo(request, service, "PermissionResponse");
    refusal.push("topicPermissions").pushItem().set("topic", BONDS + "/b").set("result", 1);
    refusal.push("reason").set("category", "NOT_AUTHORIZED");
    ASSERT_OK(zrkapi_ProviderSession_sendResponse(publisher, grant, true));
    EXPECT_EQ(zrkapi_ProviderSession_sendResponse(publisher, grant, true), ZRKAPI_ERROR_ILLEGAL_ARG);
    ASSERT_OK(zrkapi_ProviderSession_sendResponse(publisher, refusal, true));

    EXPECT_EQ(publisher.await("ResolutionSuccess")["resolvedTopic"].string(), BONDS + "/a?API::SSC=5");
    EXPECT_EQ(publisher.next()["reason"]["errorCode"].integer(), 7);
    const std::vector<Packet> responses = server.await({MessageType::RESOLVE_RESPONSE}, 2);
    EXPECT_TRUE(isPartial(responses[0]) && !isPartial(responses[1]));
}

// ---- Nothing hangs

TEST(Provider, endsCallsThatWaitForTopicsWhenItStopsWhicheverThreadMakesThem) {
    const struct {
        TopicList::Call call;
        std::string service;
        Filter unanswered;
        int status;
    } cases[] = {{TopicList::CREATE, BONDS, {MessageType::RESOLVE_REQUEST}, 2},
                 {TopicList::RESOLVE, FUNDS, {MessageType::REQUEST, Resolvers::OBJECT_ID_CODE}, 4},
                 {TopicList::RESOLVE, QUOTES, {MessageType::REGISTER_REQUEST_SERVICE_REQUEST}, 3}};
    for (const auto& c : cases) {
        for (const bool isInHandler : {false, true}) {
            SCOPED_TRACE(c.service + (isInHandler ? " in the handler" : ""));
            Server server;
            server.serve(c.unanswered, network::ignore);
            const TopicList list(c.call, {c.service + "/a"});
            std::packaged_task call(
                [&](zrkapi_ProviderSession* session) { return list.handTo(session, AUTO_REGISTER); });
            std::future<int> result = call.get_future();

            Publisher publisher(Options(server.port()), [&](zrkapi_ProviderSession* session, const Message& message) {
                if (isInHandler && message == "ServiceRegistered" && message["serviceName"].string() == BONDS)
                    call(session);
            });
            publisher.start();
            offerBonds(publisher);
            const std::jthread other([&] { isInHandler ? void() : call(publisher); });
            server.await(c.unanswered);
            EXPECT_OK(zrkapi_ProviderSession_stop(publisher));
            EXPECT_EQ(result.get(), 0);
            EXPECT_EQ(list.status(0), c.status);
        }
    }
}

TEST(Provider, goesOnWhileAThreadWaitsForAServerThatDoesNotRead) {
    Server deaf;
    Program healthy({NETWORK "/simulated_network"});  // the servers of this process share a thread
    const int healthyPort = healthy.awaitPort();
    Publisher publisher(Options(healthyPort).setServer(deaf.port(), 1));
    publisher.start();
    zrkapi_Service* const service = publisher.offer(Providers::QUOTES);
    for (int i = 0; i < 2; ++i) publisher.await("ServiceAvailabilityInfo");
    askForHistory(deaf.subject<Providers>());
    const Formatter large = responseTo(publisher.await("HistoryRequest"), service);
    large.push("closes");
    for (int i = 0; i < 20'000; ++i) require(zrkapi_EventFormatter_appendValueFloat64(large, 1.0 / 3));

    std::latch mayRead(1);
    deaf.serve(
        {MessageType::RESPONSE}, [&](const Packet&) { mayRead.wait(); }, 1);
    std::atomic<int> numSent = 0;
    std::jthread sender([&] {
        while (zrkapi_ProviderSession_sendResponse(publisher, large, true) == 0) ++numSent;
    });
    // Until it makes no progress while output is waiting.
    for (int before = -1; std::exchange(before, numSent) != before || publisher.flush(200) || numSent != before;) {
    }

    Session consumer{Options(healthyPort)};
    consumer.start();
    EXPECT_OK(consumer.send(Request(consumer.open(Providers::QUOTES), "History").set("symbol", "b"), 1));
    const Formatter small = responseTo(publisher.await("HistoryRequest"), service);
    EXPECT_OK(zrkapi_ProviderSession_sendResponse(publisher, small, false));
    EXPECT_EQ(consumer.next().eventType(), ZRKAPI_EVENTTYPE_RESPONSE);

    EXPECT_OK(zrkapi_ProviderSession_stopAsync(publisher));
    sender.join();
    mayRead.count_down();
    EXPECT_TRUE(deaf.waitForConnections(0));
}

TEST(Example, answersRequestsAlsoAfterACancelAndALostConnection) {
    Server server;
    Providers& providers = server.subject<Providers>();
    providers.refuse(Providers::HISTORY_CODE, "Not yet");
    Program provider({EXAMPLES "/request_provider", "localhost", std::to_string(server.port())});
    provider.await("ServiceRegisterFailure");
    providers.accept(Providers::HISTORY_CODE);
    provider.await("ServiceRegistered");

    providers.cancel(askForHistory(providers, INT_MAX));
    provider.await("Request dropped");
    server.behave({Behaviour::GONE}, 1);
    server.await({MessageType::REGISTER_REQUEST_SERVICE_REQUEST, Filter::ANY, 2});

    Session consumer{Options(server.port())};
    consumer.start();
    ASSERT_OK(consumer.send(
        Request(consumer.open(Providers::QUOTES), "History").set("symbol", "a").set("numDays", "250"), 1));
    for (const size_t numCloses : {100, 100, 50}) {
        const Message response = consumer.next();
        EXPECT_EQ(response.eventType(),
                  numCloses == 50 ? ZRKAPI_EVENTTYPE_RESPONSE : ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE);
        EXPECT_EQ(response["closes"].strings().size(), numCloses);
    }

    provider.interrupt();
    provider.await("ServiceDeregistered");
    server.await({MessageType::DEREGISTER_SERVICE});
    EXPECT_EQ(provider.finish(), 0);
}

}  // namespace
}  // namespace Tarnwell::kit
