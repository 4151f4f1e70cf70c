// What encrypted sockets have in common: the credentials that they show, and whose certificates they trust.
//
// Passwords protect what they are given with; an empty one is none. Functions that fail log why.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "a_ossl_streamsocket.h"

struct ssl_ctx_st;

namespace Tarnwell::a_ossl {

class StreamSocketFactory : public qavso::StreamSocketFactory {
public:
    static constexpr const char* DEFAULT_CIPHERS = "ALL:!DES:!RC4:!RC2:!EBC:!eNULL:!aNULL:!MD5";

    enum CertificateFormat { PEM, DER, PKCS7_PEM, PKCS7_DER };

    // Protocols 1 and 2 are TLS 1.2 and above. Others don't exist any more: then isValid() says no, no socket comes
    // from the factory, and nothing else may be called.
    explicit StreamSocketFactory(int protocol = 1, const char* ciphers = DEFAULT_CIPHERS);
    bool isValid() const { return d_context != nullptr; }

    std::unique_ptr<qavso::StreamSocket> allocate() override;  // not connected yet, for a client
    std::unique_ptr<StreamSocket> allocate(std::unique_ptr<qavso::StreamSocket> transport, StreamSocket::Role role);

    // At first nobody is asked for a certificate. Clients and servers then refuse a peer without one, and one that the
    // trusted certificates don't vouch for. Its name isn't checked.
    void verifyPeerCertificate(bool allowSelfSigned);
    void requirePeerCertificate();  // any will do

    // Certificate, key and what leads to a trusted certificate, in PKCS#12 form. 0; -1 without data, -2 when they have
    // another form, -3 with a wrong password, -4 when they can't be read, -5 when the key doesn't belong to the
    // certificate or one of them is missing, -6 when OpenSSL refuses to use them.
    [[nodiscard]] int useCertificateBundle(std::string_view data, const std::string& password);

    // 0 or -1.
    [[nodiscard]] int useCertificate(std::string_view data, CertificateFormat format, const std::string& password);
    [[nodiscard]] int usePrivateKey(std::string_view pemText, const std::string& password);

    // All of them. 0; -1 when there is none, -3 when the data have another form, -4 for a PKCS#7 structure that isn't
    // signed, -5 when OpenSSL refuses one.
    [[nodiscard]] int addTrustedCertificates(std::string_view data, CertificateFormat format,
                                             const std::string& password);

    // Servers name these authorities to clients that have a choice of certificates. 0, or -2 when there is none.
    [[nodiscard]] int addAcceptedCa(std::string_view pemText);

private:
    struct FreeContext {
        void operator()(ssl_ctx_st* context) const;
    };

    std::unique_ptr<ssl_ctx_st, FreeContext> d_context;
};

}  // namespace Tarnwell::a_ossl
