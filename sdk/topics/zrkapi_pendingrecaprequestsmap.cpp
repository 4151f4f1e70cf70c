#include "zrkapi_pendingrecaprequestsmap.h"

namespace Tarnwell {

bool PendingRecapRequestsMap::add(uint64_t key, Request request) {
    qormt::LockGuard guard(d_mutex);
    return d_requests.try_emplace(key, std::move(request)).second;
}

PendingRecapRequestsMap::Request PendingRecapRequestsMap::find(uint64_t key) const {
    qormt::LockGuard guard(d_mutex);
    const auto found = d_requests.find(key);
    return found == d_requests.end() ? nullptr : found->second;
}

PendingRecapRequestsMap::Request PendingRecapRequestsMap::take(uint64_t key) {
    qormt::LockGuard guard(d_mutex);
    const auto entry = d_requests.extract(key);
    return entry ? entry.mapped() : nullptr;
}

size_t PendingRecapRequestsMap::removeByTopicHandles(const std::unordered_set<int64_t>& topicIds) {
    qormt::LockGuard guard(d_mutex);
    return std::erase_if(d_requests, [&](const auto& entry) { return topicIds.contains(entry.second->topic->id); });
}

}  // namespace Tarnwell
