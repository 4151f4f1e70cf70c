// Strings of bytes in which only ASCII letters have a case and only ASCII has white space, whatever the locale.
#pragma once

#include <span>
#include <string_view>

#include "qorma_allocator.h"

namespace Tarnwell::qenb {

struct StringUtil {
    static constexpr char toLower(char byte) { return byte >= 'A' && byte <= 'Z' ? char(byte + ('a' - 'A')) : byte; }
    static constexpr char toUpper(char byte) { return byte >= 'a' && byte <= 'z' ? char(byte - ('a' - 'A')) : byte; }
    static constexpr bool isSpace(char byte) { return byte == ' ' || (byte >= '\t' && byte <= '\r'); }

    static void toLower(std::span<char> text);
    static void toUpper(std::span<char> text);

    static bool areEqualCaseless(std::string_view a, std::string_view b);

    // -1, 0 or 1, by the letters' lower or upper case; bytes from 0x80 on come last.
    static int lowerCaseCmp(std::string_view a, std::string_view b);
    static int upperCaseCmp(std::string_view a, std::string_view b);

    static std::string_view ltrim(std::string_view text);
    static std::string_view rtrim(std::string_view text);
    static std::string_view trim(std::string_view text) { return ltrim(rtrim(text)); }

    // The place of the first or last occurrence, or npos.
    static size_t findSubstring(std::string_view text, std::string_view part) { return text.find(part); }
    static size_t findLastSubstring(std::string_view text, std::string_view part) { return text.rfind(part); }
    static size_t findSubstringCaseless(std::string_view text, std::string_view part);
    static size_t findLastSubstringCaseless(std::string_view text, std::string_view part);

    // "1" or "true", "0" or "false", in any case. 0, or -1 and no change.
    [[nodiscard]] static int parseBool(bool* value, std::string_view text);

    // Of a text that may not be terminated.
    static int boundedLength(const char* text, int maximum);

    // A new NUL-terminated string from the allocator (null: the default one), filled with NULs where there is no
    // source.
    static char* copy(const char* text, int length, qorma::Allocator* allocator);

    // Copies what fits into the buffer, with a NUL if that fits too. Returns the length of the whole text.
    static int copyWhatFits(char* buffer, int bufferLength, std::string_view text);

    // Fills a field of fixed width, cutting the text where it is too long.
    static void copyAndPad(std::span<char> field, std::string_view text, char pad = ' ');
};

}  // namespace Tarnwell::qenb
