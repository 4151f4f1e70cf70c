/*
 * Reads and writes numbers, strings, dates and times as text, on top of ParseUtil and
 * FloatDecimalUtil. The readers move a view forward, collect the parts in locals and store the
 * value once the whole has been read, so a failure leaves the value alone while the text may have
 * advanced. The longer date and time types are read by calling the shorter readers in turn. The
 * writers append to the string; parseDouble and appendDouble both pass through DecimalForm.
 */
#include "qoxut_valuetext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "qenb_stringutil.h"
#include "qent_text.h"
#include "qoxut_floatdecimalutil.h"

namespace Tarnwell::qoxut {
namespace {

using Text = std::string_view;

// A single character either matches or isn't taken, so after a failed skip another one can be
// tried at the same place.
bool skip(Text* text, char expected) { return ParseUtil::match(text, {&expected, 1}) == 0; }

int nextDigit(Text text) { return text.empty() ? -1 : ParseUtil::digitValue(text.front(), 10); }

int parseDecimalForm(Text* text, DecimalForm* number) {
    number->isNegative = skip(text, '-');
    if (!number->isNegative) skip(text, '+');

    int64_t exponent = 0;
    // place is the weight of the next digit. After 18 significant digits it is 0: further ones add
    // nothing to the mantissa but still count in the exponent.
    uint64_t place = DecimalForm::FIRST_PLACE;
    bool hasDigits = false;
    for (const bool isFraction : {false, true}) {
        if (isFraction && !skip(text, '.')) break;
        for (int digit; (digit = nextDigit(*text)) != -1; text->remove_prefix(1)) {
            hasDigits = true;
            // Zeros before the first other digit aren't stored; in the fraction each lowers the
            // exponent: 0.05 gives 5 x 10^17 and -1, while 12.5 gives 125 x 10^15 and 2.
            if (digit == 0 && number->mantissa == 0) {
                exponent -= isFraction;
                continue;
            }
            exponent += !isFraction;
            number->mantissa += digit * place;
            place /= 10;
        }
    }
    if (!hasDigits) return 1;

    int64_t written = 0;
    if ((skip(text, 'e') || skip(text, 'E')) && ValueText::parseInt64(text, &written)) return 1;
    // written is checked first, so that the sum can't overflow int64_t.
    if (!std::in_range<int>(written) || !std::in_range<int>(exponent + written)) return 1;
    number->exponent = int(exponent + written);
    return 0;
}

// Characters, plain or escaped, up to the end of the text or a plain one for which isEnd is true.
template <class IsEnd>
int parseCharacters(Text* text, std::string* characters, IsEnd isEnd) {
    // An escape sequence is taken whole below, so an escaped quote never reaches isEnd and doesn't
    // end a quoted string.
    while (!text->empty() && text->front() != '\0' && !isEnd(text->front())) {
        // The character is read into a place appended for it, which stays after a failure; callers
        // therefore pass a local string.
        if (ParseUtil::parseChar(text, &characters->append(1, 0).back())) return 1;
    }
    return 0;
}

int parseWord(Text* text, std::string* value, bool endsAtQuote) {
    const auto isEnd = [&](char next) { return qenb::StringUtil::isSpace(next) || (endsAtQuote && next == '"'); };
    std::string word;
    if (parseCharacters(text, &word, isEnd) || word.empty()) return 1;
    *value = std::move(word);
    return 0;
}

struct Day {
    int year = 0, month = 0, day = 0;

    int parseYear(Text* text) { return ParseUtil::parsePositiveDecimal(text, &year, 4, 9999, 9999); }
    int parseMonth(Text* text) { return ParseUtil::parsePositiveDecimal(text, &month, 2, 99, 12); }
    int parseDay(Text* text) { return ParseUtil::parsePositiveDecimal(text, &day, 2, 99, 31); }
    bool isValid() const { return qent::SerialDateUtil::isValidYearMonthDay(year, month, day); }

    int parseNumbers(Text* text) {
        if (parseYear(text)) return 1;
        // The first separator decides for both: 2024/01-15 fails.
        const char separator = text->starts_with('/') ? '/' : '-';
        return !skip(text, separator) || parseMonth(text) || !skip(text, separator) || parseDay(text) || !isValid();
    }

