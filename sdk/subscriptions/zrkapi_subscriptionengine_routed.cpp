// The routed road: a topic is resolved to data sets, each of these is routed to a server, and opened there. What fails
// for a reason that another server may not have is tried again without the one that failed; when none is left, the
// request waits.
#include <algorithm>

#include "qenat_print.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {
namespace {

using enum OperationType;

bool isAmong(std::span<const std::string> ids, const std::string& id) {
    return std::ranges::find(ids, id) != ids.end();
}

// An outcome's selection. A result without one is as good as a final response that leaves the entry out.
template <int id, class Result>
const auto* selection(const Result* result) {
    return result && result->choice.selectionId() == id ? &result->choice.template get<id>() : nullptr;
}
RequestResult::Type whyMissing(RequestResult::Type type, const void* result) {
    return result ? RequestResult::FINAL_RESPONSE : type;
}

}  // namespace

// ---- Sending

SubscriptionEngine::EndpointChoices SubscriptionEngine::choicesOf(const Request& request) {
    if (request.choices) return *request.choices;
    const UserHandleImpl* const identity = request.subscription->identity.get();
    const ServiceImpl& service = *request.info.service;
    return {{identity, unsigned(service.subscriberResolutionServiceId.value_or(service.defaultServiceId))},
            {identity, unsigned(service.defaultServiceId)}};
}

void SubscriptionEngine::sendRoutableRequests(Requests requests) {
    forEachGroup(&requests, [&](Group group, Bundler::BatchKey key) { sendRoutableGroup(group, std::move(key)); });
}

void SubscriptionEngine::sendRoutableGroup(Group group, Bundler::BatchKey key) {
    const Request& first = *group.front();
    const auto choices = first.choices ? first.choices : std::make_shared<const EndpointChoices>(choicesOf(first));
    std::optional<ConnectionContext> connection = first.connection;
    std::vector<PointOfPresenceId> routeIds;
    if (first.isBound) {
        const auto id = d_settings.pointOfPresenceIdMap->findId(*connection);
        if (!id) return failSubscriptions(group, "No connection to send subscription request");
        routeIds = {*id};
    } else {
        const EndpointSelector::Selection routers = d_selector.select(choices->routers);
        const auto asked = first.kind == Bundler::ROUTE ? routers : d_selector.select(choices->resolver);
        if (asked.endpoints.empty() || (routers.endpoints.empty() && !routers.isMorePending)) {
            return addWaitingRequests(group);
        }
        connection = asked.endpoints.front().connection;
        routeIds = routers.routeIds();
    }

    const auto offered = std::make_shared<const RouterIds>(std::move(routeIds));
    for (Request* const request : group) {
        if (request->kind == Bundler::RESOLVE_AND_ROUTE && request->operation == SUBSCRIBE) {
            request->subscription->state = SubscriptionInfo::PENDING;
            request->subscription->connection = connection;
        }
        request->choices = choices;
        request->connection = connection;
        request->offered = offered;
        RequestContent content{.text = request->dataSet ? request->dataSet->sharedUts : request->info.topic,
                               .routerIds = offered};
        addToBundle(std::move(*request), std::move(content), &key);
    }
    ZRK_LOG_TO(d_category, DEBUG)
        << (LogMessage() << "Send routable request to ").addAttribute(LabelUtil::connectionContextLabel(*connection));
    flushBundle();
}

void SubscriptionEngine::addWaitingRequests(Group group) {
    ZRK_LOG_TO(d_category, DEBUG) << group.size() << " new request(s) now pending. Optype: "
                                  << qenat::toString(group.front()->operation)
                                  << " Service: " << group.front()->info.service->name.string();
    // Nothing may wake them for a long time, while the application subscribes and cancels.
    if (d_waitingRequests.size() > 2 * d_numWaitingWhenPruned) {
        std::erase_if(d_waitingRequests, [](const Request& request) { return !request.isWanted(); });
        d_numWaitingWhenPruned = d_waitingRequests.size();
    }
    for (Request* const request : group) d_waitingRequests.emplace_back(std::move(*request)).choices = nullptr;
}

