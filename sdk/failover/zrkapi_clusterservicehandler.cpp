#include "zrkapi_clusterservicehandler.h"

#include <algorithm>

#include "zrkapi_elementutil.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_servicemanager.h"
#include "zrkapi_servicestatusutil.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

using objects::ElementUtil;
using objects::MessageUtil;
using qormt::LockGuard;

namespace {

using Instances = std::vector<ClusterServiceHandler::ClusterInstance>;

const Name s_clusterInfo("ClusterInfo"), s_clusterUpdate("ClusterUpdate"), s_name("name"), s_instances("instances"),
    s_instancesAdded("instancesAdded"), s_instancesRemoved("instancesRemoved"), s_id("id"), s_ipaddress("ipaddress"),
    s_port("port"), s_subscriptionFailure("SubscriptionFailure"), s_subscriptionTerminated("SubscriptionTerminated");

// Those that are complete; none where there is no such array.
Instances readInstances(zrkapi_Element* message, Name arrayName) {
    Instances instances;
    if (!ElementUtil::hasValue(message, arrayName)) return instances;
    zrkapi_Element* const array = ElementUtil::getElement(message, arrayName);
    for (size_t index = 0; index < zrkapi_Element_numValues(array); ++index) {
        zrkapi_Element* const instance = ElementUtil::getValueAsElement(array, index);
        const auto has = [&](Name name) { return ElementUtil::hasValue(instance, name); };
        if (!has(s_id) || !has(s_ipaddress) || !has(s_port)) continue;
        instances.push_back({ElementUtil::getElementAsString(instance, s_id),
                             ElementUtil::getElementAsString(instance, s_ipaddress),
                             ElementUtil::getElementAsInt32(instance, s_port)});
    }
    return instances;
}

Instances withPossiblePorts(Instances instances) {
    std::erase_if(instances, [](const auto& instance) { return instance.port < 1 || instance.port > 65535; });
    return instances;
}

std::string lines(const Instances& instances) {
    std::string text;
    for (const auto& instance : instances) {
        qutl::appendText(&text, instance);
        text += '\n';
    }
    return text;
}

LogMessage unexpected(const char* messageType, const OwnedCorrelationId& id) {
    return (LogMessage() << "Unexpected " << messageType << " with correlation ID: ")
        .addAttribute(LabelUtil::correlationIdLabel(id));
}

}  // namespace

std::shared_ptr<ClusterServiceHandler> ClusterServiceHandler::create(const SessionContext& context,
                                                                     const Settings& settings) {
    const std::shared_ptr<ClusterServiceHandler> handler(new ClusterServiceHandler(context, settings));
    handler->d_subscriptionManager = settings.makeSubscriptionManager(
        [weak = std::weak_ptr(handler), dispatcher = context.internalDispatcher](Ref<EventImpl> event) {
            const int rc = dispatcher->enqueueOnDispatchQueue([weak, event = std::move(event)] {
                if (const auto self = weak.lock()) self->handleSubscriptionEvent(*event);
            });
            return rc == 0 ? PublishResult::QUEUED : PublishResult::STOPPED;
        });
    return handler;
}

ClusterServiceHandler::ClusterServiceHandler(const SessionContext& context, const Settings& settings)
    : d_context(context),
      d_numConfiguredServers(settings.numConfiguredServers),
      d_domains(settings.routingDomainManager),
      d_platformController(settings.platformController),
      d_infoTimeout(settings.infoTimeout) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.clusterServiceHandler", context.sessionId);
}

// ---- Connections

