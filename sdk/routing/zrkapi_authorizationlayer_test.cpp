#include "zrkapi_authorizationlayer.h"

#include <gmock/gmock.h>

#include "zrkapi_testidentity.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::IsEmpty;

TEST(AuthorizationLayer, leavesTheConnectionsOnWhichTheIdentityIsAuthorized) {
    constexpr ConnectionContext a(0, 1), b(1, 2);
    const auto domainManager = std::make_shared<RoutingDomainManager>(SessionParametersImpl());
    domainManager->connectionUp(true, {"a", a}, 0);
    domainManager->connectionUp(true, {"b", b}, 1);
    const AuthorizationLayer layer(domainManager, 1);
    const Ref<UserHandleImpl> identity = make<UserHandleImpl>();
    std::vector<RoutingDomain> all, domains;
    EXPECT_FALSE(layer.getAuthorizedDomain(&all, nullptr));
    ASSERT_EQ(all.size(), 2u);

    EXPECT_FALSE(layer.getAuthorizedDomain(&domains, identity.get()));
    EXPECT_THAT(domains, IsEmpty());
    authorizeOn(identity, b);
    EXPECT_TRUE(layer.getAuthorizedDomain(&domains, identity.get()));
    EXPECT_THAT(domains, ElementsAre(all[1]));
    identity->removeConnection(b);
    EXPECT_TRUE(layer.getAuthorizedDomain(&domains, identity.get()));
    EXPECT_THAT(domains, IsEmpty());
    for (const ConnectionContext& connection : {a, b}) authorizeOn(identity, connection);
    EXPECT_FALSE(layer.getAuthorizedDomain(&domains, identity.get()));
    EXPECT_EQ(domains, all);
}
