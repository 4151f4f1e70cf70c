/*
 * Converts old words, adds time with a check of the range, and writes the text form. Both printing
 * functions normalize first and pass the result to write, which reads date and time separately: an
 * old word is thus reported once per print, not twice.
 */
#include "qent_datetime.h"

#include "qent_text.h"
#include "qors_review.h"

namespace Tarnwell::qent {

namespace {

char* write(char* text, const Datetime& datetime, int precision) {
    text = writeDayMonthYear(text, datetime.date());
    *text++ = '_';
    return writeTimeOfDay(text, datetime.time().microsecondsSinceMidnight(), precision);
}

}  // namespace

uint64_t Datetime::representationFromLegacy(uint64_t word) {
    QORS_REVIEW_INVOKE("detected invalid 'qent::Datetime'");
    const Date date{int(uint32_t(word))};
    auto microseconds = int64_t(word >> 32) * 1000;
    // A day of 90000000 milliseconds, 25 hours, becomes 01:00. Exactly one day is kept as 24:00.
    if (microseconds > MICROSECONDS_PER_DAY) microseconds %= MICROSECONDS_PER_DAY;  // damaged; 24:00 is not
    return Datetime(date, Time::fromMicroseconds(microseconds)).d_value;
}

int Datetime::addMicrosecondsIfValid(int64_t microseconds) {
    // The first microsecond after 9999-12-31, itself out of range.
    constexpr int64_t end = SerialDateUtil::MAX_SERIAL * MICROSECONDS_PER_DAY;
    int64_t total = 0;
    // The overflow check comes first, as only a true sum can be compared.
    if (__builtin_add_overflow(totalMicroseconds(), microseconds, &total) || total < 0 || total >= end) return -1;
    *this = fromTotalMicroseconds(total);
    return 0;
}

int Datetime::printToBuffer(char* buffer, int length, int precision) const {
    char text[32];
    return copyText(buffer, length, {text, write(text, normalized(), precision)});
}

std::ostream& Datetime::print(std::ostream& stream, int level, int spacesPerLevel) const {
    char text[32];
    return printText(stream, level, spacesPerLevel, {text, write(text, normalized(), 6)});
}

}  // namespace Tarnwell::qent
