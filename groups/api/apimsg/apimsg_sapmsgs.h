// How providers register services and report their state, paths and load.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qenat_type.h"

namespace Tarnwell::apimsg {

// Describes the messages by which a provider registers its services and keeps their state current.
// A registration lists service code entries with their paths, and its response may bring a
// serviceIdentifier; the messages for deregistration, state change, reroute and load each carry
// such a number themselves. ServiceCodeEntry is shared by registration, deregistration and state
// change, so altering it alters all three payloads.
enum class ServiceState { AVAILABLE, UNAVAILABLE };
// The argument has no name, as it only picks the overload for this enum. The texts stand at the
// enumerators' values: AVAILABLE is 0 and gives "available". So a new state needs its text at the
// same position and a larger array.
constexpr std::array<std::string_view, 2> enumerators(ServiceState) { return {"available", "unavailable"}; }

struct PathSourcePublisherConnectionInfo {
    std::string publisherAsString;
    int publisherAsInt = 0;
    std::string groupAsString;
    int groupAsInt = 0;

    ATTRIBUTES(PathSourcePublisherConnectionInfo) = {ATTRIBUTE(publisherAsString), ATTRIBUTE(publisherAsInt),
                                                     ATTRIBUTE(groupAsString), ATTRIBUTE(groupAsInt)};
};

struct PublisherSubServiceCodeRange {
    // The bounds are unsigned with 64 bits, while the service codes of ServiceCodeEntry are int: a
    // bound above 2147483647 fits here but not there.
    uint64_t rangeBegin = 0;
    uint64_t rangeEnd = 0;
    int priority = 0;

    ATTRIBUTES(PublisherSubServiceCodeRange) = {ATTRIBUTE(rangeBegin), ATTRIBUTE(rangeEnd), ATTRIBUTE(priority)};
};

struct PathUpdateSequence {
    qent::DatetimeTz time;
    uint64_t sequence = 0;

    ATTRIBUTES(PathUpdateSequence) = {ATTRIBUTE(time), ATTRIBUTE(sequence)};
};

struct PathSourceAttributes {
    std::vector<PathSourcePublisherConnectionInfo> publisherConnections;
    qent::DatetimeTz startTime;
    int priority = 0;
    int tieBreaker = 0;
    std::string serviceName;
    std::vector<PublisherSubServiceCodeRange> subServiceCodes;
    std::optional<PathUpdateSequence> updateSequence;
    std::optional<int> backupTieBreaker;

    ATTRIBUTES(PathSourceAttributes) = {
        ATTRIBUTE(publisherConnections), ATTRIBUTE(startTime),       ATTRIBUTE(priority),
        ATTRIBUTE(tieBreaker),           ATTRIBUTE(serviceName),     ATTRIBUTE(subServiceCodes, MAY_LACK),
        ATTRIBUTE(updateSequence),       ATTRIBUTE(backupTieBreaker)};
};

struct Path {  // a way to a service code
    std::optional<PathSourceAttributes> sourceAttributes;
    std::vector<std::string> hops;

    ATTRIBUTES(Path) = {ATTRIBUTE(sourceAttributes), ATTRIBUTE(hops)};
};

struct ServiceCodeEntry {
    std::string serviceCodeName;
    int serviceCode = 0;
    // The braces give the value 0, which is AVAILABLE: an entry whose state nobody sets announces
    // an available service.
    ServiceState state{};
    // Empty rather than 0 when there is no end, so that an end of 0 can't be confused with none.
    std::optional<int> serviceCodeEnd;
    std::vector<Path> pathList;

    ATTRIBUTES(ServiceCodeEntry) = {ATTRIBUTE(serviceCodeName), ATTRIBUTE(serviceCode), ATTRIBUTE(state),
                                    ATTRIBUTE(serviceCodeEnd), ATTRIBUTE(pathList, "PathList")};
};

struct ServiceProperty {
    std::string name;
    std::string value;

    ATTRIBUTES(ServiceProperty) = {ATTRIBUTE(name), ATTRIBUTE(value)};
};

struct RegistrationRequest {  // the payload of SAP_REGISTRATION_REQUEST
    std::string serviceName;
    std::vector<ServiceCodeEntry> serviceCodes;
    int maxPendingRequests = 0;
    std::optional<int> load;
    std::vector<ServiceProperty> properties;

    ATTRIBUTES(RegistrationRequest) = {ATTRIBUTE(serviceName), ATTRIBUTE(serviceCodes), ATTRIBUTE(maxPendingRequests),
                                       ATTRIBUTE(load), ATTRIBUTE(properties, MAY_LACK)};
};

struct RegistrationResponse {  // the payload of SAP_REGISTRATION_RESPONSE
    int status = 0;
    std::optional<std::string> statusText;
    // Test this before use: its type ties it neither to the status nor to the error texts, and a
    // default of 0 would look like an identifier.
    std::optional<int> serviceIdentifier;
    std::optional<std::string> errorCategory;
    std::optional<std::string> errorSubcategory;

    ATTRIBUTES(RegistrationResponse) = {ATTRIBUTE(status), ATTRIBUTE(statusText), ATTRIBUTE(serviceIdentifier),
                                        ATTRIBUTE(errorCategory), ATTRIBUTE(errorSubcategory)};
};

struct DeregistrationRequest {  // the payload of SAP_DEREGISTRATION_REQUEST
    int serviceIdentifier = 0;
    // May lack here but not in ServiceStateChange, so a deregistration can consist of the
    // identifier alone.
    std::vector<ServiceCodeEntry> serviceCodes;

    ATTRIBUTES(DeregistrationRequest) = {ATTRIBUTE(serviceIdentifier), ATTRIBUTE(serviceCodes, MAY_LACK)};
};

struct DeregistrationResponse {  // the payload of SAP_DEREGISTRATION_RESPONSE
    int status = 0;
    std::string statusText;

    ATTRIBUTES(DeregistrationResponse) = {ATTRIBUTE(status), ATTRIBUTE(statusText)};
};

struct ServiceStateChange {  // the payload of SAP_SERVICESTATECHANGE_INDICATION
    int serviceIdentifier = 0;
    std::vector<ServiceCodeEntry> serviceCodes;

    ATTRIBUTES(ServiceStateChange) = {ATTRIBUTE(serviceIdentifier), ATTRIBUTE(serviceCodes)};
};

struct RerouteIndication {  // the payload of SAP_REROUTE_INDICATION
    int serviceIdentifier = 0;
    int requestSeqno = 0;
    int newServiceCode = 0;
    // The number and the text are optional separately, so the presence of one says nothing about
    // the other.
    std::optional<int> reason;
    std::optional<std::string> reasonText;

    ATTRIBUTES(RerouteIndication) = {ATTRIBUTE(serviceIdentifier), ATTRIBUTE(requestSeqno), ATTRIBUTE(newServiceCode),
                                     ATTRIBUTE(reason), ATTRIBUTE(reasonText)};
};

struct LoadIndication {  // the payload of SAP_LOAD_INDICATION
    int serviceIdentifier = 0;
    int load = 0;

    ATTRIBUTES(LoadIndication) = {ATTRIBUTE(serviceIdentifier), ATTRIBUTE(load)};
};

}  // namespace Tarnwell::apimsg