void ClusterServiceHandler::connectionUp(const ConnectionContext& connection) {
    const PlatformProxy& proxy = *d_context.platformProxy;
    const EndpointKey endpoint{proxy.getPointOfPresenceId(connection), connection};
    const bool isNamed = proxy.getConnectionType(connection) == PlatformProxy::NAMED_SERVER;
    std::optional<int> priority;
    if (connection.platformId() < d_numConfiguredServers) priority = connection.platformId();
    const bool hasUpdater = d_domains->connectionUp(isNamed, endpoint, priority);
    ZRK_LOG_TO(d_category, DEBUG) << *d_domains;
    if (!isNamed) return;
    if (!proxy.getConnectionProperty(PlatformProxy::CLUSTER_INFO_SUPPORTED, connection)) {
        ZRK_LOG_TO(d_category, DEBUG) << "CLUSTER_INFO_SUPPORTED not reported, so cluster service not available on "
                                      << connection;
    } else if (!hasUpdater) {
        subscribe(endpoint);
    }
}

void ClusterServiceHandler::connectionDown(const ConnectionContext& connection) {
    d_domains->connectionDown(d_context.platformProxy->getPointOfPresenceId(connection));
    d_subscriptionManager->connectionDown(connection);
    ZRK_LOG_TO(d_category, DEBUG) << *d_domains;
}

void ClusterServiceHandler::connectionFailed(const ConnectionContext& connection) {
    d_domains->connectionFailed(d_context.platformProxy->getPointOfPresenceId(connection));
}

// ---- The cluster subscription

void ClusterServiceHandler::subscribe(const EndpointKey& endpoint, int numSilentBefore) {
    const OwnedCorrelationId id = CorrelationIdUtil::generate();
    {
        LockGuard guard(d_mutex);
        d_subscriptions.emplace(id, Subscription{endpoint, numSilentBefore + 1});
    }
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Subscribing to cluster service on " << endpoint.id << " "
                                                   << endpoint.connection
                                                   << " (the correlation ID for this subscription is " << id << ")");
    SubscriptionListImpl list;
    list.entries.push_back({.id = id,
                            .subscription = std::string(CLUSTER_SERVICE_NAME) + "/cluster_update",
                            .terminatesOnFailover = true});
    if (d_subscriptionManager->subscribe(list, endpoint.connection) != 0) return onFailure(id);
    limitDiscovery(endpoint.connection);
}

// The server may never tell of its cluster. If it has by then, the controller knows better, and this changes nothing.
void ClusterServiceHandler::limitDiscovery(const ConnectionContext& connection) {
    qenmt::TimerEventScheduler& scheduler = *d_context.timerScheduler;
    const auto onTimeout = [weak = std::weak_ptr(d_platformController), connection] {
        if (const auto controller = weak.lock()) controller->isolatedSuccess(connection);
    };
    if (scheduler.scheduleEvent(scheduler.now() + d_infoTimeout, onTimeout) == -1) onTimeout();
}

std::optional<EndpointKey> ClusterServiceHandler::findUpdater(const OwnedCorrelationId& id) {
    LockGuard guard(d_mutex);
    const auto found = d_subscriptions.find(id);
    if (found == d_subscriptions.end()) return std::nullopt;
    found->second.numSilent = 0;
    return found->second.updater;
}

std::optional<ClusterServiceHandler::Subscription> ClusterServiceHandler::takeSubscription(
    const OwnedCorrelationId& id) {
    LockGuard guard(d_mutex);
    const auto taken = d_subscriptions.extract(id);
    return taken ? std::optional(taken.mapped()) : std::nullopt;
}

void ClusterServiceHandler::handleSubscriptionEvent(EventImpl& event) {
    ZRK_LOG_TO(d_category, DEBUG) << "ClusterServiceHandler::handleSubscriptionEvent";
    event.beforeDelivery();
    const Ref<MessageIteratorImpl> messages = event.isInternal() ? nullptr : event.createMessageIterator();
    while (auto* const message = messages ? static_cast<MessageImpl*>(messages->next()) : nullptr) {
        try {
            if (event.eventType() == ZRKAPI_EVENTTYPE_SUBSCRIPTION_STATUS) {
                handleStatus(*message);
            } else if (event.eventType() == ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA) {
                handleData(*message);
            } else {
                ZRK_LOG_TO(d_category, INFO) << ServiceStatusUtil::print(*message, -1);
            }
        } catch (const objects::Exception& error) {
            ZRK_LOG_TO(d_category, WARN) << "Skipping a message of the cluster service: " << error.what();
        }
    }
}

