/*
 * Wraps the system's socket calls so that each failure comes back as a number. Socket calls pass
 * through status(), which keeps counts and maps errno to a SocketStatus; calls on descriptor flags
 * pass through flagResult(), which gives 0 or -1. Both read errno, so they must run straight after
 * the call that failed. socketPair() is built from the other functions here and hands out its two
 * sockets only when all steps have worked.
 */
#include "qavso_socketimputil.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <linux/tcp.h>  // tells more than <netinet/tcp.h>, and can't stand beside it
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "qors_descriptor.h"

namespace Tarnwell::qavso {
namespace {

// A byte count, or the status of the failure.
int status(ssize_t result, int* errorCode) {
    if (result >= 0) return static_cast<int>(result);
    if (errorCode) *errorCode = errno;
    return SocketImpUtil::mapErrno(errno);
}

// Byte counts are ints.
size_t limited(size_t length) { return std::min(length, size_t{INT_MAX}); }

// Flags that F_GETFL returned count as success and become 0. The failure is a plain -1 and not a
// SocketStatus, so its cause is only in *errorCode.
int flagResult(int result, int* errorCode) {
    if (result != -1) return 0;
    if (errorCode) *errorCode = errno;
    return -1;
}

// F_SETFL replaces all the status flags it can change, so the present ones are read first.
// Otherwise switching O_ASYNC would also drop O_NONBLOCK.
int setStatusFlag(int handle, int flag, bool isSet, int* errorCode) {
    const int flags = fcntl(handle, F_GETFL);
    if (flags == -1) return flagResult(-1, errorCode);
    return flagResult(fcntl(handle, F_SETFL, isSet ? flags | flag : flags & ~flag), errorCode);
}

int getStatusFlag(int* isSet, int handle, int flag, int* errorCode) {
    const int flags = fcntl(handle, F_GETFL);
    if (flags != -1) *isSet = (flags & flag) != 0;
    return flagResult(flags, errorCode);
}

// Takes getsockname(), getpeername() or the lambda of accept(). *address is written only on
// success.
template <class Call>
int getAddress(Call call, IPv4Address* address, int handle, int* errorCode) {
    sockaddr_in result{};
    socklen_t size = sizeof result;
    const int rc = status(call(handle, reinterpret_cast<sockaddr*>(&result), &size), errorCode);
    if (rc == 0) *address = IPv4Address(result);
    return rc;
}

// Port 0 lets the system choose a free port, so the address has to be read back after bind(). If a
// later step fails, the socket stays open in *handle for the caller to close.
int openBoundToLoopback(int* handle, IPv4Address* address, int type, int protocol, int* errorCode) {
    int rc = SocketImpUtil::open(handle, type, protocol, errorCode);
    if (rc == 0) rc = SocketImpUtil::bind(*handle, {"127.0.0.1", 0}, errorCode);
    if (rc == 0) rc = SocketImpUtil::getLocalAddress(address, *handle, errorCode);
    return rc;
}

// One thread can serve both ends: the system completes a connection to a listening socket by
// itself, so connect() returns before accept() is called. After a failure socketPair() closes what
// was opened.
int connectStreams(int handles[2], int* listener, int protocol, int* errorCode) {
    IPv4Address address, client, peer;
    int rc = openBoundToLoopback(listener, &address, SOCK_STREAM, protocol, errorCode);
    if (rc == 0) rc = SocketImpUtil::listen(*listener, 1, errorCode);
    if (rc == 0) rc = SocketImpUtil::open(&handles[0], SOCK_STREAM, protocol, errorCode);
    if (rc == 0) rc = SocketImpUtil::connect(handles[0], address, errorCode);
    if (rc == 0) rc = SocketImpUtil::accept(&handles[1], &peer, *listener, errorCode);
    if (rc == 0) rc = SocketImpUtil::getLocalAddress(&client, handles[0], errorCode);
    // Any local process can reach the listener's port. If handles[0] has port 40001 and the
    // accepted peer 40002, the result is -1, with no errno to report.
    return rc == 0 && client != peer ? -1 : rc;  // somebody else got in first
}

// Both sockets are bound before either connects, because each needs the port that the other was
// given.
int connectDatagrams(int handles[2], int protocol, int* errorCode) {
    IPv4Address addresses[2];
    int rc = 0;
    for (int i = 0; i < 2 && rc == 0; ++i) {
        rc = openBoundToLoopback(&handles[i], &addresses[i], SOCK_DGRAM, protocol, errorCode);
    }
    for (int i = 0; i < 2 && rc == 0; ++i) rc = SocketImpUtil::connect(handles[i], addresses[1 - i], errorCode);
    return rc;
}

}  // namespace

// EINPROGRESS stands beside EAGAIN because a non-blocking connect() under way hasn't failed.
// Errors without a case, such as EBADF, are UNCLASSIFIED.
SocketStatus::Enum SocketImpUtil::mapErrno(int error) {
    switch (error) {
        case 0:
            return SocketStatus::OK;
        case EINTR:
            return SocketStatus::INTERRUPTED;
        case EAGAIN:
        case EINPROGRESS:
            return SocketStatus::WOULD_BLOCK;
        case EPIPE:
        case ENETDOWN:
        case ENETUNREACH:
        case ENETRESET:
        case ECONNABORTED:
        case ECONNRESET:
        case ENOTCONN:
        case ETIMEDOUT:
        case ECONNREFUSED:
        case EHOSTDOWN:
        case EHOSTUNREACH:
            return SocketStatus::CONNECTION_DEAD;
        case ENOENT:
        case EIO:
        case ENXIO:
        case ENOMEM:
        case EACCES:
        case ENFILE:
        case EMFILE:
        case ELOOP:
        case ENOSR:
        case ENOTSOCK:
        case EMSGSIZE:
        case EADDRINUSE:
        case EADDRNOTAVAIL:
        case EISCONN:
        case EALREADY:
        case ESTALE:
            return SocketStatus::LOCAL_FAILURE;
        default:
            return SocketStatus::UNCLASSIFIED;
    }
}

// SOCK_CLOEXEC takes effect as the socket is made, so no program started by another thread in
// between can inherit it.
int SocketImpUtil::open(int* handle, int type, int protocol, int* errorCode) {
    *handle = qors::Descriptor::keepOffStandardStreams(::socket(AF_INET, type | SOCK_CLOEXEC, protocol));
    // The descriptor goes out only through *handle: 5 becomes 0 here, while a negative status
    // stays.
    return std::min(status(*handle, errorCode), 0);
}

int SocketImpUtil::bind(int handle, const IPv4Address& address, int* errorCode) {
    const sockaddr_in target = address.toSocketAddress();
    return status(::bind(handle, reinterpret_cast<const sockaddr*>(&target), sizeof target), errorCode);
}

int SocketImpUtil::connect(int handle, const IPv4Address& address, int* errorCode) {
    const sockaddr_in target = address.toSocketAddress();
    return status(::connect(handle, reinterpret_cast<const sockaddr*>(&target), sizeof target), errorCode);
}

int SocketImpUtil::listen(int handle, int backlog, int* errorCode) {
    return status(::listen(handle, backlog), errorCode);
}

// *newHandle is written on failure too, *peer only on success. On Linux the new socket doesn't
// inherit O_NONBLOCK from the listener.
int SocketImpUtil::accept(int* newHandle, IPv4Address* peer, int handle, int* errorCode) {
    const auto call = [&](int listener, sockaddr* address, socklen_t* size) {
        *newHandle = qors::Descriptor::keepOffStandardStreams(::accept4(listener, address, size, SOCK_CLOEXEC));
        // getAddress() expects 0 for success, so a descriptor such as 7 has to become 0; -1 goes
        // on to status().
        return std::min(*newHandle, 0);
    };
    return getAddress(call, peer, handle, errorCode);
}

// Don't try again after INTERRUPTED: Linux has released the number by then, and another thread may
// have received it.
int SocketImpUtil::close(int handle, int* errorCode) { return status(::close(handle), errorCode); }

int SocketImpUtil::shutdown(int handle, int how, int* errorCode) { return status(::shutdown(handle, how), errorCode); }

int SocketImpUtil::read(void* buffer, int handle, size_t length, int* errorCode) {
    return status(::recv(handle, buffer, limited(length), 0), errorCode);
}

// The cast needs MutableBuffer to have the layout of iovec; writev() needs the same of
// ConstBuffer.
int SocketImpUtil::readv(const MutableBuffer* buffers, int handle, int count, int* errorCode) {
    return status(::readv(handle, reinterpret_cast<const iovec*>(buffers), count), errorCode);
}

// MSG_NOSIGNAL turns SIGPIPE, which by default ends the process, into EPIPE and so
// CONNECTION_DEAD. A count below length is a success, and the rest is left to the caller.
int SocketImpUtil::write(int handle, const void* data, size_t length, int* errorCode) {
    return status(::send(handle, data, limited(length), MSG_NOSIGNAL), errorCode);
}

// Uses sendmsg() because ::writev() takes no flags and could raise SIGPIPE. Sending only reads the
// buffers, which is why const may be cast away.
int SocketImpUtil::writev(int handle, const ConstBuffer* buffers, int count, int* errorCode) {
    msghdr message{};
    message.msg_iov = reinterpret_cast<iovec*>(const_cast<ConstBuffer*>(buffers));
    message.msg_iovlen = static_cast<size_t>(count);
    return status(::sendmsg(handle, &message, MSG_NOSIGNAL), errorCode);
}

int SocketImpUtil::getLocalAddress(IPv4Address* address, int handle, int* errorCode) {
    return getAddress(::getsockname, address, handle, errorCode);
}

int SocketImpUtil::getPeerAddress(IPv4Address* address, int handle, int* errorCode) {
    return getAddress(::getpeername, address, handle, errorCode);
}

int SocketImpUtil::getTcpProgress(TcpProgress* progress, int handle, int* errorCode) {
    tcp_info info{};
    socklen_t size = sizeof info;
    const int rc = status(::getsockopt(handle, IPPROTO_TCP, TCP_INFO, &info, &size), errorCode);
    if (rc < 0) return rc;
    // The system sets size to the bytes it filled in. tcpi_min_rtt follows tcpi_notsent_bytes, the
    // last field needed here, so a smaller size means that a needed field may be missing and would
    // read as 0.
    if (size < offsetof(tcp_info, tcpi_min_rtt)) return SocketStatus::LOCAL_FAILURE;  // an old system
    *progress = {static_cast<int64_t>(info.tcpi_bytes_acked), info.tcpi_notsent_bytes, info.tcpi_last_data_recv,
                 info.tcpi_last_ack_recv};
    return 0;
}

int SocketImpUtil::getNumBytesUnacknowledged(int* count, int handle, int* errorCode) {
    return status(::ioctl(handle, SIOCOUTQ, count), errorCode);
}

// handles is written only on success, and other types are refused before a socket is opened.
int SocketImpUtil::socketPair(int handles[2], int type, int protocol, int* errorCode) {
    if (type != SOCK_STREAM && type != SOCK_DGRAM) return -1;
    int result[2] = {-1, -1};
    int listener = -1;
    const int rc = type == SOCK_STREAM ? connectStreams(result, &listener, protocol, errorCode)
                                       : connectDatagrams(result, protocol, errorCode);
    // An accepted connection lives on without its listener. This close and those below pass no
    // errorCode, so that the errno of the failed step is kept.
    if (listener != -1) close(listener);
    if (rc == 0) {
        std::copy_n(result, 2, handles);
        return 0;
    }
    for (const int handle : result) {
        if (handle != -1) close(handle);
    }
    return rc;
}

int SocketImpUtil::setBlockingMode(int handle, int mode, int* errorCode) {
    return setStatusFlag(handle, O_NONBLOCK, mode == BlockingMode::NON_BLOCKING, errorCode);
}

// The 1 or 0 from getStatusFlag() equals NON_BLOCKING or BLOCKING.
int SocketImpUtil::getBlockingMode(int* mode, int handle, int* errorCode) {
    return getStatusFlag(mode, handle, O_NONBLOCK, errorCode);
}

int SocketImpUtil::setCloseOnExec(int handle, int flag, int* errorCode) {
    return flagResult(fcntl(handle, F_SETFD, flag ? FD_CLOEXEC : 0), errorCode);
}

int SocketImpUtil::getCloseOnExec(int* flags, int handle, int* errorCode) {
    *flags = fcntl(handle, F_GETFD);
    return flagResult(*flags, errorCode);
}

// The owner is set before O_ASYNC, so that SIGIO has a receiver from the start. Only mode 1
// switches it on; switching off leaves the owner as it is.
int SocketImpUtil::setAsyncMode(int handle, int mode, int* errorCode) {
    if (mode == 1 && fcntl(handle, F_SETOWN, getpid()) == -1) return flagResult(-1, errorCode);
    return setStatusFlag(handle, O_ASYNC, mode == 1, errorCode);
}

int SocketImpUtil::getAsyncMode(int* mode, int handle, int* errorCode) {
    return getStatusFlag(mode, handle, O_ASYNC, errorCode);
}

}  // namespace Tarnwell::qavso
