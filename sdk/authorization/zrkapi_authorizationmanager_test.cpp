#include <gmock/gmock.h>

#include "apips_permsvc.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"
#include "zrkapi_testauthorization.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apimsg::MessageProlog;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using enum RequestResult::Type;

namespace {

const std::string NO_ANSWER = "authorization failed (ERROR_COMM), likely due to backend timeout";

std::string success(int eventType, int id) {
    return std::to_string(eventType) + " #" + std::to_string(id) + " AuthorizationSuccess = { }";
}

std::string requestFailure(int id, const std::string& description, int code = -1) {
    return "4 #" + std::to_string(id) +
           " free RequestFailure = { reason = { source = \"AuthorizationManager\" category = \"UNCLASSIFIED\" "
           "errorCode = " +
           std::to_string(code) + " description = \"" + description + "\" } }";
}

// Every record is composed.
struct TracedTest : qutl::LoggerManagerTest {
    TracedTest() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::TRACE, 0, 0); }
};

struct Authorization : TracedTest, TestAuthorization {
    using TestAuthorization::manager;

    Authorization() { EXPECT_EQ(context.timerScheduler->start(), 0); }
    ~Authorization() override {
        for (const int id : {1, 2, 3}) {
            if (context.correlationRegistry->contains(integerId(id))) cancel(id);
        }
        settle();
        EXPECT_TRUE(manager->isIdle());
        EXPECT_EQ(context.timerScheduler->numEvents(), 0);
        EXPECT_THAT(provider.open(), IsEmpty());
        for (size_t number = 0; number < proxy.numSent(); ++number) EXPECT_FALSE(proxy.sent(number).callback) << number;
    }

    // The last authorization request on that connection.
    size_t lastOn(const ConnectionContext& connection) const {
        size_t number = proxy.numSent() - 1;
        while (proxy.sent(number).connection != connection || proxy.sent(number).requestId == 0) --number;
        return number;
    }
    void answer(const ConnectionContext& connection, RequestResult::Type result, int messageType = 0,
                std::string_view payload = "") {
        proxy.answer(lastOn(connection), result, headerOf(messageType), qenbb::BlobUtil::copyOf(payload));
        settle();
    }
    void grant(const ConnectionContext& connection) { answer(connection, FINAL_RESPONSE, 1228, v2Answer(0, {5})); }
    void refuse(const ConnectionContext& connection) { answer(connection, FINAL_RESPONSE, 1228, v2Answer(9)); }
    void open(const ConnectionContext& connection) { answer(connection, PARTIAL_RESPONSE, 1058, SUCCESS); }

    void answerProvider(std::string_view payload, RequestResult::Type result = FINAL_RESPONSE) {
        provider.answer(provider.numSent() - 1, result, headerOf(1215), qenbb::BlobUtil::copyOf(payload));
        settle();
    }
    std::string permissions(std::vector<int> entitlementIds,
                            std::vector<apips_permsvc::ServiceInformation> services = {}) const {
        apips_permsvc::Response response;
        auto& first = response.make<apips_permsvc::Response::permissionResponse>().permissions.emplace_back();
        first.consumeEids = std::move(entitlementIds);
        first.serviceInfos = std::move(services);
        return ber(response);
    }
    std::string permissionError() const {
        apips_permsvc::Response response;
        response.make<apips_permsvc::Response::errorInfo>({5, "m", "c", "u", "s"});
        return ber(response);
    }
    std::string clones(std::vector<std::string> tokens) const {
        apitkns::Response response;
        response.make<apitkns::Response::cloneTokenResponse>().make<apitkns::CloneTokenResponse::token>(
            std::move(tokens));
        return ber(response);
    }
    std::string change(int eventId, std::optional<std::pair<bool, int>> replacesAndId) const {
        using Info = apimsg::AuthorizationUpdateInfo;
        apimsg::AuthorizationUpdate content{eventId, {}};
        if (!replacesAndId) return content.data.make<Info::revoked>(), ber(content);
        content.data.make<Info::eidChanged>().removeall = replacesAndId->first;
        content.data.get<Info::eidChanged>().neweids = {replacesAndId->second};
        return ber(content);
    }

