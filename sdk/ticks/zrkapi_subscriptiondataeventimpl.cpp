#include "zrkapi_subscriptiondataeventimpl.h"

#include "zrkapi_subscriptiondataeventiterator.h"
#include "zrkapi_subscriptiondatalosseventimpl.h"

namespace Tarnwell {

Ref<SubscriptionDataEventImpl> SubscriptionDataEventImpl::create(std::shared_ptr<const TickDeliveryContext> context,
                                                                 apimsg::SubscriptionDataPayload payload,
                                                                 const ConnectionContext& connection,
                                                                 std::optional<zrkapi_TimePoint> timeReceived) {
    return make<SubscriptionDataEventImpl>(std::move(context), std::move(payload), connection, timeReceived);
}

SubscriptionDataEventImpl::SubscriptionDataEventImpl(std::shared_ptr<const TickDeliveryContext> context,
                                                     apimsg::SubscriptionDataPayload payload,
                                                     const ConnectionContext& connection,
                                                     std::optional<zrkapi_TimePoint> timeReceived)
    : d_context(std::move(context)),
      d_payload(std::move(payload)),
      d_connection(connection),
      d_timeReceived(timeReceived) {}

// From the line before on: the buffer's counts are there as a rule, and needed when it is given back.
void SubscriptionDataEventImpl::prefetchContent() const {
    constexpr size_t cacheLineLength = 64, maxAhead = 4096;
    const std::string_view bytes = d_payload.bytes();
    const uintptr_t start = reinterpret_cast<uintptr_t>(bytes.data()) - cacheLineLength;
    for (size_t i = 0; i < cacheLineLength + std::min(bytes.size(), maxAhead); i += cacheLineLength) {
        __builtin_prefetch(reinterpret_cast<const void*>(start + i));
    }
}

void SubscriptionDataEventImpl::collectStreams() {
    apimsg::SubscriptionDataMsgIterator ticks(d_payload.bytes());
    if (ticks.numEvents() > 1) {
        const size_t maxTicks = d_payload.bytes().size() / apimsg::SubscriptionDataEvent::SHORT_HEADER_LENGTH;
        d_severalLists.reserve(std::min<size_t>(ticks.numEvents(), maxTicks));
        while (ticks.nextEvent()) d_severalLists.push_back({ticks.event().streamId()});
        d_lists = d_severalLists;
    } else if (ticks.nextEvent()) {
        d_onlyList.streamId = ticks.event().streamId();
        d_lists = {&d_onlyList, 1};
    }
    d_hasLists = true;
}

void SubscriptionDataEventImpl::takeLists(const FindList& findList) {
    if (!d_hasLists) collectStreams();
    for (DeliveryTable::Lookup& lookup : d_lists) lookup.list = findList({lookup.streamId, d_connection});
}

void SubscriptionDataEventImpl::beforeDelivery() {
    if (d_hasLists) return;
    collectStreams();
    d_context->table.find(d_connection, d_lists);
}

Ref<MessageIteratorImpl> SubscriptionDataEventImpl::createMessageIterator() {
    return make<SubscriptionDataEventImpl_Iterator>(this, false);
}

Ref<MessageIteratorImpl> SubscriptionDataEventImpl::createAdminMessageIterator() {
    return make<SubscriptionDataEventImpl_Iterator>(this, true);
}

Ref<DataLossEvent> SubscriptionDataEventImpl::createDataLossEvent() const {
    Ref<DataLossEvent> loss = make<SubscriptionDataLossEventImpl>(d_context->shared_from_this());
    loss->absorb(*this);
    return loss;
}

}  // namespace Tarnwell
