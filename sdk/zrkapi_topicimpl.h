// A topic that a provider publishes on. All handles to one topic are the same address.
#pragma once

#include <atomic>

#include "zrkapi_handles.h"

namespace Tarnwell {

class TopicImpl : public zrkapi_Topic {
public:
    explicit TopicImpl(Ref<zrkapi_Service> service) : d_service(std::move(service)) {}

    zrkapi_Service* service() const { return d_service.get(); }

    // Whether the application has created it and somebody is subscribed.
    bool isActive() const { return numCreations > 0 && subscriptionState != 0; }

    std::atomic<int> numCreations{0};  // by the application, less its deletions
    std::atomic<int> subscriptionState{0};

private:
    const Ref<zrkapi_Service> d_service;
};

}  // namespace Tarnwell
