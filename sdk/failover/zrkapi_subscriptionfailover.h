// Keeps each opened service on a connection where it can be subscribed to, and has its subscriptions follow. Those that
// were made with an older version of the service move with that one. Services that the session has registered are left
// out: it subscribes to none of them.
//
// A version without a connection is parked. The application is told of the newest one: "ServiceDown" once, and then
// "ServiceUp" once.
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

    // The newest version from now on. It stays on its connection while it can be subscribed to there.
    void addService(const Ref<ServiceImpl>& service);

    void serviceDown(unsigned serviceCode);
    void serviceUp(unsigned serviceCode);
    void connectionUp();
    void connectionDown(const ConnectionContext& connection);

private:
    struct Version {
        ServiceImpl* service;          // valid while the next one can be locked
        WeakRef<ServiceImpl> weakRef;  // it goes with its last user, such as a subscription
        bool isParked = false;
    };
    struct Service {
        std::vector<Version> versions;  // the newest is the last
        bool isDown = false;            // as the application knows it
    };

    using Condition = std::function<bool(const ServiceImpl&, bool isParked)>;

    void failoverAll(const Condition& isConcerned);
    void place(Service* service, Version* version) REQUIRES(d_mutex);
    void publish(bool isDown, const ServiceImpl& service, std::span<const unsigned> codes) REQUIRES(d_mutex);

    const SessionContext d_context;
    const Settings d_settings;
    const qutl::CategoryHolder& d_category;

    qormt::Mutex d_mutex;
    std::map<std::string, Service> d_services GUARDED_BY(d_mutex);  // by their names
};

}  // namespace Tarnwell
