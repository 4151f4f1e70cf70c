// Makes the sessions of connections that the session pool opens by itself: the handshake has what is left of the time
// to connect.
#pragma once

#include <atomic>
#include <string>

#include "apism_apisessionfactory.h"

namespace Tarnwell {

class ClientSessionFactory : public apism::NegotiatingSessionFactory {
public:
    // The given factory outlives this one. Features are lines that end with CR LF.
    ClientSessionFactory(apism::ApiSessionFactory* sessions, int productType, const std::string& features);

    // Begins an attempt to connect: channels that come up later than this are refused.
    void setConnectTimeout(const qors::TimeInterval& timeout);

    // What every client tells the server of itself.
    static apism::VersionNumber libraryVersion();
    static std::string describeHost(const qavso::IPv4Address& localAddress);  // as features

private:
    bool prepare(Negotiator::Settings* settings, const qavmt::AsyncChannel& channel) override;

    std::atomic<int64_t> d_deadlineMs{0};  // of the monotonic clock
};

}  // namespace Tarnwell
