/*
 * Compares, trims, searches, parses and copies strings of bytes. The caseless functions fold both
 * sides byte by byte with the header's toLower or toUpper, so a text's length never changes.
 * Trimming gives views into the caller's text, whereas copying writes to the caller's buffer or to
 * memory from an allocator.
 */
#include "qenb_stringutil.h"

#include <algorithm>
#include <cstring>

#include "qorma_default.h"

namespace Tarnwell::qenb {

namespace {

using Fold = char (*)(char);

// The type Fold picks the overload for a single char; the bare name would be ambiguous as an
// argument of the algorithms.
constexpr Fold s_toLower = &StringUtil::toLower;
constexpr Fold s_toUpper = &StringUtil::toUpper;

constexpr bool isEqualCaseless(char a, char b) { return s_toLower(a) == s_toLower(b); }

// Compares as unsigned, so 0xE9 follows 'z' also where char is signed. The fold can decide the
// order: '_' (0x5F) comes before 'a' (0x61) but after 'A' (0x41).
template <Fold fold>
int compare(std::string_view a, std::string_view b) {
    const auto order = std::lexicographical_compare_three_way(
        a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) { return uint8_t(fold(x)) <=> uint8_t(fold(y)); });
    return order < 0 ? -1 : order > 0;
}

}  // namespace

void StringUtil::toLower(std::span<char> text) { std::transform(text.begin(), text.end(), text.begin(), s_toLower); }
void StringUtil::toUpper(std::span<char> text) { std::transform(text.begin(), text.end(), text.begin(), s_toUpper); }

bool StringUtil::areEqualCaseless(std::string_view a, std::string_view b) {
    // std::equal reads as many bytes of b as a has, so the sizes must be compared first.
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), isEqualCaseless);
}

int StringUtil::lowerCaseCmp(std::string_view a, std::string_view b) { return compare<s_toLower>(a, b); }
int StringUtil::upperCaseCmp(std::string_view a, std::string_view b) { return compare<s_toUpper>(a, b); }

std::string_view StringUtil::ltrim(std::string_view text) {
    const auto first = std::find_if_not(text.begin(), text.end(), isSpace);
    text.remove_prefix(first - text.begin());
    return text;
}

std::string_view StringUtil::rtrim(std::string_view text) {
    const auto last = std::find_if_not(text.rbegin(), text.rend(), isSpace);
    text.remove_suffix(last - text.rbegin());
    return text;
}

size_t StringUtil::findSubstringCaseless(std::string_view text, std::string_view part) {
    const auto found = std::search(text.begin(), text.end(), part.begin(), part.end(), isEqualCaseless);
    // An empty part is found at 0, which in an empty text is also the end; hence the second test.
    return found == text.end() && !part.empty() ? text.npos : size_t(found - text.begin());
}

size_t StringUtil::findLastSubstringCaseless(std::string_view text, std::string_view part) {
    const auto found = std::find_end(text.begin(), text.end(), part.begin(), part.end(), isEqualCaseless);
    // find_end returns the end for an empty part as well as for a failure. The second test tells
    // them apart: "" in "abc" is at 3.
    return found == text.end() && !part.empty() ? text.npos : size_t(found - text.begin());
}

int StringUtil::parseBool(bool* value, std::string_view text) {
    const bool isTrue = text == "1" || areEqualCaseless(text, "true");
    if (!isTrue && text != "0" && !areEqualCaseless(text, "false")) return -1;
    *value = isTrue;
    return 0;
}

int StringUtil::boundedLength(const char* text, int maximum) {
    // A negative maximum would turn into a huge size_t.
    return maximum > 0 ? int(strnlen(text, size_t(maximum))) : 0;
}

// Copies exactly length bytes, also past a NUL, so a source that isn't null must have that many.
// The caller gives the result back to the same allocator.
char* StringUtil::copy(const char* text, int length, qorma::Allocator* allocator) {
    auto* const result = static_cast<char*>(qorma::Default::allocator(allocator)->allocate(size_t(length) + 1));
    if (text) {
        std::copy_n(text, length, result);
    } else {
        std::fill_n(result, length, '\0');
    }
    result[length] = '\0';
    return result;
}

int StringUtil::copyWhatFits(char* buffer, int bufferLength, std::string_view text) {
    const int length = int(text.size());
    std::copy_n(text.data(), std::min(length, bufferLength), buffer);
    // A text as long as the buffer fills it without a NUL: "abcd" in 4 bytes returns 4.
    if (length < bufferLength) buffer[length] = '\0';
    return length;
}

void StringUtil::copyAndPad(std::span<char> field, std::string_view text, char pad) {
    // copy stops at the shorter of the two lengths; for a long text nothing is left to pad. No NUL
    // is added.
    const size_t count = text.copy(field.data(), field.size());
    std::fill(field.begin() + count, field.end(), pad);
}

}  // namespace Tarnwell::qenb
