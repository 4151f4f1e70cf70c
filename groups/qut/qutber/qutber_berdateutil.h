// Dates and times in BER: as ISO 8601 text, or as a number of days or milliseconds since 2020 (a time of day: since
// midnight) behind the offset from UTC. 0, or -1 for invalid values and at the end of the stream buffer.
#pragma once

#include <concepts>
#include <streambuf>
#include <variant>

#include "qent_datetimetz.h"

namespace Tarnwell::qutber {

template <class T>
concept DateOrTime = std::same_as<T, qent::Date> || std::same_as<T, qent::Time> || std::same_as<T, qent::Datetime> ||
    std::same_as<T, qent::DateTz> || std::same_as<T, qent::TimeTz> || std::same_as<T, qent::DatetimeTz>;

struct BerDateUtil {
    // Reads contents of the given length, which tells their form.
    template <DateOrTime T>
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, T* value, int length);

    // Also whether there is an offset follows from the length.
    template <class Local>
    [[nodiscard]] static int getValue(std::streambuf* streamBuf, std::variant<Local, qent::WithOffset<Local>>* value,
                                      int length);

    // These write the length and the contents.
    template <DateOrTime T>
    [[nodiscard]] static int putText(std::streambuf* streamBuf, const T& value, int fractionalSecondPrecision);
    template <DateOrTime T>
    [[nodiscard]] static int putBinary(std::streambuf* streamBuf, const T& value);
};

}  // namespace Tarnwell::qutber