    void wait(int seconds) {
        time.advanceTimeAndWait({seconds, 0});
        settle();
    }
    bool isEntitledTo(int id) const { return identity->checkEntitlements(0, {}, {&id, 1}, {}, nullptr); }
    std::vector<ConnectionContext> nodeStatuses() const {
        std::vector<ConnectionContext> connections;
        for (size_t number = 0; number < proxy.numSent(); ++number) {
            if (proxy.sent(number).header.messageType() == 1236) connections.push_back(proxy.sent(number).connection);
        }
        return connections;
    }
    std::string tokenOn(const ConnectionContext& connection) const {
        const std::string payload = bytesOf(proxy.sent(lastOn(connection)).payload);
        return payload.substr(4, payload[3]);
    }

    const ConnectionContext a = up(0), b = up(1);
    const std::vector<std::string> toldAtFirst = told();
    const Ref<EventQueueImpl> queue = make<EventQueueImpl>();
};

TEST_F(Authorization, refusesWhatIsNoRequestForAnIdentity) {
    EXPECT_THAT(toldAtFirst, ElementsAre("ready 0", "ready 1"));
    EXPECT_TRUE(failsWith(
        authorize(1, "Plain"), 0x20002,
        "Attempt to send authorization request for non authorization operation 'Plain' on service '//test/auth'."));
    EXPECT_TRUE(failsWith(send(1, RequestImpl(service, *service->findOperation("V2")), nullptr), 0x20002,
                          "Attempt to send authorization request with an invalid user handle"));
    EXPECT_EQ(context.correlationRegistry->size(), 0u);
}

TEST_F(Authorization, sendsTheKnownElementsInTheIdentitysNameAndSaysWhenItIsGone) {
    const RequestImpl request(service, *service->findOperation("V2"));
    for (const char* name : {"other", "qarbId"}) ASSERT_EQ(request.elements().setElement(Name(name), "x"s), 0);
    ASSERT_EQ(request.elements().setElement(Name("uuid"), 7), 0);
    ASSERT_EQ(send(1, request, identity), 0);
    settle();
    const std::string address = "\0\3\0\0"s + std::string(identity->id().data(), 8);
    const MessageProlog header = proxy.sent(0).header;
    EXPECT_EQ(std::tuple(header.messageType(), header.serviceCode(), header.encoding(), header.flags()),
              std::tuple(1227, 99, 2, 16));
    std::vector<int> options;
    for (const auto& option : header.options()) options.push_back(option.type());
    EXPECT_THAT(options, ElementsAre(5, 2, 9));
    EXPECT_EQ(header.findOption(5)->data(), address);
    EXPECT_EQ(bytesOf(proxy.sent(0).payload), "\x30\x80\x80\1\7\x82\1x\0\0"s);

    grant(a);
    cancel(1);
    EXPECT_FALSE(identity->isAuthorized());
    EXPECT_THAT(told(), ElementsAre("withdrawn"));
    EXPECT_TRUE(proxy.sent(1).isCancelled);
    EXPECT_THAT(nodeStatuses(), ElementsAre(a));
    const auto& status = proxy.last();
    EXPECT_EQ(std::tuple(status.requestId, status.header.serviceCode(), status.header.flags()), std::tuple(0, 77, 16));
    EXPECT_EQ(status.header.findOption(5)->data(), address);
    EXPECT_EQ(bytesOf(status.payload), "\x30\x80\x80\1\0\0\0"s);
}

TEST_F(Authorization, isAFactOfTheIdentityThatLastsAsLongAsAnyOfItsRequests) {
    authorize(1, "V2");
    authorize(2, "VC");
    grant(a);
    EXPECT_THAT(told(), IsEmpty());
    grant(b);
    EXPECT_THAT(told(), ElementsAre(success(5, 1), success(5, 2)));
    EXPECT_EQ(numProgresses, 2);
    cancel(1);
    authorize(3, "VC");
    cancel(2);
    EXPECT_THAT(told(), ElementsAre(success(5, 3)));
    EXPECT_EQ(proxy.numSent(), 2u);
    MessageProlog header;
    identity->replaceAuthorization(&header, a);
    EXPECT_EQ(header.findOption(4)->data(), "\0\0\0\3key!"s);

    down(a);
    const ConnectionContext again = up(0);
    EXPECT_THAT(told(), IsEmpty());
    grant(again);
    EXPECT_THAT(identity->authorizedConnections(), ElementsAre(again, b));
    cancel(3);
    EXPECT_THAT(told(), ElementsAre("ready 0", "withdrawn"));

    // Nothing of that is left for the next.
    authorize(1, "V2");
    down(again);
    EXPECT_THAT(told(), IsEmpty());
    const ConnectionContext third = up(0);
    grant(third);
    down(b);
    EXPECT_THAT(told(), ElementsAre("ready 0", success(5, 1)));
}

