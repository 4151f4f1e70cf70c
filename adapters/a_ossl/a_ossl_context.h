// What encrypted sockets have in common: the credentials that they show, and whose certificates they trust.
//
// Passwords protect what they are given with; an empty one is none, and nobody is asked for it. Functions that fail log
// why.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "qor_function.h"

struct ssl_ctx_st;

namespace Tarnwell::a_ossl {

// Copies refer to the same context. It is set up before the first socket is made of it, and lives as long as the last.
class Context {
public:
    static constexpr const char* DEFAULT_CIPHERS = "ALL:!DES:!RC4:!RC2:!EBC:!eNULL:!aNULL:!MD5";

    enum CertificateFormat : int { PEM, DER, PKCS7_PEM, PKCS7_DER, X509_PEM = 5, X509_DER };  // the last as the first

    // Protocols 1 and 2 are TLS 1.2 and above. Others don't exist any more: then isValid() says no, and all else fails.
    explicit Context(int protocol = 1, const char* ciphers = DEFAULT_CIPHERS);
    bool isValid() const { return d_native != nullptr; }

    static const char* version(int kind);  // of OpenSSL, and as it numbers the kinds

    // Add the suite with the number index + 1, one of SSL 3, to a list of ciphers, or take it out. False for a suite
    // without a name.
    static bool appendCipher(std::string* ciphers, int index);
    static bool excludeCipher(std::string* ciphers, int index);

    // ---- The peer. At first nobody is asked for a certificate.

    // Clients and servers refuse a peer without a certificate, one that the trusted certificates don't vouch for, and
    // then one that the function doesn't accept, if there is any. The peer's name isn't checked.
    using VerifyFunction = qor::function<bool(std::string_view pemText)>;
    bool setVerifyCallback(VerifyFunction function, bool allowSelfSigned);
    void requirePeerCertificate();  // any will do
    void disablePeerVerification();

    // All that the data hold. 0; -1 when there is none, or no file; -2 for an unknown format, -3 when the data have
    // another one; -4 for a PKCS#7 structure that isn't signed; -5 when OpenSSL refuses one of those, -7 another one.
    [[nodiscard]] int addTrustedCertificates(std::string_view data, CertificateFormat format,
                                             const std::string& password);
    [[nodiscard]] int addTrustedCertificatesFile(const std::string& path, CertificateFormat format,
                                                 const std::string& password);
    // Trusts those of a PEM file, of a folder of them, or both. As OpenSSL: 1 is success.
    [[nodiscard]] int loadVerifyLocations(const char* file, const char* directory);

    // Servers name these authorities to clients that have a choice of certificates; those of a file replace all others.
    // 0; -1 for another format than PEM, -2 when there is none, 1 when OpenSSL refuses one.
    [[nodiscard]] int addAcceptedCa(std::string_view pemText, const std::string& password = {});
    [[nodiscard]] int addAcceptedCaFile(const std::string& path, CertificateFormat format);

    // ---- This end

    // Certificate, key and what leads to a trusted certificate, in PKCS#12 form. 0; -1 without data, -2 when they have
    // another form, -3 with a wrong password, -4 when they can't be read, -5 when the key doesn't belong to the
    // certificate or one of them is missing, -6 when OpenSSL refuses to use them, -7 one of the others.
    [[nodiscard]] int useCertificateBundle(std::string_view data, const std::string& password);
    [[nodiscard]] int useCertificateBundleFile(const std::string& path, const std::string& password);

    // 0 or -1. Keys are always PEM.
    [[nodiscard]] int useCertificate(std::string_view data, CertificateFormat format, const std::string& password);
    [[nodiscard]] int useCertificateFile(const std::string& path, CertificateFormat format,
                                         const std::string& password);
    [[nodiscard]] int usePrivateKey(std::string_view pemText, const std::string& password);
    [[nodiscard]] int usePrivateKeyFile(const std::string& path, CertificateFormat format, const std::string& password);

    // One more certificate on the way to a trusted one. 0; -1 without a file, -2 for an unknown format, -3 without a
    // certificate.
    [[nodiscard]] int addExtraChainCertificate(std::string_view data, CertificateFormat format,
                                               const std::string& password);
    [[nodiscard]] int addExtraChainCertificateFile(const std::string& path, CertificateFormat format,
                                                   const std::string& password);

    [[nodiscard]] int setTmpDh(std::string_view pemText);  // a server's Diffie-Hellman parameters; 0 or -1

private:
    friend class StreamSocket;

    std::shared_ptr<ssl_ctx_st> d_native;
};

}  // namespace Tarnwell::a_ossl
