#include "apiu_namevalueformat.h"

#include <charconv>

#include "qoxut_tokenizer.h"

namespace Tarnwell::apiu {
namespace {

constexpr char ESCAPE = '?';

void appendEscaped(std::string* result, std::string_view text, std::string_view escaped) {
    constexpr std::string_view DIGITS = "0123456789ABCDEF";
    for (const char character : text) {
        if (escaped.find(character) == escaped.npos) {
            *result += character;
        } else {
            *result += {ESCAPE, DIGITS[character >> 4], DIGITS[character & 15]};
        }
    }
}

// The sequences of other characters stay: they may be those of a format inside this one.
std::string unescape(std::string_view text, std::string_view escaped) {
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        unsigned char code = 0;
        const bool isSequence = text[i] == ESCAPE && text.size() - i > 2 &&
                                std::from_chars(&text[i + 1], &text[i + 1] + 2, code, 16).ptr == &text[i + 1] + 2 &&
                                escaped.find(char(code)) != escaped.npos;
        result += isSequence ? char(code) : text[i];
        if (isSequence) i += 2;
    }
    return result;
}

}  // namespace

std::string NameValueFormat::encode(const NameValuePairs& pairs) const {
    std::string text;
    for (const auto& [name, value] : pairs) {
        if (!text.empty()) text += pairSeparator;
        appendEscaped(&text, name, escapedInNames);
        text += nameSeparator;
        appendEscaped(&text, value, escapedInValues);
    }
    return text;
}

int NameValueFormat::parse(NameValuePairs* pairs, std::string* error, std::string_view text) const {
    NameValuePairs found;
    const auto refuse = [&](int status, const char* reason) {
        *error = reason + std::to_string(found.size() + 1);
        return status;
    };
    for (qoxut::Tokenizer pair(text, std::string_view(&pairSeparator, 1)); pair.isValid(); pair.advance()) {
        qoxut::Tokenizer piece(pair.token(), std::string_view(&nameSeparator, 1));
        if (!piece.isValid()) return refuse(-1, "Failed to parse name-value at pair number ");
        const std::string_view name = piece.token();
        piece.advance();
        if (!piece.isValid()) return refuse(-2, "Failed to parse name-value at pair number ");
        if (piece.hasTrailingSoft()) return refuse(-3, "Extra separator at the end for pair number ");
        found.emplace_back(unescape(name, escapedInNames), unescape(piece.token(), escapedInValues));
    }
    pairs->insert(pairs->end(), found.begin(), found.end());
    return 0;
}

}  // namespace Tarnwell::apiu
