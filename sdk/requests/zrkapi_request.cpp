// The exported functions of request templates.
#include "zrkapi_export.h"
#include "zrkapi_handles.h"

using namespace Tarnwell;

int zrkapi_RequestTemplate_addRef(zrkapi_RequestTemplate* requestTemplate) {
    if (int rc = nonNull({{requestTemplate, "Null Request Template"}})) return rc;
    requestTemplate->addRef();
    return 0;
}

int zrkapi_RequestTemplate_release(zrkapi_RequestTemplate* requestTemplate) {
    if (requestTemplate) requestTemplate->release();
    return 0;
}