    int parseWithMonthName(Text* text) {
        static constexpr Text NAMES[] = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                         "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
        if (parseDay(text)) return 1;
        // An unknown name yields the end of NAMES, and so month 13.
        month = int(std::ranges::find(NAMES, text->substr(0, 3)) - NAMES) + 1;
        if (month > 12) return 1;
        text->remove_prefix(3);
        return parseYear(text) || !isValid();
    }
};

// A failure leaves the text at the start of the field.
int parseField(Text* text, int* value, size_t minNumDigits, int maximum) {
    Text rest = *text;
    uint64_t number = 0;
    if (ParseUtil::parseUnsignedDigits(&rest, &number, 10, 99, 2) || text->size() - rest.size() < minNumDigits ||
        number > uint64_t(maximum)) {
        return 1;
    }
    *text = rest;
    *value = int(number);
    return 0;
}

template <class Local>
int parseWithOffset(Text* text, qent::WithOffset<Local>* value, int (*parseLocal)(Text*, Local*)) {
    Local local;
    int offset = 0;
    if (parseLocal(text, &local) || ValueText::parseOffset(text, &offset)) return 1;
    *value = {local, offset};
    return 0;
}

template <class Real>
void appendSixDigits(std::string* text, Real value) {
    char digits[24];
    text->append(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::general, 6).ptr - digits);
}

// The digits below the place are noise where they are within a tenth of it.
void appendWithoutNoise(std::string* text, double value, uint64_t place) {
    if (!std::isfinite(value)) return ValueText::formatDouble(text, value);
    auto [isNegative, mantissa, exponent] = FloatDecimalUtil::toDecimal(value);
    if (mantissa == 0) return void(text->append("0.0"));

    // With place 1000, 0.1 has the mantissa 100000000000000006 and the tail 6, which is dropped;
    // 0.3 has 299999999999999989 and the tail 989, which is rounded up. A tail between the two
    // limits stays whole.
    const uint64_t tail = mantissa % place;
    if (tail < place / 10) mantissa -= tail;
    if (tail > place - place / 10) mantissa += place - tail;
    // Rounding up can carry through all digits: 999999999999999950 becomes 10^18, which has one
    // digit more, so the point moves with it.
    if (mantissa == DecimalForm::FIRST_PLACE * 10) ++exponent;

    std::string digits = std::to_string(mantissa);
    // Plain notation serves from 0.01 to below 1000: 0.001 becomes 1e-3, and 1000 becomes 1e3.
    const bool isScientific = exponent < -1 || exponent > 3;
    const size_t numWhole = isScientific ? 1 : std::max(exponent, 1);
    // Exponent 0 needs one zero in front and -1 two: 0.01 is 001 before the point goes in behind
    // the first digit.
    if (!isScientific && exponent < 1) digits.insert(0, 1 - exponent, '0');
    // Cuts trailing zeros, but not those before the point: 100 keeps its three digits.
    digits.resize(std::max(digits.find_last_not_of('0') + 1, numWhole));
    if (digits.size() > numWhole) digits.insert(numWhole, 1, '.');

    if (isNegative) text->push_back('-');
    text->append(digits);
    if (isScientific) ValueText::appendInt(&text->append("e"), exponent - 1);
}

void appendDigits(std::string* text, int value, int count) {
    char digits[4];
    text->append(digits, qent::writeDigits(digits, value, count) - digits);
}

}  // namespace

int ValueText::parseFloat(Text* text, float* value) {
    double wide = 0;
    // 1e39 is a double but too large for a float, and fails here.
    if (parseDouble(text, &wide) || std::isinf(static_cast<float>(wide))) return 1;
    *value = std::abs(wide) < 0x1p-127 ? 0 : static_cast<float>(wide);
    return 0;
}

int ValueText::parseDouble(Text* text, double* value) {
    DecimalForm number;
    return parseDecimalForm(text, &number) || FloatDecimalUtil::toDouble(value, number);
}

int ValueText::parseDelimitedString(Text* text, std::string* value, char open, char close) {
    std::string characters;
    // A NUL for open or close means that there is no such delimiter; without close, everything up
    // to the end or a NUL is taken.
    if ((open && !skip(text, open)) || parseCharacters(text, &characters, [&](char next) { return next == close; }) ||
        (close && !skip(text, close))) {
        return 1;
    }
    *value = std::move(characters);
    return 0;
}

int ValueText::parseUnquotedString(Text* text, std::string* value) { return parseWord(text, value, false); }
int ValueText::parseUnquotedToken(Text* text, std::string* value) { return parseWord(text, value, true); }

int ValueText::parseDate(Text* text, qent::Date* value) {
    Day date;
    // The copy is made before parseNumbers moves the text, for the form with a month name,
    // 15JAN2024. If both fail, the text stands where the first stopped.
    if (Text again = *text; date.parseNumbers(text)) {
        if (date.parseWithMonthName(&again)) return 1;
        *text = again;
    }
    *value = {date.year, date.month, date.day};
    return 0;
}

