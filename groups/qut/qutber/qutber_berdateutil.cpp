#include "qutber_berdateutil.h"

#include <algorithm>
#include <string>

#include "qent_iso8601util.h"
#include "qutber_berutil.h"

namespace Tarnwell::qutber {
namespace {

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
template <>
constexpr Form FORM<qent::DatetimeTz>{6, 9};

template <class Local>
constexpr int MAX_TEXT_WITHOUT_OFFSET = std::is_same_v<Local, qent::Date>   ? sizeof "2020-01-01" - 1
                                        : std::is_same_v<Local, qent::Time> ? sizeof "00:00:00.000000" - 1
                                                                            : sizeof "2020-01-01T00:00:00.000000" - 1;

int64_t toNumber(const qent::Date& date) {
    return qent::GregorianDateUtil::ymdToSerial(date.year(), date.month(), date.day()) - EPOCH;
}
int64_t toNumber(const qent::Time& time) { return time.microsecondsSinceMidnight() / 1000 % MILLISECONDS_PER_DAY; }
int64_t toNumber(const qent::Datetime& datetime) {
    return toNumber(datetime.date()) * MILLISECONDS_PER_DAY + toNumber(datetime.time());
}

int fromNumber(int64_t days, qent::Date* date) {
    if (days <= -EPOCH || days > qent::GregorianDateUtil::MAX_SERIAL - EPOCH) return -1;
    int year = 0, month = 0, day = 0;
    qent::GregorianDateUtil::serialToYmd(static_cast<int>(days) + EPOCH, &year, &month, &day);
    if (!qent::SerialDateUtil::isValidYearMonthDay(year, month, day)) return -1;
    *date = qent::Date(year, month, day);
    return 0;
}
int fromNumber(int64_t milliseconds, qent::Time* time) {
    if (milliseconds < 0 || milliseconds > MILLISECONDS_PER_DAY) return -1;
    *time = qent::Time::fromMicroseconds(milliseconds * 1000);
    return 0;
}
int fromNumber(int64_t milliseconds, qent::Datetime* datetime) {
    int64_t ofDay = milliseconds % MILLISECONDS_PER_DAY;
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

template <class Local>
int getBinary(std::streambuf* streamBuf, qent::WithOffset<Local>* value, int length, int maxNumber) {
    short offset = 0;
    if (length > maxNumber) {
        if (BerUtil::getValue(streamBuf, &offset, OFFSET_LENGTH) != 0) return -1;
        length -= OFFSET_LENGTH;
    }
    int64_t number = 0;
    Local local;
    if (BerUtil::getValue(streamBuf, &number, length) || fromNumber(number, &local)) return -1;
    *value = {local, offset};
    return 0;
}

template <class Local>
int putNumber(std::streambuf* streamBuf, const qent::WithOffset<Local>& value) {
    constexpr int maxNumber = FORM<qent::WithOffset<Local>>.maxNumber;
    const int64_t number = toNumber(value.local());
    int length = BerUtil::numBytesToEncode(number);
    if (value.offset() == 0 && length <= maxNumber) return BerUtil::putValue(streamBuf, number);

    length = std::max(length, maxNumber + 1 - OFFSET_LENGTH);  // so long that it can't be taken for a number alone
    return BerUtil::putLength(streamBuf, OFFSET_LENGTH + length) ||
                   BerUtil::putIntegerGivenLength(streamBuf, value.offset(), OFFSET_LENGTH) ||
                   BerUtil::putIntegerGivenLength(streamBuf, number, length)
               ? -1
               : 0;
}

template <class T>
constexpr bool HAS_OFFSET = requires(T value) {
    value.offset();
};

}  // namespace

template <DateOrTime T>
int BerDateUtil::getValue(std::streambuf* streamBuf, T* value, int length) {
    if (length > FORM<T>.maxBinary) {
        std::string text;
        return BerUtil::getValue(streamBuf, &text, length) || qent::Iso8601Util::parse(value, text) ? -1 : 0;
    }
    if constexpr (HAS_OFFSET<T>) {
        return getBinary(streamBuf, value, length, FORM<T>.maxNumber) || !isValid(*value) ? -1 : 0;
    } else {
        qent::WithOffset<T> withOffset;
        if (getBinary(streamBuf, &withOffset, length, FORM<T>.maxNumber) != 0) return -1;
        *value = withOffset.local();
        return 0;
    }
}

template <class Local>
int BerDateUtil::getValue(std::streambuf* streamBuf, std::variant<Local, qent::WithOffset<Local>>* value, int length) {
    constexpr Form form = FORM<qent::WithOffset<Local>>;
    if (length <= form.maxNumber || (length > form.maxBinary && length <= MAX_TEXT_WITHOUT_OFFSET<Local>)) {
        return getValue(streamBuf, &value->template emplace<Local>(), length);
    }
    return getValue(streamBuf, &value->template emplace<qent::WithOffset<Local>>(), length);
}

template <DateOrTime T>
int BerDateUtil::putText(std::streambuf* streamBuf, const T& value, int fractionalSecondPrecision) {
    if (!isWritable(value)) return -1;
    qent::Iso8601Util::Configuration configuration;
    configuration.setFractionalSecondPrecision(fractionalSecondPrecision);
    return BerUtil::putValue(streamBuf, qent::Iso8601Util::toString(value, configuration));
}

template <DateOrTime T>
int BerDateUtil::putBinary(std::streambuf* streamBuf, const T& value) {
    if (!isWritable(value)) return -1;
    if constexpr (HAS_OFFSET<T>) {
        return putNumber(streamBuf, value);
    } else {
        return putNumber(streamBuf, qent::WithOffset<T>(value, 0));
    }
}

#define INSTANTIATE(T)                                                 \
    template int BerDateUtil::getValue(std::streambuf*, T*, int);      \
    template int BerDateUtil::putText(std::streambuf*, const T&, int); \
    template int BerDateUtil::putBinary(std::streambuf*, const T&);

#define INSTANTIATE_BOTH(Local)          \
    INSTANTIATE(Local)                   \
    INSTANTIATE(qent::WithOffset<Local>) \
    template int BerDateUtil::getValue(std::streambuf*, std::variant<Local, qent::WithOffset<Local>>*, int);

INSTANTIATE_BOTH(qent::Date)
INSTANTIATE_BOTH(qent::Time)
INSTANTIATE_BOTH(qent::Datetime)

}  // namespace Tarnwell::qutber
