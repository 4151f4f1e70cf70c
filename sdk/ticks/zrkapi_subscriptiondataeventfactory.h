// Makes the data events of a feed. They are made on a network thread and end on the application's: if each took its
// memory and its share of the context by itself, the two threads would meet in the heap and in that count for every
// packet. So both are taken for some events at once. Any thread may call it.
#pragma once

#include "zrkapi_subscriptiondataeventimpl.h"

namespace Tarnwell {

class SubscriptionDataEventFactory {
public:
    explicit SubscriptionDataEventFactory(std::shared_ptr<const TickDeliveryContext> context)
        : d_context(std::move(context)) {}
    ~SubscriptionDataEventFactory();  // its events may live on

    Ref<SubscriptionDataEventImpl> create(apimsg::SubscriptionDataPayload payload, const ConnectionContext& connection,
                                          std::optional<zrkapi_TimePoint> timeReceived);

private:
    static constexpr int BATCH_SIZE = 32;
    class Batch;

    const std::shared_ptr<const TickDeliveryContext> d_context;

    qormt::Mutex d_mutex;  // a leaf
    int d_numUsed GUARDED_BY(d_mutex) = BATCH_SIZE;
    Batch* d_batch GUARDED_BY(d_mutex) = nullptr;  // it lasts while it has places that are unused
};

}  // namespace Tarnwell
