// Subscription strings: "topic", "/prefix/topic" or "//namespace/service/topic".
#pragma once

#include <string>
#include <string_view>

namespace Tarnwell {

struct SubscriptionStringUtil {
    // The "//namespace/service" of a text that goes on with a slash; empty for any other.
    static std::string_view serviceName(std::string_view text);

    static bool isValidSubscriptionString(std::string_view text);

    // With its service and prefix. The default prefix begins and ends with a slash.
    static std::string normalizeTopic(std::string_view topic, std::string_view defaultService,
                                      std::string_view defaultPrefix);
};

}  // namespace Tarnwell
