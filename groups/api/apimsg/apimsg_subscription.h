// Subscribing by topic string: requests, their results, and subscriptions that are lost.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "apimsg_delivery.h"
#include "apimsg_resultcode.h"
#include "qenat_type.h"

namespace Tarnwell::apimsg {

// Holds the data of the messages that start, renew, end, trace and sync subscriptions, and of
// those that report some as lost or ask for a rebalance. Requests carry lists, of topics or of
// handles, and the responses carry lists of results with a ResultCode in each entry, so a part of
// a request can fail while the rest succeeds. The handle in a result is what later requests name
// the subscription by. There is no behaviour here: each struct names its members a second time in
// ATTRIBUTES, in the order of declaration, and a change to one list has to be made in the other.
struct SubscriptionRequest {  // the payload of SUBSCRIPTION_REQUEST
    std::vector<std::string> availableDataDictionaryList;
    bool downloadDataDictionary = false;
    bool resolveRequired = false;
    std::vector<std::string> topicStringList;
    std::vector<SourceIdAndSequenceNumber> contextList;
    std::vector<MulticastEndpointRange> multicastEndpointRanges;

    ATTRIBUTES(SubscriptionRequest) = {ATTRIBUTE(availableDataDictionaryList, MAY_LACK),
                                       ATTRIBUTE(downloadDataDictionary),
                                       ATTRIBUTE(resolveRequired),
                                       ATTRIBUTE(topicStringList, MAY_LACK),
                                       ATTRIBUTE(contextList),
                                       ATTRIBUTE(multicastEndpointRanges)};
};

// The outcome for one topic. Nothing here ties the other members to resultCode, so look at the
// code first: ids that were not set read as 0, and an optional that was not set is absent.
struct SubscriptionResult {
    std::string uts;
    ResultCode resultCode;
    int64_t subscriptionStreamId = 0;
    int64_t subscriptionHandle = 0;
    // May be empty, and carries MAY_LACK, unlike the main stream id; don't take the first element
    // without a check.
    std::vector<int64_t> alternateSubscriptionStreamIds;
    std::optional<MulticastEndpoint> multicastEndpoint;
    std::optional<EventFilter> eventFilter;
    std::optional<ContentFilter> contentFilter;

    ATTRIBUTES(SubscriptionResult) = {ATTRIBUTE(uts),
                                      ATTRIBUTE(resultCode),
                                      ATTRIBUTE(subscriptionStreamId),
                                      ATTRIBUTE(subscriptionHandle),
                                      ATTRIBUTE(alternateSubscriptionStreamIds, MAY_LACK),
                                      ATTRIBUTE(multicastEndpoint),
                                      ATTRIBUTE(eventFilter),
                                      ATTRIBUTE(contentFilter)};
};

struct SubscriptionResponse {  // the payload of SUBSCRIPTION_RESPONSE
    std::vector<SubscriptionResult> subscriptionResult;

    ATTRIBUTES(SubscriptionResponse) = {ATTRIBUTE(subscriptionResult)};
};

// Pairs a topic with the handle it already has. A SubscriptionRequest carries its topics as bare
// strings instead, since there is no handle yet.
struct Resubscription {
    std::string topicString;
    int64_t subscriptionHandle = 0;

    ATTRIBUTES(Resubscription) = {ATTRIBUTE(topicString), ATTRIBUTE(subscriptionHandle)};
};

// Has a single resolveRequired for the whole list, so topics that differ in it need separate
// requests.
struct ResubscriptionRequest {  // the payload of RESUBSCRIPTION_REQUEST
    bool resolveRequired = false;
    std::vector<Resubscription> resubscriptionList;
    std::vector<MulticastEndpointRange> multicastEndpointRanges;

    ATTRIBUTES(ResubscriptionRequest) = {ATTRIBUTE(resolveRequired), ATTRIBUTE(resubscriptionList, MAY_LACK),
                                         ATTRIBUTE(multicastEndpointRanges)};
};

// Has the same members in the same order as SubscriptionResult, yet is a type of its own; a member
// added to one isn't added to the other.
struct ResubscriptionResult {
    std::string uts;
    ResultCode resultCode;
    int64_t subscriptionStreamId = 0;
    int64_t subscriptionHandle = 0;
    std::vector<int64_t> alternateSubscriptionStreamIds;
    std::optional<MulticastEndpoint> multicastEndpoint;
    std::optional<EventFilter> eventFilter;
    std::optional<ContentFilter> contentFilter;

    ATTRIBUTES(ResubscriptionResult) = {ATTRIBUTE(uts),
                                        ATTRIBUTE(resultCode),
                                        ATTRIBUTE(subscriptionStreamId),
                                        ATTRIBUTE(subscriptionHandle),
                                        ATTRIBUTE(alternateSubscriptionStreamIds, MAY_LACK),
                                        ATTRIBUTE(multicastEndpoint),
                                        ATTRIBUTE(eventFilter),
                                        ATTRIBUTE(contentFilter)};
};

struct ResubscriptionResponse {  // the payload of RESUBSCRIPTION_RESPONSE
    std::vector<ResubscriptionResult> resubscriptionResult;

    ATTRIBUTES(ResubscriptionResponse) = {ATTRIBUTE(resubscriptionResult)};
};

// Names subscriptions by handle alone, without their topics, so the handles from the results have
// to be kept until then.
struct DesubscriptionRequest {  // the payload of UNSUBSCRIPTION_REQUEST
    std::vector<int64_t> subscriptionHandle;