void SubscriptionEngine::sendPendingRequests(std::optional<unsigned> serviceCode) {
    ZRK_LOG_TO(d_category, DEBUG) << "sendPendingRequests";
    const Ref<ServiceImpl> found =
        serviceCode ? d_settings.serviceManager->findServiceById(int(*serviceCode)) : nullptr;
    Requests woken;
    for (Request& request : std::exchange(d_waitingRequests, {})) {
        if (!request.isWanted()) continue;
        if (found && request.info.service != found && !request.info.service->ownsServiceId(int(*serviceCode))) {
            d_waitingRequests.push_back(std::move(request));
        } else if (request.subscription->terminateOnFailover) {
            ZRK_LOG_TO(d_category, DEBUG) << "Subscription terminated on failover (CID): "
                                          << CorrelationIdUtil::print(request.subscription->correlationId)
                                          << " request type: PendingRequest::RESOLVEANDROUTE";
            terminateOnConnectionDown(request.subscription);
        } else {
            woken.push_back(std::move(request));
        }
    }
    d_numWaitingWhenPruned = d_waitingRequests.size();
    forEachGroup(&woken, [&](Group group, Bundler::BatchKey key) {
        const bool isRoute = group.front()->kind == Bundler::ROUTE;
        ZRK_LOG_TO(d_category, DEBUG) << (isRoute ? "Resending routeRequest" : "Resending resolveAndRouteRequest");
        sendRoutableGroup(group, std::move(key));
    });
}

void SubscriptionEngine::sendOpenRequests(Requests requests) {
    std::erase_if(requests, [](const Request& request) { return !request.isWanted(); });
    forEachGroup(&requests, [&](Group group, Bundler::BatchKey key) {
        for (Request* const request : group) {
            request->kind = Bundler::OPEN;
            request->connection = request->dataSet->connection;
            RequestContent content{.text = request->dataSet->sharedUts,
                                   .disableSubscriptionData = request->subscription->snapshotContext != nullptr};
            addToBundle(std::move(*request), std::move(content), &key);
        }
        flushBundle();
    });
}

void SubscriptionEngine::sendAgain(Requests requests,
                                   const std::function<void(EndpointChoices*, const Request&)>& eliminate) {
    std::erase_if(requests, [](const Request& request) { return !request.isWanted(); });

    // Those that were sent together go on together.
    using Origin = std::tuple<std::shared_ptr<const EndpointChoices>, std::optional<ConnectionContext>,
                              const ServiceImpl*, const UserHandleImpl*>;
    std::map<Origin, std::shared_ptr<const EndpointChoices>> derived;
    for (Request& request : requests) {
        auto& choices = derived[{request.choices, request.connection, request.info.service.get(),
                                 request.subscription->identity.get()}];
        if (!choices) {
            EndpointChoices copy = choicesOf(request);
            eliminate(&copy, request);
            choices = std::make_shared<const EndpointChoices>(std::move(copy));
        }
        request.choices = choices;
        request.kind = request.dataSet ? Bundler::ROUTE : Bundler::RESOLVE_AND_ROUTE;
    }
    sendRoutableRequests(std::move(requests));
}

void SubscriptionEngine::send(FollowUps* followUps) {
    sendAgain(std::move(followUps->withoutDomain), [&](EndpointChoices* choices, const Request& request) {
        d_selector.eliminateDomain(&choices->routers, *request.connection);
    });
    sendAgain(std::move(followUps->asBefore), [](EndpointChoices*, const Request&) {});
    sendAgain(std::move(followUps->withoutGoneRouters), [&](EndpointChoices* choices, const Request& request) {
        for (const PointOfPresenceId& id : request.offered->inOrder) {
            if (!d_settings.pointOfPresenceIdMap->findConnection(id)) d_selector.eliminateRouter(&choices->routers, id);
        }
    });
    sendAgain(std::move(followUps->withoutEndpoint), [&](EndpointChoices* choices, const Request& request) {
        d_selector.eliminateConnection(&choices->resolver, *request.connection);
        d_selector.eliminateConnection(&choices->routers, *request.connection);
    });
    sendAgain(std::move(followUps->withoutResolver), [&](EndpointChoices* choices, const Request& request) {
        d_selector.eliminateConnection(&choices->resolver, *request.connection);
    });
    sendOpenRequests(std::move(followUps->opens));
}

