// Names to IPv4 addresses and back. Look-ups block for as long as the system's resolver takes. All functions return 0,
// or -1 with the reason in *errorCode when one is given.
#pragma once

#include <string>
#include <vector>

#include "qavso_ipv4address.h"

namespace Tarnwell::qavso {

struct HostResolver {
    // Fill a vector with at most so many addresses, all with port 0.
    using ResolveByNameCallback = int (*)(std::vector<IPv4Address>* addresses, const char* hostName, int maximum,
                                          int* errorCode);
    using LocalAddressesCallback = int (*)(std::vector<IPv4Address>* addresses, int maximum, int* errorCode);

    // The port of *address stays as it is. No IPv4 address: -1, and errorCode stays as it is.
    [[nodiscard]] static int getAddress(IPv4Address* address, const char* hostName, int* errorCode = nullptr);
    [[nodiscard]] static int getAddresses(std::vector<IPv4Address>* addresses, const char* hostName,
                                          int* errorCode = nullptr);
    // Of this machine, without 127.0.0.1.
    [[nodiscard]] static int getLocalAddresses(std::vector<IPv4Address>* addresses, int* errorCode = nullptr);
    [[nodiscard]] static int getLocalHostname(std::string* name);

    // The same, whatever callback is installed.
    [[nodiscard]] static int getAddressDefault(IPv4Address* address, const char* hostName, int* errorCode = nullptr);
    [[nodiscard]] static int getAddressesDefault(std::vector<IPv4Address>* addresses, const char* hostName,
                                                 int* errorCode = nullptr);
    [[nodiscard]] static int getLocalAddressesDefault(std::vector<IPv4Address>* addresses, int* errorCode = nullptr);

    // Sets the port of *address only.
    [[nodiscard]] static int getServicePort(IPv4Address* address, const char* serviceName, const char* protocol,
                                            int* errorCode = nullptr);
    [[nodiscard]] static int getHostnameByAddress(std::string* name, const IPv4Address& address,
                                                  int* errorCode = nullptr);

    // A program may put its own look-ups in place of these. The setters return what was there before.
    static ResolveByNameCallback setResolveByNameCallback(ResolveByNameCallback callback);
    static ResolveByNameCallback currentResolveByNameCallback();
    static ResolveByNameCallback defaultResolveByNameCallback() { return resolveByName; }
    static LocalAddressesCallback setLocalAddressesCallback(LocalAddressesCallback callback);
    static LocalAddressesCallback currentLocalAddressesCallback();
    static LocalAddressesCallback defaultLocalAddressesCallback() { return resolveLocalAddresses; }

    static int resolveByName(std::vector<IPv4Address>* addresses, const char* hostName, int maximum, int* errorCode);
    static int resolveLocalAddresses(std::vector<IPv4Address>* addresses, int maximum, int* errorCode);
};

}  // namespace Tarnwell::qavso
