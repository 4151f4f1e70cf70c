#include "zrkapi_responsemanager.h"

#include <gmock/gmock.h>

#include <thread>

#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"
#include "zrkapi_testprovider.h"
#include "zrkapi_testschema.h"
#include "zrkapi_testutil.h"

using namespace Tarnwell;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr int OPERATION_CODE = 11, RESOLUTION_CODE = 12, ILLEGAL = ZRKAPI_ERROR_ILLEGAL_ARG;
const std::string CANCELLED = "RequestFailure  CANCELED 0 Request is cancelled";

struct Response : OutResponseEventImpl {
    Response(Ref<MessageImpl> message, const ServiceImplOperation* operation) {
        d_message = std::move(message);
        d_operation = operation;
    }
    int eventType() const override { return ZRKAPI_EVENTTYPE_RESPONSE; }
    Ref<MessageIteratorImpl> createMessageIterator() override { return nullptr; }
    int appendMessage(PublishMessageInfo**, Name) override { return -1; }
};

// Values by their paths. A name with "+" behind it appends to its array; without, it means the last entry.
using Values = std::vector<std::pair<std::string, Value>>;
void fill(FieldImpl* root, const Values& values) {
    for (const auto& [path, value] : values) {
        FieldImpl* element = root;
        std::istringstream names(path);
        for (std::string name; std::getline(names, name, '.');) {
            const bool appends = name.ends_with('+');
            ASSERT_EQ(element->getOrMakeElement(&element, Name(name.substr(0, name.size() - appends).c_str())), 0);
            if (!element->isArray() || !element->definition().type->isComplex()) continue;
            IElement* last = nullptr;
            ASSERT_EQ(appends ? element->appendElement(&element)
                              : element->getValueAsElement(&last, element->numValues() - 1),
                      0);
            if (last) element = static_cast<FieldImpl*>(last);
        }
        ASSERT_EQ(element->setValue(value, element->isArray() ? ZRKAPI_ELEMENT_INDEX_END : 0), 0);
    }
}

// Every record is composed.
struct TracedTest : qutl::LoggerManagerTest {
    TracedTest() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::TRACE, 0, 0); }
};

struct Responses : TracedTest, TestProvider {
    Responses() { service->subscriberResolutionServiceId = RESOLUTION_CODE; }

    std::shared_ptr<FieldImpl> element() {
        const auto made = std::make_shared<FieldImpl>(definition);
        fill(made.get(), {{"n", 5}});
        return made;
    }
    OwnedCorrelationId request(const ConnectionContext& connection, std::vector<uint32_t> contextId = {7}) {
        responses->processServiceRequest(element(), service, *operation, requester(connection, contextId));
        EXPECT_THAT(take(), ElementsAre("Sum 5"));
        return takeIds().at(0);
    }
    int respond(const OwnedCorrelationId& id, bool isPartial = false) {
        return responses->sendResponse(make<Response>(make<MessageImpl>(element(), id), operation).get(), isPartial);
    }

    OwnedCorrelationId askPermission(const Lines& topicStrings) {
        responses->processPermissionRequest({topicStrings}, RESOLUTION_CODE, requester(A));
        take();
        return takeIds().at(0);
    }
    // The values of one permission after the other, each beginning with its topic.
    int permit(const OwnedCorrelationId& id, Values values, bool isPartial = false) {
        const auto dictionary = context.adminServiceHolder->adminService()->dictionary;
        const auto root =
            makeElement(dictionary, *dictionary->findType(Name("PermissionRequestOperation"))->elements()[1], true);
        for (auto& [path, value] : values) path = (path == "topic" ? "topicPermissions+." : "topicPermissions.") + path;
        fill(root.get(), values);
        return responses->sendResponse(make<Response>(make<MessageImpl>(root, id), nullptr).get(), isPartial);
    }

    TestSchema schema;
    SchemaFieldDefImpl definition{
        {.name = Name("Sum"),
         .type = schema.sequence({{.name = Name("n"), .type = schema.type(ZRKAPI_DATATYPE_INT32)}})}};
    const Ref<ServiceImpl> service = registerService("//ns/svc");
    const ServiceImplOperation* const operation = service->addOperation("Sum", OPERATION_CODE);
    const std::string a = "//ns/svc/a", b = "//ns/svc/b";
};

}  // namespace

TEST_F(Responses, carryTheContextIdOfTheirRequestUntilTheFinalOne) {
    const OwnedCorrelationId first = request(A, {1, 2}), second = request(B);
    EXPECT_EQ(respond(second), 0);
    EXPECT_EQ(respond(first, true), 0);
    EXPECT_EQ(respond(first), 0);
    EXPECT_TRUE(failsWith(respond(first), ILLEGAL, "No matching service requests for response"));
    responses->cancelRequest(requester(A, {1, 2}));
    EXPECT_THAT(take(), ElementsAre("B 1215", "A 1215+", "A 1215"));

    const auto& packet = proxy->last();
    EXPECT_EQ(Requester(packet.header, A).contextId, std::vector<uint32_t>({1, 2}));
    EXPECT_EQ(packet.header.encoding(), apimsg::Encoding::e_BER);
    EXPECT_EQ(qenbb::BlobUtil::compare(packet.payload, qenbb::BlobUtil::copyOf({"\x30\x80\x80\x01\x05\0\0", 7})), 0);
}

