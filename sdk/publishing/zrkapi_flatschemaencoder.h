// Writes the values of simple elements as the fields of a self-describing event.
#pragma once

#include "apimsg_eventbuilder.h"
#include "apimsg_subscriptiondatamsgformatter.h"
#include "zrkapi_fieldimpl.h"

namespace Tarnwell {

struct FlatSchemaEncoderUtil {
    // Of a value as the element keeps it. 0; or the code of the last error, and no field, for a date-time that the wire
    // has no form for. A date-time without date and time has no field either, nor has what a line in the log names.
    [[nodiscard]] static int appendValue(apimsg::SelfDescEventFormatter* event, const SchemaFieldDefImpl& element,
                                         const Value& value);

    [[nodiscard]] static int appendDatetime(apimsg::SelfDescEventFormatter* event,
                                            const zrkapi_HighPrecisionDatetime& value, int fieldId);

    // With its NUL.
    static void appendText(apimsg::SelfDescEventFormatter* event, const char* text, size_t length, int fieldId) {
        event->appendField(fieldId, apimsg::SelfDescDataType::e_STRING, {text, length + 1});
    }
};

struct FlatSchemaEncoder {
    // A field for each element within the root that can be one. The others are logged.
    static void encodeFields(apimsg::SelfDescEventFormatter* event, const FieldImpl& root);
    static void appendEvent(apimsg::SubscriptionDataMsgFormatter* message, const FieldImpl& root,
                            const apimsg::SubscriptionDataEventHeader& header);
};

}  // namespace Tarnwell
