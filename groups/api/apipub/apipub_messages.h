// What a publisher and the network could say to each other about services, topics and subscriptions.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_resultcode.h"
#include "qenat_type.h"

namespace Tarnwell::apipub {

// ---- Registration

struct RegisterServiceRequest {
    int serviceCode = 0;
    std::string group;
    int priority = 0;

    CAPITALIZED_ATTRIBUTES(RegisterServiceRequest) = {ATTRIBUTE(serviceCode, "ServiceCode"), ATTRIBUTE(group),
                                                      ATTRIBUTE(priority)};
};

struct RegisterPreSubscriptionServiceRequest {
    int serviceCode = 0;

    CAPITALIZED_ATTRIBUTES(RegisterPreSubscriptionServiceRequest) = {ATTRIBUTE(serviceCode, "ServiceCode")};
};

struct RegisterServiceResponse {
    apimsg::ResultCode resultCode;

    CAPITALIZED_ATTRIBUTES(RegisterServiceResponse) = {ATTRIBUTE(resultCode)};
};

struct DeregisterService {
    int serviceCode = 0;

    CAPITALIZED_ATTRIBUTES(DeregisterService) = {ATTRIBUTE(serviceCode, "ServiceCode")};
};

// ---- Topics

struct CreateTopicEntry {
    std::string topic;
    std::optional<bool> topicActivationStateHint;

    CAPITALIZED_ATTRIBUTES(CreateTopicEntry) = {ATTRIBUTE(topic),
                                                ATTRIBUTE(topicActivationStateHint, "TopicActivationStateHint")};
};

struct CreateTopic {
    std::vector<CreateTopicEntry> list;

    CAPITALIZED_ATTRIBUTES(CreateTopic) = {ATTRIBUTE(list)};
};

struct CreateTopicResponseEntry {
    int requestIndex = 0;
    apimsg::ResultCode resultCode;
    int64_t topicId = 0;
    bool activated = false;
    std::optional<unsigned> lastTickSequence;

    CAPITALIZED_ATTRIBUTES(CreateTopicResponseEntry) = {ATTRIBUTE(requestIndex), ATTRIBUTE(resultCode),
                                                        ATTRIBUTE(topicId), ATTRIBUTE(activated, "Activated"),
                                                        ATTRIBUTE(lastTickSequence, "LastTickSequence")};
};

struct CreateTopicResponse {
    std::vector<CreateTopicResponseEntry> list;

    CAPITALIZED_ATTRIBUTES(CreateTopicResponse) = {ATTRIBUTE(list)};
};

struct ActivateTopicEntry {
    int64_t topicId = 0;
    std::optional<unsigned> lastTickSequence;

    CAPITALIZED_ATTRIBUTES(ActivateTopicEntry) = {ATTRIBUTE(topicId), ATTRIBUTE(lastTickSequence, "LastTickSequence")};
};

struct ActivateTopic {
    std::vector<ActivateTopicEntry> list;

    CAPITALIZED_ATTRIBUTES(ActivateTopic) = {ATTRIBUTE(list)};
};

struct DeactivateTopicEntry {
    int64_t topicId = 0;
    apimsg::ResultCode resultCode;

    CAPITALIZED_ATTRIBUTES(DeactivateTopicEntry) = {ATTRIBUTE(topicId), ATTRIBUTE(resultCode)};
};

struct DeactivateTopic {
    std::vector<DeactivateTopicEntry> list;

    CAPITALIZED_ATTRIBUTES(DeactivateTopic) = {ATTRIBUTE(list)};
};

struct DeleteTopicEntry {
    apimsg::ResultCode resultCode;
    int64_t topicId = 0;

    CAPITALIZED_ATTRIBUTES(DeleteTopicEntry) = {ATTRIBUTE(resultCode), ATTRIBUTE(topicId)};
};

struct DeleteTopic {
    std::vector<DeleteTopicEntry> list;

    CAPITALIZED_ATTRIBUTES(DeleteTopic) = {ATTRIBUTE(list)};
};

// ---- Subscriptions

struct SubscribeEntry {
    std::string topic;
    std::string filters;
    int64_t topicId = 0;

    CAPITALIZED_ATTRIBUTES(SubscribeEntry) = {ATTRIBUTE(topic), ATTRIBUTE(filters), ATTRIBUTE(topicId)};
};

struct Subscribe {
    std::vector<SubscribeEntry> list;

    CAPITALIZED_ATTRIBUTES(Subscribe) = {ATTRIBUTE(list)};
};

struct ResubscribeEntry {
    int64_t topicId = 0;
    std::string newFilters;

    CAPITALIZED_ATTRIBUTES(ResubscribeEntry) = {ATTRIBUTE(topicId), ATTRIBUTE(newFilters)};
};

struct Resubscribe {
    std::vector<ResubscribeEntry> list;

    CAPITALIZED_ATTRIBUTES(Resubscribe) = {ATTRIBUTE(list)};
};

struct DesubscribeEntry {
    int64_t topicId = 0;

    CAPITALIZED_ATTRIBUTES(DesubscribeEntry) = {ATTRIBUTE(topicId)};
};

struct Desubscribe {
    std::vector<DesubscribeEntry> list;

    CAPITALIZED_ATTRIBUTES(Desubscribe) = {ATTRIBUTE(list)};
};

struct RecapRequestEntry {
    int64_t topicId = 0;

    CAPITALIZED_ATTRIBUTES(RecapRequestEntry) = {ATTRIBUTE(topicId)};
};

struct RecapRequest {
    std::vector<RecapRequestEntry> list;

    CAPITALIZED_ATTRIBUTES(RecapRequest) = {ATTRIBUTE(list)};
};

}  // namespace Tarnwell::apipub
