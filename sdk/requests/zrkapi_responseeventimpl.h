// A response, partial or final. It is decoded when somebody first asks for its message; one that can't be read gives an
// event without messages.
#pragma once

#include "qenbb_blob.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_eventimpl.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

class ResponseEventImpl : public EventImpl {
public:
    // The operation is one of the service's.
    ResponseEventImpl(int encoding, const qenbb::Blob& payload, const OwnedCorrelationId& id, int eventType,
                      Ref<ServiceImpl> service, const ServiceImplOperation& operation);

    int eventType() const override;
    Ref<MessageIteratorImpl> createMessageIterator() override;
};

}  // namespace Tarnwell
