/*
 * Converts one field of an event to what its schema definition says, and from there to the type a
 * caller wants. The common path is decode(): wire form, schema type, then the check of dates and
 * times. Two shortcuts avoid it: getNumber() for a number sent just as the schema has it, and
 * getValueAsString() for text that can be read in the event itself. Other text is made once and
 * kept in d_text, which the threads share.
 */
#include "zrkapi_selfdescvalueelementimpl.h"

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <memory>

#include "qorim_printer.h"
#include "qutl_log.h"
#include "zrkapi_datetimetextutil.h"
#include "zrkapi_labelutil.h"
#include "zrkapi_selfdescvalue.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

using Wire = apimsg::SelfDescDataType;

// A DATE is a whole day or says nothing, and a TIME a time of day to the second.
void dropIfIncomplete(zrkapi_HighPrecisionDatetime* value, int datatype) {
    const int needed = datatype == ZRKAPI_DATATYPE_DATE   ? ZRKAPI_DATETIME_DATE
                       : datatype == ZRKAPI_DATATYPE_TIME ? ZRKAPI_DATETIME_TIME
                                                          : 0;
    // All bits of the part must be set, not just some. Other data types need 0, which passes for
    // any value. The unknown datetime is still a value, so the element doesn't become null.
    if ((value->datetime.parts & needed) != needed) *value = HighPrecisionDatetimeUtil::unknown;
}

LogMessage describe(const SelfDescFault& fault, const apimsg::SelfDescField& field) {
    LogMessage message;
    message << fault.text(field);
    if (fault.isOfLength()) message.addAttribute(LabelUtil::fieldIdLabel(field.id()));
    return message;
}

}  // namespace

// Such a field is known to have a value without decoding it, which isNull() makes use of.
bool SelfDescValueElementImpl::isText() const {
    return datatype() == ZRKAPI_DATATYPE_STRING && d_field.dataType() == Wire::e_STRING && !d_field.isNull();
}

std::optional<Value> SelfDescValueElementImpl::decode() const {
    ZRK_LOG_CATEGORY("SelfDescValueElementImpl");
    if (d_field.isNull()) return {};
    SelfDescFaults faults;
    std::optional<Value> value = SelfDescValue::decode(d_field, &faults);
    // Faults are logged whether or not a value came out.
    for (const SelfDescFault& fault : faults) ZRK_LOG_AT(zrkLogScope, fault.severity()) << describe(fault, d_field);
    // A value that can't be converted to the schema's type counts as none, so the element is then
    // null.
    if (value && !ValueConversion::decode(&*value, definition())) value.reset();
    if (auto* const datetime = value ? std::get_if<zrkapi_HighPrecisionDatetime>(&*value) : nullptr) {
        dropIfIncomplete(datetime, datatype());
    }
    return value;
}

int SelfDescValueElementImpl::decode(Value* value, size_t index) const {
    if (index != 0) return refuseIndex(index);
    std::optional<Value> decoded = decode();
    if (!decoded) return refuseEmpty();
    *value = std::move(*decoded);
    return 0;
}

// Nearly always a number is sent, in the short form, and wanted, as what the schema says it is.
template <class Number>
int SelfDescValueElementImpl::getNumber(Number* result, size_t index, int datatype, int wireType) const {
    using Bits = std::conditional_t<sizeof(Number) == 4, uint32_t, uint64_t>;
    const char* const start = d_field.bytes().data();
    // One comparison checks the wire type, the short form and the length, which includes the 4
    // octets before the value: 8 for an int, 12 for a double.
    const uint32_t plainHead = wireType << apimsg::SelfDescField::TYPE_SHIFT | (4 + sizeof(Number));
    if (this->datatype() != datatype || index != 0 || qors::loadBigEndian<uint16_t>(start) != plainHead) {
        // Names the base class, so that it takes the general way and doesn't come back here.
        return IElement::getNumber(result, index);
    }
    *result = std::bit_cast<Number>(qors::loadBigEndian<Bits>(start + 4));
    return 0;
}

