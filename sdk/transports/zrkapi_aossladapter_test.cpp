#include "zrkapi_aossladapter.h"

#include "a_ossl_testcertificates.h"
#include "apicm_nosslnegotiator.h"
#include "qutl_loggingadmin.h"
#include "qutl_testobserver.h"

namespace Tarnwell {
namespace {

using a_ossl::TestCertificates;

class AosslAdapters : public qutl::LoggerManagerTest {
protected:
    AosslAdapters() { qutl::LoggingAdmin::setDefaultThresholdLevels(0, qutl::Severity::WARN, 0, 0); }

    // The result, and the last record.
    std::pair<int, std::string> start(const std::optional<TlsOptionsImpl>& options) {
        AosslAdapter adapter(options, {&d_eventManager, nullptr}, 7);
        const bool isPlain = dynamic_cast<apicm::NoSslNegotiatorFactory*>(adapter.negotiatorFactory());
        EXPECT_EQ(isPlain, !options);
        const int rc = adapter.start();
        const std::vector<std::string> lines = observer->takeLines();
        return {rc, lines.empty() ? "" : lines.back()};
    }

    static TlsOptionsImpl options(bool fromFiles) {
        const TestCertificates& certificates = TestCertificates::shared();
        TlsOptionsImpl result;
        result.clientCredentialsPassword = TestCertificates::PASSWORD;
        if (fromFiles) {
            result.clientCredentialsFilename = certificates.path("client.p12");
            result.trustedCertificatesFilename = certificates.path("trusted.p7");
        } else {
            result.clientCredentialsRawData = certificates.contents("client.p12");
            result.trustedCertificatesRawData = certificates.contents("trusted.p7");
        }
        return result;
    }

    qavmt::TcpTimerEventManager d_eventManager;
};

TEST_F(AosslAdapters, takeCredentialsFromFilesAndFromMemory) {
    EXPECT_EQ(start(std::nullopt).first, 0);
    EXPECT_EQ(start(options(true)).first, 0);
    EXPECT_EQ(start(options(false)).first, 0);
}

TEST_F(AosslAdapters, neverStartWithoutGoodCredentials) {
    const std::string prefix =
        "WARN zrkapi.session.transporttcp.apicmadapter.aossladapter.{7} Failed to start SslStreamSocketFactory, "
        "reason: failed to ";
    using Result = std::pair<int, std::string>;
    EXPECT_EQ(start(TlsOptionsImpl()), Result(-1, prefix + "use certificate[File]"));
    for (const bool fromFiles : {true, false}) {
        TlsOptionsImpl changed = options(fromFiles);
        changed.clientCredentialsPassword = "wrong";
        EXPECT_EQ(start(changed),
                  Result(-1, prefix + "use CertificateBundleFile, or load CA cert file as a verify location"));

        changed = options(fromFiles);
        changed.trustedCertificatesFilename.clear();
        changed.trustedCertificatesRawData.clear();
        EXPECT_EQ(start(changed), Result(-1, prefix + "use certificate[File]"));

        changed = options(fromFiles);
        (fromFiles ? changed.trustedCertificatesFilename : changed.trustedCertificatesRawData) = "damaged";
        EXPECT_EQ(start(changed).first, -1);
    }
}

}  // namespace
}  // namespace Tarnwell
