// Two ends of a connection in one process, for tests.
#pragma once

#include <gtest/gtest.h>

#include "a_ossl_sslstreamsocketfactory.h"
#include "a_ossl_testcertificates.h"
#include "qavso_inetstreamsocket.h"

namespace Tarnwell::a_ossl {

// Shows the certificate of that name, and trusts the authority.
inline SslStreamSocketFactoryConfig testConfig(const std::string& name) {
    const TestCertificates& certificates = TestCertificates::shared();
    SslStreamSocketFactoryConfig config;
    config.certificateBundleFile = certificates.path(name + ".p12");
    config.certificateBundlePassword = TestCertificates::PASSWORD;
    config.trustedCertificatesFile = certificates.path("trusted.p7");
    config.trustedCertificatesType = StreamSocketFactory::PKCS7_DER;
    return config;
}

struct TestConnection {
    TestConnection() {
        int handles[2];
        EXPECT_EQ(qavso::SocketImpUtil::socketPair(handles, SOCK_STREAM), 0);
        client = std::make_unique<qavso::InetStreamSocket>(handles[0]);
        server = std::make_unique<qavso::InetStreamSocket>(handles[1]);
    }

    std::unique_ptr<qavso::StreamSocket> client, server;
};

inline void writeAll(qavso::StreamSocket* socket, std::string_view text) {
    while (!text.empty()) {
        const int length = socket->write(text.data(), text.size());
        ASSERT_GT(length, 0);
        text.remove_prefix(length);
    }
}

// Fewer bytes when the peer ends before.
inline std::string readAll(qavso::StreamSocket* socket, size_t length) {
    std::string text(length, '\0');
    size_t received = 0;
    while (received < length) {
        const int count = socket->read(text.data() + received, length - received);
        if (count <= 0) break;
        received += count;
    }
    text.resize(received);
    return text;
}

}  // namespace Tarnwell::a_ossl
