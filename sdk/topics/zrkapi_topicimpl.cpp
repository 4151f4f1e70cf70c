#include "zrkapi_topicimpl.h"

#include <functional>

#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {

bool TopicImpl::isControlTopic() const {
    const std::string_view rest = std::string_view(key).substr(SubscriptionStringUtil::serviceName(key).size());
    return rest.starts_with("/ZRK:CONTROL/TOPICLIST") || rest.starts_with("/ZRKCONTROL/TOPICLIST");
}

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Topic* zrkapi_Topic_create(zrkapi_Topic* from) {
    if (from) from->addRef();
    return from;
}

void zrkapi_Topic_destroy(zrkapi_Topic* topic) {
    if (topic) topic->release();
}

int zrkapi_Topic_compare(zrkapi_Topic* lhs, zrkapi_Topic* rhs) {
    const std::less<> isBefore;  // unlike "<" it orders all addresses
    return isBefore(rhs, lhs) - isBefore(lhs, rhs);
}

zrkapi_Service* zrkapi_Topic_service(zrkapi_Topic* topic) {
    return topic ? static_cast<TopicImpl*>(topic)->service.get() : nullptr;
}

int zrkapi_Topic_isActive(zrkapi_Topic* topic) { return topic && static_cast<TopicImpl*>(topic)->isActive(); }
