#include <gmock/gmock.h>

#include "apimsg_vocabulary.h"
#include "qenbb_blobutil.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"
#include "zrkapi_requestcontentutil.h"
#include "zrkapi_testbundler.h"

namespace Tarnwell {
namespace {

using namespace apimsg;
using enum RequestResult::Type;
using Calls = std::vector<std::string>;

struct Bundling : qutl::LoggerManagerTest, TestBundler {
    Bundling() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::WARN, 0, 0); }

    static std::string textOf(int position) { return std::string(1, char('A' + position)); }

    template <class Response, class Result>
    RequestPart respond(std::vector<Result> Response::*results, const std::vector<int>& positions, auto fill) {
        Response response;
        for (const int position : positions) fill(&(response.*results).emplace_back(), position);
        RequestPart packet;
        EXPECT_TRUE(RequestContentUtil::encode(&packet, 0, response, factory.get()));
        return packet;
    }

    // Answers the entries at these positions of the last message, whose texts are A, B, C and whose handles 0, 1, 2.
    void answer(Bundler::Kind kind, RequestResult::Type type, const std::vector<int>& at) {
        const RequestPart responses[] = {
            respond(&SubscriptionResponse::subscriptionResult, at,
                    [](auto* result, int i) { result->uts = textOf(i); }),
            respond(&ResubscriptionResponse::resubscriptionResult, at,
                    [](auto* result, int i) { result->uts = textOf(i), result->subscriptionHandle = i; }),
            respond(&DesubscriptionResponse::desubscriptionResult, at,
                    [](auto* result, int i) { result->subscriptionHandle = i; }),
            respond(&ResolveAndRouteResponse::resultList, at,
                    [](auto* result, int i) { result->resolveAndRouteId = i; }),
            respond(&OpenResponse::resultList, at, [](auto* result, int i) { result->openId = i; }),
            respond(&RouteResponse::resultList, at, [](auto* result, int i) {
                result->routeIdList = {i, 9};
            })};
        provider->answer(provider->numSent() - 1, type, responses[kind].header, responses[kind].payload);
    }

    template <class Request>
    Request sent(size_t number) {
        Request request;
        EXPECT_EQ(SessionUtil::berDecode(&request, provider->sent(number).payload()), 0);
        return request;
    }
};

struct EachKind : Bundling, testing::WithParamInterface<int> {
    EachKind() {
        for (int position = 0; position < 3; ++position) add(kind, textOf(position), position);
        bundler.flush()();
    }
    const Bundler::Kind kind = Bundler::Kind(GetParam());
};
INSTANTIATE_TEST_SUITE_P(Bundling, EachKind, testing::Range(0, int(Bundler::NUM_KINDS)));

TEST_P(EachKind, MatchesResultsInTheirOrderAndSkipsUnknownAndRepeatedOnes) {
    answer(kind, PARTIAL_RESPONSE, {2, -1, 2, 3});
    answer(kind, FINAL_RESPONSE, {2, 1, 0});
    EXPECT_EQ(calls, (Calls{"PARTIAL_RESPONSE 3+", "FINAL_RESPONSE 2+ 1+"}));
    EXPECT_THAT(observer->takeLines(), testing::Contains(testing::HasSubstr("RequestContentManager Unexpected ")));
}

TEST_P(EachKind, FailsWhatAFinalResponseLeavesOut) {
    answer(kind, FINAL_RESPONSE, {1});
    EXPECT_EQ(calls, (Calls{"FINAL_RESPONSE 2+", "FINAL_RESPONSE 1- 3-"}));
}

TEST_P(EachKind, FailsTheRestOnceWhenAResponseIsUnreadableOrTheRequestFails) {
    answer(kind, PARTIAL_RESPONSE, {0});
    MessageProlog header;
    header.setEncoding(Encoding::e_XML);
    provider->answer(0, PARTIAL_RESPONSE, header, qenbb::BlobUtil::copyOf("junk"));
    header.setEncoding(Encoding::e_BER);
    provider->answer(0, PARTIAL_RESPONSE, header, qenbb::BlobUtil::copyOf("junk"));
    provider->answer(0, TIMEOUT);
    EXPECT_EQ(calls, (Calls{"PARTIAL_RESPONSE 1+", "PARTIAL_RESPONSE", "PARTIAL_RESPONSE 2- 3-", "TIMEOUT"}));
}

TEST_F(Bundling, EqualTopicsTravelEachButEqualHandlesAsOne) {
    for (const Bundler::Kind kind : {Bundler::SUBSCRIPTION, Bundler::RESUBSCRIPTION, Bundler::DESUBSCRIPTION}) {
        add(kind, "B", 1), add(kind, "A", 0), add(kind, "B", 1);
        bundler.flush()();
        answer(kind, PARTIAL_RESPONSE, {1});
    }
    EXPECT_EQ(sent<SubscriptionRequest>(0).topicStringList, (Calls{"A", "B", "B"}));
    EXPECT_EQ(sent<ResubscriptionRequest>(1).resubscriptionList.size(), 2u);
    EXPECT_EQ(sent<DesubscriptionRequest>(2).subscriptionHandle, (std::vector<int64_t>{0, 1}));
    EXPECT_EQ(calls, (Calls{"PARTIAL_RESPONSE 1+", "PARTIAL_RESPONSE 4+ 6+", "PARTIAL_RESPONSE 7+ 9+"}));
}

