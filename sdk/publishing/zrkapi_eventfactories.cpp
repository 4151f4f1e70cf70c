// The exported functions by which a registered service makes events.
#include "zrkapi_outresponseeventimpl.h"
#include "zrkapi_publisheventimpl.h"

using namespace Tarnwell;

namespace {

ServiceImpl* impl(zrkapi_Service* service) { return static_cast<ServiceImpl*>(service); }

int checkRegistered(zrkapi_Service* service, const char* eventKind) {
    // eventKind brings its own article, so "an admin" reads as "Attempt to create an admin event
    // for non-registered service ...".
    if (impl(service)->registeredForPublishing) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Attempt to create %s event for non-registered service '%s'", eventKind,
                zrkapi_Service_name(service));
}

}  // namespace

int zrkapi_Service_createPublishEvent(zrkapi_Service* service, zrkapi_Event** event) {
    if (int rc = nonNull({{service, "Null handle"}, {event, "Null event pointer"}})) return rc;
    if (int rc = checkRegistered(service, "a publish")) return rc;
    // *event is written only once the event has been made, so a refusal above leaves it as it was.
    // detach() hands the reference to the caller, who has to release it.
    return exported([&] {
        *event = ServicePublishEvent::create(Ref(impl(service)), false).detach();
        return 0;
    });
}

int zrkapi_Service_createAdminEvent(zrkapi_Service* service, zrkapi_Event** event) {
    if (int rc = nonNull({{service, "Null handle"}, {event, "Null event pointer"}})) return rc;
    if (int rc = checkRegistered(service, "an admin")) return rc;
    // The service has only a weak link to its holder. Locking it keeps the holder in place until
    // the event is made, and an expired holder counts the same as one without an admin service.
    const auto holder = impl(service)->adminServiceHolder.lock();
    if (!holder || !holder->adminService()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_STATE, "The session of service '%s' no longer exists",
                    zrkapi_Service_name(service));
    }
    return exported([&] {
        *event = ServicePublishEvent::create(holder->adminService(), true).detach();
        return 0;
    });
}

int zrkapi_Service_createResponseEvent(zrkapi_Service* service, const zrkapi_CorrelationId* id, zrkapi_Event** event) {
    // The id is dereferenced below, so a null one has to be refused here along with the two
    // handles.
    if (int rc = nonNull({{service, "Null handle"}, {id, "Null correlation id"}, {event, "Null event pointer"}})) {
        return rc;
    }
    if (int rc = checkRegistered(service, "a publish")) return rc;
    return exported([&] {
        *event = make<ServiceResponseEvent>(Ref(impl(service)), *id).detach();
        return 0;
    });
}
