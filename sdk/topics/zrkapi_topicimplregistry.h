// All topics of a provider session. A topic lives as long as it is registered, and then as long as somebody holds it.
#pragma once

#include <functional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "qormt_mutex.h"
#include "qutl_log.h"
#include "zrkapi_topicimpl.h"

namespace Tarnwell {

class TopicImplRegistry {
public:
    // The service with that name, in whatever case of letters; or none. Runs under the registry's mutex.
    using FindService = std::function<Ref<ServiceImpl>(std::string_view name)>;

    TopicImplRegistry(FindService findService, int sessionId);

    // The topic with this string, "//namespace/service/...", made if need be; none when its service is not registered.
    Ref<TopicImpl> createTopic(std::string_view topicString);

    Ref<TopicImpl> find(int64_t id) const;
    bool contains(const TopicImpl& topic) const { return find(topic.id).get() == &topic; }
    std::vector<Ref<TopicImpl>> topicsOfService(const ServiceImpl* service) const;  // the oldest first

    [[nodiscard]] int remove(int64_t id);  // 0, or 1 when there is none

private:
    const int d_sessionId;
    const FindService d_findService;
    qutl::ObjectCategory d_category;
    mutable qormt::Mutex d_mutex;
    std::unordered_map<int64_t, Ref<TopicImpl>> d_topics GUARDED_BY(d_mutex);
    std::unordered_map<std::string_view, TopicImpl*> d_topicsByKey GUARDED_BY(d_mutex);  // the keys lie in the topics
    int64_t d_lastId GUARDED_BY(d_mutex) = -1;
};

}  // namespace Tarnwell
