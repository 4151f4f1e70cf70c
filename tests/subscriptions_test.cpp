// Subscriptions and snapshots as programs see them. A server without an instance id is subscribed in one step; with
// one, topics are resolved and routed, and their streams are opened.
#include "kit_all.h"
#include "kit_log.h"
#include "network_answers.h"
#include "network_marketdata.h"
#include "network_referencedata.h"
#include "network_routes.h"

namespace Tarnwell::kit {
namespace {

using network::MarketData;
using network::Routes;
using network::Stream;
using network::Streams;
using network::Tick;

constexpr const char* STARTED = "SubscriptionStarted";
constexpr const char* ACTIVATED = "SubscriptionStreamsActivated";
constexpr const char* DEACTIVATED = "SubscriptionStreamsDeactivated";
constexpr const char* FAILED = "SubscriptionFailure";
constexpr const char* TERMINATED = "SubscriptionTerminated";
constexpr const char* QUOTE = "Quote";
constexpr const char* AVAILABLE = "RequestTemplateAvailable";
constexpr const char* PENDING = "RequestTemplatePending";
constexpr const char* TEMPLATE_ENDED = "RequestTemplateTerminated";

constexpr const char* CANCELED = "SubscriptionManager | CANCELED | 0 | Subscription canceled";
constexpr const char* REFUSED = "simulated network | BAD_TOPIC | 7 | Refused";
constexpr const char* LOST = "simulated network | UNCLASSIFIED | 7 | Lost";

const std::string ALDER = MarketData::topic("ALDR"), BIRCH = MarketData::topic("BRCH"),
                  CEDAR = MarketData::topic("CEDR");

struct Way {
    bool isRouted;
    Mode mode;
    Road road = CONNECTOR;

    friend std::ostream& operator<<(std::ostream& stream, const Way& way) {
        return stream << (way.isRouted ? "Routed" : "Direct") << Style{way.mode, way.road};
    }
};
const auto ALL_WAYS =
    testing::Values(Way{false, PULLED}, Way{false, HANDLED}, Way{true, PULLED}, Way{true, HANDLED, TLS});
const auto ROUTED_WAYS = testing::Values(Way{true, PULLED}, Way{true, HANDLED});

struct Backend : Server {
    Backend(const Way& way, const char* instanceId) : Server(settingsOf(way, instanceId)) {}

    static network::Settings settingsOf(const Way& way, const char* instanceId) {
        network::Settings settings = serverSettings(way.road);
        if (way.isRouted) settings.instanceId = instanceId;
        return settings;
    }

    Streams& streams = subject<Streams>();
    MarketData& data = subject<MarketData>();
};

Strings streamIdsOf(const Message& message) {
    Strings ids;
    for (const Element& stream : message["streams"].items()) ids.push_back(stream["id"].string());
    return ids;
}

std::string addressOf(const Message& message) {
    return message["streams"].items().at(0)["endpoint"]["address"].string();
}

// A session that has started with one server, or with two.
template <int numServers>
class Fixture : public testing::TestWithParam<Way> {
protected:
    Fixture() {
        EXPECT_OK(zrkapi_Session_start(session));
        for (int i = 0; i < numServers; ++i) session.await("SessionConnectionUp");
        session.ignore({ZRKAPI_EVENTTYPE_SESSION_STATUS, ZRKAPI_EVENTTYPE_SERVICE_STATUS});
    }

    // Returns the message that says its streams are active.
    Message subscribe(const std::string& topic, const Id& id) {
        EXPECT_OK(session.subscribe({{topic, id}}));
        const Messages messages = session.next(2);
        EXPECT_THAT(messages, ElementsAre(STARTED, ACTIVATED));
        return messages[1];
    }

    // A new subscription fails, and its message is the next one.
    void expectSilence() {
        EXPECT_OK(session.subscribe({{"NONE", 99}}));
        const Message failure = session.next();
        EXPECT_TRUE(failure == FAILED && failure.id() == 99) << failure;
    }

    // The ids that get a tick when every server sends one on each stream.
    std::vector<int64_t> ticking(size_t count) {
        server.data.tick();
        if (second) second->data.tick();
        std::vector<int64_t> ids;
        for (const Message& message : session.next(count)) {
            EXPECT_EQ(message, QUOTE);
            ids.push_back(message.id());
        }
        expectSilence();
        return ids;
    }

    // Of two servers: the one that has the streams, and the other one.
    Backend& holder() { return server.streams.openStreams().empty() ? *second : server; }
    Backend& otherThan(Backend& one) { return &one == &server ? *second : server; }

