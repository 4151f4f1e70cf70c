/*
 * Connects to an address by passing its text and port to the overload for host names.
 */
#include "apiso_connector.h"

namespace Tarnwell::apiso {

void Connector::connect(ConnectCallback callback, const qavso::IPv4Address& address) {
    char text[qavso::IPv4Address::IP_TEXT_SIZE];
    address.formatIpAddress(text);
    connect(std::move(callback), text, address.port());
}

}  // namespace Tarnwell::apiso
