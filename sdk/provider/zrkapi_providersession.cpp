// The exported functions of provider sessions.
#include "zrkapi_providersessionimpl.h"
#include "zrkapi_sessionlife.h"

using namespace Tarnwell;

namespace {

ProviderSessionImpl* impl(zrkapi_ProviderSession* session) { return static_cast<ProviderSessionImpl*>(session); }

Ref<UserHandleImpl> identityOf(zrkapi_Identity* identity) { return Ref(static_cast<UserHandleImpl*>(identity)); }

ServiceRegistrationOptionsImpl optionsOrDefault(const ServiceRegistrationOptionsImpl* options) {
    return options ? *options : ServiceRegistrationOptionsImpl();
}

int checkSession(const zrkapi_ProviderSession* session) { return nonNull({{session, "Null ProviderSession"}}); }

// Runs call(ProviderSessionImpl&), which may wait: meanwhile another thread may end the wait by destroying the session.
// A forked child is refused, as it has the connections of an inherited session but none of its threads.
template <class Call>
int callKeeping(zrkapi_ProviderSession* session, Call call) {
    if (impl(session)->inner().isInherited()) return impl(session)->inner().checkStarted();
    const Ref kept(impl(session));
    return exported([&] { return call(*kept); });
}

int createTopics(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, ProviderSessionImpl::Purpose purpose,
                 int resolveMode, zrkapi_Identity* identity, bool isAsync) {
    if (int rc = checkSession(session)) return rc;
    if (int rc = nonNull({{list, purpose == ProviderSessionImpl::CREATE ? "Null TopicList" : "Null ResolutionList"}})) {
        return rc;
    }
    return callKeeping(session, [&](ProviderSessionImpl& kept) {
        return kept.createTopics(Ref(static_cast<TopicListImpl*>(list)), purpose,
                                 resolveMode == ZRKAPI_RESOLVEMODE_AUTO_REGISTER_SERVICES, identityOf(identity),
                                 isAsync);
    });
}

// For the functions that give the topic of a message.
template <class Find>
int findTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic, Find find) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {message, "Null Message"}, {topic, "Null Topic"}})) {
        return rc;
    }
    return exported([&] {
        Ref<TopicImpl> found;
        const int rc = (impl(session)->*find)(*static_cast<MessageImpl*>(message), &found);
        if (rc == 0) *topic = found.detach();
        return rc;
    });
}

// Calls end(TopicManager&, topics) with those that aren't null, if there are any; in a forked child it leaves the
// topics of an inherited session alone, as a stop does.
template <class End>
int endTopics(zrkapi_ProviderSession* session, zrkapi_Topic** handles, size_t count, End end) {
    if (int rc = checkSession(session)) return rc;
    if (count == 0) return 0;
    if (int rc = nonNull({{handles, "Null Topics"}})) return rc;
    return exported([&] {
        std::vector<Ref<TopicImpl>> topics;
        for (zrkapi_Topic* const handle : std::span(handles, count)) {
            if (handle) topics.emplace_back(static_cast<TopicImpl*>(handle));
        }
        if (!topics.empty() && !impl(session)->inner().isInherited()) end(impl(session)->topics(), topics);
        return 0;
    });
}

}  // namespace

zrkapi_ProviderSession* zrkapi_ProviderSession_create(zrkapi_SessionOptions* options,
                                                      zrkapi_ProviderEventHandler handler,
                                                      zrkapi_EventDispatcher* dispatcher, void* userData) {
    return exported([&]() -> zrkapi_ProviderSession* {
        SessionImpl::Settings settings;
        if (options) settings.options = *options;
        settings.eventDispatcher = Ref(static_cast<EventDispatcherImpl*>(dispatcher));
        ProviderSessionImpl::EventHandler eventHandler;
        if (handler) {
            eventHandler = [handler, userData](Ref<EventImpl> event, ProviderSessionImpl* session) {
                handler(event.detach(), session, userData);
            };
        }
        return make<ProviderSessionImpl>(std::move(settings), std::move(eventHandler)).detach();
    });
}

void zrkapi_ProviderSession_destroy(zrkapi_ProviderSession* session) { SessionLife::destroy(impl(session)); }

int zrkapi_ProviderSession_start(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return SessionLife::start(impl(session), false);
}

int zrkapi_ProviderSession_startAsync(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return SessionLife::start(impl(session), true);
}

int zrkapi_ProviderSession_stop(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return SessionLife::stop(impl(session), false);
}

int zrkapi_ProviderSession_stopAsync(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return SessionLife::stop(impl(session), true);
}

int zrkapi_ProviderSession_nextEvent(zrkapi_ProviderSession* session, zrkapi_Event** event, unsigned int timeoutMs) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null event pointer"}})) return rc;
    return SessionLife::nextEvent(impl(session), event, timeoutMs);
}

int zrkapi_ProviderSession_tryNextEvent(zrkapi_ProviderSession* session, zrkapi_Event** event) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null event pointer"}})) return rc;
    return SessionLife::tryNextEvent(impl(session), event);
}

int zrkapi_ProviderSession_registerService(zrkapi_ProviderSession* session, const char* serviceName,
                                           zrkapi_Identity* identity, zrkapi_ServiceRegistrationOptions* options) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null serviceName"}})) return rc;
    return callKeeping(session, [&](ProviderSessionImpl& kept) {
        return kept.registerService(serviceName, identityOf(identity), optionsOrDefault(options));
    });
}

