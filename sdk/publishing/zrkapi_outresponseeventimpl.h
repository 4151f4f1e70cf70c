// The event with which a provider answers a request. It implements OutResponseEventImpl, which zrkapi_publishevent.h
// declares. It has one message at most: appending another replaces that. For one thread at a time.
#pragma once

#include "zrkapi_adminserviceholder.h"
#include "zrkapi_publishmessageinfogeneric.h"

namespace Tarnwell {

class ServiceResponseEvent final : public OutResponseEventImpl {
public:
    ServiceResponseEvent(Ref<ServiceImpl> service, OwnedCorrelationId requestId);

    int eventType() const override { return ZRKAPI_EVENTTYPE_RESPONSE; }
    Ref<MessageIteratorImpl> createMessageIterator() override;  // over the message that it has now

    // The type is the name of an operation, or "PermissionResponse".
    [[nodiscard]] int appendMessage(PublishMessageInfo** result, Name type) override;

private:
    const Ref<ServiceImpl> d_service;
    const std::shared_ptr<const AdminServiceHolder> d_adminServiceHolder;  // null when the session had gone
    const OwnedCorrelationId d_requestId;
    std::optional<PublishMessageInfoGeneric> d_builder;  // always in this place, for every formatter that points to it
};

}  // namespace Tarnwell
