/*
 * Turns a host name into an address and starts a TCP connection to one. The new socket is owned by
 * a smart pointer while its options are set, and reaches the caller only once the connect is done
 * or under way; after a failed step the caller's pointer stays as it was.
 */
#include "apiso_socketopener.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "qavso_hostresolver.h"

namespace Tarnwell::apiso {

using qavso::SocketImpUtil;
using qavso::SocketStatus;

int SocketOpener::resolve(qavso::IPv4Address* address, const std::string& hostName, int* errorCode) {
    if (address->setIpAddress(hostName.c_str())) return 0;
    return qavso::HostResolver::getAddress(address, hostName.c_str(), errorCode);
}

SocketOpener::Step SocketOpener::open(std::unique_ptr<qavso::InetStreamSocket>* result,
                                      const qavso::IPv4Address& destination, const Prepare& prepare,
                                      int* connectStatus) {
    int handle = -1;
    if (SocketImpUtil::open(&handle, SOCK_STREAM) != SocketStatus::OK) return e_SOCKET;
    auto socket = std::make_unique<qavso::InetStreamSocket>(handle);

    if (socket->setBlockingMode(qavso::BlockingMode::NON_BLOCKING) != 0) return e_SET_NONBLOCKING;
    // Off, so that a source port held by another socket fails to bind and prepare can try the
    // next.
    if (socket->setOption(SOL_SOCKET, SO_REUSEADDR, 0) != 0) return e_SET_REUSEADDR;
    // With zero seconds, closing leaves no TIME_WAIT behind, so the source port can soon be bound
    // again.
    if (socket->setLingerOptions({.l_onoff = 1, .l_linger = 0}) != 0) return e_SET_LINGER;
    if (socket->setOption(SOL_SOCKET, SO_KEEPALIVE, 1) != 0) return e_SET_KEEPALIVE;
    // Must come before connect(), which would otherwise pick a source port itself.
    if (!prepare(handle, socket->setOption(IPPROTO_TCP, TCP_NODELAY, 1) == 0)) return e_PREPARE;

    const int status = socket->connect(destination);
    if (connectStatus) *connectStatus = status;
    // WOULD_BLOCK is the usual result of a non-blocking connect: the handshake goes on, and the
    // caller waits for its end.
    if (status != SocketStatus::OK && status != SocketStatus::WOULD_BLOCK) return e_CONNECT;
    *result = std::move(socket);
    return e_OPENED;
}

}  // namespace Tarnwell::apiso
