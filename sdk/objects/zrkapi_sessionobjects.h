// Sessions of both kinds as objects that own their handles. Who uses one links the room that has its functions.
#pragma once

#include <zrkapi.h>

#include <memory>

#include "zrkapi_exception.h"

namespace Tarnwell::objects {

template <auto release>
struct Releaser {
    void operator()(auto* handle) const { release(handle); }
};

using Event = std::unique_ptr<zrkapi_Event, Releaser<zrkapi_Event_release>>;

class AbstractSession {
protected:
    AbstractSession() = default;
    ~AbstractSession() = default;
};

template <class Handle, auto destroy, auto startNow, auto startSoon, auto stopNow, auto stopSoon, auto next,
          auto tryNext>
class BasicSession : public AbstractSession {
public:
    explicit BasicSession(Handle* handle) : d_handle(handle) {}

    bool start() { return startNow(d_handle.get()) == 0; }
    bool startAsync() { return startSoon(d_handle.get()) == 0; }
    int stop() { return stopNow(d_handle.get()); }
    int stopAsync() { return stopSoon(d_handle.get()); }

    Event nextEvent(unsigned timeoutMs) {  // the only one that throws
        zrkapi_Event* event = nullptr;
        ExceptionMapper::throwOnError(next(d_handle.get(), &event, timeoutMs));
        return Event(event);
    }
    int tryNextEvent(Event* result) {  // leaves the result alone unless it returns 0
        zrkapi_Event* event = nullptr;
        const int rc = tryNext(d_handle.get(), &event);
        if (rc == 0) result->reset(event);
        return rc;
    }

private:
    std::unique_ptr<Handle, Releaser<destroy>> d_handle;
};

using Session =
    BasicSession<zrkapi_Session, zrkapi_Session_destroy, zrkapi_Session_start, zrkapi_Session_startAsync,
                 zrkapi_Session_stop, zrkapi_Session_stopAsync, zrkapi_Session_nextEvent, zrkapi_Session_tryNextEvent>;

using ProviderSession =
    BasicSession<zrkapi_ProviderSession, zrkapi_ProviderSession_destroy, zrkapi_ProviderSession_start,
                 zrkapi_ProviderSession_startAsync, zrkapi_ProviderSession_stop, zrkapi_ProviderSession_stopAsync,
                 zrkapi_ProviderSession_nextEvent, zrkapi_ProviderSession_tryNextEvent>;

}  // namespace Tarnwell::objects
