// The recaps that a provider's application has been asked for, and has not yet given whole.
#pragma once

#include <map>
#include <memory>
#include <unordered_set>

#include "qormt_mutex.h"
#include "zrkapi_connectioncontext.h"
#include "zrkapi_topicimpl.h"

namespace Tarnwell {

struct RecapRequestContext {
    enum Kind { RESUBSCRIPTION, NEW_SUBSCRIPTION };

    const Ref<TopicImpl> topic;
    const Kind kind;
    const ConnectionContext connection;  // that gets the recap

    // Under the subscriber manager's mutex.
    bool isStarted = false;  // by a first fragment
    bool canEncode = true;   // all that the event which is being published has of the recap
};

// Any thread may call it. The keys are those of recap correlation ids.
class PendingRecapRequestsMap {
public:
    using Request = std::shared_ptr<RecapRequestContext>;  // null for none

    bool add(uint64_t key, Request request);  // false, and no change, when the key is held
    Request find(uint64_t key) const;
    Request take(uint64_t key);
    size_t removeByTopicHandles(const std::unordered_set<int64_t>& topicIds);  // how many

private:
    mutable qormt::Mutex d_mutex;
    std::map<uint64_t, Request> d_requests GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell
