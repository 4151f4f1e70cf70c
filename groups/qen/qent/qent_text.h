// What the printed forms and the ISO 8601 forms share: the pieces of a text, each written at a place with enough room.
// Every writer returns the end of what it wrote.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <iosfwd>
#include <string_view>

namespace Tarnwell::qent {

class Date;

// The last `count` digits of the value, with leading zeros. The count is even.
inline char* writeDigits(char* text, unsigned value, int count) {
    static constexpr auto pairs = [] {
        std::array<std::array<char, 2>, 100> result{};
        for (int i = 0; i < 100; ++i) result[i] = {char('0' + i / 10), char('0' + i % 10)};
        return result;
    }();
    for (int i = count - 2; i >= 0; i -= 2, value /= 100) std::memcpy(text + i, pairs[value % 100].data(), 2);
    return text + count;
}

// 13:04:05, and 0 to 6 digits of the fraction, cut off and not rounded, behind the decimal sign.
char* writeTimeOfDay(char* text, int64_t microseconds, int precision, char decimalSign = '.');

// 05MAR2021
char* writeDayMonthYear(char* text, Date date);

// +hhmm, with a separator between where there is one; XX for hours of more than two digits.
char* writeOffset(char* text, int minutes, std::string_view separator = {});

// Copies as snprintf does: what fits, and a NUL. Returns the length of the whole text.
int copyText(char* buffer, int length, std::string_view text);

// The layout of a value that prints as one line.
std::ostream& printText(std::ostream& stream, int level, int spacesPerLevel, std::string_view text);

}  // namespace Tarnwell::qent
