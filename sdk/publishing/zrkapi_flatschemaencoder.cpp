/*
 * Turns the elements of a flat message into numbered fields of a self-describing event.
 * appendEvent creates the event from its header, lets encodeFields walk through the root, and then
 * adds the result to the outgoing message. Each value takes one of three ways, as a plain value,
 * as a constant of an enumeration or as a date-time, and all of them end in a field with the id
 * from the schema. A refused date-time costs only its own field: it is logged and the walk goes
 * on.
 */
#include "zrkapi_flatschemaencoder.h"

#include <chrono>

#include "qent_datetimetz.h"
#include "qutl_log.h"
#include "zrkapi_datetimetextutil.h"

namespace Tarnwell {

using apimsg::SelfDescEventFormatter;
using WireType = apimsg::SelfDescDataType;

namespace {

std::string unsupportedText(int datatype, Name name) {
    // The name is null for an unknown type, and must not be added to a std::string as it is.
    const char* const type = DataTypeUtil::name(datatype);
    return "Unsupported data type: " + (type ? std::string("zrkapi::DataType::") + type : "(* UNKNOWN *)") +
           " ; field name: " + name.string();
}

// Puts the date into decimal digits: 15 March 2024 is 20240000 + 300 + 15 = 20240315.
int32_t dateNumber(const zrkapi_Datetime& value) { return value.year * 10000 + value.month * 100 + value.day; }
// 09:30:15 gives 32400 + 1800 + 15 = 34215. Milliseconds and offset have no place in this number.
int32_t secondsOfDay(const zrkapi_Datetime& value) { return value.hours * 3600 + value.minutes * 60 + value.seconds; }

// Hour 24 is accepted for midnight alone. A value such as 24:00:01 keeps its hour and is left to
// the validity check.
bool isEndOfDay(const zrkapi_Datetime& value) {
    return value.hours == 24 && value.minutes == 0 && value.seconds == 0 && value.milliseconds == 0;
}

int refuseDatetime() { return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Invalid datetime value."); }

// Seconds since 1970 in UTC, milliseconds, and the offset in minutes.
int appendMoment(SelfDescEventFormatter* event, const zrkapi_Datetime& local, int fieldId) {
    using namespace std::chrono;
    const sys_days date = year(local.year) / local.month / local.day;
    // The offset is what local time is ahead of UTC, so it is taken off: 01:00 on 2 January 1970
    // with offset 60 gives 86400 + 3600 - 3600 = 86400.
    const int64_t utc = seconds(date.time_since_epoch()).count() + secondsOfDay(local) - local.offset * 60;
    // The seconds get 32 bits, so a moment before 1970 or beyond that range is refused instead of
    // wrapping round to another date.
    if (utc < 0 || utc > UINT32_MAX) return refuseDatetime();
    // Seconds fill the upper 32 bits, milliseconds the next 16 and the offset the lowest 16. The
    // cast to uint16_t matters for negative offsets: -300 becomes 65236, where a plain widening
    // would set all the bits above it too.
    const uint64_t moment = uint64_t(utc) << 32 | uint64_t{local.milliseconds} << 16 | uint16_t(local.offset);
    event->appendNumber(fieldId, WireType::e_DATETIME_TZ, moment);
    return 0;
}

// The datatype must fit what the value holds, since std::get throws otherwise. Dates, times and
// date-times share one C++ type, so for them the datatype alone selects the form.
int appendSimple(SelfDescEventFormatter* event, int datatype, const Value& value, int fieldId) {
    // The comma supplies the 0, as the function called returns nothing.
    const auto appendPlain = [&](auto plain) { return FlatSchemaEncoderUtil::appendPlain(event, plain, fieldId), 0; };
    const auto appendDayOrTime = [&](int wireType, auto toNumber) {
        event->appendNumber(fieldId, wireType, toNumber(std::get<zrkapi_HighPrecisionDatetime>(value).datetime));
        return 0;
    };
    switch (datatype) {
        case ZRKAPI_DATATYPE_BOOL:
            return appendPlain(std::get<bool>(value));
        case ZRKAPI_DATATYPE_CHAR:
            return appendPlain(std::get<char>(value));
        case ZRKAPI_DATATYPE_INT32:
            return appendPlain(std::get<int32_t>(value));
        case ZRKAPI_DATATYPE_INT64:
            return appendPlain(std::get<int64_t>(value));
        case ZRKAPI_DATATYPE_FLOAT32:
            return appendPlain(std::get<float>(value));
        case ZRKAPI_DATATYPE_FLOAT64:
            return appendPlain(std::get<double>(value));
        case ZRKAPI_DATATYPE_STRING:
            // PLAIN_DATATYPE knows const char* but not std::string, hence the pointer.
            return appendPlain(std::get<std::string>(value).c_str());
        case ZRKAPI_DATATYPE_DATE:
            return appendDayOrTime(WireType::e_DATE, dateNumber);
        case ZRKAPI_DATATYPE_TIME:
            return appendDayOrTime(WireType::e_TIME, secondsOfDay);
        // Whatever is not listed above is taken for a date-time, so types without a wire form have
        // to be sorted out before the call, as encodeFields does.
        default:
            return FlatSchemaEncoderUtil::appendDatetime(event, std::get<zrkapi_HighPrecisionDatetime>(value), fieldId);
    }
}

// Texts travel as their place in the list, the others in their own type: it need not be that of the list.
int appendConstant(SelfDescEventFormatter* event, const ConstantListImpl& constants, const ConstantImpl& constant,
                   int fieldId) {
    const int datatype = constant.datatype();
    // One side being text is enough. A constant at position 2 of a list of texts is sent as the
    // number 2.
    if (constants.datatype == ZRKAPI_DATATYPE_STRING || datatype == ZRKAPI_DATATYPE_STRING)
        return appendSimple(event, ZRKAPI_DATATYPE_INT32, constant.position, fieldId);
    return appendSimple(event, datatype, constant.value, fieldId);
}

}  // namespace

int FlatSchemaEncoderUtil::appendValue(SelfDescEventFormatter* event, const SchemaFieldDefImpl& element,
                                       const Value& value) {
    const SchemaTypeDefImpl& type = *element.type;
    if (!type.isEnumeration()) return appendSimple(event, type.datatype, value, element.id);
    // The value of an enumeration element is a pointer to its constant, not the constant's own
    // value.
    return appendConstant(event, *type.enumeration(), *std::get<const ConstantImpl*>(value), element.id);
}

int FlatSchemaEncoderUtil::appendDatetime(SelfDescEventFormatter* event, const zrkapi_HighPrecisionDatetime& value,
                                          int fieldId) {
    const bool hasDate = value.datetime.parts & ZRKAPI_DATETIME_DATE;
    const bool hasTime = value.datetime.parts & ZRKAPI_DATETIME_TIME;
    // Counts as success although nothing is written, so the field is absent rather than refused.
    if (!hasDate && !hasTime) return 0;

    zrkapi_HighPrecisionDatetime known = HighPrecisionDatetimeUtil::keepParts(value, value.datetime.parts);
    if (isEndOfDay(value.datetime)) known.datetime.hours = 0;  // 24:00 is 0:00 of the same day
    const bool hasValidOffset = qent::DatetimeTz::isValidOffset(known.datetime.offset);
    if (!hasValidOffset || !HighPrecisionDatetimeUtil::isValid(known)) return refuseDatetime();

    if (hasDate && hasTime) return appendMoment(event, known.datetime, fieldId);
    // The value goes on as it came, not the adjusted copy: 24:00 without a date is sent as 86400
    // seconds, while with a date it has become hour 0. As the type is now a date or a time,
    // appendSimple does not come back here.
    return appendSimple(event, hasDate ? ZRKAPI_DATATYPE_DATE : ZRKAPI_DATATYPE_TIME, value, fieldId);
}

void FlatSchemaEncoder::encodeFields(SelfDescEventFormatter* event, const FieldImpl& root) {
    ZRK_LOG_CATEGORY("zrkapi.FlatSchemaEncoder");
    IElement* found = nullptr;
    for (size_t i = 0; i < root.numElements() && root.getElementAt(&found, i) == 0; ++i) {
        const FieldImpl& element = static_cast<const FieldImpl&>(*found);
        const SchemaFieldDefImpl& definition = element.definition();
        const ConstantListImpl* const constants = definition.type->enumeration();
        // For an enumeration the list decides the type, not the element.
        const int wireType = FlatSchemaEncoderUtil::wireTypeOf(constants ? constants->datatype : element.datatype());
        // Checked before the value is read, because appendSimple would take an unsupported type
        // for a date-time.
        if (wireType == FlatSchemaEncoderUtil::NO_WIRE_TYPE) {
            ZRK_LOG(ERROR) << unsupportedText(element.datatype(), element.name())
                           << " ; isEnumField: " << (constants ? 1 : 0);
        } else if (element.numValues() == 0) {
            // An element without a value still gets a field, with its id and type but no data.
            event->appendField(definition.id, wireType, {}, true);
        } else if (FlatSchemaEncoderUtil::appendValue(event, definition, element.valueAt(0)) != 0) {
            ZRK_LOG(ERROR) << "Invalid datetime value. ; field name: " << element.name().string();
        }
    }
}

void FlatSchemaEncoder::appendEvent(apimsg::SubscriptionDataMsgFormatter* message, const FieldImpl& root,
                                    const apimsg::SubscriptionDataEventHeader& header) {
    SelfDescEventFormatter event(header);
    encodeFields(&event, root);
    message->appendEvent(event.event());
}

}  // namespace Tarnwell
