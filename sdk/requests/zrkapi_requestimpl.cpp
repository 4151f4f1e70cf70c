#include "zrkapi_requestimpl.h"

#include "zrkapi_export.h"

namespace Tarnwell {

RequestImpl::RequestImpl(Ref<ServiceImpl> service, const ServiceImplOperation& operation)
    : d_service(std::move(service)), d_operation(operation), d_root(*operation.requestElement) {
    // No service is built whose request lacks its selection.
    if (operation.requestSelection) (void)d_root.getOrMakeElement(&d_elements, operation.requestSelection);
}

namespace {

int createRequest(zrkapi_Service* handle, zrkapi_Request** request, const char* name, bool isAuthorization) {
    ServiceImpl* const service = static_cast<ServiceImpl*>(handle);
    const char* const serviceName = service->name.string().c_str();
    const ServiceImplOperation* const operation = service->findOperation(name);
    if (!operation) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "%s '%s' was not found on service '%s.'",
                    isAuthorization ? "Authorization operation" : "Operation", name, serviceName);
    }
    if (operation->isAuthorizationRequest != isAuthorization) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG,
                    "Attempt to create %sauthorization request for %sauthorization operation '%s' on service '%s'.",
                    isAuthorization ? "" : "non-", isAuthorization ? "non-" : "", name, serviceName);
    }
    return exported([&] {
        *request = new RequestImpl(Ref(service), *operation);
        return 0;
    });
}

}  // namespace
}  // namespace Tarnwell

using namespace Tarnwell;

int zrkapi_Service_createRequest(zrkapi_Service* service, zrkapi_Request** request, const char* operationName) {
    if (int rc = nonNull(
            {{service, "Null handle"}, {request, "Null request pointer"}, {operationName, "Null operation name"}})) {
        return rc;
    }
    return createRequest(service, request, operationName, false);
}

int zrkapi_Service_createAuthorizationRequest(zrkapi_Service* service, zrkapi_Request** request,
                                              const char* operationName) {
    if (int rc = nonNull({{service, "Null handle"}, {request, "Null request pointer"}})) return rc;
    return createRequest(service, request, operationName ? operationName : "AuthorizationRequest", true);
}

void zrkapi_Request_destroy(zrkapi_Request* request) { delete static_cast<RequestImpl*>(request); }

zrkapi_Element* zrkapi_Request_elements(zrkapi_Request* request) {
    if (nonNull({{request, "Null Request"}})) return nullptr;
    return &static_cast<RequestImpl*>(request)->elements();
}

void zrkapi_Request_setPreferredRoute(zrkapi_Request* request, const zrkapi_CorrelationId* id) {
    if (nonNull({{request, "Null Request"}, {id, "Null CorrelationId"}})) return;
    exported([&] { static_cast<RequestImpl*>(request)->preferredRoute = *id; });
}
