// Service definitions: the services that a provider offers, and the schema of their messages.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apisvsch {

enum class Status { ACTIVE, DEPRECATED, INACTIVE, PENDING_DEPRECATION };
constexpr std::array<std::string_view, 4> enumerators(Status) {
    return {"Active", "Deprecated", "Inactive", "PendingDeprecation"};
}

enum class DataType { BOOLEAN, CHAR, DATE, DATETIME, DECIMAL, FLOAT32, FLOAT64, INT32, INT64, STRING, TIME, BYTEARRAY };
constexpr std::array<std::string_view, 12> enumerators(DataType) {
    return {"Boolean", "Char",  "Date",  "Datetime", "Decimal", "Float32",
            "Float64", "Int32", "Int64", "String",   "Time",    "Bytearray"};
}

struct Operation {
    std::string name;
    std::optional<Status> status;
    std::optional<int> serviceId;
    std::optional<std::string> description;
    std::string request;
    std::optional<std::string> requestSelection;
    std::optional<std::string> response;
    std::vector<std::string> responseSelection;
    std::optional<bool> isAuthorizationRequest;
    std::optional<std::string> pivotElementName;
    std::optional<int64_t> maxPivotElementsPerRequest;
    std::optional<int64_t> timeout;

    ATTRIBUTES(Operation) = {ATTRIBUTE(name, e_ATTRIBUTE),
                             ATTRIBUTE(status, e_ATTRIBUTE),
                             ATTRIBUTE(serviceId, e_ATTRIBUTE),
                             ATTRIBUTE(description),
                             ATTRIBUTE(request),
                             ATTRIBUTE(requestSelection),
                             ATTRIBUTE(response),
                             ATTRIBUTE(responseSelection, MAY_LACK),
                             ATTRIBUTE(isAuthorizationRequest),
                             ATTRIBUTE(pivotElementName),
                             ATTRIBUTE(maxPivotElementsPerRequest),
                             ATTRIBUTE(timeout)};
};

struct Property {
    std::string name;
    std::string value;

    ATTRIBUTES(Property) = {ATTRIBUTE(name, e_ATTRIBUTE), ATTRIBUTE(value, e_ATTRIBUTE)};
};

struct Event {
    std::string name;
    std::optional<Status> status;
    std::string eventType;
    std::optional<std::string> description;
    std::vector<int64_t> eventId;
    std::vector<Property> property;
    bool cacheable = true;

    ATTRIBUTES(Event) = {ATTRIBUTE(name, e_ATTRIBUTE),      ATTRIBUTE(status, e_ATTRIBUTE),
                         ATTRIBUTE(eventType, e_ATTRIBUTE), ATTRIBUTE(description),
                         ATTRIBUTE(eventId, MAY_LACK),      ATTRIBUTE(property, MAY_LACK),
                         ATTRIBUTE(cacheable, MAY_LACK)};
};

struct Service {
    std::string name;
    std::optional<std::string> version;
    std::optional<std::string> authorizationService;
    std::optional<std::string> description;
    std::vector<Operation> operation;
    std::vector<Event> event;
    std::vector<Property> property;
    std::optional<int> defaultServiceId;
    std::optional<std::string> resolutionService;
    std::optional<bool> initialValueSupported;
    std::optional<std::string> subscriptionDataCachingScheme;
    std::optional<int> recapEventId;
    std::optional<std::string> wildCardSubscriptionSupport;
    std::optional<std::string> serviceVisibility;
    std::optional<std::string> publisherType;
    std::optional<std::string> contributionPricingSource;
    bool publisherSupportsRecap = false;
    bool authoritativeSourceSupportsRecap = true;
    std::optional<int> subscriberResolutionServiceId;
    std::optional<std::string> publisherSubType;
    std::optional<int> publisherResolutionServiceId;
    bool isInfrastructureService = false;
    bool isMetered = false;
    bool appendMtrId = false;