TEST_F(Authorization, failsAtTheFirstBadAnswerOfV2AndGoesOnWithTheNextRequest) {
    const std::string control = ber(apimsg::AuthorizationResponseControl());
    const std::tuple<int, std::string, std::string> cases[] = {
        {1228, v2Answer(9), "5 #1 free AuthorizationFailure = { }"},
        {1215, v2Answer(0), requestFailure(1, "Wrong message type for V2 authorization response")},
        {1228, "", requestFailure(1, "Invalid authorization response.")},
        {1228, parts({{1, "junk"}}), requestFailure(1, "Failed to parse token data")},
        {1228, parts({{1, control}, {2, "junk"}}), requestFailure(1, "Failed to parse privilege data.")},
        {1228, parts({{1, control}, {4, "junk"}}), requestFailure(1, "Failed to parse user response")},
    };
    for (const auto& [messageType, payload, expected] : cases) {
        authorize(1, "V2", nullptr, queue);
        authorize(2, "V2");
        grant(a);
        const size_t numSent = proxy.numSent();
        answer(b, FINAL_RESPONSE, messageType, payload);
        EXPECT_EQ(describe(queue->tryNextEvent()), expected);
        EXPECT_FALSE(identity->isAuthorized());
        EXPECT_EQ(proxy.sent(numSent).header.messageType(), 1236);
        EXPECT_EQ(proxy.numSent(), numSent + 3);
        cancel(2);
        EXPECT_THAT(told(), ElementsAre("withdrawn", "withdrawn"));
    }
}

TEST_F(Authorization, isRevokedForAllRequestsWhenANewConnectionRefusesIt) {
    authorize(1, "V2", nullptr, queue);
    authorize(2, "V2");
    grant(a);
    grant(b);
    told();
    refuse(up(2));
    const auto revoked = [](const char* id) {
        return MatchesRegex(
            "11 #"s + id +
            " free AuthorizationRevoked = . reason = . code = 9 source = \"AuthorizationManager\" category = "
            "\"NO_AUTH\" subcategory = \"N/A\" message = \"Authorization request . valueType=AUTOGEN .* "
            "failed for connection .2/3.\" . .");
    };
    EXPECT_THAT(told(), ElementsAre("withdrawn", "ready 2", revoked("1"), revoked("2")));
    EXPECT_THAT(nodeStatuses(), ElementsAre(a, b));
    EXPECT_THAT(observer->takeLines(),
                testing::Contains(MatchesRegex("DEBUG .* failed for user request  on connection .*2/3.*")).Times(1));
}

TEST_F(Authorization, asksTenTimesMoreWhereNoAnswerComes) {
    down(b);
    authorize(1, "V2");
    for (size_t numSent = 1; numSent <= 10; ++numSent) {
        ASSERT_EQ(proxy.numSent(), numSent);
        answer(a, std::array{ERROR_COMM, IO_ERROR, TIMEOUT}[numSent % 3]);
        wait(9);
        ASSERT_EQ(proxy.numSent(), numSent);
        wait(1);
    }
    EXPECT_THAT(told(), IsEmpty());
    answer(a, ERROR_COMM);
    EXPECT_THAT(told(), ElementsAre("withdrawn", requestFailure(1, NO_ANSWER)));

    proxy.connection(a).sendResult = ZRKAPI_ERROR_IO_ERROR;
    authorize(1, "VC");
    proxy.connection(a).sendResult = 0;
    wait(10);
    open(a);
    for (int i = 0; i < 10; ++i) {
        answerProvider("", i % 2 ? SEND_FAILURE : ERROR_COMM);
        wait(10);
    }
    answerProvider(permissions({5}));
    EXPECT_THAT(told(), ElementsAre(success(6, 1)));
}

