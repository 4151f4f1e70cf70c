// The callbacks of sockets, found by descriptor.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "qavso_socketeventtype.h"
#include "qor_function.h"

namespace Tarnwell::qavso {

// Not thread-safe. Callbacks may change the registry that calls them.
class SocketCallbackRegistry {
public:
    using Callback = qor::function<void()>;
    using SharedCallback = std::shared_ptr<const Callback>;

    static constexpr unsigned maskOf(int type) { return 1U << type; }

    // Whether the socket's mask of events has changed; otherwise the callback took the place of another.
    bool add(int handle, int type, Callback callback);
    bool remove(int handle, int type);
    int removeSocket(int handle);  // the number of callbacks removed
    void clear();

    // Calls the socket's callback of the first of these types that has one, provided that it still is the socket with
    // this serial number. Returns the number of calls.
    int invoke(int handle, uint32_t serial, std::initializer_list<int> types) const;

    unsigned eventMask(int handle) const;  // of all its types; 0: the socket is unknown
    uint32_t serial(int handle) const;     // tells a socket from an earlier one that had the same descriptor
    int numEvents() const { return d_numEvents; }

    // For each socket: visit(handle, serial, event mask).
    template <class Visitor>
    void forEach(const Visitor& visit) const {
        for (size_t handle = 0; handle < d_sockets.size(); ++handle) {
            if (const Socket* socket = d_sockets[handle].get()) {
                visit(static_cast<int>(handle), socket->serial, socket->mask);
            }
        }
    }

    // Callbacks that were removed or replaced stay here until they are taken, by somebody who holds no lock: what they
    // own may call back when it is destroyed.
    std::vector<SharedCallback> takeRemoved() { return std::exchange(d_removed, {}); }

private:
    struct Socket {
        uint32_t serial;
        unsigned mask = 0;
        std::array<SharedCallback, SocketEventType::COUNT> callbacks;
    };

    Socket* find(int handle) const;

    std::vector<std::unique_ptr<Socket>> d_sockets;  // by descriptor
    std::vector<SharedCallback> d_removed;
    int d_numEvents = 0;
    uint32_t d_lastSerial = 0;
};

}  // namespace Tarnwell::qavso
