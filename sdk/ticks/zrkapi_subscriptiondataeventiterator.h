// Makes the messages of a data event, tick by tick: one for each subscription of the tick's stream, or one for all. It
// has one record, which it fills anew for each tick and re-addresses for each subscription, as long as nobody else
// holds it, and at its end leaves to the next iterator; what somebody has kept it leaves alone. It takes no lock.
#pragma once

#include "zrkapi_messageimpl.h"
#include "zrkapi_subscriptiondataeventimpl.h"

namespace Tarnwell {

class SubscriptionDataEventImpl_Iterator final : public MessageIteratorImpl {
public:
    SubscriptionDataEventImpl_Iterator(SubscriptionDataEventImpl* event, bool isAdminData);
    ~SubscriptionDataEventImpl_Iterator() override;

    zrkapi_Message* next() override;

private:
    struct DeliveredMessage;
    struct FurtherMessage;

    SchemaFieldDefImpl* findDefinition(ServiceImpl* service, uint32_t eventId);
    void leaveKeptRecord();
    void fillRecord(ServiceImpl* service, SchemaFieldDefImpl& definition, const apimsg::SubscriptionDataEvent& tick);
    MessageImpl* addressTo(const TickDeliveryList& list);
    MessageImpl* readdress();

    const Ref<SubscriptionDataEventImpl> d_event;
    const bool d_isAdminData;
    apimsg::SubscriptionDataMsgIterator d_ticks;
    std::span<const DeliveryTable::Lookup> d_lists;  // of the ticks to come

    Ref<DeliveredMessage> d_record;
    Ref<FurtherMessage> d_further;  // stands for the record once that is kept, for the rest of its tick

    // The subscriptions from the second up to this many behind it still wait for the tick. The last comes first.
    const TickDeliveryList* d_list = nullptr;
    size_t d_numPending = 0;

    // The ticks of a packet are mostly of one kind.
    struct {
        const ServiceImpl* service = nullptr;
        uint32_t eventId = 0;
        SchemaFieldDefImpl* definition = nullptr;
    } d_lastFound;
};

}  // namespace Tarnwell
