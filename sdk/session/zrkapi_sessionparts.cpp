#include "zrkapi_sessionparts.h"

#include "apimsg_msgutil.h"
#include "apimsg_vocabulary.h"
#include "zrkapi_clusterservicehandler.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_requestmanager.h"
#include "zrkapi_requestproviderimpl.h"
#include "zrkapi_serviceconnectioncontroller.h"
#include "zrkapi_servicemanagerimpl.h"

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

    const auto domains = std::make_shared<RoutingDomainManager>(options);
    const auto availability = std::make_shared<ServiceAvailabilityMap>(
        std::make_shared<AuthorizationLayer>(domains, d_context.sessionId), d_context.sessionId);

    (void)events;
    d_connectionController = std::make_shared<ServiceConnectionController>(
        d_context, ServiceConnectionController::Settings{d_serviceManager, availability, nullptr});
    struct Controller : ClusterServiceHandler::IPlatformController {
        void addInstance(int master, const PlatformController::ClusterInstance& instance) override {
            real->addEndpoint(master, instance);
        }
        void removeInstance(const PointOfPresenceId& id) override { real->removeEndpoint(id); }
        void isolatedSuccess(const ConnectionContext& connection) override { real->isolatedSuccess(connection); }
        void clusterSuccess(const ConnectionContext& connection) override { real->clusterSuccess(connection); }
        std::shared_ptr<PlatformController> real;
    };
    struct NoSubscriptions : ClusterServiceHandler::ISubscriptionManager {
        int subscribe(const SubscriptionListImpl&, const ConnectionContext&) override {
            return ZRKAPI_ERROR_UNSUPPORTED_OPERATION;
        }
        void connectionDown(const ConnectionContext&) override {}
        void processMessage(const MessageProlog&, const Blob&, const ConnectionContext&) override {}
    };
    const auto controller = std::make_shared<Controller>();
    controller->real = d_platformController;
    d_clusterServiceHandler = ClusterServiceHandler::create(
        d_context, {static_cast<int>(options.serverAddresses.size()), domains, controller,
                    [](const EventPublisher&) { return std::make_shared<NoSubscriptions>(); }});
    d_connectionController->addServiceCodes(BUILT_IN_SERVICE_CODES);
}

void SessionParts::stop(bool isAsync) {
    d_platformController->stop(isAsync);
    d_serviceManager->stop();
    d_context.requestProvider->stop();
}

// ---- Connections

void SessionParts::connectionUp(const ConnectionContext& connection) { onConnectionAuthorized(connection); }

void SessionParts::onConnectionAuthorized(const ConnectionContext& connection) {
    LockGuard guard(d_connectionMutex);
    if (!d_context.platformProxy->isConnected(connection)) return;
    d_clusterServiceHandler->connectionUp(connection);
    d_connectionController->connectionUp(connection);
}

void SessionParts::connectionDown(const ConnectionContext& connection, bool isStopping) {
    if (!isStopping) {
        LockGuard guard(d_connectionMutex);
        d_clusterServiceHandler->connectionDown(connection);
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
    switch (const int type = header.messageType()) {
        case MessageType::SUBSCRIPTION_LOST:
        case MessageType::SUBSCRIPTION_DATA:
        case MessageType::AUTHORIZATION_UPDATE:
        case MessageType::ADMIN_DATA:
        case MessageType::UPDATE_STREAMS:
            ZRK_LOG_TO(d_category, ERROR) << MessageType::toString(type) << " is not built yet";
            break;
        case MessageType::ERRORCOMM:
            return processErrorComm(header, payload, connection);
        default:
            break;
    }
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
