#include "a_ossl_streamsocketfactory.h"

#include <gtest/gtest.h>

#include "a_ossl_testcertificates.h"

namespace Tarnwell::a_ossl {
namespace {

constexpr const char* PASSWORD = TestCertificates::PASSWORD;

TEST(StreamSocketFactory, readsBundlesOfCredentials) {
    const TestCertificates& certificates = TestCertificates::shared();
    certificates.bundle("client", "chain.p12", "-inkey client.key -certfile authority.pem");
    certificates.bundle("client", "keyless.p12", "-nokeys");
    const struct {
        const char* file;
        const char* password;
        int result;
    } cases[] = {{"client.p12", PASSWORD, 0},  {"chain.p12", PASSWORD, 0},    {"client.p12", "wrong", -3},
                 {"client.p12", "", -3},       {"keyless.p12", PASSWORD, -5}, {"client.pem", "", -2},
                 {"missing.p12", PASSWORD, -1}};
    for (const auto& [file, password, result] : cases) {
        EXPECT_EQ(StreamSocketFactory().useCertificateBundle(certificates.contents(file), password), result) << file;
    }
}

TEST(StreamSocketFactory, readsCertificatesAndKeys) {
    const TestCertificates& certificates = TestCertificates::shared();
    certificates.run("ec -in client.key -aes128 -passout pass:secret -out encrypted.key");
    certificates.run("x509 -in client.pem -outform DER -out client.der");
    StreamSocketFactory factory;
    EXPECT_EQ(factory.useCertificate(certificates.contents("client.pem"), StreamSocketFactory::PEM, ""), 0);
    EXPECT_EQ(factory.useCertificate(certificates.contents("client.der"), StreamSocketFactory::DER, ""), 0);
    EXPECT_EQ(factory.useCertificate(certificates.contents("client.der"), StreamSocketFactory::PEM, ""), -1);
    EXPECT_EQ(factory.usePrivateKey(certificates.contents("client.key"), ""), 0);
    EXPECT_EQ(factory.usePrivateKey(certificates.contents("server.key"), ""), -1);  // of another certificate
    const std::string encrypted = certificates.contents("encrypted.key");
    EXPECT_EQ(factory.usePrivateKey(encrypted, PASSWORD), 0);
    EXPECT_EQ(factory.usePrivateKey(encrypted, ""), -1);  // nobody is asked on the terminal
}

TEST(StreamSocketFactory, readsTrustedCertificates) {
    const TestCertificates& certificates = TestCertificates::shared();
    certificates.run("x509 -in authority.pem -outform DER -out authority.der");
    certificates.run("crl2pkcs7 -nocrl -certfile authority.pem -out trusted.pem");
    certificates.run("crl2pkcs7 -nocrl -outform DER -out empty.p7");
    certificates.run("smime -encrypt -in authority.pem -outform DER -out encrypted.p7 authority.pem");
    using Factory = StreamSocketFactory;
    const struct {
        const char* file;
        Factory::CertificateFormat format;
        int result;
    } cases[] = {{"authority.pem", Factory::PEM, 0},     {"authority.der", Factory::DER, 0},
                 {"trusted.pem", Factory::PKCS7_PEM, 0}, {"trusted.p7", Factory::PKCS7_DER, 0},
                 {"trusted.p7", Factory::PEM, -1},       {"authority.pem", Factory::PKCS7_DER, -3},
                 {"empty.p7", Factory::PKCS7_DER, -4},   {"encrypted.p7", Factory::PKCS7_DER, -4}};
    StreamSocketFactory factory;  // takes the same certificate more than once
    for (const auto& [file, format, result] : cases) {
        EXPECT_EQ(factory.addTrustedCertificates(certificates.contents(file), format, ""), result) << file;
    }
    EXPECT_EQ(factory.addAcceptedCa(certificates.contents("authority.pem")), 0);
    EXPECT_EQ(factory.addAcceptedCa(certificates.contents("trusted.p7")), -2);
}

TEST(StreamSocketFactory, hasNoSocketsForProtocolsThatAreGone) {
    for (const int protocol : {0, 3}) {
        StreamSocketFactory factory(protocol);
        EXPECT_FALSE(factory.isValid());
        EXPECT_EQ(factory.allocate(), nullptr);
    }
    EXPECT_NE(StreamSocketFactory(2).allocate(), nullptr);
}

}  // namespace
}  // namespace Tarnwell::a_ossl
