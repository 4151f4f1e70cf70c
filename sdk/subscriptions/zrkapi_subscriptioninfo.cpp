#include "zrkapi_subscriptioninfo.h"

#include <atomic>

#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {
namespace {

// By OperationType.
constexpr struct {
    const char* reason;
    OngoingUpdateType update;
} operations[] = {{"Subscriber made a subscription", OngoingUpdateType::NONE},
                  {"Subscriber made a resubscription", OngoingUpdateType::RESUBSCRIBE},
                  {"Backend requested reroute", OngoingUpdateType::REROUTE},
                  {"Subscription failover", OngoingUpdateType::FAILOVER},
                  {"Backend requested reresolution", OngoingUpdateType::RERESOLVE}};

std::atomic<int64_t> s_numDataSets{0};

}  // namespace

const char* reasonText(OperationType operation) { return operations[size_t(operation)].reason; }
OngoingUpdateType updateTypeFor(OperationType operation) { return operations[size_t(operation)].update; }

bool mayStartUpdate(OngoingUpdateType current, OngoingUpdateType requested) {
    using enum OngoingUpdateType;
    if (current == NONE || requested == RESUBSCRIBE) return true;
    if (current == RESUBSCRIBE) return false;
    return requested == RERESOLVE || (requested == RERESOLVE_WITH_UTS && current != RERESOLVE);
}

std::string_view SubscriptionRequestInfo::serviceName() const { return SubscriptionStringUtil::serviceName(*topic); }

DataSetInfo::DataSetInfo(SubscriptionInfo* subscription, Ref<ServiceImpl> service, SharedText uts)
    : subscription(subscription), service(std::move(service)), sharedUts(std::move(uts)), dataSetId(++s_numDataSets) {}

DataSetInfo::DataSetInfo(SubscriptionInfo* subscription, const SubscriptionRequestInfo& request, const std::string& uts)
    : DataSetInfo(subscription, request.service,
                  uts == *request.topic ? request.topic : std::make_shared<const std::string>(uts)) {}

DataSetPtr DataSetInfo::makeReplacement() const {
    const auto replacement = std::make_shared<DataSetInfo>(subscription, service, sharedUts);
    replacement->dataSetId = dataSetId;
    return replacement;
}

TickDeliveryInfo DataSetInfo::tickDeliveryInfo() const { return {subscription->correlationId, service, dataSetId}; }

}  // namespace Tarnwell
