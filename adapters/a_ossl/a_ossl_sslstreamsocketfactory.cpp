#include "a_ossl_sslstreamsocketfactory.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <sstream>
#include <utility>

#include "qors_systemtime.h"
#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

using qavso::SocketEventType;
using qavso::SocketStatus;

ZRK_LOG_CATEGORY("SslStreamSocketFactory::start");

// Hands the data on, or those of the file; returns what becomes of them, or -1.
template <class Use>
int use(const std::string& data, const std::string& path, Use use) {
    if (!data.empty()) return use(data);
    errno = 0;
    std::ostringstream contents;
    if (!(contents << std::ifstream(path, std::ios::binary).rdbuf())) {
        ZRK_LOG(ERROR) << "Failed to open file '" << path << "', errno = " << errno << ": " << std::strerror(errno);
        return -1;
    }
    const int rc = use(contents.str());
    if (rc != 0) ZRK_LOG(ERROR) << "Failed to use file '" << path << "', rc = " << rc;
    return rc;
}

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

void SslStreamFactoryRequest::finish(int status) {
    const Callback callback = std::exchange(d_callback, nullptr);
    if (!callback) return;
    d_eventManager->deregisterTimer(d_timer);
    d_eventManager->deregisterSocket(d_socket->handle());
    if (status != 0) d_socket.reset();
    callback(std::move(d_socket), status);
}

void SslStreamFactoryRequest::cancel() {
    if (!std::exchange(d_callback, nullptr)) return;
    d_eventManager->deregisterTimer(d_timer);
    d_eventManager->deregisterSocket(d_socket->handle());
    d_socket.reset();
}

// ---- The factory

int SslStreamSocketFactory::start(bool loadCredentials) {
    auto factory = std::make_unique<StreamSocketFactory>(d_config.protocol);
    if (!factory->isValid()) return CERTIFICATE_FAILED;
    if (d_config.verifyPeer && d_config.verifyCertificateChain) {
        factory->verifyPeerCertificate(d_config.allowSelfSigned);
    } else if (d_config.verifyPeer) {
        factory->requirePeerCertificate();
    }
    int rc = loadCredentials ? useCredentials(factory.get()) : 0;
    if (rc == 0) rc = addAuthorities(factory.get());
    if (rc == 0) d_factory = std::move(factory);
    return rc;
}

int SslStreamSocketFactory::useCredentials(StreamSocketFactory* factory) const {
    const auto& config = d_config;
    if (!config.certificateBundle.empty() || !config.certificateBundleFile.empty()) {
        const int rc = use(config.certificateBundle, config.certificateBundleFile, [&](const std::string& data) {
            return factory->useCertificateBundle(data, config.certificateBundlePassword);
        });
        return rc == 0 ? 0 : BUNDLE_FAILED;
    }
    int rc = use(config.certificate, config.certificateFile, [&](const std::string& data) {
        return factory->useCertificate(data, StreamSocketFactory::PEM, config.certificatePassword);
    });
    if (rc != 0) return CERTIFICATE_FAILED;
    rc = use(config.privateKey, config.privateKeyFile,
             [&](const std::string& data) { return factory->usePrivateKey(data, config.privateKeyPassword); });
    return rc == 0 ? 0 : PRIVATE_KEY_FAILED;
}

int SslStreamSocketFactory::addAuthorities(StreamSocketFactory* factory) const {
    for (const std::string& path : d_config.caCertificateFiles) {
        ZRK_LOG(DEBUG) << "Adding CA certificate file '" << path << "'";
        const int rc = use({}, path, [&](const std::string& data) {
            const int accepted = factory->addAcceptedCa(data);
            return accepted == 0 ? factory->addTrustedCertificates(data, StreamSocketFactory::PEM, {}) : accepted;
        });
        if (rc != 0) return TRUST_FAILED;
    }
    if (d_config.trustedCertificates.empty() && d_config.trustedCertificatesFile.empty()) return 0;
    const int rc = use(d_config.trustedCertificates, d_config.trustedCertificatesFile, [&](const std::string& data) {
        return factory->addTrustedCertificates(data, d_config.trustedCertificatesType,
                                               d_config.trustedCertificatesPassword);
    });
    return rc == 0 ? 0 : TRUST_FAILED;
}

std::shared_ptr<SslStreamFactoryRequest> SslStreamSocketFactory::allocate(
    std::unique_ptr<qavso::StreamSocket> connected, StreamSocket::Role role, SslStreamFactoryRequest::Callback callback,
    const qors::TimeInterval& timeOut) {
    auto socket = d_factory->allocate(std::move(connected), role);
    if (!socket) throw std::bad_alloc();
    auto request = std::make_shared<SslStreamFactoryRequest>(std::move(socket), std::move(callback), d_eventManager);
    d_eventManager->execute([request, timeOut] { request->start(timeOut); });
    return request;
}

}  // namespace Tarnwell::a_ossl
