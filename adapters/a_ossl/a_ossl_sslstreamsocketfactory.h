// Makes connected sockets encrypted, without waiting: the handshakes run on an event manager.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "a_ossl_streamsocketfactory.h"
#include "qavmt_tcptimereventmanager.h"
#include "qor_function.h"

namespace Tarnwell::a_ossl {

// Of each pair of data and the name of a file, the data count if there are any.
struct SslStreamSocketFactoryConfig {
    // Credentials come as a PKCS#12 bundle, or else as a certificate and its private key in PEM form.
    std::string certificateBundle;
    std::string certificateBundleFile;
    std::string certificateBundlePassword;

    std::string certificate;
    std::string certificateFile;
    std::string certificatePassword;
    std::string privateKey;
    std::string privateKeyFile;
    std::string privateKeyPassword;

    std::string trustedCertificates;
    std::string trustedCertificatesFile;
    StreamSocketFactory::CertificateFormat trustedCertificatesType = StreamSocketFactory::PEM;
    std::string trustedCertificatesPassword;
    std::vector<std::string> caCertificateFiles;  // PEM; trusted, and named to clients

    int protocol = 1;  // see StreamSocketFactory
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

    qavmt::TcpTimerEventManager* const d_eventManager;
    Callback d_callback;
    std::unique_ptr<StreamSocket> d_socket;
    int d_timer = 0;
};

class SslStreamSocketFactory {
public:
    // The event manager outlives the factory.
    SslStreamSocketFactory(SslStreamSocketFactoryConfig config, qavmt::TcpTimerEventManager* eventManager)
        : d_config(std::move(config)), d_eventManager(eventManager) {}

    enum StartResult { CERTIFICATE_FAILED = -1, PRIVATE_KEY_FAILED = -2, TRUST_FAILED = -3, BUNDLE_FAILED = -4 };

    // Prepares what the sockets share. 0 or a StartResult, whose reason is logged; may be tried again.
    [[nodiscard]] int start(bool loadCredentials = true);

    // For a started factory, from any thread. The callback comes later, on the event manager's thread.
    std::shared_ptr<SslStreamFactoryRequest> allocate(std::unique_ptr<qavso::StreamSocket> connected,
                                                      StreamSocket::Role role,
                                                      SslStreamFactoryRequest::Callback callback,
                                                      const qors::TimeInterval& timeOut);

private:
    int useCredentials(StreamSocketFactory* factory) const;
    int addAuthorities(StreamSocketFactory* factory) const;

    const SslStreamSocketFactoryConfig d_config;
    qavmt::TcpTimerEventManager* const d_eventManager;
    std::unique_ptr<StreamSocketFactory> d_factory;  // once started
};

}  // namespace Tarnwell::a_ossl
