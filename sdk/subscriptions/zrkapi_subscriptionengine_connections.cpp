// Connections and services that come and go. These are rare and concern many subscriptions, so they walk all of them.
#include <algorithm>

#include "qenat_print.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {

using enum OperationType;

// ---- Connections

void SubscriptionEngine::connectionUp(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << "Connection Up: " << connection;
    d_requests.connectionUp();
    if (!hasSubscriptionManagementEndpoints() || d_settings.pointOfPresenceIdMap->findId(connection)) {
        sendPendingRequests();
    }
}

void SubscriptionEngine::connectionDown(const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << "Connection Down: " << connection;
    const PlatformProxy& proxy = *d_context.platformProxy;
    const bool isInCluster = proxy.getTransportProperty("CLUSTER_INSTANCE_ID", connection).has_value();
    if (isInCluster) ZRK_LOG_TO(d_category, DEBUG) << "Preprocess reroute. Operation type: " << int(FAILOVER);
    Requests routes, legacy;
    for (const SubscriptionPtr& subscription : allSubscriptions()) {
        loseStreams(subscription, connection, isInCluster, &routes);
        const bool dependsOnIt = subscription->connection == connection &&
                                 (subscription->isLegacy || subscription->state == SubscriptionInfo::PENDING);
        if (!dependsOnIt || subscription->hasEnded()) continue;

        if (subscription->terminateOnFailover) {
            terminateOnConnectionDown(subscription);
        } else if (subscription->isLegacy) {
            // A resubscription may have given it a service that is served elsewhere, and so has no need to fail over.
            const auto target =
                d_context.serviceConnectionView->getServiceConnection(*subscription->requestInfo.service);
            if (target && proxy.isConnected(*target)) moveLegacySubscription(subscription, &legacy);
        }
    }
    d_requests.sendRoutable(std::move(routes));
    sendLegacySubscriptionRequests(std::move(legacy));
    if (!hasSubscriptionManagementEndpoints()) sendPendingRequests();  // the legacy road may be left
}

void SubscriptionEngine::loseStreams(const SubscriptionPtr& subscription, const ConnectionContext& connection,
                                     bool isInCluster, Requests* routes) {
    DataSets lost;
    for (const DataSetPtr& dataSet : subscription->dataSets) {
        if (dataSet->hasStreamOn(connection)) lost.push_back(dataSet);
    }
    if (lost.empty()) return;
    for (const DataSetPtr& dataSet : lost) unregisterDataSet(dataSet);

    if (isInCluster && subscription->terminateOnFailover && !subscription->isLegacy) {
        return endSubscription(subscription, "Failover");
    }
    deactivateDataSets(*subscription, lost, FAILOVER);
    if (subscription->terminateOnFailover) return terminateOnConnectionDown(subscription);
    if (subscription->isLegacy) return;
    for (const DataSetPtr& dataSet : lost) startReroute(routes, dataSet, FAILOVER);
}

// ---- Services

SubscriptionEngine::DataSetGroups SubscriptionEngine::collectDataSets(const ConnectionContext& connection,
                                                                      unsigned serviceCode) const {
    DataSetGroups groups;
    if (!d_streams.hasStreamsOn(connection)) return groups;
    for (const SubscriptionPtr& subscription : d_subscriptions) {
        for (const DataSetPtr& dataSet : subscription->dataSets) {
            if (dataSet->hasStreamOn(connection) && dataSet->serviceCode() == serviceCode) groups.add(dataSet);
        }
    }
    return groups;
}

void SubscriptionEngine::serviceUp(const ConnectionContext& connection, unsigned serviceCode) {
    d_requests.serviceUp(serviceCode);
    const DataSetGroups groups = collectDataSets(connection, serviceCode);
    for (const auto& [subscription, dataSets] : groups) {
        for (const DataSetPtr& dataSet : dataSets) {
            if (dataSet->updateType() == OngoingUpdateType::FAILOVER) dataSet->update = nullptr;
            dataSet->hasMissedFailover = false;
        }
        activateDataSets(subscription, dataSets, FAILOVER);
    }
    sendPendingRequests(serviceCode);
}

void SubscriptionEngine::serviceDown(const ConnectionContext& connection, unsigned serviceCode) {
    failoverResolveAndRoute(connection, serviceCode);
    for (const auto& [subscription, dataSets] : collectDataSets(connection, serviceCode)) {
        deactivateDataSets(*subscription, dataSets, FAILOVER);
    }
}

// A resolver that has gone down won't answer.
void SubscriptionEngine::failoverResolveAndRoute(const ConnectionContext& connection, unsigned serviceCode) {
    for (const Request& request : d_requests.leaveResolver(connection, serviceCode)) {
        ZRK_LOG_TO(d_category, DEBUG) << "Subscription terminated on failover (CID): "
                                      << CorrelationIdUtil::print(request.subscription->correlationId)
                                      << " on ctx: " << connection << " request type: PendingRequest::RESOLVEANDROUTE";
        terminateOnConnectionDown(request.subscription);
    }
}

