#include <gmock/gmock.h>

#include <thread>

#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"
#include "zrkapi_subscriptiondataeventimpl.h"
#include "zrkapi_testidentity.h"
#include "zrkapi_testsubscriptions.h"
#include "zrkapi_testutil.h"

namespace Tarnwell {
namespace {

using enum RequestResult::Type;
using testing::Contains;
using testing::HasSubstr;
using Routers = std::vector<std::string>;

// Every record is composed.
struct TracedTest : qutl::LoggerManagerTest {
    TracedTest() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::TRACE, 0, 0); }
};

template <SubscriptionWorld::Road ROAD>
struct Subscriptions : TracedTest, SubscriptionWorld {
    using SubscriptionWorld::manager;

    Subscriptions() : SubscriptionWorld(ROAD) {}
    void TearDown() override {
        if (manager) {
            EXPECT_EQ(check(), Lines());
        }
    }

    // Subscription 1 to A, with handle 1 on server a.
    void start(const Answer& how = {}) {
        ASSERT_EQ(subscribe(1, "A"), 0);
        answer(how), answerAll(), sent(), told();
    }
    std::string lastMessageText() const {
        std::ostringstream text;
        lastMessage->elements->print(text, 0, -1);
        return text.str();
    }
};
using LegacyRoad = Subscriptions<SubscriptionWorld::LEGACY>;
using RoutedRoad = Subscriptions<SubscriptionWorld::ROUTED>;

#define EXPECT_SENT(...) EXPECT_EQ(sent(), (Lines{__VA_ARGS__}))
#define EXPECT_TOLD(...) EXPECT_EQ(told(), (Lines{__VA_ARGS__}))

// ---- Subscribing

TEST_F(LegacyRoad, AListGoesOutSortedInAsFewMessagesAsItsServicesAllow) {
    ASSERT_EQ(
        subscribe({{idOf(1), "B"}, {idOf(2), "//t/other/X"}, {idOf(3), "/p/A"}, {idOf(4), "C", true}, {idOf(5), "A"}},
                  "FeatureUsage//chart"),
        0);
    EXPECT_SENT("a Subscribe //t/s/A //t/s/B //t/s/p/A", "a SubscribeResolved //t/s/C");
    EXPECT_EQ(provider->last().header().findOption(1047)->data(), std::string_view("chart\0\0\0", 8));
    completeOpening();
    EXPECT_SENT("a Subscribe //t/other/X");
}

TEST_F(LegacyRoad, TicksBeginAndEndWithTheMessagesThatSaySoHoweverLateTheseAreRead) {
    subscribe(1, "A");
    tick(servers[0], 101);
    answer();
    tick(servers[0], 101, 9999), tick(servers[0], 101), tick(servers[1], 101);
    EXPECT_EQ(manager->streamHandleOf(idOf(1)), 1);
    EXPECT_TRUE(manager->hasStreamIn(ticksOf(101), *servers[0].connection));
    EXPECT_FALSE(manager->hasStreamIn(ticksOf(102), *servers[0].connection));
    EXPECT_TRUE(manager->createAddressedEvent(ticksOf(101), *servers[0].connection)->createMessageIterator()->next());
    cancel(1);
    tick(servers[0], 101);
    EXPECT_TOLD("1 Started s1", "1 Activated s1", "1 Quote", "1 Quote", "1 Terminated: Subscription canceled");
    EXPECT_THAT(lastMessageText(), HasSubstr(R"(source = "SubscriptionManager" category = "CANCELED" errorCode = 0)"));
    EXPECT_SENT("a Subscribe //t/s/A", "a Unsubscribe 1");
}

TEST_F(RoutedRoad, EachDataSetIsOpenedWhereItsRouteSays) {
    subscribe({{idOf(1), "A"}, {idOf(2), "R", true}});
    EXPECT_SENT("a Resolve //t/s/A via a b", "a SubscribeResolved //t/s/R");
    answer({.routers = Routers{"b", "a", "gone", ""}});
    EXPECT_TOLD("1 Started s1 s2 s3 s4");
    EXPECT_THAT(lastMessageText(),
                HasSubstr(R"(receivedFrom = { address = "host0:8194" } reason = "Subscriber made a subscription")"));
    EXPECT_SENT("b Route //t/s/A#3 via b", "a Route //t/s/A#2 via a b", "a Open //t/s/A#1", "b Open //t/s/A#0");
    answerRequest(provider->numSent() - 1);
    EXPECT_TOLD("1 Activated s1");
    EXPECT_THAT(lastMessageText(), HasSubstr(R"(endpoint = { address = "host1:8194" })"));
}

