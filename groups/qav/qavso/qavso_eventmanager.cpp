#include "qavso_eventmanager.h"

#include <bit>
#include <cerrno>

#include "qavso_waittime.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavso {
namespace {

int millisecondsUntil(const qors::TimeInterval& deadline) {
    return toWaitTimeMs(deadline - qors::SystemTime::nowMonotonicClock());
}

}  // namespace

int EventManager::registerSocketEvent(int handle, int type, Callback callback) {
    if (handle < 0) return -1;
    const unsigned before = d_registry.eventMask(handle);
    if (!d_registry.add(handle, type, std::move(callback))) return 0;
    if (watch(handle, d_registry.serial(handle), before, d_registry.eventMask(handle))) return 0;
    d_registry.remove(handle, type);
    return -1;
}

void EventManager::deregisterSocketEvent(int handle, int type) {
    const unsigned before = d_registry.eventMask(handle);
    const uint32_t serial = d_registry.serial(handle);
    if (d_registry.remove(handle, type)) watch(handle, serial, before, d_registry.eventMask(handle));
}

int EventManager::deregisterSocket(int handle) {
    const unsigned before = d_registry.eventMask(handle);
    if (before) watch(handle, d_registry.serial(handle), before, 0);
    return d_registry.removeSocket(handle);
}

void EventManager::deregisterAll() {
    d_registry.forEach([this](int handle, uint32_t serial, unsigned mask) { watch(handle, serial, mask, 0); });
    d_registry.clear();
}

bool EventManager::isRegistered(int handle, int type) const {
    return d_registry.eventMask(handle) & SocketCallbackRegistry::maskOf(type);
}

int EventManager::numSocketEvents(int handle) const { return std::popcount(d_registry.eventMask(handle)); }

int EventManager::dispatchUntil(const qors::TimeInterval* deadline, int flags) {
    while (deadline || numEvents() > 0) {
        const int milliseconds = deadline ? millisecondsUntil(*deadline) : -1;
        if (d_timeMetrics) d_timeMetrics->switchTo(TimeMetrics::IO_CATEGORY);
        const int error = wait(&d_ready, milliseconds);
        if (d_timeMetrics) d_timeMetrics->switchTo(TimeMetrics::CPU_CATEGORY);
        if (const int count = invokeReady()) return count;
        if (error == EINTR && flags & ENDS_ON_SIGNAL) return -1;
        if (error && error != EINTR) return -2;
        if (deadline && (milliseconds == 0 || millisecondsUntil(*deadline) == 0)) return 0;
    }
    return 0;
}

int EventManager::invokeReady() {
    int count = 0;
    for (const ReadySocket& socket : d_ready) {
        if (socket.isReadable) {
            count += d_registry.invoke(socket.handle, socket.serial, {SocketEventType::READ, SocketEventType::ACCEPT});
        }
        if (socket.isWritable) {
            count +=
                d_registry.invoke(socket.handle, socket.serial, {SocketEventType::WRITE, SocketEventType::CONNECT});
        }
    }
    d_ready.clear();
    takeRemoved();
    return count;
}

}  // namespace Tarnwell::qavso
