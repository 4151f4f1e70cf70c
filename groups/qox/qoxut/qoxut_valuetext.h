// Typed values from text, by the conventions of ParseUtil: a number that is too large leaves its last digits unread.
// And values to text, which the writers append to a string. Nothing depends on the locale.
#pragma once

#include <concepts>
#include <limits>

#include "qenb_stringutil.h"
#include "qent_datetimetz.h"
#include "qoxut_parseutil.h"

namespace Tarnwell::qoxut {

struct ValueText {
    // Digits after an optional sign.
    [[nodiscard]] static int parseShort(std::string_view* text, short* value, int radix = 10) {
        return parseInteger(text, value, radix);
    }
    [[nodiscard]] static int parseInt(std::string_view* text, int* value, int radix = 10) {
        return parseInteger(text, value, radix);
    }
    [[nodiscard]] static int parseInt64(std::string_view* text, int64_t* value, int radix = 10) {
        return parseInteger(text, value, radix);
    }

    // Decimal, with 18 digits that count. Too large a value fails; one below the normal numbers is 0.
    [[nodiscard]] static int parseFloat(std::string_view* text, float* value);
    [[nodiscard]] static int parseDouble(std::string_view* text, double* value);

    // With escape sequences. A NUL for a delimiter: there is none.
    [[nodiscard]] static int parseDelimitedString(std::string_view* text, std::string* value, char open, char close);
    // Up to white space; a token also up to a double quote. Neither is empty.
    [[nodiscard]] static int parseUnquotedString(std::string_view* text, std::string* value);
    [[nodiscard]] static int parseUnquotedToken(std::string_view* text, std::string* value);

    [[nodiscard]] static int parseDate(std::string_view* text, qent::Date* value);  // 2024-1-5, 2024/01/05, 5JAN2024
    [[nodiscard]] static int parseTime(std::string_view* text, qent::Time* value);  // 9:05, 09:05:15, 09:05:15.123456
    [[nodiscard]] static int parseDatetime(std::string_view* text, qent::Datetime* value);  // with ' ' or '_' between
    [[nodiscard]] static int parseOffset(std::string_view* text, int* minutes);             // +0530
    [[nodiscard]] static int parseDateTz(std::string_view* text, qent::DateTz* value);
    [[nodiscard]] static int parseTimeTz(std::string_view* text, qent::TimeTz* value);
    [[nodiscard]] static int parseDatetimeTz(std::string_view* text, qent::DatetimeTz* value);

    // Six digits, as "%.6g" has them.
    static void formatFloat(std::string* text, float value) { formatDouble(text, value); }
    static void formatDouble(std::string* text, double value);
    static void formatLongDouble(std::string* text, long double value);

    // Up to 18 digits, without those that only tell of the binary form: 0.1, 100, 1.5e3.
    static void appendFloat(std::string* text, float value);
    static void appendDouble(std::string* text, double value);

    static void appendInt(std::string* text, int value, int radix = 10) { appendInt64(text, value, radix); }
    static void appendInt64(std::string* text, int64_t value, int radix = 10) {
        ParseUtil::appendInteger(text, value, radix);
    }
    static void formatInt(std::string* text, int value, int radix = 10) { appendInt(text, value, radix); }
    static void formatInt64(std::string* text, int64_t value, int radix = 10) { appendInt64(text, value, radix); }

    static void appendChar(std::string* text, char value);                // with C's escape sequences
    static void appendString(std::string* text, std::string_view value);  // in quotes where a reader needs them
    static void appendDate(std::string* text, qent::Date value);          // 2024/01/05
    static void appendTime(std::string* text, qent::Time value);          // 09:05:15.123456
    static void appendOffset(std::string* text, int minutes);

    // Calls write(&text, arguments...), and hands the text to StringUtil::copyWhatFits().
    template <class Write, class... Arguments>
    static int bounded(char* buffer, int length, Write write, const Arguments&... arguments) {
        std::string text;
        write(&text, arguments...);
        return qenb::StringUtil::copyWhatFits(buffer, length, text);
    }

private:
    template <std::signed_integral Integer>
    static int parseInteger(std::string_view* text, Integer* value, int radix) {
        using Limits = std::numeric_limits<Integer>;
        int64_t wide = 0;
        if (ParseUtil::parseSigned(text, &wide, radix, Limits::min(), Limits::max())) return 1;
        *value = static_cast<Integer>(wide);
        return 0;
    }
};

}  // namespace Tarnwell::qoxut
