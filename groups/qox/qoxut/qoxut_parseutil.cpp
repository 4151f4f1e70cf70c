#include "qoxut_parseutil.h"

#include <algorithm>
#include <charconv>

#include "qenb_stringutil.h"

namespace Tarnwell::qoxut {

int ParseUtil::skipWhiteSpace(std::string_view* text) {
    while (true) {
        *text = qenb::StringUtil::ltrim(*text);
        if (text->starts_with("//")) {
            text->remove_prefix(std::min(text->find('\n'), text->size()));
        } else if (text->starts_with("/*")) {
            const size_t end = text->find("*/", 2);
            text->remove_prefix(end == text->npos ? text->size() : end + 2);
            if (end == text->npos) return 1;
        } else {
            return 0;
        }
    }
}

int ParseUtil::parseInt(std::string_view* text, int* value, int radix) {
    if (text->starts_with("+-")) return 1;
    const char* const start = text->data() + text->starts_with('+');  // which from_chars doesn't know
    const char* const end = text->data() + text->size();
    const auto [next, error] = std::from_chars(start, end, *value, radix);
    if (error != std::errc()) return 1;
    text->remove_prefix(next - text->data());
    return 0;
}

}  // namespace Tarnwell::qoxut
