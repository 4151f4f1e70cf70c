/*
 * Builds the single message of a response event. appendMessage finds the definition for the
 * requested type, in the admin service for a permission response and otherwise among the
 * operations of the event's own service. It then makes one root element that the message and its
 * builder share, so what the formatter sets later shows in the message that the iterator returns.
 */
#include "zrkapi_outresponseeventimpl.h"

#include "qutl_log.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

const Name s_permissionResponse("PermissionResponse"), s_permissionOperation("PermissionRequestOperation");

// Gives null if the service, the operation or the element is missing. The result belongs to the
// dictionary of the admin service, so the caller has to hold that service while using it.
SchemaFieldDefImpl* findPermissionResponse(const ServiceImpl* adminService) {
    const SchemaTypeDefImpl* const operation =
        adminService ? adminService->dictionary->findType(s_permissionOperation) : nullptr;
    const int position = operation ? operation->findPosition(s_permissionResponse) : -1;
    return position < 0 ? nullptr : operation->elements()[position].get();
}

}  // namespace

ServiceResponseEvent::ServiceResponseEvent(Ref<ServiceImpl> service, OwnedCorrelationId requestId)
    : d_service(std::move(service)),
      d_adminServiceHolder(d_service->adminServiceHolder.lock()),
      d_requestId(std::move(requestId)) {}

Ref<MessageIteratorImpl> ServiceResponseEvent::createMessageIterator() {
    return make<SimpleEvent>(eventType(), d_message)->createMessageIterator();
}

int ServiceResponseEvent::appendMessage(PublishMessageInfo** result, Name type) {
    ZRK_LOG_CATEGORY("zrkapi.OutResponseEventImpl");
    Ref<ServiceImpl> owner = d_service;  // of the definition
    const ServiceImplOperation* operation = nullptr;
    SchemaFieldDefImpl* definition = nullptr;
    if (type == s_permissionResponse) {
        owner = d_adminServiceHolder ? d_adminServiceHolder->adminService() : nullptr;
        definition = findPermissionResponse(owner.get());
    } else if ((operation = d_service->findOperation(type.string()))) {
        definition = operation->responseElement.get();
    }
    // Nothing has been changed up to here, so a refused type leaves the previous message in place.
    if (!definition) {
        const std::string text = "Message type " + type.string() + " is not supported for response events";
        ZRK_LOG(WARN) << text;
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "%s", text.c_str());
    }

    auto root = std::make_shared<FieldImpl>(*definition, true);
    Ref<MessageImpl> message = make<MessageImpl>(root, d_requestId);
    message->service = std::move(owner);
    *result = &d_builder.emplace(std::move(root));
    d_message = std::move(message);
    d_operation = operation;
    return 0;
}

}  // namespace Tarnwell