TEST_F(Responses, thatAreRefusedLeaveTheRequestOpen) {
    const OwnedCorrelationId id = request(A), permission = askPermission({a});
    EXPECT_THAT(observer->takeLines(),
                Contains(HasSubstr("Associate correlationId with permission request contextId 7")));
    const auto send = [&](Ref<EventImpl> event) { return responses->sendResponse(event.get(), false); };
    EXPECT_TRUE(
        failsWith(send(make<TestPublishEvent>()), ILLEGAL, "Attempted to use sendResponse() for invalid event type"));
    EXPECT_TRUE(failsWith(send(make<Response>(nullptr, operation)), ILLEGAL, "Attempted to send empty response"));
    EXPECT_TRUE(failsWith(send(make<Response>(make<MessageImpl>(element(), id), service->addOperation("Other", 1))),
                          ILLEGAL, "Invalid response event for service request"));
    EXPECT_TRUE(failsWith(respond(permission), ILLEGAL, "No matching service requests for response"));
    EXPECT_TRUE(failsWith(permit(id, {}), ILLEGAL, "No matching permission requests for response"));

    const Values grant{{"topic", a}, {"result", 0}};
    proxy->connection(A).sendResult = ZRKAPI_ERROR_INVALID_SESSION;
    EXPECT_TRUE(failsWith(respond(id), ZRKAPI_ERROR_INVALID_SESSION, "sendMessageSync failed: Bad ConnectionContext"));
    EXPECT_EQ(permit(permission, grant), ZRKAPI_ERROR_INVALID_SESSION);
    proxy->connection(A).sendResult = 0;
    EXPECT_EQ(respond(id), 0);
    EXPECT_EQ(permit(permission, grant), 0);
    EXPECT_THAT(take(), ElementsAre("A 1215", "A 1207"));
}

TEST_F(Responses, areNotAwaitedForRequestsThatHaveEndedAlsoWithEqualKeys) {
    const OwnedCorrelationId ids[] = {request(A, {1, 1}), request(A, {1, 2}), request(A, {1, 3}), request(A, {1, 3}),
                                      request(A, {1, 3}), request(B),         askPermission({a})};
    responses->cancelRequest(requester(A, {1, 2}));
    EXPECT_EQ(respond(ids[0], true), 0);
    EXPECT_EQ(respond(ids[1]), ILLEGAL);
    responses->cancelRequest(requester(A, {1, 9}));
    EXPECT_EQ(respond(ids[0]), ILLEGAL);
    EXPECT_EQ(respond(ids[4]), 0);
    EXPECT_THAT(take(), ElementsAre(CANCELLED, "A 1215+", CANCELLED, "A 1215"));

    responses->connectionDown(A);
    EXPECT_EQ(take(), Lines(3, CANCELLED + " due to lost connection"));

    request(B);
    responses->serviceDeregistered(registerService("//ns/other"));
    EXPECT_THAT(take(), IsEmpty());
    deregister("//ns/svc");
    responses->processServiceRequest(element(), service, *operation, requester(B));
    EXPECT_EQ(take(), Lines(2, CANCELLED));
}

TEST_F(Responses, thatMayFollowTheDeregistrationOfTheirServiceAreRefused) {
    const OwnedCorrelationId id = request(A), permission = askPermission({a});
    service->isBeingDeregistered = true;
    EXPECT_TRUE(failsWith(respond(id), ILLEGAL, "Request is cancelled"));
    EXPECT_TRUE(failsWith(permit(permission, {{"topic", a}, {"result", 0}}), ILLEGAL, "Request is cancelled"));
    EXPECT_THAT(take(), IsEmpty());
    responses->serviceDeregistered(service);
    EXPECT_EQ(take(), Lines(2, CANCELLED));
}

TEST_F(Responses, thatWaitForRoomDontHoldUpTheNetwork) {
    const OwnedCorrelationId id = request(A);
    proxy->onFlush = [&](const ConnectionContext& connection) {
        EXPECT_EQ(connection, A);
        std::jthread([&] {
            responses->processServiceRequest(element(), service, *operation, requester(A, {8}));
            responses->cancelRequest(requester(A, {8}));
        });
    };
    EXPECT_EQ(respond(id), 0);
    EXPECT_THAT(take(), ElementsAre("A 1215", "Sum 5", CANCELLED));
}

TEST_F(Responses, areAskedForWithWhoWantsPermissionOnceTheServiceIsWhole) {
    registrar->partlyRegistered["//ns/svc"] = {A};
    registrar->resolutionIds[RESOLUTION_CODE] = "//ns/svc";
    responses->processPermissionRequest({{a, "bad"}, 1, 2, 3, "user", "app", "service", "device"}, RESOLUTION_CODE,
                                        requester(A));
    responses->processPermissionRequest({{"bad"}}, RESOLUTION_CODE, requester(B));
    responses->processPermissionRequest({{a}}, 99, requester(B));
    EXPECT_THAT(take(), IsEmpty());
    context.deferredRequestManager->serviceRegistered({}, service, A);
    EXPECT_THAT(take(), ElementsAre("PermissionRequest //ns/svc/a bad 1 2 3 user app service device"));
}

