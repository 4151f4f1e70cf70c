#include "zrkapi_fieldcodec.h"

#include "qutber_beruniversaltagnumber.h"
#include "zrkapi_datetimetextutil.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

using enum qutber::BerConstants::TagClass;
using Tag = qutber::BerUniversalTagNumber;

constexpr int NO_TAG = -1;

// The tag of an element that stands alone, or of the items of an array. Constants with numbers are integers there.
int universalTag(const SchemaFieldDefImpl& definition, bool isItem, bool hasBinaryDates) {
    const SchemaTypeDefImpl& type = *definition.type;
    if (definition.isArray() && !isItem) return Tag::e_SEQUENCE;
    switch (type.datatype) {
        case ZRKAPI_DATATYPE_BOOL:
            return Tag::e_BOOL;
        case ZRKAPI_DATATYPE_CHAR:
        case ZRKAPI_DATATYPE_INT32:
        case ZRKAPI_DATATYPE_INT64:
            return Tag::e_INT;
        case ZRKAPI_DATATYPE_FLOAT32:
        case ZRKAPI_DATATYPE_FLOAT64:
            return Tag::e_REAL;
        case ZRKAPI_DATATYPE_STRING:
            return Tag::e_UTF8_STRING;
        case ZRKAPI_DATATYPE_DATE:
        case ZRKAPI_DATATYPE_TIME:
        case ZRKAPI_DATATYPE_DATETIME:
            return hasBinaryDates ? Tag::e_OCTET_STRING : Tag::e_VISIBLE_STRING;
        case ZRKAPI_DATATYPE_ENUMERATION:
            return isItem && type.enumeration()->datatype != ZRKAPI_DATATYPE_STRING ? Tag::e_INT : Tag::e_ENUMERATION;
        case ZRKAPI_DATATYPE_SEQUENCE:
        case ZRKAPI_DATATYPE_CHOICE:
            return Tag::e_SEQUENCE;
        default:
            return NO_TAG;
    }
}

// Whether the value stands inside a wrapper, which is empty for null.
bool hasWrapper(const SchemaFieldDefImpl& member) { return member.minValues == 0 && member.isNillable; }

// A simple alternative of a choice is written without its wrapper, and read either way: the form of the tag tells. The
// others couldn't be told from a wrapper, so they always have theirs.
bool hasWrapperInChoice(const SchemaFieldDefImpl& alternative, bool isConstructed) {
    return hasWrapper(alternative) && isConstructed;
}

qent::Date dateOf(const zrkapi_Datetime& value) { return {value.year, value.month, value.day}; }
qent::Time timeOf(const zrkapi_HighPrecisionDatetime& value) {
    const zrkapi_Datetime& time = value.datetime;
    const uint32_t picoseconds = time.parts & ZRKAPI_DATETIME_FRACTION ? value.picoseconds : 0;  // else not checked
    return qent::Time(time.hours, time.minutes, time.seconds, time.milliseconds, int(picoseconds / 1'000'000));
}

// The defaults of dates and times stand for no value.
void setLocal(zrkapi_HighPrecisionDatetime* value, qent::Date date) {
    if (date != qent::Date()) HighPrecisionDatetimeUtil::setDate(value, date);
}
void setLocal(zrkapi_HighPrecisionDatetime* value, qent::Time time) {
    if (!time.isUnset()) HighPrecisionDatetimeUtil::setTime(value, time);
}
void setLocal(zrkapi_HighPrecisionDatetime* value, const qent::Datetime& datetime) {
    setLocal(value, datetime.date());
    setLocal(value, datetime.time());
}

}  // namespace

int FieldEncoder::encode(const FieldImpl& element) {
    const bool hasBinaryDates = d_encoder.options().encodeDateAndTimeTypesAsBinary;
    const int tagNumber = universalTag(element.definition(), false, hasBinaryDates);
    const int result = encode(element, e_UNIVERSAL, tagNumber);
    if (result != 0) d_encoder.logError(e_UNIVERSAL, tagNumber);
    return result;
}

