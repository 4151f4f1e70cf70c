// The plain TCP socket.
#pragma once

#include <atomic>

#include "qavso_streamsocket.h"

namespace Tarnwell::qavso {

class InetStreamSocket : public StreamSocket {
public:
    explicit InetStreamSocket(int handle) : d_handle(handle) {}
    ~InetStreamSocket() override;
    InetStreamSocket(const InetStreamSocket&) = delete;
    InetStreamSocket& operator=(const InetStreamSocket&) = delete;

    // Hands the open descriptor on to the caller.
    int release();

    int accept(std::unique_ptr<StreamSocket>* socket, IPv4Address* peerAddress = nullptr) override;
    int bind(const IPv4Address& address) override { return SocketImpUtil::bind(d_handle, address); }
    int connect(const IPv4Address& address) override { return SocketImpUtil::connect(d_handle, address); }
    int listen(int backlog) override { return SocketImpUtil::listen(d_handle, backlog); }

    int read(void* buffer, size_t length) override;
    int readv(const MutableBuffer* buffers, int count) override;
    int write(const void* data, size_t length) override {
        return countSent(SocketImpUtil::write(d_handle, data, length));
    }
    int writev(const ConstBuffer* buffers, int count) override {
        return countSent(SocketImpUtil::writev(d_handle, buffers, count));
    }
    int64_t numBytesSent() const override { return d_numBytesSent; }

    int setBlockingMode(int mode) override;
    int shutdown(int direction) override;

    int waitForConnect(const qors::TimeInterval& deadline) override;
    int waitForAccept(const qors::TimeInterval& deadline) override { return waitForIO(IoWaitType::READ, deadline); }
    int waitForIO(int type, const qors::TimeInterval& deadline) override;
    int waitForIO(int type) override;

    int setLingerOptions(const linger& options) override;
    int setOption(int level, int option, int value) override;

    int blockingMode(int* mode) const override { return SocketImpUtil::getBlockingMode(mode, d_handle); }
    int connectionStatus() const override;
    int handle() const override { return d_handle; }
    int localAddress(IPv4Address* address) const override { return SocketImpUtil::getLocalAddress(address, d_handle); }
    int peerAddress(IPv4Address* address) const override { return SocketImpUtil::getPeerAddress(address, d_handle); }
    int lingerOptions(linger* options) const override;
    int socketOption(int* value, int level, int option) const override;

private:
    int countSent(int result) {
        if (result > 0) d_numBytesSent += result;
        return result;
    }

    int d_handle;
    std::atomic<int64_t> d_numBytesSent{0};
};

class InetStreamSocketFactory : public StreamSocketFactory {
public:
    std::unique_ptr<StreamSocket> allocate() override;
};

}  // namespace Tarnwell::qavso
