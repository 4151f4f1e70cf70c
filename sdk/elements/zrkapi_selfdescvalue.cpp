#include "zrkapi_selfdescvalue.h"

#include <bit>
#include <cinttypes>
#include <cstdio>

#include "qent_epochutil.h"
#include "qutl_severity.h"
#include "zrkapi_datetimetextutil.h"

namespace Tarnwell {
namespace {

using Wire = apimsg::SelfDescDataType;
using qutl::Severity;

using Fault = SelfDescFault;

constexpr int secondsPerDay = 86'400;
constexpr int64_t perMillisecond = 1'000'000'000, perSecond = 1000 * perMillisecond;  // picoseconds

constexpr struct {
    int severity;
    const char* text;
} faultKinds[Fault::NUM_KINDS] = {{Severity::WARN, "Not enough data for field"},
                                  {Severity::INFO, "Too much data for field"},
                                  {Severity::DEBUG, "Invalid datatype: "},
                                  {Severity::INFO, "Complex field value ignored."},
                                  {Severity::WARN, "No data provided for BOOLEAN."},
                                  {Severity::WARN, "Integer beyond representable range: "},
                                  {Severity::WARN, "Invalid date wire value: "},
                                  {Severity::WARN, "Invalid time wire value: "},
                                  {Severity::WARN, "Invalid dateortime wire value: "},
                                  {Severity::WARN, "Invalid data length for DATETIME_TZ: "},
                                  {Severity::WARN, "Invalid time offset wire value: "},
                                  {Severity::WARN, "Invalid millisecond wire value: "},
                                  {Severity::WARN, "Invalid data length for HP_TIME: "},
                                  {Severity::WARN, "Invalid hp time wire value: "}};

class Decoder {
public:
    Decoder(const apimsg::SelfDescField& field, SelfDescFaults* faults)
        : d_field(field), d_data(field.data()), d_faults(*faults) {}

    std::optional<Value> decode();

private:
    using Result = std::optional<Value>;

    Result refuse(Fault::Kind kind, int64_t number = 0) {
        d_faults.add({kind, number});
        return {};
    }

    // Calls convert(number) with the big-endian number at the start of the data.
    template <class Integer, class Convert>
    Result read(Convert convert) {
        if (d_data.size() < sizeof(Integer)) return refuse(Fault::NOT_ENOUGH_DATA, d_data.size());
        if (d_data.size() > sizeof(Integer)) refuse(Fault::TOO_MUCH_DATA, d_data.size());
        return convert(qors::loadBigEndian<Integer>(d_data.data()));
    }
    template <class Integer, class Converted = Integer>
    Result read() {
        return read<Integer>([](Integer number) -> Result { return std::bit_cast<Converted>(number); });
    }

    Result toDate(int number, Fault::Kind whenInvalid);
    Result toTime(int number, Fault::Kind whenInvalid);
    Result readDatetimeTz();
    Result readHighPrecisionTime();

