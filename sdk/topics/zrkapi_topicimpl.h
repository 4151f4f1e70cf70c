// A topic that a provider publishes on. All handles to one topic are the same address.
#pragma once

#include <atomic>
#include <string>

#include "zrkapi_handles.h"

namespace Tarnwell {

class TopicImpl : public zrkapi_Topic {
public:
    TopicImpl(int64_t id, std::string topicString, std::string key, Ref<zrkapi_Service> service)
        : id(id), topicString(std::move(topicString)), key(std::move(key)), service(std::move(service)) {}

    // Whether the application has created it and somebody is subscribed.
    bool isActive() const { return numCreations > 0 && subscriptionState != 0; }

    // A topic on which providers learn what is subscribed to.
    bool isControlTopic() const;

    const int64_t id;               // below -1, and unique within the session
    const std::string topicString;  // as the application wrote it
    const std::string key;          // with its service's own spelling
    const Ref<zrkapi_Service> service;
    std::atomic<int> numCreations{0};  // by the application, less its deletions
    std::atomic<int> subscriptionState{0};
};

}  // namespace Tarnwell
