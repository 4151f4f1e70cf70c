// A response, partial or final. It is decoded when somebody first asks for its message; one that can't be read gives an
// event without messages.
#pragma once

#include "qenbb_blob.h"
#include "qormt_mutex.h"
#include "zrkapi_correlationid.h"
#include "zrkapi_eventimpl.h"
#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

class ResponseEventImpl : public EventImpl {
public:
    // The operation is one of the service's.
    ResponseEventImpl(int encoding, const qenbb::Blob& payload, const OwnedCorrelationId& id, int eventType,
                      Ref<ServiceImpl> service, const ServiceImplOperation& operation);

    int eventType() const override { return d_eventType; }
    Ref<MessageIteratorImpl> createMessageIterator() override;

private:
    Ref<zrkapi_Message> decode() const;

    const int d_encoding;
    const qenbb::Blob d_payload;
    const OwnedCorrelationId d_id;
    const int d_eventType;
    const Ref<ServiceImpl> d_service;
    const ServiceImplOperation& d_operation;

    qormt::Mutex d_mutex;  // not std::call_once, which ends with a call of the system
    bool d_isDecoded GUARDED_BY(d_mutex) = false;
    Ref<zrkapi_Message> d_message;  // doesn't change once it is decoded
};

}  // namespace Tarnwell
