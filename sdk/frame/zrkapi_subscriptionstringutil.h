// Subscription strings: "topic", "/prefix/topic" or "//namespace/service/topic".
#pragma once

#include <string_view>

namespace Tarnwell {

struct SubscriptionStringUtil {
    // The "//namespace/service" of a text that goes on with a slash; empty for any other.
    static std::string_view serviceName(std::string_view text);

    static bool isValidSubscriptionString(std::string_view text);
};

}  // namespace Tarnwell
