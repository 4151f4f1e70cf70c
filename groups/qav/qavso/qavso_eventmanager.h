// Waits for many sockets at once, and calls back for those that are ready.
#pragma once

#include <cstdint>
#include <vector>

#include "qavso_socketcallbackregistry.h"
#include "qavso_timemetrics.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qavso {

// Used by one thread at a time. Callbacks run inside dispatch() and may change every registration. Deregister a socket
// before it is closed: the next one with its descriptor isn't watched otherwise.
class EventManager {
public:
    using Callback = SocketCallbackRegistry::Callback;

    enum Flags { ENDS_ON_SIGNAL = 1 };

    // The metrics, where there are any, count the waits as input and output.
    explicit EventManager(TimeMetrics* timeMetrics) : d_timeMetrics(timeMetrics) {}
    virtual ~EventManager() = default;
    EventManager(const EventManager&) = delete;
    EventManager& operator=(const EventManager&) = delete;

    // Returns the number of callbacks that were called; 0 when the time has come (of the monotonic clock), or when
    // there is neither a socket nor a deadline to wait for; -1 when a signal ended the wait; -2 when waiting fails.
    int dispatch(int flags = 0) { return dispatchUntil(nullptr, flags); }
    int dispatch(const qors::TimeInterval& deadline, int flags = 0) { return dispatchUntil(&deadline, flags); }

    // 0, or -1 when the system refuses the socket. One callback for each type of event: a second takes the first's
    // place. Where both READ and ACCEPT are registered only READ is called, and only WRITE of WRITE and CONNECT.
    [[nodiscard]] int registerSocketEvent(int handle, int type, Callback callback);
    void deregisterSocketEvent(int handle, int type);
    int deregisterSocket(int handle);  // the number of events removed
    void deregisterAll();

    bool isRegistered(int handle, int type) const;
    int numEvents() const { return d_registry.numEvents(); }
    int numSocketEvents(int handle) const;
    static bool hasLimitedSocketCapacity() { return false; }

    // See SocketCallbackRegistry. Those that are left when dispatch() ends are destroyed there.
    std::vector<SocketCallbackRegistry::SharedCallback> takeRemoved() { return d_registry.takeRemoved(); }

protected:
    static constexpr unsigned READABLE =
        SocketCallbackRegistry::maskOf(SocketEventType::READ) | SocketCallbackRegistry::maskOf(SocketEventType::ACCEPT);
    static constexpr unsigned WRITABLE = SocketCallbackRegistry::maskOf(SocketEventType::WRITE) |
                                         SocketCallbackRegistry::maskOf(SocketEventType::CONNECT);

    struct ReadySocket {
        int handle;
        uint32_t serial;
        bool isReadable, isWritable;  // or broken: both
    };

    const SocketCallbackRegistry& registry() const { return d_registry; }

private:
    // A socket's events have changed; before and after are sets of types.
    virtual bool watch(int handle, uint32_t serial, unsigned before, unsigned after) = 0;
    // Appends the ready sockets. 0, or the errno. Milliseconds -1: without limit.
    virtual int wait(std::vector<ReadySocket>* ready, int milliseconds) = 0;

    int dispatchUntil(const qors::TimeInterval* deadline, int flags);
    int invokeReady();

    SocketCallbackRegistry d_registry;
    std::vector<ReadySocket> d_ready;
    TimeMetrics* d_timeMetrics;
};

}  // namespace Tarnwell::qavso
