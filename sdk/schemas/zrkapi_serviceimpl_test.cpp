#include "zrkapi_serviceimpl.h"

#include <gmock/gmock.h>

#include <functional>

#include "zrkapi_testutil.h"

using namespace Tarnwell;

namespace {

// A service with two operations, one of them for authorization, and an event.
struct LoadedService : testing::Test {
    SchemaTypeDefImpl int32{ZRKAPI_DATATYPE_INT32, Name("Int32"), ""};
    const Ref<ServiceImpl> impl = make<ServiceImpl>(Name("//zrk/prices"));
    zrkapi_Service* const service = impl.get();
    ServiceImplOperation* const prices = addOperation("PriceRequest", false);
    ServiceImplOperation* const authorization = addOperation("AuthorizationRequest", true);
    SchemaFieldDefImpl response{{.name = Name("PriceResponse"), .type = &int32}};
    zrkapi_Operation* operation = nullptr;
    zrkapi_SchemaElementDefinition* definition = nullptr;

    LoadedService() {
        impl->description = "Prices";
        prices->responseDefinitions = {&response};
        EXPECT_EQ(addEvent("Tick", {1, 2}), 0);
    }

    std::unique_ptr<SchemaFieldDefImpl> makeField(const char* name) {
        return std::make_unique<SchemaFieldDefImpl>(SchemaFieldProperties{.name = Name(name), .type = &int32});
    }
    ServiceImplOperation* addOperation(const char* name, bool isAuthorization, int serviceId = 0) {
        ServiceImplOperation* const operation = impl->addOperation(name, serviceId);
        operation->requestElement = makeField(name);
        operation->requestDefinition = operation->requestElement.get();
        operation->isAuthorizationRequest = isAuthorization;
        return operation;
    }
    int addEvent(const char* name, std::vector<int64_t> ids) {
        ServiceImplEventDefinition event;
        event.element = makeField(name);
        event.eventIds = std::move(ids);
        return impl->addEventDefinition(std::move(event));
    }
};

}  // namespace

TEST_F(LoadedService, findsItsOperations) {
    EXPECT_STREQ(zrkapi_Service_name(service), "//zrk/prices");
    EXPECT_STREQ(zrkapi_Service_description(service), "Prices");
    EXPECT_STREQ(zrkapi_Service_authorizationServiceName(service), "");
    EXPECT_EQ(zrkapi_Service_numOperations(service), 2u);
    EXPECT_EQ(zrkapi_Service_getOperationAt(service, &operation, 0), 0);
    EXPECT_STREQ(zrkapi_Operation_name(operation), "PriceRequest");
    EXPECT_STREQ(zrkapi_Operation_description(operation), "Prices");
    EXPECT_EQ(zrkapi_Service_getOperation(service, &operation, "PriceRequest", Name("AuthorizationRequest")), 0);
    EXPECT_EQ(operation, authorization);

    EXPECT_TRUE(failsWith(zrkapi_Service_getOperationAt(service, &operation, 2), 0x5000B, "Invalid operation index"));
    EXPECT_TRUE(
        failsWith(zrkapi_Service_getOperation(service, &operation, "x", nullptr), 0x6000D, "Operation 'x' not found"));
    EXPECT_TRUE(failsWith(zrkapi_Service_getOperation(service, &operation, nullptr, nullptr), 0x20002,
                          "Either operation nameString or name should be provided"));
}

TEST_F(LoadedService, describesRequestsAndResponses) {
    operation = prices;
    EXPECT_EQ(zrkapi_Operation_requestDefinition(operation, &definition), 0);
    EXPECT_EQ(zrkapi_SchemaElementDefinition_name(definition), Name("PriceRequest"));
    EXPECT_EQ(zrkapi_Operation_numResponseDefinitions(operation), 1u);
    EXPECT_EQ(zrkapi_Operation_responseDefinition(operation, &definition, 0), 0);
    EXPECT_EQ(definition, &response);
    EXPECT_TRUE(
        failsWith(zrkapi_Operation_responseDefinition(operation, &definition, 1), 0x5000B, "Invalid operation index"));

    prices->responseDefinitions = {nullptr};
    EXPECT_TRUE(
        failsWith(zrkapi_Operation_responseDefinition(operation, &definition, 0), 1, "Null response type returned"));
    EXPECT_EQ(definition, nullptr);
    EXPECT_TRUE(failsWith(zrkapi_Service_print(service, nullptr, nullptr, 0, 0), 1, "Null response type returned"));
}

