#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {

std::string_view SubscriptionStringUtil::serviceName(std::string_view text) {
    if (!text.starts_with("//")) return {};
    size_t end = 1;
    for (int part = 0; part < 2; ++part) {
        const size_t begin = end + 1;
        end = text.find('/', begin);
        if (end == begin || end == text.npos) return {};
    }
    return text.substr(0, end);
}

bool SubscriptionStringUtil::isValidSubscriptionString(std::string_view text) {
    if (!text.starts_with("//")) return !text.empty() && text != "/";
    const std::string_view service = serviceName(text);
    return !service.empty() && text.size() > service.size() + 1;
}

std::string SubscriptionStringUtil::normalizeTopic(std::string_view topic, std::string_view defaultService,
                                                   std::string_view defaultPrefix) {
    if (topic.starts_with("//")) return std::string(topic);
    if (topic.starts_with('/')) defaultPrefix = "";
    std::string result;
    // No room to spare: it lasts as long as its subscription.
    result.reserve(defaultService.size() + defaultPrefix.size() + topic.size());
    result.append(defaultService).append(defaultPrefix).append(topic);
    return result;
}

}  // namespace Tarnwell
