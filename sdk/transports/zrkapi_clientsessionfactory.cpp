#include "zrkapi_clientsessionfactory.h"

#include <zrkapi.h>

#include <algorithm>

#include "qavso_hostresolver.h"
#include "qutl_log.h"

namespace Tarnwell {
namespace {

apism::KavmuxSessionNegotiator::Settings makeSettings(int productType, const std::string& features) {
    apism::KavmuxSessionNegotiator::Settings settings;
    settings.applicationVersion = ClientSessionFactory::libraryVersion();
    settings.productType = productType;
    settings.features = features;
    return settings;
}

}  // namespace

ClientSessionFactory::ClientSessionFactory(apism::ApiSessionFactory* sessions, int productType,
                                           const std::string& features, Clock clock)
    : NegotiatingSessionFactory(sessions, Negotiator::CLIENT_SIDE, makeSettings(productType, features)),
      d_clock(std::move(clock)) {}

void ClientSessionFactory::setConnectTimeout(const qors::TimeInterval& timeout) {
    d_deadlineMs = (d_clock() + timeout).totalMilliseconds();
}

apism::VersionNumber ClientSessionFactory::libraryVersion() {
    int parts[4];
    zrkapi_getVersionInfo(&parts[0], &parts[1], &parts[2], &parts[3]);
    const auto part = [&](int index) { return static_cast<uint8_t>(parts[index]); };
    return {part(0), part(1), part(2), part(3)};
}

void ClientSessionFactory::addHostFeatures(std::string* features, const qavmt::AsyncChannel& channel) {
    ZRK_LOG_CATEGORY("ClientSessionFactory");
    char address[qavso::IPv4Address::ADDRESS_AND_PORT_TEXT_SIZE];
    channel.localAddress().formatAddressAndPort(address);
    std::string hostname;
    if (qavso::HostResolver::getLocalHostname(&hostname) != 0) {
        ZRK_LOG(INFO) << "Unable to determine local hostname";
        hostname = std::string(address).substr(0, std::string(address).find(':'));
    }
    *features += std::string("HOSTIPPORT: ") + address + "\r\nHOSTNAME: " + hostname + "\r\n";
}

bool ClientSessionFactory::prepare(Negotiator::Settings* settings, const qavmt::AsyncChannel& channel) {
    const int64_t timeLeftMs = d_deadlineMs - d_clock().totalMilliseconds();
    if (timeLeftMs <= 0) return false;
    addHostFeatures(&settings->features, channel);
    settings->timeoutSecs = static_cast<int>(std::clamp<int64_t>(timeLeftMs / 1000, 1, INT_MAX));
    return true;
}

}  // namespace Tarnwell
