#include "zrkapi_userhandleimpl.h"

#include <gmock/gmock.h>

#include <array>

using namespace Tarnwell;
using testing::ElementsAre;

TEST(Identity, countsItsReferences) {
    zrkapi_Identity* const identity = zrkapi_AbstractSession_createIdentity(nullptr);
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
    EXPECT_FALSE(identity->hasEntitlements({}, {}, &numFailed));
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
    EXPECT_FALSE(identity->hasEntitlements(ids, std::span(failed).first(1), &numFailed));
    EXPECT_EQ(numFailed, 1);
    EXPECT_THAT(failed, ElementsAre(5, 0, 0));
    EXPECT_FALSE(identity->hasEntitlements(ids, failed, &numFailed));
    EXPECT_EQ(numFailed, 2);
    EXPECT_THAT(failed, ElementsAre(5, 6, 0));
    EXPECT_TRUE(identity->hasEntitlements({}, failed, &numFailed));
    EXPECT_EQ(numFailed, 0);
}
