// BerUtil's dates and times.
#include <algorithm>

#include "qent_iso8601util.h"
#include "qutber_berencoderoptions.h"
#include "qutber_berutil.h"

namespace Tarnwell::qutber {
namespace {

// Binary dates count days from here, so 2020-01-01 is 0 and 2019-12-31 is -1.
constexpr int EPOCH = qent::GregorianDateUtil::ymdToSerial(2020, 1, 1);
constexpr int64_t MILLISECONDS_PER_DAY = 86'400'000;
constexpr int OFFSET_LENGTH = 2;

// The length of the contents tells their form. In the binary one an offset stands before the number.
struct Form {
    int maxNumber;  // longer contents begin with an offset
    int maxBinary;  // longer ones are text
};
template <class T>
constexpr Form FORM{};
template <>
constexpr Form FORM<qent::Date>{3, 3};
template <>
constexpr Form FORM<qent::DateTz>{3, 5};
template <>
constexpr Form FORM<qent::Time>{4, 4};
template <>
constexpr Form FORM<qent::TimeTz>{4, 6};
template <>
constexpr Form FORM<qent::Datetime>{7, 9};
// Seven octets are a number alone for Datetime, but an offset with five octets of number for
// DatetimeTz.
template <>
constexpr Form FORM<qent::DatetimeTz>{6, 9};

// These are the characters without the terminating null: 10 for a date, 15 for a time and 26 for a
// datetime.
template <class Local>
constexpr int MAX_TEXT_WITHOUT_OFFSET = std::is_same_v<Local, qent::Date>   ? sizeof "2020-01-01" - 1
                                        : std::is_same_v<Local, qent::Time> ? sizeof "00:00:00.000000" - 1
                                                                            : sizeof "2020-01-01T00:00:00.000000" - 1;

int64_t toNumber(const qent::Date& date) {
    return qent::GregorianDateUtil::ymdToSerial(date.year(), date.month(), date.day()) - EPOCH;
}
// The division drops what is below a millisecond, and the remainder turns 24:00, which is
// 86,400,000, into 0.
int64_t toNumber(const qent::Time& time) { return time.microsecondsSinceMidnight() / 1000 % MILLISECONDS_PER_DAY; }
int64_t toNumber(const qent::Datetime& datetime) {
    return toNumber(datetime.date()) * MILLISECONDS_PER_DAY + toNumber(datetime.time());
}

int fromNumber(int64_t days, qent::Date* date) {
    // This has to come before the cast: it keeps the serial between 1 and MAX_SERIAL, so neither
    // the cast nor the sum can overflow.
    if (days <= -EPOCH || days > qent::GregorianDateUtil::MAX_SERIAL - EPOCH) return -1;
    int year = 0, month = 0, day = 0;
    qent::GregorianDateUtil::serialToYmd(static_cast<int>(days) + EPOCH, &year, &month, &day);
    // The serial also counts the days that were skipped in September 1752. They have a number but
    // are no valid date.
    if (!qent::SerialDateUtil::isValidYearMonthDay(year, month, day)) return -1;
    *date = qent::Date(year, month, day);
    return 0;
}
int fromNumber(int64_t milliseconds, qent::Time* time) {
    // The upper bound itself is allowed, since 86,400,000 is 24:00.
    if (milliseconds < 0 || milliseconds > MILLISECONDS_PER_DAY) return -1;
    *time = qent::Time::fromMicroseconds(milliseconds * 1000);
    return 0;
}
int fromNumber(int64_t milliseconds, qent::Datetime* datetime) {
    int64_t ofDay = milliseconds % MILLISECONDS_PER_DAY;
    // The remainder of a negative number is negative, so it is moved into the day before. For -1
    // it becomes 86,399,999, and the division below then gives day -1, which is 2019-12-31.
    if (ofDay < 0) ofDay += MILLISECONDS_PER_DAY;
    qent::Date date;
    if (fromNumber((milliseconds - ofDay) / MILLISECONDS_PER_DAY, &date) != 0) return -1;
    *datetime = qent::Datetime(date, qent::Time::fromMicroseconds(ofDay * 1000));
    return 0;
}

bool isValid(const qent::Date& date) { return date.isValid(); }
bool isValid(const qent::Time&) { return true; }
bool isValid(const qent::Datetime& datetime) { return datetime.date().isValid(); }

// 24:00 stands for no time, which has no offset either.
bool hasTime(const qent::Date&) { return true; }
bool hasTime(const qent::Time& time) { return !time.isUnset(); }
bool hasTime(const qent::Datetime& datetime) { return hasTime(datetime.time()); }

template <class Local>
bool isValid(const qent::WithOffset<Local>& value) {
    return isValid(value.local()) && value.isValidOffset(value.offset()) &&
           (value.offset() == 0 || hasTime(value.local()));
}

// A time of day is written as it is.
template <class T>
bool isWritable(const T& value) {
    return std::is_same_v<T, qent::TimeTz> || isValid(value);
}

// Until 1752 dates count on a calendar with more leap days than the one of the binary form.
bool hasNumber(const qent::Date& date) {
    // 1700-02-29 is such a leap day. The Gregorian calendar lacks it, so it has no number of its
    // own.
    return qent::GregorianDateUtil::isValidYearMonthDay(date.year(), date.month(), date.day());
}
bool hasNumber(const qent::Time&) { return true; }
bool hasNumber(const qent::Datetime& datetime) { return hasNumber(datetime.date()); }

// Contents longer than maxNumber start with two octets of offset. For a DateTz, FF C4 00 01 has 4
// octets, more than 3, so the offset is -60 and the number is 1, which is 2020-01-02. The offset
// isn't checked here but in get, and value stays as it was on failure.
template <class Local>
int getBinary(std::streambuf* streamBuf, qent::WithOffset<Local>* value, int length, int maxNumber) {
    short offset = 0;
    if (length > maxNumber) {
        if (BerUtil::getIntegerValue(streamBuf, &offset, OFFSET_LENGTH) != 0) return -1;
        length -= OFFSET_LENGTH;
    }
    int64_t number = 0;
    Local local;
    if (BerUtil::getIntegerValue(streamBuf, &number, length) || fromNumber(number, &local)) return -1;
    *value = {local, offset};
    return 0;
}

template <class Local>
int putBinary(std::streambuf* streamBuf, const qent::WithOffset<Local>& value) {
    constexpr int maxNumber = FORM<qent::WithOffset<Local>>.maxNumber;
    if (!hasNumber(value.local())) return -1;
    const int64_t number = toNumber(value.local());
    int length = BerUtil::numBytesToEncode(number);
    // An offset of 0 is left out because getBinary assumes it. If the number is too long to stand
    // alone, even 0 has to be written, or its first octets would be read as an offset.
    if (value.offset() == 0 && length <= maxNumber) return BerUtil::putIntegerValue(streamBuf, number);

    // For a DatetimeTz at the epoch with offset 60 the number needs 1 octet but gets 6 + 1 - 2 =
    // 5, which makes 7 octets in all.
    length = std::max(length, maxNumber + 1 - OFFSET_LENGTH);  // so long that it can't be taken for a number alone
    if (BerUtil::putLength(streamBuf, OFFSET_LENGTH + length) != 0) return -1;
    if (BerUtil::putIntegerGivenLength(streamBuf, value.offset(), OFFSET_LENGTH) != 0) return -1;
    return BerUtil::putIntegerGivenLength(streamBuf, number, length);
}

template <class T>
int getText(std::streambuf* streamBuf, T* value, int length) {
    // The usual text fits on the stack. Fewer octets than announced are a failure.
    if (length <= qent::Iso8601Util::MAX_LENGTH) {
        char text[qent::Iso8601Util::MAX_LENGTH];
        if (streamBuf->sgetn(text, length) != length) return -1;
        return qent::Iso8601Util::parse(value, {text, static_cast<size_t>(length)});
    }
    std::string text;  // a fraction may have any number of digits
    return BerUtil::getStringValue(streamBuf, &text, length) ? -1 : qent::Iso8601Util::parse(value, text);
}

template <class T>
int putText(std::streambuf* streamBuf, const T& value, int fractionalSecondPrecision) {
    qent::Iso8601Util::Configuration configuration;
    configuration.setFractionalSecondPrecision(fractionalSecondPrecision);
    char text[qent::Iso8601Util::MAX_LENGTH];
    const size_t length = qent::Iso8601Util::generateRaw(text, value, configuration);
    return BerUtil::putStringValue(streamBuf, {text, length});
}

// This is true for types with a member offset(), and lets get and put choose their branch at
// compile time.
template <class T>
constexpr bool HAS_OFFSET = requires(T value) {
    value.offset();
};

template <class T>
int get(std::streambuf* streamBuf, T* value, int length) {
    // Text is always longer than the binary form: 01:02:03 already has 8 characters, while a
    // binary time has at most 6 octets.
    if (length > FORM<T>.maxBinary) return getText(streamBuf, value, length);
    if constexpr (HAS_OFFSET<T>) {
        // The value has been assigned by the time isValid refuses it, so a caller must not use it
        // after a failure.
        return getBinary(streamBuf, value, length, FORM<T>.maxNumber) || !isValid(*value) ? -1 : 0;
    } else {
        // An offset that precedes the number is read and dropped, as the plain type can't hold it.
        qent::WithOffset<T> withOffset;
        if (getBinary(streamBuf, &withOffset, length, FORM<T>.maxNumber) != 0) return -1;
        *value = withOffset.local();
        return 0;
    }
}

template <class T>
int put(std::streambuf* streamBuf, const T& value, const BerEncoderOptions* options) {
    // Both forms refuse the same invalid values here; putBinary additionally refuses dates without
    // a number.
    if (!isWritable(value)) return -1;
    if (!options || !options->encodeDateAndTimeTypesAsBinary) {
        return putText(streamBuf, value, options ? options->datetimeFractionalSecondPrecision : 6);
    }
    if constexpr (HAS_OFFSET<T>) {
        return putBinary(streamBuf, value);
    } else {
        // The limits are thus those of the type with an offset. A Datetime whose number needs 7
        // octets is written with an offset of 0 before it, 9 octets in all.
        return putBinary(streamBuf, qent::WithOffset<T>(value, 0));
    }
}

}  // namespace

#define DEFINE_FOR(Type)                                                                      \
    int BerUtil::get##Type##Value(std::streambuf* streamBuf, qent::Type* value, int length) { \
        return get(streamBuf, value, length);                                                 \
    }                                                                                         \
    int BerUtil::put##Type##Value(std::streambuf* streamBuf, const qent::Type& value,         \
                                  const BerEncoderOptions* options) {                         \
        return put(streamBuf, value, options);                                                \
    }