TEST_F(LegacyRoad, ARefusedListLeavesNothing) {
    start();
    const SubscriptionListImpl::Entry good{idOf(2), "B"};
    EXPECT_TRUE(failsWith(subscribe({good, {idOf(3), ""}}), 0x20002, "Invalid subscription string '' specified."));
    EXPECT_TRUE(failsWith(subscribe({good, {idOf(3), "ZRK:x"}}), 0x20002,
                          "Quenlark Reserved subscription string: //t/s/ZRK:x"));
    EXPECT_TRUE(failsWith(subscribe({good, {idOf(1), "C"}}), 0x20005,
                          "Duplicate correlation id: [ valueType=INT classId=0 value=1 ]"));
    EXPECT_TRUE(failsWith(subscribe({good, {idOf(2), "C"}}), 6, "Failed to register correlations"));
    EXPECT_TRUE(failsWith(manager->resubscribe({}, "", {}), 0x20002, "No subscriptions specified"));
    EXPECT_TRUE(failsWith(manager->resubscribe({{{idOf(1), "B"}, good}}, "", {}), 0x6000f,
                          "Correlation not found: [ valueType=INT classId=0 value=2 ]"));
    EXPECT_TRUE(failsWith(createTemplate(2, "B"), 0x80013, "No subscription management endpoints for snapshot"));
    EXPECT_SENT();
}

TEST_F(RoutedRoad, ACallThatRunsOutOfMemoryLeavesNothingAndCanBeRepeated) {
    services->isOutOfMemory = true;
    EXPECT_NE(subscribe({{idOf(1), "A"}, {idOf(2), "//t/other/B"}}), 0);
    EXPECT_NE(createTemplate(3, "//t/other/C"), 0);
    EXPECT_TRUE(manager->subscriptions().empty());
    services->isOutOfMemory = false;
    EXPECT_EQ(subscribe(1, "A"), 0);
    EXPECT_EQ(createTemplate(3, "C"), 0);
    answerAll();
    EXPECT_TOLD("1 Started s1", "1 Activated s1", "3 Available");
}

TEST_F(LegacyRoad, SubscriptionsFailWithoutTheirServiceOrAConnectionForTheirIdentity) {
    subscribe(1, "//t/other/A");
    completeOpening(false);
    EXPECT_TOLD("1 Failure: Failed to auto-open corresponding service (//t/other)");
    EXPECT_THAT(lastMessageText(), HasSubstr(R"(source = "Test" category = "NOT_FOUND" errorCode = 2)"));

    subscribe(2, "//t/other/A");
    services->openings.front().completion({}, nullptr), services->openings.clear();
    EXPECT_TOLD("2 Failure: Failed to get schema for: //t/other");

    const auto identity = make<UserHandleImpl>();
    authorizeOn(identity, *servers[1].connection);
    subscribe({{idOf(3), "A"}}, "", identity);
    EXPECT_TOLD("3 Failure: No authorized connection to send SubscriptionRequest");
}

TEST_F(RoutedRoad, RequestsWithoutAnEndpointWaitAndThoseCancelledStayAway) {
    setService(0, false), setService(1, false);
    subscribe({{idOf(1), "A"}, {idOf(2), "B"}});
    EXPECT_EQ(manager->subscriptions().at(0).state(), 0);
    cancel(2);
    EXPECT_SENT();
    setService(1, true);
    EXPECT_SENT("b Resolve //t/s/A via b");
    EXPECT_EQ(manager->subscriptions().at(0).state(), 1);
    EXPECT_TOLD("2 Failure: Subscription canceled");
}

