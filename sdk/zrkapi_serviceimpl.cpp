#include "zrkapi_serviceimpl.h"

#include <algorithm>

#include "qorim_printer.h"
#include "zrkapi_export.h"
#include "zrkapi_print.h"
#include "zrkapi_schemaprinter.h"

namespace Tarnwell {

SchemaFieldDefImpl* ServiceImplOperation::response(size_t index) const {
    const SchemaTypeDefImpl& type = *responses->type;
    const int position = type.findPosition(responseNames[index]);
    return position < 0 ? nullptr : type.elements()[position].get();
}

ServiceImplOperation* ServiceImpl::findOperation(std::string_view operationName) const {
    const auto found = std::ranges::find_if(operations, [&](const auto& one) { return one->name == operationName; });
    return found == operations.end() ? nullptr : found->get();
}

SchemaFieldDefImpl* ServiceImpl::findEvent(Name eventName) const {
    const auto found = std::ranges::find_if(events, [&](const auto& one) { return one->name == eventName; });
    return found == events.end() ? nullptr : found->get();
}

void ServiceImpl::print(std::ostream& stream, int level, int spacesPerLevel) const {
    constexpr int64_t maxIndentation = 39;
    const auto line = [&](int64_t depth) -> std::ostream& {
        const int64_t blanks = (level + depth) * spacesPerLevel;
        qorim::writeBlanks(stream, level + depth < 1 || spacesPerLevel < 1 ? 1 : std::min(blanks, maxIndentation));
        return stream;
    };
    const auto printElement = [&](const SchemaFieldDefImpl& element, int64_t depth) {
        SchemaPrinter(stream, spacesPerLevel).printElement(element, level + depth);
    };

    line(0) << "Service " << name.string() << '\n';
    if (!operations.empty()) line(1) << "Operations = {\n";
    for (const auto& operation : operations) {
        line(2) << "OPERATION " << operation->name << " = {\n";
        line(3) << "Request = {\n";
        printElement(*operation->request, 4);
        line(3) << "} // End Request\n";
        if (operation->numResponses()) {
            line(3) << "Responses = {\n";
            for (size_t i = 0; i < operation->numResponses(); ++i) printElement(*operation->response(i), 4);
            line(3) << "} // End Responses\n";
        }
        line(2) << "} // End OPERATION\n";
    }
    if (!operations.empty()) line(1) << "} // End Operations\n";
    if (!events.empty()) line(1) << "Events = {\n";
    for (const auto& event : events) printElement(*event, 2);
    if (!events.empty()) line(1) << "} // End Events\n";
    line(0) << "} // End Service\n";
}

namespace {

ServiceImpl& impl(zrkapi_Service* service) { return *static_cast<ServiceImpl*>(service); }

const char* nameOf(zrkapi_Service* service) { return impl(service).name.string().c_str(); }

// Finds the operation of a new request, which is either an authorization operation or not.
int checkOperation(zrkapi_Service* service, const char* name, bool isAuthorization) {
    const ServiceImplOperation* const operation = impl(service).findOperation(name);
    if (!operation) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "%s '%s' was not found on service '%s.'",
                    isAuthorization ? "Authorization operation" : "Operation", name, nameOf(service));
    }
    if (operation->isAuthorization == isAuthorization) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                isAuthorization
                    ? "Attempt to create authorization request for non-authorization operation '%s' on service '%s'."
                    : "Attempt to create non-authorization request for authorization operation '%s' on service '%s'.",
                name, nameOf(service));
}

int checkRegistered(zrkapi_Service* service, const char* eventKind) {
    if (impl(service).isRegisteredForPublishing) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Attempt to create %s event for non-registered service '%s'", eventKind,
                nameOf(service));
}

int responseNotFound() { return fail(ZRKAPI_ERROR_UNKNOWN, "Null response type returned"); }

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

const char* zrkapi_Service_name(zrkapi_Service* service) {
    return zrkapi_Name_string(get(service, &ServiceImpl::name));
}

const char* zrkapi_Service_description(zrkapi_Service* service) { return get(service, &ServiceImpl::description); }

const char* zrkapi_Service_authorizationServiceName(zrkapi_Service* service) {
    return zrkapi_Name_string(get(service, &ServiceImpl::authorizationServiceName));
}

size_t zrkapi_Service_numOperations(zrkapi_Service* service) { return get(service, &ServiceImpl::numOperations); }

int zrkapi_Service_getOperationAt(zrkapi_Service* service, zrkapi_Operation** operation, size_t index) {
    if (int rc = nonNull({{service, "Null handle"}, {operation, "Null operation pointer"}})) return rc;
    const auto& operations = impl(service).operations;
    if (index >= operations.size()) return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Invalid operation index");
    *operation = operations[index].get();
    return 0;
}

int zrkapi_Service_getOperation(zrkapi_Service* service, zrkapi_Operation** operation, const char* nameString,
                                zrkapi_Name* name) {
    if (int rc = nonNull({{service, "Null handle"}, {operation, "Null operation pointer"}})) return rc;
    const char* const wanted = name ? zrkapi_Name_string(name) : nameString;
    if (int rc = nonNull({{wanted, "Either operation nameString or name should be provided"}})) return rc;
    ServiceImplOperation* const found = impl(service).findOperation(wanted);
    if (!found) return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Operation '%s' not found", wanted);
    *operation = found;
    return 0;
}

