#include "zrkapi_requestmanager.h"

#include <gmock/gmock.h>

#include "zrkapi_featureusage.h"
#include "zrkapi_sessionutil.h"
#include "zrkapi_testservice.h"
#include "zrkapi_testsessioncontext.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apimsg::MessageProlog;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using enum RequestResult::Type;

namespace {

struct Records : SecureLogger {
    int log(int, const char* text) override { return texts.push_back(text), 0; }
    std::vector<std::string> texts;
};

struct Requests : testing::Test {
    std::unique_ptr<RequestImpl> makeRequest(const char* operation, std::optional<int> numIds = {}) {
        auto request = std::make_unique<RequestImpl>(service, *service->findOperation(operation));
        if (operation != "Chosen"s) {
            EXPECT_EQ(request->elements().setElement(Name("number"), 7), 0);
        }
        FieldImpl* ids = nullptr;
        EXPECT_TRUE(!numIds || request->elements().getOrMakeElement(&ids, Name("ids")) == 0);
        for (int id = 0; id < numIds; ++id) EXPECT_EQ(ids->setValue(id, ZRKAPI_ELEMENT_INDEX_END), 0);
        return request;
    }

    // As the session does it.
    int send(uint64_t number, const Ref<EventQueueImpl>& queue = nullptr) {
        const auto request = makeRequest("Plain");
        const OwnedCorrelationId id = integerId(number);
        RequestParts parts;
        EXPECT_EQ(manager->encode(&parts, *request, "", {}), 0);
        if (const int rc = context.correlationRegistry->enter(id, manager->canceller())) return rc;
        return manager->send(parts, *request, id, identity, queue);
    }
    void respond(size_t number, RequestResult::Type result, MessageProlog header = {}) {
        header.setEncoding(2);
        context.provider->answer(number, result, header, qenbb::BlobUtil::copyOf("\x30\x03\x80\x01\x07"));
    }
    static std::string describe(const Ref<EventImpl>& event) {
        if (!event) return "none";
        const auto* const message = static_cast<MessageImpl*>(event->createMessageIterator()->next());
        return std::to_string(event->eventType()) + " #" +
               std::to_string(CorrelationKey(message->correlationId(0)).value) + ' ' + oneLine(*message->elements);
    }

