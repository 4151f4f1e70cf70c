/*
 * Connects a ClusterServiceHandler with the platform controller and with a subscription manager of
 * its own, through classes that implement the handler's interfaces and pass calls on. The
 * controller is shared with whoever gave it. For subscriptions the handler gets a function
 * instead, which makes a new manager for each publisher that it is called with. That manager sees
 * messages only after the first subscribe(), and data only if it has a stream in it.
 */
#include "zrkapi_clusteradapters.h"

#include "apimsg_vocabulary.h"

namespace Tarnwell {
namespace {

// Shares ownership, so the controller lives at least as long as the adapter.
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
    SubscriptionManagerAdapter(const SessionContext& context, const SubscriptionManagerSettings& settings)
        : d_manager(SubscriptionManager::create(context, settings)) {}
    // The manager is held by a shared pointer, so letting go of it need not end it; stop() is
    // called for that.
    ~SubscriptionManagerAdapter() override { d_manager->stop(); }

    int subscribe(const SubscriptionListImpl& list, const ConnectionContext& connection) override {
        // Set before the call and not after it: an answer processed on another thread before
        // subscribe() returns would otherwise be ignored. It stays set even if subscribe() fails.
        d_hasSubscribed = true;
        return d_manager->subscribe(list, nullptr, "", connection);
    }
    void connectionDown(const ConnectionContext& connection) override { d_manager->connectionDown(connection); }

    void processMessage(const apimsg::MessageProlog& header, const qenbb::Blob& payload,
                        const ConnectionContext& connection) override {
        // Without a subscription there can be no stream here, so the messages that come by cost no
        // more than reading a flag.
        if (!d_hasSubscribed) return;
        switch (header.messageType()) {
            case apimsg::MessageType::SUBSCRIPTION_DATA:
                // Every tick of the session comes by: it must not become a second event, nor wake the dispatcher.
                if (!d_manager->hasStreamIn(payload, connection)) return;
                return d_manager->processSubscriptionDataMessage(payload, connection);
            case apimsg::MessageType::SUBSCRIPTION_LOST:
                return d_manager->processSubscriptionLostMessage(header, payload, connection);
            case apimsg::MessageType::UPDATE_STREAMS:
                return d_manager->processUpdateStreams(header, payload, connection);
            default:
                return;
        }
    }

private:
    const std::shared_ptr<SubscriptionManager> d_manager;
    std::atomic<bool> d_hasSubscribed{false};
};

}  // namespace

std::shared_ptr<ClusterServiceHandler::IPlatformController> ClusterAdapters::platformController(
    std::shared_ptr<PlatformController> controller) {
    return std::make_shared<PlatformControllerAdapter>(std::move(controller));
}

std::function<std::shared_ptr<ClusterServiceHandler::ISubscriptionManager>(const EventPublisher&)>
ClusterAdapters::subscriptionManager(const SessionContext& context, const SubscriptionManagerSettings& settings) {
    // Holds copies, as it may be called when the arguments are gone. Each call starts from the
    // same values, since it changes only its own context.
    return [context, settings](const EventPublisher& publisher) {
        SessionContext ownContext = context;
        ownContext.statusPublisher = publisher;
        // A registry of its own keeps this manager's correlations apart from those of the context
        // that was passed in.
        ownContext.correlationRegistry = std::make_shared<CorrelationRegistry>();
        // Data and status both go to the handler's publisher, not to those in the context and
        // settings passed in. Settings that aren't named here get their defaults and not the
        // caller's values, so a new one that matters must be added to this list.
        return std::make_shared<SubscriptionManagerAdapter>(
            ownContext, SubscriptionManagerSettings{.dataPublisher = publisher,
                                                    .serviceManager = settings.serviceManager,
                                                    .serviceAvailabilityMap = settings.serviceAvailabilityMap,
                                                    .pointOfPresenceIdList = settings.pointOfPresenceIdList,
                                                    .pointOfPresenceIdMap = settings.pointOfPresenceIdMap,
                                                    .overhearsOtherStreams = true});
    };
}

}  // namespace Tarnwell