TEST_F(Bundling, BatchesGoOutByConnectionAndKindAndAMessageThatCannotBeMadeFailsAlone) {
    add(Bundler::OPEN, "A", 0, {{1, 2}});
    add(Bundler::OPEN, "A", 0, {{0, 1}, nullptr, std::string(300'000, 'x')});
    for (int kind = Bundler::NUM_KINDS; kind-- > 0;) add(Bundler::Kind(kind), "A", 0);
    bundler.flush()();
    bundler.flush()();
    std::vector<int> types;
    for (const size_t number : provider->open()) types.push_back(provider->sent(number).header().messageType());
    EXPECT_EQ(types, (std::vector{1208, 1216, 1210, 1288, 1290, 1286, 1290}));
    EXPECT_EQ(provider->last().settings.connection, ConnectionContext(1, 2));
    EXPECT_EQ(calls, Calls{"SEND_FAILURE 2-"});
}

TEST_F(Bundling, RequestsShareAMessageWhereTheyOfferTheSameRouters) {
    for (const Calls& ids : {Calls{"b", "a"}, {"a|b"}, {"a", "b"}}) {
        routers = std::make_shared<RouterIds>(ids);
        add(Bundler::ROUTE, "A", 0);
    }
    bundler.flush()();
    ASSERT_EQ(provider->numSent(), 2u);
    const auto request = sent<RouteRequest>(0);
    EXPECT_EQ(request.routeList.size(), 2u);
    EXPECT_EQ(request.connectivity.reachableList.at(0).choice.get<ReachableChoice::routerId>(), "b");
}

TEST_F(Bundling, MessagesAreCutAtTheSizeLimitAndAnEntryAboveItTravelsAlone) {
    for (const Bundler::Kind kind : {Bundler::OPEN, Bundler::ROUTE}) {
        for (const size_t length : {11'324'621, 5'662'200, 5'662'200, 200}) add(kind, std::string(length, 'x'), 0);
    }
    bundler.flush()();
    ASSERT_EQ(provider->numSent(), 6u);
    EXPECT_EQ(sent<OpenRequest>(2).openList.at(0).id, 3);  // these count on, and those begin anew
    EXPECT_EQ(sent<RouteRequest>(5).routeList.at(0).id, 0);
    answer(Bundler::ROUTE, FINAL_RESPONSE, {0});
    EXPECT_EQ(calls, Calls{"FINAL_RESPONSE 8+"});
}

TEST_F(Bundling, AMessageTakesAHundredThousandHandles) {
    for (int handle = 0; handle <= 100'000; ++handle) add(Bundler::DESUBSCRIPTION, "", handle);
    bundler.flush()();
    EXPECT_EQ(sent<DesubscriptionRequest>(1).subscriptionHandle, std::vector<int64_t>{100'000});
}

// Memory for payloads, of which one piece is refused.
struct ScarceFactory : qenbb::BlobBufferFactory {
    explicit ScarceFactory(int numBefore) : numLeft(numBefore) {}
    void allocate(qenbb::BlobBuffer* buffer) override {
        if (numLeft-- == 0) throw std::bad_alloc();
        pool.allocate(buffer);
    }
    int numLeft;
    qenbb::PooledBlobBufferFactory pool{4096};
};

TEST_F(Bundling, AnEntryThatFindsNoMemoryFailsAndTheOthersLeave) {
    for (int numBefore = 0, numFailed = 1; numFailed > 0; ++numBefore) {
        const auto scarce = std::make_shared<ScarceFactory>(numBefore);
        const auto ownProvider = std::make_shared<TestRequestProvider>();
        Bundler own(ownProvider, scarce, callbacks());
        for (const Bundler::Kind kind : {Bundler::SUBSCRIPTION, Bundler::OPEN, Bundler::ROUTE}) {
            own.add(kind, {.text = std::make_shared<const std::string>("A"), .routerIds = routers}, {{0, 1}});
        }
        numOutcomes.clear();
        own.flush()();
        numFailed = int(numOutcomes.size());
        EXPECT_EQ(numFailed, scarce->numLeft < 0);
        EXPECT_EQ(ownProvider->numSent(), 3u - numOutcomes.size());
    }
    EXPECT_EQ(calls.front(), "SEND_FAILURE 1-");
}

TEST_F(Bundling, ARequestWhoseSendingThrowsIsTakenBackAndFails) {
    struct Provider : TestRequestProvider {
        int send(std::span<const RequestPart> parts, const OwnedCorrelationId& id, ResponseCallback callback,
                 const RequestSettings& settings) override {
            (void)TestRequestProvider::send(parts, id, std::move(callback), settings);
            throw std::bad_alloc();
        }
    };
    const auto throwing = std::make_shared<Provider>();
    Bundler own(throwing, factory, callbacks());
    own.add(Bundler::OPEN, {.text = std::make_shared<const std::string>("A")}, {{0, 1}});
    own.flush()();
    EXPECT_TRUE(throwing->last().isCancelled);
    EXPECT_EQ(calls, Calls{"SEND_FAILURE 1-"});
}

}  // namespace
}  // namespace Tarnwell
