// Resolving topics to the data sets that serve them, with or without routing these at once.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_stream.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

// Describes the messages that ask for topics to be resolved, their replies, and the updates to
// existing streams. A request lists items of id and topic; its response lists results, each
// pairing an int id with a choice between success and an Error, so that one topic can fail while
// another succeeds. The routing variant adds one Connectivity for the whole request and yields
// routed streams instead of data sets. UpdateStreams reuses TopicRouting for streams named by
// their handles.
struct Resolve {
    int id = 0;
    std::string topic;

    ATTRIBUTES(Resolve) = {ATTRIBUTE(id), ATTRIBUTE(topic)};
};

struct ResolutionRequest {  // the payload of RESOLUTION_REQUEST
    std::vector<Resolve> resolveList;

    ATTRIBUTES(ResolutionRequest) = {ATTRIBUTE(resolveList)};
};

struct ResolutionFieldException {
    std::vector<std::string> fieldList;
    Error error;

    ATTRIBUTES(ResolutionFieldException) = {ATTRIBUTE(fieldList, MAY_LACK), ATTRIBUTE(error)};
};

// The enumerators number the alternatives in the order of the Choice's arguments, so a new one
// goes at the same place in the argument list, the enum and SELECTIONS.
struct ResolutionNote : qenat::Choice<ResolutionFieldException> {
    enum { fieldException };

    SELECTIONS(ResolutionNote) = {SELECTION(fieldException)};
};

struct ResolveSuccess {
    std::vector<DataSet> dataSetList;
    std::vector<ResolutionNote> noteList;

    ATTRIBUTES(ResolveSuccess) = {ATTRIBUTE(dataSetList), ATTRIBUTE(noteList, MAY_LACK)};
};

struct ResolutionResultChoice : qenat::Choice<ResolveSuccess, Error> {
    enum { resolveSuccess, error };

    SELECTIONS(ResolutionResultChoice) = {SELECTION(resolveSuccess), SELECTION(error)};
};

struct ResolutionResult {
    int resolveId = 0;
    ResolutionResultChoice choice;

    ATTRIBUTES(ResolutionResult) = {ATTRIBUTE(resolveId), ATTRIBUTE(choice, "Choice", e_UNTAGGED)};
};

struct ResolutionResponse {  // the payload of RESOLUTION_RESPONSE
    std::vector<ResolutionResult> resultList;

    ATTRIBUTES(ResolutionResponse) = {ATTRIBUTE(resultList)};
};

struct ResolveAndRoute {
    int id = 0;
    std::string topic;

    ATTRIBUTES(ResolveAndRoute) = {ATTRIBUTE(id), ATTRIBUTE(topic)};
};

struct ResolveAndRouteRequest {  // the payload of RESOLVEANDROUTE_REQUEST
    std::vector<ResolveAndRoute> resolveAndRouteList;
    Connectivity connectivity;

    ATTRIBUTES(ResolveAndRouteRequest) = {ATTRIBUTE(resolveAndRouteList), ATTRIBUTE(connectivity)};
};

struct TopicRouting {
    std::vector<RoutedStream> routedStreamList;
    std::vector<ResolutionNote> resolutionNoteList;

    ATTRIBUTES(TopicRouting) = {ATTRIBUTE(routedStreamList), ATTRIBUTE(resolutionNoteList, MAY_LACK)};
};

struct ResolveAndRouteResultChoice : qenat::Choice<TopicRouting, Error> {
    enum { topicRouting, error };

    SELECTIONS(ResolveAndRouteResultChoice) = {SELECTION(topicRouting), SELECTION(error)};
};

struct ResolveAndRouteResult {
    int resolveAndRouteId = 0;
    ResolveAndRouteResultChoice choice;

    ATTRIBUTES(ResolveAndRouteResult) = {ATTRIBUTE(resolveAndRouteId), ATTRIBUTE(choice, "Choice", e_UNTAGGED)};
};

struct ResolveAndRouteResponse {  // the payload of RESOLVEANDROUTE_RESPONSE
    std::vector<ResolveAndRouteResult> resultList;
    std::optional<IgnoredConnectivity> ignoredConnectivity;

    ATTRIBUTES(ResolveAndRouteResponse) = {ATTRIBUTE(resultList), ATTRIBUTE(ignoredConnectivity)};
};

struct UpdateResolution {  // the topic of these streams was resolved anew
    std::vector<int64_t> streamHandleList;
    // Optional as a whole: an update without it names the streams but brings no routing, which
    // differs from a TopicRouting whose stream list is empty.
    std::optional<TopicRouting> newResolution;

    ATTRIBUTES(UpdateResolution) = {ATTRIBUTE(streamHandleList), ATTRIBUTE(newResolution)};
};

struct UpdateStreams {  // the payload of UPDATE_STREAMS
    std::vector<UpdateRoute> rerouteList;
    std::vector<UpdateResolution> reresolveList;
    Connectivity connectivity;

    // Either list may lack, so one update can carry reroutes alone, new resolutions alone or both;
    // the connectivity has no such mark.
    ATTRIBUTES(UpdateStreams) = {ATTRIBUTE(rerouteList, MAY_LACK), ATTRIBUTE(reresolveList, MAY_LACK),
                                 ATTRIBUTE(connectivity)};
};

}  // namespace Tarnwell::apimsg
