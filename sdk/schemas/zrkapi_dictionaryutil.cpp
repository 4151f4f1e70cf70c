/*
 * Turns service definitions, in memory or in BER form, into services that share one dictionary.
 * The types are loaded first, because operations and events look up their request, response and
 * event types there. Then the services are filled one by one: settings, operations, events. They
 * gather in a local list that reaches the caller only when nothing was refused. A bad version,
 * publisher kind or pivot is replaced by a default or left out; an unsound operation or event
 * refuses the whole definition.
 */
#include "zrkapi_dictionaryutil.h"

#include <algorithm>
#include <climits>
#include <unordered_set>

#include "qenb_stringutil.h"
#include "qenbb_blobstreambuf.h"
#include "qutber_berdecoder.h"
#include "qutl_log.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_schemaloader.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.dictionaryutil");

// The failures of createService().
enum {
    // Positive numbers concern the definition as a whole, negative ones a single service in it.
    // Callers get these very values, so they can't be renumbered freely.
    DECODING_FAILED = 1,
    SCHEMA_REFUSED = 2,
    SERVICE_REFUSED = -1,
    REQUEST_REFUSED = -2,
    RESPONSE_REFUSED = -3,
    EVENT_REFUSED = -4
};

// Used both when a service is made and when it is looked up. Both sides must go through it, or
// names in mixed case would no longer be found.
Name toServiceName(std::string name) {
    qenb::StringUtil::toLower(name);
    return Name(name);
}

// A missing or unreadable version, such as "3.x", doesn't refuse the service; it gets a default
// VersionNumber.
apism::VersionNumber parseVersion(const std::optional<std::string>& text) {
    apism::VersionNumber version;
    if (!text) {
        ZRK_LOG(INFO) << "No version Present";
    } else if (apism::VersionNumber::parse(&version, text->c_str()) != 0) {
        ZRK_LOG(WARN) << "Incorrect Version format";
    } else {
        ZRK_LOG(TRACE) << "Service Version = " << version << " for VersionString = " << *text;
    }
    return version;
}

// The texts are compared exactly, so "Contribution" with a capital isn't recognized and gives an
// ordinary PUBLISHER. A contribution without a subtype counts as request-response. A pub-sub
// contribution without a resolution id is accepted with a warning.
ServiceImpl::PublisherKind publisherKindOf(const apisvsch::Service& record) {
    if (!record.publisherType) return ServiceImpl::PUBLISHER;
    if (*record.publisherType != "contribution") {
        ZRK_LOG(WARN) << "Unrecognized publisher type: \"" << *record.publisherType << "\"; ignoring";
        return ServiceImpl::PUBLISHER;
    }
    const std::string subtype = record.publisherSubType.value_or("request-response");
    if (subtype == "request-response") return ServiceImpl::REQUEST_RESPONSE_CONTRIBUTION;
    if (subtype == "pub-sub") {
        if (!record.publisherResolutionServiceId) {
            ZRK_LOG(WARN) << "No PublisherResolutionServiceId for pub-sub contribution";
        }
        return ServiceImpl::PUB_SUB_CONTRIBUTION;
    }
    ZRK_LOG(WARN) << "Unrecognized contributor subtype: \"" << subtype << "\"; ignoring";
    return ServiceImpl::PUBLISHER;
}

SchemaFieldDefImpl* findElement(const SchemaTypeDefImpl& type, const std::string& name) {
    // findName() only looks for a name that exists already, so unknown texts from the network
    // aren't added to the table of names. The element returned belongs to the type, and so to the
    // dictionary.
    const int position = type.findPosition(Name::findName(name));
    return position < 0 ? nullptr : type.elements()[position].get();
}

// Null when there is no such type.
std::unique_ptr<SchemaFieldDefImpl> makeRootElement(const DataDictionaryImpl& dictionary, const std::string& typeName) {
    SchemaTypeDefImpl* const type = dictionary.findType(Name::findName(typeName));
    if (!type) return nullptr;
    // The definition takes the name of its type and occurs exactly once. It points to the type
    // without owning it, so the dictionary must outlive it.
    return std::make_unique<SchemaFieldDefImpl>(
        SchemaFieldProperties{.name = type->name, .type = type, .minValues = 1, .maxValues = 1});
}

bool setRequest(ServiceImplOperation* operation, const apisvsch::Operation& record,
                const DataDictionaryImpl& dictionary) {
    // The operation owns this root element. requestDefinition only points: to the root itself or,
    // with a selection, to one element of the root's type.
    operation->requestElement = makeRootElement(dictionary, record.request);
    if (!operation->requestElement) return false;
    operation->requestDefinition = operation->requestElement.get();
    // A selection that is missing or empty means the whole request type.
    if (record.requestSelection.value_or("").empty()) return true;
    operation->requestSelection = Name::findName(*record.requestSelection);
    operation->requestDefinition = findElement(*operation->requestElement->type, *record.requestSelection);
    return operation->requestDefinition != nullptr;
}