void ClusterServiceHandler::handleStatus(MessageImpl& message) {
    if (message.type() == s_subscriptionFailure) onFailure(MessageUtil::correlationId(&message, 0));
    if (message.type() == s_subscriptionTerminated) onTermination(MessageUtil::correlationId(&message, 0));
}

// All of a message is read before any of it counts.
void ClusterServiceHandler::handleData(MessageImpl& message) {
    const OwnedCorrelationId id = MessageUtil::correlationId(&message, 0);
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Cluster service handler received cluster subscription data: ")
                                         .addAttribute("Message", ServiceStatusUtil::print(message, -1))
                                         .addAttribute(LabelUtil::correlationIdLabel(id));
    zrkapi_Element* const elements = message.elements.get();
    if (message.type() == s_clusterInfo) {
        const auto startWithoutCluster = [&] {
            if (const auto updater = findUpdater(id)) d_platformController->isolatedSuccess(updater->connection);
        };
        if (!ElementUtil::hasValue(elements, s_instances)) return startWithoutCluster();
        try {
            onClusterInfo(id, ElementUtil::getElementAsString(elements, s_name),
                          withPossiblePorts(readInstances(elements, s_instances)));
        } catch (const objects::Exception&) {
            startWithoutCluster();
            throw;
        }
    } else if (message.type() == s_clusterUpdate) {
        onClusterUpdate(id, ElementUtil::getElementAsString(elements, s_name),
                        withPossiblePorts(readInstances(elements, s_instancesAdded)),
                        readInstances(elements, s_instancesRemoved));
    }
    ZRK_LOG_TO(d_category, DEBUG) << *d_domains;
}

void ClusterServiceHandler::onFailure(const OwnedCorrelationId& id) {
    if (const auto failed = takeSubscription(id)) d_platformController->isolatedSuccess(failed->updater.connection);
}

// A server that refuses to open the stream ends the subscription after its start. It is asked only once more.
void ClusterServiceHandler::onTermination(const OwnedCorrelationId& id) {
    const std::optional<Subscription> ended = takeSubscription(id);
    if (!ended) {
        ZRK_LOG_TO(d_category, DEBUG) << unexpected("SubscriptionTerminated", id);
        return;
    }
    ZRK_LOG_TO(d_category, DEBUG) << "Cluster service subscription terminated on " << ended->updater.id;
    std::optional<EndpointKey> target = d_domains->clusterSubscriptionTerminated(ended->updater.id);
    if (target == ended->updater && ended->numSilent > 1) target.reset();
    const bool stays = target == ended->updater;
    if (!stays && ended->numSilent > 0) d_platformController->isolatedSuccess(ended->updater.connection);
    if (target) {
        ZRK_LOG_TO(d_category, DEBUG) << "Failing over cluster service subscription to " << target->id;
        subscribe(*target, stays ? ended->numSilent : 0);
    } else {
        ZRK_LOG_TO(d_category, WARN) << "No instance to fail over cluster service subscription to.";
    }
}

// ---- Members

void ClusterServiceHandler::onClusterInfo(const OwnedCorrelationId& id, const std::string& cluster,
                                          const Instances& instances) {
    const std::optional<EndpointKey> updater = findUpdater(id);
    if (!updater) {
        ZRK_LOG_TO(d_category, DEBUG) << unexpected("ClusterInfo", id);
        return;
    }
    ZRK_LOG_TO(d_category, INFO) << (LogMessage() << "Cluster Info from updater: \nCluster endpoints:\n"
                                                  << lines(instances))
                                        .addAttribute("PointOfPresenceId", updater->id);
    // The domains first: an instance that connects is then known as a member, and gets no subscription of its own.
    for (const ClusterInstance& instance : instances) {
        d_domains->addEndpoint(cluster, instance.id, *updater);
        d_platformController->addInstance(updater->connection.platformId(), instance);
    }
    d_platformController->clusterSuccess(updater->connection);
    publish(AdminMessageType::SESSION_CLUSTER_INFO, id, cluster, {{"endpoints", instances}});
}

