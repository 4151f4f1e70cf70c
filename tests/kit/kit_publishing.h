// What a provider does: it registers services, creates topics, and fills events. Where the library refuses, an
// exception ends the test.
#pragma once

#include <zrkapi.h>

#include <memory>
#include <string>

#include "kit_session.h"

namespace Tarnwell::kit {

class Topic {
public:
    explicit Topic(zrkapi_Topic* topic = nullptr) : d_topic(topic, zrkapi_Topic_destroy) {}  // takes it over
    operator zrkapi_Topic*() const { return d_topic.get(); }

private:
    std::shared_ptr<zrkapi_Topic> d_topic;
};

// An event with its formatter.
class Formatter {
public:
    explicit Formatter(zrkapi_Service* service) : Formatter(make(zrkapi_Service_createPublishEvent, service)) {}
    explicit Formatter(zrkapi_Event* event)  // takes it over
        : d_event(event), d_formatter(zrkapi_EventFormatter_create(event), zrkapi_EventFormatter_destroy) {}
    static Formatter response(zrkapi_Service* service, const zrkapi_CorrelationId* id, const char* type) {
        const Formatter made(make(zrkapi_Service_createResponseEvent, service, id));
        return made.did(zrkapi_EventFormatter_appendResponse(made, type, nullptr));
    }

    operator zrkapi_EventFormatter*() const { return d_formatter.get(); }
    operator zrkapi_Event*() const { return d_event.handle(); }

    const Formatter& message(const char* type, zrkapi_Topic* topic) const {
        return did(zrkapi_EventFormatter_appendMessage(*this, type, nullptr, topic));
    }
    const Formatter& recap(zrkapi_Topic* topic, const zrkapi_CorrelationId* id,
                           int fragment = ZRKAPI_FRAGMENT_NONE) const {
        return did(zrkapi_EventFormatter_appendFragmentedRecapMessage(*this, nullptr, nullptr, topic, id, fragment));
    }

    // The library converts a text to the element's type.
    const Formatter& set(const char* name, const std::string& value) const {
        return did(zrkapi_EventFormatter_setValueString(*this, name, nullptr, value.c_str()));
    }
    const Formatter& set(const char* name, int64_t value) const {
        return did(zrkapi_EventFormatter_setValueInt64(*this, name, nullptr, value));
    }
    const Formatter& append(const std::string& value) const {
        return did(zrkapi_EventFormatter_appendValueString(*this, value.c_str()));
    }
    const Formatter& push(const char* name) const {
        return did(zrkapi_EventFormatter_pushElement(*this, name, nullptr));
    }
    const Formatter& pushItem() const { return did(zrkapi_EventFormatter_appendElement(*this)); }
    const Formatter& pop() const { return did(zrkapi_EventFormatter_popElement(*this)); }

private:
    template <class... Arguments>
    static zrkapi_Event* make(auto create, Arguments... arguments) {
        zrkapi_Event* event = nullptr;
        require(create(arguments..., &event));
        return event;
    }
    const Formatter& did(int code) const { return require(code), *this; }

    Event d_event;
    std::shared_ptr<zrkapi_EventFormatter> d_formatter;
};

class Publisher : public ProviderSession {
public:
    using ProviderSession::ProviderSession;

    // These two read the messages up to that of their success.
    zrkapi_Service* offer(const char* serviceName, zrkapi_Identity* identity = nullptr) {
        require(zrkapi_ProviderSession_registerService(*this, serviceName, identity, nullptr));
        await("ServiceRegistered");
        return service(serviceName);
    }
    Topic create(const std::string& topic) {
        const std::shared_ptr<zrkapi_TopicList> list(zrkapi_TopicList_create(nullptr), zrkapi_TopicList_destroy);
        const Id id;
        require(zrkapi_TopicList_add(list.get(), topic.c_str(), &id));
        require(zrkapi_ProviderSession_createTopics(*this, list.get(), 0, nullptr));
        return topicOf(await("TopicCreated"));
    }

    Topic topicOf(const Message& message) const {
        zrkapi_Topic* topic = nullptr;
        require(zrkapi_ProviderSession_getTopic(*this, message.handle(), &topic));
        return Topic(topic);
    }

    [[nodiscard]] int publish(zrkapi_Event* event) const { return zrkapi_ProviderSession_publish(*this, event); }
    bool flush(int timeoutMs = 30'000) const {
        int isFlushed = 0;
        require(zrkapi_ProviderSession_flushPublishedEvents(*this, &isFlushed, timeoutMs));
        return isFlushed;
    }
};

}  // namespace Tarnwell::kit
