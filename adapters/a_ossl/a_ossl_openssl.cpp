#include "a_ossl_openssl.h"

#include <system_error>

#include "qutl_log.h"

namespace Tarnwell::a_ossl {
namespace {

template <class Print>
std::string printed(Print print) {
    const OwnedBio memory(BIO_new(BIO_s_mem()));
    if (!memory || print(memory.get()) != 1) return {};
    char* text = nullptr;
    const long length = BIO_get_mem_data(memory.get(), &text);
    return {text, static_cast<size_t>(length)};
}

std::string takeErrors(const char* before, const char* behind) {
    std::string entries;
    while (const unsigned long error = ERR_get_error()) {
        char description[128];
        ERR_error_string_n(error, description, sizeof description);
        entries.append(before).append(description).append(behind);
    }
    return entries.empty() ? entries : "SSL error queue: " + entries;
}

}  // namespace

std::string pemOf(X509* certificate) {
    return printed([=](BIO* memory) { return PEM_write_bio_X509(memory, certificate); });
}

std::string describe(X509* certificate) {
    constexpr unsigned long omitted = X509_FLAG_NO_HEADER | X509_FLAG_NO_SIGNAME | X509_FLAG_NO_PUBKEY |
                                      X509_FLAG_NO_EXTENSIONS | X509_FLAG_NO_SIGDUMP | X509_FLAG_NO_AUX;
    constexpr unsigned long nameForm =
        XN_FLAG_SEP_COMMA_PLUS | ASN1_STRFLGS_ESC_CTRL;  // names are the peer's own words
    return printed([=](BIO* memory) { return X509_print_ex(memory, certificate, nameForm, omitted); });
}

std::string errnoText(int systemError) { return systemError == 0 ? "" : std::generic_category().message(systemError); }

std::string takeErrors() { return takeErrors("[", "] "); }

void logErrors() {
    ZRK_LOG_CATEGORY("A_OSSL.SOCKET");
    const std::string errors = takeErrors("[ ", " ]");
    if (!errors.empty()) ZRK_LOG(INFO) << errors;
}

}  // namespace Tarnwell::a_ossl
