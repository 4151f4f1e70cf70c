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
    // The open service with that name, in whatever case of letters, and its own spelling of the name; or none.
    struct FoundService {
        Ref<zrkapi_Service> service;
        std::string name;
    };
    using FindService = std::function<FoundService(std::string_view name)>;

    TopicImplRegistry(FindService findService, int sessionId);

    // The topic with this string, "//namespace/service/...", made if need be; none when its service is not known.
    Ref<TopicImpl> createTopic(std::string_view topicString);

    Ref<TopicImpl> find(int64_t id) const;
    std::vector<Ref<TopicImpl>> topicsOfService(const zrkapi_Service* service) const;

    [[nodiscard]] int remove(int64_t id);  // 0, or 1 when there is none

private:
    const FindService d_findService;
    qutl::ObjectCategory d_category;
    mutable qormt::Mutex d_mutex;
    std::unordered_map<int64_t, Ref<TopicImpl>> d_topics GUARDED_BY(d_mutex);
    std::unordered_map<std::string_view, TopicImpl*> d_topicsByKey GUARDED_BY(d_mutex);  // the keys lie in the topics
    int64_t d_lastId GUARDED_BY(d_mutex) = -1;
};

}  // namespace Tarnwell
