// What the components of this package share of OpenSSL. No other package includes this header.
#pragma once

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

#include <memory>
#include <string>

namespace Tarnwell::a_ossl {

template <auto FREE>
struct Deleter {
    template <class Object>
    void operator()(Object* object) const {
        FREE(object);
    }
};

using OwnedBio = std::unique_ptr<BIO, Deleter<BIO_free>>;
using OwnedCertificate = std::unique_ptr<X509, Deleter<X509_free>>;
using OwnedKey = std::unique_ptr<EVP_PKEY, Deleter<EVP_PKEY_free>>;

// Both are empty when OpenSSL fails.
std::string pemOf(X509* certificate);
std::string describe(X509* certificate);  // version, serial number, issuer, validity and subject, in several lines

std::string errnoText(int systemError);  // empty for 0

// These take all errors that OpenSSL has noted on this thread. The queue is the application's, too: whoever may have
// caused one leaves none.
std::string takeErrors();  // "SSL error queue: [...] [...] ", or nothing
void logErrors();

}  // namespace Tarnwell::a_ossl
