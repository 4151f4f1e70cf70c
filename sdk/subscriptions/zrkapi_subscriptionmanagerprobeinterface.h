// What those who watch connections and services tell the subscriptions. Any thread may call it. The probes themselves
// are functions of the subscription manager.
#pragma once

#include <set>

#include "zrkapi_connectioncontext.h"

namespace Tarnwell {

class SubscriptionManagerProbeInterface {
public:
    virtual ~SubscriptionManagerProbeInterface() = default;

    // After view and availability map have been changed: the codes' subscriptions move to where these are served now.
    virtual void failover(const std::set<unsigned>& serviceCodes) = 0;

    // After the availability map has been changed. Streams are reported, but stay where they are.
    virtual void serviceUp(const ConnectionContext& connection, unsigned serviceCode) = 0;
    virtual void serviceDown(const ConnectionContext& connection, unsigned serviceCode) = 0;
};

}  // namespace Tarnwell
