#include "zrkapi_routingdomainmanager.h"

#include <gmock/gmock.h>

#include <sstream>

namespace Tarnwell {
namespace {

const EndpointKey p1{"p1", {0, 1}}, p2{"p2", {1, 2}}, p3{"p3", {2, 3}};

SessionParametersImpl restarting(int numStartAttempts) {
    SessionParametersImpl options;
    options.autoRestartOnDisconnection = true;
    options.numStartAttempts = numStartAttempts;
    return options;
}

// "C: p1 p2; Cluster_: p3; expecting", without the numbers of generated names.
std::string listed(const RoutingDomainManager& manager) {
    std::vector<RoutingDomain> domains(1);
    const bool isReconnectionExpected = manager.getDomains(&domains);
    std::string text;
    for (const RoutingDomain& domain : domains) {
        text += (text.empty() ? "" : "; ") + domain.name.substr(0, 8) + ":";
        for (const EndpointKey& endpoint : domain.endpoints) text += " " + endpoint.id;
    }
    return text + (!isReconnectionExpected ? "" : text.empty() ? "expecting" : "; expecting");
}

struct RoutingDomains : testing::Test {
    void formCluster() {
        manager.connectionUp(true, p1, 0);
        for (const char* id : {"p1", "p2", "p3"}) manager.addEndpoint("C", id, p1);
        EXPECT_TRUE(manager.connectionUp(true, p2));
    }

