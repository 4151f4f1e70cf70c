#include "kit_session.h"

#include <chrono>
#include <stdexcept>
#include <utility>

namespace Tarnwell::kit {
namespace {

constexpr int PATIENCE_MS = 30'000;

template <class Handle>
struct Exports;

template <>
struct Exports<zrkapi_Session> {
    static constexpr auto create = zrkapi_Session_create;
    static constexpr auto destroy = zrkapi_Session_destroy;
    static constexpr auto start = zrkapi_Session_start;
    static constexpr auto nextEvent = zrkapi_Session_nextEvent;
    static constexpr auto tryNextEvent = zrkapi_Session_tryNextEvent;
    static constexpr auto abstract = zrkapi_Session_getAbstractSession;
};

template <>
struct Exports<zrkapi_ProviderSession> {
    static constexpr auto create = zrkapi_ProviderSession_create;
    static constexpr auto destroy = zrkapi_ProviderSession_destroy;
    static constexpr auto start = zrkapi_ProviderSession_start;
    static constexpr auto nextEvent = zrkapi_ProviderSession_nextEvent;
    static constexpr auto tryNextEvent = zrkapi_ProviderSession_tryNextEvent;
    static constexpr auto abstract = zrkapi_ProviderSession_getAbstractSession;
};

Event unlessTimeout(zrkapi_Event* taken) {
    const Event event(taken);
    return event && event.type() != ZRKAPI_EVENTTYPE_TIMEOUT ? event : Event();
}

}  // namespace

Event Inbox::takeWanted(int timeoutMs) {
    for (;;) {
        Event event = take(timeoutMs);
        if (!event || !d_ignored.contains(event.type())) return event;
    }
}

Event Inbox::nextEvent() {
    if (!d_messages.empty()) throw std::runtime_error("Not read yet: " + d_messages.front().text());
    Event event = takeWanted(PATIENCE_MS);
    if (!event) throw std::runtime_error("No event has come");
    return event;
}

Message Inbox::next() {
    while (d_messages.empty()) {
        for (const Message& message : nextEvent().messages()) d_messages.push_back(message);
    }
    Message message = std::move(d_messages.front());
    d_messages.pop_front();
    return message;
}

Messages Inbox::next(size_t count) {
    Messages messages;
    try {
        while (messages.size() < count) messages.push_back(next());
    } catch (const std::runtime_error&) {
        std::string text =
            "Of " + std::to_string(count) + " messages " + std::to_string(messages.size()) + " have come:";
        for (size_t i = 0; i < messages.size() && i < 10; ++i) text += "\n" + messages[i].text();
        throw std::runtime_error(text);
    }
    return messages;
}

Message Inbox::await(std::string_view type) {
    std::string last = "none";
    try {
        for (;;) {
            Message message = next();
            if (message == type) return message;
            last = message.type();
        }
    } catch (const std::runtime_error&) {
        throw std::runtime_error("No " + std::string(type) + " has come; the last message was " + last);
    }
}

Messages Inbox::drain() {
    Messages messages(d_messages.begin(), d_messages.end());
    d_messages.clear();
    while (const Event event = takeWanted(0)) {
        for (const Message& message : event.messages()) messages.push_back(message);
    }
    return messages;
}

Event Queue::take(int timeoutMs) {
    return unlessTimeout(zrkapi_EventQueue_nextEvent(d_queue, timeoutMs == 0 ? -1 : timeoutMs));
}

template <class Handle>
BasicSession<Handle>::BasicSession(zrkapi_SessionOptions* options, Mode mode)
    : d_mode(mode), d_session(Exports<Handle>::create(options, mode == HANDLED ? handle : nullptr, nullptr, this)) {
    if (!d_session) throw std::runtime_error("No session could be made");
}

template <class Handle>
BasicSession<Handle>::BasicSession(zrkapi_SessionOptions* options, Reaction react, zrkapi_EventDispatcher* dispatcher)
    : d_mode(HANDLED),
      d_react(std::move(react)),
      d_session(Exports<Handle>::create(options, handle, dispatcher, this)) {
    if (!d_session) throw std::runtime_error("No session could be made");
}

template <class Handle>
zrkapi_AbstractSession* BasicSession<Handle>::abstract() const {
    return Exports<Handle>::abstract(d_session);
}

template <class Handle>
void BasicSession<Handle>::start() {
    if (Exports<Handle>::start(d_session) != 0) throw std::runtime_error(await("SessionStartupFailure").text());
    await("SessionStarted");
}

template <class Handle>
zrkapi_Service* BasicSession<Handle>::open(const char* serviceName) {
    if (const int code = zrkapi_AbstractSession_openService(abstract(), serviceName)) {
        throw std::runtime_error(std::string(serviceName) + " doesn't open: code " + std::to_string(code));
    }
    await("ServiceOpened");
    return service(serviceName);
}

template <class Handle>
zrkapi_Service* BasicSession<Handle>::service(const char* name) const {
    zrkapi_Service* service = nullptr;
    require(zrkapi_AbstractSession_getService(abstract(), &service, name));
    return service;
}

template <class Handle>
void BasicSession<Handle>::destroy() {
    if (!d_session) return;
    Exports<Handle>::destroy(d_session);
    d_session = nullptr;
}

template <class Handle>
void BasicSession<Handle>::handle(zrkapi_Event* taken, Handle* session, void* userData) {
    BasicSession& self = *static_cast<BasicSession*>(userData);
    Event event(taken);
    if (self.d_react) {
        for (const Message& message : event.messages()) self.d_react(session, message);
    }
    const std::lock_guard lock(self.d_mutex);
    self.d_handled.push_back(std::move(event));
    self.d_hasEvent.notify_one();
}

template <class Handle>
Event BasicSession<Handle>::take(int timeoutMs) {
    if (d_mode == PULLED) {
        if (!d_session) return Event();
        zrkapi_Event* event = nullptr;
        if (timeoutMs != 0) require(Exports<Handle>::nextEvent(d_session, &event, timeoutMs));
        if (timeoutMs == 0 && Exports<Handle>::tryNextEvent(d_session, &event) != 0) return Event();
        return unlessTimeout(event);
    }
    std::unique_lock lock(d_mutex);
    if (!d_hasEvent.wait_for(lock, std::chrono::milliseconds(timeoutMs), [&] { return !d_handled.empty(); })) {
        return Event();
    }
    Event event = std::move(d_handled.front());
    d_handled.pop_front();
    return event;
}

template class BasicSession<zrkapi_Session>;
template class BasicSession<zrkapi_ProviderSession>;

int Session::send(zrkapi_Request* request, Id id, zrkapi_EventQueue* queue, const std::string& label,
                  zrkapi_Identity* identity) const {
    return zrkapi_Session_sendRequest(*this, request, &id, identity, queue, label.data(),
                                      static_cast<int>(label.size()));
}

int Session::subscribe(const SubscriptionList& list, const std::string& label, zrkapi_Identity* identity) const {
    return zrkapi_Session_subscribe(*this, list, identity, label.data(), static_cast<int>(label.size()));
}

int Session::resubscribe(const SubscriptionList& list) const {
    return zrkapi_Session_resubscribe(*this, list, nullptr, 0);
}

int Session::unsubscribe(const SubscriptionList& list) const {
    return zrkapi_Session_unsubscribe(*this, list, nullptr, 0);
}

int Session::cancel(const Id& id) const { return zrkapi_Session_cancel(*this, &id, 1, nullptr, 0); }

}  // namespace Tarnwell::kit