void ClusterServiceHandler::onClusterUpdate(const OwnedCorrelationId& id, const std::string& cluster,
                                            const Instances& added, const Instances& removed) {
    const std::optional<EndpointKey> updater = findUpdater(id);
    if (!updater) {
        ZRK_LOG_TO(d_category, DEBUG) << unexpected("ClusterUpdate", id);
        return;
    }
    ZRK_LOG_TO(d_category, INFO) << (LogMessage() << "Cluster Update from updater: \nAdded:\n"
                                                  << lines(added) << "Removed:\n"
                                                  << lines(removed))
                                        .addAttribute("PointOfPresenceId", updater->id);
    for (const ClusterInstance& instance : added) {
        d_domains->addEndpoint(cluster, instance.id, *updater);
        d_platformController->addInstance(-1, instance);
    }
    const auto isAdded = [&](const PointOfPresenceId& id) {
        return std::ranges::any_of(added, [&](const ClusterInstance& instance) { return instance.id == id; });
    };
    for (const ClusterInstance& instance : removed) {
        if (isAdded(instance.id)) continue;  // it has only moved
        d_platformController->removeInstance(instance.id);
        const std::optional<EndpointKey> target = d_domains->removeEndpoint(cluster, instance.id);
        if (!target) continue;
        ZRK_LOG_TO(d_category, DEBUG) << "Removed instance: " << instance.id
                                      << " which had the cluster service subscription for " << cluster
                                      << ".  Failing over cluster service subscription to " << target->id;
        subscribe(*target);
    }
    publish(AdminMessageType::SESSION_CLUSTER_UPDATE, id, cluster,
            {{"endpointsAdded", added}, {"endpointsRemoved", removed}});
}

// ---- The application

void ClusterServiceHandler::publish(AdminMessageType type, const OwnedCorrelationId& id, const std::string& cluster,
                                    std::initializer_list<Endpoints> lists) const {
    const Ref<MessageImpl> message = d_context.adminServiceHolder->createAdminMessage(type, id);
    if (!message) return;
    FieldImpl& elements = AdminDictionaryUtil::elements(*message);
    if (elements.setElement(s_name, cluster) != 0) {
        ZRK_LOG_TO(d_category, ERROR) << message->type().string() << " schema does not contain 'name' field";
    }
    for (const Endpoints& list : lists) fillEndpoints(&elements, list);
    const Name told = type == AdminMessageType::SESSION_CLUSTER_INFO ? s_clusterInfo : s_clusterUpdate;
    ZRK_LOG_TO(d_category, TRACE) << (LogMessage() << "Publishing '" << told.string() << "' message: " << elements);
    d_context.statusPublisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SESSION_STATUS, message));
}

void ClusterServiceHandler::fillEndpoints(FieldImpl* elements, const Endpoints& list) const {
    FieldImpl *array = nullptr, *endpoint = nullptr;
    if (elements->getOrMakeElement(&array, Name(list.elementName)) != 0) {
        ZRK_LOG_TO(d_category, ERROR) << "ClusterInfo schema does not contain '" << list.elementName << "' field";
        return;
    }
    for (const ClusterInstance& instance : list.instances) {
        if (array->appendElement(&endpoint) != 0) {
            ZRK_LOG_TO(d_category, ERROR)
                << "Failed to append element for endpoint to '" << list.elementName << "' field";
            return;
        }
        if (endpoint->setElement(Name("address"), instance.ipaddress + ":" + std::to_string(instance.port)) != 0) {
            ZRK_LOG_TO(d_category, ERROR) << "Endpoint schema does not contain 'address' field";
            return;
        }
    }
}

}  // namespace Tarnwell
