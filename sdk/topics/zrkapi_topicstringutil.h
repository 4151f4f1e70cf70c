// The topic strings of a provider: "//namespace/service/topic?query". A text that doesn't go on behind its service with
// a slash has neither a service name nor a topic.
#pragma once

#include <string>
#include <string_view>

#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {

struct TopicStringUtil {
    static std::string_view serviceName(std::string_view text) { return SubscriptionStringUtil::serviceName(text); }
    static std::string_view topic(std::string_view text);  // with its query
    static bool hasTopic(std::string_view text) { return !topic(text).empty(); }

    static bool isReserved(std::string_view text) { return topic(text).starts_with("ZRK:"); }
    // The topic on which a provider tells the network which others it has. It has many spellings.
    static bool isControlTopicList(std::string_view text);

    static std::string_view removeQuery(std::string_view text) { return text.substr(0, text.find('?')); }
    static std::string withServiceName(std::string_view text, std::string_view name);
};

}  // namespace Tarnwell
