#include "zrkapi_requestproviderimpl.h"

#include <gmock/gmock.h>

#include <latch>

#include "qenmt_testtimesource.h"
#include "qutl_testobserver.h"
#include "zrkapi_testidentity.h"
#include "zrkapi_testservice.h"
#include "zrkapi_testsessioncontext.h"
#include "zrkapi_useragentinfo.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apimsg::MessageProlog;
using qors::TimeInterval;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using enum RequestResult::Type;

namespace {

constexpr int CODE = 500, OTHER_CODE = 600;

struct Provider : qutl::LoggerManagerTest {
    Provider() {
        manager.categories().setAllThresholdLevels({.pass = qutl::Severity::INFO});
        provider = std::make_shared<RequestProviderImpl>(context);
        EXPECT_EQ(context.timerScheduler->start(), 0);
    }
    ~Provider() override {
        provider->stop();
        EXPECT_EQ(provider->numRequests(), 0u);
        settle();
        EXPECT_EQ(context.timerScheduler->numEvents(), 0);
        context.timerScheduler->stop();
    }

    void moveCode(int code, const ConnectionContext& connection) {
        context.serviceConnectionView->setServiceCodeConnection(connection, code);
        provider->failover({unsigned(code)});
    }
    static std::vector<RequestPart> partsOf(const std::vector<std::string>& payloads) {
        std::vector<RequestPart> parts;
        for (const std::string& payload : payloads) parts.push_back({{1214, CODE}, qenbb::BlobUtil::copyOf(payload)});
        return parts;
    }
    OwnedCorrelationId send(RequestSettings settings, std::vector<RequestPart> parts = partsOf({"a"}),
                            const OwnedCorrelationId& id = CorrelationIdUtil::generate()) {
        const auto record = [this](RequestResult::Type result, const MessageProlog&, const qenbb::Blob&) {
            results.push_back(result);
        };
        EXPECT_EQ(provider->send(std::move(parts), id, record, settings), 0);
        return id;
    }
    void settle(int seconds = 0) { time.advanceTimeAndWait({seconds, 0}); }
    std::vector<RequestResult::Type> outcomes() {
        settle();
        return std::exchange(results, {});
    }

