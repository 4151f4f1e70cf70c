#include "a_ossl_context.h"

#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <iterator>
#include <optional>

#include "a_ossl_openssl.h"
#include "a_ossl_use.h"
#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

ZRK_LOG_CATEGORY("SSL_ERROR");

using Format = Context::CertificateFormat;

// ---- Reading

bool isPem(Format format) { return format == Context::PEM || format == Context::X509_PEM; }
bool isDer(Format format) { return format == Context::DER || format == Context::X509_DER; }

OwnedBio reader(std::string_view data) {
    const int length = static_cast<int>(std::min<size_t>(data.size(), INT_MAX));
    return OwnedBio(BIO_new_mem_buf(data.empty() ? "" : data.data(), length));
}

// Without a callback of ours, OpenSSL would ask for a missing password on the terminal, and wait.
int givePassword(char* buffer, int size, int, void* context) {
    const auto& password = *static_cast<const std::string*>(context);
    if (password.empty() || password.size() > static_cast<size_t>(size)) return -1;
    return static_cast<int>(password.copy(buffer, password.size()));
}

template <class Object>
Object* readPem(Object* (*read)(BIO*, Object**, pem_password_cb*, void*), BIO* source, const std::string& password) {
    return read(source, nullptr, givePassword, const_cast<std::string*>(&password));
}

OwnedCertificate readCertificate(BIO* source, Format format, const std::string& password) {
    if (isDer(format)) return OwnedCertificate(d2i_X509_bio(source, nullptr));
    return OwnedCertificate(isPem(format) ? readPem(PEM_read_bio_X509, source, password) : nullptr);
}

// errno tells why there is nothing.
std::optional<std::string> readFile(const std::string& path) {
    constexpr size_t MAX_SIZE = 64 << 20;  // the name may be that of a device without an end
    const std::unique_ptr<FILE, Deleter<std::fclose>> file(std::fopen(path.c_str(), "rbe"));
    if (!file) return std::nullopt;
    std::string contents;
    char block[4096];
    while (const size_t length = std::fread(block, 1, sizeof block, file.get())) {
        if (contents.append(block, length).size() <= MAX_SIZE) continue;
        errno = EFBIG;
        return std::nullopt;
    }
    return std::ferror(file.get()) ? std::nullopt : std::optional(std::move(contents));
}

// ---- Telling of failures

constexpr const char* OPEN_FAILED = "Failed to open file '";

// Errors that OpenSSL has got over are dropped.
int logged(int result) {
    result == 0 ? ERR_clear_error() : logErrors();
    return result;
}

int failFile(int result, const char* prefix, const std::string& path, int systemError) {
    const std::string errors = takeErrors();
    ZRK_LOG(ERROR) << prefix << path << "', errno = " << systemError << ": " << errnoText(systemError) << ". "
                   << errors;
    return result;
}

// Every failure is told with the same words, and has the same result.
template <class Use>
int useFile(const std::string& path, const char* prefix, int failure, Use use) {
    const std::optional<std::string> data = readFile(path);
    if (!data) return failFile(failure, prefix, path, errno);
    return use(*data) == 0 ? logged(0) : failFile(failure, prefix, path, 0);
}

// ---- Credentials. These leave their errors in OpenSSL's queue.

int installCertificate(SSL_CTX* context, std::string_view data, Format format, const std::string& password) {
    const OwnedCertificate certificate = readCertificate(reader(data).get(), format, password);
    return context && certificate && SSL_CTX_use_certificate(context, certificate.get()) == 1 ? 0 : -1;
}

int installKey(SSL_CTX* context, std::string_view pemText, const std::string& password) {
    const OwnedKey key(readPem(PEM_read_bio_PrivateKey, reader(pemText).get(), password));
    return context && key && SSL_CTX_use_PrivateKey(context, key.get()) == 1 ? 0 : -1;
}

bool addToChain(SSL_CTX* context, OwnedCertificate certificate) {
    if (!certificate || SSL_CTX_add_extra_chain_cert(context, certificate.get()) != 1) return false;
    (void)certificate.release();  // the context's now
    return true;
}

// Bundles of older tools are encrypted with algorithms that OpenSSL keeps apart. They are loaded into a context of
// their own, as the default one is the application's, too.
OSSL_LIB_CTX* legacyLibrary() {
    static OSSL_LIB_CTX* const library = [] {
        OSSL_LIB_CTX* const result = OSSL_LIB_CTX_new();
        if (!result) return result;  // which would name the default one
        for (const char* provider : {"default", "legacy"}) OSSL_PROVIDER_load(result, provider);
        return result;
    }();
    return library;
}