int ValueText::parseTime(Text* text, qent::Time* value) {
    int hour = 0, minute = 0, second = 0;
    uint64_t fraction = 0;
    if (parseField(text, &hour, 1, 24) || !skip(text, ':') || parseField(text, &minute, 2, 59)) return 1;
    if (skip(text, ':')) {
        if (parseField(text, &second, 2, 59)) return 1;
        if (skip(text, '.')) {
            const size_t sizeBefore = text->size();
            if (ParseUtil::parseUnsignedDigits(text, &fraction, 10, 999'999, 6)) return 1;
            // Fills up to microseconds: .5 is read as 5 and becomes 500000, which is 500
            // milliseconds.
            for (size_t numDigits = sizeBefore - text->size(); numDigits < 6; ++numDigits) fraction *= 10;
        }
    }
    const int millisecond = int(fraction / 1000), microsecond = int(fraction % 1000);
    // parseField lets hour 24 through; whether it goes with the other fields is decided here.
    if (!qent::Time::isValid(hour, minute, second, millisecond, microsecond)) return 1;
    value->setTime(hour, minute, second, millisecond, microsecond);
    return 0;
}

int ValueText::parseDatetime(Text* text, qent::Datetime* value) {
    qent::Date date;
    qent::Time time;
    if (parseDate(text, &date) || !(skip(text, ' ') || skip(text, '_')) || parseTime(text, &time)) return 1;
    *value = qent::Datetime(date, time);
    return 0;
}

int ValueText::parseOffset(Text* text, int* minutes) {
    const bool isNegative = skip(text, '-');
    int hour = 0, minute = 0;
    // Two digits each and no colon: -0530 gives -(5 * 60 + 30) = -330.
    if (!(isNegative || skip(text, '+')) || parseField(text, &hour, 2, 23) || parseField(text, &minute, 2, 59))
        return 1;
    *minutes = (isNegative ? -1 : 1) * (hour * 60 + minute);
    return 0;
}

int ValueText::parseDateTz(Text* text, qent::DateTz* value) { return parseWithOffset(text, value, parseDate); }
int ValueText::parseTimeTz(Text* text, qent::TimeTz* value) { return parseWithOffset(text, value, parseTime); }
int ValueText::parseDatetimeTz(Text* text, qent::DatetimeTz* value) {
    return parseWithOffset(text, value, parseDatetime);
}

void ValueText::formatDouble(std::string* text, double value) { appendSixDigits(text, value); }
void ValueText::formatLongDouble(std::string* text, long double value) { appendSixDigits(text, value); }

// The place leaves 6 of the 18 digits in front of it for a float, and 15 for a double.
void ValueText::appendFloat(std::string* text, float value) { appendWithoutNoise(text, value, 1'000'000'000'000); }
void ValueText::appendDouble(std::string* text, double value) { appendWithoutNoise(text, value, 1'000); }

void ValueText::appendChar(std::string* text, char value) {
    if (const size_t place = ParseUtil::ESCAPED_CHARACTERS.find(value); place != Text::npos) {
        text->append({'\\', ParseUtil::ESCAPE_LETTERS[place]});
    } else if (value == '\0') {
        text->append("\\0");
    } else if (value < ' ' || value > '~') {
        // Two hex digits, as parseEscape reads no more than two: a digit that follows isn't drawn
        // in.
        appendInt(&text->append(uint8_t(value) < 16 ? "\\x0" : "\\x"), uint8_t(value), 16);
    } else {
        text->push_back(value);
    }
}

void ValueText::appendString(std::string* text, Text value) {
    // Unquoted, white space would end the word, parseWord refuses an empty one, and
    // ParseUtil::skipWhiteSpace would take a start like that of a comment for one.
    const bool isQuoted = value.empty() || value.starts_with(']') || value.starts_with("//") ||
                          value.starts_with("/*") || std::ranges::any_of(value, qenb::StringUtil::isSpace);
    if (isQuoted) text->push_back('"');
    for (size_t i = 0; i < value.size(); ++i) {
        appendChar(text, value[i]);
        // Else the digit would be read as a part of the escape sequence.
        if (value[i] == '\0' && i + 1 < value.size() && ParseUtil::digitValue(value[i + 1], 8) != -1)
            text->append("00");
    }
    if (isQuoted) text->push_back('"');
}

void ValueText::appendDate(std::string* text, qent::Date value) {
    appendDigits(text, value.year(), 4);
    appendDigits(&text->append("/"), value.month(), 2);
    appendDigits(&text->append("/"), value.day(), 2);
}

void ValueText::appendTime(std::string* text, qent::Time value) {
    char digits[24];
    text->append(digits, qent::writeTimeOfDay(digits, value.microsecondsSinceMidnight(), 6) - digits);
}

void ValueText::appendOffset(std::string* text, int minutes) {
    // Whole days are dropped, and the rest is written as hours and minutes: -330 gives 5 * 100 +
    // 30, and so -0530.
    const int withinDay = std::abs(minutes % (24 * 60));
    text->push_back(minutes < 0 ? '-' : '+');
    appendDigits(text, withinDay / 60 * 100 + withinDay % 60, 4);
}

}  // namespace Tarnwell::qoxut
