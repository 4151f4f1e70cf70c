/*
 * Prepares the client's side of the handshake for each channel that comes up. setConnectTimeout()
 * fixes a deadline, and prepare() later turns what is left of it into the handshake's timeout and
 * adds a description of the local host to the features. The version and the host description are
 * static, since ApicmAdapter uses them for its own connections too.
 */
#include "zrkapi_clientsessionfactory.h"

#include <zrkapi.h>

#include <algorithm>

#include "qavso_hostresolver.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell {
namespace {

int64_t nowMs() { return qors::SystemTime::nowMonotonicClock().totalMilliseconds(); }

apism::KavmuxSessionNegotiator::Settings makeSettings(int productType, const std::string& features) {
    apism::KavmuxSessionNegotiator::Settings settings;
    settings.applicationVersion = ClientSessionFactory::libraryVersion();
    settings.productType = productType;
    settings.features = features;
    return settings;
}

}  // namespace

ClientSessionFactory::ClientSessionFactory(apism::ApiSessionFactory* sessions, int productType,
                                           const std::string& features)
    : NegotiatingSessionFactory(sessions, Negotiator::CLIENT_SIDE, makeSettings(productType, features)) {}

void ClientSessionFactory::setConnectTimeout(const qors::TimeInterval& timeout) {
    // Kept as a point in time, not a duration, so that the time spent on the TCP connection
    // counts. The monotonic clock keeps changes of the system time out of it.
    d_deadlineMs = nowMs() + timeout.totalMilliseconds();
}

apism::VersionNumber ClientSessionFactory::libraryVersion() {
    int parts[4];
    zrkapi_getVersionInfo(&parts[0], &parts[1], &parts[2], &parts[3]);
    // Each part has to fit into a byte; higher bits would be cut off.
    const auto part = [&](int index) { return static_cast<uint8_t>(parts[index]); };
    return {part(0), part(1), part(2), part(3)};
}

std::string ClientSessionFactory::describeHost(const qavso::IPv4Address& localAddress) {
    ZRK_LOG_CATEGORY("ClientSessionFactory");
    char address[qavso::IPv4Address::ADDRESS_AND_PORT_TEXT_SIZE];
    localAddress.formatAddressAndPort(address);
    std::string hostname;
    if (qavso::HostResolver::getLocalHostname(&hostname) != 0) {
        ZRK_LOG(INFO) << "Unable to determine local hostname";
        hostname = std::string(address).substr(0, std::string(address).find(':'));
    }
    return std::string("HOSTIPPORT: ") + address + "\r\nHOSTNAME: " + hostname + "\r\n";
}

bool ClientSessionFactory::prepare(Negotiator::Settings* settings, const qavmt::AsyncChannel& channel) {
    const int64_t timeLeftMs = d_deadlineMs - nowMs();
    // Refuses the channel when the time is used up, so no handshake begins.
    if (timeLeftMs <= 0) return false;
    // Appended directly, which is why the features before it must end with CR LF.
    settings->features += describeHost(channel.localAddress());
    // Whole seconds, rounded down but at least 1: 30500 ms gives 30, and 900 ms gives 1 instead of
    // 0.
    settings->timeoutSecs = static_cast<int>(std::clamp<int64_t>(timeLeftMs / 1000, 1, INT_MAX));
    return true;
}

}  // namespace Tarnwell