struct Credentials {
    struct FreeChain {
        void operator()(STACK_OF(X509) * certificates) const { sk_X509_pop_free(certificates, X509_free); }
    };

    OwnedKey key;
    OwnedCertificate certificate;
    std::unique_ptr<STACK_OF(X509), FreeChain> chain;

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

int useCertificateBundleImpl(SSL_CTX* context, std::string_view data, const std::string& password) {
    ZRK_LOG_CATEGORY("useCertificateBundleImpl");
    using OwnedBundle = std::unique_ptr<PKCS12, Deleter<PKCS12_free>>;
    const auto fail = [](int result, const char* text) {
        ZRK_LOG(ERROR) << text;
        return result;
    };
    if (!context || data.empty()) return -1;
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
    if (SSL_CTX_use_certificate(context, certificate.get()) != 1 || SSL_CTX_use_PrivateKey(context, key.get()) != 1) {
        return fail(-6, "SSL_CTX_use_certificate or SSL_CTX_use_PrivateKey failed");
    }
    while (OwnedCertificate next{sk_X509_shift(chain.get())}) {
        if (!addToChain(context, std::move(next))) return fail(-7, "SSL_CTX_add_extra_chain_cert failed");
    }
    return logged(0);
}

// A structure may lack its content, whatever its type says.
const STACK_OF(X509) * certificatesOf(const PKCS7& data) {
    if (!data.d.ptr) return nullptr;
    if (PKCS7_type_is_signed(&data)) return data.d.sign->cert;
    return PKCS7_type_is_signedAndEnveloped(&data) ? data.d.signed_and_enveloped->cert : nullptr;
}

int trust(SSL_CTX* context, std::string_view data, Format format, const std::string& password) {
    if (!context) return -1;
    X509_STORE* const store = SSL_CTX_get_cert_store(context);
    const OwnedBio source = reader(data);
    if (isPem(format) || isDer(format)) {
        int result = isPem(format) ? -1 : -3;
        while (const OwnedCertificate certificate = readCertificate(source.get(), format, password)) {
            if (!X509_STORE_add_cert(store, certificate.get())) return -7;
            result = 0;
        }
        return result;
    }
    if (format != Context::PKCS7_PEM && format != Context::PKCS7_DER) return -2;
    const std::unique_ptr<PKCS7, Deleter<PKCS7_free>> structure(
        format == Context::PKCS7_DER ? d2i_PKCS7_bio(source.get(), nullptr)
                                     : readPem(PEM_read_bio_PKCS7, source.get(), password));
    if (!structure) return -3;
    const STACK_OF(X509)* const certificates = certificatesOf(*structure);
    if (!certificates) return -4;
    for (int i = 0; i < sk_X509_num(certificates); ++i) {
        if (!X509_STORE_add_cert(store, sk_X509_value(certificates, i))) return -5;
    }
    return 0;
}

const char* formOf(Format format) {
    if (format == Context::PKCS7_PEM) return "PKCS#7 PEM";
    if (format == Context::PKCS7_DER) return "PKCS#7 DER";
    return isPem(format) ? "PEM" : "DER";
}

int trustOrTell(SSL_CTX* context, std::string_view data, Format format, const std::string& password,
                const std::string& source) {
    const int result = trust(context, data, format, password);
    if (result != 0) {
        ZRK_LOG(ERROR) << "Failed to use trusted certificates" << source << ", expected form: " << formOf(format);
    }
    return logged(result);
}

int accept(SSL_CTX* context, std::string_view pemText, const std::string& password) {
    if (!context) return -1;
    const OwnedBio source = reader(pemText);
    int result = -2;
    while (const OwnedCertificate certificate = readCertificate(source.get(), Context::PEM, password)) {
        if (!SSL_CTX_add_client_CA(context, certificate.get())) return 1;
        result = 0;
    }
    return result;
}

// ---- Verification of the peer

// Belongs to OpenSSL's context: a connection may be verified anew at any time.
struct Verification {
    Context::VerifyFunction function;
    bool allowsSelfSigned;

    static int index() {
        const auto destroy = [](void*, void* verification, CRYPTO_EX_DATA*, int, long, void*) {
            delete static_cast<Verification*>(verification);
        };
        static const int result = SSL_CTX_get_ex_new_index(0, nullptr, nullptr, nullptr, destroy);
        return result;
    }

