#include "zrkapi_selfdescvalue.h"

#include <bit>

#include "qent_epochutil.h"
#include "qutl_severity.h"
#include "zrkapi_datetimetextutil.h"

namespace Tarnwell {
namespace {

using Wire = apimsg::SelfDescDataType;
using qutl::Severity;

constexpr int secondsPerDay = 86'400;

class Decoder {
public:
    Decoder(const apimsg::SelfDescField& field, const SelfDescValue::Report& report)
        : d_field(field), d_data(field.data()), d_report(report) {}

    std::optional<Value> decode();

private:
    using Result = std::optional<Value>;

    Result refuse(const std::string& text, int severity = Severity::WARN) {
        d_report({severity, text});
        return {};
    }

    // Calls convert(number) with the big-endian number at the start of the data.
    template <class Integer, class Convert>
    Result read(Convert convert) {
        if (d_data.size() != sizeof(Integer)) {
            const bool isShort = d_data.size() < sizeof(Integer);
            d_report({isShort ? Severity::WARN : Severity::INFO,
                      std::string(isShort ? "Not enough" : "Too much") + " data for field (type " +
                          std::to_string(d_field.dataType()) + "); received " + std::to_string(d_data.size()) +
                          " bytes",
                      true});
            if (isShort) return {};
        }
        return convert(qors::loadBigEndian<Integer>(d_data.data()));
    }
    template <class Integer, class Converted = Integer>
    Result read() {
        return read<Integer>([](Integer number) -> Result { return std::bit_cast<Converted>(number); });
    }

    Result toDate(int number, const char* whenInvalid);
    Result toTime(int number, const char* whenInvalid);
    Result readDatetimeTz();
    Result readHighPrecisionTime();

    const apimsg::SelfDescField& d_field;
    const std::string_view d_data;
    const SelfDescValue::Report& d_report;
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
            return read<int32_t>([&](int number) { return toDate(number, "Invalid date wire value: "); });
        case Wire::e_TIME:
            return read<int32_t>([&](int number) { return toTime(number, "Invalid time wire value: "); });
        case Wire::e_DATETIME:
            return read<int32_t>([&](int number) {
                const char* const whenInvalid = "Invalid dateortime wire value: ";
                return number >= 0 && number < secondsPerDay ? toTime(number, whenInvalid)
                                                             : toDate(number, whenInvalid);
            });
        case Wire::e_STRING:
            return Value(std::string(d_data.substr(0, d_data.find('\0'))));
        case Wire::e_COMPLEXTTYPE:
            return refuse("Complex field value ignored.", Severity::INFO);
        case Wire::e_BOOLEAN:
            return d_data.empty() ? refuse("No data provided for BOOLEAN.") : Value(d_data[0] != 0);
        case Wire::e_LONG64:
            return read<int64_t>();
        case Wire::e_ULONG64:
            return read<uint64_t>([&](uint64_t number) {
                return number > INT64_MAX ? refuse("Integer beyond representable range: " + std::to_string(number))
                                          : Value(static_cast<int64_t>(number));
            });
        case Wire::e_DATETIME_TZ:
            return readDatetimeTz();
        case Wire::e_HP_TIME:
            return readHighPrecisionTime();
        default:
            return refuse("Invalid datatype: " + std::to_string(d_field.dataType()), Severity::DEBUG);
    }
}

std::optional<Value> Decoder::toDate(int number, const char* whenInvalid) {
    const int year = number / 10'000, month = number / 100 % 100, day = number % 100;
    if (!qent::SerialDateUtil::isValidYearMonthDay(year, month, day)) {
        return refuse(whenInvalid + std::to_string(number));
    }
    zrkapi_HighPrecisionDatetime date{};
    date.datetime.parts = ZRKAPI_DATETIME_DATE;
    date.datetime.year = static_cast<uint16_t>(year);
    date.datetime.month = static_cast<uint8_t>(month);
    date.datetime.day = static_cast<uint8_t>(day);
    return date;
}

std::optional<Value> Decoder::toTime(int number, const char* whenInvalid) {
    if (number < 0 || number >= secondsPerDay) return refuse(whenInvalid + std::to_string(number));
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
    if (d_data.size() < 8) {
        return refuse("Invalid data length for DATETIME_TZ: " + std::to_string(d_data.size()));
    }
    const auto seconds = qors::loadBigEndian<uint32_t>(d_data.data());
    const auto milliseconds = qors::loadBigEndian<uint16_t>(d_data.data() + 4);
    const auto offset = qors::loadBigEndian<int16_t>(d_data.data() + 6);
    if (offset < -maxOffset || offset > maxOffset) {
        return refuse("Invalid time offset wire value: " + std::to_string(offset));
    }
    if (milliseconds >= 1000) return refuse("Invalid millisecond wire value: " + std::to_string(milliseconds));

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
    constexpr int64_t perMillisecond = 1'000'000'000, perSecond = 1000 * perMillisecond;
    const std::optional<int64_t> picoseconds = apimsg::SelfDescHighPrecisionTime::decode(d_data);
    if (!picoseconds) return refuse("Invalid data length for HP_TIME: " + std::to_string(d_data.size()));
    const int64_t fraction = *picoseconds % perSecond, seconds = *picoseconds / perSecond;
    if (*picoseconds < 0 || seconds >= secondsPerDay) {
        return refuse("Invalid hp time wire value: " + std::to_string(*picoseconds) + " (" +
                      std::to_string(seconds / 3600) + ":" + std::to_string(seconds / 60 % 60) + ":" +
                      std::to_string(seconds % 60) + "." + std::to_string(fraction) + ")");
    }
    return zrkapi_HighPrecisionDatetime{
        {ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION, static_cast<uint8_t>(seconds / 3600),
         static_cast<uint8_t>(seconds / 60 % 60), static_cast<uint8_t>(seconds % 60),
         static_cast<uint16_t>(fraction / perMillisecond), 0, 0, 0, 0},
        static_cast<uint32_t>(fraction % perMillisecond)};
}

}  // namespace

std::optional<Value> SelfDescValue::decode(const apimsg::SelfDescField& field, const Report& report) {
    return Decoder(field, report).decode();
}

}  // namespace Tarnwell
