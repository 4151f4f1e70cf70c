// The events that tell an application how its session and the session's connections are.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "zrkapi_adminserviceholder.h"
#include "zrkapi_platformproxy.h"
#include "zrkapi_simpleeventlist.h"

namespace Tarnwell {

class SessionStatusEvents {
public:
    SessionStatusEvents(std::shared_ptr<const AdminServiceHolder> adminServiceHolder,
                        std::shared_ptr<const PlatformProxy> platformProxy)
        : d_adminServiceHolder(std::move(adminServiceHolder)), d_platformProxy(std::move(platformProxy)) {}

    Ref<EventImpl> sessionStarted() const;
    Ref<EventImpl> sessionStartupFailure(int code, const std::string& description) const;
    Ref<EventImpl> sessionTerminated() const;
    Ref<EventImpl> connectionUp(const ConnectionContext& context) const;
    Ref<EventImpl> connectionDown(const ConnectionContext& context) const;

private:
    Ref<EventImpl> makeEvent(const Ref<MessageImpl>& message,
                             const std::function<void(FieldImpl&)>& fill = nullptr) const;
    void fillServer(FieldImpl& elements, const ConnectionContext& context) const;

    const std::shared_ptr<const AdminServiceHolder> d_adminServiceHolder;
    const std::shared_ptr<const PlatformProxy> d_platformProxy;
};

}  // namespace Tarnwell
