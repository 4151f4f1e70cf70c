#include "zrkapi_snapshotresponseeventimpl.h"

#include "qutl_log.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_simpleeventlist.h"
#include "zrkapi_subscriptioneventparser.h"

namespace Tarnwell {

int SnapshotResponseEventImpl::eventType() const {
    return d_tick.isRecapComplete() ? ZRKAPI_EVENTTYPE_RESPONSE : ZRKAPI_EVENTTYPE_PARTIAL_RESPONSE;
}

Ref<MessageIteratorImpl> SnapshotResponseEventImpl::createMessageIterator() {
    return make<SimpleEvent>(eventType(), createMessage())->createMessageIterator();
}

Ref<MessageImpl> SnapshotResponseEventImpl::createMessage() const {
    const ServiceImplEventDefinition* const definition = d_service->findEventDefinition(int64_t{d_tick.eventId()});
    if (!definition) {
        ZRK_LOG_CATEGORY("zrkapi.SubscriptionDataEventImpl.admin");
        ZRK_LOG(ERROR)
            << (LogMessage() << "Cannot find the message definition for event Id: " << d_tick.eventId()
                             << " in the service schema. Dropping the snapshot response for correlation id: ")
                   .addAttribute(LabelUtil::correlationIdLabel(d_id));
        return nullptr;
    }
    const Ref<MessageImpl> message = SubscriptionEventParser::createMessage(*definition->element, d_tick, d_payload);
    message->setCorrelationId(d_id);

    // The message names no service, so its elements keep the one that owns their definitions.
    const auto owner =
        std::make_shared<std::pair<Ref<ServiceImpl>, std::shared_ptr<IElement>>>(d_service, message->elements);
    message->elements = {owner, owner->second.get()};
    return message;
}

}  // namespace Tarnwell
