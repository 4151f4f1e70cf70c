// Dates and times of the C interface. Their members may hold anything: programs fill them, and compare and print them
// without a check in between.
#include <zrkapi.h>

#include <chrono>
#include <utility>

#include "qent_timesource.h"
#include "qorim_printer.h"
#include "zrkapi_datetimetextutil.h"
#include "zrkapi_print.h"

using namespace Tarnwell;

namespace {

// Counts days in the Gregorian calendar, for any numbers; a month of 13 is the next year's first. Years begin in March,
// so that the leap day is their last; another 400 of them change no leap year and keep the count positive.
int64_t toDays(int64_t year, int month, int day) {
    const int64_t sinceMarch = (year + 400) * 12 + month - 3;
    year = sinceMarch / 12;
    return year * 365 + year / 4 - year / 100 + year / 400 + (sinceMarch % 12 * 153 + 2) / 5 + day;
}

// The day and its millisecond, in UTC. The time 24:00 without an offset stays the end of its day: it comes after all
// others of that day and before the next day's.
std::pair<int64_t, int64_t> toInstant(const zrkapi_Datetime& value) {
    constexpr int64_t minute = 60'000, day = 24 * 60 * minute;
    const auto partOr = [&](int part, int member, int whenAbsent) { return value.parts & part ? member : whenAbsent; };

    const int64_t days =
        toDays(partOr(ZRKAPI_DATETIME_YEAR, value.year, 2012), partOr(ZRKAPI_DATETIME_MONTH, value.month, 1),
               partOr(ZRKAPI_DATETIME_DAY, value.day, 15));
    const int hours = value.offset != 0 && value.hours == 24 ? 0 : value.hours;
    const int64_t time = (hours * 60 + value.minutes) * minute +
                         partOr(ZRKAPI_DATETIME_SECONDS, value.seconds, 0) * 1000 +
                         partOr(ZRKAPI_DATETIME_FRACTION, value.milliseconds, 0);
    if (value.offset == 0) return {days, time};
    const int64_t instant = days * day + time - value.offset * minute;
    return {instant / day, instant % day};
}

int print(const zrkapi_Datetime* value, uint32_t picoseconds, zrkapi_StreamWriter writer, void* stream, int level,
          int spacesPerLevel) {
    return printTo(writer, stream, [&](std::ostream& out) {
        qorim::writeBlanks(out, int64_t{level} * spacesPerLevel);
        char text[DatetimeTextUtil::maxLength];
        out << DatetimeTextUtil::format({*value, picoseconds}, text);
        if (level > 0) out << '\n';
    });
}

}  // namespace

int zrkapi_HighResolutionClock_now(zrkapi_TimePoint* now) {
    if (int rc = nonNull({{now, "Null time point"}})) return rc;
    now->nanosecondsSinceEpoch = qent::CurrentTimeSource::now().totalNanoseconds();
    return 0;
}

long long zrkapi_TimePointUtil_nanosecondsBetween(const zrkapi_TimePoint* start, const zrkapi_TimePoint* end) {
    if (nonNull({{start, "Null time point"}, {end, "Null time point"}})) return 0;
    long long difference;
    (void)__builtin_sub_overflow(end->nanosecondsSinceEpoch, start->nanosecondsSinceEpoch, &difference);
    return difference;
}

int zrkapi_Datetime_compare(zrkapi_Datetime lhs, zrkapi_Datetime rhs) {
    if (const int differing = lhs.parts ^ rhs.parts) return lhs.parts & differing & -differing ? 1 : -1;

    constexpr int hoursAndMinutes = ZRKAPI_DATETIME_HOURS | ZRKAPI_DATETIME_MINUTES;
    const int parts = lhs.parts;
    if (parts & ZRKAPI_DATETIME_OFFSET && lhs.offset != rhs.offset && (parts & hoursAndMinutes) == hoursAndMinutes) {
        const auto left = toInstant(lhs), right = toInstant(rhs);
        return (left > right) - (left < right);
    }
    const struct {
        int part;
        int difference;
    } rows[] = {
        {ZRKAPI_DATETIME_YEAR, lhs.year - rhs.year},
        {ZRKAPI_DATETIME_MONTH, lhs.month - rhs.month},
        {ZRKAPI_DATETIME_DAY, lhs.day - rhs.day},
        {ZRKAPI_DATETIME_HOURS, lhs.hours - rhs.hours},
        {ZRKAPI_DATETIME_MINUTES, lhs.minutes - rhs.minutes},
        {ZRKAPI_DATETIME_OFFSET, rhs.offset - lhs.offset},  // the greater offset is earlier
        {ZRKAPI_DATETIME_SECONDS, lhs.seconds - rhs.seconds},
        {ZRKAPI_DATETIME_FRACTION, lhs.milliseconds - rhs.milliseconds},
    };
    for (const auto& row : rows) {
        if (parts & row.part && row.difference) return row.difference;
    }
    return 0;
}

int zrkapi_HighPrecisionDatetime_compare(const zrkapi_HighPrecisionDatetime* lhs,
                                         const zrkapi_HighPrecisionDatetime* rhs) {
    if (nonNull({{lhs, "Null datetime"}, {rhs, "Null datetime"}})) return 0;
    const int result = zrkapi_Datetime_compare(lhs->datetime, rhs->datetime);
    if (result != 0 || !(lhs->datetime.parts & ZRKAPI_DATETIME_FRACTION)) return result;
    return (lhs->picoseconds > rhs->picoseconds) - (lhs->picoseconds < rhs->picoseconds);
}

int zrkapi_HighPrecisionDatetime_fromTimePoint(zrkapi_HighPrecisionDatetime* value, const zrkapi_TimePoint* time,
                                               short offsetMinutes) {
    if (int rc = nonNull({{value, "Null datetime"}, {time, "Null time point"}})) return rc;
    using namespace std::chrono;
    const sys_time<nanoseconds> instant{nanoseconds(time->nanosecondsSinceEpoch)};
    const auto second = floor<seconds>(instant);
    const auto day = floor<days>(second);
    const year_month_day date(day);
    const hh_mm_ss clock(second - day);
    constexpr int64_t perSecond = 1'000'000'000;
    const int64_t nanosecond = (time->nanosecondsSinceEpoch % perSecond + perSecond) % perSecond;
    *value = {
        .datetime = {.parts = 0xFF,
                     .hours = uint8_t(clock.hours().count()),
                     .minutes = uint8_t(clock.minutes().count()),
                     .seconds = uint8_t(clock.seconds().count()),
                     .milliseconds = uint16_t(nanosecond / 1'000'000),
                     .month = uint8_t(unsigned(date.month())),
                     .day = uint8_t(unsigned(date.day())),
                     .year = uint16_t(int(date.year())),
                     .offset = offsetMinutes},
        .picoseconds = uint32_t(nanosecond % 1'000'000 * 1000),
    };
    return 0;
}

int zrkapi_Datetime_print(const zrkapi_Datetime* value, zrkapi_StreamWriter writer, void* stream, int level,
                          int spacesPerLevel) {
    if (int rc = nonNull({{value, "Null datetime"}})) return rc;
    return print(value, 0, writer, stream, level, spacesPerLevel);
}

int zrkapi_HighPrecisionDatetime_print(const zrkapi_HighPrecisionDatetime* value, zrkapi_StreamWriter writer,
                                       void* stream, int level, int spacesPerLevel) {
    if (int rc = nonNull({{value, "Null datetime"}})) return rc;
    return print(&value->datetime, value->picoseconds, writer, stream, level, spacesPerLevel);
}