TEST_F(RoutedRoad, AnIdentityTakesOnlyItsOwnSubscriptionsWithIt) {
    start();
    const auto identity = make<UserHandleImpl>();
    authorizeOn(identity, *servers[1].connection);
    subscribe({{idOf(2), "B"}}, "", identity);
    EXPECT_EQ(provider->last().settings.identity, identity);
    answer();
    manager->cancelSubscriptionsByIdentity(*identity);
    answer();
    EXPECT_TOLD("2 Started s2", "2 Terminated: Subscription canceled");
    EXPECT_SENT("b Resolve //t/s/B via b", "b Open //t/s/B#0", "b Close 2");
}

// ---- Requests that fail

TEST_F(RoutedRoad, EachRequestHasItsOwnWayWithEachFailure) {
    const std::string resolve = "1 Failure: Unrecoverable error encountered for ResolveAndRouteRequest: ",
                      route = "1 Terminated: Unrecoverable error encountered for RouteRequest",
                      open = "1 Terminated: Unrecoverable error encountered for OpenRequest.",
                      legacy = "1 Failure: Terminating subscription because of bad response",
                      otherRoute = "b Route //t/s/A#0 via b";
    const Answer refused{.verdict = Answer::REFUSED}, noSelection{.verdict = Answer::NO_SELECTION};
    enum Stage { SUBSCRIBE, RESOLVE, ROUTE, OPEN };
    const struct {
        Stage stage;
        Answer answer;
        std::string outcome;
        std::string ifTerminating = "";  // where that differs
    } cases[] = {
        {SUBSCRIBE, {TIMEOUT}, legacy},
        {SUBSCRIBE, {ERROR_COMM}, legacy},
        {SUBSCRIBE, refused, "1 Failure: Refused"},
        {RESOLVE, {IO_ERROR}, "b Resolve //t/s/A via b", "1 Failure: IO_ERROR/ERROR_COMM"},
        {RESOLVE, {ERROR_COMM}, "b Resolve //t/s/A via b", "1 Failure: IO_ERROR/ERROR_COMM"},
        {RESOLVE, {TIMEOUT}, "b Resolve //t/s/A via a b", "1 Failure: TIMEOUT"},
        {RESOLVE, {AUTH_FAILURE}, resolve},
        {RESOLVE, noSelection, resolve},
        {RESOLVE, refused, "1 Failure: Refused"},
        {ROUTE, {IO_ERROR}, otherRoute},
        {ROUTE, {TIMEOUT}, otherRoute},
        {ROUTE, {ERROR_COMM}, otherRoute},
        {ROUTE, refused, otherRoute},
        {ROUTE, {.routers = Routers{"gone"}}, otherRoute},
        {ROUTE, {SEND_FAILURE}, route},
        {ROUTE, noSelection, route},
        {OPEN, {IO_ERROR}, otherRoute, "1 Terminated: IO_ERROR or TIMEOUT for terminateOnFailover subscription."},
        {OPEN, {TIMEOUT}, otherRoute, "1 Terminated: IO_ERROR or TIMEOUT for terminateOnFailover subscription."},
        {OPEN, {ERROR_COMM}, open},
        {OPEN, noSelection, open},
        {OPEN, refused, "1 Terminated: Refused"}};
    for (const auto& [stage, how, outcome, ifTerminating] : cases) {
        for (const bool terminates : {false, true}) {
            if (terminates && stage == ROUTE) continue;  // never gets there
            SubscriptionWorld world(ROUTED);
            world.subscribe({{idOf(1), "A", stage == SUBSCRIBE, false, terminates}});
            if (stage >= ROUTE) world.answer({.routers = Routers{stage == ROUTE ? "gone" : "a"}});
            world.sent(), world.told();
            world.answer(how);
            Lines lines = world.told();
            for (const std::string& line : world.sent()) lines.push_back(line);
            EXPECT_EQ(lines, Lines{terminates && !ifTerminating.empty() ? ifTerminating : outcome})
                << stage << how.type;
            EXPECT_EQ(world.check(), Lines());
        }
    }
}

TEST_F(RoutedRoad, AServerThatInsistsOnARouterWhichCannotServeIsNotAskedWithoutEnd) {
    setService(1, false);
    subscribe(1, "A");
    for (int i = 0; i < 3; ++i) answer({.routers = Routers{"b"}});
    EXPECT_SENT("a Resolve //t/s/A via a", "b Open //t/s/A#0", "a Route //t/s/A#0 via a", "b Close 1");
    EXPECT_TRUE(provider->open().empty());
}