// A pivot that doesn't fit is left out: requests then travel whole.
void setPivotElement(ServiceImplOperation* operation, const apisvsch::Operation& record) {
    if (!record.pivotElementName) return;
    // Without a maximum the 0 fails the check below, and the pivot is dropped.
    const int64_t maximum = record.maxPivotElementsPerRequest.value_or(0);
    const SchemaFieldDefImpl* const pivot = findElement(*operation->requestDefinition->type, *record.pivotElementName);
    // The maximum is checked while it still has 64 bits. Cast to int first, 4294967295 would
    // typically become -1. The pivot must also be an array, since a single value can't be split
    // over several requests.
    if (maximum < 1 || maximum > INT_MAX || !pivot || !pivot->isArray()) return;
    operation->pivotElementName = Name(*record.pivotElementName);
    operation->maxPivotElementsPerRequest = int(maximum);
}

int addOperation(ServiceImpl* service, const apisvsch::Operation& record) {
    ServiceImplOperation* const operation = service->addOperation(record.name, record.serviceId.value_or(0));
    if (!operation) {
        ZRK_LOG(ERROR) << "Duplicate operation name " << record.name;
        return REQUEST_REFUSED;
    }
    if (!setRequest(operation, record, *service->dictionary)) {
        // Both failures of setRequest() end here: a selection that isn't in the request type, and
        // a request type that the dictionary doesn't know.
        ZRK_LOG(ERROR) << "Invalid request selection " << record.requestSelection.value_or("");
        return REQUEST_REFUSED;
    }
    // Must follow setRequest(), because the pivot is looked up in the type of requestDefinition.
    setPivotElement(operation, record);
    operation->isAuthorizationRequest = record.isAuthorizationRequest.value_or(false);
    // Clamped rather than just cast: 4294967301 becomes INT_MAX, where a cast would typically
    // leave 5.
    operation->timeout = int(std::clamp<int64_t>(record.timeout.value_or(0), INT_MIN, INT_MAX));
    // Without a response type, responseElement stays null and any response selections are ignored.
    if (!record.response) return 0;

    operation->responseElement = makeRootElement(*service->dictionary, *record.response);
    // An unknown response type counts as REQUEST_REFUSED; RESPONSE_REFUSED is for a selection that
    // the type doesn't have.
    if (!operation->responseElement) return REQUEST_REFUSED;
    for (const std::string& selection : record.responseSelection) {
        SchemaFieldDefImpl* const response = findElement(*operation->responseElement->type, selection);
        if (!response) {
            ZRK_LOG(ERROR) << "Invalid response selection " << selection;
            return RESPONSE_REFUSED;
        }
        // Kept in the order of the record. The pointers lead into the response type in the
        // dictionary.
        operation->responseDefinitions.push_back(response);
    }
    return 0;
}

// Adds one event, whose type must already be in the dictionary. The finer result goes only to the
// log: -1 when no name of that text exists, -2 when the name exists but isn't a type, -3 when the
// service refuses the event. The caller gets EVENT_REFUSED for all three.
int addEvent(ServiceImpl* service, const apisvsch::Event& record) {
    const Name typeName = Name::findName(record.eventType);
    SchemaTypeDefImpl* const type = service->dictionary->findType(typeName);
    int rc = typeName ? -2 : -1;
    if (type) {
        ServiceImplEventDefinition event;
        event.eventIds = record.eventId;
        // With emplace() the first of two properties of one name wins: kind=trade, then
        // kind=other, leaves trade.
        for (const auto& [name, value] : record.property) event.properties.emplace(name, value);
        event.element = std::make_unique<SchemaFieldDefImpl>(
            SchemaFieldProperties{.name = Name(record.name),
                                  .id = record.eventId.empty() ? 0 : int(record.eventId[0]),
                                  .type = type,
                                  .description = record.description.value_or(""),
                                  .minValues = 1,
                                  .maxValues = 1});
        rc = service->addEventDefinition(std::move(event)) == 0 ? 0 : -3;
    }
    if (rc == 0) return 0;
    ZRK_LOG(ERROR) << "fail to add event " << record.name << " of type " << record.eventType << " : " << rc;
    return EVENT_REFUSED;
}

