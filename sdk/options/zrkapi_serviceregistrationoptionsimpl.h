// How a provider registers a service. Plain data: the session takes a copy when it registers.
#pragma once

#include <zrkapi.h>

#include <string>

#include "apisc_rangeset.h"

struct zrkapi_ServiceRegistrationOptions {
    std::string groupId;  // at most ZRKAPI_GROUPID_MAXLENGTH bytes
    int servicePriority = ZRKAPI_SERVICEPRIORITY_MAX;
    int partsToRegister = ZRKAPI_REGISTRATIONPARTS_DEFAULT;
    Tarnwell::apisc::RangeSet activeSubServiceCodes;  // with their priorities
};

namespace Tarnwell {

using ServiceRegistrationOptionsImpl = zrkapi_ServiceRegistrationOptions;

// The checks of every exported function that takes such a range.
[[nodiscard]] int checkSubServiceCodeRange(int begin, int end);
[[nodiscard]] int checkSubServiceCodePriority(int priority);

struct ServiceRegistrationOptionsImplUtil {
    // 32 hexadecimal digits of the host's address, the process and the time: never the same twice. Until the address is
    // known, it asks a name server, and waits for it.
    static std::string generateUniqueId();
};

}  // namespace Tarnwell
