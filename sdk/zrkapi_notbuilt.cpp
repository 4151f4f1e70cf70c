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
