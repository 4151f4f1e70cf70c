// Where subscription data comes from and how it reaches the subscriber: sources and their sequence numbers, multicast
// endpoints, filters, and the request to send current values again.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_resultcode.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

struct SourceIdAndSequenceNumber {
    int sourceId = 0;
    int sequenceNumber = 0;

    ATTRIBUTES(SourceIdAndSequenceNumber) = {ATTRIBUTE(sourceId, "SourceId"),
                                             ATTRIBUTE(sequenceNumber, "SequenceNumber")};
};

struct Recap {
    int64_t subscriptionHandle = 0;
    std::optional<SourceIdAndSequenceNumber> resumeFrom;

    ATTRIBUTES(Recap) = {ATTRIBUTE(subscriptionHandle), ATTRIBUTE(resumeFrom)};
};

struct RecapRequest {  // the payload of RECAP_REQUEST
    std::vector<Recap> recapList;

    ATTRIBUTES(RecapRequest) = {ATTRIBUTE(recapList)};
};

struct RecapResult {
    int64_t subscriptionHandle = 0;
    ResultCode resultCode;

    ATTRIBUTES(RecapResult) = {ATTRIBUTE(subscriptionHandle), ATTRIBUTE(resultCode)};
};

struct RecapResponse {  // the payload of RECAP_RESPONSE
    std::vector<RecapResult> recapResults;

    ATTRIBUTES(RecapResponse) = {ATTRIBUTE(recapResults)};
};

struct TopicContextEntry {
    int group = 0;
    int publisher = 0;
    int sourceId = 0;
    int sequenceNumber = 0;

    ATTRIBUTES(TopicContextEntry) = {ATTRIBUTE(group), ATTRIBUTE(publisher), ATTRIBUTE(sourceId),
                                     ATTRIBUTE(sequenceNumber)};
};

struct TopicContext {  // in subscription data, the value of field 10100
    std::vector<TopicContextEntry> list;

    ATTRIBUTES(TopicContext) = {ATTRIBUTE(list, "List")};
};

struct TopicListRecapEntry {
    std::vector<std::string> topics;
    std::vector<std::string> groups;

    ATTRIBUTES(TopicListRecapEntry) = {ATTRIBUTE(topics, "Topics"), ATTRIBUTE(groups, "Groups")};
};

struct TopicListRecap {  // in subscription data, the value of field 10101
    std::vector<TopicListRecapEntry> list;

    ATTRIBUTES(TopicListRecap) = {ATTRIBUTE(list, "List")};
};

using FieldId = qenat::Customized<int, qenat::isWithin<10100, 10101>>;

struct MulticastEndpoint {
    std::string ipAddress;
    int udpPort = 0;
    int pgmPort = 0;

    ATTRIBUTES(MulticastEndpoint) = {ATTRIBUTE(ipAddress), ATTRIBUTE(udpPort), ATTRIBUTE(pgmPort)};
};

struct MulticastEndpointRange {  // what a subscriber can receive
    std::string ipAddress;
    std::optional<std::string> mask;
    int udpPortStart = 0;
    int udpPortEnd = 0;
    int pgmPortStart = 0;
    int pgmPortEnd = 0;

    ATTRIBUTES(MulticastEndpointRange) = {ATTRIBUTE(ipAddress),  ATTRIBUTE(mask),         ATTRIBUTE(udpPortStart),
                                          ATTRIBUTE(udpPortEnd), ATTRIBUTE(pgmPortStart), ATTRIBUTE(pgmPortEnd)};
};

struct EventFilter {  // the events that a subscription is to receive
    std::vector<int> permittedEventIds;

    ATTRIBUTES(EventFilter) = {ATTRIBUTE(permittedEventIds, MAY_LACK)};
};

struct FieldIdWhitelist {  // the fields that a subscription's events are to keep
    std::vector<int> permittedFieldIds;

    ATTRIBUTES(FieldIdWhitelist) = {ATTRIBUTE(permittedFieldIds, MAY_LACK)};
};

struct ContentFilter : qenat::Choice<FieldIdWhitelist> {
    enum { fieldIdWhitelist };

    SELECTIONS(ContentFilter) = {SELECTION(fieldIdWhitelist)};
};

struct FieldIdentifier : qenat::Choice<int, std::string> {
    enum { aPIFieldId, mnemonic };

    SELECTIONS(FieldIdentifier) = {SELECTION(aPIFieldId, "APIFieldId"), SELECTION(mnemonic)};
};

struct DataLoss {  // events were dropped
    std::optional<std::string> id;
    std::optional<std::string> source;
    std::optional<int64_t> numEventsDropped;

    ATTRIBUTES(DataLoss) = {ATTRIBUTE(id), ATTRIBUTE(source), ATTRIBUTE(numEventsDropped)};
};

}  // namespace Tarnwell::apimsg
