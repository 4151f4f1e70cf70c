// The exported functions of what consumer and provider sessions have in common.
#include "zrkapi_correlationid.h"
#include "zrkapi_export.h"
#include "zrkapi_sessionlife.h"
#include "zrkapi_userhandleimpl.h"

using namespace Tarnwell;

namespace {

SessionImpl& implementation(zrkapi_AbstractSession* session) { return *static_cast<SessionImpl*>(session); }

int generateToken(zrkapi_AbstractSession* session, zrkapi_CorrelationId* id, const char* userId, const char* ipAddress,
                  zrkapi_EventQueue* queue) {
    if (int rc = nonNull({{session, "Null Session"}})) return rc;
    if (int rc = CorrelationIdUtil::prepare(id)) return rc;
    return exported([&] {
        const auto manualUser = userId ? std::optional(ManualUser{userId, ipAddress}) : std::nullopt;
        return implementation(session).operations().generateToken(*id, manualUser, refTo<EventQueueImpl>(queue));
    });
}

}  // namespace

int zrkapi_AbstractSession_cancel(zrkapi_AbstractSession* session, const zrkapi_CorrelationId* ids, size_t count,
                                  const char*, int) {
    if (int rc = nonNull({{session, "Null Session"}, {ids, "Null CorrelationId"}})) return rc;
    if (int rc = CorrelationIdUtil::checkAllSet({ids, count})) return rc;
    return exported([&] { return implementation(session).operations().cancel({ids, count}); });
}

int zrkapi_AbstractSession_openService(zrkapi_AbstractSession* session, const char* serviceName) {
    if (int rc = nonNull({{session, "Null Session"}, {serviceName, "Null serviceName"}})) return rc;
    const Ref kept(session);  // while this waits, another thread may end that by destroying it
    return exported([&] { return implementation(session).operations().openService(serviceName); });
}

int zrkapi_AbstractSession_openServiceAsync(zrkapi_AbstractSession* session, const char* serviceName,
                                            zrkapi_CorrelationId* id) {
    if (int rc = nonNull({{session, "Null Session"}, {serviceName, "Null serviceName"}})) return rc;
    if (int rc = CorrelationIdUtil::prepare(id)) return rc;
    return exported([&] { return implementation(session).operations().openServiceAsync(serviceName, *id); });
}

int zrkapi_AbstractSession_getService(zrkapi_AbstractSession* session, zrkapi_Service** service,
                                      const char* serviceName) {
    if (int rc = nonNull({{session, "Null Session"}, {service, "Null Service"}, {serviceName, "Null serviceName"}})) {
        return rc;
    }
    return exported([&] {
        *service = implementation(session).serviceManager()->lendService(serviceName);
        return *service ? 0 : fail(ZRKAPI_ERROR_SERVICE_NOT_FOUND, "Service '%s' not found.", serviceName);
    });
}

int zrkapi_AbstractSession_sendAuthorizationRequest(zrkapi_AbstractSession* session, zrkapi_Request* request,
                                                    zrkapi_Identity* identity, zrkapi_CorrelationId* id,
                                                    zrkapi_EventQueue* queue, const char*, int) {
    if (int rc = nonNull({{session, "Null Session"}, {request, "Null Request"}})) return rc;
    if (int rc = CorrelationIdUtil::prepare(id)) return rc;
    return exported([&] {
        return implementation(session).operations().sendAuthorizationRequest(
            *static_cast<RequestImpl*>(request), refTo<UserHandleImpl>(identity), *id, refTo<EventQueueImpl>(queue));
    });
}

int zrkapi_AbstractSession_generateToken(zrkapi_AbstractSession* session, zrkapi_CorrelationId* id,
                                         zrkapi_EventQueue* queue) {
    return generateToken(session, id, nullptr, nullptr, queue);
}

int zrkapi_AbstractSession_generateManualToken(zrkapi_AbstractSession* session, zrkapi_CorrelationId* id,
                                               const char* userId, const char* ipAddress, zrkapi_EventQueue* queue) {
    if (int rc = nonNull({{userId, "Null user id"}, {ipAddress, "Null manual IP address"}})) return rc;
    return generateToken(session, id, userId, ipAddress, queue);
}

zrkapi_Identity* zrkapi_AbstractSession_createIdentity(zrkapi_AbstractSession*) {
    return exported([]() -> zrkapi_Identity* { return make<UserHandleImpl>().detach(); });
}
