// The routed road: a topic is resolved to data sets, each of these is routed to a server, and opened there. What fails
// for a reason that another server may not have is tried again without the one that failed; when none is left, the
// request waits.
#include <algorithm>

#include "qenat_print.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {
namespace {

using enum OperationType;

// An outcome's selection. A result without one is as good as a final response that leaves the entry out.
template <int id, class Result>
const auto* selection(const Result* result) {
    return result && result->choice.selectionId() == id ? &result->choice.template get<id>() : nullptr;
}
RequestResult::Type whyMissing(RequestResult::Type type, const void* result) {
    return result ? RequestResult::FINAL_RESPONSE : type;
}

}  // namespace

// ---- Failures

void SubscriptionEngine::failRequest(const Request& request, const SubscriptionFailure& failure) {
    if (request.operation == REROUTE) {
        const OngoingUpdate* const update = request.dataSet->origin.lock().get();
        endUpdate(
            request.subscription, [&](const DataSetInfo& dataSet) { return dataSet.update.get() == update; }, failure);
    } else if (request.operation == RESUBSCRIBE && !request.dataSet) {
        failResubscription(request.subscription, failure);
    } else {
        endSubscription(request.subscription, failure);
    }
}

// The data sets stay on their streams. If one has lost that meanwhile, nothing will give it another.
void SubscriptionEngine::endUpdate(const SubscriptionPtr& subscription,
                                   const std::function<bool(const DataSetInfo&)>& isMeant,
                                   const SubscriptionFailure& failure) {
    for (const DataSetPtr& dataSet : subscription->dataSets) {
        if (!dataSet->update || !isMeant(*dataSet)) continue;
        if (!dataSet->stream) return endSubscription(subscription, failure);
        dataSet->update = nullptr;
    }
    d_toReview.push_back(subscription);
}

// ---- Resolutions

void SubscriptionEngine::handleResolveAndRouteResult(RequestResult::Type type,
                                                     Outcomes<apimsg::ResolveAndRouteResult> outcomes) {
    using Choice = apimsg::ResolveAndRouteResultChoice;
    FollowUps followUps;
    followUps.opens.reserve(outcomes.size());
    for (const auto& [id, result] : outcomes) {
        std::optional<Request> request = d_requests.take(id, "resolve and route response", qutl::Severity::DEBUG);
        if (!request || !request->isWanted()) continue;

        const RequestResult::Type why = whyMissing(type, result);
        if (const apimsg::TopicRouting* const routing = selection<Choice::topicRouting>(result)) {
            applyResolution(*request, *routing, &followUps);
        } else if (const apimsg::Error* const error = selection<Choice::error>(result)) {
            ZRK_LOG_TO(d_category, WARN) << "Resolution failed. Topic: " << *request->info.topic;
            failRequest(*request, *error);
        } else if (why == RequestResult::TIMEOUT) {
            ZRK_LOG_TO(d_category, DEBUG) << "TIMEOUT encountered for ResolveAndRouteRequest";
            request->mayTryAgain() ? followUps.withoutResolver.push_back(std::move(*request))
                                   : failRequest(*request, "TIMEOUT");
        } else if (why == RequestResult::IO_ERROR || why == RequestResult::ERROR_COMM) {
            ZRK_LOG_TO(d_category, DEBUG) << "Recoverable error encountered for ResolveAndRouteRequest: " << why;
            request->mayTryAgain() ? followUps.withoutEndpoint.push_back(std::move(*request))
                                   : failRequest(*request, "IO_ERROR/ERROR_COMM");
        } else {
            constexpr const char* text = "Unrecoverable error encountered for ResolveAndRouteRequest: ";
            ZRK_LOG_TO(d_category, WARN) << text << why;
            failRequest(*request, text);
        }
    }

    const auto log = [&](const Requests& requests, const char* text) {
        if (!requests.empty()) ZRK_LOG_TO(d_category, DEBUG) << text;
    };
    log(followUps.withoutDomain, "Re-routing data sets after eliminating domain");
    log(followUps.asBefore, "Re-routing data sets without elimination");
    log(followUps.withoutEndpoint, "Retrying ResolveAndRoute request with elimination");
    log(followUps.withoutResolver, "Retrying ResolveAndRoute request with only send handle elimination");
    d_requests.send(&followUps);
}