int FieldEncoder::encode(const FieldImpl& element, int tagClass, int tagNumber) {
    if (element.isArray()) return encodeArray(element, tagClass, tagNumber);
    switch (element.datatype()) {
        case ZRKAPI_DATATYPE_SEQUENCE:
            return d_encoder.encodeConstructed(tagClass, tagNumber, [&] { return encodeSequence(element); });
        case ZRKAPI_DATATYPE_CHOICE:
            return d_encoder.encodeConstructed(tagClass, tagNumber, [&] {
                return d_encoder.encodeConstructed(e_CONTEXT_SPECIFIC, 0,
                                                   [&] { return encodeSelection(element, tagClass, tagNumber); });
            });
        default:
            return encodeValue(element, 0, tagClass, tagNumber);
    }
}

int FieldEncoder::encodeSequence(const FieldImpl& sequence) {
    const qutber::BerEncoder::Nesting nesting(&d_encoder);
    const auto& elements = std::get<FieldImpl::Elements>(sequence.d_content);
    size_t position = 0;
    for (const auto& definition : sequence.type().elements()) {
        if (encodeSequenceField(*definition, elements.find(position++)) != 0) {
            d_encoder.logError(e_CONTEXT_SPECIFIC, definition->id, definition->name.string());
            return -1;
        }
    }
    return 0;
}

int FieldEncoder::encodeSequenceField(const SchemaFieldDefImpl& definition, const FieldImpl* member) {
    const bool isPresent = member && !member->isNull();
    if (hasWrapper(definition)) {
        return d_encoder.encodeConstructed(e_CONTEXT_SPECIFIC, definition.id,
                                           [&] { return isPresent ? encode(*member, e_CONTEXT_SPECIFIC, 0) : 0; });
    }
    if (definition.minValues == 0 && !isPresent) return 0;
    return member ? encode(*member, e_CONTEXT_SPECIFIC, definition.id) : -1;
}

int FieldEncoder::encodeSelection(const FieldImpl& choice, int tagClass, int tagNumber) {
    if (choice.isNull()) {
        if (!d_encoder.options().disableUnselectedChoiceEncoding) return 0;
        d_encoder.logError(tagClass, tagNumber);
        return -1;
    }
    const qutber::BerEncoder::Nesting nesting(&d_encoder);
    const FieldImpl& selection = *std::get<FieldImpl::Elements>(choice.d_content).at(0);
    const SchemaFieldDefImpl& definition = selection.definition();
    const int result = hasWrapperInChoice(definition, definition.isArray() || definition.type->isComplex())
                           ? encodeSequenceField(definition, &selection)
                           : encode(selection, e_CONTEXT_SPECIFIC, definition.id);
    if (result != 0) d_encoder.logError(e_CONTEXT_SPECIFIC, definition.id, definition.name.string());
    return result;
}

int FieldEncoder::encodeArray(const FieldImpl& array, int tagClass, int tagNumber) {
    if (tagClass == e_UNIVERSAL) return -1;  // arrays are members only
    if (array.numValues() == 0 && !d_encoder.options().encodeEmptyArrays) return 0;
    return d_encoder.encodeConstructed(tagClass, tagNumber, [&] {
        const qutber::BerEncoder::Nesting nesting(&d_encoder);
        const Slice slice = &array == d_slice.array ? d_slice : Slice{&array, 0, array.numValues()};
        for (size_t i = slice.first; i < array.numValues() && i - slice.first < slice.count; ++i) {
            if (encodeArrayEntry(array, i) != 0) {
                d_encoder.logError(tagClass, tagNumber, {}, static_cast<int>(i));
                return -1;
            }
        }
        return 0;
    });
}

int FieldEncoder::encodeArrayEntry(const FieldImpl& array, size_t index) {
    const int tagNumber = universalTag(array.definition(), true, d_encoder.options().encodeDateAndTimeTypesAsBinary);
    const auto* const rows = array.boxed<FieldImpl::Rows>();
    return rows ? encode(*rows->at(index), e_UNIVERSAL, tagNumber) : encodeValue(array, index, e_UNIVERSAL, tagNumber);
}