int zrkapi_ProviderSession_registerServiceAsync(zrkapi_ProviderSession* session, const char* serviceName,
                                                zrkapi_Identity* identity, zrkapi_CorrelationId* id,
                                                zrkapi_ServiceRegistrationOptions* options) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null ServiceName"}})) return rc;
    if (int rc = CorrelationIdUtil::prepare(id)) return rc;
    return exported([&] {
        return impl(session)->registerServiceAsync(serviceName, identityOf(identity), *id, optionsOrDefault(options));
    });
}

int zrkapi_ProviderSession_deregisterService(zrkapi_ProviderSession* session, const char* serviceName) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null ServiceName"}})) return rc;
    return callKeeping(session, [&](ProviderSessionImpl& kept) { return kept.deregisterService(serviceName); });
}

int zrkapi_ProviderSession_activateSubServiceCodeRange(zrkapi_ProviderSession* session, const char* serviceName,
                                                       int begin, int end, int priority) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null serviceName"}})) return rc;
    if (int rc = checkSubServiceCodeRange(begin, end)) return rc;
    if (int rc = checkSubServiceCodePriority(priority)) return rc;
    return callKeeping(session, [&](ProviderSessionImpl& kept) {
        return kept.activateSubServiceCodeRange(serviceName, begin, end, priority);
    });
}

int zrkapi_ProviderSession_deactivateSubServiceCodeRange(zrkapi_ProviderSession* session, const char* serviceName,
                                                         int begin, int end) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null serviceName"}})) return rc;
    if (int rc = checkSubServiceCodeRange(begin, end)) return rc;
    return callKeeping(session, [&](ProviderSessionImpl& kept) {
        return kept.deactivateSubServiceCodeRange(serviceName, begin, end);
    });
}

int zrkapi_ProviderSession_resolve(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, int resolveMode,
                                   zrkapi_Identity* identity) {
    return createTopics(session, list, ProviderSessionImpl::RESOLVE, resolveMode, identity, false);
}

int zrkapi_ProviderSession_resolveAsync(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, int resolveMode,
                                        zrkapi_Identity* identity) {
    return createTopics(session, list, ProviderSessionImpl::RESOLVE, resolveMode, identity, true);
}

int zrkapi_ProviderSession_createTopics(zrkapi_ProviderSession* session, zrkapi_TopicList* list, int resolveMode,
                                        zrkapi_Identity* identity) {
    return createTopics(session, list, ProviderSessionImpl::CREATE, resolveMode, identity, false);
}

int zrkapi_ProviderSession_createTopicsAsync(zrkapi_ProviderSession* session, zrkapi_TopicList* list, int resolveMode,
                                             zrkapi_Identity* identity) {
    return createTopics(session, list, ProviderSessionImpl::CREATE, resolveMode, identity, true);
}

int zrkapi_ProviderSession_createTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic) {
    return findTopic(session, message, topic, &ProviderSessionImpl::createTopic);
}

int zrkapi_ProviderSession_getTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic) {
    return findTopic(session, message, topic, &ProviderSessionImpl::getTopic);
}

int zrkapi_ProviderSession_createServiceStatusTopic(zrkapi_ProviderSession* session, zrkapi_Service* service,
                                                    zrkapi_Topic** topic) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {service, "Null Service"}, {topic, "Null Topic"}})) {
        return rc;
    }
    return fail(ZRKAPI_ERROR_UNSUPPORTED_OPERATION, "createServiceStatusTopic no longer supported.");
}

int zrkapi_ProviderSession_deleteTopics(zrkapi_ProviderSession* session, zrkapi_Topic** topics, size_t count) {
    return endTopics(session, topics, count,
                     [](TopicManager& manager, const auto& given) { manager.deleteTopics(given); });
}

int zrkapi_ProviderSession_terminateSubscriptionsOnTopics(zrkapi_ProviderSession* session, zrkapi_Topic** topics,
                                                          size_t count, const char* message) {
    return endTopics(session, topics, count, [&](TopicManager& manager, const auto& given) {
        manager.terminateSubscriptionsOnTopics(given, message);
    });
}

int zrkapi_ProviderSession_publish(zrkapi_ProviderSession* session, zrkapi_Event* event) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null Event"}})) return rc;
    return callKeeping(session,
                       [&](ProviderSessionImpl& kept) { return kept.publish(*static_cast<EventImpl*>(event)); });
}

int zrkapi_ProviderSession_sendResponse(zrkapi_ProviderSession* session, zrkapi_Event* event, int isPartialResponse) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null Event"}})) return rc;
    return callKeeping(session, [&](ProviderSessionImpl& kept) {
        return kept.sendResponse(*static_cast<EventImpl*>(event), isPartialResponse != 0);
    });
}

int zrkapi_ProviderSession_flushPublishedEvents(zrkapi_ProviderSession* session, int* allFlushed, int timeoutMs) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {allFlushed, "Null allFlushed"}})) return rc;
    if (timeoutMs < 0) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Timeout must be >= 0");
    return callKeeping(session, [&](ProviderSessionImpl& kept) {
        *allFlushed = kept.flushPublishedEvents(static_cast<unsigned>(timeoutMs));
        return 0;
    });
}

zrkapi_AbstractSession* zrkapi_ProviderSession_getAbstractSession(zrkapi_ProviderSession* session) {
    return checkSession(session) ? nullptr : &impl(session)->inner();
}
