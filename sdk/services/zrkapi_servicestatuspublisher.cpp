#include "zrkapi_servicestatuspublisher.h"

#include "zrkapi_fieldimpl.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.session.servicemanager");

}  // namespace

ServiceStatusPublisher::ServiceStatusPublisher(const SessionContext& context, const qutl::CategoryHolder& category)
    : d_context(context), d_category(category) {}

void ServiceStatusPublisher::publishOutcome(AdminMessageType success, AdminMessageType failure,
                                            const std::string& serviceName, const DetailedResult& result,
                                            const OwnedCorrelationId& id) const {
    const AdminServiceHolder& holder = *d_context.adminServiceHolder;
    d_context.correlationRegistry->release(id);
    if (result.code == 0) return publish(holder.createAdminMessage(success, id), serviceName);

    const auto unlessEmpty = [](const std::string& text) { return text.empty() ? std::nullopt : std::optional(text); };
    const ErrorReason reason = failure == AdminMessageType::SERVICE_REGISTER_FAILURE
                                   ? ErrorReason(result.source, result.category, result.code,
                                                 unlessEmpty(result.description), unlessEmpty(result.subcategory))
                                   : ErrorReason(result);
    publish(holder.createReasonMessage(failure, reason, id), serviceName);
}

void ServiceStatusPublisher::publishDeregistered(const std::string& serviceName) const {
    publish(d_context.adminServiceHolder->createAdminMessage(AdminMessageType::SERVICE_DEREGISTERED, {}), serviceName);
}

void ServiceStatusPublisher::publish(const Ref<MessageImpl>& message, const std::string& serviceName) const {
    if (!message) return;
    (void)AdminDictionaryUtil::elements(*message).setElement(Name("serviceName"), serviceName);
    ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Publishing message: " << *message);
    d_context.statusPublisher(make<SimpleEvent>(ZRKAPI_EVENTTYPE_SERVICE_STATUS, message));
}

void ServiceStatusPublisher::publishAvailability(std::span<const Availability> changes) const {
    const auto event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_SERVICE_STATUS);
    for (const Availability& change : changes) {
        if (const Ref<MessageImpl> message = createServiceAvailabilityInfo(change)) event->addMessage(message);
    }
    if (event->hasMessages()) d_context.statusPublisher(event);
}

Ref<MessageImpl> ServiceStatusPublisher::createServiceAvailabilityInfo(const Availability& change) const {
    const Ref<MessageImpl> message =
        d_context.adminServiceHolder->createAdminMessage(AdminMessageType::SERVICE_AVAILABILITY_INFO, {});
    if (!message) return nullptr;
    FieldImpl& elements = AdminDictionaryUtil::elements(*message);
    (void)elements.setElement(Name("serviceName"), change.serviceName);
    if (FieldImpl* servers = nullptr; elements.getOrMakeElement(&servers, Name("servers")) == 0) {
        for (const ConnectionContext& server : change.servers) {
            (void)servers->setValue(d_context.platformProxy->transportDescription(server), ZRKAPI_ELEMENT_INDEX_END);
        }
    }
    if (change.added) setServer(&elements, "serverAdded", *change.added);
    if (change.removed) setServer(&elements, "serverRemoved", *change.removed);
    return message;
}

void ServiceStatusPublisher::setServer(FieldImpl* elements, const char* name,
                                       const ConnectionContext& connection) const {
    FieldImpl* const server = AdminDictionaryUtil::findOrMakeComplex(elements, Name(name));
    if (!server) {
        ZRK_LOG(WARN) << "ServiceAvailabilityInfo schema does not contain '" << name << "' field";
    } else if (server->setElement(Name("address"), d_context.platformProxy->transportDescription(connection)) != 0) {
        ZRK_LOG(WARN) << "Endpoint schema does not contain 'address' field";
    }
}

}  // namespace Tarnwell
