#include "a_ossl_openssl.h"

namespace Tarnwell::a_ossl {

std::string contentsOf(BIO* memory) {
    char* text = nullptr;
    const long length = BIO_get_mem_data(memory, &text);
    return {text, static_cast<size_t>(length)};
}

std::string takeErrors() {
    std::string text;
    while (const unsigned long error = ERR_get_error()) {
        char description[256];
        ERR_error_string_n(error, description, sizeof description);
        text += text.empty() ? " SSL error queue: [" : " [";
        text += description;
        text += ']';
    }
    return text;
}

}  // namespace Tarnwell::a_ossl
