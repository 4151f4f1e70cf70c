#include "zrkapi_userhandleimpl.h"

#include <gmock/gmock.h>

#include <array>

#include "zrkapi_fieldimpl.h"
#include "zrkapi_serviceimpl.h"
#include "zrkapi_testschema.h"

using namespace Tarnwell;
using testing::ElementsAre;

TEST(Identity, countsItsReferences) {
    zrkapi_Identity* const identity = make<UserHandleImpl>().detach();
    EXPECT_EQ(zrkapi_Identity_addRef(identity), 2);
    EXPECT_EQ(zrkapi_UserHandle_addRef(identity), 3);
    zrkapi_UserHandle_release(identity);
    zrkapi_Identity_release(identity);
    EXPECT_EQ(zrkapi_Identity_addRef(identity), 2);
    zrkapi_Identity_release(identity);
    zrkapi_Identity_release(identity);
    zrkapi_Identity_release(nullptr);
}

TEST(Identity, isAuthorizedForNothingAtFirst) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    int seatType = 0, numFailed = 0;
    EXPECT_EQ(zrkapi_Identity_getSeatType(identity.get(), &seatType), 0);
    EXPECT_EQ(seatType, -1);
    EXPECT_FALSE(identity->isAuthorizedForService(90, std::nullopt));
    EXPECT_FALSE(identity->checkEntitlements({}, {}, &numFailed));
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity.get(), nullptr), 0);

    EXPECT_EQ(zrkapi_Identity_getSeatType(nullptr, &seatType), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Invalid Identity handle");
    EXPECT_EQ(zrkapi_Identity_getSeatType(identity.get(), nullptr), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "seatType ptr is NULL");
}

TEST(Identity, isAuthorizedByCatalogIdOrServiceId) {
    constexpr int mustBeGranted = 0x8000000;
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    identity->setRights({true, 0, {mustBeGranted + 1, 1}, {}, {}});
    EXPECT_TRUE(identity->isAuthorizedForService(90, std::nullopt));
    EXPECT_TRUE(identity->isAuthorizedForService(90, 7));  // no catalog ids: they don't count
    EXPECT_TRUE(identity->isAuthorizedForService(mustBeGranted + 1, std::nullopt));
    EXPECT_FALSE(identity->isAuthorizedForService(mustBeGranted + 2, std::nullopt));

    identity->setRights({true, 0, {}, {7}, {}});
    EXPECT_TRUE(identity->isAuthorizedForService(mustBeGranted + 2, 7));
    EXPECT_FALSE(identity->isAuthorizedForService(90, 8));
    EXPECT_TRUE(identity->isAuthorizedForService(90, std::nullopt));
}

TEST(Identity, tellsWhichEntitlementsItHasNot) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    identity->setRights({true, 0, {}, {}, {7}});
    const std::array ids{5, 7, 6};
    std::array failed{0, 0, 0};
    int numFailed = -1;
    EXPECT_FALSE(identity->checkEntitlements(ids, std::span(failed).first(1), &numFailed));
    EXPECT_EQ(numFailed, 1);
    EXPECT_THAT(failed, ElementsAre(5, 0, 0));
    EXPECT_FALSE(identity->checkEntitlements(ids, failed, &numFailed));
    EXPECT_EQ(numFailed, 2);
    EXPECT_THAT(failed, ElementsAre(5, 6, 0));
    EXPECT_TRUE(identity->checkEntitlements({}, failed, &numFailed));
    EXPECT_EQ(numFailed, 0);
}

TEST(Identity, answersProgramsForAServiceAndItsEntitlements) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    const Ref<ServiceImpl> service = make<ServiceImpl>(Name("//zrk/prices"));
    service->serviceCatalogId = 3;
    const int ids[] = {7, 5, 6};
    int failed[] = {0, 0}, room = 2;
    const auto has = [&](zrkapi_Element* element, size_t count) {
        return zrkapi_Identity_hasEntitlements(identity.get(), service.get(), element, ids, count, failed, &room);
    };

    identity->setRights({true, 0, {}, {4}, {7}});
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity.get(), service.get()), 0);
    EXPECT_EQ(has(nullptr, 1), 0);
    EXPECT_EQ(room, 2);

    identity->setRights({true, 0, {}, {3}, {7}});
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity.get(), service.get()), 1);
    EXPECT_EQ(zrkapi_Identity_hasEntitlements(identity.get(), service.get(), nullptr, ids, 1, nullptr, nullptr), 1);
    room = -1;
    EXPECT_EQ(has(nullptr, 3), 0);
    EXPECT_EQ(room, 0);
    EXPECT_THAT(failed, ElementsAre(0, 0));

    // An element counts in place of the array.
    TestSchema schema;
    SchemaFieldDefImpl numbers({.name = Name("eids"), .type = schema.type(ZRKAPI_DATATYPE_INT32), .maxValues = 9});
    SchemaFieldDefImpl text({.name = Name("eid"), .type = schema.type(ZRKAPI_DATATYPE_STRING)});
    FieldImpl element(numbers), textElement(text);
    ASSERT_EQ(element.setValue(7, ZRKAPI_ELEMENT_INDEX_END), 0);
    EXPECT_EQ(has(&element, 3), 1);
    ASSERT_EQ(element.setValue(8, ZRKAPI_ELEMENT_INDEX_END), 0);
    room = 2;
    EXPECT_EQ(has(&element, 0), 0);
    EXPECT_EQ(room, 1);
    EXPECT_THAT(failed, ElementsAre(8, 0));
    EXPECT_EQ(has(&textElement, 0), 0);
}
