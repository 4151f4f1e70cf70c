// The part of connecting that all connectors share: a socket with its options, from a range of local ports, on its way
// to an address.
#pragma once

#include <memory>

#include "qavso_inetstreamsocket.h"
#include "qormt_mutex.h"

namespace Tarnwell::apiso {

// Walks through the range, one port for each connection. For any number of threads.
class SourcePorts {
public:
    SourcePorts(int minimum, int maximum);  // none where one of them is 0, or the maximum is less than the minimum

    // Goes on without a port of the range where none is free.
    void bind(int handle, const qavso::IPv4Address& destination);

private:
    const int d_minimum, d_maximum;
    qormt::Mutex d_mutex;
    int d_next GUARDED_BY(d_mutex);
};

struct SocketOpener {
    enum Step {
        e_OPENED,
        e_SOCKET,
        e_SET_NONBLOCKING,
        e_SET_REUSEADDR,
        e_SET_LINGER,
        e_SET_KEEPALIVE,
        e_BIND_PORT,  // never fails
        e_CONNECT
    };

    // Waits for the system's resolver, unless the name is an address. 0, or -1.
    [[nodiscard]] static int resolve(qavso::IPv4Address* address, const std::string& hostName, int* errorCode);

    // Starts to connect; the step that failed, or e_OPENED. Closing the socket resets the connection at once.
    [[nodiscard]] static Step open(std::unique_ptr<qavso::InetStreamSocket>* socket, SourcePorts* sourcePorts,
                                   const qavso::IPv4Address& destination, int* connectStatus = nullptr);
};

}  // namespace Tarnwell::apiso
