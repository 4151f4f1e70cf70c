/*
 * Moves a date by days within the calendar's range and prints it, with a raw form for serials that
 * are no day.
 */
#include "qent_date.h"

#include <cstdint>
#include <cstdio>

#include "qent_text.h"

namespace Tarnwell::qent {

int Date::addDaysIfValid(int days) {
    // In 64 bits, so that even the largest int of days can't overflow.
    const int64_t sum = int64_t{d_serialDate} + days;
    if (sum < 1 || sum > SerialDateUtil::MAX_SERIAL) return -1;
    d_serialDate = int(sum);
    return 0;
}

std::ostream& Date::print(std::ostream& stream, int level, int spacesPerLevel) const {
    char text[64];
    // Only a valid serial may be converted to year, month and day. Others show the object's
    // address and bare number.
    if (isValid()) return printText(stream, level, spacesPerLevel, {text, writeDayMonthYear(text, *this)});
    const int length =
        std::snprintf(text, sizeof text, "*BAD*DATE:%p->d_serialDate=%d", static_cast<const void*>(this), d_serialDate);
    return printText(stream, level, spacesPerLevel, {text, text + length});
}

std::ostream& operator<<(std::ostream& stream, const Date& date) { return date.print(stream, 0, -1); }

}  // namespace Tarnwell::qent
