#include "qavso_hostresolver.h"

#include <gtest/gtest.h>

namespace Tarnwell::qavso {
namespace {

TEST(HostResolver, findsAddressesOnce) {
    IPv4Address address(0, 80);
    EXPECT_EQ(HostResolver::getAddress(&address, "127.0.0.2"), 0);
    EXPECT_EQ(address, IPv4Address("127.0.0.2", 80));
    std::vector<IPv4Address> addresses;
    EXPECT_EQ(HostResolver::getAddresses(&addresses, "127.0.0.2"), 0);
    EXPECT_EQ(addresses, (std::vector<IPv4Address>{{"127.0.0.2", 0}}));

    int error = 0;
    EXPECT_EQ(HostResolver::getAddress(&address, "name..invalid", &error), -1);
    EXPECT_NE(error, 0);
    error = 7;
    EXPECT_EQ(HostResolver::getAddress(&address, "::1", &error), -1);  // exists, but not as an IPv4 address
    EXPECT_EQ(error, 7);
    EXPECT_EQ(address, IPv4Address("127.0.0.2", 80));
}

TEST(HostResolver, asksTheInstalledCallback) {
    const auto previous = HostResolver::setResolveByNameCallback(
        [](std::vector<IPv4Address>* addresses, const char* hostName, int maximum, int* errorCode) {
            if (hostName == std::string("broken")) return *errorCode = 9;
            for (int i = 0; i < std::min(maximum, 3); ++i) addresses->emplace_back(static_cast<uint32_t>(i + 1), 0);
            return 0;
        });
    EXPECT_EQ(previous, HostResolver::defaultResolveByNameCallback());
    IPv4Address address;
    int error = 0;
    EXPECT_EQ(HostResolver::getAddress(&address, "any", &error), 0);
    EXPECT_EQ(address.address(), 1U);
    std::vector<IPv4Address> addresses;
    EXPECT_EQ(HostResolver::getAddresses(&addresses, "any", &error), 0);
    EXPECT_EQ(addresses.size(), 3U);
    EXPECT_EQ(HostResolver::getAddress(&address, "broken", &error), -1);
    EXPECT_EQ(error, 9);
    EXPECT_EQ(HostResolver::getAddressDefault(&address, "127.0.0.2"), 0);
    EXPECT_EQ(address, IPv4Address("127.0.0.2", 0));
    HostResolver::setResolveByNameCallback(previous);
}

TEST(HostResolver, knowsThisMachine) {
    std::string name;
    EXPECT_EQ(HostResolver::getLocalHostname(&name), 0);
    EXPECT_FALSE(name.empty());

    // A machine in a container may have no other address than 127.0.0.1, but it has that.
    std::vector<IPv4Address> addresses;
    EXPECT_EQ(HostResolver::getLocalAddresses(&addresses), 0);
    for (const IPv4Address& address : addresses) EXPECT_NE(address, IPv4Address("127.0.0.1", 0));

    IPv4Address address("1.2.3.4", 5);
    EXPECT_EQ(HostResolver::getServicePort(&address, "no such service", "tcp"), -1);
    EXPECT_EQ(address, IPv4Address("1.2.3.4", 5));
    EXPECT_EQ(HostResolver::getHostnameByAddress(&name, {"127.0.0.1", 0}), 0);
    EXPECT_EQ(name, "localhost");
}

}  // namespace
}  // namespace Tarnwell::qavso
