// The exported functions of requests and request templates.
#include "zrkapi_export.h"
#include "zrkapi_handles.h"

using namespace Tarnwell;

void zrkapi_Request_destroy(zrkapi_Request* request) {
    if (request) notBuilt("zrkapi_Request_destroy");
}

zrkapi_Element* zrkapi_Request_elements(zrkapi_Request* request) {
    if (nonNull({{request, "Null Request"}})) return nullptr;
    return notBuilt("zrkapi_Request_elements"), nullptr;
}

void zrkapi_Request_setPreferredRoute(zrkapi_Request* request, const zrkapi_CorrelationId* id) {
    if (nonNull({{request, "Null Request"}, {id, "Null CorrelationId"}})) return;
    notBuilt("zrkapi_Request_setPreferredRoute");
}

int zrkapi_RequestTemplate_addRef(zrkapi_RequestTemplate* requestTemplate) {
    if (int rc = nonNull({{requestTemplate, "Null Request Template"}})) return rc;
    requestTemplate->addRef();
    return 0;
}

int zrkapi_RequestTemplate_release(zrkapi_RequestTemplate* requestTemplate) {
    if (requestTemplate) requestTemplate->release();
    return 0;
}
