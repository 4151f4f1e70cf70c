#include "zrkapi_sessionstatusevents.h"

#include "zrkapi_fieldimpl.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_platformcontroller.h"

namespace Tarnwell {
namespace {

ZRK_LOG_CATEGORY("zrkapi.session.statusevents");

void set(FieldImpl& elements, const char* name, const std::string& value) {
    if (elements.setElement(Name(name), value) != 0) {
        ZRK_LOG(WARN) << elements.name().string() << " schema does not contain '" << name << "' field";
    }
}

const char* describeEncryption(int status) {
    constexpr const char* texts[] = {"Clear", "Verified", "Encrypted"};
    if (status >= 0 && status < int(std::size(texts))) return texts[status];
    ZRK_LOG(ERROR) << "Unknown encryption status: " << status;
    return "Unknown";
}

}  // namespace

Ref<EventImpl> SessionStatusEvents::makeEvent(const Ref<MessageImpl>& message,
                                              const std::function<void(FieldImpl&)>& fill) const {
    const Ref<SimpleEventList> event = make<SimpleEventList>(ZRKAPI_EVENTTYPE_SESSION_STATUS);
    if (message) {
        if (fill) fill(AdminDictionaryUtil::elements(*message));
        ZRK_LOG(DEBUG) << (LogMessage() << "Publishing message: " << *message);
        event->addMessage(message);
    }
    return event;
}

Ref<EventImpl> SessionStatusEvents::sessionStarted() const {
    return makeEvent(d_adminServiceHolder->createAdminMessage(AdminMessageType::SESSION_STARTED, {}),
                     [&](FieldImpl& elements) {
                         FieldImpl *endpoints = nullptr, *endpoint = nullptr;
                         if (elements.getOrMakeElement(&endpoints, Name("initialEndpoints")) != 0) return;
                         for (const int id : d_platformProxy->platformIds()) {
                             if (endpoints->appendElement(&endpoint) != 0) return;
                             set(*endpoint, "address", d_platformProxy->transportDescription({id, 0}));
                         }
                     });
}

Ref<EventImpl> SessionStatusEvents::sessionStartupFailure(int code, const std::string& description) const {
    const char* const category = code == PlatformController::STOPPED ? "CANCELED" : "IO_ERROR";
    return makeEvent(d_adminServiceHolder->createReasonMessage(AdminMessageType::SESSION_STARTUP_FAILURE,
                                                               {"Session", category, code, description}, {}));
}

Ref<EventImpl> SessionStatusEvents::sessionTerminated() const {
    return makeEvent(d_adminServiceHolder->createAdminMessage(AdminMessageType::SESSION_TERMINATED, {}));
}

Ref<EventImpl> SessionStatusEvents::connectionUp(const ConnectionContext& context) const {
    return makeEvent(d_adminServiceHolder->createAdminMessage(AdminMessageType::SESSION_CONNECTION_UP, {}),
                     [&](FieldImpl& elements) {
                         fillServer(elements, context);
                         const auto encryption = d_platformProxy->getSessionInfo(context);
                         if (!encryption) ZRK_LOG(INFO) << "Failed to get connection encryption";
                         const std::string status = describeEncryption(encryption ? encryption->status : 0);
                         set(elements, "encryptionStatus", status);
                         if (status == "Encrypted") set(elements, "encryptionCipher", encryption->cipher);
                     });
}

Ref<EventImpl> SessionStatusEvents::connectionDown(const ConnectionContext& context) const {
    return makeEvent(d_adminServiceHolder->createAdminMessage(AdminMessageType::SESSION_CONNECTION_DOWN, {}),
                     [&](FieldImpl& elements) { fillServer(elements, context); });
}

void SessionStatusEvents::fillServer(FieldImpl& elements, const ConnectionContext& context) const {
    set(elements, "server", d_platformProxy->transportDescription(context));
    if (const auto id = d_platformProxy->getTransportProperty("CLUSTER_INSTANCE_ID", context)) {
        set(elements, "serverId", *id);
    }
}

}  // namespace Tarnwell
