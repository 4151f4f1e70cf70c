#include "zrkapi_aossladapter.h"

#include <chrono>

#include "apicm_nosslnegotiator.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {
namespace {

using a_ossl::SslStreamSocketFactory;

// Half of the options is as good as none: the factory won't start without credentials.
a_ossl::SslStreamSocketFactoryConfig configOf(const TlsOptionsImpl& options) {
    a_ossl::SslStreamSocketFactoryConfig config;
    config.trustedCertificatesType = a_ossl::StreamSocketFactory::PKCS7_DER;
    config.certificateBundlePassword = options.clientCredentialsPassword;
    if (!options.clientCredentialsFilename.empty() && !options.trustedCertificatesFilename.empty()) {
        config.certificateBundleFile = options.clientCredentialsFilename;
        config.trustedCertificatesFile = options.trustedCertificatesFilename;
    } else if (!options.clientCredentialsRawData.empty() && !options.trustedCertificatesRawData.empty()) {
        config.certificateBundle = options.clientCredentialsRawData;
        config.trustedCertificates = options.trustedCertificatesRawData;
    }
    return config;
}

const char* reasonOf(int result) {
    switch (result) {
        case SslStreamSocketFactory::CERTIFICATE_FAILED:
            return "failed to use certificate[File]";
        case SslStreamSocketFactory::PRIVATE_KEY_FAILED:
            return "failed to use privateKey[File]";
        case SslStreamSocketFactory::TRUST_FAILED:
            return "failed to load CA cert file as a CA cert, or add TrustedCertificate[File], or start "
                   "TcpTimerEventManager";
        case SslStreamSocketFactory::BUNDLE_FAILED:
            return "failed to use CertificateBundleFile, or load CA cert file as a verify location";
        default:
            return "unknown";
    }
}

}  // namespace

AosslAdapter::AosslAdapter(const std::optional<TlsOptionsImpl>& options, const apiso::Channel::Settings& channels,
                           int sessionId) {
    LoggingUtil::initInstanceCategory(&d_category, "zrkapi.session.transporttcp.apicmadapter.aossladapter", sessionId);
    if (!options) {
        d_negotiatorFactory = std::make_unique<apicm::NoSslNegotiatorFactory>();
        return;
    }
    d_socketFactory = std::make_unique<SslStreamSocketFactory>(configOf(*options), channels.eventManager);
    d_negotiatorFactory = std::make_unique<a_ossl::ApiSslNegotiatorFactory>(a_ossl::ApiSslNegotiator::Settings{
        d_socketFactory.get(), channels, std::chrono::milliseconds(options->tlsHandshakeTimeoutMs)});
}

int AosslAdapter::start() {
    if (!d_socketFactory) return 0;
    ZRK_LOG_TO(d_category, DEBUG) << "Starting SslStreamSocketFactory";
    const int rc = d_socketFactory->start();
    if (rc == 0) return 0;
    ZRK_LOG_TO(d_category, WARN) << "Failed to start SslStreamSocketFactory, reason: " << reasonOf(rc);
    return -1;
}

void AosslAdapter::stop() {
    if (!d_socketFactory) return;
    ZRK_LOG_TO(d_category, DEBUG) << "Stopping SslStreamSocketFactory";
    d_socketFactory->stop();
}

}  // namespace Tarnwell
