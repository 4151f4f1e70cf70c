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
    return exported([&] {
        TlsOptionsImpl options;
        options.clientCredentialsFilename = textOrEmpty(credentialsFile);
        options.clientCredentialsPassword = textOrEmpty(credentialsPassword);
        options.trustedCertificatesFilename = textOrEmpty(trustedCertificatesFile);
        return new TlsOptionsImpl(std::move(options));
    });
}

zrkapi_TlsOptions* zrkapi_TlsOptions_createFromBlobs(const char* credentials, int credentialsLength,
                                                     const char* credentialsPassword, const char* trustedCertificates,
                                                     int trustedCertificatesLength) {
    return exported([&] {
        TlsOptionsImpl options;
        options.clientCredentialsRawData = textOrEmpty(credentials, credentialsLength);
        options.clientCredentialsPassword = textOrEmpty(credentialsPassword);
        options.trustedCertificatesRawData = textOrEmpty(trustedCertificates, trustedCertificatesLength);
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
