#include "a_ossl_streamsocketfactory.h"

#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <climits>

#include "a_ossl_openssl.h"
#include "qavso_inetstreamsocket.h"
#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

ZRK_LOG_CATEGORY("SSL_ERROR");

using OwnedBundle = std::unique_ptr<PKCS12, Deleter<PKCS12_free>>;
using OwnedSignedData = std::unique_ptr<PKCS7, Deleter<PKCS7_free>>;

struct FreeCertificates {
    void operator()(STACK_OF(X509) * certificates) const { sk_X509_pop_free(certificates, X509_free); }
};

int fail(int result, const char* what) {
    ZRK_LOG(ERROR) << what << '.' << takeErrors();
    return result;
}

OwnedBio reader(std::string_view data) {
    return OwnedBio(BIO_new_mem_buf(data.data(), static_cast<int>(std::min<size_t>(data.size(), INT_MAX))));
}

// Without a callback of ours, OpenSSL would ask for a missing password on the terminal, and wait.
int givePassword(char* buffer, int size, int, void* context) {
    const auto& password = *static_cast<const std::string*>(context);
    if (password.empty() || password.size() > static_cast<size_t>(size)) return -1;
    return static_cast<int>(password.copy(buffer, password.size()));
}

void* passwordContext(const std::string& password) { return const_cast<std::string*>(&password); }

OwnedCertificate readCertificate(BIO* source, StreamSocketFactory::CertificateFormat format,
                                 const std::string& password) {
    return OwnedCertificate(format == StreamSocketFactory::DER
                                ? d2i_X509_bio(source, nullptr)
                                : PEM_read_bio_X509(source, nullptr, givePassword, passwordContext(password)));
}

// ---- Bundles of credentials

// Bundles of older tools are encrypted with algorithms that OpenSSL keeps apart. They are loaded into a context of
// their own, as the default one is the application's, too.
OSSL_LIB_CTX* legacyLibrary() {
    static OSSL_LIB_CTX* const library = [] {
        OSSL_LIB_CTX* const result = OSSL_LIB_CTX_new();
        for (const char* provider : {"default", "legacy"}) OSSL_PROVIDER_load(result, provider);
        return result;
    }();
    return library;
}

struct Credentials {
    OwnedKey key;
    OwnedCertificate certificate;
    std::unique_ptr<STACK_OF(X509), FreeCertificates> chain;

    bool read(PKCS12* bundle, const char* password) {
        EVP_PKEY* newKey = nullptr;
        X509* newCertificate = nullptr;
        STACK_OF(X509)* newChain = nullptr;
        const bool isRead = PKCS12_parse(bundle, password, &newKey, &newCertificate, &newChain);
        key.reset(newKey);
        certificate.reset(newCertificate);
        chain.reset(newChain);
        return isRead;
    }
};

// ---- Verification of the peer

void logRefusal(X509_STORE_CTX* store, bool isAccepted) {
    const int error = X509_STORE_CTX_get_error(store);
    const auto describe = [&] {
        const OwnedBio text(BIO_new(BIO_s_mem()));
        const unsigned long omitted = X509_FLAG_NO_HEADER | X509_FLAG_NO_SIGNAME | X509_FLAG_NO_PUBKEY |
                                      X509_FLAG_NO_EXTENSIONS | X509_FLAG_NO_SIGDUMP | X509_FLAG_NO_AUX;
        X509_print_ex(text.get(), X509_STORE_CTX_get0_cert(store), XN_FLAG_SEP_COMMA_PLUS, omitted);
        return "Certificate Verification failed.error code = " + std::to_string(error) + " error msg = \"" +
               X509_verify_cert_error_string(error) + "\"\n" + contentsOf(text.get());
    };
    if (isAccepted) {
        ZRK_LOG(DEBUG) << describe();
    } else {
        ZRK_LOG(WARN) << describe();
    }
}

template <bool ALLOWS_SELF_SIGNED>
int verify(X509_STORE_CTX* store, void*) {
    if (X509_verify_cert(store) == 1) return 1;
    const bool isAccepted =
        ALLOWS_SELF_SIGNED && X509_STORE_CTX_get_error(store) == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT;
    logRefusal(store, isAccepted);
    return isAccepted;
}

void setVerification(SSL_CTX* context, int (*function)(X509_STORE_CTX*, void*)) {
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    SSL_CTX_set_cert_verify_callback(context, function, nullptr);
}

}  // namespace

void StreamSocketFactory::FreeContext::operator()(ssl_ctx_st* context) const { SSL_CTX_free(context); }

StreamSocketFactory::StreamSocketFactory(int protocol, const char* ciphers) {
    ZRK_LOG_CATEGORY("A_OSSL.SOCKET");
    if (protocol != 1 && protocol != 2) {
        ZRK_LOG(ERROR) << "Invalid protocol " << protocol;
        return;
    }
    // Threads of the library may still use OpenSSL while the process exits.
    OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);
    d_context.reset(SSL_CTX_new(TLS_method()));
    SSL_CTX* const context = d_context.get();
    if (!context) {
        ZRK_LOG(ERROR) << "No context." << takeErrors();
        return;
    }
    // The system's configuration may ask for more.
    if (SSL_CTX_get_min_proto_version(context) < TLS1_2_VERSION) SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_CTX_set_cipher_list(context, ciphers);
    // Servers that verify clients can't resume sessions without a name of their own.
    static constexpr unsigned char name[] = "zrkapi";
    SSL_CTX_set_session_id_context(context, name, sizeof name);
    ERR_clear_error();
}

