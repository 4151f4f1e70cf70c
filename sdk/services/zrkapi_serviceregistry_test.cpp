#include "zrkapi_serviceregistry.h"

#include <gmock/gmock.h>

namespace Tarnwell {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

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
    options.partsToRegister = ZRKAPI_REGISTRATIONPARTS_SUBSCRIBER_RESOLUTION;
    late->setRegistration({nullptr, std::make_shared<ServiceRegistrationOptionsImpl>(options)});
    registry.set("//Z", late);
    registry.set("//a", early);

    EXPECT_EQ(registry.findById(7), early);
    EXPECT_EQ(registry.findRegisteredById(7), early);
    EXPECT_THAT(registry.findAllById(7), ElementsAre(early, late));
    for (const int id : {2, 8, 9}) EXPECT_EQ(registry.findById(id), late);
    EXPECT_EQ(registry.findRegisteredById(8), late);
    EXPECT_FALSE(registry.findRegisteredById(9));
    EXPECT_FALSE(registry.findById(0));
}

}  // namespace
}  // namespace Tarnwell
