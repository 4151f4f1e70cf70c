// Makes connected sockets encrypted, without waiting: the handshakes run on an event manager.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "a_ossl_streamsocketfactory.h"
#include "qavmt_tcptimereventmanager.h"
#include "qor_function.h"

namespace Tarnwell::a_ossl {

// Of each pair of data and the name of a file, the data count if there are any; but of the trusted certificates the
// file does.
struct SslStreamSocketFactoryConfig {
    // Credentials come as a PKCS#12 bundle, or else as a certificate and its private key.
    std::string certificateBundle;
    std::string certificateBundleFile;
    std::string certificateBundlePassword;

    std::string certificate;
    std::string certificateFile;
    Context::CertificateFormat certificateFileType = Context::PEM;
    std::string certificatePassword;
    std::string privateKey;
    std::string privateKeyFile;
    Context::CertificateFormat privateKeyFileType = Context::PEM;
    std::string privateKeyPassword;

    std::string trustedCertificates;
    std::string trustedCertificatesFile;
    Context::CertificateFormat trustedCertificatesType = Context::PEM;
    std::string trustedCertificatesPassword;
    std::vector<std::string> caCertificateFiles;  // PEM; trusted, and named to clients

    int protocol = 1;  // see Context
    bool verifyPeer = true;
    bool verifyCertificateChain = true;  // else any certificate will do
    bool allowSelfSigned = false;
};

// One handshake on its way. All of it happens on the event manager's thread.
class SslStreamFactoryRequest : public std::enable_shared_from_this<SslStreamFactoryRequest> {
public:
    // With the socket and 0; or with none, when the connection is closed, and a SocketStatus.
    using Callback = qor::function<void(std::unique_ptr<StreamSocket> socket, int status)>;

    SslStreamFactoryRequest(std::unique_ptr<StreamSocket> socket, Callback callback,
                            qavmt::TcpTimerEventManager* eventManager)
        : d_eventManager(eventManager), d_callback(std::move(callback)), d_socket(std::move(socket)) {}

    void start(const qors::TimeInterval& timeOut);  // 0: no limit
    void cancel();                                  // closes the connection, without a callback

private:
    void proceed();
    void finish(int status);
    Callback end();

    qavmt::TcpTimerEventManager* const d_eventManager;
    Callback d_callback;
    std::unique_ptr<StreamSocket> d_socket;
    int d_timer = 0;
};

class SslStreamSocketFactory : public qavso::StreamSocketFactory {
public:
    // The event manager outlives the factory. Without one it has its own.
    explicit SslStreamSocketFactory(SslStreamSocketFactoryConfig config,
                                    qavmt::TcpTimerEventManager* eventManager = nullptr);

    enum StartResult {
        CERTIFICATE_FAILED = -1,
        PRIVATE_KEY_FAILED = -2,
        TRUST_FAILED = -3,  // also when the event manager has no thread
        BUNDLE_FAILED = -4  // also for a file of an authority that can't be trusted
    };

    // Prepares what the sockets share, and enables the event manager. 0 or a StartResult, whose reason is logged; may
    // be tried again.
    [[nodiscard]] int start(bool loadCredentials = true);
    int stop();  // disables the event manager, if it is the factory's own

    // Of a started factory: to add credentials and authorities, while no socket is being made.
    Context context() const { return d_factory.value(); }

    // ---- Until the factory has started, these fail

    // Both in PEM form, for all sockets from now on. 0; -1 when one is empty, -3 when the certificate can't be used, -4
    // the key.
    [[nodiscard]] int useCertificateAndKey(std::string_view certificate, std::string_view privateKey,
                                           const std::string& certificatePassword, const std::string& keyPassword);

    std::unique_ptr<qavso::StreamSocket> allocate() override;  // not connected yet

    // From any thread. The callback comes later, on the event manager's thread; or there is no request, and the
    // connection is closed.
    std::shared_ptr<SslStreamFactoryRequest> allocate(std::unique_ptr<qavso::StreamSocket> connected,
                                                      StreamSocket::Role role,
                                                      SslStreamFactoryRequest::Callback callback,
                                                      const qors::TimeInterval& timeOut);

private:
    int useCredentials(Context* context) const;
    int addAuthorities(Context* context) const;

    const SslStreamSocketFactoryConfig d_config;
    std::optional<a_ossl::StreamSocketFactory> d_factory;  // once started
    const std::unique_ptr<qavmt::TcpTimerEventManager> d_ownEventManager;
    qavmt::TcpTimerEventManager* const d_eventManager;
};

}  // namespace Tarnwell::a_ossl
