#include "zrkapi_clusterservicehandler.h"

#include <gmock/gmock.h>

#include "qenmt_testtimesource.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testsessioncontext.h"

namespace Tarnwell {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using Strings = std::vector<std::string>;

// Both collaborators, which write down what they are told.
struct Recorder : ClusterServiceHandler::IPlatformController, ClusterServiceHandler::ISubscriptionManager {
    void addInstance(int master, const ClusterServiceHandler::ClusterInstance& instance) override {
        calls.push_back("add " + std::to_string(master) + " " + testing::PrintToString(instance));
    }
    void removeInstance(const PointOfPresenceId& id) override { calls.push_back("remove " + id); }
    void isolatedSuccess(const ConnectionContext& connection) override { note("isolated", connection); }
    void clusterSuccess(const ConnectionContext& connection) override { note("cluster", connection); }

    int subscribe(const SubscriptionListImpl& list, const ConnectionContext& connection) override {
        EXPECT_EQ(list.entries.at(0).subscription, "//zrk/apiclstr/cluster_update");
        EXPECT_TRUE(list.entries.at(0).terminatesOnFailover);
        ids.push_back(list.entries.at(0).id);
        note("subscribe", connection);
        return subscribeResult;
    }
    void connectionDown(const ConnectionContext& connection) override { note("down", connection); }
    void processMessage(const apimsg::MessageProlog&, const qenbb::Blob&, const ConnectionContext&) override {}

    void note(const std::string& call, const ConnectionContext& connection) {
        calls.push_back(call + " " + std::to_string(connection.platformId()));
    }

    Strings calls;
    std::vector<OwnedCorrelationId> ids;
    int subscribeResult = 0;
};

constexpr std::chrono::seconds INFO_TIMEOUT{5};

// What is null is missing.
struct Instance {
    const char *id, *ipaddress = "10.0.0.1", *port = "8194";
};
using Arrays = std::map<std::string, std::vector<Instance>>;

struct ClusterHandler : testing::Test {
    ClusterHandler() {
        const auto makeSubscriptionManager = [this](const EventPublisher& given) {
            publisher = given;
            return recorder;
        };
        handler = ClusterServiceHandler::create(context, {1, domains, recorder, makeSubscriptionManager, INFO_TIMEOUT});
    }

    // Platform 0 is the instance p0, and so on.
    ConnectionContext connect(int platformId, bool isNamed = true, bool hasClusterService = true) {
        const ConnectionContext connection = context.proxy->connect(platformId);
        TestPlatformProxy::Connection& server = context.proxy->connection(connection);
        server.pointOfPresenceId = "p" + std::to_string(platformId);
        if (isNamed) server.type = PlatformProxy::NAMED_SERVER;
        if (hasClusterService) server.properties["CLUSTER_INFO_SUPPORTED"] = "";
        handler->connectionUp(connection);
        return connection;
    }

    Ref<MessageImpl> makeMessage(const char* type, const char* name, const Arrays& arrays) {
        SchemaTypeDefImpl* const text = schema.type(ZRKAPI_DATATYPE_STRING);
        SchemaTypeDefImpl* const number = schema.type(ZRKAPI_DATATYPE_INT32);
        const auto field = [&](const char* name) { return SchemaFieldProperties{.name = Name(name), .type = text}; };
        const auto array = [&](const char* name) {
            const SchemaFieldProperties port{.name = Name("port"), .type = name == arrayWithTextPorts ? text : number};
            return SchemaFieldProperties{.name = Name(name),
                                         .type = schema.sequence({field("id"), field("ipaddress"), port}),
                                         .maxValues = unbounded};
        };
        const auto root = std::make_shared<FieldImpl>(definitions.emplace_back(
            SchemaFieldProperties{.name = Name(type),
                                  .type = schema.sequence({field("name"), array("instances"), array("instancesAdded"),
                                                           array("instancesRemoved")})}));
        const auto set = [](FieldImpl* element, const char* name, const char* value) {
            if (value) (void)element->setElement(Name(name), std::string(value));
        };
        set(root.get(), "name", name);
        for (const auto& [arrayName, instances] : arrays) {
            FieldImpl *elements = nullptr, *element = nullptr;
            EXPECT_EQ(root->getOrMakeElement(&elements, Name(arrayName)), 0);
            for (const Instance& each : instances) {
                EXPECT_EQ(elements->appendElement(&element), 0);
                set(element, "id", each.id), set(element, "ipaddress", each.ipaddress), set(element, "port", each.port);
            }
        }
        return make<MessageImpl>(root, recorder->ids.back());
    }