std::unique_ptr<qavso::StreamSocket> StreamSocketFactory::allocate() {
    auto transport = qavso::InetStreamSocketFactory().allocate();
    return transport ? allocate(std::move(transport), StreamSocket::Role::CLIENT) : nullptr;
}

std::unique_ptr<StreamSocket> StreamSocketFactory::allocate(std::unique_ptr<qavso::StreamSocket> transport,
                                                            StreamSocket::Role role) {
    StreamSocket::Connection connection(d_context ? SSL_new(d_context.get()) : nullptr);
    if (!connection) return nullptr;
    return std::make_unique<StreamSocket>(std::move(connection), std::move(transport), role);
}

void StreamSocketFactory::verifyPeerCertificate(bool allowSelfSigned) {
    setVerification(d_context.get(), allowSelfSigned ? verify<true> : verify<false>);
}

void StreamSocketFactory::requirePeerCertificate() {
    setVerification(d_context.get(), [](X509_STORE_CTX*, void*) { return 1; });
}

int StreamSocketFactory::useCertificateBundle(std::string_view data, const std::string& password) {
    if (data.empty()) return fail(-1, "No certificate bundle");
    const OwnedBundle bundle(d2i_PKCS12_bio(reader(data).get(), nullptr));
    if (!bundle) return fail(-2, "d2i_PKCS12_bio failed");
    if (!PKCS12_verify_mac(bundle.get(), nullptr, 0) &&
        !PKCS12_verify_mac(bundle.get(), password.c_str(), static_cast<int>(password.size()))) {
        return fail(-3, "PKCS12_verify_mac failed, incorrect password or corrupted bundle?");
    }
    Credentials credentials;
    if (!credentials.read(bundle.get(), password.c_str())) {
        PKCS12* legacyBundle = PKCS12_init_ex(NID_pkcs7_data, legacyLibrary(), nullptr);
        d2i_PKCS12_bio(reader(data).get(), &legacyBundle);
        const OwnedBundle owner(legacyBundle);
        if (!credentials.read(legacyBundle, password.c_str())) return fail(-4, "PKCS12_parse failed");
    }
    const auto& [key, certificate, chain] = credentials;
    if (!key || !certificate || !X509_check_private_key(certificate.get(), key.get())) {
        return fail(-5, "X509_check_private_key failed");
    }
    constexpr int replacesOlder = 1;
    if (SSL_CTX_use_cert_and_key(d_context.get(), certificate.get(), key.get(), chain.get(), replacesOlder) != 1) {
        return fail(-6, "SSL_CTX_use_certificate or SSL_CTX_use_PrivateKey failed");
    }
    ERR_clear_error();
    return 0;
}

int StreamSocketFactory::useCertificate(std::string_view data, CertificateFormat format, const std::string& password) {
    const OwnedCertificate certificate = readCertificate(reader(data).get(), format, password);
    const bool isUsed = certificate && SSL_CTX_use_certificate(d_context.get(), certificate.get()) == 1;
    return isUsed ? 0 : fail(-1, "Failed to use certificate");
}

int StreamSocketFactory::usePrivateKey(std::string_view pemText, const std::string& password) {
    const OwnedKey key(
        PEM_read_bio_PrivateKey(reader(pemText).get(), nullptr, givePassword, passwordContext(password)));
    const bool isUsed = key && SSL_CTX_use_PrivateKey(d_context.get(), key.get()) == 1;
    return isUsed ? 0 : fail(-1, "Failed to use private key");
}

int StreamSocketFactory::addTrustedCertificates(std::string_view data, CertificateFormat format,
                                                const std::string& password) {
    X509_STORE* const store = SSL_CTX_get_cert_store(d_context.get());
    const OwnedBio source = reader(data);
    if (format == PEM || format == DER) {
        int count = 0;
        while (const OwnedCertificate certificate = readCertificate(source.get(), format, password)) {
            if (!X509_STORE_add_cert(store, certificate.get())) return fail(-5, "Failed to trust a certificate");
            ++count;
        }
        if (count == 0) return fail(-1, "No trusted certificates");
        ERR_clear_error();  // the end of the data is one
        return 0;
    }
    const OwnedSignedData signedData(
        format == PKCS7_DER ? d2i_PKCS7_bio(source.get(), nullptr)
                            : PEM_read_bio_PKCS7(source.get(), nullptr, givePassword, passwordContext(password)));
    if (!signedData) return fail(-3, "Trusted certificates are no PKCS#7 data");
    const STACK_OF(X509)* certificates = nullptr;
    if (PKCS7_type_is_signed(signedData.get())) certificates = signedData->d.sign->cert;
    if (PKCS7_type_is_signedAndEnveloped(signedData.get())) certificates = signedData->d.signed_and_enveloped->cert;
    if (!certificates) return fail(-4, "No trusted certificates in the PKCS#7 data");
    for (int i = 0; i < sk_X509_num(certificates); ++i) {
        if (!X509_STORE_add_cert(store, sk_X509_value(certificates, i))) {
            return fail(-5, "Failed to trust a certificate");
        }
    }
    return 0;
}

int StreamSocketFactory::addAcceptedCa(std::string_view pemText) {
    const OwnedBio source = reader(pemText);
    int count = 0;
    while (const OwnedCertificate certificate = readCertificate(source.get(), PEM, {})) {
        count += SSL_CTX_add_client_CA(d_context.get(), certificate.get());
    }
    if (count == 0) return fail(-2, "No accepted authorities");
    ERR_clear_error();
    return 0;
}

}  // namespace Tarnwell::a_ossl