int zrkapi_Service_numEventDefinitions(zrkapi_Service* service) { return get(service, &ServiceImpl::numEvents); }

int zrkapi_Service_getEventDefinitionAt(zrkapi_Service* service, zrkapi_SchemaElementDefinition** definition,
                                        size_t index) {
    if (int rc = nonNull({{service, "Null handle"}, {definition, "Null definition pointer"}})) return rc;
    const auto& events = impl(service).events;
    if (index >= events.size()) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Max num of events is %d", int(events.size()));
    }
    *definition = events[index].get();
    return 0;
}

int zrkapi_Service_getEventDefinition(zrkapi_Service* service, zrkapi_SchemaElementDefinition** definition,
                                      const char* nameString, zrkapi_Name* name) {
    if (int rc = nonNull({{service, "Null handle"}, {definition, "Null definition pointer"}})) return rc;
    const char* const wanted = name ? zrkapi_Name_string(name) : nameString;
    if (int rc = nonNull({{wanted, "Either event nameString or name should be provided"}})) return rc;
    return exported([&] {
        SchemaFieldDefImpl* const found = impl(service).findEvent(Name::findName(nameString, name));
        if (!found) {
            return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Event definition '%s' was not found on service '%s.'", wanted,
                        nameOf(service));
        }
        *definition = found;
        return 0;
    });
}

int zrkapi_Service_addRef(zrkapi_Service* service) {
    if (int rc = nonNull({{service, "Null handle"}})) return rc;
    service->addRef();
    return 0;
}

void zrkapi_Service_release(zrkapi_Service* service) {
    if (service) service->release();
}

int zrkapi_Service_createRequest(zrkapi_Service* service, zrkapi_Request** request, const char* operationName) {
    if (int rc = nonNull(
            {{service, "Null handle"}, {request, "Null request pointer"}, {operationName, "Null operation name"}})) {
        return rc;
    }
    if (int rc = checkOperation(service, operationName, false)) return rc;
    return notBuilt("zrkapi_Service_createRequest");
}

int zrkapi_Service_createAuthorizationRequest(zrkapi_Service* service, zrkapi_Request** request,
                                              const char* operationName) {
    if (int rc = nonNull({{service, "Null handle"}, {request, "Null request pointer"}})) return rc;
    if (int rc = checkOperation(service, operationName ? operationName : "AuthorizationRequest", true)) return rc;
    return notBuilt("zrkapi_Service_createAuthorizationRequest");
}

int zrkapi_Service_createPublishEvent(zrkapi_Service* service, zrkapi_Event** event) {
    if (int rc = nonNull({{service, "Null handle"}, {event, "Null event pointer"}})) return rc;
    if (int rc = checkRegistered(service, "a publish")) return rc;
    return notBuilt("zrkapi_Service_createPublishEvent");
}

int zrkapi_Service_createAdminEvent(zrkapi_Service* service, zrkapi_Event** event) {
    if (int rc = nonNull({{service, "Null handle"}, {event, "Null event pointer"}})) return rc;
    if (int rc = checkRegistered(service, "an admin")) return rc;
    return notBuilt("zrkapi_Service_createAdminEvent");
}

int zrkapi_Service_createResponseEvent(zrkapi_Service* service, const zrkapi_CorrelationId* id, zrkapi_Event** event) {
    if (int rc = nonNull({{service, "Null handle"}, {id, "Null correlation id"}, {event, "Null event pointer"}})) {
        return rc;
    }
    if (int rc = checkRegistered(service, "a publish")) return rc;
    return notBuilt("zrkapi_Service_createResponseEvent");
}

int zrkapi_Service_print(zrkapi_Service* service, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel) {
    if (int rc = nonNull({{service, "Null handle"}})) return rc;
    for (const auto& operation : impl(service).operations) {
        for (size_t i = 0; i < operation->numResponses(); ++i) {
            if (!operation->response(i)) return responseNotFound();
        }
    }
    return printTo(writer, stream, [&](std::ostream& text) { impl(service).print(text, level, spacesPerLevel); });
}

const char* zrkapi_Operation_name(zrkapi_Operation* operation) { return get(operation, &ServiceImplOperation::name); }

const char* zrkapi_Operation_description(zrkapi_Operation* operation) {
    return get(operation, &ServiceImplOperation::description);
}

int zrkapi_Operation_requestDefinition(zrkapi_Operation* operation, zrkapi_SchemaElementDefinition** definition) {
    if (int rc = nonNull({{operation, "Null operation"}, {definition, "Null definition pointer"}})) return rc;
    *definition = static_cast<ServiceImplOperation*>(operation)->request.get();
    return 0;
}

size_t zrkapi_Operation_numResponseDefinitions(zrkapi_Operation* operation) {
    return get(operation, &ServiceImplOperation::numResponses);
}

int zrkapi_Operation_responseDefinition(zrkapi_Operation* operation, zrkapi_SchemaElementDefinition** definition,
                                        size_t index) {
    if (int rc = nonNull({{operation, "Null operation"}, {definition, "Null definition pointer"}})) return rc;
    const ServiceImplOperation& from = *static_cast<ServiceImplOperation*>(operation);
    if (index >= from.numResponses()) return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Invalid operation index");
    *definition = from.response(index);
    return *definition ? 0 : responseNotFound();
}
