#include "a_ossl_sslstreamsocketfactory.h"

#include <utility>

#include "a_ossl_use.h"
#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

using qavso::SocketEventType;
using qavso::SocketStatus;

ZRK_LOG_CATEGORY("SslStreamSocketFactory::start");

constinit qutl::CategoryHolder s_socketCategory;
constexpr qutl::CategoryScope SOCKET_CATEGORY{s_socketCategory, "a_ossl"};

}  // namespace

// ---- The handshake

void SslStreamFactoryRequest::start(const qors::TimeInterval& timeOut) {
    if (!d_callback) return;
    if (timeOut != qors::TimeInterval()) {
        d_timer = d_eventManager->registerTimer(qors::SystemTime::nowRealtimeClock() + timeOut,
                                                [self = shared_from_this()] { self->finish(SocketStatus::TIMED_OUT); });
    }
    proceed();
}

void SslStreamFactoryRequest::proceed() {
    if (!d_callback) return;
    const int status = d_socket->handshake({});
    if (status != StreamSocket::NEEDS_READ && status != StreamSocket::NEEDS_WRITE) return finish(status);

    const bool isReading = status == StreamSocket::NEEDS_READ;
    d_eventManager->deregisterSocketEvent(d_socket->handle(),
                                          isReading ? SocketEventType::WRITE : SocketEventType::READ);
    const int rc = d_eventManager->registerSocketEvent(d_socket->handle(),
                                                       isReading ? SocketEventType::READ : SocketEventType::WRITE,
                                                       [self = shared_from_this()] { self->proceed(); });
    if (rc != 0) finish(SocketStatus::LOCAL_FAILURE);
}

// Returns the callback, the first time.
SslStreamFactoryRequest::Callback SslStreamFactoryRequest::end() {
    if (d_callback) {
        d_eventManager->deregisterTimer(d_timer);
        d_eventManager->deregisterSocket(d_socket->handle());
    }
    return std::exchange(d_callback, nullptr);
}

void SslStreamFactoryRequest::finish(int status) {
    const Callback callback = end();
    if (status != 0) d_socket.reset();
    if (callback) callback(std::move(d_socket), status);
}

void SslStreamFactoryRequest::cancel() {
    const Callback dropped = end();
    d_socket.reset();
}

// ---- The factory

SslStreamSocketFactory::SslStreamSocketFactory(SslStreamSocketFactoryConfig config,
                                               qavmt::TcpTimerEventManager* eventManager)
    : d_config(std::move(config)),
      d_ownEventManager(eventManager ? nullptr : std::make_unique<qavmt::TcpTimerEventManager>()),
      d_eventManager(eventManager ? eventManager : d_ownEventManager.get()) {}

int SslStreamSocketFactory::start(bool loadCredentials) {
    const Use use;  // for all of the setting up; where it is refused, so is the context
    a_ossl::StreamSocketFactory factory(d_config.protocol, Context::DEFAULT_CIPHERS,
                                        {.reporting = {.category = &SOCKET_CATEGORY}});
    if (!factory.isValid()) return CERTIFICATE_FAILED;
    if (d_config.verifyPeer && d_config.verifyCertificateChain) {
        if (!factory.setVerifyCallback(nullptr, d_config.allowSelfSigned)) return TRUST_FAILED;
    } else if (d_config.verifyPeer) {
        factory.requirePeerCertificate();
    }
    if (const int rc = loadCredentials ? useCredentials(&factory) : 0) return rc;
    if (const int rc = addAuthorities(&factory)) return rc;
    if (d_eventManager->enable() != 0) return TRUST_FAILED;
    d_factory = factory;
    return 0;
}

int SslStreamSocketFactory::stop() { return d_ownEventManager ? d_ownEventManager->disable() : 0; }

int SslStreamSocketFactory::useCredentials(Context* context) const {
    const auto& config = d_config;
    if (!config.certificateBundle.empty() || !config.certificateBundleFile.empty()) {
        const int rc =
            config.certificateBundle.empty()
                ? context->useCertificateBundleFile(config.certificateBundleFile, config.certificateBundlePassword)
                : context->useCertificateBundle(config.certificateBundle, config.certificateBundlePassword);
        return rc == 0 ? 0 : BUNDLE_FAILED;
    }
    int rc = config.certificate.empty()
                 ? context->useCertificateFile(config.certificateFile, config.certificateFileType, {})
                 : context->useCertificate(config.certificate, Context::PEM, config.certificatePassword);
    if (rc != 0) return CERTIFICATE_FAILED;
    rc = config.privateKey.empty()
             ? context->usePrivateKeyFile(config.privateKeyFile, config.privateKeyFileType, config.privateKeyPassword)
             : context->usePrivateKey(config.privateKey, config.privateKeyPassword);
    return rc == 0 ? 0 : PRIVATE_KEY_FAILED;
}

int SslStreamSocketFactory::addAuthorities(Context* context) const {
    for (const std::string& path : d_config.caCertificateFiles) {
        ZRK_LOG(DEBUG) << "Adding CA certificate file '" << path << "'";
        if (const int rc = context->addAcceptedCaFile(path, Context::PEM)) {
            ZRK_LOG(ERROR) << "Could not load CA cert file: '" << path << "' as a CA cert - rc: " << rc;
            return TRUST_FAILED;
        }
        if (const int rc = context->loadVerifyLocations(path.c_str(), nullptr); rc != 1) {
            ZRK_LOG(ERROR) << "Could not load CA cert file: '" << path << "' as a verify location - rc: " << rc;
            return BUNDLE_FAILED;
        }
    }
    const Context::CertificateFormat format = d_config.trustedCertificatesType;
    const std::string& password = d_config.trustedCertificatesPassword;
    int rc = 0;
    if (!d_config.trustedCertificatesFile.empty()) {
        rc = context->addTrustedCertificatesFile(d_config.trustedCertificatesFile, format, password);
    } else if (!d_config.trustedCertificates.empty()) {
        rc = context->addTrustedCertificates(d_config.trustedCertificates, format, password);
    }
    return rc == 0 ? 0 : TRUST_FAILED;
}

int SslStreamSocketFactory::useCertificateAndKey(std::string_view certificate, std::string_view privateKey,
                                                 const std::string& certificatePassword,
                                                 const std::string& keyPassword) {
    if (certificate.empty() || privateKey.empty()) return -1;
    if (!d_factory || d_factory->useCertificate(certificate, Context::PEM, certificatePassword) != 0) return -3;
    return d_factory->usePrivateKey(privateKey, keyPassword) == 0 ? 0 : -4;
}

std::unique_ptr<qavso::StreamSocket> SslStreamSocketFactory::allocate() {
    return d_factory ? d_factory->allocate() : nullptr;
}

std::shared_ptr<SslStreamFactoryRequest> SslStreamSocketFactory::allocate(
    std::unique_ptr<qavso::StreamSocket> connected, StreamSocket::Role role, SslStreamFactoryRequest::Callback callback,
    const qors::TimeInterval& timeOut) {
    auto socket = d_factory ? d_factory->allocate(std::move(connected), role) : nullptr;
    if (!socket) return nullptr;
    auto request = std::make_shared<SslStreamFactoryRequest>(std::move(socket), std::move(callback), d_eventManager);
    d_eventManager->execute([request, timeOut] { request->start(timeOut); });
    return request;
}

}  // namespace Tarnwell::a_ossl