    // These return the calls since the last time. The messages are of the newest subscription.
    Strings calls() {
        context.settle();
        return std::exchange(recorder->calls, {});
    }
    Strings data(const char* type, const char* name, const Arrays& arrays) {
        publisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA, makeMessage(type, name, arrays)));
        return calls();
    }
    Strings status(const char* type) {
        publisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS, makeMessage(type, nullptr, {})));
        return calls();
    }

    // On one line, without blanks.
    Strings told() {
        Strings texts;
        for (const Ref<MessageImpl>& message : context.takeMessages()) {
            std::ostringstream stream;
            message->elements->print(stream, 0, -1);
            std::erase(texts.emplace_back(stream.str()), ' ');
        }
        return texts;
    }

    ConnectionContext formCluster() {
        const ConnectionContext first = connect(0);
        data("ClusterInfo", "C", {{"instances", {{"p0"}, {"p1"}}}});
        connect(1);
        EXPECT_THAT(calls(), IsEmpty());
        told();
        return first;
    }

    std::string arrayWithTextPorts;
    TestSchema schema;
    std::deque<SchemaFieldDefImpl> definitions;
    TestSessionContext context;
    const std::shared_ptr<RoutingDomainManager> domains =
        std::make_shared<RoutingDomainManager>(SessionParametersImpl(), 0);
    const std::shared_ptr<Recorder> recorder = std::make_shared<Recorder>();
    EventPublisher publisher;
    std::shared_ptr<ClusterServiceHandler> handler;
};

TEST_F(ClusterHandler, subscribesOnlyAtANamedServerWithTheServiceAndListsOnlyConfiguredOnes) {
    const ConnectionContext plain = connect(0, false, true);
    connect(1, true, false);
    connect(2);
    EXPECT_THAT(calls(), ElementsAre("subscribe 2"));
    std::vector<RoutingDomain> listed;
    domains->getDomains(&listed);
    ASSERT_EQ(listed.size(), 1u);
    EXPECT_FALSE(listed[0].isRoutable);

    handler->connectionDown(plain);
    EXPECT_TRUE(domains->getDomains(&listed));
    handler->connectionFailed(plain);
    EXPECT_FALSE(domains->getDomains(&listed));
}

TEST_F(ClusterHandler, addsTheCompleteInstancesAndTellsOfThem) {
    connect(0);
    calls();
    const std::vector<Instance> instances = {
        {"p0"},          {nullptr},           {"x", nullptr}, {"x", "h", nullptr}, {"x", "h", "70000"},
        {"x", "h", "0"}, {"p1", "h", "65535"}};
    for (int time = 0; time < 2; ++time) {
        EXPECT_THAT(data("ClusterInfo", "C", {{"instances", instances}}),
                    ElementsAre("add 0 p0|10.0.0.1:8194", "add 0 p1|h:65535", "cluster 0"));
        EXPECT_THAT(told(),
                    ElementsAre(R"(SessionClusterInfo={name="C"endpoints[]={endpoints={address="10.0.0.1:8194"})"
                                R"(endpoints={address="h:65535"}}})"));
    }
    EXPECT_THAT(data("ClusterUpdate", "C",
                     {{"instancesAdded", {{"p2"}, {"x", "h", "-1"}}}, {"instancesRemoved", {{"p1", "h", "0"}}}}),
                ElementsAre("add -1 p2|10.0.0.1:8194", "remove p1"));
    EXPECT_THAT(told(), ElementsAre(R"(SessionClusterUpdate={name="C")"
                                    R"(endpointsAdded[]={endpointsAdded={address="10.0.0.1:8194"}})"
                                    R"(endpointsRemoved[]={endpointsRemoved={address="h:0"}}})"));
}

TEST_F(ClusterHandler, keepsAnInstanceThatMoves) {
    connect(0);
    calls();
    data("ClusterInfo", "C", {{"instances", {{"p0"}, {"p1"}}}});
    told();
    EXPECT_THAT(data("ClusterUpdate", "C",
                     {{"instancesAdded", {{"p0", "new"}, {"p1", "new"}}}, {"instancesRemoved", {{"p0"}, {"p1"}}}}),
                ElementsAre("add -1 p0|new:8194", "add -1 p1|new:8194"));
    EXPECT_THAT(told(), ElementsAre(HasSubstr("endpointsRemoved={address=\"10.0.0.1:8194\"}")));
}

