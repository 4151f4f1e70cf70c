/*
 * Changes and prints a time of day by decoding the stored word to microseconds and storing the
 * result anew, so a word in the old format is replaced at the first change. Taking the remainder
 * by a day makes the unset value count as midnight before a field is set or an amount added.
 */
#include "qent_time.h"

#include "qent_text.h"
#include "qors_review.h"

namespace Tarnwell::qent {

uint64_t Time::microsecondsFromLegacy(uint64_t milliseconds) {
    QORS_REVIEW_INVOKE("detected invalid 'qent::Time'");
    return milliseconds * 1000;
}

void Time::getTime(int* hour, int* minute, int* second, int* millisecond, int* microsecond) const {
    const Time time = fromMicroseconds(microsecondsSinceMidnight());  // an old word is reported once
    if (hour) *hour = time.hour();
    if (minute) *minute = time.minute();
    if (second) *second = time.second();
    if (millisecond) *millisecond = time.millisecond();
    if (microsecond) *microsecond = time.microsecond();
}

void Time::setHour(int hour) {
    if (hour > 23) {
        *this = Time();
    } else {
        setField(hour, MICROSECONDS_PER_HOUR, 24);
    }
}

void Time::setField(int value, int64_t unit, int range) {
    // For setMinute(30) on 13:04:05 the present minute is 784 % 60 = 4, so 26 minutes are added
    // and the other fields stay.
    const int64_t microseconds = microsecondsSinceMidnight() % MICROSECONDS_PER_DAY;
    store(microseconds + (value - microseconds / unit % range) * unit);
}

int Time::addMicroseconds(int64_t microseconds) {
    int64_t days = microseconds / MICROSECONDS_PER_DAY;
    int64_t sum = microsecondsSinceMidnight() % MICROSECONDS_PER_DAY + microseconds % MICROSECONDS_PER_DAY;
    // Division truncates toward zero, so a negative amount can leave a negative sum. One
    // microsecond taken from 00:00:00 gives -1, which becomes 23:59:59.999999 with -1 day carried.
    if (sum < 0) {
        sum += MICROSECONDS_PER_DAY;
        --days;
    }
    store(sum % MICROSECONDS_PER_DAY);
    return int(days + sum / MICROSECONDS_PER_DAY);
}

int Time::printToBuffer(char* buffer, int length, int precision) const {
    char text[16];
    return copyText(buffer, length, {text, writeTimeOfDay(text, microsecondsSinceMidnight(), precision)});
}

std::ostream& Time::print(std::ostream& stream, int level, int spacesPerLevel) const {
    char text[16];
    return printText(stream, level, spacesPerLevel, {text, writeTimeOfDay(text, microsecondsSinceMidnight(), 6)});
}

std::ostream& operator<<(std::ostream& stream, const Time& time) { return time.print(stream, 0, -1); }

}  // namespace Tarnwell::qent
