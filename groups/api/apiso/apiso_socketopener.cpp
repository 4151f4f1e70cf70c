#include "apiso_socketopener.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "qavso_hostresolver.h"
#include "qutl_log.h"

namespace Tarnwell::apiso {

namespace {

ZRK_LOG_CATEGORY("TcpConnector");

using qavso::SocketImpUtil;
using qavso::SocketStatus;

}  // namespace

SourcePorts::SourcePorts(int minimum, int maximum)
    : d_minimum(maximum < minimum ? 0 : minimum), d_maximum(maximum < minimum ? 0 : maximum), d_next(d_minimum) {}

void SourcePorts::bind(int handle, const qavso::IPv4Address& destination) {
    if (d_minimum == 0 || d_maximum == 0) return;
    qormt::LockGuard guard(d_mutex);
    for (int numTries = d_maximum - d_minimum + 1; numTries > 0; --numTries) {
        const int port = d_next;
        d_next = port == d_maximum ? d_minimum : port + 1;
        int errorCode = 0;
        if (SocketImpUtil::bind(handle, qavso::IPv4Address(INADDR_ANY, port), &errorCode) == SocketStatus::OK) {
            ZRK_LOG(TRACE) << "Bound Source Port as " << port << " for " << destination;
            return;
        }
        ZRK_LOG(TRACE) << "Failed to Bind Source Port: " << port << " errCode = " << errorCode << " for "
                       << destination;
    }
    ZRK_LOG(WARN) << "Failed to bind source port in range: " << d_minimum << '-' << d_maximum
                  << ", connecting without bind!";
}

int SocketOpener::resolve(qavso::IPv4Address* address, const std::string& hostName, int* errorCode) {
    if (address->setIpAddress(hostName.c_str())) return 0;
    return qavso::HostResolver::getAddress(address, hostName.c_str(), errorCode);
}

SocketOpener::Step SocketOpener::open(std::unique_ptr<qavso::InetStreamSocket>* result, SourcePorts* sourcePorts,
                                      const qavso::IPv4Address& destination, int* connectStatus) {
    int handle = -1;
    if (SocketImpUtil::open(&handle, SOCK_STREAM) != SocketStatus::OK) return e_SOCKET;
    auto socket = std::make_unique<qavso::InetStreamSocket>(handle);

    if (socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING) != 0) return e_SET_NONBLOCKING;
    if (socket->setOption(SOL_SOCKET, SO_REUSEADDR, 0) != 0) return e_SET_REUSEADDR;
    if (socket->setLingerOptions({.l_onoff = 1, .l_linger = 0}) != 0) return e_SET_LINGER;
    if (socket->setOption(SOL_SOCKET, SO_KEEPALIVE, 1) != 0) return e_SET_KEEPALIVE;
    if (socket->setOption(IPPROTO_TCP, TCP_NODELAY, 1) != 0) ZRK_LOG(WARN) << "Unable to set TCPNODELAY";
    sourcePorts->bind(handle, destination);

    const int status = socket->connect(destination);
    if (connectStatus) *connectStatus = status;
    if (status != SocketStatus::OK && status != SocketStatus::WOULD_BLOCK) return e_CONNECT;
    *result = std::move(socket);
    return e_OPENED;
}

}  // namespace Tarnwell::apiso