    bool accepts(X509_STORE_CTX* store) const {
        if (X509_verify_cert(store) != 1) {
            const int error = X509_STORE_CTX_get_error(store);
            const bool isExcused = allowsSelfSigned && error == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT;
            const std::string text = "Certificate Verification failed.error code = " + std::to_string(error) +
                                     " error msg = \"" + X509_verify_cert_error_string(error) + "\"\n" +
                                     describe(X509_STORE_CTX_get0_cert(store));
            if (!isExcused) {
                ZRK_LOG(WARN) << text;
                return false;
            }
            ZRK_LOG(DEBUG) << text;
        }
        if (!function) return true;
        const std::string pemText = pemOf(X509_STORE_CTX_get0_cert(store));
        if (!pemText.empty() && function(pemText)) return true;
        X509_STORE_CTX_set_error(store, X509_V_ERR_APPLICATION_VERIFICATION);
        return false;
    }
};

constexpr int REQUIRES_CERTIFICATE = SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT;

// ---- Ciphers

bool addCipher(std::string* ciphers, const char* sign, int index) {
    static constexpr const char* names[30] = {
        "NULL-MD5", "NULL-SHA", "EXP-RC4-MD5", "RC4-MD5", "RC4-SHA", "EXP-RC2-CBC-MD5", "IDEA-CBC-SHA",
        "EXP-DES-CBC-SHA", "DES-CBC-SHA", "DES-CBC3-SHA",
        // Those with keys that never change have no names.
        nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, "EXP-EDH-DSS-DES-CBC-SHA", "EDH-DSS-DES-CBC-SHA",
        "EDH-DSS-DES-CBC3-SHA", "EXP-EDH-RSA-DES-CBC-SHA", "EDH-RSA-DES-CBC-SHA", "EDH-RSA-DES-CBC3-SHA",
        "EXP-ADH-RC4-MD5", "ADH-RC4-MD5", "EXP-ADH-DES-CBC-SHA", "ADH-DES-CBC-SHA", "ADH-DES-CBC3-SHA"};
    if (index < 0 || index >= int{std::size(names)} || !names[index]) return false;
    ciphers->append(ciphers->empty() ? "" : ":").append(sign).append(names[index]);
    return true;
}

}  // namespace

