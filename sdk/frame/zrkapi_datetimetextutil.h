// Dates and times of elements and of the C interface: what is valid, and their texts. A value says which of its parts
// are known; the others don't count.
#pragma once

#include <zrkapi.h>

#include <string_view>

#include "qent_date.h"
#include "qent_time.h"

namespace Tarnwell {

struct HighPrecisionDatetimeUtil {
    // A value without any known part: 0001-01-01 00:00.
    static constexpr zrkapi_HighPrecisionDatetime unknown{{0, 0, 0, 0, 0, 1, 1, 1, 0}, 0};

    // What elements of the data types DATE and TIME keep.
    static constexpr int dateParts = ZRKAPI_DATETIME_DATE | ZRKAPI_DATETIME_OFFSET;
    static constexpr int timeParts = ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION | ZRKAPI_DATETIME_OFFSET;

    // A value of these parts, where they are known.
    static zrkapi_HighPrecisionDatetime keepParts(const zrkapi_HighPrecisionDatetime& value, int parts);

    // These parts become known: a time with its fraction.
    static void setDate(zrkapi_HighPrecisionDatetime* value, qent::Date date);
    static void setTime(zrkapi_HighPrecisionDatetime* value, qent::Time time);

    // Whether there are such a day and time, where any part of them is known. Any offset will do.
    static bool isValid(const zrkapi_HighPrecisionDatetime& value);
};

struct DatetimeTextUtil {
    static constexpr size_t maxLength = 64;

    // Reads as much as the start of the text holds of "2013-05-07T14:03:09.250+01:30", and hands out the rest. Question
    // marks stand for digits of a part that isn't known, a blank for the T.
    static zrkapi_HighPrecisionDatetime parse(std::string_view text, std::string_view* rest = nullptr);

    // The same form; returns the part of the buffer that it wrote. The members may hold anything.
    static std::string_view format(const zrkapi_HighPrecisionDatetime& value, char (&buffer)[maxLength]);
};

}  // namespace Tarnwell
