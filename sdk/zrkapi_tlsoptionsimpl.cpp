#include "zrkapi_tlsoptionsimpl.h"

#include <utility>

#include "qorim_printer.h"
#include "zrkapi_export.h"

using namespace Tarnwell;

void zrkapi_TlsOptions::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("tlsHandshakeTimeoutMs", tlsHandshakeTimeoutMs);
    printer.printAttribute("crlFetchTimeoutMs", crlFetchTimeoutMs);
    printer.printAttribute("clientCredentialsFilename", clientCredentialsFilename);
    printer.printAttribute("trustedCertificatesFilename", trustedCertificatesFilename);
    printer.printAttribute("clientCredentialsRawData", clientCredentialsRawData.size());
    printer.printAttribute("trustedCertificatesRawData", trustedCertificatesRawData.size());
    printer.end();
}

zrkapi_TlsOptions* zrkapi_TlsOptions_create() {
    return exported([] { return new zrkapi_TlsOptions; });
}

zrkapi_TlsOptions* zrkapi_TlsOptions_createFromFiles(const char* credentialsFile, const char* credentialsPassword,
                                                     const char* trustedCertificatesFile) {
    if (nonNull({{credentialsFile, "Null client credentials file name"},
                 {credentialsPassword, "Null client credentials password"},
                 {trustedCertificatesFile, "Null trusted certificates file name"}})) {
        return nullptr;
    }
    return exported([&] {
        TlsOptionsImpl options;
        options.clientCredentialsFilename = credentialsFile;
        options.clientCredentialsPassword = credentialsPassword;
        options.trustedCertificatesFilename = trustedCertificatesFile;
        return new TlsOptionsImpl(std::move(options));
    });
}

zrkapi_TlsOptions* zrkapi_TlsOptions_createFromBlobs(const char* credentials, int credentialsLength,
                                                     const char* credentialsPassword, const char* trustedCertificates,
                                                     int trustedCertificatesLength) {
    if (nonNull({{credentials, "Null client credentials"},
                 {credentialsPassword, "Null client credentials password"},
                 {trustedCertificates, "Null trusted certificates"}})) {
        return nullptr;
    }
    if (credentialsLength < 0 || trustedCertificatesLength < 0) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Negative length"), nullptr;
    }
    return exported([&] {
        TlsOptionsImpl options;
        options.clientCredentialsRawData.assign(credentials, credentialsLength);
        options.clientCredentialsPassword = credentialsPassword;
        options.trustedCertificatesRawData.assign(trustedCertificates, trustedCertificatesLength);
        return new TlsOptionsImpl(std::move(options));
    });
}

zrkapi_TlsOptions* zrkapi_TlsOptions_duplicate(const zrkapi_TlsOptions* options) {
    if (nonNull({{options, "Null TlsOptions"}})) return nullptr;
    return exported([&] { return new zrkapi_TlsOptions(*options); });
}

void zrkapi_TlsOptions_copy(zrkapi_TlsOptions* destination, const zrkapi_TlsOptions* source) {
    if (nonNull({{destination, "Null TlsOptions"}, {source, "Null TlsOptions"}})) return;
    exported([&] { *destination = zrkapi_TlsOptions(*source); });
}

void zrkapi_TlsOptions_destroy(zrkapi_TlsOptions* options) { delete options; }

void zrkapi_TlsOptions_setTlsHandshakeTimeoutMs(zrkapi_TlsOptions* options, int ms) {
    if (nonNull({{options, "Null TlsOptions"}})) return;
    options->tlsHandshakeTimeoutMs = ms > 0 ? ms : TlsOptionsImpl().tlsHandshakeTimeoutMs;
}

void zrkapi_TlsOptions_setCrlFetchTimeoutMs(zrkapi_TlsOptions* options, int ms) {
    if (nonNull({{options, "Null TlsOptions"}})) return;
    options->crlFetchTimeoutMs = ms > 0 ? ms : TlsOptionsImpl().crlFetchTimeoutMs;
}
