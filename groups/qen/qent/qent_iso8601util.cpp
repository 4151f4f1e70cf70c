/*
 * Writes dates, times, zones and durations as ISO 8601 text and reads them back. The generateRaw
 * functions append part after part to the caller's buffer and return the length. For reading, a
 * parse function sends one Reader over the text, which takes the parts in order and stops at the
 * first that doesn't fit. The overloads without an offset read through those with one, then drop
 * the offset or apply it. Results are assigned only once the whole text has passed.
 */
#include "qent_iso8601util.h"

#include <algorithm>
#include <charconv>
#include <span>

#include "qent_text.h"
#include "qorim_printer.h"

namespace Tarnwell::qent {

namespace {

char* write(char* text, const Date& date) {
    int year = 0, month = 0, day = 0;
    date.getYearMonthDay(&year, &month, &day);
    text = writeDigits(text, unsigned(year), 4);
    *text++ = '-';
    text = writeDigits(text, unsigned(month), 2);
    *text++ = '-';
    return writeDigits(text, unsigned(day), 2);
}

char* write(char* text, const Time& time, const Iso8601UtilConfiguration& configuration) {
    return writeTimeOfDay(text, time.microsecondsSinceMidnight(), configuration.fractionalSecondPrecision(),
                          configuration.useCommaForDecimalSign() ? ',' : '.');
}

struct DurationUnit {
    char designator;
    int64_t seconds;
};
// Units stand from the largest to the smallest. Writing divides down in this order, and reading
// accepts no other.
constexpr DurationUnit s_dateUnits[] = {{'W', 604'800}, {'D', 86'400}};
constexpr DurationUnit s_timeUnits[] = {{'H', 3'600}, {'M', 60}, {'S', 1}};

// Reads the parts one after the other. Each function is false where its part doesn't stand next.
class Reader {
public:
    // Keeps pointers into the text, which must outlive the reader. After a false the position and
    // the outputs can be half changed, so the caller has to give up then.
    Reader(std::string_view text, Iso8601ReadOptions options)
        : d_next(text.data()), d_end(text.data() + text.size()), d_options(options) {}

    bool readDate(Date* date) {
        int year = 0, month = 0, day = 0;
        if (!readDigits(4, &year) || !skip('-') || !readDigits(2, &month) || !skip('-') || !readDigits(2, &day) ||
            !SerialDateUtil::isValidYearMonthDay(year, month, day)) {
            return false;
        }
        *date = Date(year, month, day);
        return true;
    }

    // Microseconds since midnight: a leap second or the rounding of the fraction can lead into the next day. 24:00:00
    // is told apart from that.
    bool readTime(int64_t* microseconds, bool* is24) {
        int hour = 0, minute = 0, second = 0, fraction = 0;
        // The fraction is optional and stays 0 without a decimal sign. The number of places picks
        // where it rounds.
        if (!readDigits(2, &hour) || !skip(':') || !readDigits(2, &minute) || !skip(':') || !readDigits(2, &second) ||
            !(d_options.roundsToMilliseconds ? readFraction<3>(&fraction) : readFraction<6>(&fraction))) {
            return false;
        }
        // Thousandths become microseconds. A fraction of .9995 has been rounded to 1000 and so
        // adds a full second.
        if (d_options.roundsToMilliseconds) fraction *= 1000;
        *is24 = hour == 24;
        *microseconds = hour * MICROSECONDS_PER_HOUR + minute * MICROSECONDS_PER_MINUTE +
                        second * MICROSECONDS_PER_SECOND + fraction;
        // Hour 24 passes only as exactly 24:00:00, and a fraction that rounds to zero does no
        // harm. Second 60 passes in any minute: 23:59:60 gives a full day too, but with is24
        // false.
        return *is24 ? *microseconds == MICROSECONDS_PER_DAY : hour < 24 && minute < 60 && second <= 60;
    }

    // Ends the text. No zone counts as UTC.
    bool readZone(int* offset) {
        *offset = 0;
        if (d_next == d_end) return true;
        const char sign = *d_next++;
        if (sign != 'Z' && sign != 'z') {
            int hours = 0, minutes = 0;
            if ((sign != '+' && sign != '-') || !readDigits(2, &hours)) return false;
            if (!skip(':') && d_options.isStrict) return false;
            // These limits keep the offset within 1439 minutes either way, less than a day, as
            // WithOffset demands.
            if (!readDigits(2, &minutes) || hours > 23 || minutes > 59) return false;
            *offset = (sign == '-' ? -1 : 1) * (hours * 60 + minutes);
        }
        return d_next == d_end;
    }

    bool readDuration(qors::TimeInterval* duration) {
        int64_t seconds = 0;
        int nanoseconds = 0;
        // Something must follow the P, but the date units may all be missing, as in PT5M:
        // readUnits then reads nothing and succeeds.
        if (!skip('P') || d_next == d_end || !readUnits(s_dateUnits, &seconds, &nanoseconds)) return false;
        if (d_next != d_end) {
            // A T promises time units, so P1DT is refused.
            if (!skip('T') || d_next == d_end || !readUnits(s_timeUnits, &seconds, &nanoseconds)) return false;
        }
        // Nine places can round up to a full second, as .9999999995 does. On top of INT64_MAX
        // seconds there is no room for that carry.
        const bool isRoundedUp = nanoseconds == qors::TimeInterval::NANOSECONDS_PER_SECOND;
        if (d_next != d_end || (isRoundedUp && seconds == INT64_MAX)) return false;
        duration->setInterval(seconds, nanoseconds);
        return true;
    }

    bool skip(char expected) {
        if (d_next == d_end || *d_next != expected) return false;
        ++d_next;
        return true;
    }

    bool skipIfLax(char expected) { return !d_options.isStrict && skip(expected); }

private:
    static bool isDigit(char c) { return c >= '0' && c <= '9'; }

    bool readDigits(int count, int* value) {
        // Must come before the span, which would otherwise reach past the end of the text. The
        // position moves only when all the digits are there.
        if (d_end - d_next < count) return false;
        int number = 0;
        for (const char digit : std::span(d_next, count)) {
            if (!isDigit(digit)) return false;
            number = number * 10 + (digit - '0');
        }
        d_next += count;
        *value = number;
        return true;
    }

    // Optional. In units of its last place, rounded half up.
    template <int NUM_PLACES>
    bool readFraction(int* fraction) {
        if (!skip('.') && !skipIfLax(',')) return true;
        const char* const digits = d_next;
        // Takes in every digit, however many. Only those up to the first surplus one affect the
        // value.
        d_next = std::find_if_not(digits, d_end, [](char character) { return isDigit(character); });
        // Places that the text doesn't have count as 0, so .5 with three places gives 500.
        const auto digit = [&](int place) { return place < d_next - digits ? digits[place] - '0' : 0; };
        int number = 0;
        // With three places .1236 gives 123, and the fourth digit, 6, lifts it to 124. The result
        // can reach a full unit, 1000 here, which callers must carry.
        for (int place = 0; place < NUM_PLACES; ++place) number = number * 10 + digit(place);
        *fraction = number + (digit(NUM_PLACES) >= 5);
        // A decimal sign without a digit after it is an error.
        return d_next != digits;
    }

    // Counts with their units, in the units' order; each may be missing. Only seconds have a fraction.
    template <size_t size>
    bool readUnits(const DurationUnit (&units)[size], int64_t* seconds, int* nanoseconds) {
        // Each round ends on a designator, which the loop steps over, together with its unit. The
        // next search starts behind that unit, so 1D1W and 1D1D both fail. Anything but a digit,
        // such as the T, ends the loop.
        for (const DurationUnit* unit = units; d_next != d_end && isDigit(*d_next); ++unit, ++d_next) {
            int64_t count = 0;
            // The loop has made sure of a digit, so no minus sign gets in. A count too large for
            // int64_t comes back as an error.
            const auto [next, error] = std::from_chars(d_next, d_end, count);
            d_next = next;
            // Has to be noted before readFraction moves past the decimal sign. It is what refuses
            // 2.5H.
            const bool isWhole = d_next != d_end && *d_next != '.' && *d_next != ',';
            if (error != std::errc() || !readFraction<9>(nanoseconds) || d_next == d_end) return false;
            unit = std::find_if(unit, std::end(units), [&](const auto& other) { return other.designator == *d_next; });
            // The builtins return true on overflow. The sum runs on from the date units to the
            // time units, so it is checked at each addition.
            if (unit == std::end(units) || (!isWhole && unit->designator != 'S') ||
                __builtin_mul_overflow(count, unit->seconds, &count) ||
                __builtin_add_overflow(*seconds, count, seconds)) {
                return false;
            }
        }
        return true;
    }

    const char* d_next;
    const char* d_end;
    Iso8601ReadOptions d_options;
};

}  // namespace

int Iso8601Util::generateRaw(char* buffer, const Date& date, const Configuration&) {
    return int(write(buffer, date) - buffer);
}

int Iso8601Util::generateRaw(char* buffer, const Time& time, const Configuration& configuration) {
    return int(write(buffer, time, configuration) - buffer);
}

int Iso8601Util::generateRaw(char* buffer, const Datetime& datetime, const Configuration& configuration) {
    const Datetime value = datetime.normalized();
    char* text = write(buffer, value.date());
    *text++ = 'T';
    return int(write(text, value.time(), configuration) - buffer);
}

int Iso8601Util::generateRaw(char* buffer, const qors::TimeInterval& duration, const Configuration& configuration) {
    char* text = buffer;
    int64_t seconds = duration.seconds();
    const auto writeUnits = [&](std::span<const DurationUnit> units) {
        for (const DurationUnit& unit : units) {
            // Units that would be zero are left out: 93'784 seconds have no week, then give 1D, 2H
            // and 3M, and 4 seconds remain.
            if (seconds < unit.seconds) continue;
            text = std::to_chars(text, buffer + MAX_LENGTH, seconds / unit.seconds).ptr;
            *text++ = unit.designator;
            seconds %= unit.seconds;
        }
    };
    *text++ = 'P';
    writeUnits(s_dateUnits);
    *text++ = 'T';
    // Seconds are left out here because they are written below even when zero. That gives an empty
    // duration its PT0.000S.
    writeUnits(std::span(s_timeUnits).first(2));
    text = std::to_chars(text, buffer + MAX_LENGTH, seconds).ptr;
    if (const int precision = configuration.fractionalSecondPrecision()) {
        *text++ = configuration.useCommaForDecimalSign() ? ',' : '.';
        // Writes all six digits but steps over only the wanted ones, so the S lands on the first
        // surplus digit. This cuts instead of rounding, and the buffer needs room for six digits
        // at any precision.
        writeDigits(text, unsigned(duration.nanoseconds()) / 1000, 6);
        text += precision;
    }
    *text++ = 'S';
    return int(text - buffer);
}

int Iso8601Util::generateZone(char* buffer, int offset, const Configuration& configuration) {
    // Without this setting UTC is written as a zero offset with digits.
    if (offset == 0 && configuration.useZAbbreviationForUtc()) {
        *buffer = 'Z';
        return 1;
    }
    return int(writeOffset(buffer, offset, configuration.omitColonInZoneDesignator() ? "" : ":") - buffer);
}

int Iso8601Util::parse(DateTz* result, std::string_view text, ReadOptions options) {
    Reader reader(text, options);
    Date date;
    int offset = 0;
    if (!reader.readDate(&date) || !reader.readZone(&offset)) return -1;
    *result = {date, offset};
    return 0;
}

int Iso8601Util::parse(TimeTz* result, std::string_view text, ReadOptions options) {
    Reader reader(text, options);
    int64_t microseconds = 0;
    bool is24 = false;
    int offset = 0;
    // A bare time at 24:00 can't be moved by an offset, so the two are refused together.
    if (!reader.readTime(&microseconds, &is24) || !reader.readZone(&offset) || (is24 && offset)) return -1;
    *result = {is24 ? Time(24) : Time::fromMicroseconds(microseconds % MICROSECONDS_PER_DAY), offset};
    return 0;
}

int Iso8601Util::parse(DatetimeTz* result, std::string_view text, ReadOptions options) {
    Reader reader(text, options);
    Date date;
    int64_t microseconds = 0;
    bool is24 = false;
    int offset = 0;
    if (!reader.readDate(&date) || !(reader.skip('T') || reader.skipIfLax('t')) ||
        !reader.readTime(&microseconds, &is24) || !reader.readZone(&offset) ||
        (is24 && offset && !options.takesDatetimeAt24WithOffset)) {
        return -1;
    }
    // 24:00 stays on its own date, while a leap second or a rounded fraction moves on:
    // 2020-12-31T23:59:60 becomes midnight of January 1, 2021. On the last day of the calendar
    // there is no next day, and the text is refused.
    const bool isNextDay = !is24 && microseconds >= MICROSECONDS_PER_DAY;
    if (isNextDay && date.addDaysIfValid(1)) return -1;
    const Datetime datetime(date, Time::fromMicroseconds(microseconds - (isNextDay ? MICROSECONDS_PER_DAY : 0)));
    *result = {datetime, offset};
    return 0;
}

int Iso8601Util::parse(Date* result, std::string_view text, ReadOptions options) {
    DateTz value;
    if (parse(&value, text, options)) return -1;
    *result = value.local();
    return 0;
}

int Iso8601Util::parse(Time* result, std::string_view text, ReadOptions options) {
    TimeTz value;
    if (parse(&value, text, options)) return -1;
    *result = value.local();
    // Local minus offset is UTC: 00:30+01:00 becomes 23:30. The day passed is dropped, as a time
    // has no date to carry it. Without an offset nothing is added, so 24:00 stays 24:00.
    if (value.offset()) result->addMinutes(-value.offset());
    return 0;
}

int Iso8601Util::parse(Datetime* result, std::string_view text, ReadOptions options) {
    DatetimeTz value;
    if (parse(&value, text, options)) return -1;
    Datetime utc = value.local();
    // Here the date does move along, so a text near either end of the calendar can be valid and
    // still have no UTC value; that fails before the result is touched.
    if (value.offset() && utc.addMicrosecondsIfValid(-value.offset() * MICROSECONDS_PER_MINUTE)) return -1;
    *result = utc;
    return 0;
}

int Iso8601Util::parse(qors::TimeInterval* duration, std::string_view text) {
    // The default options are lax, so a decimal comma is taken in a duration as well.
    return Reader(text, {}).readDuration(duration) ? 0 : -1;
}

std::ostream& Iso8601UtilConfiguration::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const qorim::Printer printer(&stream, level, spacesPerLevel);
    printer.start();
    printer.printAttribute("fractionalSecondPrecision", d_fractionalSecondPrecision);
    printer.printAttribute("omitColonInZoneDesignator", d_omitColonInZoneDesignator);
    printer.printAttribute("useCommaForDecimalSign", d_useCommaForDecimalSign);
    printer.printAttribute("useZAbbreviationForUtc", d_useZAbbreviationForUtc);
    printer.end();
    return stream;
}

std::ostream& operator<<(std::ostream& stream, const Iso8601UtilConfiguration& configuration) {
    // Prints on one line, whereas print leaves the layout to its caller. Keep the values in the
    // same order as there, since no names tell them apart.
    const qorim::Printer printer(&stream, 0, -1);
    printer.start();
    printer.printAttribute("", configuration.fractionalSecondPrecision());
    printer.printAttribute("", configuration.omitColonInZoneDesignator());
    printer.printAttribute("", configuration.useCommaForDecimalSign());
    printer.printAttribute("", configuration.useZAbbreviationForUtc());
    printer.end();
    return stream;
}

}  // namespace Tarnwell::qent