int fillService(ServiceImpl* service, const apisvsch::Service& record, const DictionaryOptions& options) {
    // Description and default id must be set before the operations are added, since an operation
    // without a service id of its own takes over the service's.
    service->version = parseVersion(record.version);
    service->description = record.description.value_or("");
    if (record.defaultServiceId) {
        service->defaultServiceId = *record.defaultServiceId;
    } else if (options.defaultServiceIdSource) {
        // Asked only for services without an id, so a source that counts upwards uses up no number
        // on the others.
        service->defaultServiceId = options.defaultServiceIdSource();
    }
    service->publisherKind = publisherKindOf(record);
    service->publisherSupportsRecap = record.publisherSupportsRecap;
    service->contributionPricingSource = record.contributionPricingSource.value_or("");
    service->authorizationServiceName = Name(record.authorizationService.value_or(""));
    if (record.resolutionService) service->resolutionServiceName = Name(*record.resolutionService);
    service->subscriberResolutionServiceId = record.subscriberResolutionServiceId;
    service->publisherResolutionServiceId = record.publisherResolutionServiceId;
    SecureLoggingConfig logging;
    for (const auto& [name, value] : record.property) logging.apply(name, value);
    // The properties are applied first and judged together, so Logging.Enabled may come before or
    // after the other settings. Without it the service has no secure logging at all.
    if (logging.enabled) service->secureLogging = logging;
    for (const apisvsch::Operation& operation : record.operation) {
        // The first failure ends the work. The half-filled service is dropped with the local list
        // in createService().
        if (int rc = addOperation(service, operation)) return rc;
    }
    for (const apisvsch::Event& event : record.event) {
        if (int rc = addEvent(service, event)) return rc;
    }
    return 0;
}

template <class Record>
bool decode(Record* record, std::streambuf* ber) {
    qutber::BerDecoder decoder;
    const int rc = decoder.decode(ber, record);
    if (rc == 0) return true;
    // The decoder's own messages and its result code are logged at INFO only; at higher thresholds
    // just the general line below remains.
    ZRK_LOG(INFO) << (LogMessage() << "BER decoding of " << Record::CLASS_NAME
                                   << " failed, loggedMessages: " << decoder.loggedMessages())
                         .addAttribute("ResultCode", rc);
    ZRK_LOG(ERROR) << "failed to stream in service definition";
    return false;
}

Ref<ServiceImpl> findService(const ServiceImplList& services, std::string_view name) {
    const Name wanted = toServiceName(std::string(name));
    const auto found = std::ranges::find_if(services, [&](const auto& service) { return service->name == wanted; });
    return found == services.end() ? nullptr : *found;
}

}  // namespace

int DictionaryUtil::createService(ServiceImplList* services, const apisvsch::ServiceDefinition& definition,
                                  const DictionaryOptions& options) {
    // One dictionary for all services of the definition. Each holds a share of it, so it lives as
    // long as the last of them.
    const auto dictionary = std::make_shared<DataDictionaryImpl>();
    if (loadTypes(dictionary.get(), definition.schema, options.fieldsetTag) != 0) return SCHEMA_REFUSED;

    // The caller's list is replaced only at the end, so after any failure it is as it was.
    ServiceImplList made;
    std::unordered_set<zrkapi_Name*> names;
    for (const apisvsch::Service& record : definition.service) {
        made.push_back(make<ServiceImpl>(toServiceName(record.name)));
        // Names are compared in lower case, so //Test/Prices and //test/PRICES count as the same
        // service.
        if (!names.insert(made.back()->name).second) return SERVICE_REFUSED;
        // Has to come before fillService(), which finds the types of operations and events through
        // the service.
        made.back()->dictionary = dictionary;
        if (int rc = fillService(made.back().get(), record, options)) return rc;
    }
    *services = std::move(made);
    return 0;
}

int DictionaryUtil::createServiceFromBlob(ServiceImplList* services, std::streambuf* ber,
                                          const DictionaryOptions& options) {
    apisvsch::ServiceDefinition definition;
    return decode(&definition, ber) ? createService(services, definition, options) : DECODING_FAILED;
}

int DictionaryUtil::loadTypes(DataDictionaryImpl* dictionary, const apisvsch::Schema& schema,
                              const std::string& fieldsetTag) {
    return SchemaLoader(dictionary, fieldsetTag).load(schema);
}

int DictionaryUtil::createDictionaryFromSchemaBlob(DataDictionaryImpl* dictionary, std::streambuf* ber) {
    apisvsch::Schema schema;
    // 4 means that the schema couldn't be decoded. Otherwise the result of loadTypes() is passed
    // on.
    return decode(&schema, ber) ? loadTypes(dictionary, schema) : 4;
}

Ref<ServiceImpl> MetadataManagerUtil::createServiceFromDefinition(std::string_view name,
                                                                  const apisvsch::ServiceDefinition& definition,
                                                                  const DictionaryOptions& options) {
    // All services of the definition are built, so a fault in another one also gives null here.
    // The others are dropped once the wanted one is found.
    ServiceImplList services;
    return DictionaryUtil::createService(&services, definition, options) == 0 ? findService(services, name) : nullptr;
}

Ref<ServiceImpl> MetadataManagerUtil::createServiceFromSchemaBlob(std::string_view name, const qenbb::Blob& ber,
                                                                  const DictionaryOptions& options) {
    qenbb::InBlobStreamBuf input(&ber);
    ServiceImplList services;
    if (DictionaryUtil::createServiceFromBlob(&services, &input, options) != 0) return nullptr;
    return findService(services, name);
}

}  // namespace Tarnwell
