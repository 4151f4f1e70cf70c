// The records of subscriptions, and of the data sets that carry them. They are read and changed under the subscription
// manager's mutex. A session may have hundreds of thousands: their members stand so that no bytes are lost between
// them.
#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "zrkapi_deliverytable.h"
#include "zrkapi_ongoingupdatetype.h"
#include "zrkapi_snapshotcontext.h"

namespace Tarnwell {

struct DataSetInfo;
struct SubscriptionInfo;
using DataSetPtr = std::shared_ptr<DataSetInfo>;
using DataSets = std::vector<DataSetPtr>;
using SubscriptionPtr = std::shared_ptr<SubscriptionInfo>;
using SharedText = std::shared_ptr<const std::string>;

// Why a request is sent.
enum class OperationType { SUBSCRIBE, RESUBSCRIBE, REROUTE, FAILOVER, RERESOLVE };
constexpr std::array<std::string_view, 5> enumerators(OperationType) {
    return {"subscribe", "resubscribe", "reroute", "failover", "reresolve"};
}
const char* reasonText(OperationType operation);  // what status messages say of it
OngoingUpdateType updateTypeFor(OperationType operation);

// Whether an update may take the place of the current one.
bool mayStartUpdate(OngoingUpdateType current, OngoingUpdateType requested);

// What one call of the application has asked for.
struct SubscriptionRequestInfo {
    SharedText topic;  // with its service and prefix
    bool isResolved = false;
    SharedText requestLabel;
    std::optional<int> resubscriptionId{};
    Ref<ServiceImpl> service{};  // once it is open

    std::string_view serviceName() const;
    bool requiresResolution() const { return !isResolved && service->requiresResolution(); }
};

// Shared by the data sets that are to be replaced, and owned by them alone: it is over when they let go of it. The
// successors take their place when the first of them is open. Without successors, and of type NONE, it stands for a
// request whose answer will bring them.
struct OngoingUpdate {
    OngoingUpdateType type = OngoingUpdateType::NONE;
    DataSets successors{};
};

struct DataSetInfo {
    struct Stream {
        int64_t id;
        int64_t handle;

        bool operator==(const Stream&) const = default;
    };

    DataSetInfo(SubscriptionInfo* subscription, Ref<ServiceImpl> service, SharedText uts);
    DataSetInfo(SubscriptionInfo* subscription, const SubscriptionRequestInfo& request, const std::string& uts);

    DataSetPtr makeReplacement() const;  // the same data set under the same id, not placed yet

    const std::string& uts() const { return *sharedUts; }
    unsigned serviceCode() const { return unsigned(service->defaultServiceId); }
    OngoingUpdateType updateType() const { return update ? update->type : OngoingUpdateType::NONE; }
    bool hasStreamOn(const ConnectionContext& other) const { return stream && connection == other; }
    TickDeliveryInfo tickDeliveryInfo() const;

    // Whether anybody still wants it opened.
    bool isCurrent() const { return isInUse ? updateType() == OngoingUpdateType::NONE : !origin.expired(); }

    SubscriptionInfo* const subscription;  // whoever holds the data set holds that too
    const Ref<ServiceImpl> service;
    const SharedText sharedUts;  // the topic itself, where the two are equal
    int64_t dataSetId;           // the application's name for its stream

    std::optional<Stream> stream;  // only while it is in use and in the stream table
    std::optional<ConnectionContext> connection;

    bool isInUse = false;      // one of its subscription's data sets
    bool isDelivered = false;  // it has a stream, and isn't a template's
    bool isReportedActive = false;
    bool hasMissedFailover = false;  // because of its update

    // Among those that share its stream, for the stream table.
    uint32_t placeById = 0;
    uint32_t placeByHandle = 0;

    std::shared_ptr<OngoingUpdate> update;  // that replaces it
    std::weak_ptr<OngoingUpdate> origin;    // that it is a successor in
};

struct SubscriptionInfo : std::enable_shared_from_this<SubscriptionInfo> {
    enum State : uint8_t {  // never backwards
        NEW = ZRKAPI_SUBSCRIPTIONSTATUS_NEW,
        PENDING = ZRKAPI_SUBSCRIPTIONSTATUS_PENDING,
        SUBSCRIBED = ZRKAPI_SUBSCRIPTIONSTATUS_SUBSCRIBED,
        TERMINATED = ZRKAPI_SUBSCRIPTIONSTATUS_TERMINATED
    };

    const std::string& topic() const { return *requestInfo.topic; }
    bool hasEnded() const { return state == TERMINATED; }

    // These three are given up at its end, although late answers may keep the record.
    OwnedCorrelationId correlationId;
    Ref<UserHandleImpl> identity;
    std::shared_ptr<SnapshotContext> snapshotContext;  // of a request template

    SubscriptionRequestInfo requestInfo;
    DataSets dataSets;
    std::list<SubscriptionRequestInfo> pendingResubscriptions;  // the oldest first

    // Of the last request that is to give it data sets, other than a resubscription. Earlier ones no longer count.
    uint64_t attempt = 0;
    std::optional<ConnectionContext> connection;

    std::atomic<State> state = NEW;  // is read without the mutex, too
    bool terminateOnFailover = false;
    // On the legacy road one request gives it its one stream, on the connection that serves its service.
    bool isLegacy = false;
    bool isResubscribing = false;  // the oldest pending one is under way, or waits for an endpoint or for its service
};

}  // namespace Tarnwell
