// What a session pool needs of the sessions that it runs, and of whoever makes them.
#pragma once

#include "qavmt_asyncchannel.h"

namespace Tarnwell::qavmt {

class Session {
public:
    virtual ~Session() = default;
    [[nodiscard]] virtual int start() = 0;  // 0: it runs
    virtual int stop() = 0;
    virtual AsyncChannel* channel() const = 0;
};

class SessionFactory {
public:
    using Callback = qor::function<void(int result, Session* session)>;

    virtual ~SessionFactory() = default;

    // Calls back, now or later and on any thread: 0 with a session over the channel, or another result without one. The
    // channel outlives the callback and the session.
    virtual void allocate(AsyncChannel* channel, Callback callback) = 0;
    virtual void deallocate(Session* session) = 0;
};

}  // namespace Tarnwell::qavmt