TEST_F(Authorization, takesTheEntitlementsOfVcFromThePermissionService) {
    down(b);
    authorize(1, "VC");
    answer(a, PARTIAL_RESPONSE, 1215);
    open(a);
    const auto& request = provider.last();
    EXPECT_EQ(std::tuple(request.header().messageType(), request.header().serviceCode(), request.settings.identity,
                         request.settings.connection, request.settings.retryOnFailover),
              std::tuple(1214, 14871, identity, a, false));
    EXPECT_EQ(bytesOf(request.payload()), "\x30\x80\xa0\x80\xa0\x80\x81\3ann\0\0\0\0\0\0"s);
    answerProvider(permissions({5}, {{7, 0, 99, true, false}, {8, 0, 98, false, true}}), PARTIAL_RESPONSE);
    EXPECT_THAT(observer->takeLines(), testing::Contains(testing::HasSubstr("IDs present in permission response.")));
    EXPECT_THAT(told(), ElementsAre(success(6, 1)));
    EXPECT_TRUE(isEntitledTo(5) && identity->isAuthorizedForService(0, 7) && !identity->isAuthorizedForService(0, 8));

    answerProvider(permissions({6}), PARTIAL_RESPONSE);
    EXPECT_TRUE(!isEntitledTo(5) && isEntitledTo(6));
    open(a);
    EXPECT_TRUE(provider.sent(0).isCancelled);
    answerProvider(permissions({7}));
    answer(a, IO_ERROR);
    EXPECT_TRUE(isEntitledTo(7));
    cancel(1);
    EXPECT_THAT(told(), ElementsAre("withdrawn"));
    EXPECT_THAT(nodeStatuses(), IsEmpty());

    TestAuthorization older(true);
    older.up(0);
    older.authorize(1, "VC");
    older.proxy.answer(0, PARTIAL_RESPONSE, headerOf(1058), qenbb::BlobUtil::copyOf(SUCCESS));
    older.settle();
    older.provider.answer(0, FINAL_RESPONSE, headerOf(1215), qenbb::BlobUtil::copyOf(permissions({})));
    EXPECT_THAT(older.told(), ElementsAre("ready 0", success(5, 1)));
}

TEST_F(Authorization, tellsEachFailureOfVcInTheRequestsQueue) {
    enum Stage { SENT, OPENED, AUTHORIZED };
    const std::string reason =
        R"( = { reason = { code = 5 source = "s" category = "c" subcategory = "u" message = "m" } })";
    const auto local = [](const std::string& message) {
        return R"(5 #1 free AuthorizationFailure = { reason = { code = 1 source = "AuthorizationManager" category = "NO_AUTH" )"
               R"(subcategory = "N/A" message = ")" +
               message + "\" } }";
    };
    const auto refusal = [&] { answer(a, FINAL_RESPONSE, 1228, FAILURE); };
    const std::tuple<Stage, std::function<void()>, std::string> cases[] = {
        {SENT, refusal, "5 #1 free AuthorizationFailure = { }"},
        {OPENED, refusal, "5 #1 free AuthorizationFailure = { }"},
        {AUTHORIZED, refusal, "5 #1 free AuthorizationFailure = { }"},
        {SENT, [&] { answer(a, FINAL_RESPONSE, 1215); }, requestFailure(1, "Message of unknown type received")},
        {OPENED, [&] { answerProvider(permissionError()); }, "5 #1 free AuthorizationFailure" + reason},
        {AUTHORIZED, [&] { answerProvider(permissionError()); }, "5 #1 free AuthorizationRevoked" + reason},
        {OPENED, [&] { answerProvider("junk"); }, requestFailure(1, "Failed to decode permission response! rc = -1")},
        {OPENED, [&] { answerProvider(ber(apips_permsvc::Response())); },
         requestFailure(1, "Wrong permission response! selection = -1")},
        {AUTHORIZED, [&] { answerProvider("junk"); }, local("Failed to decode permission response! rc = -1")},
        {AUTHORIZED, [&] { answer(a, ERROR_COMM); }, local(NO_ANSWER + ' ')},
        {OPENED, [&] { answer(a, ERROR_COMM), wait(10), answerProvider(permissionError()); },
         "5 #1 free AuthorizationFailure" + reason},
    };
    down(b);
    for (const auto& [stage, act, expected] : cases) {
        authorize(1, "VC", nullptr, queue);
        if (stage >= OPENED) open(a);
        if (stage == AUTHORIZED) {
            answerProvider(permissions({5}), PARTIAL_RESPONSE);
            EXPECT_EQ(describe(queue->tryNextEvent()), success(6, 1));
        }
        act();
        EXPECT_EQ(describe(queue->tryNextEvent()), expected);
        EXPECT_THAT(told(), ElementsAre("withdrawn"));
        EXPECT_FALSE(identity->isAuthorized());
    }
}

TEST_F(Authorization, tellsARequestFailureWhereTheServiceLacksTheMessage) {
    service = makeTestService(QUOTES_DEFINITION);
    down(b);
    authorize(1, "AuthorizationRequest");
    open(a);
    answerProvider(permissionError());
    EXPECT_THAT(told(), ElementsAre("withdrawn", requestFailure(1, "m", 5)));
}

