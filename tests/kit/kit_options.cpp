#include "kit_options.h"

#include "a_ossl_testconnection.h"

namespace Tarnwell::kit {

Options::Options(int port, Road road) {
    setServer(port, 0);
    zrkapi_SessionOptions_setConnectTimeout(d_options, 60'000);
    if (road != TLS) return;
    const auto files = credentials("client");
    zrkapi_TlsOptions* const tls =
        zrkapi_TlsOptions_createFromFiles(files[0].c_str(), files[1].c_str(), files[2].c_str());
    zrkapi_SessionOptions_setTlsOptions(d_options, tls);
    zrkapi_TlsOptions_destroy(tls);
}

Options& Options::setServer(int port, int index) {
    EXPECT_EQ(zrkapi_SessionOptions_setServerAddress(d_options, "127.0.0.1", static_cast<unsigned short>(port), index),
              0);
    return *this;
}

Options& Options::reconnecting() {
    zrkapi_SessionOptions_setAutoRestartOnDisconnection(d_options, 1);
    return *this;
}

network::Settings serverSettings(Road road) {
    network::Settings settings;
    if (road == TLS) settings.tls = a_ossl::testConfig("server");
    return settings;
}

std::vector<std::string> credentials(const std::string& owner) {
    const auto& certificates = a_ossl::TestCertificates::shared();
    return {certificates.path(owner + ".p12"), a_ossl::TestCertificates::PASSWORD, certificates.path("trusted.p7")};
}

std::vector<std::string> exampleCredentials() {
    const std::vector<std::string> files = credentials("client");
    setenv("KEY_PASSWORD", files[1].c_str(), 1);
    return {files[0], files[2]};
}

}  // namespace Tarnwell::kit
