#include "zrkapi_subscriptiondataeventfactory.h"

#include "qors_assert.h"

namespace Tarnwell {

// The memory of some events, and their share of the context. Each place serves once, and the batch ends when the last
// one has been given up.
class SubscriptionDataEventFactory::Batch final : public qorma::Allocator {
public:
    explicit Batch(std::shared_ptr<const TickDeliveryContext> context) : d_context(std::move(context)) {}

    void* allocate(size_t size) override {
        QORS_ASSERT_OPT(size <= sizeof(Place));
        return &d_places[d_numTaken++];
    }
    void deallocate(void*) override { giveUp(1); }

    void giveUp(int numPlaces) {
        if (d_numLeft.fetch_sub(numPlaces, std::memory_order_acq_rel) == numPlaces) delete this;
    }

private:
    // With the counts that stand before a counted object.
    struct alignas(std::max_align_t) Place {
        std::byte bytes[sizeof(std::max_align_t) + sizeof(SubscriptionDataEventImpl)];
    };

    // The two counts lie apart, as different threads write them. The places are cleared, since another processor has
    // had them last: so they come over all at once, and not one with each event.
    std::atomic<int> d_numLeft{BATCH_SIZE};
    Place d_places[BATCH_SIZE]{};
    int d_numTaken = 0;
    const std::shared_ptr<const TickDeliveryContext> d_context;
};

SubscriptionDataEventFactory::~SubscriptionDataEventFactory() {
    if (d_numUsed < BATCH_SIZE) d_batch->giveUp(BATCH_SIZE - d_numUsed);
}

Ref<SubscriptionDataEventImpl> SubscriptionDataEventFactory::create(apimsg::SubscriptionDataPayload payload,
                                                                    const ConnectionContext& connection,
                                                                    std::optional<zrkapi_TimePoint> timeReceived) {
    qormt::LockGuard guard(d_mutex);
    if (d_numUsed == BATCH_SIZE) {
        d_batch = new Batch(d_context);
        d_numUsed = 0;
    }
    ++d_numUsed;
    std::shared_ptr<const TickDeliveryContext> unowned(std::shared_ptr<void>(), d_context.get());
    return makeFrom<SubscriptionDataEventImpl>(d_batch, std::move(unowned), std::move(payload), connection,
                                               timeReceived);
}

}  // namespace Tarnwell
