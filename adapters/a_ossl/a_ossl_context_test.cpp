#include "a_ossl_context.h"

#include <gmock/gmock.h>

#include "a_ossl_openssl.h"
#include "a_ossl_testcertificates.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell::a_ossl {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

constexpr const char* PASSWORD = TestCertificates::PASSWORD;

class Contexts : public qutl::LoggerManagerTest {
protected:
    Contexts() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::INFO, 0, 0); }
    ~Contexts() override { EXPECT_EQ(ERR_peek_error(), 0u); }

    std::string takeLog() {
        EXPECT_EQ(ERR_peek_error(), 0u);
        std::string text;
        for (const std::string& line : observer->takeLines()) text += line + '\n';
        return text;
    }

    const TestCertificates& d_certificates = TestCertificates::shared();
};

TEST_F(Contexts, readBundlesOfCredentials) {
    d_certificates.bundle("client", "chain.p12", "-inkey client.key -certfile authority.pem");
    d_certificates.bundle("client", "keyless.p12", "-nokeys");
    d_certificates.bundle("client", "old.p12", TestCertificates::AS_OLDER_TOOLS);
    d_certificates.run("pkcs12 -export -in client.pem -inkey client.key -passout pass: -out open.p12");
    const struct {
        const char* file;
        const char* password;
        int result;
        std::string reason;
    } cases[] = {{"client.p12", PASSWORD, 0, ""},
                 {"chain.p12", PASSWORD, 0, ""},
                 {"old.p12", PASSWORD, 0, ""},
                 {"open.p12", "", 0, ""},
                 {"client.p12", "wrong", -3, "PKCS12_verify_mac failed, incorrect password or corrupted bundle?"},
                 {"old.p12", "", -3, "PKCS12_verify_mac failed"},
                 {"keyless.p12", PASSWORD, -5, "X509_check_private_key failed"},
                 {"client.pem", "", -2, "d2i_PKCS12_bio failed\nERROR SSL_ERROR "}};
    for (const auto& [file, password, result, reason] : cases) {
        SCOPED_TRACE(file);
        for (const bool isFile : {false, true}) {
            EXPECT_EQ(isFile ? Context().useCertificateBundleFile(d_certificates.path(file), password)
                             : Context().useCertificateBundle(d_certificates.contents(file), password),
                      result);
            const std::string log = takeLog();
            EXPECT_EQ(log.empty(), result == 0);
            if (result == 0) continue;
            EXPECT_THAT(log, StartsWith("ERROR useCertificateBundleImpl " + reason));
            EXPECT_EQ(testing::Value(log, HasSubstr("Failed to use cert bundle " + d_certificates.path(file))), isFile);
        }
    }
    EXPECT_EQ(Context().useCertificateBundle({}, PASSWORD), -1);
    EXPECT_EQ(Context().useCertificateBundleFile("missing.p12", PASSWORD), -1);
    EXPECT_EQ(takeLog(), "ERROR SSL_ERROR Failed to open file 'missing.p12', errno = 2: No such file or directory. \n");
}

TEST_F(Contexts, readCertificatesAndKeys) {
    d_certificates.run("ec -in client.key -aes128 -passout pass:secret -out encrypted.key");
    d_certificates.run("x509 -in client.pem -outform DER -out client.der");
    Context context;
    EXPECT_EQ(context.useCertificate(d_certificates.contents("client.pem"), Context::PEM, ""), 0);
    EXPECT_EQ(context.useCertificate(d_certificates.contents("client.der"), Context::DER, ""), 0);
    EXPECT_EQ(context.useCertificate(d_certificates.contents("client.der"), Context::PEM, ""), -1);
    EXPECT_EQ(context.usePrivateKey(d_certificates.contents("client.key"), ""), 0);
    EXPECT_EQ(context.usePrivateKey(d_certificates.contents("server.key"), ""), -1);  // of another certificate
    const std::string encrypted = d_certificates.contents("encrypted.key");
    EXPECT_EQ(context.usePrivateKey(encrypted, PASSWORD), 0);
    EXPECT_EQ(context.usePrivateKey(encrypted, ""), -1);  // nobody is asked on the terminal
}

