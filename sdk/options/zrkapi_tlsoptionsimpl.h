// How connections use TLS. Plain data: session options take a copy.
#pragma once

#include <zrkapi.h>

#include <ostream>
#include <string>

// The credentials and the trusted certificates are given either as names of files or as data.
struct zrkapi_TlsOptions {
    int tlsHandshakeTimeoutMs = 10'000;
    int crlFetchTimeoutMs = 20'000;
    std::string clientCredentialsFilename;
    std::string clientCredentialsRawData;
    std::string clientCredentialsPassword;
    std::string trustedCertificatesFilename;
    std::string trustedCertificatesRawData;

    // Shows how long the data are, and neither them nor the password.
    void print(std::ostream& stream, int level = 0, int spacesPerLevel = -1) const;
};

namespace Tarnwell {

using TlsOptionsImpl = zrkapi_TlsOptions;

}  // namespace Tarnwell
