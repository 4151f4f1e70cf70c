// A stream socket whose bytes are encrypted on their way, over another one that carries them.
//
// One thread may read while another one writes.
#pragma once

#include <atomic>
#include <iosfwd>
#include <optional>
#include <string>

#include "a_ossl_context.h"
#include "qavso_streamsocket.h"
#include "qormt_mutex.h"
#include "qutl_log.h"

struct ssl_st;

namespace Tarnwell::a_ossl {

class StreamSocket : public qavso::StreamSocket {
public:
    enum class Role { CLIENT, SERVER };

    // What handshake() answers beside a SocketStatus when its time is over: it can go on when the descriptor is ready.
    enum HandshakeStatus { NEEDS_READ = -9, NEEDS_WRITE = -10 };

    // Where the failures of OpenSSL are told, at length. What it points to outlives the socket.
    struct Reporting {
        static const qutl::CategoryScope DEFAULT_CATEGORY;

        const qutl::CategoryScope* category = &DEFAULT_CATEGORY;  // null: not in the log
        int severity = qutl::Severity::INFO;                      // but an alert of the peer is a warning at least
        std::ostream* traceStream = nullptr;
    };

    struct PublicKey {
        enum Type { NONE, RSA, DSA };
        Type type = NONE;   // also for other kinds
        std::string bytes;  // the modulus of RSA, the public value of DSA
    };

    // Sockets start non-blocking. None, and the transport is closed, when the context is invalid or OpenSSL fails.
    static std::unique_ptr<StreamSocket> create(const Context& context, std::unique_ptr<qavso::StreamSocket> transport,
                                                Role role, const Reporting& reporting);

    // Tells the peer that this is the end, if it can be told without waiting, and closes the transport.
    ~StreamSocket() override;

    void setRole(Role role);  // before the handshake

    // Shared with other sockets. Credentials that it gets now are for those that are made later.
    Context context() const { return d_context; }

    // 0 when the connection is encrypted from now on. Without this call the first read or write does it, too. Without
    // time it makes one attempt.
    [[nodiscard]] int handshake(const qors::TimeInterval& timeOut);
    bool isHandshakeComplete() const;

    std::string cipherDescription() const;  // empty before the handshake

    // Of the peer; empty when it has shown no certificate.
    std::string getPeerCertificate() const;  // as PEM text
    PublicKey getPeerCertificatePublicKey() const;
    std::string getPeerCertificateSerialNumber() const;                  // the bytes
    [[nodiscard]] int printPeerCertificate(std::ostream& stream) const;  // 0; -2 without one, -3 when OpenSSL fails
    // Names with wildcards don't count. 0; -1 for another name, -2 without a certificate.
    [[nodiscard]] int checkPeerHostName(const std::string& name) const;

    // Goes on in clear: what follows the last encrypted message is still in the transport. Then only destroy this one.
    std::unique_ptr<qavso::StreamSocket> releaseTransport();

    // ---- As every stream socket

    int accept(std::unique_ptr<qavso::StreamSocket>* socket, qavso::IPv4Address* peerAddress = nullptr) override;
    int bind(const qavso::IPv4Address& address) override { return d_transport->bind(address); }
    int connect(const qavso::IPv4Address& address) override;
    int listen(int backlog) override { return d_transport->listen(backlog); }

    // END_OF_FILE only when the peer has said so. A connection that just breaks off is UNCLASSIFIED: somebody else may
    // have cut it.
    int read(void* buffer, size_t length) override;
    int readv(const qavso::MutableBuffer* buffers, int count) override;
    int write(const void* data, size_t length) override;
    int writev(const qavso::ConstBuffer* buffers, int count) override;
    int64_t numBytesSent() const override { return d_transport->numBytesSent(); }
    bool hasOwnBuffer() const override { return true; }
    bool writesAfterReading() const override { return d_writesAfterReading; }  // when the peer negotiates anew

    int setBlockingMode(int mode) override;
    int shutdown(int direction) override;

    int waitForConnect(const qors::TimeInterval& deadline) override { return d_transport->waitForConnect(deadline); }
    int waitForAccept(const qors::TimeInterval& deadline) override { return d_transport->waitForAccept(deadline); }
    int waitForIO(int type, const qors::TimeInterval& deadline) override { return wait(type, deadline); }
    int waitForIO(int type) override { return wait(type, std::nullopt); }

    int setLingerOptions(const linger& options) override { return d_transport->setLingerOptions(options); }
    int setOption(int level, int option, int value) override { return d_transport->setOption(level, option, value); }

    int blockingMode(int* mode) const override;
    int connectionStatus() const override { return d_transport->connectionStatus(); }
    int handle() const override { return d_transport->handle(); }
    int localAddress(qavso::IPv4Address* address) const override { return d_transport->localAddress(address); }
    int peerAddress(qavso::IPv4Address* address) const override { return d_transport->peerAddress(address); }
    int lingerOptions(linger* options) const override { return d_transport->lingerOptions(options); }
    int socketOption(int* value, int level, int option) const override {
        return d_transport->socketOption(value, level, option);
    }

private:
    using Deadline = std::optional<qors::TimeInterval>;

    struct FreeConnection {
        void operator()(ssl_st* connection) const;
    };
    using Connection = std::unique_ptr<ssl_st, FreeConnection>;

    StreamSocket(const Context& context, Connection connection, std::unique_ptr<qavso::StreamSocket> transport,
                 const Reporting& reporting);

    template <class Function>
    int attempt(const char* operation, Function function);
    template <class Function>
    int run(const char* operation, Function function);
    std::string describeFailure(const char* operation, int result, int code, int systemError) REQUIRES(d_mutex);
    void reportFailure(const char* operation, int result, int code, int systemError) REQUIRES(d_mutex);
    int wait(int type, const Deadline& deadline);
    int waitForTransport(int type, const Deadline& deadline);

    std::unique_ptr<qavso::StreamSocket> d_transport;  // non-blocking
    const Context d_context;
    const Reporting d_reporting;
    std::atomic<bool> d_isBlocking{false};
    std::atomic<bool> d_writesAfterReading{false};
    std::atomic<bool> d_hasFailed{false};  // the peer can't be told anything any more

    mutable qormt::Mutex d_mutex;  // held for each call of OpenSSL, and never while waiting
    const Connection d_connection GUARDED_BY(d_mutex);
    qavso::IPv4Address d_localAddress, d_peerAddress;  // for reports, when the connection is gone
};

}  // namespace Tarnwell::a_ossl