    ATTRIBUTES(DesubscriptionRequest) = {ATTRIBUTE(subscriptionHandle)};
};

// The handle comes back beside its code, so a result can be matched to the request by handle and
// needn't be matched by position.
struct DesubscriptionResult {
    ResultCode resultCode;
    int64_t subscriptionHandle = 0;

    ATTRIBUTES(DesubscriptionResult) = {ATTRIBUTE(resultCode), ATTRIBUTE(subscriptionHandle)};
};

struct DesubscriptionResponse {  // the payload of UNSUBSCRIPTION_RESPONSE
    std::vector<DesubscriptionResult> desubscriptionResult;

    ATTRIBUTES(DesubscriptionResponse) = {ATTRIBUTE(desubscriptionResult)};
};

struct UnsubscriptionRequest {  // as DesubscriptionRequest, but in no message
    std::vector<int64_t> subscriptionHandle;

    ATTRIBUTES(UnsubscriptionRequest) = {ATTRIBUTE(subscriptionHandle)};
};

// Equal in its members and their order to DesubscriptionResult, but the two don't convert into
// each other.
struct UnsubscriptionResult {
    ResultCode resultCode;
    int64_t subscriptionHandle = 0;

    ATTRIBUTES(UnsubscriptionResult) = {ATTRIBUTE(resultCode), ATTRIBUTE(subscriptionHandle)};
};

struct UnsubscriptionResponse {  // as DesubscriptionResponse, but in no message
    std::vector<UnsubscriptionResult> unsubscriptionResult;

    ATTRIBUTES(UnsubscriptionResponse) = {ATTRIBUTE(unsubscriptionResult)};
};

// Four separate lists. The type doesn't tie their lengths together, so compare sizes before using
// an index from one in another: the last two carry MAY_LACK and can be empty while the first two
// are not.
struct SubscriptionLost {  // the payload of SUBSCRIPTION_LOST
    std::vector<int64_t> subscriptionStreamId;
    std::vector<ResultCode> result;
    std::vector<int64_t> subscriptionHandles;
    std::vector<std::string> newUTS;

    ATTRIBUTES(SubscriptionLost) = {ATTRIBUTE(subscriptionStreamId), ATTRIBUTE(result),
                                    ATTRIBUTE(subscriptionHandles, MAY_LACK), ATTRIBUTE(newUTS, MAY_LACK)};
};

// Both numbers together give the pace: 50 per iteration with 200000 microseconds between
// iterations comes to about 250 subscriptions a second, if the work itself takes no time. Both
// start at 0, which describes no pace, so set them.
struct RebalanceRate {
    int subscriptionsRebalancedPerIteration = 0;
    int microsecondsBetweenIterations = 0;

    ATTRIBUTES(RebalanceRate) = {ATTRIBUTE(subscriptionsRebalancedPerIteration),
                                 ATTRIBUTE(microsecondsBetweenIterations)};
};

// Both alternatives are an int, so the type of the value can't tell which one is meant; only the
// selection can. The enumerators 0 and 1, the template arguments and SELECTIONS therefore have to
// keep the same order.
struct Amount : qenat::Choice<int, int> {
    enum { percentage, number };

    SELECTIONS(Amount) = {SELECTION(percentage), SELECTION(number)};
};

// The two flags carry MAY_LACK and start as false, so one that nobody sets reads as a rebalance
// that isn't global and doesn't exclude the producer.
struct SubscriptionRebalance {  // the payload of SUBSCRIPTION_REBALANCE
    std::vector<int> serviceCodes;
    bool isGlobalRebalance = false;
    RebalanceRate rebalanceRate;
    Amount rebalanceAmount;
    bool excludeProducerFromReroute = false;

    ATTRIBUTES(SubscriptionRebalance) = {ATTRIBUTE(serviceCodes), ATTRIBUTE(isGlobalRebalance, MAY_LACK),
                                         ATTRIBUTE(rebalanceRate), ATTRIBUTE(rebalanceAmount),
                                         ATTRIBUTE(excludeProducerFromReroute, MAY_LACK)};
};

// Either id may be absent, and the type allows both or neither. An absent id differs from one that
// is 0, so test the optional and not its value.
struct TraceSubscriptionRequest {  // the payload of TRACE_SUBSCRIPTION_REQUEST
    std::optional<int64_t> subscriptionHandle;
    std::optional<int64_t> internalId;

    ATTRIBUTES(TraceSubscriptionRequest) = {ATTRIBUTE(subscriptionHandle), ATTRIBUTE(internalId)};
};

struct SyncRequest {  // the payload of SYNC_REQUEST
    std::vector<int64_t> subscriptionHandles;

    ATTRIBUTES(SyncRequest) = {ATTRIBUTE(subscriptionHandles)};
};

// The handle stands before the code, the reverse of DesubscriptionResult, so neither struct can
// stand in for the other.
struct SyncResult {  // other ids than in the results above
    int64_t subscriptionHandle = 0;
    ResultCode resultCode;

    ATTRIBUTES(SyncResult) = {ATTRIBUTE(subscriptionHandle), ATTRIBUTE(resultCode)};
};

struct SyncResponse {  // the payload of SYNC_RESPONSE
    std::vector<SyncResult> syncResults;

    ATTRIBUTES(SyncResponse) = {ATTRIBUTE(syncResults)};
};

}  // namespace Tarnwell::apimsg
