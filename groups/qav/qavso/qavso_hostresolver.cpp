#include "qavso_hostresolver.h"

#include <ifaddrs.h>
#include <netdb.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <memory>

namespace Tarnwell::qavso {
namespace {

std::atomic<HostResolver::ResolveByNameCallback> s_resolveByName{HostResolver::resolveByName};
std::atomic<HostResolver::LocalAddressesCallback> s_localAddresses{HostResolver::resolveLocalAddresses};

int fail(int* errorCode, int error) {
    if (errorCode) *errorCode = error;
    return -1;
}

int getFirstAddress(HostResolver::ResolveByNameCallback resolve, IPv4Address* address, const char* hostName,
                    int* errorCode) {
    std::vector<IPv4Address> found;
    if (resolve(&found, hostName, 1, errorCode) != 0 || found.empty()) return -1;
    address->setAddress(found.front().address());
    return 0;
}

IPv4Address addressOf(const sockaddr* address) {
    return {reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr, 0};
}

}  // namespace

int HostResolver::getAddress(IPv4Address* address, const char* hostName, int* errorCode) {
    return getFirstAddress(s_resolveByName, address, hostName, errorCode);
}

int HostResolver::getAddresses(std::vector<IPv4Address>* addresses, const char* hostName, int* errorCode) {
    return s_resolveByName.load()(addresses, hostName, INT_MAX, errorCode);
}

int HostResolver::getLocalAddresses(std::vector<IPv4Address>* addresses, int* errorCode) {
    return s_localAddresses.load()(addresses, INT_MAX, errorCode);
}

int HostResolver::getLocalHostname(std::string* name) {
    char buffer[HOST_NAME_MAX + 1] = {};
    const int rc = gethostname(buffer, sizeof buffer);
    if (rc == 0) *name = buffer;
    return rc;
}

int HostResolver::getAddressDefault(IPv4Address* address, const char* hostName, int* errorCode) {
    return getFirstAddress(resolveByName, address, hostName, errorCode);
}

int HostResolver::getAddressesDefault(std::vector<IPv4Address>* addresses, const char* hostName, int* errorCode) {
    return resolveByName(addresses, hostName, INT_MAX, errorCode);
}

int HostResolver::getLocalAddressesDefault(std::vector<IPv4Address>* addresses, int* errorCode) {
    return resolveLocalAddresses(addresses, INT_MAX, errorCode);
}

int HostResolver::getServicePort(IPv4Address* address, const char* serviceName, const char* protocol, int* errorCode) {
    std::vector<char> buffer(1024);
    servent entry{};
    servent* found = nullptr;
    while (getservbyname_r(serviceName, protocol, &entry, buffer.data(), buffer.size(), &found) == ERANGE) {
        buffer.resize(buffer.size() * 4);
    }
    if (!found) return fail(errorCode, h_errno);
    address->setPort(ntohs(static_cast<uint16_t>(found->s_port)));
    return 0;
}

int HostResolver::getHostnameByAddress(std::string* name, const IPv4Address& address, int* errorCode) {
    const uint32_t bytes = address.address();
    char buffer[2048];
    hostent entry{};
    hostent* found = nullptr;
    int error = 0;
    gethostbyaddr_r(&bytes, sizeof bytes, AF_INET, &entry, buffer, sizeof buffer, &found, &error);
    if (!found) return fail(errorCode, error);
    *name = found->h_name;
    return 0;
}

HostResolver::ResolveByNameCallback HostResolver::setResolveByNameCallback(ResolveByNameCallback callback) {
    return s_resolveByName.exchange(callback);
}

HostResolver::ResolveByNameCallback HostResolver::currentResolveByNameCallback() { return s_resolveByName; }

HostResolver::LocalAddressesCallback HostResolver::setLocalAddressesCallback(LocalAddressesCallback callback) {
    return s_localAddresses.exchange(callback);
}

HostResolver::LocalAddressesCallback HostResolver::currentLocalAddressesCallback() { return s_localAddresses; }

int HostResolver::resolveByName(std::vector<IPv4Address>* addresses, const char* hostName, int maximum,
                                int* errorCode) {
    addresses->clear();
    addrinfo* list = nullptr;
    if (const int rc = getaddrinfo(hostName, nullptr, nullptr, &list); rc != 0) return fail(errorCode, rc);
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> guard(list, freeaddrinfo);
    for (; list && std::ssize(*addresses) < maximum; list = list->ai_next) {
        if (list->ai_family != AF_INET) continue;
        const IPv4Address address = addressOf(list->ai_addr);
        // The system lists an address once for each type of socket.
        if (std::ranges::find(*addresses, address) == addresses->end()) addresses->push_back(address);
    }
    return 0;
}

int HostResolver::resolveLocalAddresses(std::vector<IPv4Address>* addresses, int maximum, int* errorCode) {
    addresses->clear();
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return fail(errorCode, EFAULT);
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> guard(list, freeifaddrs);
    bool hasInterface = false;
    for (; list && std::ssize(*addresses) < maximum; list = list->ifa_next) {
        if (!list->ifa_addr || list->ifa_addr->sa_family != AF_INET) continue;
        hasInterface = true;
        const IPv4Address address = addressOf(list->ifa_addr);
        if (address.address() != htonl(INADDR_LOOPBACK)) addresses->push_back(address);
    }
    return hasInterface ? 0 : fail(errorCode, ENODATA);
}

}  // namespace Tarnwell::qavso
