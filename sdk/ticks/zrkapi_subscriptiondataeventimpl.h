// The event of one packet of subscription data. The network thread makes it and looks at nothing; at its delivery it
// finds out whom each of its ticks is for; its iterators make the messages, on the application's thread and without a
// lock. From the delivery on it doesn't change, and several iterators may walk it at once.
//
// A message is valid until its iterator goes on, unless somebody keeps it: then it never changes, and outlives
// iterator, event and session.
#pragma once

#include <functional>
#include <optional>

#include "apimsg_subscriptiondata.h"
#include "zrkapi_deliverytable.h"
#include "zrkapi_eventpublisher.h"

namespace Tarnwell {

class SubscriptionDataEventImpl final : public DroppableEvent {
public:
    static Ref<SubscriptionDataEventImpl> create(std::shared_ptr<const TickDeliveryContext> context,
                                                 apimsg::SubscriptionDataPayload payload,
                                                 const ConnectionContext& connection,
                                                 std::optional<zrkapi_TimePoint> timeReceived = {});
    SubscriptionDataEventImpl(std::shared_ptr<const TickDeliveryContext> context,
                              apimsg::SubscriptionDataPayload payload, const ConnectionContext& connection,
                              std::optional<zrkapi_TimePoint> timeReceived);

    // For an event that is read when it arrives, when the delivery table may still lag: its maker says at once whom
    // each stream serves (null: nobody), and the table isn't asked.
    using FindList = std::function<TickDeliveryListPtr(const SubscriptionRegistryStreamId&)>;
    void takeLists(const FindList& findList);

    int eventType() const override { return ZRKAPI_EVENTTYPE_SUBSCRIPTION_DATA; }
    void beforeDelivery() override;
    void prefetchContent() const override;
    Ref<MessageIteratorImpl> createMessageIterator() override;  // no messages before the event has its lists
    Ref<DataLossEvent> createDataLossEvent() const override;

    // Reads the ticks as messages of the administrative service, under the names that it maps them to.
    Ref<MessageIteratorImpl> createAdminMessageIterator();

    const TickDeliveryContext* context() const { return d_context.get(); }
    const apimsg::SubscriptionDataPayload& payload() const { return d_payload; }
    const ConnectionContext& connection() const { return d_connection; }
    const std::optional<zrkapi_TimePoint>& timeReceived() const { return d_timeReceived; }
    std::span<const DeliveryTable::Lookup> lists() const { return d_lists; }  // one for each tick

private:
    void collectStreams();

    const std::shared_ptr<const TickDeliveryContext> d_context;  // owns nothing where the event's memory does
    const apimsg::SubscriptionDataPayload d_payload;
    const ConnectionContext d_connection;
    const std::optional<zrkapi_TimePoint> d_timeReceived;

    bool d_hasLists = false;
    std::span<DeliveryTable::Lookup> d_lists;  // one of these two
    DeliveryTable::Lookup d_onlyList{};
    std::vector<DeliveryTable::Lookup> d_severalLists;
};

}  // namespace Tarnwell
