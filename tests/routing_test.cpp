// Several servers, services that go down, and clusters.
#include <random>
#include <thread>

#include "kit_all.h"
#include "kit_log.h"
#include "network_cluster.h"
#include "network_marketdata.h"
#include "network_referencedata.h"
#include "network_routes.h"

namespace Tarnwell::kit {
namespace {

using network::Cluster;
using network::MarketData;
using network::Metadata;
using network::ReferenceData;
using network::Routes;
using network::Streams;
using network::Tick;
using testing::Contains;
using testing::Not;

// Tests sessions against simulated servers: how requests and subscriptions move when a server
// announces a service code down, refuses it or goes away, and how the instances of a cluster are
// found, join and leave. The fixtures Servers and ClusterOfThree own the servers and a session;
// the tests script the servers through their subjects, such as Routes, Streams and Cluster, and
// compare the messages that the session then delivers. Reading takes messages out of the inbox, so
// the order of the until, untilQuote and next calls is part of what is tested. The last tests run
// the failover example as a separate program and read what it prints.
constexpr int ECHO = ReferenceData::ECHO_CODE;
const std::string ALDER = MarketData::topic("ALDR");
const Filter REQUESTS{MessageType::REQUEST, ECHO}, PROBES{MessageType::ECHO_REQUEST, ECHO};

// The messages up to the first of a type, with that one.
Messages until(Inbox& inbox, std::string_view type) {
    // The loop looks at the last message collected, so the match itself is in the result and
    // back() is that message. Later ones stay in the inbox for the next call.
    Messages messages;
    while (messages.empty() || messages.back() != type) messages.push_back(inbox.next());
    return messages;
}

// The messages up to a quote from that server, once it has the stream.
Messages untilQuote(Inbox& inbox, Server& server) {
    // The wait comes first because a tick sent before the server has the stream would have no
    // subscriber, and until would wait for a quote that never comes.
    server.subject<Streams>().awaitStream(ALDER);
    server.subject<MarketData>().tick();
    return until(inbox, "Quote");
}

// "ServiceDown //zrk/refdata operations:Echo 127.0.0.1:8194" for each such message.
Strings notices(const Messages& messages) {
    Strings texts;
    for (const Message& message : messages) {
        if (message != "ServiceDown" && message != "ServiceUp") continue;
        // The reference stays valid for the rest of this pass, because nothing more is added to
        // texts before the next message.
        std::string& text = texts.emplace_back(message.type() + " " + message["serviceName"].string());
        const Element parts = message["servicePart"];
        if (zrkapi_Element_hasElement(parts.handle(), "publishing", nullptr)) text += " publishing";
        if (parts.has("operations")) text += " operations:" + parts["operations"]["operationNames"].string();
        // The address appears only where the message names an endpoint. A notice about one server
        // ends in its address, while the ServiceUp for Echo in these tests has none.
        if (message.elements().has("endpoint")) text += " " + message["endpoint"].string();
    }
    return texts;
}

int ask(const Session& session, Id id) {
    // The service must already be open, as it is in every caller. The id comes back on the answer,
    // which lets a test tell a late answer from a new one.
    return session.send(Request(session.service(ReferenceData::NAME), "Echo").set("text", "anybody?"), id);
}

// ---- Two servers or more

struct Servers : testing::Test {
    // With areInstances the first two servers get the ids p1 and p2. The third never gets one, so
    // its empty id is not used.
    explicit Servers(bool areInstances = false)
        : first(settings(areInstances, "p1")), second(settings(areInstances, "p2")), third(settings(false, "")) {}

    static network::Settings settings(bool isInstance, const char* id) {
        network::Settings settings;
        if (isInstance) settings.instanceId = id;
        return settings;
    }

    void start(std::vector<const Server*> servers) {
        Options options(first.port());
        // The index is the server's place in the session's list. Index 0 names the server given to
        // the constructor again, or replaces it if the list starts with another.
        for (size_t i = 0; i < servers.size(); ++i) options.setServer(servers[i]->port(), int(i));
        // emplace destroys an earlier session before it builds the new one, so a test may call
        // start in a loop.
        session.emplace(options);
        ASSERT_OK(zrkapi_Session_start(*session));
        // One message is awaited for each server, so that an announcement made right after start
        // finds all the connections in place.
        for (size_t i = 0; i < servers.size(); ++i) session->await("SessionConnectionUp");
    }

