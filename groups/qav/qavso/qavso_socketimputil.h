// The system's socket calls with one set of results: a byte count, or a SocketStatus for every failure, whose errno
// goes to *errorCode when one is given. Sockets opened here are closed in child programs, and writing to a connection
// that the peer has closed raises no signal.
#pragma once

#include <sys/socket.h>

#include "qavso_iovecutil.h"
#include "qavso_ipv4address.h"

namespace Tarnwell::qavso {

struct SocketStatus {
    enum Enum {
        OK = 0,
        END_OF_FILE = -1,  // only a StreamSocket answers this: the peer closed
        UNCLASSIFIED = -2,
        CONNECTION_DEAD = -3,
        WOULD_BLOCK = -4,
        LOCAL_FAILURE = -5,
        INTERRUPTED = -6,
        TIMED_OUT = -7  // only a StreamSocket answers this
    };
};

struct BlockingMode {
    enum Enum { BLOCKING, NON_BLOCKING };
};

struct ShutdownDirection {
    enum Enum { RECEIVE = SHUT_RD, SEND = SHUT_WR, BOTH = SHUT_RDWR };
};

struct IoWaitType {
    enum Enum { READ, WRITE, READ_WRITE };
};

// How a TCP connection gets on with the peer's system, which may do so long after the peer itself hangs.
struct TcpProgress {
    int64_t numBytesAcknowledged;  // since the connection was made
    int64_t numBytesUnsent;        // that wait in the socket for their first try
    int64_t msSinceData;           // since some have come
    int64_t msSinceAcknowledgement;
};

struct SocketImpUtil {
    static SocketStatus::Enum mapErrno(int error);

    [[nodiscard]] static int open(int* handle, int type, int protocol = 0, int* errorCode = nullptr);
    [[nodiscard]] static int bind(int handle, const IPv4Address& address, int* errorCode = nullptr);
    [[nodiscard]] static int connect(int handle, const IPv4Address& address, int* errorCode = nullptr);
    [[nodiscard]] static int listen(int handle, int backlog, int* errorCode = nullptr);
    [[nodiscard]] static int accept(int* newHandle, IPv4Address* peer, int handle, int* errorCode = nullptr);
    static int close(int handle, int* errorCode = nullptr);
    static int shutdown(int handle, int how, int* errorCode = nullptr);

    // 0 bytes: the peer closed.
    [[nodiscard]] static int read(void* buffer, int handle, size_t length, int* errorCode = nullptr);
    [[nodiscard]] static int readv(const MutableBuffer* buffers, int handle, int count, int* errorCode = nullptr);
    [[nodiscard]] static int write(int handle, const void* data, size_t length, int* errorCode = nullptr);
    [[nodiscard]] static int writev(int handle, const ConstBuffer* buffers, int count, int* errorCode = nullptr);

    [[nodiscard]] static int getLocalAddress(IPv4Address* address, int handle, int* errorCode = nullptr);
    [[nodiscard]] static int getPeerAddress(IPv4Address* address, int handle, int* errorCode = nullptr);

    [[nodiscard]] static int getTcpProgress(TcpProgress* progress, int handle, int* errorCode = nullptr);
    // What has been written and the peer's system hasn't acknowledged. Closing with a reset throws that away.
    [[nodiscard]] static int getNumBytesUnacknowledged(int* count, int handle, int* errorCode = nullptr);

    // Two sockets connected over the loopback interface, streams or datagrams; -1 for other types.
    [[nodiscard]] static int socketPair(int handles[2], int type, int protocol = 0, int* errorCode = nullptr);

    // Flags of the descriptor: 0, or -1.
    static int setBlockingMode(int handle, int mode, int* errorCode = nullptr);
    [[nodiscard]] static int getBlockingMode(int* mode, int handle, int* errorCode = nullptr);
    static int setCloseOnExec(int handle, int flag, int* errorCode = nullptr);
    [[nodiscard]] static int getCloseOnExec(int* flags, int handle, int* errorCode = nullptr);
    static int setAsyncMode(int handle, int mode, int* errorCode = nullptr);
    [[nodiscard]] static int getAsyncMode(int* mode, int handle, int* errorCode = nullptr);
};

}  // namespace Tarnwell::qavso
