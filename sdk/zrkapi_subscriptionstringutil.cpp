#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {

bool SubscriptionStringUtil::isValidSubscriptionString(std::string_view text) {
    if (!text.starts_with("//")) return !text.empty() && text != "/";
    for (int part = 0; part < 2; ++part) {  // namespace and service; the rest is the topic
        text.remove_prefix(part == 0 ? 2 : 1);
        const size_t length = text.find('/');
        if (length == 0 || length == text.npos) return false;
        text.remove_prefix(length);
    }
    return text.size() > 1;
}

}  // namespace Tarnwell
