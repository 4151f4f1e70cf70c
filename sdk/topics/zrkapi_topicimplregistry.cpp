#include "zrkapi_topicimplregistry.h"

#include <algorithm>

#include "zrkapi_loggingutil.h"
#include "zrkapi_topicstringutil.h"

namespace Tarnwell {

TopicImplRegistry::TopicImplRegistry(FindService findService, int sessionId)
    : d_sessionId(sessionId), d_findService(std::move(findService)) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.topicregistry", sessionId);
}

Ref<TopicImpl> TopicImplRegistry::createTopic(std::string_view topicString) {
    const std::string_view serviceName = TopicStringUtil::serviceName(topicString);
    // Asked under the mutex: no topic comes in when those of a deregistered service have been listed.
    qormt::LockGuard guard(d_mutex);
    Ref<ServiceImpl> service = d_findService(serviceName);
    if (!service || !service->registeredForPublishing) {  // of one that is only opened, another session is the provider
        guard.unlock();
        ZRK_LOG_TO(d_category, INFO) << "Unable to create Topic on unknown service " << serviceName;
        return nullptr;
    }
    std::string key = TopicStringUtil::withServiceName(topicString, service->name.string());
    if (const auto known = d_topicsByKey.find(key); known != d_topicsByKey.end()) {
        if (known->second->service == service) return Ref<TopicImpl>(known->second);
        d_topicsByKey.erase(known);  // it goes with an earlier service of that name
    }
    const auto topic =
        make<TopicImpl>(--d_lastId, d_sessionId, std::string(topicString), std::move(key), std::move(service));
    d_topics.emplace(topic->id, topic);
    d_topicsByKey.emplace(topic->key, topic.get());
    return topic;
}

Ref<TopicImpl> TopicImplRegistry::find(int64_t id) const {
    qormt::LockGuard guard(d_mutex);
    const auto found = d_topics.find(id);
    return found == d_topics.end() ? nullptr : found->second;
}

std::vector<Ref<TopicImpl>> TopicImplRegistry::topicsOfService(const ServiceImpl* service) const {
    std::vector<Ref<TopicImpl>> topics;
    qormt::LockGuard guard(d_mutex);
    for (const auto& [id, topic] : d_topics) {
        if (topic->service.get() == service) topics.push_back(topic);
    }
    guard.unlock();
    std::ranges::sort(topics, std::greater(), [](const Ref<TopicImpl>& topic) { return topic->id; });
    return topics;
}

int TopicImplRegistry::remove(int64_t id) {
    Ref<TopicImpl> removed;  // outlives the guard
    qormt::LockGuard guard(d_mutex);
    const auto found = d_topics.find(id);
    if (found == d_topics.end()) return 1;
    removed = std::move(found->second);
    d_topics.erase(found);
    const auto byKey = d_topicsByKey.find(removed->key);
    if (byKey != d_topicsByKey.end() && byKey->second == removed.get()) d_topicsByKey.erase(byKey);
    return 0;
}

}  // namespace Tarnwell
