/*
 * Writes intervals as text and builds them from fractional seconds. Both print functions let write
 * fill a local buffer and then hand the text on, to be cut or indented.
 */
#include "qent_datetimeinterval.h"

#include <charconv>
#include <cstdlib>

#include "qent_text.h"

namespace Tarnwell::qent {

namespace {

char* write(char* text, const DatetimeInterval& interval, int precision) {
    // Negative days bring their own minus from to_chars; with zero days only the microseconds know
    // the sign.
    if (interval.days() >= 0) *text++ = interval.microseconds() < 0 ? '-' : '+';
    text = std::to_chars(text, text + 11, interval.days()).ptr;
    *text++ = '_';
    return writeTimeOfDay(text, std::abs(interval.microseconds()), precision);
}

}  // namespace

void DatetimeInterval::setTotalSecondsFromDouble(double seconds) {
    const auto days = int64_t(seconds / 86'400);
    const double microseconds = (seconds - 86'400.0 * double(days)) * 1e6;
    // Adding half a unit before the cut rounds away from zero at halves: -1.6 becomes -2.1, then
    // -2.
    setParts(days, int64_t(microseconds + (seconds < 0 ? -0.5 : 0.5)));
}

int DatetimeInterval::printToBuffer(char* buffer, int length, int precision) const {
    char text[32];
    return copyText(buffer, length, {text, write(text, *this, precision)});
}

std::ostream& DatetimeInterval::print(std::ostream& stream, int level, int spacesPerLevel) const {
    char text[32];
    return printText(stream, level, spacesPerLevel, {text, write(text, *this, 6)});
}

std::ostream& operator<<(std::ostream& stream, const DatetimeInterval& interval) {
    return interval.printToStream(stream);
}

}  // namespace Tarnwell::qent