    ATTRIBUTES(Service) = {ATTRIBUTE(name, e_ATTRIBUTE),
                           ATTRIBUTE(version, e_ATTRIBUTE),
                           ATTRIBUTE(authorizationService, e_ATTRIBUTE),
                           ATTRIBUTE(description),
                           ATTRIBUTE(operation, MAY_LACK),
                           ATTRIBUTE(event, MAY_LACK),
                           ATTRIBUTE(property, MAY_LACK),
                           ATTRIBUTE(defaultServiceId),
                           ATTRIBUTE(resolutionService),
                           ATTRIBUTE(initialValueSupported),
                           ATTRIBUTE(subscriptionDataCachingScheme),
                           ATTRIBUTE(recapEventId),
                           ATTRIBUTE(wildCardSubscriptionSupport),
                           ATTRIBUTE(serviceVisibility),
                           ATTRIBUTE(publisherType),
                           ATTRIBUTE(contributionPricingSource),
                           ATTRIBUTE(publisherSupportsRecap, MAY_LACK),
                           ATTRIBUTE(authoritativeSourceSupportsRecap, MAY_LACK),
                           ATTRIBUTE(subscriberResolutionServiceId, "SubscriberResolutionServiceId"),
                           ATTRIBUTE(publisherSubType),
                           ATTRIBUTE(publisherResolutionServiceId, "PublisherResolutionServiceId"),
                           ATTRIBUTE(isInfrastructureService, MAY_LACK),
                           ATTRIBUTE(isMetered, MAY_LACK),
                           ATTRIBUTE(appendMtrId, MAY_LACK)};
};

struct ConstantValue : qenat::Choice<bool, char, qent::DateTz, qent::DatetimeTz, double, double, int64_t, int64_t,
                                     std::string, qent::TimeTz> {  // the names are those of data types, not of widths
    enum { boolean, charValue, date, datetime, float32, float64, int32, int64, string, time };

    SELECTIONS(ConstantValue) = {SELECTION(boolean, "Boolean"), SELECTION(charValue, "Char"),
                                 SELECTION(date, "Date"),       SELECTION(datetime, "Datetime"),
                                 SELECTION(float32, "Float32"), SELECTION(float64, "Float64"),
                                 SELECTION(int32, "Int32"),     SELECTION(int64, "Int64"),
                                 SELECTION(string, "String"),   SELECTION(time, "Time")};
};

struct Constant {
    std::string name;
    std::optional<Status> status;
    std::string description;
    ConstantValue value;

    ATTRIBUTES(Constant) = {ATTRIBUTE(name, e_ATTRIBUTE), ATTRIBUTE(status, e_ATTRIBUTE), ATTRIBUTE(description),
                            ATTRIBUTE(value)};
};

struct ConstantsList {
    std::string name;
    std::optional<Status> status;
    DataType type{};
    std::string description;
    std::vector<Constant> constant;

    ATTRIBUTES(ConstantsList) = {ATTRIBUTE(name, e_ATTRIBUTE), ATTRIBUTE(status, e_ATTRIBUTE),
                                 ATTRIBUTE(type, e_ATTRIBUTE), ATTRIBUTE(description), ATTRIBUTE(constant, MAY_LACK)};
};

struct Constraint {
    std::string type;
    ConstantsList value;

    ATTRIBUTES(Constraint) = {ATTRIBUTE(type, e_ATTRIBUTE), ATTRIBUTE(value)};
};

struct ConstraintsList {
    std::vector<Constraint> constraint;

    ATTRIBUTES(ConstraintsList) = {ATTRIBUTE(constraint, MAY_LACK)};
};

struct SimpleType {
    std::string name;
    std::optional<Status> status;
    DataType type{};
    std::string description;
    std::vector<Property> property;
    std::optional<ConstraintsList> constraint;

    ATTRIBUTES(SimpleType) = {ATTRIBUTE(name, e_ATTRIBUTE),  ATTRIBUTE(status, e_ATTRIBUTE),
                              ATTRIBUTE(type, e_ATTRIBUTE),  ATTRIBUTE(description),
                              ATTRIBUTE(property, MAY_LACK), ATTRIBUTE(constraint)};
};

struct ElementFieldset {
    std::string tag;
    std::string name;

    ATTRIBUTES(ElementFieldset) = {ATTRIBUTE(tag, e_ATTRIBUTE), ATTRIBUTE(name, e_ATTRIBUTE)};
};

