// A TCP socket, plain or with something like TLS on top. It owns its descriptor and closes it at its end.
#pragma once

#include <sys/socket.h>

#include <memory>

#include "qavso_socketimputil.h"
#include "qors_timeinterval.h"

namespace Tarnwell::qavso {

// Functions return 0 or a byte count, or a SocketStatus. Deadlines are times of the realtime clock.
class StreamSocket {
public:
    virtual ~StreamSocket() = default;

    [[nodiscard]] virtual int accept(std::unique_ptr<StreamSocket>* socket, IPv4Address* peerAddress = nullptr) = 0;
    [[nodiscard]] virtual int bind(const IPv4Address& address) = 0;
    [[nodiscard]] virtual int connect(const IPv4Address& address) = 0;  // WOULD_BLOCK: on its way
    [[nodiscard]] virtual int listen(int backlog) = 0;

    // END_OF_FILE when the peer has closed and there was room for a byte.
    [[nodiscard]] virtual int read(void* buffer, size_t length) = 0;
    [[nodiscard]] virtual int readv(const MutableBuffer* buffers, int count) = 0;
    [[nodiscard]] virtual int write(const void* data, size_t length) = 0;
    // After WOULD_BLOCK the next write begins with the same bytes, and has at least as many.
    [[nodiscard]] virtual int writev(const ConstBuffer* buffers, int count) = 0;
    // Since the socket was made, as the system has taken them: with all that something like TLS adds.
    virtual int64_t numBytesSent() const = 0;

    // Whether it carries whole records, as TLS does: some bytes wait inside it, of which the descriptor doesn't tell.
    virtual bool hasOwnBuffer() const { return false; }
    // Whether the write that would block waits for bytes of the peer, and not for room.
    virtual bool writesAfterReading() const { return false; }

    virtual int setBlockingMode(int mode) = 0;
    virtual int shutdown(int direction) = 0;

    // 0 when it has happened, TIMED_OUT, INTERRUPTED or UNCLASSIFIED.
    [[nodiscard]] virtual int waitForConnect(const qors::TimeInterval& deadline) = 0;
    [[nodiscard]] virtual int waitForAccept(const qors::TimeInterval& deadline) = 0;
    // 0 readable, 1 writable, 2 both, as far as it was asked for.
    [[nodiscard]] virtual int waitForIO(int type, const qors::TimeInterval& deadline) = 0;
    [[nodiscard]] virtual int waitForIO(int type) = 0;

    virtual int setLingerOptions(const linger& options) = 0;
    virtual int setOption(int level, int option, int value) = 0;

    [[nodiscard]] virtual int blockingMode(int* mode) const = 0;
    virtual int connectionStatus() const = 0;  // OK, or CONNECTION_DEAD when there is no peer
    virtual int handle() const = 0;
    virtual int localAddress(IPv4Address* address) const = 0;
    virtual int peerAddress(IPv4Address* address) const = 0;
    [[nodiscard]] virtual int lingerOptions(linger* options) const = 0;
    [[nodiscard]] virtual int socketOption(int* value, int level, int option) const = 0;
};

class StreamSocketFactory {
public:
    virtual ~StreamSocketFactory() = default;
    virtual std::unique_ptr<StreamSocket> allocate() = 0;  // null when the system gives no socket
};

}  // namespace Tarnwell::qavso
