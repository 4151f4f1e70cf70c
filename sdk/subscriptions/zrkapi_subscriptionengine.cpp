// What all roads share: steps, streams, and the end of a subscription.
#include "zrkapi_subscriptionengine.h"

#include <algorithm>

#include "qenat_print.h"

namespace Tarnwell {

SubscriptionEngine::SubscriptionEngine(const SessionContext& context, const SubscriptionManagerSettings& settings,
                                       std::shared_ptr<TickDeliveryContext> delivery,
                                       const qutl::CategoryHolder& category, Enter enter)
    : d_context(context),
      d_settings(settings),
      d_category(category),
      d_enter(std::move(enter)),
      d_reporter(context, std::move(delivery), category, &d_outbox.jobs),
      d_requests(d_context, d_settings, d_streams, category, makeResultCallbacks(), &d_outbox.jobs,
                 std::bind_front(&SubscriptionEngine::planRetry, this)) {}

SubscriptionOutbox SubscriptionEngine::finishStep() {
    d_requests.sendCloses();
    while (!d_toReview.empty() || d_requests.hasUnroutable()) {
        takeLegacyRoad(d_requests.takeUnroutable());
        const Subscriptions subscriptions = std::exchange(d_toReview, {});
        catchUpWithFailovers(subscriptions);
        sendQueuedResubscriptions(subscriptions, "openToResubscribePendingCb");
    }
    d_reporter.publish();
    d_requests.releaseRoom();
    return std::exchange(d_outbox, {});
}

void SubscriptionEngine::stop() {
    for (const SubscriptionPtr& subscription : d_subscriptions) {
        if (subscription->snapshotContext) letGo(subscription->snapshotContext->terminate());
    }
}

const SubscriptionInfo* SubscriptionEngine::findSubscription(const CorrelationKey& id) const {
    const auto found = d_subscriptions.find(id);
    return found == d_subscriptions.end() ? nullptr : found->get();
}

const SubscriptionInfo* SubscriptionEngine::findSubscriptionOf(const ServiceImpl& service) const {
    for (const SubscriptionPtr& subscription : d_subscriptions) {
        if (subscription->requestInfo.service.get() == &service) return subscription.get();
    }
    return nullptr;
}

std::vector<SubscriptionSummary> SubscriptionEngine::summaries() const {
    std::vector<SubscriptionSummary> result;
    result.reserve(d_subscriptions.size());
    for (const SubscriptionPtr& subscription : d_subscriptions) {
        result.push_back({subscription->requestInfo.topic, subscription->correlationId, subscription});
    }
    return result;
}

SubscriptionEngine::Subscriptions SubscriptionEngine::allSubscriptions() const {
    return {d_subscriptions.begin(), d_subscriptions.end()};
}

void SubscriptionEngine::DataSetGroups::add(std::span<const DataSetPtr> dataSets) {
    for (const DataSetPtr& dataSet : dataSets) {
        const auto [position, isNew] = d_positions.try_emplace(dataSet->subscription, d_entries.size());
        if (isNew) d_entries.emplace_back(dataSet->subscription->shared_from_this(), DataSets());
        d_entries[position->second].second.push_back(dataSet);
    }
}

Bundler::ResultCallbacks SubscriptionEngine::makeResultCallbacks() const {
    const auto callback = [&]<class Result>(const char* name,
                                            void (SubscriptionEngine::*handle)(RequestResult::Type, Outcomes<Result>)) {
        return [enter = d_enter, name, handle](RequestResult::Type type, Outcomes<Result> outcomes) {
            return enter(name, [&](SubscriptionEngine& engine) { (engine.*handle)(type, outcomes); });
        };
    };
    return {callback("handleSubscriptionResult", &SubscriptionEngine::handleSubscriptionResult),
            callback("handleResubscriptionResult", &SubscriptionEngine::handleResubscriptionResult),
            callback("handleDesubscriptionResult", &SubscriptionEngine::handleDesubscriptionResult),
            callback("handleResolveAndRouteResult", &SubscriptionEngine::handleResolveAndRouteResult),
            callback("handleOpenResult", &SubscriptionEngine::handleOpenResult),
            callback("handleRouteResult", &SubscriptionEngine::handleRouteResult)};
}

bool SubscriptionEngine::planRetry() const {
    const auto retry = [enter = d_enter] {
        enter("sendUnreached", [](SubscriptionEngine& engine) { engine.d_requests.sendUnreached(); });
    };
    qenmt::TimerEventScheduler& scheduler = *d_context.timerScheduler;
    return scheduler.scheduleEvent(scheduler.now() + d_settings.reconnectionInterval, retry) != -1;
}

// ---- Streams

void SubscriptionEngine::registerDataSet(const DataSetPtr& dataSet, const Stream& stream) {
    dataSet->stream = stream;
    dataSet->isDelivered = !dataSet->subscription->snapshotContext;
    if (dataSet->isDelivered) d_reporter.startDelivery(*dataSet);
    d_streams.insertDataSet(dataSet);
}

void SubscriptionEngine::unregisterDataSet(const DataSetPtr& dataSet) {
    if (!dataSet->stream) return;
    if (dataSet->isDelivered) d_reporter.endDelivery(*dataSet);
    d_streams.removeDataSet(dataSet);
    dataSet->isDelivered = false;
    dataSet->stream.reset();
}

void SubscriptionEngine::closeDataSet(const DataSetPtr& dataSet, SubscriptionRequests::CloseMethod method) {
    if (dataSet->stream) d_requests.close(*dataSet->connection, dataSet->stream->handle, method);
    unregisterDataSet(dataSet);
}

void SubscriptionEngine::handleDesubscriptionResult(RequestResult::Type type,
                                                    Outcomes<apimsg::DesubscriptionResult> outcomes) {
    for (const auto& [id, result] : outcomes) {
        if (!result) {
            ZRK_LOG_TO(d_category, DEBUG)
                << (type == RequestResult::IO_ERROR ? "IO Error encountered for DesubscriptionRequest, will failover"
                                                    : "Desubscription failed because of bad response");
        } else if (result->resultCode.result.value() != 0) {
            ZRK_LOG_TO(d_category, DEBUG)
                << "Desubscription failed. Result code: " << qenat::printed(result->resultCode);
        }
    }
}

// ---- Data sets

void SubscriptionEngine::takeIntoUse(const DataSetPtr& dataSet) {
    dataSet->isInUse = true;
    dataSet->origin.reset();
    dataSet->subscription->dataSets.push_back(dataSet);
}

void SubscriptionEngine::retire(std::span<const DataSetPtr> dataSets) {
    if (dataSets.empty()) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Closing stream handles for " << dataSets.size() << " datasets.";
    for (const DataSetPtr& dataSet : dataSets) {
        closeDataSet(dataSet);
        dataSet->isInUse = false;
        dataSet->update = nullptr;
    }
}

bool SubscriptionEngine::isServiceDown(const ServiceImpl& service, const ConnectionContext& connection) const {
    return d_settings.serviceAvailabilityMap->isServiceUnavailable(connection, unsigned(service.defaultServiceId));
}

void SubscriptionEngine::activateDataSets(const SubscriptionPtr& subscription, std::span<const DataSetPtr> dataSets,
                                          OperationType operation) {
    if (!subscription->snapshotContext) {
        d_reporter.streamsActivated(*subscription, dataSets, operation);
    } else if (subscription->snapshotContext->makeAvailable()) {
        d_reporter.templateAvailable(*subscription, *dataSets.front()->connection);
        sendRecapRequests(dataSets);
    }
    review(subscription);
}

void SubscriptionEngine::deactivateDataSets(const SubscriptionInfo& subscription, std::span<const DataSetPtr> dataSets,
                                            OperationType operation) {
    if (!subscription.snapshotContext) {
        d_reporter.streamsDeactivated(subscription, dataSets, operation);
    } else if (subscription.snapshotContext->makePending()) {
        d_reporter.templatePending(subscription);
    }
}

// ---- The end

// What may find no memory comes first: so a call that has thrown can be repeated.
void SubscriptionEngine::endSubscription(const SubscriptionPtr& subscription, const SubscriptionFailure& failure) {
    if (subscription->hasEnded()) return;
    retire(subscription->dataSets);
    SubscriptionOutbox::Remains& remains = d_outbox.remains.emplace_back();
    d_context.correlationRegistry->release(subscription->correlationId);
    if (subscription->snapshotContext) {
        ZRK_LOG_TO(d_category, DEBUG) << "Snapshot subscription is terminated for status CID: "
                                      << CorrelationIdUtil::print(subscription->correlationId);
        failSnapshotRequests(subscription->snapshotContext->terminate(), failure);
        d_reporter.templateTerminated(*subscription, failure);
    } else {
        d_reporter.ended(*subscription, failure);
    }
    removeSubscription(subscription, &remains);
}

void SubscriptionEngine::removeSubscription(SubscriptionPtr subscription, SubscriptionOutbox::Remains* remains) {
    d_subscriptions.erase(subscription);
    subscription->state = SubscriptionInfo::TERMINATED;
    subscription->pendingResubscriptions.clear();
    subscription->dataSets.clear();
    *remains = {std::move(subscription->correlationId), std::move(subscription->identity),
                std::move(subscription->snapshotContext)};
}

void SubscriptionEngine::forget(const OwnedCorrelationId& id) {
    const auto found = d_subscriptions.find(id);
    if (found == d_subscriptions.end() || !(*found)->correlationId.isCopyOf(id)) return;
    retire((*found)->dataSets);
    removeSubscription(*found, &d_outbox.remains.emplace_back());
}

void SubscriptionEngine::terminateOnConnectionDown(const SubscriptionPtr& subscription) {
    endSubscription(subscription, {"Connection Down", "IO_ERROR"});
}

void SubscriptionEngine::cancelSubscription(const SubscriptionPtr& subscription) {
    ZRK_LOG_TO(d_category, DEBUG) << "Canceling subscription with topic: '" << subscription->topic()
                                  << "' and correlation id: " << CorrelationIdUtil::print(subscription->correlationId);
    const bool isTemplate = subscription->snapshotContext != nullptr;
    if (!isTemplate) d_reporter.noteCancelled(*subscription);
    SubscriptionFailure failure(isTemplate ? "Snapshot request template is canceled" : "Subscription canceled",
                                "CANCELED", 0);
    failure.isForSecureLog = false;
    endSubscription(subscription, failure);
}

}  // namespace Tarnwell