TEST_F(Authorization, givesEachConnectionACopyOfTheToken) {
    down(b);
    authorize(1, "V2", "original");
    EXPECT_EQ(bytesOf(provider.last().payload()), "\x30\x80\xa0\x80\xa2\x80\x80\x08original\x81\1\2\0\0\0\0\0\0"s);
    answerProvider(clones({"first", "second"}));
    grant(a);
    const ConnectionContext second = up(1), third = up(2);
    EXPECT_THAT(told(), ElementsAre(success(5, 1), "ready 2"));
    answerProvider(clones({"third"}));
    EXPECT_EQ(tokenOn(a) + tokenOn(second) + tokenOn(third), "firstsecondthird");
    down(third);
    EXPECT_EQ(tokenOn(up(2)), "third");
    EXPECT_EQ(provider.numSent(), 2u);
}

TEST_F(Authorization, failsWithoutItsTokensAndBlocksNothing) {
    const std::string text = "Error getting additional tokens for authorization: ";
    authorize(1, "V2", "token", queue);
    authorize(2, "V2", "token");
    answerProvider(clones({"one"}));
    EXPECT_EQ(describe(queue->tryNextEvent()), requestFailure(1, text + "Invalid cloneToken response received."));
    cancel(2);
    settle();
    EXPECT_TRUE(provider.last().isCancelled);
    told();

    authorize(1, "V2");
    grant(a);
    grant(b);
    grant(up(2));
    cancel(1);
    provider.stop();
    authorize(1, "V2", "token");
    EXPECT_THAT(told(), ElementsAre(success(5, 1), "ready 2", "withdrawn", "withdrawn",
                                    requestFailure(1, text + "Failed to send token request.")));
}

TEST_F(Authorization, logsAFailureOfVcAndTheAnswersThatComeTooLate) {
    const auto expectRecord = [&](const char* text) {
        EXPECT_THAT(observer->takeLines(), testing::Contains(testing::HasSubstr(text)));
    };
    const auto answerAfterCancel = [&](const std::string& payload) {
        const auto callback = provider.last().callback;
        cancel(1);
        settle();
        callback(FINAL_RESPONSE, headerOf(1215), qenbb::BlobUtil::copyOf(payload));
        settle();
    };
    down(b);
    authorize(1, "VC");
    answer(a, FINAL_RESPONSE, 1228, FAILURE);
    expectRecord("Authorization request for user request on connection failed");

    authorize(1, "VC");
    open(a);
    answerAfterCancel(permissions({5}));
    expectRecord("Received an unexpected permission response, ignored.");
    EXPECT_FALSE(isEntitledTo(5));
}

TEST_F(Authorization, followsTheUpdatesOfItsConnections) {
    authorize(1, "V2", nullptr, queue);
    grant(a);
    grant(b);
    update(a, parts({{1, change(2, {{false, 6}})}, {2, EMPTY_EVENT}}));
    EXPECT_TRUE(isEntitledTo(5) && isEntitledTo(6));
    update(b, parts({{1, change(2, {{true, 7}})}}));
    EXPECT_TRUE(!isEntitledTo(5) && isEntitledTo(7));
    EXPECT_THAT(told(), ElementsAre("11 #1 EntitlementChanged = { }"));

    update(ConnectionContext(7, 7), parts({{1, change(1, {})}}));
    update(a, parts({{1, "junk"}}));
    update(a, parts({{1, change(8, {{false, 8}})}, {2, EMPTY_EVENT}}));
    MessageProlog misaddressed(1235, 99);
    ASSERT_TRUE(misaddressed.addOption(6, "\0\2\0\0"s + std::string(identity->id().data(), 4)));
    manager->processAuthorizationUpdate(misaddressed, qenbb::BlobUtil::copyOf(parts({{1, change(1, {})}})), a);
    update(a, "");
    update(a, parts({{1, change(2, {{false, 9}})}, {2, "junk"}}));
    EXPECT_THAT(told(), ElementsAre(requestFailure(0, "Invalid authorization update response."),
                                    requestFailure(0, "Failed to decode authorization update message.")));
    EXPECT_TRUE(isEntitledTo(8) && isEntitledTo(9));

    update(a, parts({{1, change(1, {})}, {2, EMPTY_EVENT}}));
    EXPECT_THAT(told(), ElementsAre("withdrawn", "11 #1 free AuthorizationRevoked = { }"));
    EXPECT_THAT(nodeStatuses(), ElementsAre(b));
}