struct Element {  // a field of a sequence or choice type
    std::string name;
    std::optional<int64_t> id;
    std::string type;
    std::optional<std::string> minOccurs;
    std::optional<std::string> maxOccurs;
    std::optional<Status> status;
    std::string description;
    std::vector<int64_t> alternateId;
    std::vector<std::string> alternateName;
    std::vector<Property> property;
    std::optional<bool> deprecatedDontUse;
    std::optional<bool> nillable;
    std::vector<ElementFieldset> fieldset;
    bool cacheable = true;
    bool cachedOnlyOnInitialPaint = false;

    ATTRIBUTES(Element) = {ATTRIBUTE(name, e_ATTRIBUTE),
                           ATTRIBUTE(id, e_ATTRIBUTE),
                           ATTRIBUTE(type, e_ATTRIBUTE),
                           ATTRIBUTE(minOccurs, e_ATTRIBUTE),
                           ATTRIBUTE(maxOccurs, e_ATTRIBUTE),
                           ATTRIBUTE(status, e_ATTRIBUTE),
                           ATTRIBUTE(description),
                           ATTRIBUTE(alternateId, MAY_LACK),
                           ATTRIBUTE(alternateName, MAY_LACK),
                           ATTRIBUTE(property, MAY_LACK),
                           ATTRIBUTE(deprecatedDontUse, "deprecated_dont_use"),
                           ATTRIBUTE(nillable),
                           ATTRIBUTE(fieldset, MAY_LACK),
                           ATTRIBUTE(cacheable, MAY_LACK),
                           ATTRIBUTE(cachedOnlyOnInitialPaint, MAY_LACK)};
};

struct SequenceType {
    std::string name;
    std::optional<Status> status;
    std::string description;
    std::vector<Property> property;
    std::vector<Element> element;
    std::optional<ConstraintsList> constraint;

    ATTRIBUTES(SequenceType) = {ATTRIBUTE(name, e_ATTRIBUTE),  ATTRIBUTE(status, e_ATTRIBUTE), ATTRIBUTE(description),
                                ATTRIBUTE(property, MAY_LACK), ATTRIBUTE(element, MAY_LACK),   ATTRIBUTE(constraint)};
};

struct ChoiceType {
    std::string name;
    std::optional<Status> status;
    std::string description;
    std::vector<Property> property;
    std::vector<Element> element;
    std::optional<ConstraintsList> constraint;

    ATTRIBUTES(ChoiceType) = {ATTRIBUTE(name, e_ATTRIBUTE),  ATTRIBUTE(status, e_ATTRIBUTE), ATTRIBUTE(description),
                              ATTRIBUTE(property, MAY_LACK), ATTRIBUTE(element, MAY_LACK),   ATTRIBUTE(constraint)};
};

struct EnumerationType {
    std::string name;
    std::optional<Status> status;
    DataType type{};
    std::string description;
    std::vector<Constant> enumerator;

    ATTRIBUTES(EnumerationType) = {ATTRIBUTE(name, e_ATTRIBUTE), ATTRIBUTE(status, e_ATTRIBUTE),
                                   ATTRIBUTE(type, e_ATTRIBUTE), ATTRIBUTE(description), ATTRIBUTE(enumerator)};
};

struct Schema {
    std::optional<std::string> name;
    std::optional<std::string> version;
    std::vector<SimpleType> simpleType;
    std::vector<SequenceType> sequenceType;
    std::vector<ChoiceType> choiceType;
    std::vector<EnumerationType> enumerationType;

    ATTRIBUTES(Schema) = {ATTRIBUTE(name, e_ATTRIBUTE),    ATTRIBUTE(version, e_ATTRIBUTE),
                          ATTRIBUTE(simpleType, MAY_LACK), ATTRIBUTE(sequenceType, MAY_LACK),
                          ATTRIBUTE(choiceType, MAY_LACK), ATTRIBUTE(enumerationType, MAY_LACK)};
};

struct ServiceDefinition {
    std::string name;
    std::string version;
    std::vector<Service> service;
    Schema schema;
    std::optional<bool> deprecatedDontUse;

    ATTRIBUTES(ServiceDefinition) = {ATTRIBUTE(name, e_ATTRIBUTE), ATTRIBUTE(version, e_ATTRIBUTE),
                                     ATTRIBUTE(service, MAY_LACK), ATTRIBUTE(schema),
                                     ATTRIBUTE(deprecatedDontUse, "deprecated_dont_use")};
};

}  // namespace Tarnwell::apisvsch
