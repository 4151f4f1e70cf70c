// The events and messages that tell an application how its session and the session's connections are.
#pragma once

#include <memory>
#include <string>

#include "zrkapi_adminserviceholder.h"
#include "zrkapi_eventimpl.h"
#include "zrkapi_platformproxy.h"

namespace Tarnwell {

class SessionStatusEvents {
public:
    // The category is the session's, and outlives this.
    SessionStatusEvents(std::shared_ptr<const AdminServiceHolder> adminServiceHolder,
                        std::shared_ptr<const PlatformProxy> platformProxy, const qutl::CategoryHolder& category)
        : d_adminServiceHolder(std::move(adminServiceHolder)),
          d_platformProxy(std::move(platformProxy)),
          d_category(category) {}

    Ref<EventImpl> sessionStarted() const;
    Ref<EventImpl> sessionStartupFailure(int code, const std::string& description) const;
    Ref<EventImpl> sessionTerminated() const;
    Ref<EventImpl> connectionUp(const ConnectionContext& context) const;
    Ref<EventImpl> connectionDown(const ConnectionContext& context) const;

    Ref<MessageImpl> slowConsumerWarning() const;
    Ref<MessageImpl> slowConsumerWarningCleared(uint64_t numDropped) const;

private:
    Ref<MessageImpl> makeConnectionMessage(AdminMessageType type, const ConnectionContext& context) const;
    void fillEndpoints(MessageImpl& message) const;
    void fillEncryption(MessageImpl& message, const ConnectionContext& context) const;
    template <class Value>
    bool set(FieldImpl& elements, const char* typeName, const char* name, const Value& value) const;

    const std::shared_ptr<const AdminServiceHolder> d_adminServiceHolder;
    const std::shared_ptr<const PlatformProxy> d_platformProxy;
    const qutl::CategoryHolder& d_category;
};

}  // namespace Tarnwell