DEFINE_FOR(Date)
DEFINE_FOR(Time)
DEFINE_FOR(Datetime)
DEFINE_FOR(DateTz)
DEFINE_FOR(TimeTz)
DEFINE_FOR(DatetimeTz)

template <class Local>
int BerUtil::getVariantValue(std::streambuf* streamBuf, WithOrWithoutOffset<Local>* value, int length) {
    // The length alone selects the alternative. Up to 3 octets are a Date, 4 and 5 a DateTz, 6 to
    // 10 a Date again, now as text, and more a DateTz. The alternative is emplaced before reading,
    // so the variant has changed even if reading fails. A Datetime written with an offset of 0,
    // because its number is long, arrives as a DatetimeTz.
    constexpr Form form = FORM<qent::WithOffset<Local>>;
    if (length <= form.maxNumber || (length > form.maxBinary && length <= MAX_TEXT_WITHOUT_OFFSET<Local>)) {
        return get(streamBuf, &value->template emplace<Local>(), length);
    }
    return get(streamBuf, &value->template emplace<qent::WithOffset<Local>>(), length);
}

// The template is defined in this source file, so other files can link only to the instantiations
// listed here.
template int BerUtil::getVariantValue(std::streambuf*, WithOrWithoutOffset<qent::Date>*, int);
template int BerUtil::getVariantValue(std::streambuf*, WithOrWithoutOffset<qent::Time>*, int);
template int BerUtil::getVariantValue(std::streambuf*, WithOrWithoutOffset<qent::Datetime>*, int);

}  // namespace Tarnwell::qutber
