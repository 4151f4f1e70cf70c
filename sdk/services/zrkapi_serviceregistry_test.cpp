/*
 * Checks the registry alone, with services built by hand. Names are given in differing case
 * throughout, and equality of references shows which object was returned, not merely one that
 * looks alike.
 */
#include "zrkapi_serviceregistry.h"

#include <gmock/gmock.h>

namespace Tarnwell {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The service's own name stays //a/b whatever name it is registered under, since the registry goes
// by the key it is given.
Ref<ServiceImpl> makeService(int defaultServiceId = 0) {
    const auto service = make<ServiceImpl>(Name("//a/b"));
    service->defaultServiceId = defaultServiceId;
    return service;
}

TEST(ServiceRegistry, HoldsOneServiceForANameInAnyCase) {
    ServiceRegistry registry;
    const auto identity = make<UserHandleImpl>();
    const auto first = makeService(), second = makeService();
    second->setRegistration({identity});
    EXPECT_TRUE(registry.add("//A/b", first));
    EXPECT_FALSE(registry.add("//a/B", second));
    EXPECT_EQ(registry.find("//a/b"), first);
    EXPECT_FALSE(registry.find("//a/"));

    registry.set("//a/b", second);
    // Replacing the service keeps the key as first written, //A/b.
    EXPECT_THAT(registry.namesRegisteredBy(identity.get()), ElementsAre("//A/b"));
    EXPECT_THAT(registry.namesRegisteredBy(make<UserHandleImpl>().get()), IsEmpty());
    EXPECT_EQ(registry.remove("//A/B"), second);
    EXPECT_FALSE(registry.remove("//A/B"));
}

TEST(ServiceRegistry, FindsByEveryIdInTheOrderOfTheNames) {
    ServiceRegistry registry;
    const auto early = makeService(1), late = makeService(2);
    early->addOperation("ask", 7);
    late->addOperation("ask", 7);
    late->subscriberResolutionServiceId = 8;
    late->publisherResolutionServiceId = 9;
    ServiceRegistrationOptionsImpl options;
    // Registers the subscriber resolution only, so id 8 is found among the registered ones and id
    // 9 is not.
    options.partsToRegister = ZRKAPI_REGISTRATIONPARTS_SUBSCRIBER_RESOLUTION;
    late->setRegistration({nullptr, std::make_shared<ServiceRegistrationOptionsImpl>(options)});
    registry.set("//Z", late);
    registry.set("//a", early);

    // Both services have operation 7, and //a comes before //Z although it was put in later.
    EXPECT_EQ(registry.findById(7), early);
    EXPECT_EQ(registry.findRegisteredById(7), early);
    for (const int id : {2, 8, 9}) EXPECT_EQ(registry.findById(id), late);
    EXPECT_EQ(registry.findRegisteredById(8), late);
    EXPECT_FALSE(registry.findRegisteredById(9));
    EXPECT_FALSE(registry.findById(0));
}

TEST(ServiceRegistry, KeepsWhatItHasLentForWhenThatIsDescribedAgain) {
    ServiceRegistry registry;
    Ref<ServiceImpl> service = makeService();
    const WeakRef<ServiceImpl> first = service;
    // The test gives up its own reference, so after remove() only the lending can keep the service
    // alive.
    registry.set("//a/b", std::exchange(service, nullptr));
    ServiceImpl* const lent = registry.lend("//A/B");
    EXPECT_EQ(registry.lend("//a/b"), lent);
    EXPECT_EQ(registry.lend("//a/c"), nullptr);
    registry.remove("//a/b");
    EXPECT_EQ(first.lock().get(), lent);

    const auto alike = makeService(), different = makeService();
    different->definitionDigest = "x";
    EXPECT_EQ(registry.lentOr(alike).get(), lent);
    EXPECT_EQ(registry.lentOr(different), different);
    // While the lent service is still being deregistered it must not be reused, so the new one
    // comes back.
    lent->isBeingDeregistered = true;
    EXPECT_EQ(registry.lentOr(alike), alike);
}

}  // namespace
}  // namespace Tarnwell