// ---- Routes, and failures

std::optional<ConnectionContext> SubscriptionEngine::selectDataSetConnection(
    const DataSetInfo& dataSet, const std::optional<apimsg::RouteSuccess>& route,
    std::span<const std::string> reachable, const EndpointChoice* choice) const {
    const auto about = [&] { return " Topic: " + dataSet.subscription->topic() + " Dataset UTS: " + dataSet.uts(); };
    if (!route || !route->route) {
        ZRK_LOG_TO(d_category, DEBUG) << "DataSet contains empty route." << about();
        return std::nullopt;
    }
    const std::string& router = route->route->routerId;
    if (!isAmong(reachable, router)) {
        ZRK_LOG_TO(d_category, WARN) << "Suggested DataSet route is not in connectivity. Suggested routedId: " << router
                                     << about();
    }
    auto connection = d_settings.pointOfPresenceIdMap->findConnection(router);
    // An instance that has left its cluster isn't in that map any more, but may be the only one to choose.
    if (!connection && choice) connection = d_selector.findConnection(*choice, router);
    ZRK_LOG_TO(d_category, DEBUG) << (connection ? "DataSet will be opened on " + connection->name()
                                                 : "Suggested DataSet route is disconnected.")
                                  << " Suggested routedId: " << router << about();
    return connection;
}

bool SubscriptionEngine::hasMoreToOffer(const Request& request) const {
    return std::ranges::any_of(d_selector.select(request.choices->routers).endpoints, [&](const EndpointKey& endpoint) {
        return !isAmong(request.offered->inOrder, endpoint.id);
    });
}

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

void SubscriptionEngine::failSubscriptions(Group group, const SubscriptionFailure& failure) {
    for (const Request* const request : group) failRequest(*request, failure);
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
        std::optional<Request> request = takeRequest(id, "resolve and route response", qutl::Severity::DEBUG);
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
    send(&followUps);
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
        dataSet->connection =
            selectDataSetConnection(*dataSet, stream.routeResult, request.offered->inOrder, &request.choices->routers);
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
        Requests& next = dataSets[i]->connection                              ? followUps->opens
                         : (route && route->route) || hasMoreToOffer(request) ? followUps->asBefore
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
        std::optional<Request> request = takeRequest(id, "route response");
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
    send(&followUps);
}

void SubscriptionEngine::applyRoute(Request request, const apimsg::RouteSuccess& route, FollowUps* followUps) {
    DataSetInfo& dataSet = *request.dataSet;
    const bool wasOffered = route.route && isAmong(request.offered->inOrder, route.route->routerId);
    auto connection = selectDataSetConnection(dataSet, route, request.offered->inOrder, &request.choices->routers);

    // A server that insists on a router which can't serve would be asked again without end.
    if (connection && !wasOffered && isServiceDown(*dataSet.service, *connection)) connection.reset();
    if (!connection) {
        Requests& next = wasOffered                ? followUps->withoutGoneRouters
                         : hasMoreToOffer(request) ? followUps->asBefore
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
        std::optional<Request> request = takeRequest(id, "open result");
        if (!request) continue;

        const apimsg::Opened* const stream = selection<Choice::opened>(result);
        const bool isWanted = request->isWanted();
        if (stream && isWanted && !isServiceDown(*request->info.service, *request->connection)) {
            replaced[request->operation].add(takeOver(request->dataSet));
            registerDataSet(request->dataSet, {stream->streamId, stream->streamHandle});
            opened[request->operation].add(request->dataSet);
            continue;
        }
        if (stream) closeStream(*request->connection, stream->streamHandle);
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
    send(&followUps);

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
