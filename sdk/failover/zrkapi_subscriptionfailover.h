// Keeps each service on a connection where it can be subscribed to, and has its subscriptions follow. A service without
// one is parked, between one "ServiceDown" and one "ServiceUp". Services that the session has registered are left out:
// it subscribes to none of them.
//
// Any thread may call it, under no manager's lock, once the routing domains and the availability map have the news. It
// looks at them, decides and publishes under one mutex: so the last call sees the truth, and its message is the last.
// The subscription manager is called after unlocking.
#pragma once

#include <map>

#include "zrkapi_serviceavailabilitymap.h"
#include "zrkapi_servicemanager.h"
#include "zrkapi_sessioncontext.h"
#include "zrkapi_subscriptionmanagerprobeinterface.h"

namespace Tarnwell {

class SubscriptionFailover {
public:
    struct Settings {
        std::shared_ptr<const ServiceManager> serviceManager;
        std::shared_ptr<ServiceAvailabilityMap> serviceAvailabilityMap;
        std::shared_ptr<SubscriptionManagerProbeInterface> subscriptionManager;
    };

    SubscriptionFailover(const SessionContext& context, const Settings& settings, const qutl::CategoryHolder& category)
        : d_context(context), d_settings(settings), d_category(category) {}

    void serviceDown(unsigned serviceCode);
    void serviceUp(unsigned serviceCode);
    void connectionUp();
    void connectionDown(const ConnectionContext& connection);
    void failover(const Ref<ServiceImpl>& service);

private:
    using Services = std::vector<Ref<ServiceImpl>>;

    Services servicesThatSubscribeBy(unsigned serviceCode) const;
    void failoverAll(const std::function<Services()>& choose);      // which runs under the mutex
    bool place(const Ref<ServiceImpl>& service) REQUIRES(d_mutex);  // whether it has a connection
    void publish(bool isDown, const ServiceImpl& service, std::span<const unsigned> codes) REQUIRES(d_mutex);

    const SessionContext d_context;
    const Settings d_settings;
    const qutl::CategoryHolder& d_category;

    qormt::Mutex d_mutex;
    std::map<const ServiceImpl*, Ref<ServiceImpl>> d_pending GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
