// Categories of ASCII characters, whatever the locale.
#pragma once

#include <ostream>
#include <string_view>

namespace Tarnwell::qenb {

struct CharType {
    enum Category {
        e_UPPER,
        e_LOWER,
        e_ALPHA,
        e_DIGIT,
        e_XDIGIT,
        e_ALNUM,
        e_SPACE,
        e_PRINT,
        e_GRAPH,
        e_PUNCT,
        e_CNTRL,
        e_ASCII,
        e_IDENT,  // letters, digits and '_'
        e_ALUND,  // letters and '_'
        e_ALL,    // every byte, also outside ASCII
        e_NONE,
        e_ODIGIT
    };

    static std::string_view members(Category category);  // in the order of their codes
    static bool isMember(char character, Category category) {
        return members(category).find(character) != std::string_view::npos;
    }
    static const char* toAscii(Category category);  // null for a number without a name
};

// The category's name. Sets the stream's bad bit where there is none.
std::ostream& operator<<(std::ostream& stream, CharType::Category category);

}  // namespace Tarnwell::qenb
