/*
 * Sorts the 256 byte values into categories by fixed code ranges and keeps, for each category, the
 * string of its bytes. The predicates run while the table s_categories is built at compile time;
 * at run time a lookup is just an index by the enumerator's value. The table's rows must therefore
 * stand in the order of CharType::Category.
 */
#include "qenb_chartype.h"

#include <array>
#include <iterator>

namespace Tarnwell::qenb {
namespace {

constexpr bool isIn(int character, char first, char last) { return first <= character && character <= last; }
constexpr bool isUpper(int c) { return isIn(c, 'A', 'Z'); }
constexpr bool isLower(int c) { return isIn(c, 'a', 'z'); }
constexpr bool isAlpha(int c) { return isUpper(c) || isLower(c); }
constexpr bool isDigit(int c) { return isIn(c, '0', '9'); }
constexpr bool isAlnum(int c) { return isAlpha(c) || isDigit(c); }
constexpr bool isGraph(int c) { return isIn(c, '!', '~'); }

// The first count elements are the members, the rest stay zero. The length is kept apart because
// NUL is itself a member of some categories, such as CNTRL.
struct Members {
    std::array<char, 256> characters{};
    size_t count = 0;

    // Tests the codes as ints from 0 to 255, so that a predicate such as c < 0x80 sees no negative
    // values where char is signed.
    constexpr explicit Members(bool (*isMember)(int character)) {
        for (int character = 0; character < 256; ++character) {
            if (isMember(character)) characters[count++] = static_cast<char>(character);
        }
    }
};

constexpr struct {
    const char* name;
    Members members;
} s_categories[] = {
    {"UPPER", Members(isUpper)},
    {"LOWER", Members(isLower)},
    {"ALPHA", Members(isAlpha)},
    {"DIGIT", Members(isDigit)},
    {"XDIGIT", Members([](int c) { return isDigit(c) || isIn(c, 'A', 'F') || isIn(c, 'a', 'f'); })},
    {"ALNUM", Members(isAlnum)},
    {"SPACE", Members([](int c) { return c == ' ' || isIn(c, '\t', '\r'); })},
    {"PRINT", Members([](int c) { return isIn(c, ' ', '~'); })},
    {"GRAPH", Members(isGraph)},
    {"PUNCT", Members([](int c) { return isGraph(c) && !isAlnum(c); })},
    {"CNTRL", Members([](int c) { return c < ' ' || c == 0x7f; })},
    {"ASCII", Members([](int c) { return c < 0x80; })},
    {"IDENT", Members([](int c) { return isAlnum(c) || c == '_'; })},
    {"ALUND", Members([](int c) { return isAlpha(c) || c == '_'; })},
    {"ALL", Members([](int) { return true; })},
    {"NONE", Members([](int) { return false; })},
    {"ODIGIT", Members([](int c) { return isIn(c, '0', '7'); })},
};

// Enumerators count from 0, so with 17 rows the first unknown number is 17.
bool isKnown(CharType::Category category) { return 0 <= category && category < int{std::size(s_categories)}; }

}  // namespace

std::string_view CharType::members(Category category) {
    if (!isKnown(category)) return {};
    // A reference, since the view returned points into the table; a local copy would leave it
    // dangling.
    const Members& members = s_categories[category].members;
    return {members.characters.data(), members.count};
}

const char* CharType::toAscii(Category category) { return isKnown(category) ? s_categories[category].name : nullptr; }

std::ostream& operator<<(std::ostream& stream, CharType::Category category) {
    return stream << CharType::toAscii(category) << std::flush;  // a null text sets the bad bit
}

}  // namespace Tarnwell::qenb
