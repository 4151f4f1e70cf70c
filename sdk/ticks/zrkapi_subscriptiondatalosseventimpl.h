// Stands in a full queue for the data events that were dropped there, and counts their ticks, stream by stream, until
// the application begins to read it. It gives DataLoss messages for the subscriptions that the streams served when it
// was delivered; all its iterators give the same, however late they come.
#pragma once

#include <unordered_map>

#include "zrkapi_deliverytable.h"
#include "zrkapi_eventpublisher.h"

namespace Tarnwell {

class SubscriptionDataLossEventImpl final : public DataLossEvent {
public:
    explicit SubscriptionDataLossEventImpl(std::shared_ptr<const TickDeliveryContext> context);

    bool absorb(const EventImpl& dropped) override;  // a SubscriptionDataEventImpl

    int eventType() const override { return ZRKAPI_EVENTTYPE_ADMIN; }
    void beforeDelivery() override;
    Ref<MessageIteratorImpl> createMessageIterator() override;

private:
    class Iterator;

    struct Loss {
        int32_t numTicks = 0;
        bool isLookedUp = false;
        TickDeliveryListPtr list;
    };
    using Losses = std::unordered_map<SubscriptionRegistryStreamId, Loss, SubscriptionRegistryStreamIdHashFunc>;

    void lookUpNewStreams() REQUIRES(d_mutex);

    const std::shared_ptr<const TickDeliveryContext> d_context;
    const int32_t d_id;  // counts through the process
    zrkapi_TimePoint d_timeCreated;

    qormt::Mutex d_mutex;  // before that of the delivery table
    bool d_isOpen GUARDED_BY(d_mutex) = true;
    Losses d_losses GUARDED_BY(d_mutex);  // they don't change once it is closed
};

}  // namespace Tarnwell