TEST_F(Authorization, endsARequestThatIsRevokedBeforeItsSuccess) {
    for (const int id : {1, 2, 3}) authorize(id, "V2");
    update(a, parts({{1, change(8, {})}, {2, EMPTY_EVENT}}));
    EXPECT_THAT(told(), ElementsAre("withdrawn", requestFailure(1, "Authorization revoked")));
    update(a, parts({{1, change(1, {})}, {2, EMPTY_EVENT}}));
    grant(a);
    grant(b);
    EXPECT_THAT(told(), ElementsAre("withdrawn", "11 #2 free AuthorizationRevoked = { }",
                                    "11 #3 AuthorizationRevoked = { }", success(5, 3)));

    cancel(3);
    authorize(1, "V2", nullptr, queue);
    update(a, parts({{1, change(1, {})}, {2, EMPTY_EVENT}}));
    EXPECT_THAT(told(), ElementsAre("withdrawn", "withdrawn", "11 #1 free AuthorizationRevoked = { }"));
    EXPECT_EQ(describe(queue->tryNextEvent()), requestFailure(1, "Authorization revoked"));  // who waits there hears it
}

TEST_F(Authorization, endsWithAPurgeOfTheQueueOfItsRequests) {
    for (const bool isAuthorized : {false, true}) {
        for (const int id : {1, 2}) authorize(id, "V2", nullptr, queue);  // the second one waits for the first
        if (isAuthorized) {
            grant(a);
            grant(b);
            authorize(3, "V2", nullptr, queue);
            up(2);
        }
        queue->purge();
        settle();
        EXPECT_FALSE(identity->isAuthorized());
        EXPECT_EQ(context.correlationRegistry->size(), 0u);
        EXPECT_TRUE(manager->isIdle());
        EXPECT_THAT(told(), testing::Contains(isAuthorized ? "ready 2" : "withdrawn"));
        EXPECT_EQ(describe(queue->tryNextEvent()), "none");
    }
}

TEST_F(Authorization, tellsACancelledRequestNothingThatWasOnItsWay) {
    authorize(1, "V2");
    grant(a);
    std::promise<void> mayGoOn;
    ASSERT_EQ(context.internalDispatcher->enqueueOnDispatchQueue([&] { mayGoOn.get_future().wait(); }), 0);
    proxy.answer(1, FINAL_RESPONSE, headerOf(1228), qenbb::BlobUtil::copyOf(v2Answer(9)));
    cancel(1);
    EXPECT_EQ(send(1, RequestImpl(service, *service->findOperation("V2")), identity), 0);
    mayGoOn.set_value();
    EXPECT_THAT(told(), ElementsAre("withdrawn"));
    EXPECT_EQ(context.correlationRegistry->size(), 1u);
}

TEST_F(Authorization, logsOutWhoseAnswerHasComeUnreadBeforeHeLogsInAgain) {
    authorize(1, "V2");
    std::promise<void> mayGoOn;
    ASSERT_EQ(context.internalDispatcher->enqueueOnDispatchQueue([&] { mayGoOn.get_future().wait(); }), 0);
    cancel(1);
    proxy.answer(0, FINAL_RESPONSE, headerOf(1228), qenbb::BlobUtil::copyOf(v2Answer(0)));
    ASSERT_EQ(proxy.cancelRequest(proxy.sent(1).requestId, b), 0);  // as if its answer were just being handed over
    ASSERT_EQ(send(1, RequestImpl(service, *service->findOperation("V2")), identity), 0);
    mayGoOn.set_value();
    settle();
    std::vector<std::pair<int, ConnectionContext>> packets;
    for (size_t number = 2; number < proxy.numSent(); ++number) {
        packets.emplace_back(proxy.sent(number).header.messageType(), proxy.sent(number).connection);
    }
    EXPECT_THAT(packets, ElementsAre(std::pair(1236, a), std::pair(1236, b), std::pair(1227, a), std::pair(1227, b)));
}

TEST(StoppedAuthorization, callsNobody) {
    TestAuthorization test;
    const auto queue = make<EventQueueImpl>();
    test.up(0);
    test.authorize(1, "V2", "token");
    test.authorize(2, "V2", nullptr, queue);
    test.told();
    test.manager->stop();
    test.provider.stop();
    queue->purge();
    EXPECT_THAT(test.told(), IsEmpty());
    EXPECT_EQ(test.proxy.numSent(), 0u);
}

}  // namespace