    TestSessionContext context;
    qenmt::TestTimeSource time{context.timerScheduler->dispatcher()};
    TestPlatformProxy& proxy = *context.proxy;
    const ConnectionContext a = proxy.connect(0), b = proxy.connect(1);
    const RequestSettings once{}, retrying{.retryOnFailover = true};
    std::shared_ptr<RequestProviderImpl> provider;
    std::vector<RequestResult::Type> results;
};

TEST_F(Provider, finishesTheHeaderAndChoosesTheConnection) {
    moveCode(OTHER_CODE, b);
    send(once);
    moveCode(CODE, a);
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    authorizeOn(identity, a);
    send({.identity = identity});
    send({.connection = b});
    EXPECT_EQ(std::tuple(proxy.sent(0).connection, proxy.sent(1).connection, proxy.sent(2).connection),
              std::tuple(b, a, b));

    const MessageProlog& header = proxy.sent(1).header;
    EXPECT_EQ(std::tuple(header.versionMajor(), header.versionMinor(), header.payloadNumBytes()), std::tuple(1, 2, 1u));
    EXPECT_EQ(header.findOption(9)->data(), UserAgentInfo::userAgentString());
    EXPECT_THAT(UserAgentInfo::userAgentString(), testing::StartsWith("UserAgent=Library:C++;Version:3.13.1.1;Pid:"));
    EXPECT_NE(header.findOption(13), header.optionsEnd());

    EXPECT_EQ(provider->identityForServiceCode(CODE), Ref<UserHandleImpl>());
    proxy.answer(0, FINAL_RESPONSE);
    EXPECT_EQ(provider->identityForServiceCode(CODE), identity);
    EXPECT_EQ(provider->identityForServiceCode(OTHER_CODE), std::nullopt);
}

TEST_F(Provider, endsARequestWithItsLastPartOrItsFirstFailure) {
    moveCode(CODE, a);
    send(retrying, partsOf({"a", "b", "c"}));
    proxy.answer(2, FINAL_RESPONSE);
    proxy.answer(0, PARTIAL_RESPONSE);
    proxy.answer(0, FINAL_RESPONSE);
    proxy.answer(1, FINAL_RESPONSE);
    EXPECT_THAT(outcomes(), ElementsAre(PARTIAL_RESPONSE, PARTIAL_RESPONSE, PARTIAL_RESPONSE, FINAL_RESPONSE));

    send(retrying, partsOf({"a", "b", "c"}));
    proxy.answer(4, ERROR_COMM);
    EXPECT_THAT(outcomes(), ElementsAre(ERROR_COMM));
    EXPECT_TRUE(proxy.sent(3).isCancelled && proxy.sent(5).isCancelled);
    EXPECT_EQ(provider->numRequests(), 0u);
    EXPECT_EQ(context.timerScheduler->numEvents(), 0);
}

TEST_F(Provider, letsGoOfAnAnsweredRequestsCallbackWhileOthersAreOpen) {
    moveCode(CODE, a);
    send(retrying);
    const auto held = std::make_shared<int>();
    ASSERT_EQ(provider->send(
                  partsOf({"b"}), CorrelationIdUtil::generate(), [held](auto&&...) {}, retrying),
              0);
    proxy.answer(1, FINAL_RESPONSE);
    EXPECT_EQ(held.use_count(), 1);
}

TEST_F(Provider, reportsWhatCannotBeSentButNotInsideTheCall) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    authorizeOn(identity, b);
    const auto outcomesOf = [&](RequestSettings settings, std::vector<RequestPart> parts = partsOf({"a"})) {
        context.timerScheduler->stop();
        const OwnedCorrelationId id = send(settings, std::move(parts));
        EXPECT_THAT(results, ElementsAre());
        EXPECT_EQ(context.timerScheduler->start(), 0);
        const auto all = outcomes();
        provider->cancelRequest(id);
        return all;
    };
    EXPECT_THAT(outcomesOf(once), ElementsAre(SEND_FAILURE));
    EXPECT_THAT(outcomesOf(retrying), ElementsAre());
    moveCode(CODE, a);
    EXPECT_THAT(outcomesOf(retrying, {}), ElementsAre(SEND_FAILURE));
    EXPECT_THAT(outcomesOf(retrying, partsOf({"a", std::string(12 << 20, 'b')})), ElementsAre(SEND_FAILURE));
    EXPECT_THAT(outcomesOf({identity, true}), ElementsAre(SEND_FAILURE));
    proxy.connection(a).sendResult = ZRKAPI_ERROR_INTERNAL_ERROR;
    EXPECT_THAT(outcomesOf(once), ElementsAre(SEND_FAILURE));
    EXPECT_THAT(outcomesOf(retrying), ElementsAre());
    proxy.lose(a);
    EXPECT_THAT(outcomesOf(once), ElementsAre(IO_ERROR));
    EXPECT_THAT(outcomesOf({.connection = ConnectionContext(7, 7)}), ElementsAre(IO_ERROR));
    EXPECT_THAT(outcomesOf({identity, true}), ElementsAre());
    EXPECT_EQ(proxy.numSent(), 0u);

    send({identity, true});
    moveCode(CODE, proxy.connect(0));
    EXPECT_THAT(outcomes(), ElementsAre(SEND_FAILURE));
    EXPECT_THAT(observer->takeLines(), Contains(HasSubstr("has not been authorized")).Times(2))
        << "the others were lost";
}

TEST_F(Provider, tellsTheUsesOfAnIdApart) {
    moveCode(CODE, a);
    const OwnedCorrelationId first = send(once, partsOf({"a"}), integerId(1));
    send(once, partsOf({"b"}), integerId(1));
    EXPECT_THAT(outcomes(), ElementsAre(SEND_FAILURE));
    provider->cancelRequest(first);
    EXPECT_TRUE(proxy.sent(0).isCancelled);

    const OwnedCorrelationId again = integerId(1);
    ASSERT_EQ(provider->send(
                  partsOf({"c"}), again, [&](auto&&...) { send(once, partsOf({"d"}), again); }, once),
              0);
    provider->cancelRequest(first);
    proxy.answer(1, FINAL_RESPONSE);
    proxy.answer(2, FINAL_RESPONSE);
    EXPECT_THAT(outcomes(), ElementsAre(FINAL_RESPONSE));
}

