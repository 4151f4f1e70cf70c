// Registering the services that a client provides, the sub-service codes that it serves, and events about topics.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_delivery.h"
#include "apimsg_resultcode.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

// As the end counts too, 5 to 7 is three codes. A default range is 0 to 0, which holds code 0 and
// is not empty.
struct SubServiceCodeRange {  // both ends included
    uint64_t start = 0;
    uint64_t end = 0;

    ATTRIBUTES(SubServiceCodeRange) = {ATTRIBUTE(start), ATTRIBUTE(end)};
};

// One priority goes with the whole range. Bad ranges are plain SubServiceCodeRange and have none.
struct SubServiceCodeRangePriority {
    SubServiceCodeRange range;
    uint64_t priority = 0;

    ATTRIBUTES(SubServiceCodeRangePriority) = {ATTRIBUTE(range), ATTRIBUTE(priority)};
};

// The ranges don't say which service they belong to: that is the serviceCode of the request around
// this entry. SubServiceCodeStatusEntry carries its own.
struct SubServiceCodeRegistrationEntry {
    std::vector<SubServiceCodeRangePriority> goodRanges;
    std::vector<SubServiceCodeRange> badRanges;

    ATTRIBUTES(SubServiceCodeRegistrationEntry) = {ATTRIBUTE(goodRanges, MAY_LACK), ATTRIBUTE(badRanges, MAY_LACK)};
};

// Registers one service. An unset subServiceCodes is not the same as an entry with two empty
// lists, so test the optional before reading it.
struct RegisterSubscriptionServiceRequest {  // the payload of REGISTER_SUBSCRIPTION_SERVICE_REQUEST
    std::string serviceName;
    int serviceCode = 0;
    std::string group;
    int priority = 0;
    std::optional<SubServiceCodeRegistrationEntry> subServiceCodes;

    ATTRIBUTES(RegisterSubscriptionServiceRequest) = {ATTRIBUTE(serviceName, "ServiceName"),
                                                      ATTRIBUTE(serviceCode, "ServiceCode"), ATTRIBUTE(group),
                                                      ATTRIBUTE(priority), ATTRIBUTE(subServiceCodes)};
};

struct RegisterResolveServiceRequest {  // the payload of REGISTER_RESOLVE_SERVICE_REQUEST
    int serviceCode = 0;

    ATTRIBUTES(RegisterResolveServiceRequest) = {ATTRIBUTE(serviceCode, "ServiceCode")};
};

struct RegisterRequestServiceRequestEntry {
    int serviceCode = 0;

    ATTRIBUTES(RegisterRequestServiceRequestEntry) = {ATTRIBUTE(serviceCode, "ServiceCode")};
};

// One request can name several services, where the subscription and resolve requests hold one
// each.
struct RegisterRequestServiceRequest {  // the payload of REGISTER_REQUEST_SERVICE_REQUEST
    std::vector<RegisterRequestServiceRequestEntry> list;

    ATTRIBUTES(RegisterRequestServiceRequest) = {ATTRIBUTE(list, MAY_LACK)};
};

struct DeregisterServiceEntry {
    int serviceCode = 0;

    ATTRIBUTES(DeregisterServiceEntry) = {ATTRIBUTE(serviceCode, "ServiceCode")};
};

// Entries have a code but no name or group, so two registrations under one code can't be told
// apart here.
struct DeregisterService {  // the payload of DEREGISTER_SERVICE
    std::vector<DeregisterServiceEntry> list;

    ATTRIBUTES(DeregisterService) = {ATTRIBUTE(list, MAY_LACK)};
};

struct RegisterSubscriptionServiceResponse {  // the payload of REGISTER_SUBSCRIPTION_SERVICE_RESPONSE
    ResultCode resultCode;

    ATTRIBUTES(RegisterSubscriptionServiceResponse) = {ATTRIBUTE(resultCode)};
};

struct RegisterResolveServiceResponse {  // the payload of REGISTER_RESOLVE_SERVICE_RESPONSE
    ResultCode resultCode;

    ATTRIBUTES(RegisterResolveServiceResponse) = {ATTRIBUTE(resultCode)};
};

// Has no service code, so a result can be tied to an entry of RegisterRequestServiceRequest by its
// position in the list alone. Keep the order when filling or reading it.
struct RegisterRequestServiceResponseEntry {
    ResultCode resultCode;

