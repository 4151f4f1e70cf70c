// Makes the sessions of connections that the session pool opens by itself: the handshake has what is left of the time
// to connect.
#pragma once

#include <atomic>
#include <string>

#include "apism_apisessionfactory.h"
#include "qors_systemtime.h"

namespace Tarnwell {

class ClientSessionFactory : public apism::NegotiatingSessionFactory {
public:
    using Clock = qor::function<qors::TimeInterval()>;

    // The given factory outlives this one. Features are lines that end with CR LF.
    ClientSessionFactory(apism::ApiSessionFactory* sessions, int productType, const std::string& features,
                         Clock clock = qors::SystemTime::nowMonotonicClock);

    // Begins an attempt to connect: channels that come up later than this are refused.
    void setConnectTimeout(const qors::TimeInterval& timeout);

    // What every client tells the server of itself.
    static apism::VersionNumber libraryVersion();
    static void addHostFeatures(std::string* features, const qavmt::AsyncChannel& channel);

private:
    bool prepare(Negotiator::Settings* settings, const qavmt::AsyncChannel& channel) override;

    const Clock d_clock;
    std::atomic<int64_t> d_deadlineMs{0};
};

}  // namespace Tarnwell