int FieldEncoder::encodeValue(const FieldImpl& element, size_t index, int tagClass, int tagNumber) {
    const SchemaTypeDefImpl& type = element.type();
    const auto write = [&](const auto& held) {
        using Held = std::decay_t<decltype(held)>;
        if constexpr (std::is_same_v<Held, float>) {
            return d_encoder.encodeSimple(double{held}, tagClass, tagNumber);
        } else if constexpr (std::is_same_v<Held, zrkapi_HighPrecisionDatetime>) {
            return encodeDatetime(type.datatype, held, tagClass, tagNumber);
        } else if constexpr (std::is_same_v<Held, const ConstantImpl*>) {
            if (type.enumeration()->datatype == ZRKAPI_DATATYPE_STRING) {
                return d_encoder.encodeSimple(held->position, tagClass, tagNumber);
            }
            const int32_t* const number = std::get_if<int32_t>(&held->value);
            return number ? d_encoder.encodeSimple(*number, tagClass, tagNumber) : -1;
        } else if constexpr (std::is_same_v<Held, std::monostate> || std::is_same_v<Held, Name>) {
            return -1;
        } else {
            return d_encoder.encodeSimple(held, tagClass, tagNumber);
        }
    };
    return element.visitValueAt(index, write);
}

int FieldEncoder::encodeDatetime(int datatype, const zrkapi_HighPrecisionDatetime& value, int tagClass, int tagNumber) {
    // Members of parts that aren't known may hold anything.
    const zrkapi_HighPrecisionDatetime known = HighPrecisionDatetimeUtil::keepParts(value, value.datetime.parts);
    const int offset = known.datetime.offset;
    if (!HighPrecisionDatetimeUtil::isValid(known) || !qent::DatetimeTz::isValidOffset(offset)) return -1;
    switch (datatype) {
        case ZRKAPI_DATATYPE_DATE:
            return d_encoder.encodeSimple(qent::DateTz(dateOf(known.datetime), offset), tagClass, tagNumber);
        case ZRKAPI_DATATYPE_TIME:
            return d_encoder.encodeSimple(qent::TimeTz(timeOf(known), offset), tagClass, tagNumber);
        default: {
            const qent::Datetime datetime(dateOf(known.datetime), timeOf(known));
            return d_encoder.encodeSimple(qent::DatetimeTz(datetime, offset), tagClass, tagNumber);
        }
    }
}

int FieldDecoder::decode(FieldImpl* element) {
    Node node(&d_decoder);
    if (int error = node.readHeader()) return error;
    int error = checkTag(&node, element->definition(), false);
    if (error == 0) error = decodeToEnd(&node, element);
    return error != 0 && node.skipBadMember() != 0 ? error : 0;
}

int FieldDecoder::checkTag(Node* node, const SchemaFieldDefImpl& definition, bool isItem) {
    if (node->tagClass() != e_UNIVERSAL) return node->reportError("Expected UNIVERSAL tag class");
    const int tag = node->tagNumber();
    if (tag == universalTag(definition, isItem, false) || tag == universalTag(definition, isItem, true)) return 0;
    return node->reportError("Unexpected tag number");
}

int FieldDecoder::decodeToEnd(Node* node, FieldImpl* element) {
    if (int error = decodeContents(node, element)) return error;
    return node->readTrailer();
}

int FieldDecoder::decodeContents(Node* node, FieldImpl* element) {
    if (element->isArray()) return decodeArray(node, element);
    if (element->datatype() == ZRKAPI_DATATYPE_SEQUENCE) return decodeSequence(node, element);
    if (element->datatype() == ZRKAPI_DATATYPE_CHOICE) return decodeChoice(node, element);
    Value value;
    if (int error = decodeValue(node, element->definition(), &value)) return error;
    element->storeSingle(std::move(value));
    return 0;
}

int FieldDecoder::decodeSequence(Node* node, FieldImpl* sequence) {
    return node->decodeMembers([&](Node* child) {
        const int position = sequence->positionOf(child->tagNumber(), &SchemaFieldProperties::id);
        if (position < 0) return child->skipUnknownMember();
        FieldImpl* const member = sequence->getOrMakeAt(position);
        return decodeMember(child, member, hasWrapper(member->definition()));
    });
}

int FieldDecoder::decodeMember(Node* node, FieldImpl* member, bool isWrapped) {
    node->setMember(member->name().string(), node->formattingMode());
    if (!isWrapped) return decodeToEnd(node, member);
    if (int error = node->decodeNillable([&](Node* inner) { return decodeToEnd(inner, member); })) return error;
    return node->readTrailer();
}