TEST_F(RoutedRoad, AServerThatOnlyCouldNotBeReachedIsAskedAgainAfterAPause) {
    subscribe({{idOf(1), "A"}});
    for (int round = 0; round < 2; ++round) {
        answer({ERROR_COMM}), answer({TIMEOUT});
        EXPECT_SENT("a Resolve //t/s/A via a b", "b Resolve //t/s/A via b");
        passReconnectionInterval();
    }
    answer({.routers = Routers{"gone"}}), answer({.verdict = Answer::REFUSED}), answer({ERROR_COMM});
    sent(), passReconnectionInterval();
    EXPECT_SENT("b Route //t/s/A#0 via b");
    answer({.verdict = Answer::REFUSED}), passReconnectionInterval();
    EXPECT_SENT();
}

TEST_F(RoutedRoad, ASubscriptionBoundToAConnectionUsesNoOtherAndEndsWithIt) {
    const ConnectionContext connection = *servers[1].connection;
    subscribe({{idOf(1), "A", false, false, true}}, "", nullptr, connection);
    answerAll(), told();
    lose(1);
    subscribe({{idOf(2), "A"}}, "", nullptr, connection);
    EXPECT_SENT("b Resolve //t/s/A via b", "b Open //t/s/A#0");
    EXPECT_TOLD("1 Terminated: Failover", "2 Failure: No connection to send subscription request");
}

// ---- Fail-over

TEST_F(LegacyRoad, ASubscriptionFollowsItsServiceUnderTheSameStreamId) {
    start();
    subscribe(2, "B");
    setService(0, false);
    answerAll();  // the answer of the server that was left comes late
    EXPECT_SENT("a Subscribe //t/s/B", "a Unsubscribe 1", "b Subscribe //t/s/A //t/s/B", "a Unsubscribe 2");
    EXPECT_TOLD("1 Deactivated s1", "1 Activated s1", "2 Started s2", "2 Activated s2");

    cancel(2), lose(1), told();
    lose(0), connect(0), answerAll();
    EXPECT_TOLD("1 Activated s1");
    EXPECT_THAT(lastMessageText(), HasSubstr(R"(reason = "Subscription failover")"));
}

TEST_F(RoutedRoad, ALostConnectionHasItsDataSetsRoutedAgain) {
    start({.routers = Routers{"a", "b"}});
    lose(0);
    EXPECT_TOLD("1 Deactivated s1");
    answerAll();
    EXPECT_SENT("b Route //t/s/A#0 via b", "b Open //t/s/A#0");
    EXPECT_TOLD("1 Activated s1");
}

TEST_F(RoutedRoad, AResolvedSubscriptionIsToldOfItsLostConnectionToo) {
    subscribe({{idOf(1), "A", true}}), answerAll(), told();
    lose(0);
    EXPECT_TOLD("1 Deactivated s1");
    answerAll();
    EXPECT_TOLD("1 Activated s1");
}

TEST_F(RoutedRoad, AServerThatHasLeftItsClusterServesWhereThereIsNoOther) {
    subscribe(1, "A");
    leaveCluster(0);
    answerAll();
    EXPECT_SENT("a Resolve //t/s/A via a b", "b Route //t/s/A#0 via b", "b Open //t/s/A#0");
    lose(1);
    answerAll();
    EXPECT_SENT("a Route //t/s/A#0 via a", "a Open //t/s/A#0");
    EXPECT_TOLD("1 Started s1", "1 Activated s1", "1 Deactivated s1", "1 Activated s1");
}

