// What the back end changes of itself: it moves streams, resolves their topics anew, and reports them lost. A stream
// that is being replaced serves until its successor is open.
#include <algorithm>
#include <unordered_set>

#include "qenat_print.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_subscriptionengine.h"

namespace Tarnwell {
namespace {

using enum OperationType;

// Sorts first because std::unique drops only neighbouring equals: 7, 3, 7 becomes 3, 7, 7 and then
// 3, 7. A number that the back end repeats is thus looked up once, and its data sets join their
// group once.
std::vector<int64_t> distinct(std::vector<int64_t> numbers) {
    std::ranges::sort(numbers);
    numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
    return numbers;
}

}  // namespace

// Reads the stream of each data set, so call it while they still have one, before anything
// unregisters them. Empty groups leave no line in the log.
void SubscriptionEngine::logDataSets(const char* title, const DataSetGroups& groups) const {
    if (groups.begin() == groups.end()) return;
    const auto print = [&] {
        LogMessage text;
        for (const auto& [subscription, dataSets] : groups) {
            text << "{ " << subscription->connection.value_or(PRIMARY_CONNECTION) << ": ";
            for (const DataSetPtr& dataSet : dataSets) {
                text << '<' << dataSet->stream->id << ' ' << dataSet->stream->handle << ' ' << dataSet->dataSetId
                     << "> ";
            }
            text << "}; ";
        }
        return text;
    };
    ZRK_LOG_TO(d_category, INFO) << title << ": " << print();
}

void SubscriptionEngine::processUpdateStreams(const apimsg::UpdateStreams& update,
                                              const ConnectionContext& connection) {
    ZRK_LOG_TO(d_category, DEBUG) << "UpdateStreams = " << qenat::printed(update);
    // Gathered once for both lists below. Choices other than a router id are skipped, as routes
    // are matched by router.
    std::vector<std::string> reachable;
    for (const apimsg::Reachable& entry : update.connectivity.reachableList) {
        if (entry.choice.selectionId() == apimsg::ReachableChoice::routerId) {
            reachable.push_back(entry.choice.get<apimsg::ReachableChoice::routerId>());
        }
    }
    for (const apimsg::UpdateRoute& entry : update.rerouteList) processUpdateRoute(entry, reachable, connection);
    for (const apimsg::UpdateResolution& entry : update.reresolveList) {
        processUpdateResolution(entry, reachable, connection);
    }
}

// ---- New routes

void SubscriptionEngine::processUpdateRoute(const apimsg::UpdateRoute& update, std::span<const std::string> reachable,
                                            const ConnectionContext& connection) {
    // Decides the whole entry: with a target, the successors are opened there directly; without
    // one, a route has to be requested for them first.
    std::optional<ConnectionContext> target;
    if (update.newRoute && update.newRoute->route) {
        const std::string& router = update.newRoute->route->routerId;
        // A suggestion that can't be followed drops the entire entry instead of falling back to a
        // route request, so the present streams stay as they are.
        if (std::ranges::find(reachable, router) == reachable.end()) {
            ZRK_LOG_TO(d_category, WARN) << "Suggested route in UpdateRoute is not in connectivity.";
            return;
        }
        target = d_settings.pointOfPresenceIdMap->findConnection(router);
        if (!target) {
            ZRK_LOG_TO(d_category, WARN) << "No connection found for suggested route in UpdateRoute.";
            return;
        }
        // The streams were named by a message on this very connection, so moving them to it would
        // change nothing.
        if (target == connection) {
            ZRK_LOG_TO(d_category, INFO) << "Suggested route in UpdateRoute has not changed.";
            return;
        }
        ZRK_LOG_TO(d_category, DEBUG) << "Preprocess UpdateRoute for open";
    }

    DataSetGroups groups;
    // Stream ids are looked up together with the connection that the message came on; the same
    // number on another connection is not meant.
    for (const int64_t id : distinct(update.streamIdList)) groups.add(d_streams.findByStreamId({id, connection}));
    logDataSets(target ? "Open data sets for updated route" : "Data sets for reroute", groups);
    if (!target) ZRK_LOG_TO(d_category, DEBUG) << "Preprocess reroute. Operation type: " << int(REROUTE);

    Requests requests;
    for (const auto& [subscription, dataSets] : groups) {
        // A legacy subscription can be moved only to a connection that is already known, not
        // through a route request. This test comes first, so without a target such a subscription
        // is left alone even if it is to terminate on failover.
        if (subscription->isLegacy && !target) continue;
        // Ends the whole subscription, even if the update names only some of its data sets. The
        // group holds a pointer to it, so it outlives its removal until the loop is done.
        if (subscription->terminateOnFailover) {
            endSubscription(subscription, target ? "Reroute" : "Update route");
            continue;
        }
        for (const DataSetPtr& dataSet : dataSets) startReroute(&requests, dataSet, REROUTE, target);
    }
    // The target is the same for the whole entry, so the collected requests are all of one kind
    // and go out together.
    target ? d_requests.sendOpens(std::move(requests)) : d_requests.sendRoutable(std::move(requests));
}

// ---- New resolutions

void SubscriptionEngine::processUpdateResolution(const apimsg::UpdateResolution& update,
                                                 std::span<const std::string> reachable,
                                                 const ConnectionContext& connection) {
    const std::optional<apimsg::TopicRouting>& resolution = update.newResolution;
    ZRK_LOG_TO(d_category, DEBUG) << "Preprocess UpdateResolution for " << (resolution ? "route and open" : "resolve");
    // A resolution without streams offers no successors and is ignored. That differs from a
    // missing resolution, which means that the topic has to be resolved again.
    if (resolution && resolution->routedStreamList.empty()) return;

    DataSetGroups groups;
    for (const int64_t handle : distinct(update.streamHandleList)) {
        groups.add(d_streams.findByStreamHandle(handle, connection));
    }
    logDataSets(
        resolution ? "Open and route data sets for updated resolution" : "Resolve data sets for updated resolution",
        groups);

    // One resolution can feed both lists, since each successor is either opened or routed first,
    // depending on whether a connection is found for it.
    Requests opens, routable;
    for (const DataSetGroups::Entry& group : groups) {
        const auto& [subscription, dataSets] = group;
        if (subscription->terminateOnFailover) {
            endSubscription(subscription, "Reresolve");
        } else if (resolution) {
            applyUpdatedResolution(group, *resolution, reachable, &opens, &routable);
        } else {
            // Marks the data sets as being replaced, keeping an update that is already under way.
            // If their streams are reported lost meanwhile, processSubscriptionLost() then leaves
            // the subscription alive.
            for (const DataSetPtr& dataSet : dataSets) {
                if (!dataSet->update) dataSet->update = std::make_shared<OngoingUpdate>();
            }
            // One request for the subscription, not one per data set: three affected data sets
            // still lead to a single resolution.
            routable.emplace_back(Bundler::RESOLVE_AND_ROUTE, RERESOLVE, subscription);
        }
    }
    // Sent only after all groups are done, when startUpdate() has already tied the successors to
    // the data sets that they replace.
    d_requests.sendOpens(std::move(opens));
    d_requests.sendRoutable(std::move(routable));
}

// Replaces the data sets of one subscription as a group. The numbers needn't match: two replaced
// data sets and a resolution with three streams give three successors. The requests are only
// appended to the caller's lists.
void SubscriptionEngine::applyUpdatedResolution(const DataSetGroups::Entry& group,
                                                const apimsg::TopicRouting& resolution,
                                                std::span<const std::string> reachable, Requests* opens,
                                                Requests* routes) {
    constexpr OngoingUpdateType type = OngoingUpdateType::RERESOLVE_WITH_UTS;
    DataSets replaced, successors;
    for (const DataSetPtr& dataSet : group.second) {
        // Depends on the update that the data set is already in. One that may not start another
        // keeps its current update and is left out here, while the rest of the group goes on.
        if (mayStartUpdate(dataSet->updateType(), type)) {
            replaced.push_back(dataSet);
        } else {
            ZRK_LOG_TO(d_category, DEBUG) << "Ignore UpdateResolution for DataSet (UTS:" << dataSet->uts()
                                          << "). Current ongoing operation: " << qenat::toString(dataSet->updateType());
        }
    }
    // Without this, successors would be created that replace nothing, and front() below would be
    // called on an empty list.
    if (replaced.empty()) return;

    for (const apimsg::RoutedStream& stream : resolution.routedStreamList) {
        // Every successor takes its service from the first replaced data set, and its topic from
        // the stream in the resolution.
        const auto dataSet =
            std::make_shared<DataSetInfo>(group.first.get(), replaced.front()->service,
                                          std::make_shared<const std::string>(stream.dataSet.uts.value()));
        // With a connection the successor can be opened at once, without one it needs a route. If
        // two of three streams get a connection, two OPEN requests and one ROUTE request result.
        dataSet->connection = d_requests.findConnection(*dataSet, stream.routeResult, reachable);
        (dataSet->connection ? opens : routes)
            ->emplace_back(dataSet->connection ? Bundler::OPEN : Bundler::ROUTE, RERESOLVE, dataSet);
        successors.push_back(dataSet);
    }
    startUpdate(replaced, type, successors);
}

// ---- Lost streams

void SubscriptionEngine::processSubscriptionLost(const apimsg::SubscriptionLost& lost,
                                                 const ConnectionContext& connection) {
    const auto line = [&](const auto&... pieces) {
        LogMessage text;
        return (text << ... << pieces).addAttribute(LabelUtil::connectionContextLabel(connection));
    };
    ZRK_LOG_TO(d_category, DEBUG) << line("SubscriptionLost = ", qenat::printed(lost));
    // Results belong to numbers by position. Two handles with one result are rejected as a whole.
    // As the results match the longer list, every index into the list chosen below has a result.
    if (lost.result.empty() ||
        lost.result.size() != std::max(lost.subscriptionHandles.size(), lost.subscriptionStreamId.size())) {
        ZRK_LOG_TO(d_category, WARN) << line("Ignoring bad SubscriptionLost message received: ", qenat::printed(lost));
        return;
    }

    // Handles win if both lists are filled; the stream ids are then not looked at.
    const bool isByHandle = !lost.subscriptionHandles.empty();
    const std::vector<int64_t>& numbers = isByHandle ? lost.subscriptionHandles : lost.subscriptionStreamId;
    std::unordered_set<int64_t> seen;
    // Collected first and applied in a second loop, so that ending one subscription can't affect
    // the lookup of later numbers. The pointers lead into the message, which outlives both loops.
    std::vector<std::pair<DataSetPtr, const apimsg::ResultCode*>> losses;
    DataSetGroups closed, updated;  // also keep the subscriptions
    for (size_t i = 0; i < numbers.size(); ++i) {
        const auto dataSets = isByHandle ? d_streams.findByStreamHandle(numbers[i], connection)
                                         : d_streams.findByStreamId({numbers[i], connection});
        // A repeated number is treated like an unknown one, so the first result counts: for 5, 5
        // the second result is dropped.
        if (dataSets.empty() || !seen.insert(numbers[i]).second) {
            ZRK_LOG_AT(d_category, d_settings.overhearsOtherStreams ? qutl::Severity::DEBUG : qutl::Severity::WARN)
                << line("SubscriptionLost for unknown data set with ", isByHandle ? "stream handle:" : "stream id ",
                        numbers[i]);
            continue;
        }
        for (const DataSetPtr& dataSet : dataSets) {
            (dataSet->update ? updated : closed).add(dataSet);
            losses.emplace_back(dataSet, &lost.result[i]);
        }
    }
    // Has to precede the loop below, which takes away the streams that are printed here.
    logDataSets("SubscriptionLost.Closed", closed);
    logDataSets("SubscriptionLost.Updated", updated);

    // A loss during an update costs only the stream, and the application hears of a deactivation.
    // Without an update there is no successor to wait for, so the whole subscription ends with the
    // reported result.
    for (const auto& [dataSet, result] : losses) {
        if (dataSet->update) {
            unregisterDataSet(dataSet);  // its update decides what becomes of the subscription
            deactivateDataSets(*dataSet->subscription, {&dataSet, 1}, FAILOVER);
            continue;
        }
        SubscriptionFailure failure(*result);
        failure.isForSecureLog = false;
        endSubscription(dataSet->subscription->shared_from_this(), failure);
    }
}

}  // namespace Tarnwell
