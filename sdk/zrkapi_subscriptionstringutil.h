// Subscription strings: "topic", "/prefix/topic" or "//namespace/service/topic".
#pragma once

#include <string_view>

namespace Tarnwell {

struct SubscriptionStringUtil {
    static bool isValidSubscriptionString(std::string_view text);
};

}  // namespace Tarnwell
