// The legacy road: one request on the connection that serves the service, whose answer brings the stream. A
// resubscription names the stream's handle, and keeps it.
#include "qenat_print.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {
namespace {

using enum OperationType;

DataSetPtr makeDataSet(SubscriptionInfo* subscription, const std::string& uts, const ConnectionContext& connection) {
    const auto dataSet = std::make_shared<DataSetInfo>(subscription, subscription->requestInfo, uts);
    dataSet->connection = connection;
    return dataSet;
}

}  // namespace

void SubscriptionEngine::sendLegacySubscriptionRequests(Requests requests) {
    const Requests withoutConnection = d_requests.sendLegacy(std::move(requests));
    if (withoutConnection.empty()) return;
    constexpr const char* text = "No authorized connection to send SubscriptionRequest";
    ZRK_LOG_TO(d_category, WARN) << text;
    for (const Request& request : withoutConnection) endSubscription(request.subscription, text);
}

void SubscriptionEngine::handleSubscriptionResult(RequestResult::Type type,
                                                  Outcomes<apimsg::SubscriptionResult> outcomes) {
    for (const auto& [id, result] : outcomes) {
        const std::optional<Request> request = d_requests.take(id, "subscription response");
        if (!request) continue;
        if (result) {
            applySubscriptionResult(*request, *result);
        } else if (type == RequestResult::IO_ERROR) {
            ZRK_LOG_TO(d_category, DEBUG) << "IO Error encountered for SubscriptionRequest, will failover";
        } else if (request->isWanted()) {
            endSubscription(request->subscription, "Terminating subscription because of bad response");
        }
    }
}

void SubscriptionEngine::applySubscriptionResult(const Request& request, const apimsg::SubscriptionResult& result) {
    ZRK_LOG_TO(d_category, DEBUG) << "SubscriptionResult = " << qenat::printed(result);
    const SubscriptionPtr& subscription = request.subscription;
    const ConnectionContext& connection = *request.connection;
    const bool isSuccess = result.resultCode.result.value() == 0;
    if (!request.isWanted()) {
        if (isSuccess) d_requests.close(connection, result.subscriptionHandle, BY_REQUEST);
        return;
    }
    if (!isSuccess) return endSubscription(subscription, result.resultCode);

    const bool isDown = isServiceDown(*request.info.service, connection);
    if (isDown && subscription->terminateOnFailover) {
        constexpr const char* text = "Received ROUTE_DOWN for terminateOnFailover subscription.";
        ZRK_LOG_TO(d_category, DEBUG) << text << " topic: " << subscription->topic() << connection;
        d_requests.close(connection, result.subscriptionHandle, BY_REQUEST);
        return endSubscription(subscription, text);
    }

    const DataSetPtr dataSet = makeDataSet(subscription.get(), result.uts, connection);
    if (!subscription->dataSets.empty()) dataSet->dataSetId = subscription->dataSets.front()->dataSetId;
    const bool hasMoved = subscription->state == SubscriptionInfo::SUBSCRIBED;
    if (isDown) deactivateDataSets(*subscription, subscription->dataSets, FAILOVER);  // if it moved without a word
    retire(std::exchange(subscription->dataSets, {}));
    takeIntoUse(dataSet);
    registerDataSet(dataSet, {result.subscriptionStreamId, result.subscriptionHandle});
    subscription->state = SubscriptionInfo::SUBSCRIBED;

    d_reporter.started(*subscription, {.operation = SUBSCRIBE,
                                       .receivedFrom = connection,
                                       .dataSets = subscription->dataSets,
                                       .exceptions = &result.resultCode.exceptions,
                                       .isOnlyForSecureLog = hasMoved});
    if (!isDown) activateDataSets(subscription, subscription->dataSets, hasMoved ? FAILOVER : SUBSCRIBE);
    review(subscription);
}

// ---- Resubscriptions

void SubscriptionEngine::handleResubscriptionResult(RequestResult::Type type,
                                                    Outcomes<apimsg::ResubscriptionResult> outcomes) {
    for (const auto& [id, result] : outcomes) {
        const std::optional<Request> request = d_requests.take(id, "resubscription response");
        if (!request) continue;
        const SubscriptionPtr& subscription = request->subscription;
        if (subscription->hasEnded()) {
            ZRK_LOG_TO(d_category, WARN) << "Subscription has been cancelled";
        } else if (result) {
            applyResubscriptionResult(*request, *result);
        } else if (type == RequestResult::IO_ERROR) {
            // It is sent again when the stream has moved, which may have happened already.
            ZRK_LOG_TO(d_category, DEBUG) << "IO Error encountered for ResubscriptionRequest, will failover";
            subscription->isResubscribing = false;
            if (!request->dataSet->stream) review(subscription);
        } else {
            failResubscription(subscription, "Resubscription failed because of bad response");
        }
    }
}

void SubscriptionEngine::applyResubscriptionResult(const Request& request, const apimsg::ResubscriptionResult& result) {
    ZRK_LOG_TO(d_category, DEBUG) << "ResubscriptionResult = " << qenat::printed(result);
    const SubscriptionPtr& subscription = request.subscription;
    const ConnectionContext& connection = *request.connection;
    if (result.resultCode.result.value() != 0) return failResubscription(subscription, result.resultCode);

    review(subscription);
    if (!request.dataSet->stream || request.dataSet->updateType() == OngoingUpdateType::FAILOVER) {
        subscription->isResubscribing = false;  // the handle is being left: it is asked again for the next one
        return;
    }
    const bool isDown = isServiceDown(*request.info.service, connection);
    if (isDown && subscription->terminateOnFailover) {
        ZRK_LOG_TO(d_category, DEBUG) << "Resubscription failed because the service is down for terminateOnFailover "
                                         "subscription. Terminating subscription.";
        return terminateOnConnectionDown(subscription);
    }

    const DataSets former = std::exchange(subscription->dataSets, {});
    retire(former);  // the handle stays open, as it is in use again
    acceptResubscription(subscription.get());
    const DataSetPtr dataSet = makeDataSet(subscription.get(), result.uts, connection);
    dataSet->hasMissedFailover = request.dataSet->hasMissedFailover;
    if (dataSet->hasMissedFailover) d_toReview.push_back(subscription);
    takeIntoUse(dataSet);
    registerDataSet(dataSet, {result.subscriptionStreamId, result.subscriptionHandle});

    d_reporter.started(*subscription, {.operation = RESUBSCRIBE,
                                       .receivedFrom = connection,
                                       .dataSets = subscription->dataSets,
                                       .exceptions = &result.resultCode.exceptions});
    deactivateDataSets(*subscription, former, RESUBSCRIBE);
    if (!isDown) activateDataSets(subscription, subscription->dataSets, RESUBSCRIBE);
}

}  // namespace Tarnwell