    const bool isRouted = GetParam().isRouted;
    const Filter firstStep{isRouted ? MessageType::RESOLVEANDROUTE_REQUEST : MessageType::SUBSCRIPTION_REQUEST};
    const Filter opening{isRouted ? MessageType::OPEN_REQUEST : MessageType::SUBSCRIPTION_REQUEST};
    const Filter resubscribing{isRouted ? MessageType::RESOLVEANDROUTE_REQUEST : MessageType::RESUBSCRIPTION_REQUEST};

    CountedIds ids;
    Backend server{GetParam(), "one"};
    const std::unique_ptr<Backend> second = numServers > 1 ? std::make_unique<Backend>(GetParam(), "two") : nullptr;
    Streams& streams = server.streams;
    Session session{completed(Options(server.port(), GetParam().road).reconnecting()), GetParam().mode};

private:
    Options& completed(Options& options) {
        zrkapi_SessionOptions_setMaxEventQueueSize(options,
                                                   1'000'000);  // a busy machine reads slower than a feed sends
        return second ? options.setServer(second->port(), 1) : options;
    }
};

// ---- Subscribing

using Subscriptions = Fixture<1>;
INSTANTIATE_TEST_SUITE_P(, Subscriptions, ALL_WAYS, testing::PrintToStringParamName());

TEST_P(Subscriptions, openTheirServiceStartAndGetTheFirstTick) {
    server.data.tickAtOnce();
    streams.refuseField("volume");
    const SubscriptionList list;
    const char* fields[] = {"bid", "volume"};
    const Id id = 7;
    EXPECT_OK(zrkapi_SubscriptionList_add(list, "ALDR", &id, fields, nullptr, 2, 0));
    EXPECT_OK(session.subscribe(list));

    const Messages messages = session.next(3);
    ASSERT_THAT(messages, ElementsAre(STARTED, ACTIVATED, QUOTE));
    for (const Message& message : messages) EXPECT_THAT(message.ids(), ElementsAre(7));
    const Message &started = messages[0], &activated = messages[1];
    EXPECT_EQ(started.eventType(), ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS);
    EXPECT_EQ(started["reason"].string(), "Subscriber made a subscription");
    EXPECT_EQ(started["receivedFrom"]["address"].string(), server.address());
    EXPECT_EQ(started["exceptions"].items().at(0)["fieldId"].string(), "volume");
    EXPECT_EQ(started["streamIds"].strings(), streamIdsOf(activated));
    EXPECT_EQ(addressOf(activated), server.address());
    EXPECT_EQ(messages[2]["sequence"].integer(), 1);
    EXPECT_EQ(streams.openStreams().at(0).uts, ALDER + "?fields=bid,volume");
}

TEST_P(Subscriptions, ofOneListGoOutTogetherAndStartOrFailEachOnItsOwn) {
    session.ignore({ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA});
    streams.refuse(BIRCH);
    streams.answerInParts(2);
    EXPECT_OK(
        session.subscribe({{"ALDR", 1}, {"/ticker/BRCH", 2}, {CEDAR, 3}, {"//zrk/none/x", 4}}, "FeatureUsage//a=1"));
    std::map<int64_t, Messages> byId;
    for (const Message& message : session.next(6)) byId[message.id()].push_back(message);
    EXPECT_THAT(byId[1], ElementsAre(STARTED, ACTIVATED));
    EXPECT_THAT(byId[3], ElementsAre(STARTED, ACTIVATED));
    ASSERT_THAT(byId[2], ElementsAre(FAILED));
    EXPECT_EQ(reasonOf(byId[2][0]), REFUSED);
    EXPECT_THAT(reasonOf(byId[4].at(0)), HasSubstr("Failed to auto-open corresponding service (//zrk/none)"));

    const std::vector<Packet> packets = server.received(firstStep);
    ASSERT_EQ(packets.size(), 1u);
    EXPECT_THAT(packets[0].option(1047).value_or(""), testing::StartsWith("a=1"));
    subscribe("ELMS", 2);  // its id is free
}

TEST_P(Subscriptions, madeOneByOneWaitForTheirServiceTogether) {
    server.hold(network::Metadata::requests(apims::Request::resolveRequest));
    for (const auto& [topic, id] : {std::pair(ALDER, 1), {BIRCH, 2}, {CEDAR, 3}}) {
        EXPECT_OK(session.subscribe({{topic, id}}));
    }
    server.release();
    for (int i = 0; i < 3; ++i) session.await(ACTIVATED);
    EXPECT_EQ(server.subject<network::Metadata>().numResolves(), 1);
}

TEST_P(Subscriptions, areRefusedAsAWholeForOneBadEntry) {
    subscribe(ALDER, 1);
    EXPECT_EQ(session.subscribe({{BIRCH, 2}, {CEDAR, 1}}), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    EXPECT_EQ(session.subscribe({{BIRCH, 2}, {CEDAR, 2}}), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    EXPECT_EQ(session.subscribe({}), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_EQ(session.resubscribe({{BIRCH, 1}, {CEDAR, 2}}), ZRKAPI_ERROR_CORRELATION_NOT_FOUND);
    subscribe(BIRCH, 2);
    EXPECT_THAT(ticking(2), ElementsAre(1, 2));
}

TEST_P(Subscriptions, failWhereTheAnswerIsNoGood) {
    for (const network::Payload& payload :
         {network::Payload("junk"), network::Payload(apimsg::SubscriptionResponse())}) {
        server.serve(firstStep, network::answerWith(payload), 1);
        EXPECT_OK(session.subscribe({{ALDER, 1}}));
        EXPECT_EQ(session.next(), FAILED);
    }
    for (const int type : {MessageType::SUBSCRIPTION_LOST, MessageType::UPDATE_STREAMS})
        server.peers()[0].send({type, 0}, {"junk"});
    subscribe(ALDER, 1);
}

TEST_P(Subscriptions, givenAsResolvedAreMadeInOneStep) {
    const SubscriptionList list;
    list.addResolved(ALDER, 1);
    EXPECT_OK(session.subscribe(list));
    EXPECT_THAT(session.next(2), ElementsAre(STARTED, ACTIVATED));
    const Packet packet = server.await({MessageType::SUBSCRIPTION_REQUEST}).back();
    EXPECT_FALSE(packet.payload.decode<apimsg::SubscriptionRequest>().value().resolveRequired);
}

// ---- Ending

TEST_P(Subscriptions, endWithNoTickAfterTheirLastMessage) {
    server.data.feed(5'000);
    for (int i = 0; i < 20; ++i) {
        subscribe(ALDER, ids(1));
        int64_t sequence = 0;
        Message message = session.next();
        EXPECT_OK(i % 2 ? session.cancel(ids(1)) : session.unsubscribe({{ALDER, ids(1)}}));
        for (; message == QUOTE; message = session.next()) ASSERT_EQ(message["sequence"].integer(), ++sequence);
        ASSERT_EQ(message, TERMINATED);
        EXPECT_EQ(reasonOf(message), CANCELED);
    }
    streams.awaitStreams(0);
    expectSilence();
    EXPECT_EQ(streams.closedHandles().size(), 20u);
}

TEST_P(Subscriptions, leaveNoStreamOpenAtWhicheverStepTheyAreCancelled) {
    server.data.tickAtOnce();
    for (const Filter& step : {Filter{MessageType::REQUEST, network::Metadata::CODE}, firstStep, opening}) {
        server.forgetPackets();
        server.hold(step);
        EXPECT_OK(session.subscribe({{ALDER, 1}}));
        server.await(step);
        const bool hasStarted = step.messageType == MessageType::OPEN_REQUEST;
        EXPECT_OK(session.cancel(1));
        EXPECT_OK(session.cancel(1));
        const Message last = session.next(hasStarted ? 2 : 1).back();
        EXPECT_EQ(last, hasStarted ? TERMINATED : FAILED);
        EXPECT_EQ(reasonOf(last), CANCELED);
        server.release();
        expectSilence();
        streams.awaitStreams(0);
    }
    EXPECT_EQ(streams.closedHandles().size(), isRouted ? 1u : 2u);
}

TEST_P(Subscriptions, endWhenTheirStreamIsLost) {
    streams.shareStream({ALDER, BIRCH, CEDAR});
    int64_t id = 0;
    for (const std::string& topic : {ALDER, BIRCH, CEDAR}) subscribe(topic, ++id);

    streams.lose(streams.awaitStream(BIRCH));
    const Message lost = session.next();
    EXPECT_EQ(lost, TERMINATED);
    EXPECT_EQ(lost.id(), 2);
    EXPECT_EQ(reasonOf(lost), LOST);

    const Stream shared = streams.awaitStream(ALDER);
    shared.send(Tick(MarketData::QUOTE));
    streams.lose(shared, Streams::error(), Streams::BY_ID);
    EXPECT_THAT(session.next(4), ElementsAre(QUOTE, QUOTE, TERMINATED, TERMINATED));
    streams.lose(shared);  // which nobody knows any more
    subscribe(ALDER, 1);
}

TEST_P(Subscriptions, inAnyStateGiveTheirIdsBackWithTheirSession) {
    subscribe(ALDER, ids(1));
    subscribe(BIRCH, ids(2));
    server.data.feed(20'000);
    server.hold(opening);
    server.hold({MessageType::RESUBSCRIPTION_REQUEST});
    server.hold({MessageType::REQUEST});
    EXPECT_OK(session.resubscribe({{CEDAR, ids(2)}}));
    EXPECT_OK(session.resubscribe({{BIRCH, ids(2)}}));
    EXPECT_OK(session.subscribe({{CEDAR, ids(3)}, {"//zrk/refdata/x", ids(4)}}));
    server.await(opening, 3);
    session.destroy();
    session.drain();
    EXPECT_EQ(ids.numCopiesAlive(), 0);
}

// ---- Resubscribing

TEST_P(Subscriptions, areResubscribedInOrderWithOneOutcomeEach) {
    subscribe(ALDER, 1);
    streams.refuse(BIRCH);
    server.hold(resubscribing);
    int number = 0;
    for (const std::string& topic : {CEDAR, BIRCH, MarketData::topic("ELMS"), BIRCH}) {
        EXPECT_OK(zrkapi_Session_resubscribeWithId(session, SubscriptionList{{topic, 1}}, ++number, nullptr, 0));
    }
    server.release();
    for (number = 1; number <= 4;) {
        const Message message = session.next();
        if (message == ACTIVATED || message == DEACTIVATED) continue;
        EXPECT_EQ(message, number % 2 ? STARTED : FAILED);
        EXPECT_EQ(message["resubscriptionId"].integer(), number++);
    }
    streams.awaitStream(MarketData::topic("ELMS"));
    EXPECT_EQ(streams.awaitStreams(1).at(0).uts, MarketData::topic("ELMS"));
    server.data.tick();
    EXPECT_NEAR(session.await(QUOTE)["last"].real(), 63.5, 1);
}

TEST_P(Subscriptions, tickOnlyUnderTheirNewTopic) {
    const Strings oldIds = streamIdsOf(subscribe(ALDER, 1));
    const Stream old = streams.awaitStream(ALDER);
    EXPECT_OK(session.resubscribe({{"BRCH", 1}}));
    const Messages messages = session.next(3);
    ASSERT_THAT(messages, ElementsAre(STARTED, DEACTIVATED, ACTIVATED));
    EXPECT_FALSE(messages[0].elements().has("resubscriptionId"));
    EXPECT_EQ(messages[0]["reason"].string(), "Subscriber made a resubscription");
    EXPECT_EQ(streamIdsOf(messages[1]), oldIds);

    EXPECT_EQ(streams.awaitStreams(1).at(0).handle == old.handle, !isRouted);
    old.send(Tick(MarketData::QUOTE));
    EXPECT_THAT(ticking(1), ElementsAre(1));
}

// ---- Asking about them

TEST_P(Subscriptions, thatLiveCanBeWalked) {
    subscribe("ALDR", 1);
    subscribe("BRCH", 2);
    subscribe("BRCH", 4);
    EXPECT_OK(session.cancel(2));
    server.hold(firstStep);
    EXPECT_OK(session.subscribe({{"CEDR", 3}}));

    zrkapi_SubscriptionItr* const iterator = zrkapi_SubscriptionItr_create(session);
    EXPECT_OK(session.cancel(4));
    session.destroy();
    std::vector<std::tuple<std::string, int64_t, int>> entries;
    const char* topic;
    int status;
    for (Id id; zrkapi_SubscriptionItr_next(iterator, &topic, &id, &status) == 0;) {
        EXPECT_TRUE(zrkapi_SubscriptionItr_isValid(iterator));
        entries.emplace_back(topic, id.number(), status);
    }
    EXPECT_FALSE(zrkapi_SubscriptionItr_isValid(iterator));
    zrkapi_SubscriptionItr_destroy(iterator);
    EXPECT_THAT(entries, UnorderedElementsAre(std::tuple(ALDER, 1, ZRKAPI_SUBSCRIPTIONSTATUS_SUBSCRIBED),
                                              std::tuple(BIRCH, 4, ZRKAPI_SUBSCRIPTIONSTATUS_TERMINATED),
                                              std::tuple(CEDAR, 3, ZRKAPI_SUBSCRIPTIONSTATUS_PENDING)));
}

TEST_P(Subscriptions, serveAsTheStatusOfAServiceAndAsTheRouteOfARequest) {
    const Id id = 1;
    EXPECT_OK(zrkapi_Session_openService(session, network::ReferenceData::NAME));
    zrkapi_Service* const service = session.service(network::ReferenceData::NAME);
    EXPECT_OK(zrkapi_Session_setStatusCorrelationId(session, service, nullptr, &id));
    EXPECT_THAT(session.next(2), ElementsAre(STARTED, ACTIVATED));
    const Stream stream = streams.awaitStream("//zrk/refdata/__SERVICE_STATUS__");

    const Request request = Request(service, "ClosingPrices").append("symbols", {"ALDR"});
    zrkapi_Request_setPreferredRoute(request, &id);
    EXPECT_OK(session.send(request, 2, nullptr, "FeatureUsage//a"));
    const Packet packet = server.await({MessageType::REQUEST, network::ReferenceData::PRICES_CODE}).back();
    EXPECT_THAT(packet.optionTypes(), ElementsAre(8, 20, 2, 1047, 24, 9));
    EXPECT_EQ(packet.option(20), network::bigEndian(stream.handle, 8));
}

TEST_P(Subscriptions, standInTheSecureLogOfTheirService) {
    const SecureLog log;
    server.subject<network::Metadata>().define(SecureLog::enabledIn(network::definitionOf("mktdata")));
    subscribe(ALDER, 1);
    server.data.tick(500);
    const Messages kept = session.next(500);
    EXPECT_OK(session.cancel(1));
    session.await(TERMINATED);
    session.destroy();
    EXPECT_EQ(log.text().find("subscription(s) sent:") != std::string::npos, !isRouted);
    for (const char* text : {"ticker/ALDR", STARTED, "sequence = 500", "value=1 ] subscription canceled"}) {
        EXPECT_THAT(log.text(), HasSubstr(text));
    }
}

// ---- Failing over

TEST_P(Subscriptions, comeBackWithTheirConnection) {
    const Strings streamIds = streamIdsOf(subscribe(ALDER, 1));
    subscribe(CEDAR, 3);
    server.serve(opening, network::ignore, 1);
    EXPECT_OK(session.subscribe({{BIRCH, 2}}));
    server.await(opening, 3);
    server.behave({Behaviour::SILENT}, 2);
    server.drop();
    std::map<int64_t, Messages> byId;
    const auto readUntil = [&](int64_t id, const char* type) {
        while (byId[id].empty() || byId[id].back() != type) {
            const Message message = session.next();
            byId[message.id()].push_back(message);
        }
    };
    readUntil(3, DEACTIVATED);
    EXPECT_OK(session.cancel(3));  // in the gap
    server.behave({}, 2);
    readUntil(1, ACTIVATED);
    readUntil(2, ACTIVATED);

    ASSERT_THAT(byId[1], ElementsAre(DEACTIVATED, ACTIVATED));
    for (const Message& message : byId[1]) {
        EXPECT_EQ(streamIdsOf(message), streamIds);
        EXPECT_EQ(message["reason"].string(), "Subscription failover");
    }
    EXPECT_THAT(byId[2], ElementsAre(STARTED, ACTIVATED));
    EXPECT_THAT(byId[3], ElementsAre(DEACTIVATED, TERMINATED));
    EXPECT_THAT(ticking(2), UnorderedElementsAre(1, 2));
}

TEST_P(Subscriptions, comeBackWithTheirServiceAnyNumberOfTimes) {
    const Strings streamIds = streamIdsOf(subscribe(ALDER, 1));
    for (int i = 0; i < 3; ++i) {
        server.subject<Routes>().down(MarketData::CODE);
        EXPECT_EQ(session.next(), DEACTIVATED);
        server.subject<Routes>().up(MarketData::CODE);
        const Message activated = session.next();
        EXPECT_EQ(activated, ACTIVATED);
        EXPECT_EQ(streamIdsOf(activated), streamIds);
    }
    server.data.feed(1000);
    session.await(QUOTE);
}

using TwoServers = Fixture<2>;
INSTANTIATE_TEST_SUITE_P(, TwoServers, ALL_WAYS, testing::PrintToStringParamName());

TEST_P(TwoServers, takeASubscriptionOverFromEachOther) {
    const Strings streamIds = streamIdsOf(subscribe(ALDER, 1));
    for (int i = 0; i < 4; ++i) {
        Backend &from = holder(), &to = otherThan(from);
        const bool isDropped = i == 3;
        isDropped ? from.drop() : from.subject<Routes>().down(MarketData::CODE);
        const Messages messages = session.next(2);
        ASSERT_THAT(messages, ElementsAre(DEACTIVATED, ACTIVATED)) << i;
        EXPECT_EQ(streamIdsOf(messages[1]), streamIds);
        EXPECT_EQ(addressOf(messages[1]), to.address());
        from.streams.awaitStreams(0);
        if (!isDropped) from.subject<Routes>().up(MarketData::CODE);
        EXPECT_THAT(ticking(1), ElementsAre(1));
    }
}

// ---- What back ends do

using Routed = Fixture<2>;
INSTANTIATE_TEST_SUITE_P(, Routed, ROUTED_WAYS, testing::PrintToStringParamName());

TEST_P(Routed, topicsMayHaveDataSetsOnSeveralServersOrNone) {
    for (Backend* const each : {&server, second.get()}) {
        each->streams.resolveTo("//zrk/mktdata/wood", {{ALDER, "one"}, {BIRCH, "two"}});
        each->streams.resolveTo("//zrk/mktdata/nothing", {});
    }
    EXPECT_OK(session.subscribe({{"/wood", 1}}));
    const Messages messages = session.next(3);
    ASSERT_THAT(messages, ElementsAre(STARTED, ACTIVATED, ACTIVATED));
    EXPECT_EQ(messages[0]["streamIds"].strings().size(), 2u);
    EXPECT_THAT((Strings{addressOf(messages[1]), addressOf(messages[2])}),
                UnorderedElementsAre(server.address(), second->address()));
    EXPECT_OK(session.subscribe({{"/nothing", 2}}));
    const Message empty = session.next();
    EXPECT_TRUE(empty == STARTED && !empty.elements().has("streamIds")) << empty;
    EXPECT_THAT(ticking(2), ElementsAre(1, 1));

    streams.lose(streams.awaitStream(ALDER));
    EXPECT_EQ(session.next(), TERMINATED);
    second->streams.awaitStreams(0);
}

TEST_P(Routed, subscriptionsEndWhereTheirDataSetDoesntOpen) {
    for (Backend* const each : {&server, second.get()}) {
        each->streams.resolveTo(ALDER, {{BIRCH}});
        each->streams.refuse(BIRCH);
    }
    EXPECT_OK(session.subscribe({{ALDER, 1}}));
    const Messages messages = session.next(2);
    ASSERT_THAT(messages, ElementsAre(STARTED, TERMINATED));
    EXPECT_EQ(reasonOf(messages[1]), REFUSED);
}

TEST_P(Routed, streamsAreRerouted) {
    const Strings streamIds = streamIdsOf(subscribe(ALDER, 1));
    for (const bool isSuggested : {true, false}) {
        Backend &from = holder(), &to = otherThan(from);
        const Stream stream = from.streams.awaitStream(ALDER);
        const auto routeTo = [&](const Backend& target) {
            for (Backend* const each : {&from, &to}) each->streams.routeTo(target.settings().instanceId);
        };
        if (!isSuggested) {  // first to where it is: nothing happens, and it can still be moved
            const Filter routes{MessageType::ROUTE_REQUEST};
            routeTo(from);
            from.streams.reroute(stream);
            ASSERT_TRUE(
                network::waitUntil([&] { return from.received(routes).size() + to.received(routes).size() > 0; }));
            EXPECT_THAT(ticking(1), ElementsAre(1));
            routeTo(to);
        }
        from.streams.reroute(stream, isSuggested ? std::optional(to.settings().instanceId) : std::nullopt);
        const Messages messages = session.next(2);
        ASSERT_THAT(messages, ElementsAre(DEACTIVATED, ACTIVATED));
        EXPECT_EQ(messages[1]["reason"].string(), "Backend requested reroute");
        EXPECT_EQ(streamIdsOf(messages[1]), streamIds);
        EXPECT_EQ(addressOf(messages[1]), to.address());
        from.streams.awaitStreams(0);
        EXPECT_THAT(ticking(1), ElementsAre(1));
    }
}

TEST_P(Routed, topicsAreResolvedAnew) {
    subscribe(ALDER, 1);
    Backend& backend = holder();
    for (Backend* const each : {&server, second.get()})
        each->streams.resolveTo(ALDER, {{CEDAR, backend.settings().instanceId}});
    for (const bool isGiven : {true, false}) {
        const std::vector<Streams::Place> given{{BIRCH}};
        backend.streams.reresolve(backend.streams.openStreams().at(0), isGiven ? std::optional(given) : std::nullopt);
        const Messages messages = session.next(2);
        ASSERT_THAT(messages, ElementsAre(DEACTIVATED, ACTIVATED));
        EXPECT_EQ(messages[1]["reason"].string(), "Backend requested reresolution");
        EXPECT_EQ(backend.streams.awaitStreams(1).at(0).uts, isGiven ? BIRCH : CEDAR);
        EXPECT_THAT(ticking(1), ElementsAre(1));
    }
}

// ---- Snapshots

using Template = std::unique_ptr<zrkapi_RequestTemplate, int (*)(zrkapi_RequestTemplate*)>;

class Snapshots : public Fixture<1> {
protected:
    Template create(const char* topic, Id id) {
        zrkapi_RequestTemplate* made = nullptr;
        require(zrkapi_Session_createSnapshotRequestTemplate(&made, session, topic, nullptr, &id));
        return {made, zrkapi_RequestTemplate_release};
    }

    // One whose first recap has come and gone. From then on recaps are held back.
    Template available(Id id) {
        Template made = create("ALDR", id);
        const Message message = session.next();
        EXPECT_EQ(message, AVAILABLE);
        EXPECT_EQ(message.id(), id.number());
        server.await(recaps);
        expectSilence();
        server.forgetPackets();
        server.hold(recaps);
        return made;
    }

    int ask(const Template& requestTemplate, Id id) {
        return zrkapi_Session_sendRequestTemplate(session, requestTemplate.get(), &id);
    }

    const Filter recaps{MessageType::RECAP_REQUEST};
};
INSTANTIATE_TEST_SUITE_P(, Snapshots, ROUTED_WAYS, testing::PrintToStringParamName());

TEST_P(Snapshots, thatWaitAreAnsweredByOneRecap) {
    const Template quotes = available(10);
    EXPECT_FALSE(streams.awaitStream(ALDER).wantsTicks);
    for (const int id : {1, 2, 3}) EXPECT_OK(ask(quotes, id));
    EXPECT_EQ(ask(quotes, 10), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    EXPECT_OK(session.cancel(2));
    server.await(recaps);
    server.release();
    for (const int id : {1, 3}) {
        const Message snapshot = session.next();
        EXPECT_EQ(snapshot.eventType(), ZRKAPI_EVENTTYPE_RESPONSE);
        EXPECT_EQ(snapshot.id(), id);
        EXPECT_EQ(snapshot["last"].real(), 40.75);
    }
    expectSilence();
    EXPECT_EQ(server.received(recaps).size(), 1u);

    server.data.recapInFragments();
    EXPECT_OK(ask(quotes, 1));
    for (const std::string field : {"bid", "ask", "last"}) {
        const Message fragment = session.next();
        EXPECT_EQ(fragment.eventType(),
                  field == "last" ? ZRKAPI_EVENTTYPE_RESPONSE : ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE);
        EXPECT_TRUE(fragment.elements().has(field.c_str())) << fragment;
    }
}

TEST_P(Snapshots, waitWhileTheirTemplateIsPending) {
    const Template quotes = available(10);
    server.release();
    server.behave({Behaviour::SILENT}, 2);
    server.drop();
    EXPECT_EQ(session.next(), PENDING);
    EXPECT_OK(ask(quotes, 1));
    server.behave({}, 2);
    const Messages messages = session.next(2);
    ASSERT_THAT(messages, ElementsAre(AVAILABLE, QUOTE));
    EXPECT_EQ(messages[0]["boundTo"]["dataConnection"].items().at(0)["address"].string(), server.address());
}

TEST_P(Snapshots, failWithTheirRecapOrTheirTemplate) {
    const Template quotes = available(10);
    EXPECT_OK(ask(quotes, 1));
    server.await(recaps).back().fail();
    EXPECT_EQ(reasonOf(session.next()), "SubscriptionManager | UNCLASSIFIED | -1 | Recap request error response");

    EXPECT_OK(ask(quotes, 1));
    streams.lose(streams.awaitStream(ALDER));
    const Messages messages = session.next(2);
    ASSERT_THAT(messages, ElementsAre("RequestFailure", TEMPLATE_ENDED));
    for (const Message& message : messages) EXPECT_EQ(reasonOf(message), LOST);
    EXPECT_EQ(ask(quotes, 1), ZRKAPI_ERROR_ILLEGAL_ARG);

    const Template refused = create("NONE", 10);
    EXPECT_EQ(session.next(), TEMPLATE_ENDED);
}

TEST_P(Snapshots, areStillAnsweredWhenTheirTemplateIsReleased) {
    EXPECT_OK(ask(available(10), 1));
    server.await(recaps);
    server.release();
    EXPECT_THAT(session.next(2), ElementsAre(QUOTE, TEMPLATE_ENDED));
    streams.awaitStreams(0);

    {
        const Template quotes = available(10);
        EXPECT_OK(zrkapi_RequestTemplate_addRef(quotes.get()));
        EXPECT_OK(zrkapi_RequestTemplate_release(quotes.get()));
        expectSilence();
    }
    EXPECT_EQ(session.next(), TEMPLATE_ENDED);
    streams.awaitStreams(0);
}

TEST_P(Snapshots, haveTemplatesThatMayOutliveTheirSession) {
    {
        const Template quotes = available(ids(10));
        EXPECT_OK(ask(quotes, ids(1)));
        server.hold(firstStep);
        const Template pending = create("BRCH", ids(11));
        EXPECT_OK(ask(pending, ids(2)));
        session.destroy();
        session.drain();
    }
    EXPECT_EQ(ids.numCopiesAlive(), 0);
}

TEST(Snapshot, needsAServerThatRoutes) {
    Server server;
    Session session{Options(server.port())};
    session.start();
    zrkapi_RequestTemplate* made = nullptr;
    Id id = 1;
    EXPECT_EQ(zrkapi_Session_createSnapshotRequestTemplate(&made, session, "ALDR", nullptr, &id),
              ZRKAPI_ERROR_UNSUPPORTED_OPERATION);
    EXPECT_EQ(zrkapi_Session_createSnapshotRequestTemplate(&made, session, nullptr, nullptr, &id),
              ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_OK(session.subscribe({{ALDER, id}}));
}

// ---- The end of the session

TEST(EndingSession, cutsOffWhatIsOpenWithoutAWarning) {
    Log log(ZRKAPI_LOGGING_WARN);
    for (const bool isRouted : {false, true}) {
        Backend server({isRouted, PULLED}, "one");
        Session session{Options(server.port())};
        session.start();
        zrkapi_Service* const service = session.open("//zrk/refdata");
        EXPECT_OK(session.subscribe({{ALDER, 1}}));
        session.await(ACTIVATED);
        server.forgetPackets();
        server.serve({}, network::ignore);
        EXPECT_OK(session.send(Request(service, "Echo").set("text", "late"), 2));
        EXPECT_OK(session.subscribe({{BIRCH, 3}}));
        EXPECT_OK(session.unsubscribe({{ALDER, 1}}));
        server.await({}, 3);
        session.destroy();
        EXPECT_THAT(log.recordsWith(""), IsEmpty());
    }
}

// ---- The example

TEST(Example, printsTicksThroughRestartsAndLossesAndUnsubscribes) {
    Backend server({false, PULLED}, "");
    server.data.tickAtOnce();
    Program example({EXAMPLES "/subscribe", "localhost", std::to_string(server.port()), "NONE", "ALDR"});
    for (int i = 0; i < 3; ++i) {
        example.await(ACTIVATED);
        EXPECT_EQ(example.await("ALDR:"), " bid=41.250000 ask=41.500000 last=41.375000 sequence=1");
        if (i == 0) restart(&server, 1);
        if (i == 1) server.streams.lose(server.streams.awaitStream(ALDER));
    }
    example.interrupt();
    example.await(TERMINATED);
    EXPECT_EQ(example.finish(), 0);
    server.await({MessageType::UNSUBSCRIPTION_REQUEST});
    const auto last = server.received({MessageType::SUBSCRIPTION_REQUEST}).back();
    EXPECT_THAT(last.payload.decode<apimsg::SubscriptionRequest>().value().topicStringList, ElementsAre(ALDER));
}

TEST(Example, asksForSnapshots) {
    Program network({NETWORK "/simulated_network", "0"});
    const std::string port = std::to_string(network.awaitPort());
    network.tell("instance one");
    network.await("This is the instance");
    Program example({EXAMPLES "/subscribe", "--snapshot", "localhost", port, "ALDR"});
    example.await(AVAILABLE);
    for (int i = 0; i < 2; ++i) EXPECT_THAT(example.await("ALDR:"), HasSubstr("last=40.75"));
    example.interrupt();
    example.await(TEMPLATE_ENDED);
}

}  // namespace
}  // namespace Tarnwell::kit
