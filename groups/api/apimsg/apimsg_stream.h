// Streams of subscription data: routing data sets to a router, opening streams on them, and closing these.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_delivery.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

using Uts = qenat::Customized<std::string>;  // the topic string that names a data set

// This sourceId is a number, while the one in Error is optional text.
struct ResumeFrom {
    int sourceId = 0;
    int sequenceNumber = 0;

    ATTRIBUTES(ResumeFrom) = {ATTRIBUTE(sourceId), ATTRIBUTE(sequenceNumber)};
};

struct DisableSubscriptionData {  // says everything by being there
    NO_ATTRIBUTES(DisableSubscriptionData);
};

// OpenResult refers to id as openId, so ids within a request should differ.
// disableSubscriptionData has no content to set: giving the optional a value, as with emplace(),
// is the whole signal.
struct Open {
    int id = 0;
    Uts uts;
    std::vector<ResumeFrom> resumeFromList;
    std::optional<DisableSubscriptionData> disableSubscriptionData;

    ATTRIBUTES(Open) = {ATTRIBUTE(id), ATTRIBUTE(uts), ATTRIBUTE(resumeFromList, MAY_LACK),
                        ATTRIBUTE(disableSubscriptionData)};
};

// An OpenRequest with this present but its list empty differs from one where connectivity is
// unset.
struct OpenRequestConnectivity {
    std::vector<MulticastEndpointRange> multicastEndpointRangeList;

    ATTRIBUTES(OpenRequestConnectivity) = {ATTRIBUTE(multicastEndpointRangeList, MAY_LACK)};
};

struct OpenRequest {  // the payload of OPEN_REQUEST
    std::vector<Open> openList;
    std::optional<OpenRequestConnectivity> connectivity;

    ATTRIBUTES(OpenRequest) = {ATTRIBUTE(openList), ATTRIBUTE(connectivity)};
};

// Close takes streamHandle, while UpdateRoute lists streamId. Both are int64_t, so the compiler
// won't notice if they are mixed up.
struct Opened {
    int64_t streamId = 0;
    int64_t streamHandle = 0;
    std::optional<MulticastEndpoint> multicastEndpoint;

    ATTRIBUTES(Opened) = {ATTRIBUTE(streamId), ATTRIBUTE(streamHandle), ATTRIBUTE(multicastEndpoint)};
};

// Shared by the results of opening and of routing. Apart from code, each member may be unset and
// has to be tested before use.
struct Error {
    int64_t code = 0;
    std::optional<std::string> message;
    std::optional<std::string> sourceId;
    std::optional<std::string> category;
    std::optional<std::string> subcategory;

    ATTRIBUTES(Error) = {ATTRIBUTE(code), ATTRIBUTE(message), ATTRIBUTE(sourceId), ATTRIBUTE(category),
                         ATTRIBUTE(subcategory)};
};

// The enumerators follow the order of the types: opened is 0 for Opened, error is 1 for Error.
// Change both together.
struct OpenResultChoice : qenat::Choice<Opened, Error> {
    enum { opened, error };

    SELECTIONS(OpenResultChoice) = {SELECTION(opened), SELECTION(error)};
};

// Answers one Open. As it carries openId, it can be matched without relying on the order of
// resultList.
struct OpenResult {
    int openId = 0;
    OpenResultChoice choice;

    ATTRIBUTES(OpenResult) = {ATTRIBUTE(openId), ATTRIBUTE(choice, "Choice", e_UNTAGGED)};
};

struct OpenResponse {  // the payload of OPEN_RESPONSE
    std::vector<OpenResult> resultList;

    ATTRIBUTES(OpenResponse) = {ATTRIBUTE(resultList)};
};

struct Route {
    int id = 0;
    Uts uts;

    ATTRIBUTES(Route) = {ATTRIBUTE(id), ATTRIBUTE(uts)};
};

// routerId is 1, the place of std::string. The type doesn't say that the string is a router's id;
// the enumerator does.
struct ReachableChoice : qenat::Choice<MulticastEndpointRange, std::string> {
    enum { multicastEndpointRange, routerId };

    SELECTIONS(ReachableChoice) = {SELECTION(multicastEndpointRange), SELECTION(routerId)};
};

// An unset priority is not a priority of 0, so test it before comparing.
struct Reachable {  // a destination that the requester can reach
    ReachableChoice choice;
    std::optional<double> priority;

    ATTRIBUTES(Reachable) = {ATTRIBUTE(choice, "Choice", e_UNTAGGED), ATTRIBUTE(priority, e_DECIMAL)};
};

