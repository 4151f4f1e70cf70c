#include "zrkapi_datetimetextutil.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstdlib>
#include <optional>

#include "qent_calendar.h"

namespace Tarnwell {
namespace {

constexpr uint64_t picosecondsPerMillisecond = 1'000'000'000;
constexpr uint64_t picosecondsPerSecond = 1000 * picosecondsPerMillisecond;

constexpr std::string_view digitCharacters = "0123456789";
constexpr int unknownNumber = -1;

// Takes the digits of a part, behind its separator where it has one; nothing if they aren't there.
std::optional<int> takeNumber(std::string_view* text, std::string_view separator, size_t numDigits) {
    if (!text->starts_with(separator)) return {};
    const std::string_view digits = text->substr(separator.size(), numDigits);
    if (digits.size() < numDigits || digits.find_first_not_of("0123456789?") != digits.npos) return {};
    text->remove_prefix(separator.size() + numDigits);
    if (digits.find('?') != digits.npos) return unknownNumber;
    int number = 0;
    for (const char digit : digits) number = number * 10 + (digit - '0');
    return number;
}

void takeFraction(std::string_view* text, zrkapi_HighPrecisionDatetime* value) {
    if (!text->starts_with('.') && !text->starts_with(',')) return;
    const std::string_view digits = text->substr(1, text->find_first_not_of(digitCharacters, 1) - 1);
    const bool isCutByQuestionMark = text->substr(1 + digits.size()).starts_with('?');
    if (!digits.empty()) {
        uint64_t picoseconds = 0, unit = picosecondsPerSecond / 10;
        for (const char digit : digits) {
            picoseconds += (digit - '0') * unit;
            unit /= 10;
        }
        value->datetime.milliseconds = static_cast<uint16_t>(picoseconds / picosecondsPerMillisecond);
        value->picoseconds = static_cast<uint32_t>(picoseconds % picosecondsPerMillisecond);
        value->datetime.parts |= ZRKAPI_DATETIME_FRACTION;
    }
    if (!digits.empty() || isCutByQuestionMark) text->remove_prefix(1 + digits.size() + isCutByQuestionMark);
}

// "+01:30", "+0130", "+01" or "Z"; less than a day. Behind a day or an hour alone, "-15" isn't one, but "-15:00" is.
void takeOffset(std::string_view* text, zrkapi_Datetime* value) {
    std::string_view rest = *text;
    const bool isNegative = rest.starts_with('-');
    const bool hasSign = isNegative || rest.starts_with('+');
    if (hasSign) rest.remove_prefix(1);
    int hours = 0, minutes = 0;
    if (rest.starts_with('Z')) {
        rest.remove_prefix(1);
    } else {
        hours = takeNumber(&rest, "", 2).value_or(unknownNumber);
        const bool hasColon = rest.starts_with(':');
        minutes = std::max(takeNumber(&rest, hasColon ? ":" : "", 2).value_or(0), 0);
        if (!hasSign || hours == unknownNumber || hours >= 24 || minutes >= 60) return;
        if (isNegative && !hasColon && !(value->parts & ZRKAPI_DATETIME_MINUTES)) return;
    }
    *text = rest;
    minutes += hours * 60;
    value->offset = static_cast<int16_t>(isNegative ? -minutes : minutes);
    value->parts |= ZRKAPI_DATETIME_OFFSET;
}

char* writeDigits(char* text, uint64_t number, size_t minimumDigits) {
    char digits[20];
    const size_t numDigits = std::to_chars(digits, std::end(digits), number).ptr - digits;
    text = std::fill_n(text, minimumDigits - std::min(minimumDigits, numDigits), '0');
    return std::copy_n(digits, numDigits, text);
}

}  // namespace

zrkapi_HighPrecisionDatetime HighPrecisionDatetimeUtil::keepParts(const zrkapi_HighPrecisionDatetime& value,
                                                                  int parts) {
    parts &= value.datetime.parts;
    zrkapi_HighPrecisionDatetime kept = parts & (ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION) ? value : unknown;
    const zrkapi_Datetime& date = parts & ZRKAPI_DATETIME_DATE ? value.datetime : unknown.datetime;
    kept.datetime.year = date.year;
    kept.datetime.month = date.month;
    kept.datetime.day = date.day;
    kept.datetime.offset = parts & ZRKAPI_DATETIME_OFFSET ? value.datetime.offset : int16_t{0};
    kept.datetime.parts = static_cast<uint8_t>(parts);
    return kept;
}

void HighPrecisionDatetimeUtil::setDate(zrkapi_HighPrecisionDatetime* value, qent::Date date) {
    int year = 0, month = 0, day = 0;
    date.getYearMonthDay(&year, &month, &day);
    value->datetime.year = static_cast<uint16_t>(year);
    value->datetime.month = static_cast<uint8_t>(month);
    value->datetime.day = static_cast<uint8_t>(day);
    value->datetime.parts |= ZRKAPI_DATETIME_DATE;
}

void HighPrecisionDatetimeUtil::setTime(zrkapi_HighPrecisionDatetime* value, qent::Time time) {
    value->datetime.hours = static_cast<uint8_t>(time.hour());
    value->datetime.minutes = static_cast<uint8_t>(time.minute());
    value->datetime.seconds = static_cast<uint8_t>(time.second());
    value->datetime.milliseconds = static_cast<uint16_t>(time.millisecond());
    value->picoseconds = time.microsecond() * 1'000'000u;
    value->datetime.parts |= ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION;
}

bool HighPrecisionDatetimeUtil::isValid(const zrkapi_HighPrecisionDatetime& value) {
    const zrkapi_Datetime& datetime = value.datetime;
    if (datetime.parts & ZRKAPI_DATETIME_DATE &&
        !qent::SerialDateUtil::isValidYearMonthDay(datetime.year, datetime.month, datetime.day)) {
        return false;
    }
    if (!(datetime.parts & (ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION))) return true;
    const uint64_t fraction = datetime.milliseconds * picosecondsPerMillisecond + value.picoseconds;
    return datetime.hours < 24 && datetime.minutes < 60 && datetime.seconds < 60 && datetime.milliseconds < 1000 &&
           (!(datetime.parts & ZRKAPI_DATETIME_FRACTION) || fraction < picosecondsPerSecond);
}

zrkapi_HighPrecisionDatetime DatetimeTextUtil::parse(std::string_view text, std::string_view* rest) {
    zrkapi_HighPrecisionDatetime value = HighPrecisionDatetimeUtil::unknown;
    zrkapi_Datetime& datetime = value.datetime;
    const auto take = [&](std::string_view separator, size_t numDigits, int part, auto* member) {
        const std::optional<int> number = takeNumber(&text, separator, numDigits);
        if (number && *number != unknownNumber) {
            *member = static_cast<std::decay_t<decltype(*member)>>(*number);
            datetime.parts |= part;
        }
        return number.has_value();
    };
    const size_t length = text.size();
    take("", 4, ZRKAPI_DATETIME_YEAR, &datetime.year);
    const bool hasDay =
        take("-", 2, ZRKAPI_DATETIME_MONTH, &datetime.month) && take("-", 2, ZRKAPI_DATETIME_DAY, &datetime.day);

    // A time is alone, or behind its mark or a day: there is none in "20240229", nor in "2024-02-29:10:30".
    const bool isMarked = text.starts_with('T') || (hasDay && text.starts_with(' '));
    if (isMarked) text.remove_prefix(1);
    if (isMarked || text.size() == length || text.starts_with('?') || (hasDay && !text.starts_with(':'))) {
        take("", 2, ZRKAPI_DATETIME_HOURS, &datetime.hours);
        if (take(":", 2, ZRKAPI_DATETIME_MINUTES, &datetime.minutes) &&
            take(":", 2, ZRKAPI_DATETIME_SECONDS, &datetime.seconds)) {
            takeFraction(&text, &value);
        }
    }
    takeOffset(&text, &datetime);
    if (rest) *rest = text;
    return value;
}

std::string_view DatetimeTextUtil::format(const zrkapi_HighPrecisionDatetime& value, char (&buffer)[maxLength]) {
    const zrkapi_Datetime& datetime = value.datetime;
    const auto has = [&](int parts) { return (datetime.parts & parts) != 0; };
    char* end = buffer;
    const auto write = [&](std::string_view separator, bool isKnown, uint64_t number, size_t numDigits) {
        end = std::copy(separator.begin(), separator.end(), end);
        end = isKnown ? writeDigits(end, number, numDigits) : std::fill_n(end, numDigits, '?');
    };

    const bool hasDate = has(ZRKAPI_DATETIME_DATE), hasTime = has(ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION);
    if (hasDate) {
        write("", has(ZRKAPI_DATETIME_YEAR), datetime.year, 4);
        if (has(ZRKAPI_DATETIME_MONTH | ZRKAPI_DATETIME_DAY)) {
            write("-", has(ZRKAPI_DATETIME_MONTH), datetime.month, 2);
        }
        if (has(ZRKAPI_DATETIME_DAY)) write("-", true, datetime.day, 2);
        if (has(ZRKAPI_DATETIME_TIME)) *end++ = 'T';
    }
    if (hasTime || (!hasDate && has(ZRKAPI_DATETIME_OFFSET))) {
        write("", has(ZRKAPI_DATETIME_HOURS), datetime.hours, 2);
        if (has(ZRKAPI_DATETIME_MINUTES | ZRKAPI_DATETIME_SECONDS | ZRKAPI_DATETIME_FRACTION)) {
            write(":", has(ZRKAPI_DATETIME_MINUTES), datetime.minutes, 2);
        }
        if (has(ZRKAPI_DATETIME_SECONDS | ZRKAPI_DATETIME_FRACTION)) {
            write(":", has(ZRKAPI_DATETIME_SECONDS), datetime.seconds, 2);
        }
    }
    if (has(ZRKAPI_DATETIME_FRACTION)) {
        // As many groups of three digits as the fraction needs, at least one.
        uint64_t fraction = datetime.milliseconds * picosecondsPerMillisecond + value.picoseconds;
        size_t numDigits = 12;
        for (; numDigits > 3 && fraction % 1000 == 0; numDigits -= 3) fraction /= 1000;
        write(".", true, fraction, numDigits);
    }
    if (has(ZRKAPI_DATETIME_OFFSET)) {
        const unsigned minutes = std::abs(datetime.offset);
        write(datetime.offset < 0 ? "-" : "+", true, minutes / 60, 2);
        write(":", true, minutes % 60, 2);
    }
    return {buffer, end};
}

}  // namespace Tarnwell