TEST_F(RoutedRoad, SubscriptionsTakeTheLegacyRoadWhereOnlyServersWithoutANameAreLeft) {
    lose(1), servers[1].hasName = false, connect(1);
    start();
    subscribe(2, "B"), answer({ERROR_COMM});
    resubscribe(1, "C", 7), createTemplate(3, "T");
    EXPECT_SENT("a Resolve //t/s/B via a", "a Resolve //t/s/C via a", "a Resolve //t/s/T via a");
    lose(0), answerAll();
    EXPECT_SENT("a Subscribe //t/s/A //t/s/B", "b Subscribe //t/s/A //t/s/B", "b Resubscribe //t/s/C@2");
    EXPECT_TOLD("1 Deactivated s1", "1 Activated s1", "2 Started s2", "2 Activated s2", "1 Started r7 s3",
                "1 Deactivated s1", "1 Activated s3");
}

TEST_F(RoutedRoad, ASubscriptionWithoutStreamsTakesTheLegacyRoadLikeOthers) {
    lose(1), servers[1].hasName = false, connect(1);
    start();
    reresolve(0, 1), resubscribe(1, "A", 7);
    answerRequest(provider->numSent() - 1, {.routers = Routers{}});
    EXPECT_TOLD("1 Started r7", "1 Deactivated s1");
    lose(0), answerAll();
    EXPECT_TOLD("1 Activated s2");
}

TEST_F(RoutedRoad, AServiceThatComesBackKeepsItsStreamsAndTheyCanMoveAgain) {
    start();
    setService(0, false), answer({.routers = Routers{"b"}}), setService(0, true), answer();
    EXPECT_TOLD("1 Deactivated s1", "1 Activated s1");
    EXPECT_SENT("b Route //t/s/A#0 via b", "b Open //t/s/A#0", "b Close 2");
    setService(0, false), answerAll();
    EXPECT_SENT("b Route //t/s/A#0 via b", "b Open //t/s/A#0", "a Close 1");
}

TEST_F(RoutedRoad, AResolverThatGoesDownIsNotWaitedFor) {
    subscribe(1, "A");
    setService(0, false);
    answer();
    EXPECT_SENT("a Resolve //t/s/A via a b", "b Resolve //t/s/A via b");
    EXPECT_TOLD();
}

// ---- The back end

TEST_F(RoutedRoad, AReroutedStreamServesUntilItsSuccessorIsOpen) {
    start();
    reroute(0, 101), answer();  // to where it is
    reroute(0, 101, "a");
    reroute(0, 101, "b"), answer({.verdict = Answer::REFUSED});
    reroute(0, 101), answer({.routers = Routers{"b"}});
    tick(servers[0], 101), answer(), tick(servers[0], 101);
    EXPECT_SENT("a Route //t/s/A#0 via a b", "b Open //t/s/A#0", "a Route //t/s/A#0 via a b", "b Open //t/s/A#0",
                "a Close 1");
    EXPECT_TOLD("1 Quote", "1 Deactivated s1", "1 Activated s1");
    EXPECT_THAT(lastMessageText(), HasSubstr("Backend requested reroute"));
}

TEST_F(RoutedRoad, AStreamLostDuringARerouteLeavesTheSubscriptionToTheReroute) {
    start();
    reroute(0, 101), loseStream(0, 1);
    EXPECT_TOLD("1 Deactivated s1");
    answerAll();
    EXPECT_SENT("a Route //t/s/A#0 via a b", "a Open //t/s/A#0");
    EXPECT_TOLD("1 Activated s1");
    reroute(0, 102, "b"), loseStream(0, 2), answer({.verdict = Answer::REFUSED});
    EXPECT_TOLD("1 Deactivated s1", "1 Terminated: Refused");
}

TEST_F(RoutedRoad, AFailoverThatMeetsARerouteIsMadeUpForWhenThatFails) {
    start();
    reroute(0, 101, "b"), setService(0, false), answer({.verdict = Answer::REFUSED});
    EXPECT_SENT("b Open //t/s/A#0", "b Route //t/s/A#0 via b");
}

TEST_F(RoutedRoad, ANewResolutionReplacesTheDataSets) {
    start();
    reresolve(0, 1), answer({.routers = Routers{}});
    EXPECT_TOLD();
    reresolve(0, 1), answerAll();
    EXPECT_TOLD("1 Deactivated s1", "1 Activated s2");
    sent();
    reresolve(0, 2, resolution("N", {"b", ""})), answerAll();
    EXPECT_SENT("b Open N#0", "a Route N#1 via a b", "a Open N#1", "a Close 2");
    EXPECT_TOLD("1 Deactivated s2", "1 Activated s3", "1 Activated s4");
}

