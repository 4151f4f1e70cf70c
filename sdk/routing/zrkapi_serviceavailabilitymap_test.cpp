/*
 * Runs the map against a real routing domain manager and authorization layer, with two domains of
 * three connections in all. The tests set and clear marks, then look at which connections or
 * domains are left. The map is built before the connections come up, so the tests also rely on it
 * asking for the domains at each call.
 */
#include "zrkapi_serviceavailabilitymap.h"

#include <gmock/gmock.h>

namespace Tarnwell {
namespace {

using testing::ElementsAre;

constexpr ConnectionContext A(0, 1), B(1, 2), C(2, 3);

// A and B are a cluster, and C is alone.
struct ServiceAvailability : testing::Test {
    ServiceAvailability() {
        manager->connectionUp(true, {"a", A}, 0);
        manager->addEndpoint("east", "b", {"a", A});
        manager->connectionUp(true, {"b", B});
        manager->connectionUp(false, {"c", C}, 1);
    }
    std::vector<ConnectionContext> available(std::vector<unsigned> codes) { return map.getAvailableConnections(codes); }

    // Declared before the map, whose initializer uses it.
    const std::shared_ptr<RoutingDomainManager> manager =
        std::make_shared<RoutingDomainManager>(SessionParametersImpl(), 0);
    ServiceAvailabilityMap map{std::make_shared<AuthorizationLayer>(manager, 1), 1};
};

TEST_F(ServiceAvailability, leavesTheConnectionsThatHaveAllCodes) {
    // Code 7 is marked twice on A, yet the single markServiceAvailable below clears it: marks are
    // not counted.
    for (const unsigned code : {7, 7, 8}) map.markServiceUnavailable(A, code);
    map.markServiceUnavailable(C, 9);
    EXPECT_THAT(available({}), ElementsAre(A, B, C));
    EXPECT_THAT(available({7}), ElementsAre(B, C));
    // A lacks 7 and C lacks 9, so B alone has both.
    EXPECT_THAT(available({7, 9}), ElementsAre(B));

    map.markServiceAvailable(A, 7);
    EXPECT_FALSE(map.isServiceUnavailable(A, 7));
    EXPECT_TRUE(map.isServiceUnavailable(A, 8));
    map.removeConnection(A);
    EXPECT_THAT(available({8, 9}), ElementsAre(A, B));
}

TEST_F(ServiceAvailability, narrowsTheDomainsAndSaysWhetherMoreMayCome) {
    map.markServiceUnavailable(A, 7);
    map.markServiceUnavailable(C, 7);
    std::vector<RoutingDomain> domains;
    EXPECT_TRUE(map.getRoutingDomains(&domains, 7, nullptr));
    // East loses A and keeps B, while C's domain is left without endpoints and disappears.
    EXPECT_THAT(domains, ElementsAre(RoutingDomain{true, "east", {{"b", B}}}));
    EXPECT_FALSE(map.getRoutingDomains(&domains, 8, nullptr));
    // The vector still held one domain from the call before; a size of two shows that it is
    // replaced, not appended to.
    EXPECT_EQ(domains.size(), 2u);
    manager->connectionDown("c");
    EXPECT_TRUE(map.getRoutingDomains(&domains, 8, nullptr));
    EXPECT_EQ(domains.size(), 1u);
}

}  // namespace
}  // namespace Tarnwell
