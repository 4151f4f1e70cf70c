/*
 * Sends the requests of subscriptions and follows each one until its answer is taken or it is no
 * longer wanted. There are two roads: the legacy one goes straight to the connection of a service,
 * the routed one to an endpoint that the selector picks. Lists are cut into groups that can share
 * a batch, each request is noted in d_underWay under its bundler id, and the sending itself
 * becomes a job in the owner's list. An answer takes the request out again by that id, and may
 * bring it back through send() with fewer endpoints to choose from. Requests that find no
 * addressee are parked in d_waiting or d_unroutable. Streams to be closed are gathered separately
 * until sendCloses().
 */
#include "zrkapi_subscriptionrequests.h"

#include <algorithm>
#include <unordered_set>

#include "apimsg_vocabulary.h"
#include "qenat_print.h"
#include "zrkapi_featureusage.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_requestcontentutil.h"

namespace Tarnwell {

using enum OperationType;

SubscriptionRequests::SubscriptionRequests(const SessionContext& context, const SubscriptionManagerSettings& settings,
                                           const StreamTable& streams, const qutl::CategoryHolder& category,
                                           Bundler::ResultCallbacks callbacks, std::list<std::function<void()>>* jobs,
                                           std::function<bool()> planRetry)
    : d_context(context),
      d_settings(settings),
      d_streams(streams),
      d_category(category),
      d_jobs(*jobs),
      d_planRetry(std::move(planRetry)),
      d_selector(settings.serviceAvailabilityMap),
      d_bundler(context.requestProvider, context.blobBufferFactory, std::move(callbacks)) {}

// ---- One request

SubscriptionRequests::Request::Request(Bundler::Kind kind, OperationType operation, const SubscriptionPtr& subscription)
    : kind(kind),
      operation(operation),
      subscription(subscription),
      info(operation == RESUBSCRIBE ? subscription->pendingResubscriptions.front() : subscription->requestInfo),
      attempt(operation == RESUBSCRIBE ? 0 : ++subscription->attempt) {}

// For a request about one data set rather than the whole subscription. It leaves the
// subscription's attempt count alone, because isWanted() judges routes and opens by the data set.
SubscriptionRequests::Request::Request(Bundler::Kind kind, OperationType operation, const DataSetPtr& dataSet)
    : kind(kind),
      operation(operation),
      subscription(dataSet->subscription->shared_from_this()),
      info(subscription->requestInfo),
      dataSet(dataSet) {
    // Grouping and the choice of endpoints go by info.service, so it must be the service of this
    // data set, which may differ from that of the subscription's request.
    info.service = dataSet->service;
}

// Decides whether a request still matters, and is asked before requests are sent again or kept
// waiting. What has been overtaken is dropped there, so nobody has to search the lists when a
// subscription changes.
bool SubscriptionRequests::Request::isWanted() const {
    if (subscription->hasEnded()) return false;
    if (kind == Bundler::ROUTE || kind == Bundler::OPEN) return dataSet->isCurrent();
    if (operation == RESUBSCRIBE) return true;
    // Each new request for the whole subscription raises its counter and remembers the value. Once
    // attempt 2 has been made, the request of attempt 1 no longer matches and is unwanted.
    if (attempt != subscription->attempt) return false;
    // A legacy request counts only while the subscription is on the legacy road. A routed one
    // counts only while the topic is still the one it asked about, which a resubscription may have
    // changed.
    return kind == Bundler::SUBSCRIPTION ? subscription->isLegacy : *info.topic == subscription->topic();
}

bool SubscriptionRequests::Request::hasOffered(const PointOfPresenceId& router) const {
    // The offered list is set when the request is sent on the routed road, so this may be asked
    // only of requests that have been there.
    return std::ranges::find(offered->inOrder, router) != offered->inOrder.end();
}

// ---- Many requests

void SubscriptionRequests::forEachGroup(Requests* requests, const std::function<void(Group, Bundler::BatchKey)>& send) {
    // A group has the same kind, operation, service, identity, choices and label, and reaches
    // send() sorted by topic. Only pointers are sorted; the requests stay where they are, so the
    // list must not grow or shrink while send() runs, though it may move single requests out.
    const auto compareGroups = [](const Request* a, const Request* b) {
        const auto keyOf = [](const Request* request) {
            return std::tuple(request->kind, request->operation, uintptr_t(request->info.service.get()),
                              uintptr_t(request->subscription->identity.get()), uintptr_t(request->choices.get()));
        };
        // These parts are compared by address: which group comes first has no meaning, only that
        // equal ones end up side by side. Choices with equal content in two objects therefore make
        // two groups.
        if (const auto order = keyOf(a) <=> keyOf(b); order != 0) return order;
        // Labels are the exception and are compared by text. The pointers come first merely to
        // save the comparison when both share one text.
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
        // Writes the sorted pointers back to the group's own place, so that the range handed to
        // send() is in topic order.
        std::ranges::transform(topics, begin, [](const auto& topic) { return topic.second; });

        const Request& first = **begin;
        // The connection is still open here and is set by addToBundle() for each request. The
        // feature usage is read from the first label only, since the whole group has the same one.
        send({begin, end},
             {NO_CONNECTION, first.subscription->identity, extractFeatureUsage(*first.info.requestLabel)});
        begin = end;
    }
}

void SubscriptionRequests::addToBundle(Request&& request, RequestContent content, Bundler::BatchKey* key) {
    // The connection must have been set by now. Kind is copied because the request is moved away
    // before add() needs it.
    key->connection = *request.connection;
    const Bundler::Kind kind = request.kind;
    // nextId() is the id that the following add() will use, so nothing else may be added to the
    // bundler between these two lines.
    d_underWay.insert_or_assign(d_bundler.nextId(), std::move(request));  // before anything can leave unnoted
    d_bundler.add(kind, std::move(content), *key);
}

void SubscriptionRequests::flushBundle() {
    std::list<std::function<void()>> job(1);  // its place comes first, so that no request is lost for lack of memory
    // The flush yields the sending as a job for the owner to run. Splicing afterwards only relinks
    // the node and allocates nothing, so a job once made is sure to reach the list.
    job.front() = d_bundler.flush();
    d_jobs.splice(d_jobs.end(), job);
}

std::optional<SubscriptionRequests::Request> SubscriptionRequests::take(int64_t id, const char* what,
                                                                        int severityIfUnknown) {
    // Taking removes the entry, so a second answer with the same id finds nothing. That can also
    // happen to requests withdrawn by leaveResolver(), which is why the caller chooses the
    // severity.
    if (auto node = d_underWay.extract(id)) return std::move(node.mapped());
    ZRK_LOG_AT(d_category, severityIfUnknown) << "Received " << what << " for unknown result ID: " << id;
    return std::nullopt;
}

void SubscriptionRequests::releaseRoom() {
    // A hash table keeps its buckets when its entries go. After a peak of 50000 requests the empty
    // table would hold on to the room for them; rehash(0) gives it back. With 1000 buckets or
    // fewer it isn't worth the work.
    if (d_underWay.empty() && d_underWay.bucket_count() > 1000) d_underWay.rehash(0);
}

void SubscriptionRequests::noteSent(const Request& request) {
    const Ref<ServiceImpl>& service = request.info.service;
    if (!service->secureLogger) return;
    // One text is gathered per service, so two topics of one service give a heading and two lines
    // in one log entry. It reads the request, and so must come before addToBundle() moves it away.
    auto sent = std::ranges::find(d_sent, service, &decltype(d_sent)::value_type::first);
    if (sent == d_sent.end()) sent = d_sent.emplace(sent, service, "subscription(s) sent:\n");
    sent->second += "Correlation ID: " + CorrelationIdUtil::print(request.subscription->correlationId) + ' ' +
                    *request.info.topic + '\n';
}

void SubscriptionRequests::logSent() {
    // The list is emptied first, so the next round starts with new headings. Each service gets one
    // job.
    for (auto& [service, text] : std::exchange(d_sent, {})) {
        d_jobs.push_back([logger = service->secureLogger, text = std::move(text)] {
            logger->log(qutl::Severity::INFO, text.c_str());
        });
    }
}

// ---- The legacy road

// A lost connection isn't refused, though the identity has lost its authorization there: the request waits for
// fail-over.
std::optional<ConnectionContext> SubscriptionRequests::connectionForService(const ServiceImpl& service,
                                                                            const UserHandleImpl* identity) const {
    const auto connection = d_context.serviceConnectionView->getServiceConnection(service);
    // The connection is refused only if all of this holds: there is an identity, it may not be
    // used there, it is authorized on some other connection, and the connection is up. An identity
    // without any authorized connection is let through here.
    if (!connection) {
        ZRK_LOG_TO(d_category, INFO) << "No connection found for the specified service: " << service.name.string();
    } else if (identity && !identity->mayBeUsedOn(*connection) && !identity->authorizedConnections().empty() &&
               d_context.platformProxy->isConnected(*connection)) {
        ZRK_LOG_TO(d_category, WARN) << (LogMessage() << "User not authorized for connection: ")
                                            .addAttribute(LabelUtil::connectionContextLabel(*connection));
        return std::nullopt;
    }
    return connection;
}

SubscriptionRequests::Requests SubscriptionRequests::sendLegacy(Requests requests) {
    // Requests whose service has no usable connection are handed back for the caller to decide on.
    // They are already marked as pending and legacy by then.
    Requests withoutConnection;
    if (requests.empty()) return withoutConnection;
    forEachGroup(&requests, [&](Group group, Bundler::BatchKey key) {
        // One lookup serves the whole group, because its requests share service and identity.
        const auto connection = connectionForService(*group.front()->info.service, key.identity.get());
        for (Request* const request : group) {
            SubscriptionInfo& subscription = *request->subscription;
            // The state may only rise: one that is already beyond PENDING is not set back by
            // sending again.
            subscription.state = std::max(subscription.state.load(), SubscriptionInfo::PENDING);
            // Without this mark isWanted() would treat the request just sent as unwanted.
            subscription.isLegacy = true;
            noteSent(*request);
            if (!connection) {
                withoutConnection.push_back(std::move(*request));
                continue;
            }
            subscription.connection = request->connection = connection;
            // The content must be read before the request is moved into the bundle. The 0 is in
            // the place of the stream handle, which sendResubscriptions() fills in; here there is
            // no stream yet.
            RequestContent content{request->info.topic, 0, request->info.service, request->info.requiresResolution()};
            addToBundle(std::move(*request), std::move(content), &key);
        }
    });
    logSent();
    flushBundle();
    return withoutConnection;
}

void SubscriptionRequests::sendResubscriptions(Requests requests) {
    if (requests.empty()) return;
    forEachGroup(&requests, [&](Group group, Bundler::BatchKey key) {
        for (Request* const request : group) {
            noteSent(*request);
            // A resubscription must go where its stream lives, so the connection is taken from the
            // data set and not looked up. Data set and stream must both be there, and one group
            // may spread over several connections.
            request->connection = request->dataSet->connection;
            RequestContent content{request->info.topic, request->dataSet->stream->handle, request->info.service,
                                   request->info.requiresResolution()};
            addToBundle(std::move(*request), std::move(content), &key);
        }
    });
    logSent();
    flushBundle();
}

// ---- The routed road

SubscriptionRequests::EndpointChoices SubscriptionRequests::choicesOf(const Request& request) {
    // Choices that were narrowed by earlier failures take precedence; otherwise both start
    // complete. A service with the default id 7 and the resolution id 9 has topics resolved by 9
    // and routed by 7; without a resolution id, 7 does both.
    if (request.choices) return *request.choices;
    const UserHandleImpl* const identity = request.subscription->identity.get();
    const ServiceImpl& service = *request.info.service;
    return {{identity, unsigned(service.subscriberResolutionServiceId.value_or(service.defaultServiceId))},
            {identity, unsigned(service.defaultServiceId)}};
}

void SubscriptionRequests::sendRoutable(Requests requests) {
    forEachGroup(&requests, [&](Group group, Bundler::BatchKey key) { sendRoutableGroup(group, std::move(key)); });
}

std::optional<SubscriptionRequests::Addressee> SubscriptionRequests::findAddressee(
    Bundler::Kind kind, const EndpointChoices& choices) const {
    // A ROUTE request is put to one of the routers themselves, other kinds to a resolver, which is
    // given the list of routers to pick from.
    const EndpointSelector::Selection routers = d_selector.select(choices.routers);
    const auto asked = kind == Bundler::ROUTE ? routers : d_selector.select(choices.resolver);
    // Without routers it is pointless to ask, unless more of them are still pending; then the
    // request goes out although its list is empty.
    if (asked.endpoints.empty() || (routers.endpoints.empty() && !routers.isMorePending)) return std::nullopt;
    return Addressee{asked.endpoints.front().connection, std::make_shared<const RouterIds>(routers.routeIds())};
}

void SubscriptionRequests::sendRoutableGroup(Group group, Bundler::BatchKey key) {
    const Request& first = *group.front();
    // The group shares one object, because forEachGroup() compares choices by address: so those
    // sent together can be grouped again on a retry.
    const auto choices = first.choices ? first.choices : std::make_shared<const EndpointChoices>(choicesOf(first));
    const auto addressee =
        first.isBound ? Addressee{*first.connection, first.offered} : findAddressee(first.kind, *choices);
    // A bound request skips the selection and goes to the connection, and with the offer, that it
    // already has. Only the others can end up waiting, and then the whole group does.
    if (!addressee) return addWaiting(group, *choices);
    const auto& [connection, offered] = *addressee;

    for (Request* const request : group) {
        // Only the first request of a whole subscription sets the state. Requests for single data
        // sets, and those with another operation, leave it and the subscription's connection as
        // they are.
        if (request->kind == Bundler::RESOLVE_AND_ROUTE && request->operation == SUBSCRIBE) {
            request->subscription->state = SubscriptionInfo::PENDING;
            request->subscription->connection = connection;
        }
        request->choices = choices;
        request->connection = connection;
        // Kept for the answer: hasMoreToOffer() and the retry without gone routers compare against
        // what was offered this time.
        request->offered = offered;
        RequestContent content{.text = request->dataSet ? request->dataSet->sharedUts : request->info.topic,
                               .routerIds = offered};
        addToBundle(std::move(*request), std::move(content), &key);
    }
    ZRK_LOG_TO(d_category, DEBUG)
        << (LogMessage() << "Send routable request to ").addAttribute(LabelUtil::connectionContextLabel(connection));
    flushBundle();
}

void SubscriptionRequests::sendOpens(Requests requests) {
    // Data sets may have been replaced since the open was decided on, and a stream for them would
    // have no use.
    std::erase_if(requests, [](const Request& request) { return !request.isWanted(); });
    forEachGroup(&requests, [&](Group group, Bundler::BatchKey key) {
        for (Request* const request : group) {
            request->kind = Bundler::OPEN;
            // The caller must have given the data set its connection before. Requests of one group
            // may go to different ones.
            request->connection = request->dataSet->connection;
            RequestContent content{.text = request->dataSet->sharedUts,
                                   .disableSubscriptionData = request->subscription->snapshotContext != nullptr};
            addToBundle(std::move(*request), std::move(content), &key);
        }
        flushBundle();
    });
}

// ---- Waiting

void SubscriptionRequests::addWaiting(Group group, EndpointChoices choices) {
    ZRK_LOG_TO(d_category, DEBUG) << group.size() << " new request(s) now pending. Optype: "
                                  << qenat::toString(group.front()->operation)
                                  << " Service: " << group.front()->info.service->name.string();
    // Nothing may wake them for a long time, while the application subscribes and cancels.
    if (d_waiting.size() > 2 * d_numWaitingWhenPruned) {
        std::erase_if(d_waiting, [](const Request& request) { return !request.isWanted(); });
        d_numWaitingWhenPruned = d_waiting.size();
    }

    // Who couldn't be reached may be so again without a word. Who has refused comes up first, or another one does.
    choices.resolver.silentEndpoints.clear();
    // The choices came by value, so forgetting the silent endpoints here doesn't touch those that
    // other requests share.
    choices.routers.silentEndpoints.clear();
    // If there is an addressee once the silent ones count again, a timed retry makes sense, and
    // the requests keep these choices. Otherwise they keep none, and wait until sendWaiting() is
    // told of a change.
    const bool isRetried = findAddressee(group.front()->kind, choices).has_value();
    const auto remaining = isRetried ? std::make_shared<const EndpointChoices>(std::move(choices)) : nullptr;
    // Request templates have no other road.
    const bool isLegacyRoadOpen =
        d_settings.pointOfPresenceIdList->isEmpty() && d_selector.hasUnnamed(choicesOf(*group.front()).routers);
    // Templates wait in any case. Others go to d_unroutable when the legacy road is open, and are
    // then out of reach of takeWaiting() and of the retry.
    for (Request* const request : group) {
        const bool isWaiting = !isLegacyRoadOpen || request->subscription->snapshotContext;
        (isWaiting ? d_waiting : d_unroutable).emplace_back(std::move(*request)).choices = remaining;
    }
    // At most one retry is planned at a time, until sendUnreached() clears the flag. If planning
    // fails the flag stays false, and the next group tries again.
    if (isRetried && !d_isRetryPlanned) d_isRetryPlanned = d_planRetry();
}

SubscriptionRequests::Requests SubscriptionRequests::takeWaiting(const std::function<bool(const Request&)>& isMeant) {
    Requests taken;
    // The old list is taken out as a whole, so that those not meant can be pushed onto the now
    // empty member during the loop. Unwanted ones land in neither list and are thereby dropped.
    for (Request& request : std::exchange(d_waiting, {})) {
        if (request.isWanted()) (isMeant(request) ? taken : d_waiting).push_back(std::move(request));
    }
    d_numWaitingWhenPruned = d_waiting.size();
    return taken;
}

void SubscriptionRequests::sendUnreached() {
    // Must be cleared before sending: if again nobody is reached, addWaiting() has to be able to
    // plan the next retry.
    d_isRetryPlanned = false;
    // Having choices is the mark that addWaiting() leaves on requests to be retried; those without
    // wait for sendWaiting().
    sendRoutable(takeWaiting([](const Request& request) { return request.choices != nullptr; }));
}

SubscriptionRequests::Requests SubscriptionRequests::sendWaiting(std::optional<unsigned> serviceCode) {
    const Ref<ServiceImpl> found =
        serviceCode ? d_settings.serviceManager->findServiceById(int(*serviceCode)) : nullptr;
    const auto isMeant = [&](const Request& request) {
        // Without a code, or with one that the service manager can't match to a service, all
        // waiting requests are meant. Otherwise the service itself must match, or own the code
        // among its ids.
        return !found || request.info.service == found || request.info.service->ownsServiceId(int(*serviceCode));
    };
    Requests woken, ended;
    for (Request& request : takeWaiting(isMeant)) {
        // Something has changed, so endpoints ruled out earlier get a new chance. Subscriptions
        // that are to end on fail-over aren't sent but returned to the caller.
        request.choices = nullptr;
        (request.subscription->terminateOnFailover ? ended : woken).push_back(std::move(request));
    }
    forEachGroup(&woken, [&](Group group, Bundler::BatchKey key) {
        const bool isRoute = group.front()->kind == Bundler::ROUTE;
        ZRK_LOG_TO(d_category, DEBUG) << (isRoute ? "Resending routeRequest" : "Resending resolveAndRouteRequest");
        sendRoutableGroup(group, std::move(key));
    });
    return ended;
}

SubscriptionRequests::Requests SubscriptionRequests::leaveResolver(const ConnectionContext& connection,
                                                                   unsigned serviceCode) {
    std::vector<int64_t> ids;
    for (const auto& [id, request] : d_underWay) {
        // The choices can be dereferenced because sendRoutableGroup() sets them before such a
        // request gets under way. Comparing the service code spares requests that went to the same
        // connection for another service.
        if (request.kind == Bundler::RESOLVE_AND_ROUTE && request.connection == connection &&
            request.choices->resolver.serviceCode == serviceCode) {
            ids.push_back(id);
        }
    }
    // The hash table has no useful order; sorting by id makes the order of what follows
    // independent of it.
    std::ranges::sort(ids);

    Requests again, ended;
    for (const int64_t id : ids) {
        // Once taken out, the old id is unknown, so a late answer from the resolver that was left
        // is not mistaken for that to the new request.
        Request request = std::move(d_underWay.extract(id).mapped());
        if (!request.isWanted()) continue;
        if (request.subscription->terminateOnFailover) {
            ended.push_back(std::move(request));
            continue;
        }
        ZRK_LOG_TO(d_category, DEBUG)
            << "ResolveAndRoute service failover is dropping the request with the bundler id: " << id;
        // Both must be reset. A request still bound would go to the connection that is being left,
        // and old choices would keep earlier exclusions.
        request.choices = nullptr;
        request.isBound = false;
        again.push_back(std::move(request));
    }
    sendRoutable(std::move(again));
    return ended;
}

// ---- Trying again

void SubscriptionRequests::sendAgain(Requests requests,
                                     const std::function<void(EndpointChoices*, const Request&)>& eliminate) {
    std::erase_if(requests, [](const Request& request) { return !request.isWanted(); });

    // Those that were sent together go on together.
    using Origin = std::tuple<std::shared_ptr<const EndpointChoices>, std::optional<ConnectionContext>,
                              const ServiceImpl*, const UserHandleImpl*>;
    std::map<Origin, std::shared_ptr<const EndpointChoices>> derived;
    for (Request& request : requests) {
        // If every request had its own copy of the choices, forEachGroup() would make each a group
        // of its own. So 500 requests refused together, with the same former choices, connection,
        // service and identity, share one new object.
        auto& choices = derived[{request.choices, request.connection, request.info.service.get(),
                                 request.subscription->identity.get()}];
        if (!choices) {
            EndpointChoices copy = choicesOf(request);
            // Called once for each origin, on a copy, since the former choices may still be in use
            // by requests under way.
            eliminate(&copy, request);
            choices = std::make_shared<const EndpointChoices>(std::move(copy));
        }
        request.choices = choices;
        // The request steps back to the start of its road: a failed open for a data set asks for a
        // route again, while a request without a data set has its topic resolved anew.
        request.kind = request.dataSet ? Bundler::ROUTE : Bundler::RESOLVE_AND_ROUTE;
    }
    sendRoutable(std::move(requests));
}

void SubscriptionRequests::send(FollowUps* followUps) {
    // Uses up the lists; each differs only in what it rules out before sending again. Here it is
    // the domain of the connection, and only among the routers, so the same resolver may be asked
    // again.
    sendAgain(std::move(followUps->withoutDomain), [&](EndpointChoices* choices, const Request& request) {
        d_selector.eliminateDomain(&choices->routers, *request.connection);
    });
    sendAgain(std::move(followUps->asBefore), [](EndpointChoices*, const Request&) {});
    sendAgain(std::move(followUps->withoutGoneRouters), [&](EndpointChoices* choices, const Request& request) {
        // Only routers that no longer have a connection are ruled out. If A, B and C were offered
        // and the map still finds A and C, then only B goes.
        for (const PointOfPresenceId& id : request.offered->inOrder) {
            if (!d_settings.pointOfPresenceIdMap->findConnection(id)) d_selector.eliminateRouter(&choices->routers, id);
        }
    });
    sendAgain(std::move(followUps->withoutEndpoint), [&](EndpointChoices* choices, const Request& request) {
        // This endpoint is ruled out in both roles, whereas the next list excludes it only as
        // resolver and may still offer it as a router.
        d_selector.eliminateConnection(&choices->resolver, *request.connection);
        d_selector.eliminateConnection(&choices->routers, *request.connection);
    });
    sendAgain(std::move(followUps->withoutResolver), [&](EndpointChoices* choices, const Request& request) {
        d_selector.eliminateConnection(&choices->resolver, *request.connection);
    });
    sendOpens(std::move(followUps->opens));
}

bool SubscriptionRequests::hasMoreToOffer(const Request& request) const {
    // Compares today's selection with what was offered then: if A and B were offered and C has
    // come up since, the answer is true. The request must have been sent, as both its choices and
    // its offer are read.
    return std::ranges::any_of(d_selector.select(request.choices->routers).endpoints,
                               [&](const EndpointKey& endpoint) { return !request.hasOffered(endpoint.id); });
}

std::optional<ConnectionContext> SubscriptionRequests::findConnection(const DataSetInfo& dataSet,
                                                                      const std::optional<apimsg::RouteSuccess>& route,
                                                                      std::span<const std::string> reachable,
                                                                      const EndpointChoice* choice) const {
    const auto about = [&] { return " Topic: " + dataSet.subscription->topic() + " Dataset UTS: " + dataSet.uts(); };
    if (!route || !route->route) {
        ZRK_LOG_TO(d_category, DEBUG) << "DataSet contains empty route." << about();
        return std::nullopt;
    }
    const std::string& router = route->route->routerId;
    // A route outside the reachable ones is only worth a warning; whether it can be used is
    // decided by the lookups below.
    if (std::ranges::find(reachable, router) == reachable.end()) {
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

// ---- Closing streams

void SubscriptionRequests::close(const ConnectionContext& connection, int64_t handle, CloseMethod method) {
    // Only collects. The handles wait, grouped by connection and method, until sendCloses() goes
    // through them.
    d_closes[{connection, method}].push_back(handle);
}

void SubscriptionRequests::sendCloses() {
    // The entry is erased in the loop header, so each continue below also discards it and the map
    // is empty at the end. Handles for a connection that is down are dropped with it.
    for (; !d_closes.empty(); d_closes.erase(d_closes.begin())) {
        auto& [where, handles] = *d_closes.begin();
        const ConnectionContext& connection = where.first;
        if (!d_context.platformProxy->isConnected(connection)) continue;

        // A handle that several data sets were given is closed with the last of them, and once.
        std::unordered_set<int64_t> seen;
        // Data sets must have left the stream table before this runs, or their handles count as
        // still in use. With 5, 5 and 8 collected, and 8 still used by another data set, only 5 is
        // closed, and once. A single handle can't be a duplicate, so the set is spared.
        std::erase_if(handles, [&, isOnlyOne = handles.size() == 1](int64_t handle) {
            return d_streams.hasStreamHandle(handle, connection) || (!isOnlyOne && !seen.insert(handle).second);
        });
        if (handles.empty()) continue;

        // A close request needs both the method that allows it and a connection listed in the map
        // of points of presence. Otherwise each handle gets a desubscription through the bundler.
        if (where.second == AS_THE_SERVER_PREFERS && d_settings.pointOfPresenceIdMap->findId(connection)) {
            sendCloseRequests(handles, connection);
            continue;
        }
        for (const int64_t handle : handles) d_bundler.add(Bundler::DESUBSCRIPTION, {.handle = handle}, {connection});
        flushBundle();
    }
}

void SubscriptionRequests::sendCloseRequests(std::vector<int64_t> handles, const ConnectionContext& connection) {
    // Encoding and sending are left to the job. It owns the handles, but refers to context and
    // category, which must still exist when it runs.
    d_jobs.push_back([&context = d_context, &category = d_category, handles = std::move(handles), connection] {
        for (std::span<const int64_t> rest = handles; !rest.empty();) {
            // Cuts the handles into messages of at most MAX_HANDLES. One more handle than twice
            // that limit makes three messages, the last with a single handle.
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
            if (context.platformProxy->sendMessageAsync(packet.header, packet.payload, Loss::HARMLESS, connection) !=
                0) {
                // Gives up on the remaining parts too, as they would go to the same connection.
                ZRK_LOG_TO(category, WARN) << "Failed to send close request to connection: " << connection;
                return;
            }
        }
    });
}

}  // namespace Tarnwell