void SubscriptionEngine::applyResolution(const Request& request, const apimsg::TopicRouting& routing,
                                         FollowUps* followUps) {
    const SubscriptionPtr& subscription = request.subscription;
    const OngoingUpdateType updateType = updateTypeFor(request.operation);
    DataSets replaced;
    for (const DataSetPtr& dataSet : subscription->dataSets) {
        if (mayStartUpdate(dataSet->updateType(), updateType)) {
            replaced.push_back(dataSet);
        } else {
            ZRK_LOG_TO(d_category, DEBUG) << "Ignore ResolveAndRoute response for DataSet (UTS: " << dataSet->uts()
                                          << ").Current ongoing operation: " << qenat::toString(dataSet->updateType());
        }
    }
    if (request.operation == RERESOLVE && replaced.empty()) return;
    if (routing.routedStreamList.empty()) return applyEmptyResolution(request, routing);

    DataSets dataSets;
    for (const apimsg::RoutedStream& stream : routing.routedStreamList) {
        const auto dataSet =
            std::make_shared<DataSetInfo>(subscription.get(), request.info, stream.dataSet.uts.value());
        dataSet->connection = d_requests.findConnection(*dataSet, stream.routeResult, request.offered->inOrder,
                                                        &request.choices->routers);
        if (!dataSet->connection && !request.mayTryAgain()) return failRequest(request, "Empty route");
        dataSets.push_back(dataSet);
    }

    if (replaced.empty()) {
        std::ranges::for_each(dataSets, takeIntoUse);
    } else {
        startUpdate(replaced, updateType, dataSets);
    }
    start(request, dataSets, routing);

    for (size_t i = 0; i < dataSets.size(); ++i) {
        const auto& route = routing.routedStreamList[i].routeResult;
        Requests& next = dataSets[i]->connection                                         ? followUps->opens
                         : (route && route->route) || d_requests.hasMoreToOffer(request) ? followUps->asBefore
                                                                                         : followUps->withoutDomain;
        Request& followUp = next.emplace_back(request);
        followUp.kind = dataSets[i]->connection ? Bundler::OPEN : Bundler::ROUTE;
        followUp.dataSet = dataSets[i];
    }
}

void SubscriptionEngine::applyEmptyResolution(const Request& request, const apimsg::TopicRouting& routing) {
    const SubscriptionPtr& subscription = request.subscription;
    if (request.operation == RERESOLVE) {
        return endUpdate(
            subscription, [](const DataSetInfo& dataSet) { return dataSet.updateType() == OngoingUpdateType::NONE; },
            "Empty route");
    }
    if (subscription->snapshotContext) return endSubscription(subscription, "Empty route");

    start(request, {}, routing);
    const DataSets former = std::exchange(subscription->dataSets, {});
    retire(former);
    deactivateDataSets(*subscription, former, request.operation);
}

void SubscriptionEngine::start(const Request& request, std::span<const DataSetPtr> dataSets,
                               const apimsg::TopicRouting& routing) {
    SubscriptionInfo& subscription = *request.subscription;
    subscription.state = SubscriptionInfo::SUBSCRIBED;
    if (request.operation == RERESOLVE) return;
    subscription.isLegacy = false;
    if (request.operation == RESUBSCRIBE) acceptResubscription(&subscription);
    d_reporter.started(subscription, {.operation = request.operation,
                                      .receivedFrom = *request.connection,
                                      .dataSets = dataSets,
                                      .notes = &routing.resolutionNoteList});
    review(request.subscription);
}

// ---- Routes

void SubscriptionEngine::handleRouteResult(RequestResult::Type type, Outcomes<apimsg::RouteResult> outcomes) {
    using Choice = apimsg::RouteResultChoice;
    FollowUps followUps;
    for (const auto& [id, result] : outcomes) {
        std::optional<Request> request = d_requests.take(id, "route response");
        if (!request || !request->isWanted()) continue;

        const RequestResult::Type why = whyMissing(type, result);
        if (const apimsg::RouteSuccess* const route = selection<Choice::routeResult>(result)) {
            applyRoute(std::move(*request), *route, &followUps);
        } else if (selection<Choice::error>(result)) {
            followUps.withoutDomain.push_back(std::move(*request));
        } else if (why == RequestResult::TIMEOUT || why == RequestResult::IO_ERROR ||
                   why == RequestResult::ERROR_COMM) {
            followUps.withoutEndpoint.push_back(std::move(*request));
        } else {
            failRequest(*request, "Unrecoverable error encountered for RouteRequest");
        }
    }

    const auto log = [&](const Requests& requests, const char* what) {
        if (requests.empty()) return;
        ZRK_LOG_TO(d_category, DEBUG) << "Re-routing data sets after eliminating " << what
                                      << " Service code: " << requests.front().dataSet->serviceCode()
                                      << " Ctx: " << *requests.front().connection;
    };
    log(followUps.withoutDomain, "domain.");
    for (const Requests* requests : {&followUps.asBefore, &followUps.withoutGoneRouters, &followUps.withoutEndpoint}) {
        log(*requests, "end point");
    }
    d_requests.send(&followUps);
}