int FieldDecoder::decodeChoice(Node* node, FieldImpl* choice) {
    return node->decodeSelection([&](Node* child) {
        const int position = choice->type().findPosition(child->tagNumber());
        if (position < 0) return child->skipUnknownMember();
        FieldImpl* const selection = choice->selectAt(position);  // the last one counts
        return decodeMember(child, selection, hasWrapperInChoice(selection->definition(), child->isConstructed()));
    });
}

int FieldDecoder::decodeArray(Node* node, FieldImpl* array) {
    if (!node->isConstructed()) return node->reportError("Expected CONSTRUCTED tag class for array");
    while (node->hasMore()) {
        if (array->numValues() >= static_cast<size_t>(d_decoder.options().maxSequenceSize)) {
            return node->reportError("Array size exceeds the limit");
        }
        if (decodeItem(array) != 0) return node->reportError("Error in decoding array element");
    }
    return 0;
}

int FieldDecoder::decodeItem(FieldImpl* array) {
    if (array->hasRows()) {
        auto& rows = array->fillable<FieldImpl::Rows>();
        const int error = decode(rows.append(*array));
        if (error) rows.removeLast();
        return error;
    }
    Node node(&d_decoder);
    Value value;
    if (int error = node.readHeader()) return error;
    if (int error = checkTag(&node, array->definition(), true)) return error;
    if (int error = decodeValue(&node, array->definition(), &value)) return error;
    if (int error = node.readTrailer()) return error;
    return array->store(std::move(value), ZRKAPI_ELEMENT_INDEX_END);
}

template <class T>
int FieldDecoder::decodeSimple(Node* node, Value* value) {
    return node->decodeSimple(&value->emplace<T>());
}

template <class Local>
int FieldDecoder::decodeDatetime(Node* node, Value* value) {
    std::variant<Local, qent::WithOffset<Local>> read;
    if (int error = node->decodeSimple(&read)) return error;
    zrkapi_HighPrecisionDatetime datetime = HighPrecisionDatetimeUtil::unknown;
    if (const auto* const withOffset = std::get_if<qent::WithOffset<Local>>(&read)) {
        setLocal(&datetime, withOffset->local());
        datetime.datetime.offset = static_cast<int16_t>(withOffset->offset());
        datetime.datetime.parts |= ZRKAPI_DATETIME_OFFSET;
    } else {
        setLocal(&datetime, std::get<Local>(read));
    }
    value->emplace<zrkapi_HighPrecisionDatetime>(datetime);
    return 0;
}

int FieldDecoder::decodeConstant(Node* node, const SchemaFieldDefImpl& definition, Value* value) {
    Value read;
    if (int error = decodeSimple<int32_t>(node, &read)) return error;
    if (!ValueConversion::decode(&read, definition)) return node->reportError("Error converting enumeration value");
    *value = std::move(read);
    return 0;
}

int FieldDecoder::decodeValue(Node* node, const SchemaFieldDefImpl& definition, Value* value) {
    switch (definition.type->datatype) {
        case ZRKAPI_DATATYPE_BOOL:
            return decodeSimple<bool>(node, value);
        case ZRKAPI_DATATYPE_CHAR:
            return decodeSimple<char>(node, value);
        case ZRKAPI_DATATYPE_INT32:
            return decodeSimple<int32_t>(node, value);
        case ZRKAPI_DATATYPE_INT64:
            return decodeSimple<int64_t>(node, value);
        case ZRKAPI_DATATYPE_FLOAT32:
            return decodeSimple<float>(node, value);
        case ZRKAPI_DATATYPE_FLOAT64:
            return decodeSimple<double>(node, value);
        case ZRKAPI_DATATYPE_STRING:
            return decodeSimple<std::string>(node, value);
        case ZRKAPI_DATATYPE_DATE:
            return decodeDatetime<qent::Date>(node, value);
        case ZRKAPI_DATATYPE_TIME:
            return decodeDatetime<qent::Time>(node, value);
        case ZRKAPI_DATATYPE_DATETIME:
            return decodeDatetime<qent::Datetime>(node, value);
        case ZRKAPI_DATATYPE_ENUMERATION:
            return decodeConstant(node, definition, value);
        default:
            return node->reportError("Error reading value for simple type");
    }
}

}  // namespace Tarnwell