TEST_F(Provider, sendsWhatIsOpenAgainAtAFailover) {
    send(retrying, partsOf({"answered", "lost"}));
    moveCode(CODE, a);
    send(once);
    proxy.answer(0, FINAL_RESPONSE);
    const PlatformProxy::ResponseCallback late = proxy.sent(1).callback;
    proxy.lose(a);
    send(retrying, partsOf({"between"}));
    EXPECT_THAT(outcomes(), ElementsAre(PARTIAL_RESPONSE, IO_ERROR));

    context.serviceConnectionView->setServiceCodeConnection(b, CODE);  // whose own fail-over is yet to come
    moveCode(OTHER_CODE, b);
    EXPECT_EQ(proxy.numSent(), 3u);
    moveCode(CODE, b);
    moveCode(CODE, b);
    late(FINAL_RESPONSE, {}, {}, proxy.sent(1).requestId, a);
    EXPECT_THAT(outcomes(), ElementsAre());
    ASSERT_EQ(proxy.numSent(), 7u);
    EXPECT_TRUE(proxy.sent(3).isCancelled && proxy.sent(4).isCancelled);
    EXPECT_EQ(bytesOf(proxy.sent(5).payload) + bytesOf(proxy.sent(6).payload), "lostbetween");
    EXPECT_EQ(proxy.last().header.numOptions(), 1);
    proxy.answer(5, FINAL_RESPONSE);
    EXPECT_THAT(outcomes(), ElementsAre(FINAL_RESPONSE));
}

TEST_F(Provider, letsNoContributionOvertakeThoseThatWaitForAConnection) {
    const RequestSettings contributing{.retryOnFailover = true, .isContribution = true};
    const auto contribute = [&](const char* payload, int code) {
        send(contributing, {{{1214, code}, qenbb::BlobUtil::copyOf(payload)}});
    };
    moveCode(CODE, a);
    moveCode(OTHER_CODE, b);
    contribute("1", CODE);
    const PlatformTransport::Arrival haveLeft = provider->departureOfContributions();
    EXPECT_TRUE(haveLeft());
    proxy.lose(a);
    EXPECT_FALSE(haveLeft());
    context.serviceConnectionView->setServiceCodeConnection(b, CODE);
    contribute("2", CODE);
    contribute("3", OTHER_CODE);
    ASSERT_EQ(proxy.numSent(), 1u);

    provider->failover({CODE});
    EXPECT_TRUE(haveLeft());
    contribute("4", CODE);
    std::string payloads;
    for (size_t i = 1; i < proxy.numSent(); ++i) payloads += bytesOf(proxy.sent(i).payload);
    EXPECT_EQ(payloads, "1234");

    proxy.lose(b);
    const ConnectionContext next = proxy.connect(1);
    moveCode(CODE, next);
    moveCode(OTHER_CODE, next);
    EXPECT_FALSE(haveLeft()) << "without a question in between";
    EXPECT_TRUE(haveLeft());
    provider->stop();
    EXPECT_TRUE(haveLeft());
}

TEST_F(Provider, forgetsAContributionThatNobodyAnswersOnceItIsSent) {
    const RequestSettings unanswered{.retryOnFailover = true, .isContribution = true, .isUnanswered = true};
    send(unanswered, partsOf({"a", "b"}));
    EXPECT_EQ(provider->numRequests(), 1u);
    moveCode(CODE, a);
    send(unanswered, partsOf({"c"}));
    EXPECT_EQ(provider->numRequests(), 0u);
    EXPECT_TRUE(provider->departureOfContributions()());
    proxy.lose(a);
    moveCode(CODE, b);
    EXPECT_EQ(proxy.numSent(), 3u);
    EXPECT_EQ(proxy.last().callback, nullptr);
    EXPECT_THAT(outcomes(), ElementsAre());
}