void SubscriptionEngine::sendPendingRequests(std::optional<unsigned> serviceCode) {
    ZRK_LOG_TO(d_category, DEBUG) << "sendPendingRequests";
    for (const Request& request : d_requests.sendWaiting(serviceCode)) {
        ZRK_LOG_TO(d_category, DEBUG) << "Subscription terminated on failover (CID): "
                                      << CorrelationIdUtil::print(request.subscription->correlationId)
                                      << " request type: PendingRequest::RESOLVEANDROUTE";
        terminateOnConnectionDown(request.subscription);
    }
}

// ---- Fail-over

void SubscriptionEngine::failover(const std::set<unsigned>& serviceCodes) {
    if (d_subscriptions.empty()) return;
    std::map<unsigned, std::vector<ConnectionContext>> available;
    for (const unsigned code : serviceCodes) {
        available[code] = d_settings.serviceAvailabilityMap->getAvailableConnections({&code, 1});
    }
    const auto hasToMove = [&](const DataSetPtr& dataSet) {
        const auto usable = available.find(dataSet->serviceCode());
        return usable != available.end() && !std::ranges::count(usable->second, dataSet->connection);
    };

    Requests legacy, routes;
    for (const SubscriptionPtr& subscription : allSubscriptions()) {
        if (subscription->isLegacy) {
            if (serviceCodes.contains(unsigned(subscription->requestInfo.service->defaultServiceId))) {
                moveLegacySubscription(subscription, &legacy);
            }
        } else if (subscription->terminateOnFailover) {
            if (std::ranges::any_of(subscription->dataSets, hasToMove)) endSubscription(subscription, "Failover");
        } else {
            for (const DataSetPtr& dataSet : subscription->dataSets) {
                if (!hasToMove(dataSet)) continue;
                dataSet->hasMissedFailover = dataSet->update != nullptr;
                if (!dataSet->update) startReroute(&routes, dataSet, FAILOVER);
            }
        }
    }
    d_requests.sendCloses();
    sendLegacySubscriptionRequests(std::move(legacy));
    if (!routes.empty()) ZRK_LOG_TO(d_category, DEBUG) << "Preprocess reroute. Operation type: " << int(FAILOVER);
    d_requests.sendRoutable(std::move(routes));
}

// The update that was to move them has come to nothing.
void SubscriptionEngine::catchUpWithFailovers(const Subscriptions& subscriptions) {
    Requests routes;
    for (const SubscriptionPtr& subscription : subscriptions) {
        for (const DataSetPtr& dataSet : subscription->dataSets) {
            if (!dataSet->update && std::exchange(dataSet->hasMissedFailover, false)) {
                startReroute(&routes, dataSet, FAILOVER);
            }
        }
    }
    d_requests.sendRoutable(std::move(routes));
}

// As new subscriptions do where no server has a name. Late answers to earlier requests are for data sets that are gone.
void SubscriptionEngine::takeLegacyRoad(const Requests& unroutable) {
    Requests legacy;
    for (const Request& request : unroutable) {
        const SubscriptionPtr& subscription = request.subscription;
        if (!request.isWanted()) continue;
        if (request.operation == RESUBSCRIBE && !request.dataSet) {
            subscription->isResubscribing = false;
            review(subscription);
            continue;
        }
        deactivateDataSets(*subscription, subscription->dataSets, FAILOVER);
        const DataSets former = std::exchange(subscription->dataSets, {});
        retire(former);
        for (const DataSetPtr& dataSet : former) takeIntoUse(dataSet->makeReplacement());
        legacy.emplace_back(Bundler::SUBSCRIPTION, FAILOVER, subscription);
    }
    d_requests.sendCloses();
    sendLegacySubscriptionRequests(std::move(legacy));
}

void SubscriptionEngine::moveLegacySubscription(const SubscriptionPtr& subscription, Requests* requests) {
    const auto target = d_context.serviceConnectionView->getServiceConnection(*subscription->requestInfo.service);
    if (subscription->connection == target) return;
    for (const DataSetPtr& dataSet : subscription->dataSets) {
        closeDataSet(dataSet, BY_REQUEST);
        dataSet->update = std::make_shared<OngoingUpdate>();
    }
    requests->emplace_back(Bundler::SUBSCRIPTION, FAILOVER, subscription);
}

void SubscriptionEngine::startReroute(Requests* requests, const DataSetPtr& dataSet, OperationType operation,
                                      const std::optional<ConnectionContext>& target) {
    if (!mayStartUpdate(dataSet->updateType(), updateTypeFor(operation))) {
        ZRK_LOG_TO(d_category, DEBUG) << "Ignore " << (target ? "UpdateRoute" : "reroute")
                                      << " for DataSet (UTS: " << dataSet->uts()
                                      << "). Current ongoing operation: " << qenat::toString(dataSet->updateType());
        return;
    }
    const DataSetPtr successor = dataSet->makeReplacement();
    successor->connection = target;
    startUpdate({&dataSet, 1}, updateTypeFor(operation), {successor});
    requests->emplace_back(target ? Bundler::OPEN : Bundler::ROUTE, operation, successor);
}

}  // namespace Tarnwell