void SubscriptionEngine::applyRoute(Request request, const apimsg::RouteSuccess& route, FollowUps* followUps) {
    DataSetInfo& dataSet = *request.dataSet;
    const bool wasOffered = route.route && request.hasOffered(route.route->routerId);
    auto connection = d_requests.findConnection(dataSet, route, request.offered->inOrder, &request.choices->routers);

    // A server that insists on a router which can't serve would be asked again without end.
    if (connection && !wasOffered && isServiceDown(*dataSet.service, *connection)) connection.reset();
    if (!connection) {
        Requests& next = wasOffered                           ? followUps->withoutGoneRouters
                         : d_requests.hasMoreToOffer(request) ? followUps->asBefore
                                                              : followUps->withoutDomain;
        return next.push_back(std::move(request));
    }

    if (request.operation == REROUTE) {
        const OngoingUpdate* const update = dataSet.origin.lock().get();
        for (const DataSetPtr& replaced : request.subscription->dataSets) {
            if (replaced->update.get() != update || !replaced->hasStreamOn(*connection)) continue;
            replaced->update = nullptr;  // it is there already
            return d_toReview.push_back(request.subscription);
        }
    }
    dataSet.connection = connection;
    followUps->opens.push_back(std::move(request));
}

// ---- Streams

void SubscriptionEngine::handleOpenResult(RequestResult::Type type, Outcomes<apimsg::OpenResult> outcomes) {
    using Choice = apimsg::OpenResultChoice;
    FollowUps followUps;
    std::map<OperationType, DataSetGroups> replaced, opened;
    for (const auto& [id, result] : outcomes) {
        std::optional<Request> request = d_requests.take(id, "open result");
        if (!request) continue;

        const apimsg::Opened* const stream = selection<Choice::opened>(result);
        const bool isWanted = request->isWanted();
        if (stream && isWanted && !isServiceDown(*request->info.service, *request->connection)) {
            replaced[request->operation].add(takeOver(request->dataSet));
            registerDataSet(request->dataSet, {stream->streamId, stream->streamHandle});
            opened[request->operation].add(request->dataSet);
            continue;
        }
        if (stream) d_requests.close(*request->connection, stream->streamHandle);
        if (!isWanted) continue;

        if (stream) {
            routeAgainOrFail(std::move(*request), &followUps.asBefore,
                             "ROUTE_DOWN before OpenRequest for terminateOnFailover subscription.");
        } else if (const apimsg::Error* const error = selection<Choice::error>(result)) {
            failRequest(*request, *error);
        } else {
            if (result) ZRK_LOG_TO(d_category, DEBUG) << "Unknown choice in OpenResponse";
            handleMissingOpenResult(whyMissing(type, result), std::move(*request), &followUps);
        }
    }
    d_requests.send(&followUps);

    for (const auto& [operation, groups] : replaced) {
        for (const auto& [subscription, dataSets] : groups) {
            if (!subscription->hasEnded()) deactivateDataSets(*subscription, dataSets, operation);
        }
    }
    for (const auto& [operation, groups] : opened) {
        for (const auto& [subscription, dataSets] : groups) {
            if (!subscription->hasEnded()) activateDataSets(subscription, dataSets, operation);
        }
    }
}

void SubscriptionEngine::handleMissingOpenResult(RequestResult::Type type, Request request, FollowUps* followUps) {
    const std::string &topic = request.subscription->topic(), &uts = request.dataSet->uts();
    if (type == RequestResult::TIMEOUT || type == RequestResult::IO_ERROR) {
        ZRK_LOG_TO(d_category, DEBUG) << "Recoverable error (" << type
                                      << ") encountered for Open response for topic: " << topic
                                      << " and dataset UTS: " << uts;
        return routeAgainOrFail(std::move(request), &followUps->withoutEndpoint,
                                "IO_ERROR or TIMEOUT for terminateOnFailover subscription.");
    }
    constexpr const char* text = "Unrecoverable error encountered for OpenRequest.";
    ZRK_LOG_TO(d_category, WARN) << text << " Status: " << type << " Topic: " << topic << " Dataset UTS: " << uts;
    failRequest(request, text);
}

void SubscriptionEngine::routeAgainOrFail(Request request, Requests* routes, const char* failure) {
    if (request.subscription->terminateOnFailover) {
        ZRK_LOG_TO(d_category, DEBUG) << failure;
        return failRequest(request, failure);
    }
    request.isBound = false;
    routes->push_back(std::move(request));
}

DataSets SubscriptionEngine::takeOver(const DataSetPtr& successor) {
    const std::shared_ptr<OngoingUpdate> update = successor->origin.lock();
    if (!update) return {};

    SubscriptionInfo& subscription = *successor->subscription;
    DataSets replaced;
    std::erase_if(subscription.dataSets, [&](const DataSetPtr& dataSet) {
        if (dataSet->update == update) replaced.push_back(dataSet);
        return dataSet->update == update;
    });
    retire(replaced);
    std::ranges::for_each(update->successors, takeIntoUse);
    subscription.isLegacy = false;
    return replaced;
}

void SubscriptionEngine::startUpdate(std::span<const DataSetPtr> replaced, OngoingUpdateType type,
                                     const DataSets& successors) {
    const auto update = std::make_shared<OngoingUpdate>(OngoingUpdate{type, successors});
    for (const DataSetPtr& dataSet : replaced) dataSet->update = update;
    for (const DataSetPtr& dataSet : successors) dataSet->origin = update;
}

}  // namespace Tarnwell