// Not the type that OpenRequest uses. There connectivity is optional and lists multicast ranges;
// in RouteRequest it is a plain member, and its entries may also name routers.
struct Connectivity {
    std::vector<Reachable> reachableList;

    ATTRIBUTES(Connectivity) = {ATTRIBUTE(reachableList)};
};

struct RouteRequest {  // the payload of ROUTE_REQUEST
    std::vector<Route> routeList;
    Connectivity connectivity;

    ATTRIBUTES(RouteRequest) = {ATTRIBUTE(routeList), ATTRIBUTE(connectivity)};
};

struct RouteSuccessRoute {
    std::string routerId;

    ATTRIBUTES(RouteSuccessRoute) = {ATTRIBUTE(routerId)};
};

// Success doesn't promise a router: route may be unset, so test it before reading routerId.
struct RouteSuccess {
    std::optional<RouteSuccessRoute> route;

    ATTRIBUTES(RouteSuccess) = {ATTRIBUTE(route)};
};

// The enumerator routeResult selects a RouteSuccess, not the struct RouteResult below, which
// contains this choice.
struct RouteResultChoice : qenat::Choice<RouteSuccess, Error> {
    enum { routeResult, error };

    SELECTIONS(RouteResultChoice) = {SELECTION(routeResult), SELECTION(error)};
};

// If routes 1 and 2 share an outcome, one entry with both ids is enough. So resultList may be
// shorter than routeList, and must be matched by id and not by position.
struct RouteResult {  // for all routes with these ids
    std::vector<int> routeIdList;
    RouteResultChoice choice;

    ATTRIBUTES(RouteResult) = {ATTRIBUTE(routeIdList), ATTRIBUTE(choice, "Choice", e_UNTAGGED)};
};

struct IgnoredConnectivity {  // routers that were not considered
    std::vector<std::string> routerIdList;

    ATTRIBUTES(IgnoredConnectivity) = {ATTRIBUTE(routerIdList)};
};

struct RouteResponse {  // the payload of ROUTE_RESPONSE
    std::vector<RouteResult> resultList;
    std::optional<IgnoredConnectivity> ignoredConnectivity;

    ATTRIBUTES(RouteResponse) = {ATTRIBUTE(resultList), ATTRIBUTE(ignoredConnectivity)};
};

// Takes the streamHandle values from Opened, several at once if need be.
struct Close {  // the payload of CLOSE
    std::vector<int64_t> streamHandleList;

    ATTRIBUTES(Close) = {ATTRIBUTE(streamHandleList)};
};

// DataSet holds this as an optional too, so there are two levels to test before the whitelist can
// be read.
struct ContentTransform {
    std::optional<FieldIdWhitelist> fieldIdWhitelist;

    ATTRIBUTES(ContentTransform) = {ATTRIBUTE(fieldIdWhitelist)};
};

// The entitlements belong to the one service named here. A data set with several services has an
// entry for each in permissionsList.
struct Permissions {
    std::string service;
    std::vector<int> entitlementsList;

    ATTRIBUTES(Permissions) = {ATTRIBUTE(service), ATTRIBUTE(entitlementsList, MAY_LACK)};
};

struct DataSet {  // one that serves a topic
    Uts uts;
    std::optional<EventFilter> eventFilter;
    std::optional<ContentTransform> contentTransform;
    std::vector<Permissions> permissionsList;

    ATTRIBUTES(DataSet) = {ATTRIBUTE(uts), ATTRIBUTE(eventFilter), ATTRIBUTE(contentTransform),
                           ATTRIBUTE(permissionsList, MAY_LACK)};
};

struct PermittedEventIds {  // in no message
    std::vector<int> eventList;

    ATTRIBUTES(PermittedEventIds) = {ATTRIBUTE(eventList, MAY_LACK)};
};

// Here routeResult is an optional RouteSuccess, with no ids and no error in it.
struct RoutedStream {
    DataSet dataSet;
    std::optional<RouteSuccess> routeResult;

    ATTRIBUTES(RoutedStream) = {ATTRIBUTE(dataSet), ATTRIBUTE(routeResult)};
};

// Names streams by streamId. The router id lies behind two optionals, newRoute and the route
// within it, and either may be unset.
struct UpdateRoute {  // these streams move to a new route
    std::vector<int64_t> streamIdList;
    std::optional<RouteSuccess> newRoute;

    ATTRIBUTES(UpdateRoute) = {ATTRIBUTE(streamIdList), ATTRIBUTE(newRoute)};
};

}  // namespace Tarnwell::apimsg
