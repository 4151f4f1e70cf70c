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

std::string contentsOf(BIO* memory);

// All errors that OpenSSL has noted on this thread, as " SSL error queue: [...] [...]"; none are left.
std::string takeErrors();

}  // namespace Tarnwell::a_ossl
