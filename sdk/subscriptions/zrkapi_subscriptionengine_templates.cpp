// Snapshot request templates: subscriptions whose streams carry only the recaps that are asked for.
#include <algorithm>

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_requestcontentutil.h"
#include "zrkapi_snapshotresponseeventimpl.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {

int SubscriptionEngine::subscribeSnapshot(const std::string& subscription, const Ref<UserHandleImpl>& identity,
                                          const std::shared_ptr<SnapshotContext>& context) {
    ZRK_LOG_TO(d_category, DEBUG) << "Start snapshot subscription: '" << subscription << "' for correlation id: "
                                  << CorrelationIdUtil::print(context->statusCorrelationId());
    if (!hasSubscriptionManagementEndpoints()) {
        ZRK_LOG_TO(d_category, WARN)
            << "Subscription management endpoints are required for snapshot request templates but none are available";
        return fail(ZRKAPI_ERROR_UNSUPPORTED_OPERATION, "No subscription management endpoints for snapshot");
    }

    // The list checks the string. It would take a hold of its own on the id, so it gets that only afterwards.
    SubscriptionListImpl list;
    if (const int rc = list.add(subscription.c_str(), CorrelationIdUtil::fromInteger(0))) return rc;
    list.entries.front().id = context->statusCorrelationId();
    return subscribeImpl(list, identity, "", std::nullopt, context);
}

// ---- Asking for recaps

int SubscriptionEngine::requestRecap(const OwnedCorrelationId& id) {
    const auto label = LabelUtil::correlationIdLabel(id);
    ZRK_LOG_TO(d_category, TRACE) << (LogMessage() << "requestRecapWhileLocked: ").addAttribute(label);
    const SubscriptionInfo* const subscription = findSubscription(id);
    if (!subscription || !subscription->correlationId.isCopyOf(id)) {
        ZRK_LOG_TO(d_category, WARN) << (LogMessage() << "Failed to send recap request:  Cannot find subscription "
                                                         "associated with correlation id: ")
                                            .addAttribute(label);
        return -1;
    }
    sendRecapRequests(subscription->dataSets);
    return 0;
}

void SubscriptionEngine::sendRecapRequests(std::span<const DataSetPtr> dataSets) {
    for (const DataSetPtr& dataSet : dataSets) {
        if (!dataSet->stream) continue;
        RequestProvider::ResponseCallback callback =
            [enter = d_enter, dataSet, subscription = dataSet->subscription->shared_from_this()](
                RequestResult::Type type, const apimsg::MessageProlog& header, const qenbb::Blob& payload) {
                enter("recapRequestCb", [&](SubscriptionEngine& engine) {
                    if (engine.isRecapRefused(type, header, payload))
                        engine.failWaitingRequests(subscription, *dataSet);
                });
            };
        d_outbox.jobs.push_back([&context = d_context, &category = d_category, handle = dataSet->stream->handle,
                                 connection = *dataSet->connection, callback = std::move(callback)] {
            const auto make = [&](RequestPart* packet) {
                const apimsg::RecapRequest request{{{handle, {}}}};
                ZRK_LOG_TO(category, TRACE) << "Encoding and sending RecapRequest: " << qenat::printed(request)
                                            << " to context: " << connection;
                if (RequestContentUtil::encode(packet, apimsg::MessageType::RECAP_REQUEST, request,
                                               context.blobBufferFactory.get())) {
                    return true;
                }
                ZRK_LOG_TO(category, WARN) << "Failed to encode recap request for stream handle: " << handle;
                return false;
            };
            if (RequestContentUtil::send(context.requestProvider.get(), make, callback, {.connection = connection}) !=
                0) {
                ZRK_LOG_TO(category, WARN)
                    << "Failed to send recap request for stream handle: " << handle << " to connection: " << connection;
            }
        });
    }
}