TEST_F(RoutedRoad, LostStreamsEndEachOfTheirSubscriptionsOnce) {
    start({.routers = Routers{"a", "a"}});
    const apimsg::ResultCode why = resultCode(false);
    for (const apimsg::SubscriptionLost& ignored :
         {apimsg::SubscriptionLost{{101}, {}, {}, {}}, {{101}, {why, why}, {}, {}}, {{101}, {why}, {7}, {}}, {}}) {
        report(0, ignored);
    }
    EXPECT_TOLD();
    EXPECT_THAT(observer->takeLines(),
                Contains(HasSubstr("SubscriptionLost for unknown data set with stream handle:7")));
    report(0, apimsg::SubscriptionLost{{101, 102}, {why, why}, {}, {}});
    EXPECT_TOLD("1 Terminated: Refused");
    EXPECT_SENT("a Close 1 2");
}

TEST_F(LegacyRoad, ASharedHandleIsClosedWithItsLastSubscription) {
    subscribe({{idOf(1), "A"}, {idOf(2), "A"}, {idOf(3), "A"}});
    answer({.handle = 7}), sent(), told();
    cancel(1), tick(servers[0], 107), loseStream(0, 7);
    EXPECT_TOLD("1 Terminated: Subscription canceled", "2 Quote", "3 Quote", "2 Terminated: Refused",
                "3 Terminated: Refused");
    EXPECT_SENT("a Unsubscribe 7");
}

// ---- Resubscribing

TEST_F(LegacyRoad, ResubscriptionsTakeTurnsAndKeepTheHandle) {
    subscribe(1, "A");
    resubscribe(1, "B", 1), resubscribe(1, "//t/other/C", 2), resubscribe(1, "D", 3), resubscribe(1, "E", {});
    answer(), told();
    answer({.verdict = Answer::REFUSED}), completeOpening(false), answer({TIMEOUT}), tick(servers[0], 101), answer();
    EXPECT_TOLD("1 Failure r1: Refused", "1 Failure r2: Failed to auto-open corresponding service (//t/other)",
                "1 Failure r3: Resubscription failed because of bad response", "1 Quote", "1 Started s2",
                "1 Deactivated s1", "1 Activated s2");
    EXPECT_SENT("a Subscribe //t/s/A", "a Resubscribe //t/s/B@1", "a Resubscribe //t/s/D@1", "a Resubscribe //t/s/E@1");
    EXPECT_EQ(*manager->subscriptions().at(0).topic, "//t/s/E");
}

TEST_F(LegacyRoad, AResubscriptionThatAMoveOvertakesIsAskedAgainForTheNewHandle) {
    start();
    resubscribe(1, "B", 1), setService(0, false), answerAll();
    EXPECT_SENT("a Resubscribe //t/s/B@1", "a Unsubscribe 1", "b Subscribe //t/s/A", "b Resubscribe //t/s/B@2");
    EXPECT_TOLD("1 Deactivated s1", "1 Activated s1", "1 Started r1 s2", "1 Deactivated s1", "1 Activated s2");
}

TEST_F(RoutedRoad, AResubscriptionOpensNewStreamsOrNoneAndClosesTheOld) {
    start({.routers = Routers{}});
    resubscribe(1, "B", 1), answerAll();
    EXPECT_TOLD("1 Started r1 s1", "1 Activated s1");
    resubscribe(1, "C", 2), answer(), loseStream(0, 1), answer();
    EXPECT_TOLD("1 Started r2 s2", "1 Deactivated s1", "1 Activated s2");
    sent();
    resubscribe(1, "D", 3, true), resubscribe(1, "E", 4), answer({.routers = Routers{}});
    EXPECT_TOLD("1 Started r3", "1 Deactivated s2", "1 Failure r4: Empty route");
    EXPECT_SENT("a Resolve //t/s/D via a b", "a Close 2");
}

// ---- Templates

struct Templates : RoutedRoad {
    Templates() {
        sendsRecaps = false;
        createTemplate(1, "A");
    }
    void makeAvailable() { answerAll(), sent(), told(); }
    void recap(int fragment = 0) { tick(servers[0], 101, 9999, fragment); }
};

