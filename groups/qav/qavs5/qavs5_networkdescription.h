// The SOCKS5 proxies between this machine and a destination, in levels: those of level 0 are reached directly, those of
// the next level through one of them, and the destination through one of the last level. The proxies of a level are
// alternatives, tried in their order.
#pragma once

#include <iosfwd>
#include <string>
#include <vector>

#include "qavso_ipv4address.h"

namespace Tarnwell::qavs5 {

struct Credentials {
    std::string username;  // empty: the proxy wants none
    std::string password;  // never printed

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    friend bool operator==(const Credentials&, const Credentials&) = default;
};

struct ProxyDescription {
    qavso::Endpoint address;
    Credentials credentials;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    friend bool operator==(const ProxyDescription&, const ProxyDescription&) = default;
};

class NetworkDescription {
public:
    // Makes the levels up to this one where they are missing. Returns the proxy's place in its level.
    size_t appendProxy(size_t level, const qavso::Endpoint& address, const Credentials& credentials = {});
    void setProxyCredentials(size_t level, size_t order, const Credentials& credentials);

    size_t numLevels() const { return d_levels.size(); }
    size_t numProxies(size_t level) const { return d_levels[level].size(); }
    const std::vector<ProxyDescription>& proxies(size_t level) const { return d_levels[level]; }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;

private:
    std::vector<std::vector<ProxyDescription>> d_levels;
};

struct NetworkDescriptionUtil {
    // Whether there is a level, and a proxy in each.
    static bool isWellFormed(const NetworkDescription& socks5Servers);

    static void setCredentialsForLevel(NetworkDescription* socks5Servers, size_t level, const Credentials& credentials);
    static void setCredentialsForAll(NetworkDescription* socks5Servers, const Credentials& credentials);
};

// How a step of connecting went, and at which address; with port 0 there is none.
struct DetailedStatus {
    std::string description;
    qavso::Endpoint address;

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;
    void appendTo(std::string* text) const;  // in log lines as in streams
};

// On one line, but for the network: a line for each level.
std::ostream& operator<<(std::ostream& stream, const Credentials& credentials);
std::ostream& operator<<(std::ostream& stream, const ProxyDescription& proxy);
std::ostream& operator<<(std::ostream& stream, const NetworkDescription& network);
std::ostream& operator<<(std::ostream& stream, const DetailedStatus& status);

}  // namespace Tarnwell::qavs5
