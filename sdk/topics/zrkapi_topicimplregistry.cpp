#include "zrkapi_topicimplregistry.h"

#include "zrkapi_loggingutil.h"
#include "zrkapi_subscriptionstringutil.h"

namespace Tarnwell {

TopicImplRegistry::TopicImplRegistry(FindService findService, int sessionId) : d_findService(std::move(findService)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.topicregistry", sessionId);
}

Ref<TopicImpl> TopicImplRegistry::createTopic(std::string_view topicString) {
    const std::string_view serviceName = SubscriptionStringUtil::serviceName(topicString);
    FoundService found = d_findService(serviceName);
    if (!found.service) {
        ZRK_LOG_TO(d_category, INFO) << "Unable to create Topic on unknown service " << serviceName;
        return nullptr;
    }
    std::string key = std::move(found.name).append(topicString.substr(serviceName.size()));

    qormt::LockGuard guard(d_mutex);
    if (const auto known = d_topicsByKey.find(key); known != d_topicsByKey.end()) return Ref<TopicImpl>(known->second);
    const auto topic = make<TopicImpl>(--d_lastId, std::string(topicString), std::move(key), std::move(found.service));
    d_topics.emplace(topic->id, topic);
    d_topicsByKey.emplace(topic->key, topic.get());
    return topic;
}

Ref<TopicImpl> TopicImplRegistry::find(int64_t id) const {
    qormt::LockGuard guard(d_mutex);
    const auto found = d_topics.find(id);
    return found == d_topics.end() ? nullptr : found->second;
}

std::vector<Ref<TopicImpl>> TopicImplRegistry::topicsOfService(const zrkapi_Service* service) const {
    std::vector<Ref<TopicImpl>> topics;
    qormt::LockGuard guard(d_mutex);
    for (const auto& [id, topic] : d_topics) {
        if (topic->service.get() == service) topics.push_back(topic);
    }
    return topics;
}

int TopicImplRegistry::remove(int64_t id) {
    Ref<TopicImpl> removed;  // outlives the guard
    qormt::LockGuard guard(d_mutex);
    const auto found = d_topics.find(id);
    if (found == d_topics.end()) return 1;
    removed = std::move(found->second);
    d_topics.erase(found);
    d_topicsByKey.erase(removed->key);
    return 0;
}

}  // namespace Tarnwell