TEST_F(Templates, OneRecapAnswersAllThatWait) {
    sendRequest(1, 10), answerAll();
    EXPECT_TOLD("1 Available");
    EXPECT_THAT(lastMessageText(), HasSubstr(R"(address = "host0:8194")"));
    EXPECT_SENT("a Resolve //t/s/A via a b", "a Open //t/s/A#0", "a Recap 1");
    sendRequest(1, 11), tick(servers[0], 101), recap();
    EXPECT_TOLD("10 Response", "11 Response");
    EXPECT_THAT(lastMessageText(), HasSubstr("stream = 101"));
    EXPECT_SENT();
    sendRequest(1, 10), sendRequest(1, 11);
    EXPECT_EQ(sendRequest(1, 11), ZRKAPI_ERROR_DUPLICATE_CORRELATIONID);
    EXPECT_SENT("a Recap 1");
}

TEST_F(Templates, TraceWhatBecomesOfEachRequest) {
    makeAvailable();
    sendRequest(1, 10), sendRequest(1, 11), sendRequest(1, 11), cancel(1), sendRequest(1, 12);
    std::string admissions;
    for (const std::string& line : observer->takeLines()) {
        if (line.starts_with("TRACE zrkapi.session addWaitingRequest has returned: ")) admissions += line.back();
    }
    EXPECT_EQ(admissions, "102");
}

TEST_F(Templates, FragmentsAnswerThoseThatWereThereAtTheFirstAndAReleasedTemplateEndsWithTheLast) {
    makeAvailable();
    sendRequest(1, 10), sendRequest(1, 11), recap(1), sendRequest(1, 12);
    templates.clear();
    EXPECT_TOLD("10 Partial", "11 Partial");
    cancel(11), recap(2), recap(3), recap(2);
    EXPECT_TOLD("10 Partial", "10 Response");
    recap();
    EXPECT_TOLD("12 Response", "1 Terminated: Snapshot request template is canceled");
    EXPECT_SENT("a Recap 1", "a Recap 1", "a Close 1");
}

TEST_F(Templates, EndWithTheirRequestsAndCloseNoStreamThatTheyHaveNot) {
    answer(), sendRequest(1, 10), sent(), cancel(1);
    EXPECT_TOLD("10 RequestFailure: Snapshot request template is canceled",
                "1 Terminated: Snapshot request template is canceled");
    EXPECT_SENT();
    EXPECT_TRUE(failsWith(sendRequest(1, 11), 0x20002, "Request template is in 'Terminated' state"));

    createTemplate(2, "B"), sendRequest(2, 12), templates.erase(2), cancel(12);
    createTemplate(3, "C"), answerRequest(provider->numSent() - 1, {.routers = Routers{}});
    EXPECT_TOLD("2 Terminated: Snapshot request template is canceled", "3 Terminated: Empty route");
}

TEST_F(Templates, ARefusedRecapFailsItsRequestsButALostConnectionAsksAgain) {
    makeAvailable();
    sendRequest(1, 10), answer({.verdict = Answer::REFUSED}), sendRequest(1, 11), answer({ERROR_COMM});
    EXPECT_TOLD("10 RequestFailure: Recap request error response", "11 RequestFailure: Recap request error response");
    sendRequest(1, 12), recap(1), lose(0);
    sendsRecaps = true;
    answerAll();
    EXPECT_TOLD("12 Partial", "1 Pending", "1 Available", "12 Response");
}

TEST_F(Templates, AStopEndsThemWithoutAWordAndTheyOutliveTheManager) {
    sendRequest(1, 10), sent();
    manager->stop();
    answer();
    EXPECT_FALSE(registry->contains(idOf(10)));
    EXPECT_TRUE(failsWith(subscribe(2, "B"), 0x10009, "SubscriptionManager is stopped."));
    EXPECT_EQ(manager->requestRecap(idOf(1)), -2);
    manager = nullptr;
    EXPECT_EQ(sendRequest(1, 11), 0x20002);
    EXPECT_TOLD();
    EXPECT_SENT();
}

// ---- The rest