TEST_F(Responses, toPermissionRequestsEndWithTheLastTopicOrWhenTheySaySo) {
    const Values grantA{{"topic", a}, {"result", 0}}, grantB{{"topic", b}, {"result", 0}};
    OwnedCorrelationId id = askPermission({a, a, b, "bad"});
    EXPECT_EQ(permit(id, grantA, true), 0);
    EXPECT_EQ(permit(id, grantB, true), 0);
    EXPECT_TRUE(failsWith(permit(id, grantB, true), ILLEGAL, "Invalid original topic specified //ns/svc/b"));
    EXPECT_EQ(permit(id, grantA, true), 0);
    EXPECT_THAT(take(), ElementsAre("A 1207+", "A 1207+", "A 1207"));

    id = askPermission({a, b});
    EXPECT_EQ(permit(id, grantA), 0);
    EXPECT_TRUE(failsWith(permit(id, grantB), ILLEGAL, "No matching permission requests for response"));
}

TEST_F(Responses, toPermissionRequestsAreTranslatedOrRefusedWhole) {
    using S = std::string;
    const auto describe = [](const apimsg::ResolveResult& result) {
        const apimsg::ResultCode& code = result.responseCode;
        std::ostringstream text;
        text << code.result.value();
        for (const auto& part :
             {result.uniqueTopicString, code.category, code.subcategory, code.sourceId, code.resultText}) {
            if (part) text << ' ' << *part;
        }
        for (const auto& [field, error] : code.exceptions) text << ' ' << *field << ' ' << error.code << error.category;
        for (const auto& entitlement : result.permissions) {
            text << ' ' << entitlement.permissionService << testing::PrintToString(entitlement.eids);
        }
        return text.str();
    };
    const S incomplete = "Invalid PermissionResponse";
    const struct {
        Values values;  // of the second permission
        S expected;     // its result, or the text of the refusal
    } cases[] = {
        {{{"result", 0}}, "0 //ns/svc/b"},
        {{{"result", 0}, {"resolvedTopic", S("//ns/svc/c")}, {"subServiceCode", 0}}, "0 //ns/svc/c?API::SSC=0"},
        {{{"result", 0}, {"resolvedTopic", S("//ns/svc/c?x=1")}, {"subServiceCode", 5}}, "0 //ns/svc/c?x=1&API::SSC=5"},
        {{{"result", 0},
          {"exceptions+.fieldId", S("BID")},
          {"exceptions.reason.errorCode", 4},
          {"exceptions.reason.category", S("X")},
          {"permissions+.permissionService", S("p")},
          {"permissions.eids", 1},
          {"permissions.eids", 2},
          {"permissions+.permissionService", S("q")}},
         "0 //ns/svc/b BID 4X p{ 1, 2 } q{}"},
        {{{"result", 1}, {"subServiceCode", -1}}, "11 UNCLASSIFIED"},
        {{{"result", 1}, {"reason.category", S("not_authorized")}}, "7 not_authorized"},
        {{{"result", 1}, {"reason.category", S("BAD_TOPIC")}}, "3 BAD_TOPIC"},
        {{{"result", 1}, {"reason.subcategory", S("sub")}, {"reason.source", S("me")}, {"reason.description", S("No")}},
         "11 UNCLASSIFIED sub me No"},
        {{{"result", 0}, {"resolvedTopic", S("c")}}, "Invalid resolve topic specified c"},
        {{{"result", 0}, {"subServiceCode", -1}}, "Invalid subservice code -1 specified for topic //ns/svc/b"},
        {{{"result", 0}, {"topic", a}, {"result", 0}}, "Invalid original topic specified //ns/svc/a"},
        {{}, incomplete},
        {{{"result", 0}, {"exceptions+.fieldId", S("BID")}}, incomplete},
        {{{"result", 0}, {"permissions+.eids", 1}}, incomplete},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.expected);
        const OwnedCorrelationId id = askPermission({a, b});
        Values values{{"topic", a}, {"result", 0}, {"topic", b}};
        values.insert(values.end(), c.values.begin(), c.values.end());
        if (c.expected.starts_with("Invalid")) {
            EXPECT_TRUE(failsWith(permit(id, values), ILLEGAL, c.expected));
            EXPECT_EQ(permit(id, {{"topic", a}, {"result", 0}, {"topic", b}, {"result", 0}}, true), 0);
        } else {
            EXPECT_EQ(permit(id, values), 0);
            EXPECT_EQ(describe(decode<apimsg::ResolveResponse>(proxy->last().payload).resolveResult.at(1)), c.expected);
        }
        EXPECT_THAT(take(), ElementsAre("A 1207"));
    }
    EXPECT_TRUE(failsWith(permit(askPermission({a}), {}), ILLEGAL, incomplete));
}
