#include "a_ossl_openssl.h"

#include <gmock/gmock.h>

#include "a_ossl_testcertificates.h"

namespace Tarnwell::a_ossl {
namespace {

TEST(OpenSsl, describesCertificatesWithoutTheControlCharactersOfTheirNames) {
    const TestCertificates& certificates = TestCertificates::shared();
    certificates.run("req -x509 -key client.key -subj '/CN=a\nWARN \x1b[2J/O=b' -out forged.pem");
    const std::string pem = certificates.contents("forged.pem");
    const OwnedBio memory(BIO_new_mem_buf(pem.data(), int(pem.size())));
    const OwnedCertificate certificate(PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr));
    ASSERT_TRUE(certificate);
    EXPECT_THAT(describe(certificate.get()), testing::HasSubstr("Subject: CN=a\\0AWARN \\1B[2J,O=b\n"));
}

}  // namespace
}  // namespace Tarnwell::a_ossl
