// Sessions and event queues, with one way to wait for their messages, whether a program pulls them or has a handler.
#pragma once

#include <zrkapi.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "kit_correlationid.h"
#include "kit_message.h"
#include "kit_request.h"

namespace Tarnwell::kit {

// One thread at a time reads it. Where nothing comes for half a minute, an exception ends the test.
class Inbox {
public:
    virtual ~Inbox() = default;

    Message next();
    Messages next(size_t count);
    Message await(std::string_view type);  // skips messages of other types
    Messages drain();                      // those that have come, without waiting

    Event nextEvent();  // for a test that has read all messages of the one before

    // From now on these functions skip such events.
    void ignore(std::initializer_list<int> eventTypes) { d_ignored.insert(eventTypes); }

protected:
    // None when the time is over; 0 doesn't wait.
    virtual Event take(int timeoutMs) = 0;

private:
    Event takeWanted(int timeoutMs);

    std::set<int> d_ignored;
    std::deque<Message> d_messages;  // of the last event
};

class Queue : public Inbox {
public:
    Queue() = default;
    ~Queue() override { zrkapi_EventQueue_destroy(d_queue); }
    Queue(const Queue&) = delete;
    operator zrkapi_EventQueue*() const { return d_queue; }

private:
    Event take(int timeoutMs) override;

    zrkapi_EventQueue* const d_queue = zrkapi_EventQueue_create();
};

enum Mode { PULLED, HANDLED };

// What the sessions of consumers and of providers have alike.
template <class Handle>
class BasicSession : public Inbox {
public:
    // Runs in the handler, before the test can read the message.
    using Reaction = std::function<void(Handle*, const Message&)>;

    explicit BasicSession(zrkapi_SessionOptions* options, Mode mode = PULLED);
    BasicSession(zrkapi_SessionOptions* options, Reaction react, zrkapi_EventDispatcher* dispatcher = nullptr);
    ~BasicSession() override { destroy(); }
    operator Handle*() const { return d_session; }
    zrkapi_AbstractSession* abstract() const;

    // Each reads the messages up to that of its success, and throws where it fails.
    void start();
    zrkapi_Service* open(const char* serviceName);

    zrkapi_Service* service(const char* name) const;  // which is open or registered

    // What the handler has got can still be read.
    void destroy();

private:
    static void handle(zrkapi_Event* event, Handle* session, void* self);
    Event take(int timeoutMs) override;

    const Mode d_mode;
    const Reaction d_react;
    std::mutex d_mutex;
    std::condition_variable d_hasEvent;
    std::deque<Event> d_handled;  // under the mutex
    Handle* d_session;
};

using ProviderSession = BasicSession<zrkapi_ProviderSession>;

// Its functions return the library's codes.
class Session : public BasicSession<zrkapi_Session> {
public:
    using BasicSession::BasicSession;

    [[nodiscard]] int send(zrkapi_Request* request, Id id, zrkapi_EventQueue* queue = nullptr,
                           const std::string& label = "", zrkapi_Identity* identity = nullptr) const;
    [[nodiscard]] int subscribe(const SubscriptionList& list, const std::string& label = "",
                                zrkapi_Identity* identity = nullptr) const;
    [[nodiscard]] int resubscribe(const SubscriptionList& list) const;
    [[nodiscard]] int unsubscribe(const SubscriptionList& list) const;
    [[nodiscard]] int cancel(const Id& id) const;
};

}  // namespace Tarnwell::kit
