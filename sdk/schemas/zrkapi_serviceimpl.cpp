#include "zrkapi_serviceimpl.h"

#include <algorithm>
#include <unordered_set>

#include "qorim_printer.h"
#include "qutl_log.h"
#include "zrkapi_export.h"
#include "zrkapi_print.h"
#include "zrkapi_schemaprinter.h"

namespace Tarnwell {

const std::string* ServiceImplEventDefinition::findEventProperty(std::string_view name) const {
    const auto found = properties.find(name);
    return found == properties.end() ? nullptr : &found->second;
}

ServiceImplOperation* ServiceImpl::addOperation(std::string operationName, int serviceId) {
    if (findOperation(operationName)) return nullptr;
    (void)Name(operationName);  // the type of responses and contributions, which formatters only look up
    d_operations.push_back(std::make_unique<ServiceImplOperation>(std::move(operationName), description));
    ServiceImplOperation* const added = d_operations.back().get();
    added->serviceId = serviceId ? serviceId : defaultServiceId;
    d_operationsByName.emplace(added->name, added);
    return added;
}

ServiceImplOperation* ServiceImpl::findOperation(std::string_view operationName) const {
    const auto found = d_operationsByName.find(operationName);
    return found == d_operationsByName.end() ? nullptr : found->second;
}

int ServiceImpl::addEventDefinition(ServiceImplEventDefinition event) {
    ZRK_LOG_CATEGORY("zrkapi.ServiceImpl");
    const Name eventName = event.element->name;
    const int rc = insertEventDefinition(std::move(event));
    if (rc != 0) ZRK_LOG(ERROR) << "fail to add event " << eventName.string() << " : " << rc;
    return rc;
}

int ServiceImpl::insertEventDefinition(ServiceImplEventDefinition event) {
    if (findEventDefinition(event.element->name)) return 1;
    auto added = std::make_unique<ServiceImplEventDefinition>(std::move(event));
    for (size_t i = 0; i < added->eventIds.size(); ++i) {
        if (d_eventsById.try_emplace(added->eventIds[i], added.get()).second) continue;
        while (i > 0) d_eventsById.erase(added->eventIds[--i]);
        return 2;
    }
    d_eventPositionsByName.insert(PositionIndex::keyOf(added->element->name), numEventDefinitions());
    d_events.push_back(std::move(added));
    return 0;
}

const ServiceImplEventDefinition* ServiceImpl::findEventDefinition(Name eventName) const {
    const int position = d_eventPositionsByName.find(PositionIndex::keyOf(eventName));
    return position == PositionIndex::NONE ? nullptr : d_events[position].get();
}

const ServiceImplEventDefinition* ServiceImpl::findEventDefinition(int64_t eventId) const {
    const auto found = d_eventsById.find(eventId);
    return found == d_eventsById.end() ? nullptr : found->second;
}

std::vector<int> ServiceImpl::getOperationServiceIds() const {
    std::vector<int> ids;
    std::unordered_set<int> known;
    for (const auto& operation : d_operations) {
        if (known.insert(operation->serviceId).second) ids.push_back(operation->serviceId);
    }
    return ids;
}

void ServiceImpl::appendServiceIds(std::vector<int>* ids) const {
    if (registeredForPublishing) return;
    ids->push_back(defaultServiceId);
    if (subscriberResolutionServiceId) ids->push_back(*subscriberResolutionServiceId);
}

bool ServiceImpl::requiresResolution() const {
    return subscriberResolutionServiceId || !resolutionServiceName || !resolutionServiceName.string().empty();
}

ServiceImpl::Registration ServiceImpl::registration() const {
    qormt::LockGuard guard(d_mutex);
    return d_registration;
}

void ServiceImpl::setRegistration(Registration registration) {
    qormt::LockGuard guard(d_mutex);
    std::swap(d_registration, registration);  // the former one goes with the argument, after the lock
}

void ServiceImpl::print(std::ostream& stream, int level, int spacesPerLevel) const {
    constexpr int64_t maxIndentation = 39;
    const auto line = [&](int64_t depth) -> std::ostream& {
        const int64_t blanks = (level + depth) * spacesPerLevel;
        qorim::writeBlanks(stream, level + depth < 1 || spacesPerLevel < 1 ? 1 : std::min(blanks, maxIndentation));
        return stream;
    };
    SchemaPrinter printer(stream, spacesPerLevel);
    const auto printElement = [&](const SchemaFieldDefImpl& element, int64_t depth) {
        printer.printElement(element, level + depth);
    };

    line(0) << "Service " << name.string() << '\n';
    if (!d_operations.empty()) line(1) << "Operations = {\n";
    for (const auto& operation : d_operations) {
        line(2) << "OPERATION " << operation->name << " = {\n";
        line(3) << "Request = {\n";
        printElement(*operation->requestDefinition, 4);
        line(3) << "} // End Request\n";
        if (!operation->responseDefinitions.empty()) {
            line(3) << "Responses = {\n";
            for (const auto* response : operation->responseDefinitions) printElement(*response, 4);
            line(3) << "} // End Responses\n";
        }
        line(2) << "} // End OPERATION\n";
    }
    if (!d_operations.empty()) line(1) << "} // End Operations\n";
    if (!d_events.empty()) line(1) << "Events = {\n";
    for (const auto& event : d_events) printElement(*event->element, 2);
    if (!d_events.empty()) line(1) << "} // End Events\n";
    line(0) << "} // End Service\n";
}

namespace {

ServiceImpl& impl(zrkapi_Service* service) { return *static_cast<ServiceImpl*>(service); }

const char* nameOf(zrkapi_Service* service) { return impl(service).name.string().c_str(); }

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
    const auto& operations = impl(service).operations();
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

int zrkapi_Service_numEventDefinitions(zrkapi_Service* service) {
    return get(service, &ServiceImpl::numEventDefinitions);
}

int zrkapi_Service_getEventDefinitionAt(zrkapi_Service* service, zrkapi_SchemaElementDefinition** definition,
                                        size_t index) {
    if (int rc = nonNull({{service, "Null handle"}, {definition, "Null definition pointer"}})) return rc;
    const auto& events = impl(service).eventDefinitions();
    if (index >= events.size()) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Max num of events is %d", int(events.size()));
    }
    *definition = events[index]->element.get();
    return 0;
}

int zrkapi_Service_getEventDefinition(zrkapi_Service* service, zrkapi_SchemaElementDefinition** definition,
                                      const char* nameString, zrkapi_Name* name) {
    if (int rc = nonNull({{service, "Null handle"}, {definition, "Null definition pointer"}})) return rc;
    const char* const wanted = name ? zrkapi_Name_string(name) : nameString;
    if (int rc = nonNull({{wanted, "Either event nameString or name should be provided"}})) return rc;
    return exported([&] {
        const ServiceImplEventDefinition* const found =
            impl(service).findEventDefinition(Name::findName(nameString, name));
        if (!found) {
            return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Event definition '%s' was not found on service '%s.'", wanted,
                        nameOf(service));
        }
        *definition = found->element.get();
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

int zrkapi_Service_print(zrkapi_Service* service, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel) {
    if (int rc = nonNull({{service, "Null handle"}})) return rc;
    for (const auto& operation : impl(service).operations()) {
        if (std::ranges::count(operation->responseDefinitions, nullptr) > 0) return responseNotFound();
    }
    return printTo(writer, stream, [&](std::ostream& text) { impl(service).print(text, level, spacesPerLevel); });
}

const char* zrkapi_Operation_name(zrkapi_Operation* operation) { return get(operation, &ServiceImplOperation::name); }

const char* zrkapi_Operation_description(zrkapi_Operation* operation) {
    return operation ? static_cast<ServiceImplOperation*>(operation)->description.c_str() : nullptr;
}

int zrkapi_Operation_requestDefinition(zrkapi_Operation* operation, zrkapi_SchemaElementDefinition** definition) {
    if (int rc = nonNull({{operation, "Null operation"}, {definition, "Null definition pointer"}})) return rc;
    *definition = static_cast<ServiceImplOperation*>(operation)->requestDefinition;
    return 0;
}

size_t zrkapi_Operation_numResponseDefinitions(zrkapi_Operation* operation) {
    return get(operation, &ServiceImplOperation::numResponses);
}

int zrkapi_Operation_responseDefinition(zrkapi_Operation* operation, zrkapi_SchemaElementDefinition** definition,
                                        size_t index) {
    if (int rc = nonNull({{operation, "Null operation"}, {definition, "Null definition pointer"}})) return rc;
    const auto& responses = static_cast<ServiceImplOperation*>(operation)->responseDefinitions;
    if (index >= responses.size()) return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Invalid operation index");
    *definition = responses[index];
    return *definition ? 0 : responseNotFound();
}
