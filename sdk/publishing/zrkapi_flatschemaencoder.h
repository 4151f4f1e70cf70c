// Writes the values of simple elements as the fields of a self-describing event.
#pragma once

#include <concepts>

#include "apimsg_selfdesceventformatter.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "zrkapi_fieldimpl.h"

namespace Tarnwell {

struct FlatSchemaEncoderUtil {
    // The data type of the elements whose values are of this type, and go on the wire as they are; else 0.
    template <class T>
    static constexpr int PLAIN_DATATYPE = std::same_as<T, bool>          ? ZRKAPI_DATATYPE_BOOL
                                          : std::same_as<T, char>        ? ZRKAPI_DATATYPE_CHAR
                                          : std::same_as<T, float>       ? ZRKAPI_DATATYPE_FLOAT32
                                          : std::same_as<T, double>      ? ZRKAPI_DATATYPE_FLOAT64
                                          : std::same_as<T, const char*> ? ZRKAPI_DATATYPE_STRING
                                          : !std::signed_integral<T>     ? 0
                                          : sizeof(T) == 4               ? ZRKAPI_DATATYPE_INT32
                                                                         : ZRKAPI_DATATYPE_INT64;

    static constexpr int NO_WIRE_TYPE = -1;
    static constexpr int wireTypeOf(int datatype) {
        using WireType = apimsg::SelfDescDataType;
        constexpr std::pair<int, int> wireTypes[] = {
            {ZRKAPI_DATATYPE_BOOL, WireType::e_BOOLEAN},       {ZRKAPI_DATATYPE_CHAR, WireType::e_CHAR},
            {ZRKAPI_DATATYPE_INT32, WireType::e_LONG},         {ZRKAPI_DATATYPE_INT64, WireType::e_LONG64},
            {ZRKAPI_DATATYPE_FLOAT32, WireType::e_IEEE_FLOAT}, {ZRKAPI_DATATYPE_FLOAT64, WireType::e_IEEE_DOUBLE},
            {ZRKAPI_DATATYPE_STRING, WireType::e_STRING},      {ZRKAPI_DATATYPE_DATE, WireType::e_DATE},
            {ZRKAPI_DATATYPE_TIME, WireType::e_TIME},          {ZRKAPI_DATATYPE_DATETIME, WireType::e_DATETIME_TZ}};
        for (const auto& [known, wireType] : wireTypes) {
            if (known == datatype) return wireType;
        }
        return NO_WIRE_TYPE;
    }

    template <class T>
    static void appendPlain(apimsg::SelfDescEventFormatter* event, T value, int fieldId) {
        constexpr int wireType = wireTypeOf(PLAIN_DATATYPE<T>);
        static_assert(wireType != NO_WIRE_TYPE);
        if constexpr (std::same_as<T, const char*>) {
            event->appendField(fieldId, wireType, {value, std::strlen(value) + 1});  // with its NUL
        } else {
            event->appendNumber(fieldId, wireType, value);
        }
    }

    // Of a value as the element keeps it. 0; or the code of the last error, and no field, for a date-time that the wire
    // has no form for. A date-time without date and time has no field either, nor has what a line in the log names.
    [[nodiscard]] static int appendValue(apimsg::SelfDescEventFormatter* event, const SchemaFieldDefImpl& element,
                                         const Value& value);

    [[nodiscard]] static int appendDatetime(apimsg::SelfDescEventFormatter* event,
                                            const zrkapi_HighPrecisionDatetime& value, int fieldId);
};

// Not used by sessions, whose publish events are encoded while they are filled.
struct FlatSchemaEncoder {
    // A field for each element within the root that can be one. The others are logged.
    static void encodeFields(apimsg::SelfDescEventFormatter* event, const FieldImpl& root);
    static void appendEvent(apimsg::SubscriptionDataMsgFormatter* message, const FieldImpl& root,
                            const apimsg::SubscriptionDataEventHeader& header);
};

}  // namespace Tarnwell
