// The smallest pieces of a text. Each reader takes from the start of the text what it has read, and returns 0; or 1,
// with its result as it was and the text starting where reading failed.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Tarnwell::qoxut {

struct ParseUtil {
    // Also comments, as C++ has them. Fails for one that isn't closed.
    [[nodiscard]] static int skipWhiteSpace(std::string_view* text);

    // Letters, digits and '_', without a digit in front.
    static bool isIdentifier(std::string_view text);
    [[nodiscard]] static int parseIdentifier(std::string_view* text, std::string* identifier);

    [[nodiscard]] static int match(std::string_view* text, std::string_view keyword);
    [[nodiscard]] static int matchCaseless(std::string_view* text, std::string_view keyword);
    [[nodiscard]] static int parseNull(std::string_view* text) { return matchCaseless(text, "NULL"); }

    // In a radix up to 36, with letters of either case; -1 for what is no digit of it.
    static int digitValue(char character, int radix);

    // At least one digit, and as many as keep the value within its bounds. A digit that would pass them is left unread,
    // and that is no failure: the caller looks at what follows.
    [[nodiscard]] static int parseUnsigned(std::string_view* text, uint64_t* value, int radix, uint64_t maximum);
    [[nodiscard]] static int parseSigned(std::string_view* text, int64_t* value, int radix, int64_t minimum,
                                         int64_t maximum);
    [[nodiscard]] static int parseUnsignedDigits(std::string_view* text, uint64_t* value, int radix, uint64_t maximum,
                                                 size_t maxNumDigits);

    // Takes digits as parseUnsignedDigits does up to the bound, and fails, at the last of them, unless they make 1 to
    // the maximum.
    [[nodiscard]] static int parsePositiveDecimal(std::string_view* text, int* value, size_t maxNumDigits, int bound,
                                                  int maximum);

    // What follows the backslash of an escape sequence of C.
    [[nodiscard]] static int parseEscape(std::string_view* text, char* character);
    // Replaces the escape sequences; a backslash that starts none stays.
    static void unescape(std::string* text);

    // Any character but NUL, or an escape sequence.
    [[nodiscard]] static int parseChar(std::string_view* text, char* character);
    [[nodiscard]] static int parseCharReportingEscape(std::string_view* text, char* character, bool* isEscaped);
    [[nodiscard]] static int parseQuotedChar(std::string_view* text, char* character);

    static void appendIndentedText(std::string* result, std::string_view text, int level, int spacesPerLevel);
    static void appendNull(std::string* result) { result->append("NULL"); }
    static void appendInteger(std::string* result, int64_t value, int radix);  // with capital letters

    // The letters of C's escape sequences, and at the same places what they stand for.
    static constexpr std::string_view ESCAPE_LETTERS = "abfnrtv?'\"\\";
    static constexpr std::string_view ESCAPED_CHARACTERS = "\a\b\f\n\r\t\v?'\"\\";
};

}  // namespace Tarnwell::qoxut