TEST_F(Contexts, readTrustedCertificates) {
    d_certificates.run("x509 -in authority.pem -outform DER -out authority.der");
    d_certificates.run("crl2pkcs7 -nocrl -certfile authority.pem -out trusted.pem");
    d_certificates.run("crl2pkcs7 -nocrl -outform DER -out empty.p7");
    d_certificates.run("smime -encrypt -in authority.pem -outform DER -out encrypted.p7 authority.pem");
    const struct {
        const char* file;
        Context::CertificateFormat format;
        int result;
    } cases[] = {{"authority.pem", Context::PEM, 0},
                 {"authority.der", Context::DER, 0},
                 {"trusted.pem", Context::PKCS7_PEM, 0},
                 {"trusted.p7", Context::PKCS7_DER, 0},
                 {"trusted.p7", Context::PEM, -1},
                 {"authority.pem", Context::PKCS7_DER, -3},
                 {"empty.p7", Context::PKCS7_DER, -4},
                 {"encrypted.p7", Context::PKCS7_DER, -4},
                 {"authority.der", Context::X509_DER, 0},
                 {"authority.pem", Context::DER, -3},
                 {"authority.pem", Context::CertificateFormat(4), -2}};
    Context context;  // takes the same certificate more than once
    for (const auto& [file, format, result] : cases) {
        EXPECT_EQ(context.addTrustedCertificates(d_certificates.contents(file), format, ""), result) << file;
        EXPECT_EQ(takeLog().starts_with("ERROR "), result != 0);
        EXPECT_EQ(context.addTrustedCertificatesFile(d_certificates.path(file), format, ""), result) << file;
        EXPECT_EQ(takeLog().starts_with("ERROR "), result != 0);
    }
    const std::string authority = d_certificates.path("authority.pem");
    EXPECT_EQ(context.addTrustedCertificatesFile(authority, Context::PKCS7_DER, ""), -3);
    EXPECT_THAT(takeLog(), StartsWith("ERROR SSL_ERROR Failed to use trusted certificates from '" + authority +
                                      "', expected form: PKCS#7 DER\nINFO A_OSSL.SOCKET SSL error queue: [ "));
    const std::string_view signedWithoutContent = "\x30\x0b\x06\x09\x2a\x86\x48\x86\xf7\x0d\x01\x07\x02";
    EXPECT_EQ(context.addTrustedCertificates(signedWithoutContent, Context::PKCS7_DER, ""), -4);
    EXPECT_EQ(context.addAcceptedCa(d_certificates.contents("authority.pem")), 0);
    EXPECT_EQ(context.addAcceptedCa(d_certificates.contents("trusted.p7")), -2);
}

TEST_F(Contexts, takeFurtherCertificatesAndParameters) {
    d_certificates.run("genpkey -genparam -algorithm DH -pkeyopt group:ffdhe2048 -out dh.pem");
    const std::string authority = d_certificates.path("authority.pem");
    Context context;
    EXPECT_EQ(context.addExtraChainCertificateFile(authority, Context::X509_PEM, ""), 0);
    EXPECT_EQ(context.addExtraChainCertificateFile(authority, Context::PKCS7_PEM, ""), -2);
    EXPECT_EQ(context.addExtraChainCertificateFile(authority, Context::DER, ""), -3);
    EXPECT_THAT(takeLog(), StartsWith("INFO A_OSSL.SOCKET SSL error queue: [ "));
    EXPECT_EQ(context.setTmpDh(d_certificates.contents("dh.pem")), 0);
    EXPECT_EQ(context.setTmpDh(d_certificates.contents("authority.pem")), -1);
    EXPECT_EQ(context.addAcceptedCaFile(authority, Context::PEM), 0);
    EXPECT_EQ(context.addAcceptedCaFile(authority, Context::DER), -1);
    EXPECT_EQ(context.loadVerifyLocations(authority.c_str(), nullptr), 1);
    takeLog();
    EXPECT_EQ(context.loadVerifyLocations("missing", nullptr), 0);
    EXPECT_THAT(takeLog(),
                StartsWith("ERROR SSL_ERROR SSL (loadVerifyLocations)  filename = missing. path =  return= 0"));
    EXPECT_EQ(context.usePrivateKeyFile("/", Context::PEM, ""), -1);
    EXPECT_EQ(takeLog(), "ERROR SSL_ERROR Failed to use private key from '/', errno = 21: Is a directory. \n");
    EXPECT_EQ(context.usePrivateKeyFile("/", Context::DER, ""), -1);
    EXPECT_EQ(takeLog(), "");
}

TEST_F(Contexts, failInEverythingWithoutAProtocol) {
    Context context(3);
    EXPECT_EQ(takeLog(), "ERROR A_OSSL.SOCKET Invalid protocol 3\n");
    EXPECT_FALSE(context.setVerifyCallback(nullptr, false));
    context.requirePeerCertificate();
    EXPECT_EQ(context.useCertificateBundleFile(d_certificates.path("client.p12"), PASSWORD), -1);
    EXPECT_EQ(context.useCertificateFile(d_certificates.path("client.pem"), Context::PEM, ""), -1);
    EXPECT_EQ(context.addTrustedCertificatesFile(d_certificates.path("client.pem"), Context::PEM, ""), -1);
}

TEST_F(Contexts, nameOldCiphers) {
    std::string ciphers;
    EXPECT_TRUE(Context::appendCipher(&ciphers, 0));
    for (const int index : {-1, 10, 15, 27, 30}) EXPECT_FALSE(Context::appendCipher(&ciphers, index));
    EXPECT_TRUE(Context::excludeCipher(&ciphers, 26));
    EXPECT_EQ(ciphers, "NULL-MD5:-ADH-DES-CBC3-SHA");
}

}  // namespace
}  // namespace Tarnwell::a_ossl
