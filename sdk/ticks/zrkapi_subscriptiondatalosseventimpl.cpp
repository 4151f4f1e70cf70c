#include "zrkapi_subscriptiondatalosseventimpl.h"

#include "zrkapi_adminserviceholder.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_subscriptiondataeventimpl.h"

namespace Tarnwell {
namespace {

constinit std::atomic<int32_t> s_nextId{0};

}  // namespace

class SubscriptionDataLossEventImpl::Iterator final : public MessageIteratorImpl {
public:
    Iterator(SubscriptionDataLossEventImpl* event, const Losses& losses)
        : d_event(event), d_next(losses.begin()), d_end(losses.end()) {}

    zrkapi_Message* next() override {
        while (d_numPending == 0) {
            if (d_next == d_end) return nullptr;
            d_loss = &d_next++->second;
            d_numPending = d_loss->list ? d_loss->list->size() : 0;
        }
        const TickDeliveryList& list = *d_loss->list;
        const bool isForAll = d_event->d_context->allowMultipleCorrelatorsPerMsg;
        d_numPending = isForAll ? 0 : d_numPending - 1;
        d_message = createMessage(list.correlationId(d_numPending));
        for (size_t i = 1; d_message && isForAll && i < list.size(); ++i) {
            d_message->addCorrelationId(list.correlationId(i));
        }
        return d_message.get();
    }

private:
    Ref<MessageImpl> createMessage(const OwnedCorrelationId& id) const {
        static const Name source("source"), numMessagesDropped("numMessagesDropped"), lossId("id");
        const Ref<MessageImpl> message =
            d_event->d_context->holder->createAdminMessage(AdminMessageType::DATA_LOSS, id);
        if (!message) return nullptr;
        FieldImpl& elements = AdminDictionaryUtil::elements(*message);
        (void)elements.setElement(source, std::string("InProc"));
        (void)elements.setElement(numMessagesDropped, d_loss->numTicks);
        (void)elements.setElement(lossId, d_event->d_id);
        message->timeReceived = d_event->d_timeCreated;
        return message;
    }

    const Ref<SubscriptionDataLossEventImpl> d_event;
    Losses::const_iterator d_next, d_end;
    const Loss* d_loss = nullptr;
    size_t d_numPending = 0;  // of its subscriptions; the last comes first
    Ref<MessageImpl> d_message;
};

SubscriptionDataLossEventImpl::SubscriptionDataLossEventImpl(std::shared_ptr<const TickDeliveryContext> context)
    : d_context(std::move(context)), d_id(s_nextId++) {
    zrkapi_HighResolutionClock_now(&d_timeCreated);
}

bool SubscriptionDataLossEventImpl::absorb(const EventImpl& dropped) {
    const auto& data = static_cast<const SubscriptionDataEventImpl&>(dropped);
    qormt::LockGuard guard(d_mutex);
    if (!d_isOpen) return false;
    for (apimsg::SubscriptionDataMsgIterator ticks(data.payload().bytes()); ticks.nextEvent();) {
        int32_t& numTicks = d_losses[{ticks.event().streamId(), data.connection()}].numTicks;
        if (numTicks < INT32_MAX) ++numTicks;
    }
    return true;
}

void SubscriptionDataLossEventImpl::lookUpNewStreams() {
    for (auto& [stream, loss] : d_losses) {
        if (!std::exchange(loss.isLookedUp, true)) loss.list = d_context->table.find(stream);
    }
}

void SubscriptionDataLossEventImpl::beforeDelivery() {
    qormt::LockGuard guard(d_mutex);
    if (d_isOpen) lookUpNewStreams();
}

Ref<MessageIteratorImpl> SubscriptionDataLossEventImpl::createMessageIterator() {
    qormt::LockGuard guard(d_mutex);
    if (std::exchange(d_isOpen, false)) lookUpNewStreams();
    return make<Iterator>(this, d_losses);
}

}  // namespace Tarnwell