TEST_F(ClusterHandler, skipsAMessageThatItCannotReadAndLetsTheSessionStart) {
    connect(0);
    calls();
    const std::vector<Instance> good = {{"p1"}};
    EXPECT_THAT(data("ClusterInfo", "C", {}), ElementsAre("isolated 0"));
    EXPECT_THAT(data("ClusterInfo", nullptr, {{"instances", good}}), ElementsAre("isolated 0"));
    arrayWithTextPorts = "instances";
    EXPECT_THAT(data("ClusterInfo", "C", {{"instances", good}}), ElementsAre("isolated 0"));
    arrayWithTextPorts = "instancesRemoved";
    EXPECT_THAT(data("ClusterUpdate", nullptr, {{"instancesAdded", good}}), IsEmpty());
    EXPECT_THAT(data("ClusterUpdate", "C", {{"instancesAdded", good}, {"instancesRemoved", good}}), IsEmpty());
    EXPECT_THAT(data("Other", "C", {{"instances", good}}), IsEmpty());
    publisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA, make<MessageImpl>()));
    EXPECT_THAT(told(), IsEmpty());

    EXPECT_THAT(data("ClusterInfo", "C", {{"instances", good}}), ElementsAre("add 0 p1|10.0.0.1:8194", "cluster 0"));
}

TEST_F(ClusterHandler, letsTheSessionStartWithoutASubscription) {
    connect(0);
    EXPECT_THAT(status("SubscriptionFailure"), ElementsAre("subscribe 0", "isolated 0"));
    EXPECT_THAT(status("SubscriptionFailure"), IsEmpty());
    EXPECT_THAT(data("ClusterInfo", "C", {{"instances", {{"p1"}}}}), IsEmpty());
    recorder->subscribeResult = -1;
    connect(1);
    EXPECT_THAT(calls(), ElementsAre("subscribe 1", "isolated 1"));
}

TEST_F(ClusterHandler, letsTheSessionStartWhenNoInfoComesInTime) {
    qenmt::TestTimeSource time(context.timerScheduler->dispatcher());
    ASSERT_EQ(context.timerScheduler->start(), 0);
    connect(0);
    time.advanceTimeAndWait(INFO_TIMEOUT - std::chrono::milliseconds(1));
    EXPECT_THAT(calls(), ElementsAre("subscribe 0"));
    time.advanceTimeAndWait(std::chrono::milliseconds(1));
    EXPECT_THAT(calls(), ElementsAre("isolated 0"));
    EXPECT_THAT(data("ClusterInfo", "C", {{"instances", {{"p1"}}}}),
                ElementsAre("add 0 p1|10.0.0.1:8194", "cluster 0"));
}

TEST_F(ClusterHandler, movesTheSubscriptionWhenItEnds) {
    const ConnectionContext first = formCluster();
    EXPECT_THAT(status("SubscriptionStarted"), IsEmpty());
    EXPECT_THAT(status("SubscriptionTerminated"), ElementsAre("subscribe 0"));
    handler->connectionDown(first);
    EXPECT_THAT(status("SubscriptionTerminated"), ElementsAre("down 0", "isolated 0", "subscribe 1"));
    EXPECT_THAT(told(), IsEmpty());
    data("ClusterUpdate", "C", {});
    domains->connectionDown("p1");
    EXPECT_THAT(status("SubscriptionTerminated"), IsEmpty());
}

TEST_F(ClusterHandler, givesUpAServerThatEndsTwoSubscriptionsWithoutAWord) {
    connect(0);
    EXPECT_THAT(status("SubscriptionTerminated"), ElementsAre("subscribe 0", "subscribe 0"));
    EXPECT_THAT(status("SubscriptionTerminated"), ElementsAre("isolated 0"));
}

TEST_F(ClusterHandler, movesTheSubscriptionWhenItsInstanceLeaves) {
    formCluster();
    EXPECT_THAT(data("ClusterUpdate", "C", {{"instancesRemoved", {{"p0"}}}}), ElementsAre("remove p0", "subscribe 1"));
    EXPECT_THAT(told(), ElementsAre(HasSubstr("endpointsRemoved={")));
}

TEST_F(ClusterHandler, readsNothingOnceItIsGone) {
    formCluster();
    context.settle();
    handler.reset();
    EXPECT_THAT(status("SubscriptionTerminated"), IsEmpty());
}

}  // namespace
}  // namespace Tarnwell
