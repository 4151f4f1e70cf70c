#include "qavso_ipv4address.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <sstream>

namespace Tarnwell::qavso {
namespace {

template <class T>
std::string printed(const T& value, int level, int spacesPerLevel) {
    std::ostringstream stream;
    value.print(stream, level, spacesPerLevel);
    return stream.str();
}

TEST(IPv4Address, readsEveryFormOfTheSystem) {
    const struct {
        const char* text;
        bool isAddress;
        uint32_t address;
        bool isBroadcast;
    } cases[] = {
        {"10.0.0.1", true, 0x0A000001, false},
        {"1.2.3", true, 0x01020003, false},
        {"0x7f.1", true, 0x7F000001, false},
        {"1.2.3.256", false, 0, false},
        {"", false, 0, false},
        {"255.255.255.255", true, 0xFFFFFFFF, true},
        {"4294967295", true, 0xFFFFFFFF, true},
        {"0xffffffff", true, 0xFFFFFFFF, true},
        {"255.16777215", true, 0xFFFFFFFF, true},
        {"255.255.255.255 ", true, 0xFFFFFFFF, false},
        {"255.255.255.255.", false, 0, false},
        {"255.255.255.254", true, 0xFFFFFFFE, false},
    };
    for (const auto& c : cases) {
        IPv4Address address(7, 80);
        EXPECT_EQ(address.setIpAddress(c.text), c.isAddress) << c.text;
        EXPECT_EQ(address, IPv4Address(htonl(c.address), 80)) << c.text;
        uint32_t parsed = 7;
        EXPECT_EQ(IPv4Address::parseIpAddress(&parsed, c.text), c.isAddress ? 0 : -1) << c.text;
        EXPECT_EQ(parsed, htonl(c.address)) << c.text;
        EXPECT_EQ(IPv4Address::isBroadcastText(c.text), c.isBroadcast) << c.text;
    }
}

TEST(IPv4Address, writesItself) {
    char text[IPv4Address::ADDRESS_AND_PORT_TEXT_SIZE];
    EXPECT_EQ(IPv4Address("10.0.0.1", 80).formatIpAddress(text), 9);
    EXPECT_STREQ(text, "10.0.0.1");
    EXPECT_EQ(IPv4Address("255.255.255.255", 65535).formatAddressAndPort(text), 22);
    EXPECT_STREQ(text, "255.255.255.255:65535");
    EXPECT_EQ(printed(IPv4Address("1.2.3.4", 5), 2, 3), "      1.2.3.4:5\n");
    EXPECT_EQ(printed(IPv4Address("1.2.3.4", 5), -2, -3), "1.2.3.4:5");
    EXPECT_EQ(printed(Endpoint{"host", 5}, 0, -1), "[ hostname = \"host\" port = 5 ]");
}

TEST(IPv4Address, becomesTheSystemsAddressAndBack) {
    const IPv4Address address("1.2.3.4", 258);
    const sockaddr_in system = address.toSocketAddress();
    EXPECT_EQ(system.sin_family, AF_INET);
    EXPECT_EQ(system.sin_port, htons(258));
    EXPECT_EQ(IPv4Address(system), address);
}

}  // namespace
}  // namespace Tarnwell::qavso
