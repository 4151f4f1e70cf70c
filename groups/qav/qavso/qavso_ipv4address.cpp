#include "qavso_ipv4address.h"

#include <arpa/inet.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ostream>

#include "qorim_printer.h"

namespace Tarnwell::qavso {

sockaddr_in IPv4Address::toSocketAddress() const {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = htons(d_port);
    result.sin_addr.s_addr = d_address;
    return result;
}

bool IPv4Address::setIpAddress(const char* text) { return parseIpAddress(&d_address, text) == 0; }

int IPv4Address::parseIpAddress(uint32_t* address, const char* text) {
    in_addr parsed{};
    const bool isAddress = inet_aton(text, &parsed);
    *address = isAddress ? parsed.s_addr : 0;
    return isAddress ? 0 : -1;
}

bool IPv4Address::isBroadcastText(const char* text) {
    uint32_t address = 0;
    // The platform ignores whatever follows a blank.
    return parseIpAddress(&address, text) == 0 && address == INADDR_BROADCAST && !std::strpbrk(text, " \t\n\v\f\r");
}

int IPv4Address::formatIpAddress(char* buffer) const {
    inet_ntop(AF_INET, &d_address, buffer, IP_TEXT_SIZE);
    return static_cast<int>(std::strlen(buffer)) + 1;
}

int IPv4Address::formatAddressAndPort(char* buffer) const {
    const int end = formatIpAddress(buffer) - 1;
    return end + std::snprintf(buffer + end, ADDRESS_AND_PORT_TEXT_SIZE - end, ":%d", port()) + 1;
}

std::ostream& IPv4Address::print(std::ostream& stream, int level, int spacesPerLevel) const {
    if (level > 0) qorim::writeBlanks(stream, int64_t{level} * std::abs(spacesPerLevel));
    stream << *this;
    if (spacesPerLevel >= 0) stream << '\n';
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const IPv4Address& address) {
    char text[IPv4Address::ADDRESS_AND_PORT_TEXT_SIZE];
    address.formatAddressAndPort(text);
    return stream << text;
}

std::ostream& Endpoint::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("hostname", hostname);
    printer.printAttribute("port", port);
    printer.end();
    return stream;
}

void Endpoint::appendTo(std::string* text) const { text->append(hostname).append(":").append(std::to_string(port)); }

std::ostream& operator<<(std::ostream& stream, const Endpoint& endpoint) {
    std::string text;
    endpoint.appendTo(&text);
    return stream << text;
}

}  // namespace Tarnwell::qavso
