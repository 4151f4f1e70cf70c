#include "qavso_socketcallbackregistry.h"

#include <utility>

namespace Tarnwell::qavso {

SocketCallbackRegistry::Socket* SocketCallbackRegistry::find(int handle) const {
    const size_t index = static_cast<size_t>(handle);
    return index < d_sockets.size() ? d_sockets[index].get() : nullptr;
}

bool SocketCallbackRegistry::add(int handle, int type, Callback callback) {
    SharedCallback added = std::make_shared<const Callback>(std::move(callback));
    const size_t index = static_cast<size_t>(handle);
    if (index >= d_sockets.size()) d_sockets.resize(index + 1);
    if (!d_sockets[index]) d_sockets[index].reset(new Socket{++d_lastSerial, 0, {}});
    Socket& socket = *d_sockets[index];
    SharedCallback& place = socket.callbacks[static_cast<size_t>(type)];
    const bool isNew = !place;
    if (isNew) {
        socket.mask |= maskOf(type);
        ++d_numEvents;
    } else {
        d_removed.push_back(std::move(place));
    }
    place = std::move(added);
    return isNew;
}

bool SocketCallbackRegistry::remove(int handle, int type) {
    Socket* socket = find(handle);
    if (!socket || !(socket->mask & maskOf(type))) return false;
    d_removed.push_back(std::move(socket->callbacks[static_cast<size_t>(type)]));
    --d_numEvents;
    socket->mask &= ~maskOf(type);
    if (!socket->mask) d_sockets[static_cast<size_t>(handle)].reset();
    return true;
}

int SocketCallbackRegistry::removeSocket(int handle) {
    int count = 0;
    for (int type = 0; type < SocketEventType::COUNT; ++type) count += remove(handle, type);
    return count;
}

void SocketCallbackRegistry::clear() {
    for (size_t handle = 0; handle < d_sockets.size(); ++handle) removeSocket(static_cast<int>(handle));
}

int SocketCallbackRegistry::invoke(int handle, uint32_t serial, std::initializer_list<int> types) const {
    const Socket* socket = find(handle);
    if (!socket || socket->serial != serial) return 0;
    for (const int type : types) {
        // Keeps the callback alive if it deregisters itself.
        if (const SharedCallback callback = socket->callbacks[static_cast<size_t>(type)]) {
            (*callback)();
            return 1;
        }
    }
    return 0;
}

unsigned SocketCallbackRegistry::eventMask(int handle) const {
    const Socket* socket = find(handle);
    return socket ? socket->mask : 0;
}

uint32_t SocketCallbackRegistry::serial(int handle) const {
    const Socket* socket = find(handle);
    return socket ? socket->serial : 0;
}

}  // namespace Tarnwell::qavso
