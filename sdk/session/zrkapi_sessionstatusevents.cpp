#include "zrkapi_sessionstatusevents.h"

#include "zrkapi_fieldimpl.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_platformcontroller.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {
namespace {

Ref<EventImpl> makeEvent(Ref<MessageImpl> message) {
    return make<SimpleEvent>(ZRKAPI_EVENTTYPE_SESSION_STATUS, std::move(message));
}

}  // namespace

template <class Value>
bool SessionStatusEvents::set(FieldImpl& elements, const char* typeName, const char* name, const Value& value) const {
    if (elements.setElement(Name(name), value) == 0) return true;
    ZRK_LOG_TO(d_category, WARN) << typeName << " schema does not contain '" << name << "' field";
    return false;
}

// ---- The session

Ref<EventImpl> SessionStatusEvents::sessionStarted() const {
    const Ref<MessageImpl> message = d_adminServiceHolder->createAdminMessage(AdminMessageType::SESSION_STARTED, {});
    if (message) {
        fillEndpoints(*message);
        ZRK_LOG_TO(d_category, DEBUG) << (LogMessage() << "Publishing message: " << *message);
    }
    return makeEvent(message);
}

void SessionStatusEvents::fillEndpoints(MessageImpl& message) const {
    FieldImpl *endpoints = nullptr, *endpoint = nullptr;
    if (AdminDictionaryUtil::elements(message).getOrMakeElement(&endpoints, Name("initialEndpoints")) != 0) {
        ZRK_LOG_TO(d_category, WARN) << "SessionStarted schema does not contain 'initialEndpoints' field";
        return;
    }
    for (const int id : d_platformProxy->platformIds()) {
        if (endpoints->appendElement(&endpoint) != 0) {
            ZRK_LOG_TO(d_category, WARN) << "Fail to append element to 'initialEndpoints' field";
            return;
        }
        if (!set(*endpoint, "Endpoint", "address", d_platformProxy->transportDescription({id, 0}))) return;
    }
}

Ref<EventImpl> SessionStatusEvents::sessionStartupFailure(int code, const std::string& description) const {
    const char* const category = code == PlatformController::STOPPED ? "CANCELED" : "IO_ERROR";
    return makeEvent(d_adminServiceHolder->createReasonMessage(AdminMessageType::SESSION_STARTUP_FAILURE,
                                                               {"Session", category, code, description}, {}));
}

Ref<EventImpl> SessionStatusEvents::sessionTerminated() const {
    return makeEvent(d_adminServiceHolder->createAdminMessage(AdminMessageType::SESSION_TERMINATED, {}));
}

// ---- Its connections

Ref<EventImpl> SessionStatusEvents::connectionUp(const ConnectionContext& context) const {
    const Ref<MessageImpl> message = makeConnectionMessage(AdminMessageType::SESSION_CONNECTION_UP, context);
    if (message) fillEncryption(*message, context);
    return makeEvent(message);
}

Ref<EventImpl> SessionStatusEvents::connectionDown(const ConnectionContext& context) const {
    return makeEvent(makeConnectionMessage(AdminMessageType::SESSION_CONNECTION_DOWN, context));
}

Ref<MessageImpl> SessionStatusEvents::makeConnectionMessage(AdminMessageType type,
                                                            const ConnectionContext& context) const {
    const Ref<MessageImpl> message = d_adminServiceHolder->createAdminMessage(type, {});
    if (!message) return nullptr;
    FieldImpl& elements = AdminDictionaryUtil::elements(*message);
    (void)elements.setElement(Name("server"), d_platformProxy->transportDescription(context));
    if (const auto id = d_platformProxy->getTransportProperty("CLUSTER_INSTANCE_ID", context)) {
        (void)elements.setElement(Name("serverId"), *id);
    }
    return message;
}

void SessionStatusEvents::fillEncryption(MessageImpl& message, const ConnectionContext& context) const {
    static constexpr const char* STATUS_NAMES[] = {"Clear", "Verified", "Encrypted"};
    const auto encryption = d_platformProxy->getSessionInfo(context);
    if (!encryption) ZRK_LOG_TO(d_category, INFO) << "Failed to get connection encryption";
    const int status = encryption ? encryption->status : 0;
    const bool isKnown = size_t(status) < std::size(STATUS_NAMES);
    if (!isKnown) ZRK_LOG_TO(d_category, ERROR) << "Unknown encryption status: " << status;

    FieldImpl& elements = AdminDictionaryUtil::elements(message);
    const std::string name = isKnown ? STATUS_NAMES[status] : "Unknown";
    (void)elements.setElement(Name("encryptionStatus"), name);
    if (name == "Encrypted") (void)elements.setElement(Name("encryptionCipher"), encryption->cipher);
}

// ---- An application that is slow

Ref<MessageImpl> SessionStatusEvents::slowConsumerWarning() const {
    return d_adminServiceHolder->createAdminMessage(AdminMessageType::SLOW_CONSUMER_WARNING, {});
}

Ref<MessageImpl> SessionStatusEvents::slowConsumerWarningCleared(uint64_t numDropped) const {
    const auto message = d_adminServiceHolder->createAdminMessage(AdminMessageType::SLOW_CONSUMER_WARNING_CLEARED, {});
    if (message && numDropped > 0) {
        set(AdminDictionaryUtil::elements(*message), "SlowConsumerWarningCleared", "eventsDropped",
            static_cast<int64_t>(numDropped));
    }
    return message;
}

}  // namespace Tarnwell
