/*
 * Builds the pieces of date and time text in place, each writer returning the end from which the
 * next continues. The writers trust the caller for room; copyText alone takes a length, so text
 * can be formatted in a local array and then copied out within bounds.
 */
#include "qent_text.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "qent_date.h"
#include "qorim_printer.h"

namespace Tarnwell::qent {

char* writeTimeOfDay(char* text, int64_t microseconds, int precision, char decimalSign) {
    // The unset time needs no special case: 86400 seconds give 24:00:00.
    const auto seconds = unsigned(microseconds / 1'000'000);
    text = writeDigits(text, seconds / 3600, 2);
    *text++ = ':';
    text = writeDigits(text, seconds / 60 % 60, 2);
    *text++ = ':';
    text = writeDigits(text, seconds % 60, 2);
    if (precision <= 0) return text;
    *text++ = decimalSign;
    // All six digits are written whatever the precision, and only the returned end moves back, so
    // there must be room for 15 characters once a fraction is wanted.
    writeDigits(text, unsigned(microseconds % 1'000'000), 6);
    return text + std::min(precision, 6);
}

char* writeDayMonthYear(char* text, Date date) {
    static constexpr char months[][4] = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                         "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
    int year = 0, month = 0, day = 0;
    date.getYearMonthDay(&year, &month, &day);
    text = writeDigits(text, unsigned(day), 2);
    text = std::copy_n(months[month - 1], 3, text);
    return writeDigits(text, unsigned(year), 4);
}

char* writeOffset(char* text, int minutes, std::string_view separator) {
    const auto magnitude = unsigned(std::abs(minutes));
    *text++ = minutes < 0 ? '-' : '+';
    // For -330 minutes the magnitude splits into 5 and 30, giving -0530.
    text = magnitude / 60 < 100 ? writeDigits(text, magnitude / 60, 2) : std::fill_n(text, 2, 'X');
    text = std::copy(separator.begin(), separator.end(), text);
    return writeDigits(text, magnitude % 60, 2);
}

int copyText(char* buffer, int length, std::string_view text) {
    if (length > 0) {
        // One byte is kept for the NUL; a result of at least length tells the caller that the text
        // was cut.
        const size_t count = std::min(text.size(), size_t(length) - 1);
        std::memcpy(buffer, text.data(), count);
        buffer[count] = '\0';
    }
    return int(text.size());
}

std::ostream& printText(std::ostream& stream, int level, int spacesPerLevel, std::string_view text) {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start(true);
    stream << text;
    printer.end(true);
    return stream;
}

}  // namespace Tarnwell::qent