int SelfDescValueElementImpl::getNumber(int* result, size_t index) const {
    return getNumber(result, index, ZRKAPI_DATATYPE_INT32, Wire::e_LONG);
}

int SelfDescValueElementImpl::getNumber(long long* result, size_t index) const {
    return getNumber(result, index, ZRKAPI_DATATYPE_INT64, Wire::e_LONG64);
}

int SelfDescValueElementImpl::getNumber(float* result, size_t index) const {
    return getNumber(result, index, ZRKAPI_DATATYPE_FLOAT32, Wire::e_IEEE_FLOAT);
}

int SelfDescValueElementImpl::getNumber(double* result, size_t index) const {
    return getNumber(result, index, ZRKAPI_DATATYPE_FLOAT64, Wire::e_IEEE_DOUBLE);
}

int SelfDescValueElementImpl::getValue(Value* result, int datatype, size_t index) const {
    const char* const word = ValueConversion::wordFor(datatype);
    // Depends on the types alone, so an unsuitable type is refused before the index or a missing
    // value is.
    if (!ValueConversion::isReadable(this->datatype(), datatype)) {
        return ValueConversion::refuseToRead(definition(), word);
    }
    // Decoded into a local value, so that *result stays untouched on failure.
    Value value;
    if (int rc = decode(&value, index)) return rc;
    // Types that suit each other aren't enough: this one value may still fail to convert.
    if (!ValueConversion::read(&value, datatype)) return ValueConversion::refuseToRead(definition(), word);
    *result = std::move(value);
    return 0;
}

int SelfDescValueElementImpl::getValueAsString(const char** result, size_t index) const {
    // Answered before the index and the field are looked at.
    if (datatype() == ZRKAPI_DATATYPE_BYTEARRAY) {
        *result = "";
        return 0;
    }
    if (!ValueConversion::isReadable(datatype(), ZRKAPI_DATATYPE_STRING)) {
        return ValueConversion::refuseToRead(definition(), "String");
    }
    if (index != 0) return refuseIndex(index);
    // With a NUL inside, the octets of the event serve as a C string and needn't be copied. The
    // caller may then read it only as long as the event lives.
    if (isText() && d_field.data().find('\0') != std::string_view::npos) {
        *result = d_field.data().data();  // its end is marked there
        return 0;
    }

    // Acquire, so that a thread that sees the pointer also sees the characters another thread
    // wrote.
    const char* text = d_text.load(std::memory_order_acquire);
    if (!text) {
        Value value;
        if (int rc = decode(&value, index)) return rc;
        ValueConversion::Buffer buffer;
        const std::string_view made = ValueConversion::toText(value, buffer);
        // The text may lie in buffer or value, which end with this block.
        auto copy = std::make_unique<char[]>(made.size() + 1);
        std::ranges::copy(made, copy.get());
        // If another thread was first, the exchange puts its pointer into text, and this copy is
        // freed. Otherwise d_text owns the copy until dropText().
        if (d_text.compare_exchange_strong(text, copy.get())) text = copy.release();
    }
    *result = text;
    return 0;
}

int SelfDescValueElementImpl::getValueAsElement(IElement**, size_t) const {
    return ValueConversion::refuseToRead(definition(), "Element");
}

void SelfDescValueElementImpl::print(std::ostream& stream, int level, int spacesPerLevel) const {
    // Multiplied in 64 bits, so that the product can't overflow. The sign only decides about the
    // line break below: level 3 with -4 gives 12 blanks and no break.
    if (level > 0) qorim::writeBlanks(stream, int64_t{level} * std::abs(int64_t{spacesPerLevel}));
    stream << name().string() << " = ";
    // A null element leaves nothing behind the equals sign.
    if (const std::optional<Value> value = decode()) ValueConversion::print(stream, *value, datatype());
    if (spacesPerLevel >= 0) stream << '\n';
}

}  // namespace Tarnwell