    const apimsg::SelfDescField& d_field;
    const std::string_view d_data;
    SelfDescFaults& d_faults;
};

std::optional<Value> Decoder::decode() {
    switch (d_field.dataType()) {
        case Wire::e_CHAR:
        case Wire::e_UCHAR:
            return d_data.empty() ? Result() : Value(d_data[0]);
        case Wire::e_SHORT:
            return read<int16_t>([](int number) { return Value(number); });
        case Wire::e_USHORT:
            return read<uint16_t>([](int number) { return Value(number); });
        case Wire::e_LONG:
            return read<int32_t>();
        case Wire::e_ULONG:
            return read<uint32_t>([](int64_t number) { return Value(number); });
        case Wire::e_IEEE_FLOAT:
            return read<uint32_t, float>();
        case Wire::e_IEEE_DOUBLE:
            return read<uint64_t, double>();
        case Wire::e_DATE:
            return read<int32_t>([&](int number) { return toDate(number, Fault::INVALID_DATE); });
        case Wire::e_TIME:
            return read<int32_t>([&](int number) { return toTime(number, Fault::INVALID_TIME); });
        case Wire::e_DATETIME:
            return read<int32_t>([&](int number) {
                const Fault::Kind whenInvalid = Fault::INVALID_DATE_OR_TIME;
                return number >= 0 && number < secondsPerDay ? toTime(number, whenInvalid)
                                                             : toDate(number, whenInvalid);
            });
        case Wire::e_STRING:
            return Value(std::string(d_data.substr(0, d_data.find('\0'))));
        case Wire::e_COMPLEXTTYPE:
            return refuse(Fault::COMPLEX_VALUE);
        case Wire::e_BOOLEAN:
            return d_data.empty() ? refuse(Fault::EMPTY_BOOLEAN) : Value(d_data[0] != 0);
        case Wire::e_LONG64:
            return read<int64_t>();
        case Wire::e_ULONG64:
            return read<int64_t>(
                [&](int64_t number) { return number < 0 ? refuse(Fault::INTEGER_TOO_LARGE, number) : Value(number); });
        case Wire::e_DATETIME_TZ:
            return readDatetimeTz();
        case Wire::e_HP_TIME:
            return readHighPrecisionTime();
        default:
            return refuse(Fault::INVALID_DATATYPE, d_field.dataType());
    }
}

std::optional<Value> Decoder::toDate(int number, Fault::Kind whenInvalid) {
    const int year = number / 10'000, month = number / 100 % 100, day = number % 100;
    if (!qent::SerialDateUtil::isValidYearMonthDay(year, month, day)) return refuse(whenInvalid, number);
    zrkapi_HighPrecisionDatetime date{};
    date.datetime.parts = ZRKAPI_DATETIME_DATE;
    date.datetime.year = static_cast<uint16_t>(year);
    date.datetime.month = static_cast<uint8_t>(month);
    date.datetime.day = static_cast<uint8_t>(day);
    return date;
}

std::optional<Value> Decoder::toTime(int number, Fault::Kind whenInvalid) {
    if (number < 0 || number >= secondsPerDay) return refuse(whenInvalid, number);
    zrkapi_HighPrecisionDatetime time{};
    time.datetime.parts = ZRKAPI_DATETIME_TIME;
    time.datetime.hours = static_cast<uint8_t>(number / 3600);
    time.datetime.minutes = static_cast<uint8_t>(number / 60 % 60);
    time.datetime.seconds = static_cast<uint8_t>(number % 60);
    return time;
}

// Seconds since 1970 in UTC, milliseconds, and the offset in minutes.
std::optional<Value> Decoder::readDatetimeTz() {
    constexpr int maxOffset = 24 * 60;
    if (d_data.size() < 8) return refuse(Fault::DATETIME_TZ_LENGTH, d_data.size());
    const auto seconds = qors::loadBigEndian<uint32_t>(d_data.data());
    const auto milliseconds = qors::loadBigEndian<uint16_t>(d_data.data() + 4);
    const auto offset = qors::loadBigEndian<int16_t>(d_data.data() + 6);
    if (offset < -maxOffset || offset > maxOffset) return refuse(Fault::INVALID_OFFSET, offset);
    if (milliseconds >= 1000) return refuse(Fault::INVALID_MILLISECOND, milliseconds);

    const qent::Datetime local = qent::EpochUtil::fromTimeInterval({seconds + offset * int64_t{60}, 0});
    zrkapi_HighPrecisionDatetime value{};
    HighPrecisionDatetimeUtil::setDate(&value, local.date());
    HighPrecisionDatetimeUtil::setTime(&value, local.time());
    value.datetime.milliseconds = milliseconds;
    value.datetime.offset = offset;
    value.datetime.parts |= ZRKAPI_DATETIME_OFFSET;
    return value;
}

std::optional<Value> Decoder::readHighPrecisionTime() {
    const std::optional<int64_t> picoseconds = apimsg::SelfDescHighPrecisionTime::decode(d_data);
    if (!picoseconds) return refuse(Fault::HP_TIME_LENGTH, d_data.size());
    const int64_t fraction = *picoseconds % perSecond, seconds = *picoseconds / perSecond;
    if (*picoseconds < 0 || seconds >= secondsPerDay) return refuse(Fault::INVALID_HP_TIME, *picoseconds);
    return zrkapi_HighPrecisionDatetime{
        {ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION, static_cast<uint8_t>(seconds / 3600),
         static_cast<uint8_t>(seconds / 60 % 60), static_cast<uint8_t>(seconds % 60),
         static_cast<uint16_t>(fraction / perMillisecond), 0, 0, 0, 0},
        static_cast<uint32_t>(fraction % perMillisecond)};
}

}  // namespace

int SelfDescFault::severity() const { return faultKinds[kind].severity; }

std::string SelfDescFault::text(const apimsg::SelfDescField& field, bool isTimeZeroFilled) const {
    const std::string start = faultKinds[kind].text;
    if (kind == COMPLEX_VALUE || kind == EMPTY_BOOLEAN) return start;
    if (kind == INTEGER_TOO_LARGE) return start + std::to_string(static_cast<uint64_t>(number));
    if (isOfLength()) {
        return start + " (type " + std::to_string(field.dataType()) + "); received " + std::to_string(number) +
               " bytes";
    }
    if (kind != INVALID_HP_TIME) return start + std::to_string(number);

    const int seconds = static_cast<int>(number / perSecond), width = isTimeZeroFilled ? 2 : 0;
    char parts[100];
    std::snprintf(parts, sizeof parts, "%" PRId64 " (%0*d:%0*d:%0*d.%0*" PRId64 ")", number, width, seconds / 3600,
                  width, seconds / 60 % 60, width, seconds % 60, isTimeZeroFilled ? 9 : 0, number % perSecond);
    return start + parts;
}

std::optional<Value> SelfDescValue::decode(const apimsg::SelfDescField& field, SelfDescFaults* faults) {
    return Decoder(field, faults).decode();
}

}  // namespace Tarnwell
