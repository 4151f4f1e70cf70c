// The answer to one request on a snapshot request template: a recap, or a fragment of one. The answers to all requests
// share the packet; each iterator decodes the tick for itself.
#pragma once

#include "apimsg_subscriptiondata.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_eventimpl.h"
#include "zrkapi_messageimpl.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

class SnapshotResponseEventImpl : public EventImpl {
public:
    // The tick lies in the payload.
    SnapshotResponseEventImpl(apimsg::SubscriptionDataPayload payload, apimsg::SubscriptionDataEvent tick,
                              OwnedCorrelationId id, Ref<ServiceImpl> service)
        : d_payload(std::move(payload)), d_tick(tick), d_id(std::move(id)), d_service(std::move(service)) {}

    int eventType() const override;
    Ref<MessageIteratorImpl> createMessageIterator() override;  // no message where the service doesn't define the tick

private:
    Ref<MessageImpl> createMessage() const;

    const apimsg::SubscriptionDataPayload d_payload;
    const apimsg::SubscriptionDataEvent d_tick;
    const OwnedCorrelationId d_id;
    const Ref<ServiceImpl> d_service;
};

}  // namespace Tarnwell
