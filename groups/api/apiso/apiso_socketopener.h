// The part of connecting that all connectors share: a socket with its options, on its way to an address.
#pragma once

#include <memory>

#include "qavso_inetstreamsocket.h"
#include "qor_function.h"

namespace Tarnwell::apiso {

struct SocketOpener {
    enum Step {
        e_OPENED,
        e_SOCKET,
        e_SET_NONBLOCKING,
        e_SET_REUSEADDR,
        e_SET_LINGER,
        e_SET_KEEPALIVE,
        e_PREPARE,
        e_CONNECT
    };

    // The last step before connecting, in which a connector binds the socket to its source port. It learns whether
    // the socket sends without delay. False ends the attempt.
    using Prepare = qor::function<bool(int handle, bool hasNoDelay)>;

    // Waits for the system's resolver, unless the name is an address. 0, or -1.
    [[nodiscard]] static int resolve(qavso::IPv4Address* address, const std::string& hostName, int* errorCode);

    // Starts to connect; the step that failed, or e_OPENED. Closing the socket resets the connection at once.
    [[nodiscard]] static Step open(std::unique_ptr<qavso::InetStreamSocket>* socket,
                                   const qavso::IPv4Address& destination, const Prepare& prepare,
                                   int* connectStatus = nullptr);
};

}  // namespace Tarnwell::apiso