    TestSessionContext context;
    std::shared_ptr<RequestManager> manager = std::make_shared<RequestManager>(context);
    const Ref<ServiceImpl> service = makeTestService(QUOTES_DEFINITION);
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    const Ref<EventQueueImpl> queue = make<EventQueueImpl>();
};

TEST_F(Requests, travelInAsManyPartsAsTheirPivotListNeeds) {
    const struct {
        const char* operation;
        std::optional<int> numIds;
        std::vector<std::string> parts;
    } cases[] = {
        {"Plain", 3, {"Ask = { ids[] = { 0, 1, 2 } number = 7 }"}},
        {"Split", {}, {"Ask = { number = 7 }"}},
        {"Split", 0, {"0/0 Ask = { ids[] = { } number = 7 }"}},
        {"Split", 1, {"0/1 Ask = { ids[] = { 0 } number = 7 }"}},
        {"Split", 2, {"0/2 Ask = { ids[] = { 0, 1 } number = 7 }"}},
        {"Split", 3, {"0/3 Ask = { ids[] = { 0, 1 } number = 7 }", "2/3 Ask = { ids[] = { 2 } number = 7 }"}},
        {"Selected",
         4,
         {"0/4 Asks = { ask = { ids[] = { 0, 1 } number = 7 } }",
          "2/4 Asks = { ask = { ids[] = { 2, 3 } number = 7 } }"}},
        {"Chosen", 3, {"Asks = { ids[] = { 0, 1, 2 } }"}},
    };
    for (const auto& [operation, numIds, expected] : cases) {
        RequestParts parts;
        ASSERT_EQ(manager->encode(&parts, *makeRequest(operation, numIds), "", {}), 0);
        std::vector<std::string> texts;
        for (const auto& [header, payload] : parts) {
            std::string& text = texts.emplace_back();
            if (const auto info = header.findOption(8); info != header.optionsEnd()) {
                text = std::to_string(info->dataWord(2)) + '/' + std::to_string(info->dataWord(3)) + ' ';
            }
            FieldImpl root(*service->findOperation(operation)->requestElement);
            ASSERT_EQ(SessionUtil::berDecode(&root, payload), 0);
            text += oneLine(root);
        }
        EXPECT_EQ(texts, expected);
    }
}

TEST_F(Requests, carryTheOptionsThatApplyInTheirOrder) {
    const auto optionsOf = [&](const char* operation, const std::string& label, std::optional<uint64_t> route) {
        RequestParts parts;
        EXPECT_EQ(manager->encode(&parts, *makeRequest(operation, 1), label, route), 0);
        const auto& [header, payload] = *parts.begin();
        EXPECT_EQ(
            std::tuple(header.messageType(), header.serviceCode(), header.encoding(), int(header.payloadNumBytes())),
            std::tuple(1214, service->findOperation(operation)->serviceId, 2, payload.length()));
        std::vector<std::pair<int, std::string>> options;
        for (const auto& option : header.options()) options.emplace_back(option.type(), option.data());
        return options;
    };
    EXPECT_THAT(optionsOf("Plain", "a label", {}), ElementsAre());
    EXPECT_THAT(optionsOf("Plain", "FeatureUsage//" + std::string(300'000, 'a'), {}), ElementsAre());
    service->serviceCatalogId = 5;
    EXPECT_THAT(optionsOf("Split", "FeatureUsage//abc", 0x0102030405060708),
                ElementsAre(Pair(8, "\0\1\0\0\0\0\0\0\0\0\0\0\0\0\0\1"s), Pair(20, "\1\2\3\4\5\6\7\10"),
                            Pair(2, "\0\0u0"s), Pair(1047, "abc\0\0\0\0\0"s), Pair(24, "\x30\x80\x80\1\5\0\0\0"s)));
}

TEST(FeatureUsage, isTakenFromTheLinesOfALabelThatNameIt) {
    for (const auto& [label, usage] : {std::pair("", ""),
                                       {"FeatureUsage//a=1\nother\n\nFeatureUsage//b=2", "a=1&b=2"},
                                       {"FeatureUsage//\nFeatureUsage//a&b\nFeatureUsage//c\r\n", "c\r"},
                                       {" FeatureUsage//a\nfeatureusage//b", ""}}) {
        EXPECT_EQ(extractFeatureUsage(label), usage);
    }
}

TEST_F(Requests, leaveNothingBehindWhenTheyAreRefused) {
    RequestParts parts;
    EXPECT_TRUE(failsWith(manager->encode(&parts, *makeRequest("AuthorizationRequest"), "", {}), 0x20002,
                          "Attempt to send non authorization request for a authorization operation "
                          "'AuthorizationRequest' on service '//test/quotes'."));
    EXPECT_TRUE(failsWith(manager->encode(&parts, RequestImpl(service, *service->findOperation("Plain")), "", {}), 6,
                          "Internal error: failed to encode request"));
    context.provider->stop();
    EXPECT_TRUE(failsWith(send(1, queue), 6, "Internal error: failed to send request"));
    EXPECT_EQ(context.correlationRegistry->size(), 0u);
    EXPECT_EQ(queue->addRef(), 2);
    queue->release();
}

TEST_F(Requests, endWithOneEventInTheirQueueOrTheSessionsByWhichTheirIdIsFree) {
    const auto failure = [](const char* category, const char* description) {
        return "4 #1 RequestFailure = { reason = { source = \"Session\" category = \""s + category +
               "\" errorCode = -1 description = \"" + description + "\" } }";
    };
    MessageProlog backEndTimeout(956, 9);
    ASSERT_TRUE(backEndTimeout.addOption(2049, uint32_t(-2199)));
    const std::tuple<RequestResult::Type, MessageProlog, std::string> cases[] = {
        {FINAL_RESPONSE, {}, "5 #1 Answer = { price = 7 }"},
        {IO_ERROR, {}, failure("IO_ERROR", "Request failed on lost connection")},
        {ERROR_COMM, backEndTimeout, failure("TIMEOUT", "Request timed out at backend")},
        {ERROR_COMM, {956, 9}, failure("UNCLASSIFIED", "Unknown request error")},
        {TIMEOUT, {}, failure("UNCLASSIFIED", "Unknown request error")},
        {AUTH_FAILURE, {}, failure("NOT_AUTHORIZED", "Request cancelled due to authorization failure")},
        {SEND_FAILURE, {}, failure("SEND_FAILURE", "Internal error: failed to send request")},
    };
    std::vector<std::pair<std::string, size_t>> published;
    context.statusPublisher = [&](Ref<EventImpl> event) {
        published.emplace_back(describe(event), context.correlationRegistry->size());
        return PublishResult::QUEUED;
    };
    manager = std::make_shared<RequestManager>(context);
    for (const auto& [result, header, expected] : cases) {
        for (const Ref<EventQueueImpl>& own : {queue, Ref<EventQueueImpl>()}) {
            ASSERT_EQ(send(1, own), 0);
            EXPECT_TRUE(context.provider->last().settings.retryOnFailover);
            EXPECT_EQ(context.provider->last().settings.identity, identity);
            respond(context.provider->numSent() - 1, PARTIAL_RESPONSE);
            respond(context.provider->numSent() - 1, result, header);
        }
        EXPECT_THAT(std::exchange(published, {}),
                    ElementsAre(Pair("6 #1 Answer = { price = 7 }", 1), Pair(expected, 0)));
        for (const std::string& event : {"6 #1 Answer = { price = 7 }"s, expected, "none"s}) {
            EXPECT_EQ(describe(queue->tryNextEvent()), event);
        }
    }
}

TEST_F(Requests, keepNoIdAsContributionsThatNobodyAnswers) {
    for (const char* operation : {"Plain", "Split"}) {
        const auto request = makeRequest(operation);
        request->isContribution = true;
        const OwnedCorrelationId id = CorrelationIdUtil::generate();
        RequestParts parts;
        ASSERT_EQ(manager->encode(&parts, *request, "", {}), 0);
        ASSERT_EQ(context.correlationRegistry->enter(id, manager->canceller()), 0);
        ASSERT_EQ(manager->send(parts, *request, id, identity, queue), 0);
        const bool hasResponse = operation == "Plain"s;
        EXPECT_EQ(context.provider->last().settings.isUnanswered, !hasResponse);
        EXPECT_EQ(context.correlationRegistry->contains(id), hasResponse);
    }
}

TEST_F(Requests, areGoneWithTheirEventsAndIdsAfterAPurge) {
    ASSERT_EQ(send(1, queue), 0);
    ASSERT_EQ(send(2, queue), 0);
    respond(0, PARTIAL_RESPONSE);
    const RequestProvider::ResponseCallback running = context.provider->sent(0).callback;
    queue->purge();
    EXPECT_THAT(context.provider->open(), ElementsAre());
    ASSERT_EQ(send(1, queue), 0);
    running(FINAL_RESPONSE, {}, {});
    EXPECT_EQ(describe(queue->tryNextEvent()), "none");
    EXPECT_EQ(context.correlationRegistry->size(), 1u);
}

TEST_F(Requests, areNotPurgedOnceTheyAreCancelled) {
    ASSERT_EQ(send(1, queue), 0);
    const auto entry = context.correlationRegistry->take(integerId(1)).value();
    (*entry.canceller)({&entry.id, 1});
    ASSERT_EQ(send(1), 0);
    queue->purge();
    EXPECT_THAT(context.provider->open(), ElementsAre(1));
    EXPECT_EQ(context.correlationRegistry->size(), 1u);
}

TEST_F(Requests, areWrittenToTheSecureLogWithTheirEnds) {
    const auto records = std::make_shared<Records>();
    service->secureLogger = records;
    for (const int id : {1, 2, 3}) ASSERT_EQ(send(id, queue), 0);
    respond(0, FINAL_RESPONSE);
    respond(1, IO_ERROR);
    queue->purge();
    const auto id = [](char value) { return "Correlation ID: [ valueType=INT classId=0 value="s + value + " ]"; };
    EXPECT_THAT(records->texts,
                ElementsAre(id('1') + "\nAsk = {\n    number = 7\n}\n", HasSubstr(id('2')), HasSubstr(id('3')),
                            id('1') + "\nAnswer = {\n    price = 7\n}\n", HasSubstr(id('2') + "\nRequestFailure = {"),
                            id('3') + " request canceled"));

    MessageImpl message(std::make_shared<FieldImpl>(*service->findOperation("Plain")->responseElement), integerId(4));
    message.topic = std::make_shared<std::string>("a topic");
    SessionUtil::logHeldCorrelationId(*service, message, true);
    EXPECT_THAT(records->texts.back(), HasSubstr(id('4') + "\na topic\nAnswer"));
    SessionUtil::logHeldCorrelationId(*service, message, false);
    EXPECT_THAT(records->texts.back(), HasSubstr(id('4') + "\nAnswer"));
}

}  // namespace