    // It waits at the first server, which then announces its code down.
    void strandRequest() {
        session->open(ReferenceData::NAME);
        first.hold(REQUESTS);
        ASSERT_OK(ask(*session, 1));
        // The code may go down only when the request has arrived. Announced earlier, the session
        // could send the request elsewhere at once and nothing would be stranded.
        first.await(REQUESTS);
        first.subject<Routes>().down(ECHO);
    }

    // The servers are declared before the session, so they are destroyed after it and outlive its
    // connections.
    Server first, second, third;
    std::optional<Session> session;
};

// Runs each test with plain servers and with servers that have instance ids. The constructor ends
// with subscription 1 delivering quotes from the first server, which is where the tests begin.
struct SubscriptionsOfTwoServers : Servers, testing::WithParamInterface<bool> {
    SubscriptionsOfTwoServers() : Servers(GetParam()) {
        start({&first, &second});
        EXPECT_OK(session->subscribe({{ALDER, 1}}));
        untilQuote(*session, first);
    }
};
// Bool() gives false and then true, which become the name endings Plain and Routed.
INSTANTIATE_TEST_SUITE_P(, SubscriptionsOfTwoServers, testing::Bool(),
                         [](const auto& info) { return info.param ? "Routed" : "Plain"; });

TEST_P(SubscriptionsOfTwoServers, followTheirCodeAndAreToldOnlyWhenItIsDownEverywhere) {
    first.subject<Routes>().down(MarketData::CODE);
    // The second server still offers the code, so the stream moves there without a word to the
    // program.
    EXPECT_THAT(notices(untilQuote(*session, second)), IsEmpty());

    second.subject<Routes>().down(MarketData::CODE);
    // The repeated announcement must not be told again. A second ServiceDown would turn up in the
    // last expectation of this test, which allows only a ServiceUp.
    second.subject<Routes>().down(MarketData::CODE);
    EXPECT_THAT(notices(until(*session, "ServiceDown")), ElementsAre("ServiceDown //zrk/mktdata publishing"));

    // The first server must have lost its old stream before the code comes back. Otherwise
    // untilQuote could take that stream for the new one.
    first.subject<Streams>().awaitStreams(0);
    first.subject<Routes>().up(MarketData::CODE);
    EXPECT_THAT(notices(untilQuote(*session, first)), ElementsAre("ServiceUp //zrk/mktdata publishing"));
}

TEST_P(SubscriptionsOfTwoServers, moveWhenTheirServerGoes) {
    first.behave({Behaviour::GONE});
    const Messages messages = untilQuote(*session, second);
    EXPECT_THAT(messages, Contains("SessionConnectionDown"));
    // The loss of a server is not the end of the subscription: the quote from the second server
    // still carries id 1.
    EXPECT_THAT(messages, Not(Contains("SubscriptionTerminated")));
    EXPECT_THAT(notices(messages), IsEmpty());
    EXPECT_EQ(messages.back().id(), 1);
}

TEST_F(Servers, sendARequestAgainWhereAnEchoIsAnswered) {
    start({&first, &second, &third});
    // The second server fails the probe, so only the third can show that it answers Echo.
    second.subject<Routes>().refuse(ECHO);
    strandRequest();
    Messages messages = session->next(3);
    EXPECT_THAT(messages, Contains("EchoResponse"));
    // The ServiceDown names the first server, and the ServiceUp names none. The answer may come
    // anywhere among the three messages, but these two keep their order.
    EXPECT_THAT(notices(messages), ElementsAre("ServiceDown //zrk/refdata operations:Echo " + first.address(),
                                               "ServiceUp //zrk/refdata operations:Echo"));
    EXPECT_EQ(second.received(PROBES).size(), 1u);
    // One probe was enough to rule this server out, and the request itself never went there.
    EXPECT_THAT(second.received(REQUESTS), IsEmpty());

    // The first server's late answer counts for nothing, and later requests go to the third.
    first.subject<Routes>().refuse(ECHO, false);
    first.release();
    ASSERT_OK(ask(*session, 2));
    // If the released answer to request 1 were passed on, it would arrive here with id 1.
    EXPECT_EQ(session->next().id(), 2);
    // Two requests: the stranded one sent again, and request 2.
    EXPECT_EQ(third.received(REQUESTS).size(), 2u);
}

TEST_F(Servers, areProbedAgainWhenAllHaveRefused) {
    start({&first, &second});
    // Only the first probe fails. The second gets the usual answer, so the request goes through
    // after exactly two probes.
    second.serve(
        PROBES, [](const Packet& packet) { packet.fail(); }, 1);
    strandRequest();
    EXPECT_THAT(session->next(3), UnorderedElementsAre("ServiceDown", "ServiceUp", "EchoResponse"));
    EXPECT_EQ(second.received(PROBES).size(), 2u);
}

TEST_F(Servers, letTheSessionStopWhileAProbeOrItsTimerWaits) {
    for (const bool isHeld : {false, true}) {
        start({&first, &second});
        // In the first round the probe is refused, so the session is left waiting to try again. In
        // the second the probe is held and stays unanswered.
        isHeld ? second.hold(PROBES) : second.subject<Routes>().refuse(ECHO);
        // Undoes what strandRequest did to the first server in the round before. The recorded
        // packets are forgotten as well, or the awaits below could be satisfied by old ones.
        first.subject<Routes>().refuse(ECHO, false);
        for (Server* server : {&first, &second}) server->forgetPackets();
        strandRequest();
        second.await(PROBES);
        ASSERT_OK(zrkapi_Session_stop(*session));
        EXPECT_EQ(session->drain().back(), "SessionTerminated");
    }
}

TEST_F(Servers, mayAnnounceNonsense) {
    start({&first});
    session->open(ReferenceData::NAME);
    // Two good entries, which are then cut at several lengths. The list below also has an empty
    // payload and a whole one with codes such as 12345 and -1.
    const std::string two = Routes::payload({{ECHO, false}, {ReferenceData::SEARCH_CODE, false}}).bytes;
    for (const std::string& bytes :
         {std::string(), two.substr(0, 8), two.substr(0, 24),
          Routes::payload({{12345, false}, {-1, false}, {0, true}}).bytes, two.substr(0, 36)}) {
        // Sent straight to the connection, because Routes would only build well-formed
        // announcements.
        first.peers().at(0).send(Routes::header(), {bytes, 0});
    }
    // This proper announcement comes last. Exactly one ServiceDown and one ServiceUp for Echo show
    // that the session got through the odd payloads and told nothing about other operations.
    first.subject<Routes>().up(ECHO);
    EXPECT_THAT(notices(session->next(2)), ElementsAre("ServiceDown //zrk/refdata operations:Echo " + first.address(),
                                                       "ServiceUp //zrk/refdata operations:Echo"));
}

TEST(OneServer, isDownAndUpAroundAGapInWhichRequestsWait) {
    Server server;
    Session session(Options(server.port()).reconnecting());
    session.start();
    session.open(ReferenceData::NAME);
    // Set before the connection is broken, so that a quick reconnect does not close the gap before
    // the request is sent.
    server.behave({Behaviour::SILENT}, 2);
    server.behave({Behaviour::GONE}, 1);
    EXPECT_THAT(notices(until(session, "ServiceDown")), ElementsAre("ServiceDown //zrk/refdata publishing"));
    // Sending succeeds without a connection. The request waits in the session and is answered
    // after the reconnect.
    ASSERT_OK(ask(session, 1));
    server.behave({});
    const Messages messages = session.next(3);
    // The order is left open here, since the answer and the notices do not depend on each other.
    EXPECT_THAT(messages, UnorderedElementsAre("SessionConnectionUp", "ServiceUp", "EchoResponse"));
    EXPECT_THAT(notices(messages), ElementsAre("ServiceUp //zrk/refdata publishing"));
}

// Whatever part of the session took a lost connection for a living one would send there for ever.
TEST_F(Servers, thatGoAsTheyComeLeaveNoTrace) {
    for (int round = 0; round < 20; ++round) {
        first.behave({Behaviour::GONE, 3});
        // The failing server is put at index 0 and the good one at index 1, so the session has to
        // deal with the failing one as well.
        session.emplace(Options(second.port()).setServer(first.port(), 0).setServer(second.port(), 1));
        ASSERT_OK(zrkapi_Session_startAsync(*session));
        // The number of yields grows from 0 to 950, which moves the moment of the loss across
        // different stages of the start.
        for (int i = 0; i < round * 50; ++i) std::this_thread::yield();
        first.behave({Behaviour::GONE});
        session->await("SessionStarted");
        session->open(ReferenceData::NAME);
        ASSERT_OK(ask(*session, 1));
        // A request sent to the dead connection would never be answered, so the answer shows that
        // it went to the living server.
        session->await("EchoResponse");
    }
}

// ---- Clusters

struct ClusterOfThree : testing::Test {
    // The servers join in this order, which is also the order in which the cluster's endpoints are
    // expected. The session exists by now but has not started.
    ClusterOfThree() {
        for (Server* server : {&first, &second, &third}) clusterOf(*server).join("east");
    }
    static Cluster& clusterOf(Server& server) { return server.subject<Cluster>(); }

