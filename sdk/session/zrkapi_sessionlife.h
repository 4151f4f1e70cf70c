// How the exported functions start, stop, read and destroy a session, the same for consumers and providers. A Session
// is counted, and has:
//
//     int start(bool isAsync);
//     void stop(bool isAsync);
//     SessionImpl& inner();  // a consumer's is itself
//
// A call that waits keeps the session: meanwhile another thread may end the wait by destroying it.
#pragma once

#include "zrkapi_export.h"
#include "zrkapi_sessionimpl.h"

namespace Tarnwell {

// A reference to the object behind a handle, which may be null.
template <class Object, class Handle>
Ref<Object> refTo(Handle* handle) {
    return Ref(static_cast<Object*>(handle));
}

struct SessionLife {
    template <class Session>
    static int start(Session* session, bool isAsync) {
        const Ref kept(session);
        return exported([&] { return session->start(isAsync); });
    }

    template <class Session>
    static int stop(Session* session, bool isAsync) {
        if (session->inner().isInherited()) return 0;
        const Ref kept(session);
        return exported([&] {
            const bool isInHandler = session->inner().events().isInHandler();
            session->stop(isAsync);
            if (isAsync || !isInHandler) return 0;
            return fail(ZRKAPI_ERROR_ILLEGAL_STATE,
                        "Session is stopping, but its own event handler cannot wait for that");
        });
    }

    // Takes the application's reference.
    template <class Session>
    static void destroy(Session* session) {
        if (!session || session->inner().isInherited()) return;
        const auto kept = Ref<Session>::adopt(session);
        exported([&] {
            SessionEventManager& events = session->inner().events();
            if (events.isInHandler()) {
                events.close();
                events.runAfterHandler([kept] { kept->stop(false); });
            }
            exported([&] { session->stop(false); });  // if it fails, the session's end does it once more
            events.close();
        });
    }

    template <class Session>
    static int nextEvent(Session* session, zrkapi_Event** event, unsigned timeoutMs) {
        const Ref kept(session);
        return exported([&] {
            *event = session->inner().events().nextEvent(timeoutMs).detach();
            return *event ? 0 : ZRKAPI_ERROR_ILLEGAL_STATE;
        });
    }

    template <class Session>
    static int tryNextEvent(Session* session, zrkapi_Event** event) {
        return exported([&] {
            Ref<EventImpl> next;
            const int rc = session->inner().events().tryNextEvent(&next);
            if (rc == 0) *event = next.detach();
            return rc;
        });
    }
};

}  // namespace Tarnwell
