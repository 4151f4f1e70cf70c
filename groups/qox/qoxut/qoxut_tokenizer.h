// Splits a text at delimiters:
//
//     for (Tokenizer tokenizer("3.13.1", "."); tokenizer.isValid(); tokenizer.advance()) use(tokenizer.token());
//
// A run of soft delimiters is one separator. Each hard delimiter separates, also an empty token; soft ones around it
// belong to it. What is read are parts of the text, which must stay; a NUL ends it.
#pragma once

#include <array>
#include <string_view>

#include "qoxut_stringref.h"

namespace Tarnwell::qoxut {

class Tokenizer {
public:
    Tokenizer(StringRef text, StringRef softDelimiters, StringRef hardDelimiters = {});

    void reset(StringRef text);
    void advance();
    bool isValid() const { return d_isValid; }  // there is a token

    std::string_view token() const { return d_token; }
    std::string_view previousDelimiter() const { return d_previousDelimiter; }
    std::string_view trailingDelimiter() const { return d_trailingDelimiter; }

    bool hasPreviousSoft() const { return contains(d_previousDelimiter, SOFT); }
    bool hasPreviousHard() const { return contains(d_previousDelimiter, HARD); }
    bool hasTrailingSoft() const { return contains(d_trailingDelimiter, SOFT); }
    bool hasTrailingHard() const { return contains(d_trailingDelimiter, HARD); }

private:
    enum Kind : char { TOKEN, SOFT, HARD };

    Kind kindOf(char character) const { return d_kinds[static_cast<unsigned char>(character)]; }
    bool contains(std::string_view delimiter, Kind kind) const;
    std::string_view take(Kind kind, size_t maximum = std::string_view::npos);

    std::array<Kind, 256> d_kinds{};
    std::string_view d_rest, d_token, d_previousDelimiter, d_trailingDelimiter;
    bool d_isValid = false;
};

using StringRefTokenizer = Tokenizer;  // no tokenizer copies: its tokens are references

}  // namespace Tarnwell::qoxut
