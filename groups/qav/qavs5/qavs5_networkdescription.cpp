#include "qavs5_networkdescription.h"

#include <ostream>
#include <sstream>

#include "qorim_printer.h"

namespace Tarnwell::qavs5 {

namespace {

constexpr const char* HIDDEN = "*****";

}  // namespace

std::ostream& Credentials::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("username", username);
    printer.printAttribute("password", HIDDEN);
    printer.end();
    return stream;
}

std::ostream& ProxyDescription::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("address", address);
    printer.printAttribute("credentials", credentials);
    printer.end();
    return stream;
}

size_t NetworkDescription::appendProxy(size_t level, const qavso::Endpoint& address, const Credentials& credentials) {
    if (level >= d_levels.size()) d_levels.resize(level + 1);
    d_levels[level].push_back({address, credentials});
    return d_levels[level].size() - 1;
}

void NetworkDescription::setProxyCredentials(size_t level, size_t order, const Credentials& credentials) {
    d_levels[level][order].credentials = credentials;
}

std::ostream& NetworkDescription::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    for (size_t i = 0; i < d_levels.size(); ++i) printer.printAttribute("level " + std::to_string(i), d_levels[i]);
    printer.end();
    return stream;
}

bool NetworkDescriptionUtil::isWellFormed(const NetworkDescription& socks5Servers) {
    for (size_t level = 0; level < socks5Servers.numLevels(); ++level) {
        if (socks5Servers.numProxies(level) == 0) return false;
    }
    return socks5Servers.numLevels() > 0;
}

void NetworkDescriptionUtil::setCredentialsForLevel(NetworkDescription* socks5Servers, size_t level,
                                                    const Credentials& credentials) {
    for (size_t order = 0; order < socks5Servers->numProxies(level); ++order) {
        socks5Servers->setProxyCredentials(level, order, credentials);
    }
}

void NetworkDescriptionUtil::setCredentialsForAll(NetworkDescription* socks5Servers, const Credentials& credentials) {
    for (size_t level = 0; level < socks5Servers->numLevels(); ++level) {
        setCredentialsForLevel(socks5Servers, level, credentials);
    }
}

std::ostream& DetailedStatus::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("description", description);
    if (address.port != 0) printer.printAttribute("address", address);
    printer.end();
    return stream;
}

void DetailedStatus::appendTo(std::string* text) const {
    std::ostringstream stream;
    stream << *this;
    text->append(stream.view());
}

std::ostream& operator<<(std::ostream& stream, const Credentials& credentials) {
    return stream << "[ \"" << credentials.username << "\" \"" << HIDDEN << "\" ]";
}

std::ostream& operator<<(std::ostream& stream, const ProxyDescription& proxy) {
    stream << "[ " << proxy.address;
    if (!proxy.credentials.username.empty()) stream << ' ' << proxy.credentials;
    return stream << " ]";
}

std::ostream& operator<<(std::ostream& stream, const NetworkDescription& network) {
    for (size_t level = 0; level < network.numLevels(); ++level) {
        stream << "Proxy level " << level << ':';
        for (const ProxyDescription& proxy : network.proxies(level)) stream << ' ' << proxy;
        stream << '\n';
    }
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const DetailedStatus& status) {
    stream << "[ \"" << status.description << '"';
    if (status.address.port != 0) status.address.print(stream << ' ', -1, -1);
    return stream << " ]";
}

}  // namespace Tarnwell::qavs5
