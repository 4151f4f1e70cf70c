#include "qavso_inetstreamsocket.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "qavso_waittime.h"
#include "qors_systemtime.h"

namespace Tarnwell::qavso {
namespace {

int wait(int handle, int type, int milliseconds) {
    static constexpr short EVENTS[] = {POLLIN, POLLOUT, POLLIN | POLLOUT};
    if (type < IoWaitType::READ || type > IoWaitType::READ_WRITE) return SocketStatus::UNCLASSIFIED;
    pollfd socket{handle, EVENTS[type], 0};
    const int rc = poll(&socket, 1, milliseconds);
    if (rc == 0) return SocketStatus::TIMED_OUT;
    if (rc < 0) return errno == EINTR ? SocketStatus::INTERRUPTED : SocketStatus::UNCLASSIFIED;
    if (type != IoWaitType::READ_WRITE) return type;
    if (!(socket.revents & POLLIN)) return IoWaitType::WRITE;
    return socket.revents & POLLOUT ? IoWaitType::READ_WRITE : IoWaitType::READ;
}

int optionResult(int rc) { return rc == 0 ? SocketStatus::OK : SocketStatus::UNCLASSIFIED; }

}  // namespace

InetStreamSocket::~InetStreamSocket() {
    if (d_handle != -1) SocketImpUtil::close(d_handle);
}

int InetStreamSocket::release() { return std::exchange(d_handle, -1); }

int InetStreamSocket::accept(std::unique_ptr<StreamSocket>* socket, IPv4Address* peerAddress) {
    int handle = -1;
    IPv4Address peer;
    const int rc = SocketImpUtil::accept(&handle, &peer, d_handle);
    if (rc != 0) return rc;
    *socket = std::make_unique<InetStreamSocket>(handle);
    if (peerAddress) *peerAddress = peer;
    return 0;
}

int InetStreamSocket::read(void* buffer, size_t length) {
    const int rc = SocketImpUtil::read(buffer, d_handle, length);
    return rc == 0 && length > 0 ? SocketStatus::END_OF_FILE : rc;
}

int InetStreamSocket::readv(const MutableBuffer* buffers, int count) {
    const int rc = SocketImpUtil::readv(buffers, d_handle, count);
    const bool hasRoom = std::any_of(buffers, buffers + count, [](const auto& buffer) { return buffer.length > 0; });
    return rc == 0 && hasRoom ? SocketStatus::END_OF_FILE : rc;
}

int InetStreamSocket::setBlockingMode(int mode) {
    return SocketImpUtil::setBlockingMode(d_handle, mode ? BlockingMode::NON_BLOCKING : BlockingMode::BLOCKING);
}

int InetStreamSocket::shutdown(int direction) { return SocketImpUtil::shutdown(d_handle, direction); }

int InetStreamSocket::waitForConnect(const qors::TimeInterval& deadline) {
    return std::min<int>(waitForIO(IoWaitType::WRITE, deadline), SocketStatus::OK);
}

int InetStreamSocket::waitForIO(int type, const qors::TimeInterval& deadline) {
    return wait(d_handle, type, toWaitTimeMs(deadline - qors::SystemTime::nowRealtimeClock()));
}

int InetStreamSocket::waitForIO(int type) { return wait(d_handle, type, -1); }

int InetStreamSocket::setLingerOptions(const linger& options) {
    return optionResult(setsockopt(d_handle, SOL_SOCKET, SO_LINGER, &options, sizeof options));
}

int InetStreamSocket::setOption(int level, int option, int value) {
    return optionResult(setsockopt(d_handle, level, option, &value, sizeof value));
}

int InetStreamSocket::connectionStatus() const {
    IPv4Address peer;
    return peerAddress(&peer) == 0 ? SocketStatus::OK : SocketStatus::CONNECTION_DEAD;
}

int InetStreamSocket::lingerOptions(linger* options) const {
    socklen_t size = sizeof *options;
    return optionResult(getsockopt(d_handle, SOL_SOCKET, SO_LINGER, options, &size));
}

int InetStreamSocket::socketOption(int* value, int level, int option) const {
    socklen_t size = sizeof *value;
    return optionResult(getsockopt(d_handle, level, option, value, &size));
}

std::unique_ptr<StreamSocket> InetStreamSocketFactory::allocate() {
    int handle = -1;
    if (SocketImpUtil::open(&handle, SOCK_STREAM) != 0) return nullptr;
    return std::make_unique<InetStreamSocket>(handle);
}

}  // namespace Tarnwell::qavso