TEST_F(LoadedService, findsItsEvents) {
    EXPECT_EQ(zrkapi_Service_numEventDefinitions(service), 1);
    EXPECT_EQ(zrkapi_Service_getEventDefinitionAt(service, &definition, 0), 0);
    EXPECT_EQ(definition, impl->eventDefinitions()[0]->element.get());
    definition = nullptr;
    EXPECT_EQ(zrkapi_Service_getEventDefinition(service, &definition, "Tick", nullptr), 0);
    EXPECT_EQ(definition, impl->eventDefinitions()[0]->element.get());
    EXPECT_TRUE(
        failsWith(zrkapi_Service_getEventDefinitionAt(service, &definition, 1), 0x5000B, "Max num of events is 1"));
    EXPECT_TRUE(failsWith(zrkapi_Service_getEventDefinition(service, &definition, "an event of no schema", nullptr),
                          0x6000D,
                          "Event definition 'an event of no schema' was not found on service '//zrk/prices.'"));
    EXPECT_TRUE(failsWith(zrkapi_Service_getEventDefinition(service, &definition, nullptr, nullptr), 0x20002,
                          "Either event nameString or name should be provided"));
}

TEST_F(LoadedService, countsNoReferenceOfANullHandle) {
    EXPECT_TRUE(failsWith(zrkapi_Service_addRef(nullptr), 0x20002, "Null handle"));
    zrkapi_Service_release(nullptr);
}

TEST_F(LoadedService, printsEverythingInside) {
    const std::string body = "DESCRIPTION  MIN VALUES 0 MAX VALUES 1 TYPE INT32 } ";
    EXPECT_EQ(printed(zrkapi_Service_print, service, 0, 0),
              " Service //zrk/prices\n Operations = {\n OPERATION PriceRequest = {\n Request = {\n"
              "ELEMENT PriceRequest { " +
                  body + " } // End Request\n Responses = {\nELEMENT PriceResponse { " + body +
                  " } // End Responses\n } // End OPERATION\n OPERATION AuthorizationRequest = {\n Request = {\n"
                  "ELEMENT AuthorizationRequest { " +
                  body + " } // End Request\n } // End OPERATION\n } // End Operations\n Events = {\nELEMENT Tick { " +
                  body + " } // End Events\n } // End Service\n");
    EXPECT_EQ(printed(zrkapi_Service_print, make<ServiceImpl>(Name("//zrk/empty")).get(), 0, 0),
              " Service //zrk/empty\n } // End Service\n");

    const std::string indented = printed(zrkapi_Service_print, service, 0, 20);
    EXPECT_NE(indented.find("\n" + std::string(20, ' ') + "Operations = {\n" + std::string(39, ' ') + "OPERATION"),
              std::string::npos);
    EXPECT_NE(indented.find("\n" + std::string(80, ' ') + "ELEMENT PriceRequest {\n"), std::string::npos);
}

TEST_F(LoadedService, knowsTheIdsOfItsOperationsAndEvents) {
    EXPECT_EQ(impl->addOperation("PriceRequest", 7), nullptr);
    addOperation("History", false, 7);
    addOperation("Names", false, 9);
    addOperation("Search", false, 7);
    EXPECT_THAT(impl->getOperationServiceIds(), testing::ElementsAre(0, 7, 9));

    EXPECT_EQ(addEvent("Tick", {3}), 1);
    EXPECT_EQ(addEvent("Recap", {4, 5, 2}), 2);
    EXPECT_EQ(addEvent("Recap", {4, 5, 4}), 2);
    EXPECT_EQ(impl->findEventDefinition(4), nullptr);
    EXPECT_EQ(addEvent("Recap", {4, 5}), 0);
    EXPECT_EQ(impl->findEventDefinition(5), impl->findEventDefinition(Name("Recap")));
    EXPECT_EQ(impl->findEventDefinition(2), impl->findEventDefinition(Name("Tick")));
}

TEST_F(LoadedService, isReachedByItsIdsUntilItIsRegistered) {
    impl->defaultServiceId = 5;
    impl->subscriberResolutionServiceId = 6;
    std::vector<int> ids;
    impl->appendServiceIds(&ids);
    EXPECT_THAT(ids, testing::ElementsAre(5, 6));
    EXPECT_TRUE(impl->ownsServiceId(6));
    EXPECT_FALSE(impl->ownsServiceId(7));

    impl->registeredForPublishing = true;
    impl->appendServiceIds(&ids);
    EXPECT_EQ(ids.size(), 2u);
}

TEST_F(LoadedService, resolvesTopicsUnlessItsDefinitionDeclines) {
    EXPECT_TRUE(impl->requiresResolution());
    impl->resolutionServiceName = Name("");
    EXPECT_FALSE(impl->requiresResolution());
    impl->subscriberResolutionServiceId = 6;
    EXPECT_TRUE(impl->requiresResolution());
}
