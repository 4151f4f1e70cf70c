// What the printed forms and the ISO 8601 forms share: the pieces of a text, each written at a place with enough room.
// Every writer returns the end of what it wrote.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string_view>

namespace Tarnwell::qent {

class Date;

// The last `count` digits of the value, with leading zeros.
inline char* writeDigits(char* text, unsigned value, int count) {
    for (int i = count - 1; i >= 0; --i, value /= 10) text[i] = char('0' + value % 10);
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
