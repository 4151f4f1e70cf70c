// The exported functions of provider sessions.
#include <algorithm>

#include "zrkapi_correlationid.h"
#include "zrkapi_export.h"
#include "zrkapi_handles.h"
#include "zrkapi_serviceregistrationoptionsimpl.h"

namespace Tarnwell {
namespace {

int checkSession(const zrkapi_ProviderSession* session) { return nonNull({{session, "Null ProviderSession"}}); }

// Null entries don't count.
bool hasTopics(zrkapi_Topic** topics, size_t count) {
    return std::any_of(topics, topics + count, [](const zrkapi_Topic* topic) { return topic != nullptr; });
}

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_ProviderSession* zrkapi_ProviderSession_create(zrkapi_SessionOptions*, zrkapi_ProviderEventHandler,
                                                      zrkapi_EventDispatcher*, void*) {
    return notBuilt("zrkapi_ProviderSession_create"), nullptr;
}

void zrkapi_ProviderSession_destroy(zrkapi_ProviderSession* session) {
    if (session) notBuilt("zrkapi_ProviderSession_destroy");
}

int zrkapi_ProviderSession_start(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return notBuilt("zrkapi_ProviderSession_start");
}

int zrkapi_ProviderSession_startAsync(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return notBuilt("zrkapi_ProviderSession_startAsync");
}

int zrkapi_ProviderSession_stop(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return notBuilt("zrkapi_ProviderSession_stop");
}

int zrkapi_ProviderSession_stopAsync(zrkapi_ProviderSession* session) {
    if (int rc = checkSession(session)) return rc;
    return notBuilt("zrkapi_ProviderSession_stopAsync");
}

int zrkapi_ProviderSession_nextEvent(zrkapi_ProviderSession* session, zrkapi_Event** event, unsigned int) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null event pointer"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_nextEvent");
}

int zrkapi_ProviderSession_tryNextEvent(zrkapi_ProviderSession* session, zrkapi_Event** event) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null event pointer"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_tryNextEvent");
}

int zrkapi_ProviderSession_registerService(zrkapi_ProviderSession* session, const char* serviceName, zrkapi_Identity*,
                                           zrkapi_ServiceRegistrationOptions*) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null serviceName"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_registerService");
}

int zrkapi_ProviderSession_registerServiceAsync(zrkapi_ProviderSession* session, const char* serviceName,
                                                zrkapi_Identity*, zrkapi_CorrelationId* id,
                                                zrkapi_ServiceRegistrationOptions*) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null ServiceName"}})) return rc;
    if (int rc = CorrelationIdUtil::prepare(id)) return rc;
    return notBuilt("zrkapi_ProviderSession_registerServiceAsync");
}

int zrkapi_ProviderSession_deregisterService(zrkapi_ProviderSession* session, const char* serviceName) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null ServiceName"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_deregisterService");
}

int zrkapi_ProviderSession_activateSubServiceCodeRange(zrkapi_ProviderSession* session, const char* serviceName,
                                                       int begin, int end, int priority) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null serviceName"}})) return rc;
    if (int rc = checkSubServiceCodeRange(begin, end)) return rc;
    if (int rc = checkSubServiceCodePriority(priority)) return rc;
    return notBuilt("zrkapi_ProviderSession_activateSubServiceCodeRange");
}

int zrkapi_ProviderSession_deactivateSubServiceCodeRange(zrkapi_ProviderSession* session, const char* serviceName,
                                                         int begin, int end) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {serviceName, "Null serviceName"}})) return rc;
    if (int rc = checkSubServiceCodeRange(begin, end)) return rc;
    return notBuilt("zrkapi_ProviderSession_deactivateSubServiceCodeRange");
}

int zrkapi_ProviderSession_resolve(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, int,
                                   zrkapi_Identity*) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {list, "Null ResolutionList"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_resolve");
}

int zrkapi_ProviderSession_resolveAsync(zrkapi_ProviderSession* session, zrkapi_ResolutionList* list, int,
                                        zrkapi_Identity*) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {list, "Null ResolutionList"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_resolveAsync");
}

int zrkapi_ProviderSession_createTopics(zrkapi_ProviderSession* session, zrkapi_TopicList* list, int,
                                        zrkapi_Identity*) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {list, "Null TopicList"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_createTopics");
}

int zrkapi_ProviderSession_createTopicsAsync(zrkapi_ProviderSession* session, zrkapi_TopicList* list, int,
                                             zrkapi_Identity*) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {list, "Null TopicList"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_createTopicsAsync");
}

int zrkapi_ProviderSession_createTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {message, "Null Message"}, {topic, "Null Topic"}})) {
        return rc;
    }
    return notBuilt("zrkapi_ProviderSession_createTopic");
}

int zrkapi_ProviderSession_getTopic(zrkapi_ProviderSession* session, zrkapi_Message* message, zrkapi_Topic** topic) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {message, "Null Message"}, {topic, "Null Topic"}})) {
        return rc;
    }
    return notBuilt("zrkapi_ProviderSession_getTopic");
}

int zrkapi_ProviderSession_createServiceStatusTopic(zrkapi_ProviderSession* session, zrkapi_Service* service,
                                                    zrkapi_Topic** topic) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {service, "Null Service"}, {topic, "Null Topic"}})) {
        return rc;
    }
    return fail(ZRKAPI_ERROR_UNSUPPORTED_OPERATION, "createServiceStatusTopic no longer supported.");
}

int zrkapi_ProviderSession_deleteTopics(zrkapi_ProviderSession* session, zrkapi_Topic** topics, size_t count) {
    if (int rc = checkSession(session)) return rc;
    if (count == 0) return 0;
    if (int rc = nonNull({{topics, "Null Topics"}})) return rc;
    if (!hasTopics(topics, count)) return 0;
    return notBuilt("zrkapi_ProviderSession_deleteTopics");
}

int zrkapi_ProviderSession_terminateSubscriptionsOnTopics(zrkapi_ProviderSession* session, zrkapi_Topic** topics,
                                                          size_t count, const char*) {
    if (int rc = checkSession(session)) return rc;
    if (count == 0) return 0;
    if (int rc = nonNull({{topics, "Null Topics"}})) return rc;
    if (!hasTopics(topics, count)) return 0;
    return notBuilt("zrkapi_ProviderSession_terminateSubscriptionsOnTopics");
}

int zrkapi_ProviderSession_publish(zrkapi_ProviderSession* session, zrkapi_Event* event) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null Event"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_publish");
}

int zrkapi_ProviderSession_sendResponse(zrkapi_ProviderSession* session, zrkapi_Event* event, int) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {event, "Null Event"}})) return rc;
    return notBuilt("zrkapi_ProviderSession_sendResponse");
}

int zrkapi_ProviderSession_flushPublishedEvents(zrkapi_ProviderSession* session, int* allFlushed, int timeoutMs) {
    if (int rc = nonNull({{session, "Null ProviderSession"}, {allFlushed, "Null allFlushed"}})) return rc;
    if (timeoutMs < 0) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Timeout must be >= 0");
    return notBuilt("zrkapi_ProviderSession_flushPublishedEvents");
}

zrkapi_AbstractSession* zrkapi_ProviderSession_getAbstractSession(zrkapi_ProviderSession* session) {
    if (!checkSession(session)) notBuilt("zrkapi_ProviderSession_getAbstractSession");
    return nullptr;
}