// Not by a lost connection: the template asks again when it is available again.
bool SubscriptionEngine::isRecapRefused(RequestResult::Type type, const apimsg::MessageProlog& header,
                                        const qenbb::Blob& payload) const {
    if (type <= RequestResult::PARTIAL_RESPONSE) {
        apimsg::RecapResponse response;
        if (!RequestContentUtil::decode(&response, header, payload)) {
            ZRK_LOG_TO(d_category, ERROR) << "Failed to decode recap response";
            return true;
        }
        ZRK_LOG_TO(d_category, TRACE) << "RecapResponse " << qenat::printed(response);
        const auto isSuccess = [](const apimsg::RecapResult& result) { return result.resultCode.result.value() == 0; };
        if (std::ranges::all_of(response.recapResults, isSuccess)) return false;
    }
    ZRK_LOG_TO(d_category, ERROR) << "Recap request error response";
    return type != RequestResult::IO_ERROR;
}

void SubscriptionEngine::failWaitingRequests(const SubscriptionPtr& subscription, const DataSetInfo& refused) {
    SnapshotContext* const context = subscription->snapshotContext.get();
    if (!context || !refused.stream || context->state() != SnapshotContext::AVAILABLE) return;
    failSnapshotRequests(context->takeWaitingRequests(), "Recap request error response");
    if (context->isIdle()) cancel({&context->statusCorrelationId(), 1});
}

// ---- Answering requests

bool SubscriptionEngine::processRecaps(const apimsg::SubscriptionDataPayload& payload,
                                       const ConnectionContext& connection) {
    bool isForOthers = false;
    DataSets templates;  // answering may end one, which changes the table
    for (apimsg::SubscriptionDataMsgIterator ticks(payload.bytes()); ticks.nextEvent();) {
        if (!ticks.event().isRecapTick()) continue;
        templates.clear();
        for (const DataSetPtr& dataSet : d_streams.findByStreamId({ticks.event().streamId(), connection})) {
            dataSet->isDelivered ? void(isForOthers = true) : templates.push_back(dataSet);
        }
        for (const DataSetPtr& dataSet : templates) {
            if (dataSet->stream) processSnapshotRecapTick(*dataSet, payload, ticks.event());
        }
    }
    return isForOthers;
}

void SubscriptionEngine::processSnapshotRecapTick(const DataSetInfo& dataSet,
                                                  const apimsg::SubscriptionDataPayload& payload,
                                                  const apimsg::SubscriptionDataEvent& tick) {
    const SubscriptionPtr subscription = dataSet.subscription->shared_from_this();
    const auto about = [&] {
        return " recap tick for snapshot with topic: " + subscription->topic() +
               " and status cid: " + CorrelationIdUtil::print(subscription->correlationId);
    };
    ZRK_LOG_TO(d_category, DEBUG) << "Processing" << about();
    ZRK_LOG_TO(d_category, DEBUG) << "eventSubType = " << tick.eventSubType();
    if (tick.isRecapComplete()) ZRK_LOG_TO(d_category, DEBUG) << "Recap is completed";

    const bool isFirstFragment = tick.eventSubType() <= apimsg::SubscriptionDataEvent::FRAGMENT_START;
    SnapshotContext::Requests ids = subscription->snapshotContext->answer(isFirstFragment, tick.isRecapComplete());
    ZRK_LOG_TO(d_category, DEBUG) << "Found " << ids.size() << " outstanding requests";
    for (const OwnedCorrelationId& id : ids) {
        d_context.statusPublisher(make<SnapshotResponseEventImpl>(payload, tick, id, dataSet.service));
        ZRK_LOG_TO(d_category, DEBUG) << "Published snapshot response for request CID: "
                                      << CorrelationIdUtil::print(id);
    }
    letGo(std::move(ids));

    if (!subscription->snapshotContext->isIdle()) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Canceling snapshot since there are no more requests. Finished processing"
                                  << about() << " outstanding requests";
    cancel({&subscription->snapshotContext->statusCorrelationId(), 1});
}

void SubscriptionEngine::failSnapshotRequests(SnapshotContext::Requests ids, const SubscriptionFailure& failure) {
    d_reporter.requestsFailed(ids, failure);
    letGo(std::move(ids));
}

void SubscriptionEngine::letGo(SnapshotContext::Requests ids) {
    for (OwnedCorrelationId& id : ids) d_outbox.remains.push_back({std::move(id)});
}

}  // namespace Tarnwell