TEST_F(LegacyRoad, ASecureLogGetsSubscriptionsStatusMessagesAndTicks) {
    struct Log : SecureLogger {
        int log(int, const char* text) override {
            qormt::LockGuard guard(mutex);
            return texts += text, 0;
        }
        qormt::Mutex mutex;
        std::string texts;
    };
    const auto log = std::make_shared<Log>();
    const Ref<ServiceImpl> logged = makeService("//t/s", CODE);
    logged->secureLogger = log;
    services->services.set("//t/s", logged);
    view->setServiceConnection(*servers[0].connection, logged);
    subscribe(1, "A"), answer(), tick(servers[0], 101), cancel(1);
    manager = nullptr;

    const std::string id = "Correlation ID: [ valueType=INT classId=0 value=1 ]";
    for (const std::string& text :
         {"subscription(s) sent:\n" + id + " //t/s/A\n", id + "\n//t/s/A\nSubscriptionStarted",
          std::string("stream = 101"), id + " subscription canceled"}) {
        EXPECT_THAT(log->texts, HasSubstr(text));
    }
}

TEST_F(LegacyRoad, AProbeAsksForTheTopicOfASubscription) {
    SubscriptionManager::ProbeRequest probe;
    EXPECT_EQ(manager->encodeProbeSubscription(&probe, *service()), 1);
    start();
    EXPECT_TRUE(manager->isSubscriptionInDataSet(CODE, *service()));
    EXPECT_FALSE(manager->isSubscriptionInDataSet(CODE + 1, *service()));
    ASSERT_EQ(manager->encodeProbeSubscription(&probe, *service()), 0);
    EXPECT_EQ(contentOf<apimsg::SubscriptionRequest>(probe.packet.payload).topicStringList, Lines{"//t/s/A"});
    ASSERT_EQ(manager->encodeProbeUnsubscription(&probe.packet, 5), 0);
    EXPECT_EQ(contentOf<apimsg::DesubscriptionRequest>(probe.packet.payload).subscriptionHandle.at(0), 5);
}

TEST_F(RoutedRoad, TheLastCopyOfAnIdGoesWithNoLockHeldAndBeforeALateAnswer) {
    static SubscriptionManager* s_manager;
    static int s_numCopies;
    s_manager = manager.get();
    zrkapi_CorrelationId id{};
    id.valueType = ZRKAPI_CORRELATION_POINTER;
    id.value.pointerValue.manager = [](zrkapi_ManagedPointer* to, const zrkapi_ManagedPointer* from, int operation) {
        if (operation == ZRKAPI_POINTER_COPY) return *to = *from, ++s_numCopies, 0;
        return s_manager->subscriptions(), --s_numCopies, 0;
    };
    subscribe({{id, "A"}}), answer();
    manager->cancelSubscription({&manager->subscriptions().at(0).correlationId, 1});
    told(), lastMessage = nullptr;
    EXPECT_EQ(s_numCopies, 0);
}

TEST_F(RoutedRoad, ThreadsSubscribeAndCancelWhileTicksFlowAndTheManagerStops) {
    start({.routers = Routers{"a", "b"}});
    std::atomic<int> numCalls{0};
    const auto subscribeAndCancel = [&](int number) {
        for (OwnedCorrelationId former;; number += 2, ++numCalls) {
            const OwnedCorrelationId id = idOf(number);
            Ref<RequestTemplateImpl> released;
            if (number % 8 < 2 ? manager->subscribeSnapshot(&released, "T", id, nullptr)
                               : manager->subscribe({{{id, "B"}}}, nullptr, "")) {
                return;
            }
            manager->cancelSubscription({&former, 1});
            former = id;
            manager->processSubscriptionDataMessage(ticksOf(102, 9999), *servers[1].connection);
            if (numCalls > 400) manager->stop();
        }
    };
    std::jthread first(subscribeAndCancel, 2), second(subscribeAndCancel, 3);
    while (numCalls <= 400) {
        for (const size_t number : provider->open()) answerRequest(number), tick(servers[0], 101), told();
    }
    first.join(), second.join();
    told();
    EXPECT_EQ(faults, Lines());
    manager = nullptr;
}

}  // namespace
}  // namespace Tarnwell
