// What all roads share: steps, requests, streams, and the end of a subscription.
#include "zrkapi_subscriptionengine.h"

#include <algorithm>
#include <unordered_set>

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "zrkapi_featureusage.h"

namespace Tarnwell {

SubscriptionEngine::SubscriptionEngine(const SessionContext& context, const SubscriptionManagerSettings& settings,
                                       std::shared_ptr<TickDeliveryContext> delivery,
                                       const qutl::CategoryHolder& category, Enter enter)
    : d_context(context),
      d_settings(settings),
      d_category(category),
      d_enter(std::move(enter)),
      d_selector(settings.serviceAvailabilityMap),
      d_reporter(context, std::move(delivery), category, &d_outbox.jobs),
      d_bundler(context.requestProvider, context.blobBufferFactory, makeResultCallbacks()) {}

SubscriptionOutbox SubscriptionEngine::finishStep() {
    sendCloses();
    while (!d_toReview.empty()) {
        const Subscriptions subscriptions = std::exchange(d_toReview, {});
        catchUpWithFailovers(subscriptions);
        sendQueuedResubscriptions(subscriptions, "openToResubscribePendingCb");
    }
    d_reporter.publish();
    if (d_requests.empty() && d_requests.bucket_count() > 1000) d_requests.rehash(0);  // after a long list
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
        result.push_back({subscription->requestInfo.topic, subscription->correlationId, subscription->state});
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

// ---- Requests

bool SubscriptionEngine::Request::isWanted() const {
    if (subscription->hasEnded()) return false;
    if (kind == Bundler::ROUTE || kind == Bundler::OPEN) return dataSet->isCurrent();
    if (operation == OperationType::RESUBSCRIBE) return true;
    if (attempt != subscription->attempt) return false;
    return kind == Bundler::SUBSCRIPTION ? subscription->isLegacy : *info.topic == subscription->topic();
}

SubscriptionEngine::Request SubscriptionEngine::makeRequest(Bundler::Kind kind, OperationType operation,
                                                            const SubscriptionPtr& subscription) {
    if (operation == OperationType::RESUBSCRIBE) {
        return {kind, operation, subscription, subscription->pendingResubscriptions.front()};
    }
    return {kind, operation, subscription, subscription->requestInfo, nullptr, ++subscription->attempt};
}

SubscriptionEngine::Request SubscriptionEngine::makeRequest(Bundler::Kind kind, OperationType operation,
                                                            const DataSetPtr& dataSet) {
    Request request{kind, operation, dataSet->subscription->shared_from_this(), dataSet->subscription->requestInfo,
                    dataSet};
    request.info.service = dataSet->service;
    return request;
}

void SubscriptionEngine::forEachGroup(Requests* requests, const std::function<void(Group, Bundler::BatchKey)>& send) {
    const auto compareGroups = [](const Request* a, const Request* b) {
        const auto keyOf = [](const Request* request) {
            return std::tuple(request->kind, request->operation, uintptr_t(request->info.service.get()),
                              uintptr_t(request->subscription->identity.get()), uintptr_t(request->choices.get()));
        };
        if (const auto order = keyOf(a) <=> keyOf(b); order != 0) return order;
        const SharedText &first = a->info.requestLabel, &second = b->info.requestLabel;
        return first == second ? std::strong_ordering::equal : *first <=> *second;
    };

    // Most lists are one group: so the groups are found first, and the long sort compares only texts.
    std::vector<Request*> sorted;
    sorted.reserve(requests->size());
    for (Request& request : *requests) sorted.push_back(&request);
    const auto isInEarlierGroup = [&](const Request* a, const Request* b) { return compareGroups(a, b) < 0; };
    if (!std::ranges::is_sorted(sorted, isInEarlierGroup)) std::ranges::stable_sort(sorted, isInEarlierGroup);

    std::vector<std::pair<std::string_view, Request*>> topics;
    for (auto begin = sorted.begin(); begin != sorted.end();) {
        const auto end = std::upper_bound(begin, sorted.end(), *begin, isInEarlierGroup);
        topics.clear();
        for (auto request = begin; request != end; ++request) topics.emplace_back(*(*request)->info.topic, *request);
        if (!std::ranges::is_sorted(topics)) std::ranges::sort(topics);  // equal ones by address: in their order
        std::ranges::transform(topics, begin, [](const auto& topic) { return topic.second; });

        const Request& first = **begin;
        send({begin, end},
             {NO_CONNECTION, first.subscription->identity, extractFeatureUsage(*first.info.requestLabel)});
        begin = end;
    }
}

void SubscriptionEngine::addToBundle(Request&& request, RequestContent content, Bundler::BatchKey* key) {
    key->connection = *request.connection;
    const int64_t id = d_bundler.add(request.kind, std::move(content), *key);
    d_requests.emplace(id, std::move(request));
}

std::optional<SubscriptionEngine::Request> SubscriptionEngine::takeRequest(int64_t id, const char* what,
                                                                           int severityIfUnknown) {
    if (auto node = d_requests.extract(id)) return std::move(node.mapped());
    ZRK_LOG_AT(d_category, severityIfUnknown) << "Received " << what << " for unknown result ID: " << id;
    return std::nullopt;
}

Bundler::ResultCallbacks SubscriptionEngine::makeResultCallbacks() const {
    const auto callback = [&]<class Result>(const char* name,
                                            void (SubscriptionEngine::*handle)(RequestResult::Type, Outcomes<Result>)) {
        return [enter = d_enter, name, handle](RequestResult::Type type, Outcomes<Result> outcomes) {
            enter(name, [&](SubscriptionEngine& engine) { (engine.*handle)(type, outcomes); });
        };
    };
    return {callback("handleSubscriptionResult", &SubscriptionEngine::handleSubscriptionResult),
            callback("handleResubscriptionResult", &SubscriptionEngine::handleResubscriptionResult),
            callback("handleDesubscriptionResult", &SubscriptionEngine::handleDesubscriptionResult),
            callback("handleResolveAndRouteResult", &SubscriptionEngine::handleResolveAndRouteResult),
            callback("handleOpenResult", &SubscriptionEngine::handleOpenResult),
            callback("handleRouteResult", &SubscriptionEngine::handleRouteResult)};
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
    d_streams.removeDataSet(dataSet);
    if (std::exchange(dataSet->isDelivered, false)) d_reporter.endDelivery(*dataSet);
    dataSet->stream.reset();
}

void SubscriptionEngine::closeStream(const ConnectionContext& connection, int64_t handle, CloseMethod method) {
    d_closes[{connection, method}].push_back(handle);
}

void SubscriptionEngine::closeDataSet(const DataSetPtr& dataSet, CloseMethod method) {
    if (dataSet->stream) closeStream(*dataSet->connection, dataSet->stream->handle, method);
    unregisterDataSet(dataSet);
}

void SubscriptionEngine::sendCloses() {
    for (auto& [where, handles] : std::exchange(d_closes, {})) {
        const ConnectionContext& connection = where.first;
        if (!d_context.platformProxy->isConnected(connection)) continue;

        // A handle that several data sets were given is closed with the last of them, and once.
        std::unordered_set<int64_t> seen;
        std::erase_if(handles, [&, isOnlyOne = handles.size() == 1](int64_t handle) {
            return d_streams.hasStreamHandle(handle, connection) || (!isOnlyOne && !seen.insert(handle).second);
        });
        if (handles.empty()) continue;

        if (where.second == AS_THE_SERVER_PREFERS && d_settings.pointOfPresenceIdMap->findId(connection)) {
            sendCloseRequests(std::move(handles), connection);
            continue;
        }
        Bundler::BatchKey key{connection};
        for (const int64_t handle : handles) {
            addToBundle({.kind = Bundler::DESUBSCRIPTION, .connection = connection}, {.handle = handle}, &key);
        }
        flushBundle();
    }
}

void SubscriptionEngine::sendCloseRequests(std::vector<int64_t> handles, const ConnectionContext& connection) {
    d_outbox.jobs.push_back([&context = d_context, &category = d_category, handles = std::move(handles), connection] {
        for (std::span<const int64_t> rest = handles; !rest.empty();) {
            const auto some = rest.first(std::min(rest.size(), RequestContentUtil::MAX_HANDLES));
            rest = rest.subspan(some.size());
            const apimsg::Close close{{some.begin(), some.end()}};
            ZRK_LOG_TO(category, DEBUG) << "Close request = " << qenat::printed(close);

            RequestPart packet;
            if (!RequestContentUtil::encode(&packet, apimsg::MessageType::CLOSE, close,
                                            context.blobBufferFactory.get())) {
                ZRK_LOG_TO(category, ERROR) << "Internal error: failed to encode close request";
                return;
            }
            if (context.platformProxy->sendMessageAsync(packet.header, packet.payload, connection) != 0) {
                ZRK_LOG_TO(category, WARN) << "Failed to send close request to connection: " << connection;
                return;
            }
        }
    });
}

void SubscriptionEngine::handleDesubscriptionResult(RequestResult::Type type,
                                                    Outcomes<apimsg::DesubscriptionResult> outcomes) {
    for (const auto& [id, result] : outcomes) {
        if (!takeRequest(id, "desubscription response")) continue;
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

void SubscriptionEngine::endSubscription(SubscriptionPtr subscription, const SubscriptionFailure& failure) {
    if (subscription->hasEnded()) return;
    d_subscriptions.erase(subscription);
    d_context.correlationRegistry->release(subscription->correlationId);

    if (subscription->snapshotContext) {
        ZRK_LOG_TO(d_category, DEBUG) << "Snapshot subscription is terminated for status CID: "
                                      << CorrelationIdUtil::print(subscription->correlationId);
        failSnapshotRequests(subscription->snapshotContext->terminate(), failure);
        d_reporter.templateTerminated(*subscription, failure);
    } else {
        d_reporter.ended(*subscription, failure);
    }

    subscription->state = SubscriptionInfo::TERMINATED;
    subscription->pendingResubscriptions.clear();
    retire(std::exchange(subscription->dataSets, {}));
    d_outbox.remains.push_back({std::move(subscription->correlationId), std::move(subscription->identity),
                                std::move(subscription->snapshotContext)});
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