    static Strings addresses(const Element& endpoints) {
        Strings texts;
        for (const Element& endpoint : endpoints.items()) texts.push_back(endpoint["address"].string());
        return texts;
    }

    // Told to all three, since any of them may be the one asked to resolve a topic. An empty id
    // takes the preference away.
    void routeTo(const std::optional<std::string>& id) {
        for (Server* server : {&first, &second, &third}) server->subject<Streams>().routeTo(id);
    }

    void loseAllButTheFirst() {
        for (Server* server : {&third, &second}) {
            server->behave({Behaviour::GONE});
            // Each loss is seen before the next one is caused, so both messages are used up when
            // this returns.
            until(session, "SessionConnectionDown");
        }
    }

    // Up to the moment when all is connected and told.
    Messages start() {
        EXPECT_OK(zrkapi_Session_start(session));
        // Five messages: three SessionConnectionUp, one SessionClusterInfo and one SessionStarted.
        return session.next(5);
    }

    Server first{Cluster::instance("p1")}, second{Cluster::instance("p2")}, third{Cluster::instance("p3")};
    // The session names only the first server and must learn of the others from the cluster.
    // Declared last, it is destroyed before the servers.
    Session session{Options(first.port())};
};

TEST_F(ClusterOfThree, isFoundFromOneInstance) {
    const Messages messages = start();
    ASSERT_THAT(messages, UnorderedElementsAre("SessionConnectionUp", "SessionConnectionUp", "SessionConnectionUp",
                                               "SessionClusterInfo", "SessionStarted"));
    const Message& info = *std::find(messages.begin(), messages.end(), "SessionClusterInfo");
    EXPECT_EQ(info.eventType(), ZRKAPI_EVENTTYPE_SESSION_STATUS);
    EXPECT_EQ(info["name"].string(), "east");
    EXPECT_THAT(addresses(info["endpoints"]), ElementsAre(first.address(), second.address(), third.address()));
    // The one stream is the cluster's own subscription. It is held at a single instance, so the
    // second has none.
    EXPECT_EQ(first.subject<Streams>().openStreams().size(), 1u);
    EXPECT_THAT(second.subject<Streams>().openStreams(), IsEmpty());
}

TEST_F(ClusterOfThree, isConnectedOnceToEachInstanceWhateverTheProgramNames) {
    // Three entries for two addresses: the first server stands at index 0 and again at 2. Three
    // connections are still expected, one for each instance.
    Session naming{Options(first.port()).setServer(second.port(), 1).setServer(first.port(), 2)};
    ASSERT_OK(zrkapi_Session_start(naming));
    Messages messages = until(naming, "SessionStarted");
    // Captures messages by reference, so later calls also count the messages added since.
    const auto count = [&](const char* type) { return std::count(messages.begin(), messages.end(), type); };
    while (count("SessionConnectionUp") < 3) messages.push_back(naming.next());
    for (Server* server : {&first, &second, &third}) EXPECT_TRUE(server->waitForConnections(1));

    routeTo("p1");
    ASSERT_OK(naming.subscribe({{ALDER, 1}}));
    // A whole subscription up to its quote gives a surplus connection time to show itself before
    // the counts are checked again.
    for (const Message& message : untilQuote(naming, first)) messages.push_back(message);
    EXPECT_EQ(count("SessionConnectionUp"), 3);
    EXPECT_EQ(count("SessionConnectionDown"), 0);
}

TEST_F(ClusterOfThree, tellsOfInstancesThatJoinAndLeave) {
    start();
    Server fourth(Cluster::instance("p4"));
    clusterOf(fourth).join("east");
    const Messages joined = session.next(2);
    ASSERT_THAT(joined, UnorderedElementsAre("SessionClusterUpdate", "SessionConnectionUp"));
    // The two messages may come in either order. If the first is SessionConnectionUp the
    // comparison is true and picks index 1, otherwise index 0, so the update is always chosen.
    EXPECT_THAT(addresses(joined[joined[0] == "SessionConnectionUp"]["endpointsAdded"]), ElementsAre(fourth.address()));

    clusterOf(first).leave();
    const Messages left = session.next(2);
    // The first instance carried the cluster's subscription, so after the update a new
    // SessionClusterInfo comes from the next one.
    ASSERT_THAT(left, ElementsAre("SessionClusterUpdate", "SessionClusterInfo"));
    EXPECT_THAT(addresses(left[0]["endpointsRemoved"]), ElementsAre(first.address()));
    EXPECT_EQ(second.subject<Streams>().openStreams().at(0).uts, Cluster::TOPIC);
}

TEST_F(ClusterOfThree, keepsBothKindsOfSubscriptionThroughTheLossOfInstances) {
    start();
    routeTo("p1");
    ASSERT_OK(session.subscribe({{ALDER, 1}}));
    untilQuote(session, first);

    // Both routes are set before the first instance goes. The program's subscription must then
    // move to p3 and the cluster's own to p2, so that each has to find its way by itself.
    routeTo("p3");
    second.subject<Streams>().resolveTo(Cluster::TOPIC, {{Cluster::TOPIC, "p2"}});
    first.behave({Behaviour::GONE});
    Messages messages = until(session, "SessionClusterInfo");
    for (const Message& message : untilQuote(session, third)) messages.push_back(message);
    second.subject<Streams>().awaitStream(Cluster::TOPIC);
    EXPECT_THAT(notices(messages), IsEmpty());
    for (const Message& message : messages) {
        // Apart from the session's status, only messages of subscription 1 may reach the program.
        // Those of the cluster's own subscription must stay inside the session.
        if (message.eventType() != ZRKAPI_EVENTTYPE_SESSION_STATUS) {
            EXPECT_EQ(message.id(), 1) << message;
        }
    }
}

TEST_F(ClusterOfThree, isServedByAnInstanceThatHasLeftWhereThereIsNoOther) {
    start();
    routeTo("p2");
    ASSERT_OK(session.subscribe({{ALDER, 1}}));
    untilQuote(session, second);
    // Takes back the preference for p2, which is about to go and could no longer serve the stream.
    routeTo({});
    clusterOf(first).leave();
    until(session, "SessionClusterUpdate");
    loseAllButTheFirst();
    // The first instance has left the cluster but is still connected, and with the others gone it
    // must take the subscription.
    untilQuote(session, first);
}

TEST_F(ClusterOfThree, isNotLostWithAnInstanceThatLeavesItAndComesBackAlone) {
    clusterOf(first).announcePort(1);  // nobody is there, so that only the program's own address leads back to it
    Session other(Options(first.port()).reconnecting());
    ASSERT_OK(zrkapi_Session_start(other));
    other.next(5);
    first.behave({Behaviour::SILENT}, 2);
    first.drop();
    until(other, "SessionClusterInfo");  // from the next instance
    // It leaves while it is disconnected, so the cluster no longer leads to it when it answers
    // again.
    clusterOf(first).leave();
    until(other, "SessionClusterUpdate");
    first.behave({}, 2);
    until(other, "SessionConnectionUp");

    first.behave({Behaviour::GONE});
    until(other, "SessionConnectionDown");
    // With the first server gone once more, the subscription can be activated only if the session
    // has kept the other instances.
    ASSERT_OK(other.subscribe({{ALDER, 1}}));
    until(other, "SubscriptionStreamsActivated");
}

TEST_F(ClusterOfThree, letsAnInstanceLeaveInTheMiddleOfASubscription) {
    start();
    // With the others gone, the first instance is the only one that can resolve the topic and
    // serve the stream.
    loseAllButTheFirst();
    const Filter resolutions{MessageType::RESOLVEANDROUTE_REQUEST};
    first.hold(resolutions);
    ASSERT_OK(session.subscribe({{ALDER, 1}}));
    first.await(resolutions, 2);  // the other is the cluster's own
    clusterOf(first).leave();
    until(session, "SessionClusterUpdate");
    // Released only after the session has seen the instance leave, so the answer arrives for a
    // subscription begun under the old membership.
    first.release();
    untilQuote(session, first);
}

// The log comes before the session, whose parts keep the threshold that they find.
struct LoggedCluster : Log, ClusterOfThree {
    // Base classes are built in the order of their declaration, so the threshold is set before the
    // session member is made.
    LoggedCluster() : Log(ZRKAPI_LOGGING_WARN) {}
};

TEST_F(LoggedCluster, warnsOfALostStreamOnlyIfItIsUnknown) {
    start();
    routeTo("p1");
    Streams& streams = first.subject<Streams>();
    ASSERT_OK(session.subscribe({{ALDER, 1}}));
    const network::Stream stream = streams.awaitStream(ALDER);

    streams.lose(stream);
    // The same stream is lost twice. The first loss ends a known subscription without a warning;
    // by the second the stream is unknown, which gives the one record expected below.
    streams.lose(stream);
    until(session, "SubscriptionTerminated");
    ASSERT_OK(session.subscribe({{ALDER, 2}}));
    until(session, "SubscriptionStreamsActivated");  // on the same connection, behind both
    EXPECT_THAT(recordsWith("SubscriptionLost"), ElementsAre(HasSubstr("unknown data set")));
}

TEST(ClusterService, neverHoldsUpAStartByBadAnswers) {
    const network::ClusterInstance somebody{"p9", "127.0.0.1", 1};
    // Each case spoils the cluster service in one way: it is undefined, its topic is refused, the
    // server is no member, or the greeting lacks a name, lacks instances or lists bad ones.
    const std::function<void(Server&)> cases[] = {
        [](Server& server) { server.subject<Metadata>().undefine(Cluster::NAME); },
        [](Server& server) { server.subject<Streams>().refuse(Cluster::TOPIC); },
        [](Server& server) { server.subject<Cluster>().leave(); },
        [&](Server& server) {
            server.subject<Cluster>().greetWith({{}, {somebody}});
        },
        [](Server& server) {
            server.subject<Cluster>().greetWith({"east", {}});
        },
        [](Server& server) {
            // The first three instances each lack one part: the id, the host or the port. The last
            // has port 70000, above the highest possible 65535.
            server.subject<Cluster>().greetWith(
                {"east", {{{}, "h", 1}, {"a", {}, 1}, {"b", "h", {}}, {"c", "h", 70000}}});
        }};
    for (const auto& spoil : cases) {
        Server server(Cluster::instance("p1"));
        server.subject<Cluster>().join("east");
        // Spoiled after join, so that a greeting or a departure set by the case is not overwritten
        // by it.
        spoil(server);
        Session session{Options(server.port())};
        ASSERT_OK(zrkapi_Session_start(session));
        server.obey("garble");
        const Messages messages = until(session, "SessionStarted");
        // Whatever the cluster service said, the session starts with the one server that the
        // program named.
        EXPECT_EQ(messages.back()["initialEndpoints"].items().size(), 1u);
        for (const Message& message : messages) EXPECT_EQ(message.eventType(), ZRKAPI_EVENTTYPE_SESSION_STATUS);
        session.open(ReferenceData::NAME);
    }
}

TEST(ClusterService, neverHoldsUpAStartBySilence) {
    Server server(Cluster::instance("p1"));
    server.hold({.serviceCode = Metadata::CODE});
    Options options(server.port());
    zrkapi_SessionOptions_setConnectTimeout(options, 300);
    zrkapi_SessionOptions_setNumStartAttempts(options.reconnecting(), 1000);
    Session session(options);
    // The answer about the service never comes, and the start must succeed all the same.
    EXPECT_OK(zrkapi_Session_start(session));
}

TEST_F(ClusterOfThree, letsASessionStopWhileItsServiceIsBeingOpened) {
    first.hold({.serviceCode = Metadata::CODE});
    // Started asynchronously, so that the test can stop the session while the answer is being
    // held.
    ASSERT_OK(zrkapi_Session_startAsync(session));
    first.await({.serviceCode = Metadata::CODE});
    ASSERT_OK(zrkapi_Session_stop(session));
    // The session never got as far as SessionStarted, so it ends with SessionStartupFailure and
    // not with SessionTerminated.
    EXPECT_THAT(session.drain(), ElementsAre("SessionConnectionUp", "SessionConnectionDown", "SessionStartupFailure"));
}

TEST_F(ClusterOfThree, endsEverySessionOnceWheneverItIsStopped) {
    // The fixed seed gives the same draws in every run; only the timing of the threads differs.
    std::minstd_rand random(1);
    for (int round = 0; round < 200; ++round) {
        Session each(Options(first.port()).reconnecting(), round % 2 ? PULLED : HANDLED);
        ASSERT_OK(zrkapi_Session_startAsync(each));
        // Takes 0 to 4 messages, so the stop falls at different points of a start that has five.
        Messages messages = each.next(random() % 5);
        for (unsigned i = random() % 4; i > 0; --i) clusterOf(third).join("east");  // updates are under way
        ASSERT_OK(zrkapi_Session_stop(each));
        for (const Message& message : each.drain()) messages.push_back(message);
        const auto isFinal = [](const Message& m) { return m == "SessionTerminated" || m == "SessionStartupFailure"; };
        // The first final message must also be the last of all: with six messages, at index 5. An
        // earlier one, a second one or none at all fails.
        ASSERT_EQ(std::find_if(messages.begin(), messages.end(), isFinal) - messages.begin(), std::ssize(messages) - 1);
    }
}

// ---- The example

TEST(FailoverExample, printsWhoComesAndGoes) {
    Program network({NETWORK "/simulated_network", "0"});
    const std::string plain = std::to_string(network.awaitPort());
    // One instance at a time: its port is read before the next is started, so the ports cannot be
    // mixed up.
    const auto startInstance = [&](const std::string& id) {
        network.tell("server 0 " + id + " east");
        return std::to_string(network.awaitPort());
    };
    const std::string first = startInstance("p1");
    Program example({EXAMPLES "/failover", "127.0.0.1:" + first, "127.0.0.1:" + plain});
    EXPECT_EQ(example.await("cluster east has "), "127.0.0.1:" + first);
    example.await("answer ");
    const std::string second = startInstance("p2");
    EXPECT_EQ(example.await("cluster east gains "), "127.0.0.1:" + second);

    network.tell("stop " + first);
    EXPECT_EQ(example.await("connection down: "), "127.0.0.1:" + first);
    // A quote after the loss shows that the subscription has moved to a server that is left.
    example.await("quote ");
    network.tell("down 600");
    // Two servers are left, and the notice comes only when the code is down at both. One of them
    // coming up again is enough for the service up.
    network.tell("at " + second + " down 600");
    EXPECT_EQ(example.await("service down: "), "//zrk/mktdata");
    network.tell("up 600");
    EXPECT_EQ(example.await("service up: "), "//zrk/mktdata");
    example.await("quote ");
    example.await("answer ");
    example.interrupt();
    EXPECT_EQ(example.finish(), 0);
}

TEST(Example, goesOnAfterAQuoteWithoutAPrice) {
    Server server;
    Program example({EXAMPLES "/failover", server.address()});
    // A quote with only a bid, for which the example must print a dash and then carry on with the
    // next quote.
    server.subject<Streams>().awaitStream(ALDER).send(Tick(MarketData::QUOTE).add(MarketData::BID, 41.25));
    EXPECT_EQ(example.await("quote "), "-");
    server.subject<MarketData>().tick();
    EXPECT_NE(example.await("quote "), "-");
    example.interrupt();
}

TEST(FailoverExample, goesOnAfterARestartOfAllServers) {
    Server first, second;
    // Set before the example starts, so that quotes come without a call of tick, after the restart
    // as well.
    for (Server* server : {&first, &second}) server->subject<MarketData>().tickAtOnce();
    Program example({EXAMPLES "/failover", first.address(), second.address()});
    for (const char* text : {"connection up: ", "connection up: ", "quote "}) example.await(text);
    for (Server* server : {&first, &second}) restart(server, 1);
    // The quote and the answer after the notice show that both the subscription and the requests
    // have recovered.
    for (const char* text : {"service down: ", "quote ", "answer "}) example.await(text);
    example.interrupt();
}

}  // namespace
}  // namespace Tarnwell::kit
