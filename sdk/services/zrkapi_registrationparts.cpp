#include "zrkapi_registrationparts.h"

namespace Tarnwell {
namespace {

using Parts = RegistrationParts;

constexpr int IN_ORDER_OF_SENDING[] = {Parts::PUBLISHING, Parts::SUBSCRIBER_RESOLUTION, Parts::PUBLISHER_RESOLUTION,
                                       Parts::OPERATIONS};

int partsWithCodes(const ServiceImpl& service) {
    return Parts::PUBLISHING | (service.numOperations() > 0 ? Parts::OPERATIONS : 0) |
           (service.subscriberResolutionServiceId ? Parts::SUBSCRIBER_RESOLUTION : 0) |
           (service.publisherResolutionServiceId ? Parts::PUBLISHER_RESOLUTION : 0);
}

}  // namespace

int RegistrationParts::resolveParts(int* parts, const ServiceImpl& service) {
    const int possible = partsWithCodes(service);
    int chosen = *parts;
    if (chosen & DEFAULT) {
        chosen |= OPERATIONS;
        if (service.numEventDefinitions() > 0) chosen |= PUBLISHING;
        if (service.publisherKind == ServiceImpl::PUBLISHER) chosen |= SUBSCRIBER_RESOLUTION | PUBLISHER_RESOLUTION;
    } else {
        const int lacking = chosen & ~possible;
        if (lacking & OPERATIONS) return -2;
        if (lacking & SUBSCRIBER_RESOLUTION) return -3;
        if (lacking & PUBLISHER_RESOLUTION) return -4;
    }
    *parts = chosen & possible;
    return *parts == 0 ? -5 : 0;
}

std::vector<int> RegistrationParts::serviceCodes(int parts, const ServiceImpl& service) {
    parts &= partsWithCodes(service);
    std::vector<int> codes = parts & OPERATIONS ? service.getOperationServiceIds() : std::vector<int>();
    if (parts & PUBLISHING) codes.insert(codes.begin(), service.defaultServiceId);
    if (parts & SUBSCRIBER_RESOLUTION) codes.push_back(*service.subscriberResolutionServiceId);
    if (parts & PUBLISHER_RESOLUTION) codes.push_back(*service.publisherResolutionServiceId);
    return codes;
}

int RegistrationParts::next(int parts, int partsDone, const ServiceImpl& service) {
    if (partsDone & SUBSCRIBER_RESOLUTION &&
        service.subscriberResolutionServiceId == service.publisherResolutionServiceId) {
        partsDone |= PUBLISHER_RESOLUTION;
    }
    for (const int part : IN_ORDER_OF_SENDING) {
        if (parts & ~partsDone & part) return part;
    }
    return 0;
}

int RegistrationParts::before(int part) {
    int earlier = 0;
    for (const int other : IN_ORDER_OF_SENDING) {
        if (other == part) break;
        earlier |= other;
    }
    return earlier;
}

}  // namespace Tarnwell