Context::Context(int protocol, const char* ciphers) {
    ZRK_LOG_CATEGORY("A_OSSL.SOCKET");
    if (protocol != 1 && protocol != 2) {
        ZRK_LOG(ERROR) << "Invalid protocol " << protocol;
        return;
    }
    ZRK_LOG(TRACE) << (protocol == 1 ? "SSL3/TLS1: Disabling SSLv2" : "TLS1: Disabling SSLv2, SSLv3. ");
    const Use use;
    if (!use) return;
    SSL_CTX* const context = SSL_CTX_new(TLS_method());
    if (!context) {
        logErrors();
        return;
    }
    d_native.reset(context, [](SSL_CTX* unused) {
        if (const Use isAllowed; isAllowed) SSL_CTX_free(unused);
    });
    // The system's configuration may ask for more.
    if (SSL_CTX_get_min_proto_version(context) < TLS1_2_VERSION) SSL_CTX_set_min_proto_version(context, TLS1_2_VERSION);
    SSL_CTX_set_mode(context, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_CTX_set_cipher_list(context, ciphers);
    // Servers that verify clients can't resume sessions without a name of their own.
    static constexpr unsigned char name[] = "zrkapi";
    SSL_CTX_set_session_id_context(context, name, sizeof name);
    ERR_clear_error();
}

const char* Context::version(int kind) { return OpenSSL_version(kind); }

bool Context::appendCipher(std::string* ciphers, int index) { return addCipher(ciphers, "", index); }
bool Context::excludeCipher(std::string* ciphers, int index) { return addCipher(ciphers, "-", index); }

// ---- The peer

bool Context::setVerifyCallback(VerifyFunction function, bool allowSelfSigned) {
    SSL_CTX* const context = d_native.get();
    if (!context) return false;
    auto* verification = static_cast<Verification*>(SSL_CTX_get_ex_data(context, Verification::index()));
    if (!verification) {
        auto fresh = std::make_unique<Verification>();
        if (!SSL_CTX_set_ex_data(context, Verification::index(), fresh.get())) return false;
        verification = fresh.release();
    }
    *verification = {std::move(function), allowSelfSigned};
    SSL_CTX_set_verify(context, REQUIRES_CERTIFICATE, nullptr);
    SSL_CTX_set_cert_verify_callback(
        context,
        [](X509_STORE_CTX* store, void* rules) -> int { return static_cast<Verification*>(rules)->accepts(store); },
        verification);
    return true;
}

void Context::requirePeerCertificate() {
    if (!isValid()) return;
    SSL_CTX_set_verify(d_native.get(), REQUIRES_CERTIFICATE, nullptr);
    SSL_CTX_set_cert_verify_callback(
        d_native.get(), [](X509_STORE_CTX*, void*) { return 1; }, nullptr);
}

void Context::disablePeerVerification() {
    if (!isValid()) return;
    SSL_CTX_set_verify(d_native.get(), SSL_VERIFY_NONE, nullptr);
    SSL_CTX_set_cert_verify_callback(d_native.get(), nullptr, nullptr);
}

int Context::addTrustedCertificates(std::string_view data, Format format, const std::string& password) {
    return trustOrTell(d_native.get(), data, format, password, "");
}

int Context::addTrustedCertificatesFile(const std::string& path, Format format, const std::string& password) {
    const std::optional<std::string> data = readFile(path);
    return data ? trustOrTell(d_native.get(), *data, format, password, " from '" + path + "'")
                : failFile(-1, OPEN_FAILED, path, errno);
}

int Context::loadVerifyLocations(const char* file, const char* directory) {
    if (!isValid()) return 0;
    errno = 0;
    const int result = SSL_CTX_load_verify_locations(d_native.get(), file, directory);
    const int systemError = errno;
    const std::string errors = takeErrors();
    if (result == 1) return result;
    ZRK_LOG(ERROR) << "SSL (loadVerifyLocations)  filename = " << file << ". path = " << directory
                   << " return= " << result << ", errno=" << systemError << ": " << errnoText(systemError) << ". "
                   << errors;
    return result;
}

int Context::addAcceptedCa(std::string_view pemText, const std::string& password) {
    return logged(accept(d_native.get(), pemText, password));
}

int Context::addAcceptedCaFile(const std::string& path, Format format) {
    if (!isValid() || !isPem(format)) return -1;
    return useFile(path, "Failed to add to accepted CA list from '", -2, [&](const std::string& data) {
        if (readCertificate(reader(data).get(), PEM, {})) SSL_CTX_set_client_CA_list(d_native.get(), nullptr);
        return accept(d_native.get(), data, {});
    });
}

// ---- This end

int Context::useCertificateBundle(std::string_view data, const std::string& password) {
    const int result = useCertificateBundleImpl(d_native.get(), data, password);
    const std::string errors = takeErrors();
    if (!errors.empty()) ZRK_LOG(ERROR) << errors;
    return result;
}

int Context::useCertificateBundleFile(const std::string& path, const std::string& password) {
    const std::optional<std::string> data = readFile(path);
    if (!data) return failFile(-1, OPEN_FAILED, path, errno);
    const int result = useCertificateBundleImpl(d_native.get(), *data, password);
    const std::string errors = takeErrors();
    if (result != 0) ZRK_LOG(ERROR) << "Failed to use cert bundle " << path << ": . " << errors;
    return result;
}

int Context::useCertificate(std::string_view data, Format format, const std::string& password) {
    return logged(installCertificate(d_native.get(), data, format, password));
}

int Context::useCertificateFile(const std::string& path, Format format, const std::string& password) {
    if (!isPem(format) && !isDer(format)) return -1;
    return useFile(path, "Failed use certificate from '", -1,
                   [&](const std::string& data) { return installCertificate(d_native.get(), data, format, password); });
}

int Context::usePrivateKey(std::string_view pemText, const std::string& password) {
    return logged(installKey(d_native.get(), pemText, password));
}

int Context::usePrivateKeyFile(const std::string& path, Format format, const std::string& password) {
    if (format != PEM) return -1;
    return useFile(path, "Failed to use private key from '", -1,
                   [&](const std::string& data) { return installKey(d_native.get(), data, password); });
}

int Context::addExtraChainCertificate(std::string_view data, Format format, const std::string& password) {
    if (!isValid()) return -1;
    if (!isPem(format) && !isDer(format)) return -2;
    return logged(addToChain(d_native.get(), readCertificate(reader(data).get(), format, password)) ? 0 : -3);
}

int Context::addExtraChainCertificateFile(const std::string& path, Format format, const std::string& password) {
    const std::optional<std::string> data = readFile(path);
    return data ? addExtraChainCertificate(*data, format, password) : failFile(-1, OPEN_FAILED, path, errno);
}

int Context::setTmpDh(std::string_view pemText) {
    OwnedKey parameters(PEM_read_bio_Parameters(reader(pemText).get(), nullptr));
    const bool isUsable = isValid() && parameters && EVP_PKEY_is_a(parameters.get(), "DH");
    if (!isUsable || !SSL_CTX_set0_tmp_dh_pkey(d_native.get(), parameters.get())) return logged(-1);
    (void)parameters.release();  // the context's now
    return logged(0);
}

}  // namespace Tarnwell::a_ossl
