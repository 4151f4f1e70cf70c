/*
 * Cuts tokens off the front of d_rest by means of a table that gives each byte its kind. Once a
 * token is found, d_rest starts behind its trailing delimiter, which the next advance passes on as
 * the previous one. The views point into the caller's text.
 */
#include "qoxut_tokenizer.h"

#include <algorithm>
#include <utility>

namespace Tarnwell::qoxut {

Tokenizer::Tokenizer(StringRef text, StringRef softDelimiters, StringRef hardDelimiters) {
    for (const char character : softDelimiters) d_kinds[static_cast<unsigned char>(character)] = SOFT;
    // Hard delimiters come second, so a character in both sets is hard.
    for (const char character : hardDelimiters) d_kinds[static_cast<unsigned char>(character)] = HARD;
    reset(text);
}

void Tokenizer::reset(StringRef text) {
    d_rest = text.substr(0, text.find('\0'));
    d_token = {};
    // Leading soft delimiters are held as trailing ones, since advance moves them to
    // d_previousDelimiter.
    d_trailingDelimiter = take(SOFT);
    advance();
    if (!d_isValid) d_previousDelimiter = std::exchange(d_trailingDelimiter, {});
}

void Tokenizer::advance() {
    d_isValid = !d_rest.empty();
    if (!d_isValid) return;
    d_previousDelimiter = d_trailingDelimiter;
    d_token = take(TOKEN);
    const char* const start = d_rest.data();
    take(SOFT);
    take(HARD, 1);
    take(SOFT);
    d_trailingDelimiter = {start, size_t(d_rest.data() - start)};
}

bool Tokenizer::contains(std::string_view delimiter, Kind kind) const {
    return std::any_of(delimiter.begin(), delimiter.end(), [&](char character) { return kindOf(character) == kind; });
}

std::string_view Tokenizer::take(Kind kind, size_t maximum) {
    size_t count = 0;
    while (count < d_rest.size() && count < maximum && kindOf(d_rest[count]) == kind) ++count;
    const std::string_view taken = d_rest.substr(0, count);
    d_rest.remove_prefix(count);
    return taken;
}

}  // namespace Tarnwell::qoxut
