#include "zrkapi_topicstringutil.h"

namespace Tarnwell {

std::string_view TopicStringUtil::topic(std::string_view text) {
    const size_t serviceEnd = serviceName(text).size();
    return serviceEnd ? text.substr(serviceEnd + 1) : "";
}

bool TopicStringUtil::isControlTopicList(std::string_view text) {
    const std::string_view name = topic(text);
    return name.starts_with("ZRK:CONTROL/TOPICLIST") || name.starts_with("ZRKCONTROL/TOPICLIST");
}

std::string TopicStringUtil::withServiceName(std::string_view text, std::string_view name) {
    return std::string(name).append(text.substr(serviceName(text).size()));
}

}  // namespace Tarnwell
