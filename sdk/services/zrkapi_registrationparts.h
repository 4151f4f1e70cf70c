// The parts of a service that a provider can register, as bits, and the service codes that they stand for.
#pragma once

#include <vector>

#include "zrkapi_serviceimpl.h"

namespace Tarnwell {

struct RegistrationParts {
    static constexpr int DEFAULT = ZRKAPI_REGISTRATIONPARTS_DEFAULT;
    static constexpr int PUBLISHING = ZRKAPI_REGISTRATIONPARTS_PUBLISHING;
    static constexpr int OPERATIONS = ZRKAPI_REGISTRATIONPARTS_OPERATIONS;
    static constexpr int SUBSCRIBER_RESOLUTION = ZRKAPI_REGISTRATIONPARTS_SUBSCRIBER_RESOLUTION;
    static constexpr int PUBLISHER_RESOLUTION = ZRKAPI_REGISTRATIONPARTS_PUBLISHER_RESOLUTION;

    // Turns what an application has chosen into parts that the service has. 0; or -2, -3 or -4 where it lacks the
    // operations or a resolution that is chosen, and -5 where nothing is left.
    [[nodiscard]] static int resolveParts(int* parts, const ServiceImpl& service);

    static std::vector<int> serviceCodes(int parts, const ServiceImpl& service);  // a code can be there twice

    // Parts are registered one after the other. The one to send when these are done; 0 for none.
    static int next(int parts, int partsDone, const ServiceImpl& service);
    static int before(int part);  // all that come earlier
};

}  // namespace Tarnwell