    ATTRIBUTES(RegisterRequestServiceResponseEntry) = {ATTRIBUTE(resultCode)};
};

struct RegisterRequestServiceResponse {  // the payload of REGISTER_REQUEST_SERVICE_RESPONSE
    std::vector<RegisterRequestServiceResponseEntry> list;

    ATTRIBUTES(RegisterRequestServiceResponse) = {ATTRIBUTE(list, MAY_LACK)};
};

// The fields of SubServiceCodeRegistrationEntry plus the service code, since one status message
// can cover several services.
struct SubServiceCodeStatusEntry {
    int serviceCode = 0;
    std::vector<SubServiceCodeRangePriority> goodRanges;
    std::vector<SubServiceCodeRange> badRanges;

    ATTRIBUTES(SubServiceCodeStatusEntry) = {ATTRIBUTE(serviceCode), ATTRIBUTE(goodRanges, MAY_LACK),
                                             ATTRIBUTE(badRanges, MAY_LACK)};
};

struct SubServiceCodeStatus {  // the payload of SUB_SERVICE_CODE_STATUS
    std::vector<SubServiceCodeStatusEntry> list;

    ATTRIBUTES(SubServiceCodeStatus) = {ATTRIBUTE(list, MAY_LACK)};
};

// The hint and the flag hold for the whole span of codes, so codes whose states differ need
// entries of their own.
struct ServiceCodeStateEntry {
    int serviceCodeBegin = 0;
    int serviceCodeEnd = 0;
    int dynamicLoadHint = 0;
    bool highWaterMarkReached = false;

    ATTRIBUTES(ServiceCodeStateEntry) = {ATTRIBUTE(serviceCodeBegin), ATTRIBUTE(serviceCodeEnd),
                                         ATTRIBUTE(dynamicLoadHint), ATTRIBUTE(highWaterMarkReached)};
};

// The list is not marked MAY_LACK, unlike those of the registration messages above.
struct ServiceCodeStateIndication {  // the payload of SERVICE_STATE_INDICATION
    std::vector<ServiceCodeStateEntry> serviceCodeStateEntry;

    ATTRIBUTES(ServiceCodeStateIndication) = {ATTRIBUTE(serviceCodeStateEntry)};
};

// A default object can't be told from one whose status was set to false.
struct NodeStatus {
    bool status = false;

    ATTRIBUTES(NodeStatus) = {ATTRIBUTE(status)};
};

// The handle is raw bytes: it may contain zeros, and its length comes from the vector, not from a
// terminator.
struct InstanceHandleNotification {
    std::vector<char> instanceHandle;

    ATTRIBUTES(InstanceHandleNotification) = {ATTRIBUTE(instanceHandle, "InstanceHandle")};
};

// dataLoss is 0, the place of DataLoss among the types of Choice. A new alternative needs the same
// place in the types, the enum and SELECTIONS.
struct ProtocolAdminEvents : qenat::Choice<DataLoss> {
    enum { dataLoss };

    SELECTIONS(ProtocolAdminEvents) = {SELECTION(dataLoss, "DataLoss")};
};

// Wraps the string in a struct, so an event's list holds entries and not bare strings.
struct TopicEventEntry {
    std::string topic;

    ATTRIBUTES(TopicEventEntry) = {ATTRIBUTE(topic, "Topic")};
};

// Has the same shape as TopicUnavailableEvent and AvailableTopicListEvent. What the list means is
// told by the type alone, so pick it with care.
struct TopicAvailableEvent {
    std::vector<TopicEventEntry> list;

    ATTRIBUTES(TopicAvailableEvent) = {ATTRIBUTE(list, "List")};
};

struct TopicUnavailableEvent {
    std::vector<TopicEventEntry> list;

    ATTRIBUTES(TopicUnavailableEvent) = {ATTRIBUTE(list, "List")};
};

struct AvailableTopicListEvent {
    std::vector<TopicEventEntry> list;

    ATTRIBUTES(AvailableTopicListEvent) = {ATTRIBUTE(list, "List")};
};

// Not the element of the lists above, which is TopicEventEntry. This one adds a source and a
// correlationId, which is 0 until set.
struct Topic {
    std::string topicString;
    std::string pricingSource;
    int correlationId = 0;

    ATTRIBUTES(Topic) = {ATTRIBUTE(topicString), ATTRIBUTE(pricingSource), ATTRIBUTE(correlationId)};
};

}  // namespace Tarnwell::apimsg
