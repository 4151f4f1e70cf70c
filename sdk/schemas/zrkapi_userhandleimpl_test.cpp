#include "zrkapi_userhandleimpl.h"

#include <gmock/gmock.h>

#include <array>
#include <thread>

#include "zrkapi_fieldimpl.h"
#include "zrkapi_serviceimpl.h"
#include "zrkapi_testidentity.h"
#include "zrkapi_testschema.h"

using namespace Tarnwell;
using namespace std::string_literals;
using apimsg::MessageProlog;
using testing::ElementsAre;
using testing::Pair;

namespace {

constexpr ConnectionContext A(0, 1), B(1, 2);

void grant(const Ref<UserHandleImpl>& identity, const UserHandleImpl::Entitlements& entitlements) {
    authorizeOn(identity, A);
    identity->setEntitlements(entitlements);
}

std::vector<std::pair<int, std::string>> optionsOf(const MessageProlog& header) {
    std::vector<std::pair<int, std::string>> options;
    for (const auto& option : header.options()) options.emplace_back(option.type(), option.data());
    return options;
}

}  // namespace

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
    EXPECT_FALSE(identity->checkEntitlements(90, {}, {}, {}, &numFailed));
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity.get(), nullptr), 0);

    EXPECT_EQ(zrkapi_Identity_getSeatType(nullptr, &seatType), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "Invalid Identity handle");
    EXPECT_EQ(zrkapi_Identity_getSeatType(identity.get(), nullptr), ZRKAPI_ERROR_ILLEGAL_ARG);
    EXPECT_STREQ(zrkapi_getLastErrorDescription(ZRKAPI_ERROR_ILLEGAL_ARG), "seatType ptr is NULL");
}

TEST(Identity, isAuthorizedByCatalogIdOrServiceId) {
    constexpr int mustBeGranted = 0x8000000;
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    grant(identity, {{mustBeGranted + 1, 1}, {}, {}});
    EXPECT_TRUE(identity->isAuthorizedForService(90, std::nullopt));
    EXPECT_TRUE(identity->isAuthorizedForService(90, 7));  // no catalog ids: they don't count
    EXPECT_TRUE(identity->isAuthorizedForService(mustBeGranted + 1, std::nullopt));
    EXPECT_FALSE(identity->isAuthorizedForService(mustBeGranted + 2, std::nullopt));

    grant(identity, {{}, {7}, {}});
    EXPECT_TRUE(identity->isAuthorizedForService(mustBeGranted + 2, 7));
    EXPECT_FALSE(identity->isAuthorizedForService(90, 8));
    EXPECT_TRUE(identity->isAuthorizedForService(90, std::nullopt));
}

TEST(Identity, tellsWhichEntitlementsItHasNot) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    grant(identity, {{}, {}, {7}});
    const std::array ids{5, 7, 6};
    std::array failed{0, 0, 0};
    int numFailed = -1;
    EXPECT_FALSE(identity->checkEntitlements(90, {}, ids, std::span(failed).first(1), &numFailed));
    EXPECT_EQ(numFailed, 1);
    EXPECT_THAT(failed, ElementsAre(5, 0, 0));
    EXPECT_FALSE(identity->checkEntitlements(90, {}, ids, failed, &numFailed));
    EXPECT_EQ(numFailed, 2);
    EXPECT_THAT(failed, ElementsAre(5, 6, 0));
    EXPECT_TRUE(identity->checkEntitlements(90, {}, {}, failed, &numFailed));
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

    grant(identity, {{}, {4}, {7}});
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity.get(), service.get()), 0);
    EXPECT_EQ(has(nullptr, 1), 0);
    EXPECT_EQ(room, 2);

    grant(identity, {{}, {3}, {7}});
    EXPECT_EQ(zrkapi_Identity_isAuthorized(identity.get(), service.get()), 1);
    EXPECT_EQ(zrkapi_Identity_hasEntitlements(identity.get(), service.get(), nullptr, ids, 1, nullptr, nullptr), 1);
    EXPECT_EQ(zrkapi_UserHandle_hasEntitlements(identity.get(), service.get(), nullptr, ids, 1, nullptr, nullptr), 1);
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

TEST(Identity, saysOnEachConnectionWhoItIsThere) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    identity->setAuthorization(A, MessageProlog());
    EXPECT_FALSE(identity->isAuthorized());
    EXPECT_TRUE(identity->mayBeUsedOn(B));

    authorizeOn(identity, A, 6);
    authorizeOn(identity, A, 7);
    identity->setEncryptedAuthInfo(3, "token");
    EXPECT_FALSE(identity->mayBeUsedOn(B));
    MessageProlog header, damaged(0, 77);
    ASSERT_TRUE(header.addOption(4, "old") && header.addOption(2, "kept") && header.addOption(13, "old"));
    EXPECT_TRUE(identity->replaceAuthorization(&header, A));
    EXPECT_THAT(optionsOf(header),
                ElementsAre(Pair(2, "kept"), Pair(13, "\x40\0\0\0\0\0\0\7"s), Pair(4, "\0\0\0\3token\0\0\0"s)));
    EXPECT_FALSE(identity->replaceAuthorization(&header, B));
    EXPECT_THAT(optionsOf(header), ElementsAre(Pair(2, "kept")));

    ASSERT_TRUE(damaged.addOption(13, "junk"));
    identity->setAuthorization(B, damaged);
    identity->suppressEncryptedAuthInfo(true);
    identity->replaceAuthorization(&header, B);
    EXPECT_THAT(optionsOf(header), ElementsAre(Pair(2, "kept"), Pair(13, "junk")));
    EXPECT_EQ(identity->seatType(), 1);
    EXPECT_EQ(identity->authorizationServiceCode(), 77);

    identity->removeConnection(A);
    EXPECT_THAT(identity->authorizedConnections(), ElementsAre(B));
    identity->withdrawAuthorization();
    EXPECT_TRUE(identity->isAuthorizedOn(B));
    EXPECT_TRUE(identity->isAuthorizedForService(90, {}));
    identity->removeConnection(B);
    identity->withdrawAuthorization();
    EXPECT_FALSE(identity->isAuthorizedForService(90, {}));
}

TEST(Identity, appendsTheCredentialsThatItHas) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    const auto appended = [&] {
        MessageProlog header;
        identity->appendAppCredentials(&header);
        identity->appendIdentOptions(&header);
        identity->appendKeyOption(&header);
        return header;
    };
    EXPECT_EQ(appended().numOptions(), 0);

    authorizeOn(identity, A, 7);
    identity->setCredentials({"key", apimsg::MessageOptionApiIdentWireFormat(), true});
    EXPECT_THAT(optionsOf(appended()), ElementsAre(Pair(13, "\x40\0\0\0\0\0\0\7"s), Pair(1045, std::string(52, '\0')),
                                                   Pair(4098, "\0\0\0\2"s), Pair(25, testing::HasSubstr("key"))));
}

TEST(Identity, hasAnIdOfItsOwn) {
    const auto number = [] { return make<UserHandleImpl>()->number(); };
    const uint32_t first = number();
    EXPECT_EQ(number(), first + 1);
}

TEST(Identity, showsReadersWholeChangesOnly) {
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    grant(identity, {{}, {}, {1, 2}});
    std::jthread writer([&] {
        for (int i = 0; i < 2000; ++i) {
            identity->addEntitlements({{}, {}, {i, i + 3}});
            identity->setEntitlements({{}, {}, {1, 2}});
        }
    });
    for (int i = 0; i < 2000; ++i) ASSERT_TRUE(identity->checkEntitlements(90, {}, std::array{1, 2}, {}, nullptr));
}
