#include "zrkapi_tlsoptionsimpl.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Tarnwell;

TEST(TlsOptions, keepEveryByteAndShowNone) {
    zrkapi_TlsOptions* const options = zrkapi_TlsOptions_createFromBlobs("a\0b", 3, "secret", "\0", 1);
    EXPECT_EQ(options->clientCredentialsRawData, std::string("a\0b", 3));
    std::ostringstream text;
    options->print(text);
    EXPECT_EQ(text.str(),
              "[ tlsHandshakeTimeoutMs = 10000 crlFetchTimeoutMs = 20000 clientCredentialsFilename = \"\""
              " trustedCertificatesFilename = \"\" clientCredentialsRawData = 3 trustedCertificatesRawData = 1 ]");
    zrkapi_TlsOptions_destroy(options);
}

// No options at all would let a program that doesn't look go on without TLS. Empty ones make its session fail to start.
TEST(TlsOptions, takeWhatIsLeftOutAsEmpty) {
    for (zrkapi_TlsOptions* const options : {zrkapi_TlsOptions_createFromBlobs("a", -1, nullptr, nullptr, 1),
                                             zrkapi_TlsOptions_createFromFiles(nullptr, nullptr, nullptr)}) {
        ASSERT_NE(options, nullptr);
        EXPECT_EQ(options->clientCredentialsFilename + options->clientCredentialsRawData +
                      options->clientCredentialsPassword + options->trustedCertificatesFilename +
                      options->trustedCertificatesRawData,
                  "");
        zrkapi_TlsOptions_destroy(options);
    }
}

TEST(TlsOptions, areCopiedWhole) {
    zrkapi_TlsOptions* const source = zrkapi_TlsOptions_createFromBlobs("client", 6, "secret", "trust", 5);
    zrkapi_TlsOptions_setTlsHandshakeTimeoutMs(source, 7);
    zrkapi_TlsOptions* const copies[] = {zrkapi_TlsOptions_duplicate(source), zrkapi_TlsOptions_create()};
    zrkapi_TlsOptions_copy(copies[1], source);
    zrkapi_TlsOptions_destroy(source);
    for (zrkapi_TlsOptions* const copy : copies) {
        zrkapi_TlsOptions_copy(copy, copy);
        EXPECT_EQ(copy->clientCredentialsRawData, "client");
        EXPECT_EQ(copy->clientCredentialsPassword, "secret");
        EXPECT_EQ(copy->trustedCertificatesRawData, "trust");
        EXPECT_EQ(copy->tlsHandshakeTimeoutMs, 7);
        zrkapi_TlsOptions_destroy(copy);
    }
    EXPECT_EQ(zrkapi_TlsOptions_duplicate(nullptr), nullptr);
}

TEST(TlsOptions, goBackToTheirDefaultTimeouts) {
    TlsOptionsImpl options;
    zrkapi_TlsOptions_setTlsHandshakeTimeoutMs(&options, 1);
    zrkapi_TlsOptions_setCrlFetchTimeoutMs(&options, 2);
    EXPECT_EQ(options.tlsHandshakeTimeoutMs, 1);
    EXPECT_EQ(options.crlFetchTimeoutMs, 2);
    zrkapi_TlsOptions_setTlsHandshakeTimeoutMs(&options, -5);
    zrkapi_TlsOptions_setCrlFetchTimeoutMs(&options, 0);
    EXPECT_EQ(options.tlsHandshakeTimeoutMs, 10'000);
    EXPECT_EQ(options.crlFetchTimeoutMs, 20'000);
}
