#include "zrkapi_clusteradapters.h"

#include "zrkapi_export.h"

namespace Tarnwell {
namespace {

class PlatformControllerAdapter : public ClusterServiceHandler::IPlatformController {
public:
    explicit PlatformControllerAdapter(std::shared_ptr<PlatformController> controller)
        : d_controller(std::move(controller)) {}

    void addInstance(int masterPlatformId, const PlatformController::ClusterInstance& instance) override {
        d_controller->addEndpoint(masterPlatformId, instance);
    }
    void removeInstance(const PointOfPresenceId& id) override { d_controller->removeEndpoint(id); }
    void isolatedSuccess(const ConnectionContext& connection) override { d_controller->isolatedSuccess(connection); }
    void clusterSuccess(const ConnectionContext& connection) override { d_controller->clusterSuccess(connection); }

private:
    const std::shared_ptr<PlatformController> d_controller;
};

class SubscriptionManagerAdapter : public ClusterServiceHandler::ISubscriptionManager {
public:
    SubscriptionManagerAdapter(const SessionContext&, const SubscriptionManagerSettings&) {}

    int subscribe(const SubscriptionListImpl&, const ConnectionContext&) override { return notBuilt("subscribe"); }
    void connectionDown(const ConnectionContext&) override {}
    void processMessage(const apimsg::MessageProlog&, const qenbb::Blob&, const ConnectionContext&) override {}
};

}  // namespace

std::shared_ptr<ClusterServiceHandler::IPlatformController> ClusterAdapters::platformController(
    std::shared_ptr<PlatformController> controller) {
    return std::make_shared<PlatformControllerAdapter>(std::move(controller));
}

std::function<std::shared_ptr<ClusterServiceHandler::ISubscriptionManager>(const EventPublisher&)>
ClusterAdapters::subscriptionManager(const SessionContext& context, const SubscriptionManagerSettings& settings) {
    return [context, settings](const EventPublisher& publisher) {
        SessionContext ownContext = context;
        ownContext.statusPublisher = publisher;
        ownContext.correlationRegistry = std::make_shared<CorrelationRegistry>();
        return std::make_shared<SubscriptionManagerAdapter>(
            ownContext, SubscriptionManagerSettings{.dataPublisher = publisher,
                                                    .serviceManager = settings.serviceManager,
                                                    .serviceAvailabilityMap = settings.serviceAvailabilityMap,
                                                    .pointOfPresenceIdList = settings.pointOfPresenceIdList,
                                                    .pointOfPresenceIdMap = settings.pointOfPresenceIdMap});
    };
}

}  // namespace Tarnwell
