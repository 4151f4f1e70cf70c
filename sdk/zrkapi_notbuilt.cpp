// Exported functions that only say that they aren't built yet. Each moves out of here with its checks and its work.
#include <zrkapi.h>

#include "zrkapi_errorutil.h"

using Tarnwell::notBuilt;

const char* zrkapi_Service_name(zrkapi_Service*) { return notBuilt("zrkapi_Service_name"), nullptr; }
const char* zrkapi_Service_description(zrkapi_Service*) { return notBuilt("zrkapi_Service_description"), nullptr; }
const char* zrkapi_Service_authorizationServiceName(zrkapi_Service*) {
    return notBuilt("zrkapi_Service_authorizationServiceName"), nullptr;
}
size_t zrkapi_Service_numOperations(zrkapi_Service*) { return notBuilt("zrkapi_Service_numOperations"), 0; }
int zrkapi_Service_getOperationAt(zrkapi_Service*, zrkapi_Operation**, size_t) {
    return notBuilt("zrkapi_Service_getOperationAt");
}
int zrkapi_Service_getOperation(zrkapi_Service*, zrkapi_Operation**, const char*, zrkapi_Name*) {
    return notBuilt("zrkapi_Service_getOperation");
}
int zrkapi_Service_numEventDefinitions(zrkapi_Service*) { return notBuilt("zrkapi_Service_numEventDefinitions"); }
int zrkapi_Service_getEventDefinitionAt(zrkapi_Service*, zrkapi_SchemaElementDefinition**, size_t) {
    return notBuilt("zrkapi_Service_getEventDefinitionAt");
}
int zrkapi_Service_getEventDefinition(zrkapi_Service*, zrkapi_SchemaElementDefinition**, const char*, zrkapi_Name*) {
    return notBuilt("zrkapi_Service_getEventDefinition");
}
int zrkapi_Service_addRef(zrkapi_Service*) { return notBuilt("zrkapi_Service_addRef"); }
void zrkapi_Service_release(zrkapi_Service*) { notBuilt("zrkapi_Service_release"); }
int zrkapi_Service_createRequest(zrkapi_Service*, zrkapi_Request**, const char*) {
    return notBuilt("zrkapi_Service_createRequest");
}
int zrkapi_Service_createAuthorizationRequest(zrkapi_Service*, zrkapi_Request**, const char*) {
    return notBuilt("zrkapi_Service_createAuthorizationRequest");
}
int zrkapi_Service_createPublishEvent(zrkapi_Service*, zrkapi_Event**) {
    return notBuilt("zrkapi_Service_createPublishEvent");
}
int zrkapi_Service_createAdminEvent(zrkapi_Service*, zrkapi_Event**) {
    return notBuilt("zrkapi_Service_createAdminEvent");
}
int zrkapi_Service_createResponseEvent(zrkapi_Service*, const zrkapi_CorrelationId*, zrkapi_Event**) {
    return notBuilt("zrkapi_Service_createResponseEvent");
}
int zrkapi_Service_print(zrkapi_Service*, zrkapi_StreamWriter, void*, int, int) {
    return notBuilt("zrkapi_Service_print");
}
const char* zrkapi_Operation_name(zrkapi_Operation*) { return notBuilt("zrkapi_Operation_name"), nullptr; }
const char* zrkapi_Operation_description(zrkapi_Operation*) {
    return notBuilt("zrkapi_Operation_description"), nullptr;
}
int zrkapi_Operation_requestDefinition(zrkapi_Operation*, zrkapi_SchemaElementDefinition**) {
    return notBuilt("zrkapi_Operation_requestDefinition");
}
size_t zrkapi_Operation_numResponseDefinitions(zrkapi_Operation*) {
    return notBuilt("zrkapi_Operation_numResponseDefinitions"), 0;
}
int zrkapi_Operation_responseDefinition(zrkapi_Operation*, zrkapi_SchemaElementDefinition**, size_t) {
    return notBuilt("zrkapi_Operation_responseDefinition");
}
zrkapi_EventFormatter* zrkapi_EventFormatter_create(zrkapi_Event*) {
    return notBuilt("zrkapi_EventFormatter_create"), nullptr;
}
void zrkapi_EventFormatter_destroy(zrkapi_EventFormatter*) { notBuilt("zrkapi_EventFormatter_destroy"); }
int zrkapi_EventFormatter_appendMessage(zrkapi_EventFormatter*, const char*, zrkapi_Name*, zrkapi_Topic*) {
    return notBuilt("zrkapi_EventFormatter_appendMessage");
}
int zrkapi_EventFormatter_appendMessageSeq(zrkapi_EventFormatter*, const char*, zrkapi_Name*, zrkapi_Topic*, int) {
    return notBuilt("zrkapi_EventFormatter_appendMessageSeq");
}
int zrkapi_EventFormatter_appendRecapMessage(zrkapi_EventFormatter*, zrkapi_Topic*, const zrkapi_CorrelationId*) {
    return notBuilt("zrkapi_EventFormatter_appendRecapMessage");
}
int zrkapi_EventFormatter_appendRecapMessageSeq(zrkapi_EventFormatter*, zrkapi_Topic*, const zrkapi_CorrelationId*,
                                                int) {
    return notBuilt("zrkapi_EventFormatter_appendRecapMessageSeq");
}
int zrkapi_EventFormatter_appendFragmentedRecapMessage(zrkapi_EventFormatter*, const char*, zrkapi_Name*, zrkapi_Topic*,
                                                       const zrkapi_CorrelationId*, int) {
    return notBuilt("zrkapi_EventFormatter_appendFragmentedRecapMessage");
}
int zrkapi_EventFormatter_appendFragmentedRecapMessageSeq(zrkapi_EventFormatter*, const char*, zrkapi_Name*,
                                                          zrkapi_Topic*, int, int) {
    return notBuilt("zrkapi_EventFormatter_appendFragmentedRecapMessageSeq");
}
int zrkapi_EventFormatter_appendResponse(zrkapi_EventFormatter*, const char*, zrkapi_Name*) {
    return notBuilt("zrkapi_EventFormatter_appendResponse");
}
int zrkapi_EventFormatter_setValueBool(zrkapi_EventFormatter*, const char*, zrkapi_Name*, int) {
    return notBuilt("zrkapi_EventFormatter_setValueBool");
}
int zrkapi_EventFormatter_setValueChar(zrkapi_EventFormatter*, const char*, zrkapi_Name*, char) {
    return notBuilt("zrkapi_EventFormatter_setValueChar");
}
int zrkapi_EventFormatter_setValueInt32(zrkapi_EventFormatter*, const char*, zrkapi_Name*, int) {
    return notBuilt("zrkapi_EventFormatter_setValueInt32");
}
int zrkapi_EventFormatter_setValueInt64(zrkapi_EventFormatter*, const char*, zrkapi_Name*, long long) {
    return notBuilt("zrkapi_EventFormatter_setValueInt64");
}
int zrkapi_EventFormatter_setValueFloat32(zrkapi_EventFormatter*, const char*, zrkapi_Name*, float) {
    return notBuilt("zrkapi_EventFormatter_setValueFloat32");
}
int zrkapi_EventFormatter_setValueFloat64(zrkapi_EventFormatter*, const char*, zrkapi_Name*, double) {
    return notBuilt("zrkapi_EventFormatter_setValueFloat64");
}
int zrkapi_EventFormatter_setValueDatetime(zrkapi_EventFormatter*, const char*, zrkapi_Name*, const zrkapi_Datetime*) {
    return notBuilt("zrkapi_EventFormatter_setValueDatetime");
}
int zrkapi_EventFormatter_setValueHighPrecisionDatetime(zrkapi_EventFormatter*, const char*, zrkapi_Name*,
                                                        const zrkapi_HighPrecisionDatetime*) {
    return notBuilt("zrkapi_EventFormatter_setValueHighPrecisionDatetime");
}
int zrkapi_EventFormatter_setValueString(zrkapi_EventFormatter*, const char*, zrkapi_Name*, const char*) {
    return notBuilt("zrkapi_EventFormatter_setValueString");
}
int zrkapi_EventFormatter_setValueFromName(zrkapi_EventFormatter*, const char*, zrkapi_Name*, zrkapi_Name*) {
    return notBuilt("zrkapi_EventFormatter_setValueFromName");
}
int zrkapi_EventFormatter_setValueNull(zrkapi_EventFormatter*, const char*, zrkapi_Name*) {
    return notBuilt("zrkapi_EventFormatter_setValueNull");
}
int zrkapi_EventFormatter_pushElement(zrkapi_EventFormatter*, const char*, zrkapi_Name*) {
    return notBuilt("zrkapi_EventFormatter_pushElement");
}
int zrkapi_EventFormatter_popElement(zrkapi_EventFormatter*) { return notBuilt("zrkapi_EventFormatter_popElement"); }
int zrkapi_EventFormatter_appendValueBool(zrkapi_EventFormatter*, int) {
    return notBuilt("zrkapi_EventFormatter_appendValueBool");
}
int zrkapi_EventFormatter_appendValueChar(zrkapi_EventFormatter*, char) {
    return notBuilt("zrkapi_EventFormatter_appendValueChar");
}
int zrkapi_EventFormatter_appendValueInt32(zrkapi_EventFormatter*, int) {
    return notBuilt("zrkapi_EventFormatter_appendValueInt32");
}
int zrkapi_EventFormatter_appendValueInt64(zrkapi_EventFormatter*, long long) {
    return notBuilt("zrkapi_EventFormatter_appendValueInt64");
}
int zrkapi_EventFormatter_appendValueFloat32(zrkapi_EventFormatter*, float) {
    return notBuilt("zrkapi_EventFormatter_appendValueFloat32");
}
int zrkapi_EventFormatter_appendValueFloat64(zrkapi_EventFormatter*, double) {
    return notBuilt("zrkapi_EventFormatter_appendValueFloat64");
}
int zrkapi_EventFormatter_appendValueDatetime(zrkapi_EventFormatter*, const zrkapi_Datetime*) {
    return notBuilt("zrkapi_EventFormatter_appendValueDatetime");
}
int zrkapi_EventFormatter_appendValueHighPrecisionDatetime(zrkapi_EventFormatter*,
                                                           const zrkapi_HighPrecisionDatetime*) {
    return notBuilt("zrkapi_EventFormatter_appendValueHighPrecisionDatetime");
}
int zrkapi_EventFormatter_appendValueString(zrkapi_EventFormatter*, const char*) {
    return notBuilt("zrkapi_EventFormatter_appendValueString");
}
int zrkapi_EventFormatter_appendValueFromName(zrkapi_EventFormatter*, zrkapi_Name*) {
    return notBuilt("zrkapi_EventFormatter_appendValueFromName");
}
int zrkapi_EventFormatter_appendElement(zrkapi_EventFormatter*) {
    return notBuilt("zrkapi_EventFormatter_appendElement");
}
zrkapi_ProviderSession* zrkapi_ProviderSession_create(zrkapi_SessionOptions*, zrkapi_ProviderEventHandler,
                                                      zrkapi_EventDispatcher*, void*) {
    return notBuilt("zrkapi_ProviderSession_create"), nullptr;
}
void zrkapi_ProviderSession_destroy(zrkapi_ProviderSession*) { notBuilt("zrkapi_ProviderSession_destroy"); }
int zrkapi_ProviderSession_start(zrkapi_ProviderSession*) { return notBuilt("zrkapi_ProviderSession_start"); }
int zrkapi_ProviderSession_startAsync(zrkapi_ProviderSession*) { return notBuilt("zrkapi_ProviderSession_startAsync"); }
int zrkapi_ProviderSession_stop(zrkapi_ProviderSession*) { return notBuilt("zrkapi_ProviderSession_stop"); }
int zrkapi_ProviderSession_stopAsync(zrkapi_ProviderSession*) { return notBuilt("zrkapi_ProviderSession_stopAsync"); }
int zrkapi_ProviderSession_nextEvent(zrkapi_ProviderSession*, zrkapi_Event**, unsigned int) {
    return notBuilt("zrkapi_ProviderSession_nextEvent");
}
int zrkapi_ProviderSession_tryNextEvent(zrkapi_ProviderSession*, zrkapi_Event**) {
    return notBuilt("zrkapi_ProviderSession_tryNextEvent");
}
int zrkapi_ProviderSession_registerService(zrkapi_ProviderSession*, const char*, zrkapi_Identity*,
                                           zrkapi_ServiceRegistrationOptions*) {
    return notBuilt("zrkapi_ProviderSession_registerService");
}
int zrkapi_ProviderSession_registerServiceAsync(zrkapi_ProviderSession*, const char*, zrkapi_Identity*,
                                                zrkapi_CorrelationId*, zrkapi_ServiceRegistrationOptions*) {
    return notBuilt("zrkapi_ProviderSession_registerServiceAsync");
}
int zrkapi_ProviderSession_deregisterService(zrkapi_ProviderSession*, const char*) {
    return notBuilt("zrkapi_ProviderSession_deregisterService");
}
int zrkapi_ProviderSession_activateSubServiceCodeRange(zrkapi_ProviderSession*, const char*, int, int, int) {
    return notBuilt("zrkapi_ProviderSession_activateSubServiceCodeRange");
}
int zrkapi_ProviderSession_deactivateSubServiceCodeRange(zrkapi_ProviderSession*, const char*, int, int) {
    return notBuilt("zrkapi_ProviderSession_deactivateSubServiceCodeRange");
}
int zrkapi_ProviderSession_resolve(zrkapi_ProviderSession*, zrkapi_ResolutionList*, int, zrkapi_Identity*) {
    return notBuilt("zrkapi_ProviderSession_resolve");
}
int zrkapi_ProviderSession_resolveAsync(zrkapi_ProviderSession*, zrkapi_ResolutionList*, int, zrkapi_Identity*) {
    return notBuilt("zrkapi_ProviderSession_resolveAsync");
}
int zrkapi_ProviderSession_createTopics(zrkapi_ProviderSession*, zrkapi_TopicList*, int, zrkapi_Identity*) {
    return notBuilt("zrkapi_ProviderSession_createTopics");
}
int zrkapi_ProviderSession_createTopicsAsync(zrkapi_ProviderSession*, zrkapi_TopicList*, int, zrkapi_Identity*) {
    return notBuilt("zrkapi_ProviderSession_createTopicsAsync");
}
int zrkapi_ProviderSession_createTopic(zrkapi_ProviderSession*, zrkapi_Message*, zrkapi_Topic**) {
    return notBuilt("zrkapi_ProviderSession_createTopic");
}
int zrkapi_ProviderSession_getTopic(zrkapi_ProviderSession*, zrkapi_Message*, zrkapi_Topic**) {
    return notBuilt("zrkapi_ProviderSession_getTopic");
}
int zrkapi_ProviderSession_createServiceStatusTopic(zrkapi_ProviderSession*, zrkapi_Service*, zrkapi_Topic**) {
    return notBuilt("zrkapi_ProviderSession_createServiceStatusTopic");
}
int zrkapi_ProviderSession_deleteTopics(zrkapi_ProviderSession*, zrkapi_Topic**, size_t) {
    return notBuilt("zrkapi_ProviderSession_deleteTopics");
}
int zrkapi_ProviderSession_terminateSubscriptionsOnTopics(zrkapi_ProviderSession*, zrkapi_Topic**, size_t,
                                                          const char*) {
    return notBuilt("zrkapi_ProviderSession_terminateSubscriptionsOnTopics");
}
int zrkapi_ProviderSession_publish(zrkapi_ProviderSession*, zrkapi_Event*) {
    return notBuilt("zrkapi_ProviderSession_publish");
}
int zrkapi_ProviderSession_sendResponse(zrkapi_ProviderSession*, zrkapi_Event*, int) {
    return notBuilt("zrkapi_ProviderSession_sendResponse");
}
int zrkapi_ProviderSession_flushPublishedEvents(zrkapi_ProviderSession*, int*, int) {
    return notBuilt("zrkapi_ProviderSession_flushPublishedEvents");
}
zrkapi_AbstractSession* zrkapi_ProviderSession_getAbstractSession(zrkapi_ProviderSession*) {
    return notBuilt("zrkapi_ProviderSession_getAbstractSession"), nullptr;
}
