// What a session gives its cluster service handler: the platform controller, and a subscription manager of its own.
#pragma once

#include "zrkapi_clusterservicehandler.h"
#include "zrkapi_subscriptionmanager.h"

namespace Tarnwell {

struct ClusterAdapters {
    static std::shared_ptr<ClusterServiceHandler::IPlatformController> platformController(
        std::shared_ptr<PlatformController> controller);

    // For ClusterServiceHandler::Settings. Of the session's own settings, the options and the publisher don't count.
    static std::function<std::shared_ptr<ClusterServiceHandler::ISubscriptionManager>(const EventPublisher&)>
    subscriptionManager(const SessionContext& context, const SubscriptionManagerSettings& settings);
};

}  // namespace Tarnwell