TEST_F(Provider, sendsNoContributionWithoutItsIdentityAndCountsThoseThatItDrops) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    const RequestSettings contributing{.identity = identity, .retryOnFailover = true, .isContribution = true};
    const auto withdraw = [&](const ConnectionContext& connection) {
        identity->removeConnection(connection);
        identity->withdrawAuthorization();
        provider->cancelRequestsForIdentity(*identity);
    };
    authorizeOn(identity, a);
    moveCode(CODE, a);
    send(contributing);
    withdraw(a);
    EXPECT_EQ(provider->numLostContributions(), 0);

    authorizeOn(identity, a);
    proxy.lose(a);
    send(contributing);
    send(contributing);
    withdraw(a);
    moveCode(CODE, b);
    send(contributing);
    EXPECT_THAT(outcomes(), ElementsAre(AUTH_FAILURE, AUTH_FAILURE, AUTH_FAILURE, SEND_FAILURE));
    EXPECT_EQ(provider->numLostContributions(), 3);
    EXPECT_EQ(proxy.numSent(), 1u);
    EXPECT_THAT(observer->takeLines(), Contains(HasSubstr("Contributions are dropped")).Times(1));
}

TEST_F(Provider, takesARequestWhoseCodeTheViewLacksAlongWithAnyFailover) {
    moveCode(OTHER_CODE, a);
    send(retrying);
    moveCode(OTHER_CODE, a);
    proxy.lose(a);
    moveCode(OTHER_CODE, b);
    ASSERT_EQ(proxy.numSent(), 2u);
    EXPECT_EQ(proxy.last().connection, b);
}

TEST_F(Provider, resubmitsAPartWhereTheServerSaysAndKeepsItThroughLosses) {
    moveCode(CODE, a);
    moveCode(OTHER_CODE, b);
    std::vector<RequestPart> parts = partsOf({"a", "b"});
    ASSERT_TRUE(parts[0].header.addOption(1047, "use"));
    send(retrying, parts);
    MessageProlog resubmit(1225, OTHER_CODE);
    resubmit.setEncoding(5);
    ASSERT_TRUE(resubmit.addOption(3, "key") && resubmit.addOption(2, "time"));
    proxy.answer(1, FINAL_RESPONSE, resubmit, qenbb::BlobUtil::copyOf("other"));

    const auto& [header, payload, connection, requestId, callback, isCancelled] = proxy.sent(2);
    EXPECT_EQ(std::tuple(header.messageType(), header.serviceCode(), header.encoding(), bytesOf(payload), connection),
              std::tuple(1214, OTHER_CODE, 5, "other", b));
    std::vector<std::pair<int, std::string>> options;
    for (const auto& option : header.options()) options.emplace_back(option.type(), option.data());
    EXPECT_THAT(options, ElementsAre(Pair(2, "time"), Pair(8, "\0\1\0\1"s + std::string(12, '\0')),
                                     Pair(1047, "use\0"s), Pair(9, testing::_)));
    EXPECT_EQ(requestId, proxy.sent(0).requestId);  // on another connection

    proxy.lose(b);
    provider->failover({OTHER_CODE});
    ASSERT_EQ(proxy.numSent(), 4u);
    EXPECT_EQ(std::pair(bytesOf(proxy.last().payload), proxy.last().connection), std::pair("b"s, a));
    proxy.answer(0, FINAL_RESPONSE);
    proxy.answer(3, FINAL_RESPONSE);
    send(once);
    proxy.answer(4, FINAL_RESPONSE, resubmit);
    EXPECT_THAT(outcomes(), ElementsAre(PARTIAL_RESPONSE, FINAL_RESPONSE, IO_ERROR));
}