    RoutingDomainManager manager{restarting(3), 0};
};

TEST_F(RoutingDomains, areListedByPriority) {
    EXPECT_EQ(listed(manager), "");
    EXPECT_FALSE(manager.connectionUp(false, p1, 0));
    manager.connectionUp(true, p2, -1);
    manager.connectionUp(true, p3);
    std::vector<RoutingDomain> domains;
    manager.getDomains(&domains);
    ASSERT_EQ(domains.size(), 2u);
    const int number = std::stoi(domains[1].name.substr(8));
    EXPECT_EQ(domains[0], (RoutingDomain{true, "Cluster_" + std::to_string(number + 1), {p2}}));
    EXPECT_EQ(domains[1], (RoutingDomain{false, "Cluster_" + std::to_string(number), {p1}}));

    EXPECT_TRUE(manager.connectionUp(true, p3, 0));
    manager.connectionUp(true, p2, 1);
    EXPECT_EQ(listed(manager), "Cluster_: p2; Cluster_: p3; Cluster_: p2");
}

TEST_F(RoutingDomains, gatherTheInstancesOfACluster) {
    formCluster();
    EXPECT_EQ(listed(manager), "C: p1 p2");
    EXPECT_EQ((std::ostringstream() << manager).str(),
              "\nRoutingDomainManager\n====================\nPrioritised domain list:\n"
              "C - [ p1 ] <p1, [0/1]>  <p2, [1/2]>  <p3, *> [Routable]\n");
}

TEST(RoutingDomainManager, mergesAnInstanceThatConnectsBeforeItIsAnnounced) {
    for (const std::optional<int> priority : {std::optional<int>(), std::optional(1)}) {
        RoutingDomainManager manager({}, 0);
        manager.connectionUp(true, p1, 0);
        manager.addEndpoint("C", "p1", p1);
        manager.connectionUp(true, p2, priority);
        manager.addEndpoint("C", "p2", p1);
        EXPECT_EQ(listed(manager), "C: p1 p2");
        manager.addEndpoint("C", "p3", p1);
        manager.connectionUp(true, p3);
        EXPECT_EQ(listed(manager), "C: p1 p2 p3");
    }
}

TEST(RoutingDomainManager, expectsAReconnectionUntilTheAttemptsAreUsedUp) {
    const std::pair<SessionParametersImpl, int> cases[] = {
        {{}, 1}, {restarting(0), 0}, {restarting(3), 3}, {restarting(500), 100}};
    for (const auto& [options, numFailures] : cases) {
        RoutingDomainManager manager(options);
        for (int round = 0; round < 2; ++round) {
            EXPECT_FALSE(manager.connectionUp(false, p1, 0));
            manager.connectionDown("p1");
            for (int i = 0; i < numFailures; ++i) {
                ASSERT_EQ(listed(manager), "expecting");
                manager.connectionFailed("p1");
            }
            EXPECT_EQ(listed(manager), "");
        }
    }
}

TEST_F(RoutingDomains, doNotReviveAnUpdaterThatWasLostWhileItsMessageWaited) {
    manager.connectionUp(true, p1, 0);
    manager.connectionUp(true, p2, 1);
    manager.connectionDown("p1");
    manager.addEndpoint("C", "p2", p1);
    manager.addEndpoint("C", "p1", p1);
    EXPECT_EQ(listed(manager), "C: p2; expecting");
    EXPECT_FALSE(manager.connectionUp(true, p1, 0));
}

TEST_F(RoutingDomains, keepAnInstanceThatLeavesApartWhileItsConnectionLasts) {
    formCluster();
    EXPECT_EQ(manager.removeEndpoint("C", "unknown"), std::nullopt);
    EXPECT_EQ(manager.removeEndpoint("C", "p3"), std::nullopt);
    EXPECT_EQ(manager.removeEndpoint("C", "p1"), p2);
    manager.addEndpoint("C", "p2", p1);  // its subscription goes on
    EXPECT_EQ(listed(manager), "C: p2; Cluster_: p1");

    manager.addEndpoint("C", "p1", p2);
    EXPECT_EQ(listed(manager), "C: p1 p2");
    manager.removeEndpoint("C", "p1");
    manager.connectionDown("p1");
    EXPECT_EQ(listed(manager), "C: p2");
}

TEST_F(RoutingDomains, keepTheirPriorityWhenAnInstanceComesBackWithoutItsCluster) {
    formCluster();
    manager.connectionDown("p1");
    manager.removeEndpoint("C", "p1");
    for (int round = 0; round < 2; ++round) {
        EXPECT_FALSE(manager.connectionUp(true, p1, 0));
        EXPECT_EQ(listed(manager), "C: p2; Cluster_: p1");
        manager.connectionDown("p1");
    }
    manager.connectionUp(true, p1, 0);
    manager.addEndpoint("C", "p1", p2);
    EXPECT_EQ(listed(manager), "C: p1 p2");
}

TEST_F(RoutingDomains, followAnInstanceIntoAnotherCluster) {
    formCluster();
    manager.removeEndpoint("C", "p1");
    manager.addEndpoint("D", "p4", p1);
    manager.addEndpoint("D", "p1", p1);
    EXPECT_EQ(listed(manager), "C: p2; D: p1");
    EXPECT_TRUE(manager.connectionUp(true, {"p4", {3, 4}}));
    EXPECT_EQ(listed(manager), "C: p2; D: p1 p4");
}

TEST_F(RoutingDomains, nameTheFirstConnectedEndpointForTheClusterSubscription) {
    formCluster();
    EXPECT_EQ(manager.clusterSubscriptionTerminated("unknown"), std::nullopt);
    EXPECT_EQ(manager.clusterSubscriptionTerminated("p1"), p1);
    EXPECT_FALSE(manager.connectionUp(true, p3));
    manager.connectionDown("p1");
    EXPECT_EQ(manager.clusterSubscriptionTerminated("p1"), p2);
}

TEST_F(RoutingDomains, ofAnUnknownUpdaterAreListedOnceTheyHaveAPriority) {
    manager.addEndpoint("C", "p2", p1);
    EXPECT_EQ(listed(manager), "");
    EXPECT_TRUE(manager.connectionUp(true, p2, 0));
    EXPECT_EQ(listed(manager), "C: p1 p2");
}

TEST(RoutingDomainManager, rotatesTheEndpoints) {
    RoutingDomainManager manager({}, 7);
    manager.connectionUp(true, p1, 0);
    for (const EndpointKey& endpoint : {p2, p3}) {
        manager.addEndpoint("C", endpoint.id, p1);
        manager.connectionUp(true, endpoint);
    }
    EXPECT_EQ(listed(manager), "C: p2 p3 p1");
    manager.advanceRotation("p1");
    EXPECT_EQ(listed(manager), "C: p3 p1 p2");
}

}  // namespace
}  // namespace Tarnwell
