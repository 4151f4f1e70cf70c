// Where a socket is or goes: an IPv4 address with a port, or a host name with a port that still needs resolution.
#pragma once

#include <netinet/in.h>

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <string>

namespace Tarnwell::qavso {

class IPv4Address {
public:
    static constexpr int IP_TEXT_SIZE = 16;                // "255.255.255.255" and its end
    static constexpr int ADDRESS_AND_PORT_TEXT_SIZE = 22;  // "255.255.255.255:65535" and its end

    constexpr IPv4Address() = default;
    constexpr IPv4Address(uint32_t address, int port) : d_address(address), d_port(static_cast<uint16_t>(port)) {}
    IPv4Address(const std::string& ipAddress, int port) : d_port(static_cast<uint16_t>(port)) {
        setIpAddress(ipAddress.c_str());
    }
    explicit IPv4Address(const sockaddr_in& address)
        : d_address(address.sin_addr.s_addr), d_port(ntohs(address.sin_port)) {}

    uint32_t address() const { return d_address; }  // in network byte order
    int port() const { return d_port; }             // in host byte order
    sockaddr_in toSocketAddress() const;

    void setAddress(uint32_t address) { d_address = address; }
    void setPort(int port) { d_port = static_cast<uint16_t>(port); }

    // Whether the text is an address, in any form that inet_aton() reads. If not, the address is 0.
    bool setIpAddress(const char* text);
    // 0, or -1 and the address 0.
    [[nodiscard]] static int parseIpAddress(uint32_t* address, const char* text);
    static bool isBroadcastText(const char* text);

    // Return the size of the text with its end.
    int formatIpAddress(char* buffer) const;
    int formatAddressAndPort(char* buffer) const;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

    friend constexpr auto operator<=>(const IPv4Address&, const IPv4Address&) = default;

private:
    uint32_t d_address = 0;
    uint16_t d_port = 0;
};

std::ostream& operator<<(std::ostream& stream, const IPv4Address& address);

struct Endpoint {
    std::string hostname;
    int port = 0;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    void appendTo(std::string* text) const;  // host:port, in log lines as in streams
    friend bool operator==(const Endpoint&, const Endpoint&) = default;
};

std::ostream& operator<<(std::ostream& stream, const Endpoint& endpoint);

}  // namespace Tarnwell::qavso