TEST_F(Provider, timesOutFromTheFirstSendAndLogsWhatTakesLong) {
    moveCode(CODE, a);
    send({.retryOnFailover = true, .timeout = {10, 0}});
    settle(4);
    moveCode(CODE, b);
    settle(4);
    EXPECT_THAT(observer->takeLines(), ElementsAre());
    settle(1);
    EXPECT_THAT(observer->takeLines(), ElementsAre(HasSubstr("Request is outstanding for 5 seconds")));
    EXPECT_THAT(outcomes(), ElementsAre());
    settle(1);
    EXPECT_THAT(outcomes(), ElementsAre(TIMEOUT));
    EXPECT_TRUE(proxy.last().isCancelled);
}

TEST_F(Provider, endsTheRequestsOfAnIdentityAndAtItsStopAll) {
    moveCode(CODE, a);
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    send({identity, true});
    send({make<UserHandleImpl>(), true});
    provider->cancelRequestsForIdentity(*identity);
    EXPECT_THAT(outcomes(), ElementsAre(AUTH_FAILURE));
    EXPECT_TRUE(proxy.sent(0).isCancelled);

    context.timerScheduler->stop();
    send(once, {});
    provider->cancelRequest(send(once, {}));
    provider->stop();
    EXPECT_THAT(results, ElementsAre(IO_ERROR, SEND_FAILURE));
    EXPECT_EQ(provider->send(
                  partsOf({"a"}), integerId(1), [](auto&&...) { FAIL(); }, once),
              -1);
    EXPECT_EQ(context.timerScheduler->start(), 0);
}

TEST_F(Provider, letsAnEndWaitForTheResponseThatIsBeingDelivered) {
    moveCode(CODE, a);
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    OwnedCorrelationId id;
    const std::pair<std::function<void(size_t)>, std::vector<RequestResult::Type>> ends[] = {
        {[&](size_t first) { proxy.answer(first + 1, ERROR_COMM); }, {PARTIAL_RESPONSE, ERROR_COMM}},
        {[&](size_t) { settle(1); }, {PARTIAL_RESPONSE, TIMEOUT}},
        {[&](size_t) { provider->cancelRequestsForIdentity(*identity); }, {PARTIAL_RESPONSE, AUTH_FAILURE}},
        {[&](size_t first) { proxy.answer(first + 1, ERROR_COMM), provider->cancelRequest(id); }, {PARTIAL_RESPONSE}},
    };
    for (const auto& [end, expected] : ends) {
        std::latch isInside(1), mayLeave(1);
        const auto slow = [&](RequestResult::Type result, auto&&...) {
            if (result == PARTIAL_RESPONSE) isInside.count_down(), mayLeave.wait();
            results.push_back(result);
        };
        const size_t first = proxy.numSent();
        id = integerId(1);
        ASSERT_EQ(provider->send(partsOf({"a", "b"}), id, slow, {.identity = identity, .timeout = {1, 0}}), 0);
        std::thread reader([&] { proxy.answer(first, FINAL_RESPONSE); });
        isInside.wait();
        end(first);
        EXPECT_THAT(results, ElementsAre());
        mayLeave.count_down();
        reader.join();
        EXPECT_EQ(outcomes(), expected);
    }
}

TEST_F(Provider, hasEndedEveryRequestOnceWhenAnyOfSeveralStopsReturns) {
    moveCode(CODE, a);
    constexpr int count = 300;
    std::atomic<int> numEnds = 0;
    for (int i = 0; i < count; ++i) {
        const auto check = [&, hasEnded = false](RequestResult::Type result, auto&&...) mutable {
            EXPECT_FALSE(hasEnded);
            hasEnded = result != PARTIAL_RESPONSE;
            numEnds += hasEnded;
        };
        ASSERT_EQ(provider->send(partsOf({"a", "b"}), integerId(i), check, retrying), 0);
    }
    std::latch isHalfway(2);
    std::vector<std::jthread> threads;
    for (const int part : {0, 1}) {
        threads.emplace_back([&, part] {
            for (int i = 0; i < count; ++i) {
                if (i == count / 2) isHalfway.count_down();
                proxy.answer(2 * i + part, FINAL_RESPONSE);
            }
        });
        threads.emplace_back([&] {
            isHalfway.wait();
            provider->stop();
            EXPECT_EQ(numEnds, count);
        });
    }
}

}  // namespace
