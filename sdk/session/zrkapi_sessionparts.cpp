#include "zrkapi_sessionparts.h"

#include "apimsg_msgutil.h"
#include "apimsg_vocabulary.h"
#include "zrkapi_admindatautil.h"
#include "zrkapi_authorizationmanager.h"
#include "zrkapi_clusteradapters.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_requestmanager.h"
#include "zrkapi_requestproviderimpl.h"
#include "zrkapi_serviceconnectioncontroller.h"
#include "zrkapi_servicemanagerimpl.h"
#include "zrkapi_serviceregistrarimpl.h"
#include "zrkapi_subscriptionmanager.h"

namespace Tarnwell {

using apimsg::MessageProlog;
using apimsg::MessageType;
using qenbb::Blob;
using qormt::LockGuard;

namespace {

// Metadata, messages for the server itself, and tokens: requests go there without an open service.
const std::initializer_list<unsigned> BUILT_IN_SERVICE_CODES = {90, 0, 113};

}  // namespace

SessionParts::SessionParts(SessionContext context, const SessionParametersImpl& options, Hooks hooks,
                           SessionEventManager* events, std::shared_ptr<PlatformController> platformController,
                           const qutl::CategoryHolder& category)
    : d_category(category),
      d_options(options),
      d_hooks(std::move(hooks)),
      d_platformController(std::move(platformController)),
      d_context(std::move(context)) {
    d_context.serviceConnectionView = std::make_shared<ServiceConnectionView>();
    d_context.requestProvider = std::make_shared<RequestProviderImpl>(d_context);
    d_requestManager = std::make_shared<RequestManager>(d_context);

    ServiceManagerImpl::Settings services{{options.serviceDownloadTimeout, options.serviceCheckTimeout}};
    services.serviceReadyCallback = [this](const Ref<ServiceImpl>& service) {
        d_connectionController->addService(service);
    };
    d_serviceManager = std::make_shared<ServiceManagerImpl>(d_context, services);
    if (d_hooks.registrationHook) {
        d_serviceRegistrar =
            std::make_shared<ServiceRegistrarImpl>(d_context, d_serviceManager, d_hooks.registrationHook,
                                                   std::chrono::milliseconds(options.reconnectionInterval));
    }

    d_tokenGenerator = std::make_shared<TokenGenerator>(d_context);
    d_authorizationManager = std::make_shared<AuthorizationManager>(
        d_context, d_tokenGenerator,
        AuthorizationManager::Settings{std::bind_front(&SessionParts::onAuthorizationFailure, this),
                                       [this] { d_subscriptionManager->sendPendingRequests(); }, options.compat33x});

    const auto domains = std::make_shared<RoutingDomainManager>(options);
    const auto availability = std::make_shared<ServiceAvailabilityMap>(
        std::make_shared<AuthorizationLayer>(domains, d_context.sessionId), d_context.sessionId);

    const SubscriptionManagerSettings subscriptions{options.defaultSubscriptionService,
                                                    options.defaultTopicPrefix,
                                                    options.allowMultipleCorrelatorsPerMsg,
                                                    options.recordSubscriptionDataReceiveTimes,
                                                    events->eventPublisher(),
                                                    d_serviceManager,
                                                    availability,
                                                    d_platformController->pointOfPresenceIdList(),
                                                    d_platformController->pointOfPresenceIdMap(),
                                                    std::chrono::milliseconds(options.reconnectionInterval)};
    SessionContext inOrderWithTicks = d_context;
    inOrderWithTicks.statusPublisher = events->forcedEventPublisher();
    d_subscriptionManager = SubscriptionManager::create(inOrderWithTicks, subscriptions);

    d_connectionController = std::make_shared<ServiceConnectionController>(
        d_context, ServiceConnectionController::Settings{d_serviceManager, availability, d_subscriptionManager});
    d_clusterServiceHandler =
        ClusterServiceHandler::create(d_context, {static_cast<int>(options.serverAddresses.size()), domains,
                                                  ClusterAdapters::platformController(d_platformController),
                                                  ClusterAdapters::subscriptionManager(d_context, subscriptions),
                                                  std::chrono::milliseconds(options.connectTimeout)});
    d_connectionController->addServiceCodes(BUILT_IN_SERVICE_CODES);
}

void SessionParts::stop(bool isAsync) {
    d_authorizationManager->stop();
    d_subscriptionManager->stop();
    d_platformController->stop(isAsync);
    d_serviceManager->stop();
    d_context.requestProvider->stop();
}

void SessionParts::onAuthorizationFailure(const Ref<UserHandleImpl>& identity) const {
    if (d_hooks.identityRemovedHook) d_hooks.identityRemovedHook(*identity);
    d_subscriptionManager->cancelSubscriptionsByIdentity(*identity);
    d_context.requestProvider->cancelRequestsForIdentity(*identity);
}

// ---- Connections

void SessionParts::connectionUp(const ConnectionContext& connection) {
    d_authorizationManager->connectionUp(connection, [this, connection] { onConnectionAuthorized(connection); });
}

void SessionParts::onConnectionAuthorized(const ConnectionContext& connection) {
    LockGuard guard(d_connectionMutex);
    if (!d_context.platformProxy->isConnected(connection)) return;
    if (d_serviceRegistrar) d_serviceRegistrar->connectionActive(connection);
    d_clusterServiceHandler->connectionUp(connection);
    d_connectionController->connectionUp(connection);
    d_subscriptionManager->connectionUp(connection);
}

void SessionParts::connectionDown(const ConnectionContext& connection, bool isStopping) {
    if (isStopping) {
        d_authorizationManager->connectionDown(connection);  // identities may outlive the session
    } else {
        LockGuard guard(d_connectionMutex);
        d_clusterServiceHandler->connectionDown(connection);
        d_subscriptionManager->connectionDown(connection);
        d_authorizationManager->connectionDown(connection);
        if (d_serviceRegistrar) d_serviceRegistrar->connectionDown(connection);
        d_connectionController->connectionDown(connection);
    }
    if (d_hooks.connectionDownHook) d_hooks.connectionDownHook(connection);
}

void SessionParts::connectionFailed(const ConnectionContext& connection) {
    d_clusterServiceHandler->connectionFailed(connection);
}

// ---- Packets

void SessionParts::processMessage(const MessageProlog& header, const Blob& payload,
                                  const ConnectionContext& connection) const {
    ZRK_LOG_TO(d_category, DEBUG) << "Received Message: " << header;
    switch (header.messageType()) {
        case MessageType::SUBSCRIPTION_DATA:
            d_subscriptionManager->processSubscriptionDataMessage(payload, connection);
            return d_clusterServiceHandler->processMessage(header, payload, connection);
        case MessageType::SUBSCRIPTION_LOST:
            d_subscriptionManager->processSubscriptionLostMessage(header, payload, connection);
            return d_clusterServiceHandler->processMessage(header, payload, connection);
        case MessageType::UPDATE_STREAMS:
            d_subscriptionManager->processUpdateStreams(header, payload, connection);
            return d_clusterServiceHandler->processMessage(header, payload, connection);
        case MessageType::ADMIN_DATA:
            return processAdminData(payload, connection);
        case MessageType::AUTHORIZATION_UPDATE:
            return d_authorizationManager->processAuthorizationUpdate(header, payload, connection);
        case MessageType::ERRORCOMM:
            return processErrorComm(header, payload, connection);
        default:
            break;
    }
}

void SessionParts::processAdminData(const Blob& payload, const ConnectionContext& connection) const {
    const Ref<SubscriptionDataEventImpl> data = d_subscriptionManager->createAddressedEvent(payload, connection);
    ZRK_LOG_TO(d_category, TRACE) << "Processing admin data ...";
    if (!data) return;
    for (Ref<EventImpl>& event : AdminDataUtil::createEvents(data.get())) d_context.statusPublisher(std::move(event));
}

void SessionParts::processErrorComm(const MessageProlog& header, const Blob& payload,
                                    const ConnectionContext& connection) const {
    const auto withConnection = [&](LogMessage& message) -> LogMessage& {
        return message.addAttribute(LabelUtil::connectionContextLabel(connection))
            .addAttribute(LabelUtil::endpointLabel(d_context.platformProxy->transportDescription(connection)));
    };
    if (!apimsg::MsgUtil::isRouteChange(header)) {
        ZRK_LOG_TO(d_category, DEBUG) << withConnection(LogMessage()
                                                        << "Received unknown ErrorComm response prolog: " << header);
        return;
    }
    for (const auto& entry : apimsg::ServiceCodeStatusList(payload)) {
        ZRK_LOG_TO(d_category, INFO) << withConnection(LogMessage()
                                                       << "Received ErrorComm Service Code " << entry.serviceCode
                                                       << (entry.isUp() ? " Up" : " Down"));
        entry.isUp() ? d_connectionController->serviceUp(connection, entry.serviceCode)
                     : d_connectionController->serviceDown(connection, entry.serviceCode);
    }
}

}  // namespace Tarnwell
