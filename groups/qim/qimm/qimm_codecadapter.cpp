/*
 * Answers a codec's questions about the aggregate in d_view, and makes selections and sets
 * enumerators through it. The answers are read from the view's definitions at every call. The
 * methods that change something first check that the name or id fits, then hand the work to the
 * view; an enumerator given as text is turned into its id on the way. Error details are dropped,
 * so a caller learns of a failure by the status alone.
 */
#include "qimm_codecadapter.h"

#include <charconv>

namespace Tarnwell::qimm {
namespace {

constexpr std::string_view ANONYMOUS_PREFIX = "FIELD_";

}  // namespace

using qoxm::ElemType;

// The order of the tests matters: an array of enumerators is an array, not an enumeration.
CodecAdapter::Category CodecAdapter::category() const {
    const qoxm::Type type = d_view.dataType();
    if (ElemType::isArrayType(type)) return e_ARRAY;
    if (d_view.enumeration()) return e_ENUMERATION;
    return ElemType::isChoiceType(type) ? e_CHOICE : ElemType::isAggregateType(type) ? e_SEQUENCE : e_SIMPLE;
}

const char* CodecAdapter::className() const {
    return d_view.enumeration() ? d_view.enumeration()->name()
           : d_view.recordDef() ? d_view.recordDef()->name()
                                : nullptr;
}

CodecAdapter::FieldInfo CodecAdapter::fieldInfo(int index) const {
    const qoxm::RecordDef* const record = d_view.recordDef();
    const qoxm::FieldDef& field = record->field(index);
    return {record, index, record->fieldId(index), field.formattingMode(), field.isNullable(), field.hasDefault()};
}

std::string CodecAdapter::fieldName(int index) const {
    const char* const name = d_view.recordDef()->field(index).fieldName();
    return name ? name : std::string(ANONYMOUS_PREFIX) + std::to_string(index);
}

int CodecAdapter::lookupFieldIndex(std::string_view name) const {
    int index = d_view.recordDef()->fieldIndexExtended(name);
    // A real field whose name begins with the prefix has been found by now and wins over the
    // number.
    if (index >= 0 || !name.starts_with(ANONYMOUS_PREFIX)) return index;
    const char* const end = name.data() + name.size();
    // The digits must reach the end of the name: FIELD_3 is index 3 if there are more than three
    // fields, FIELD_3x is none. For a bare FIELD_ or a number too big for an int, from_chars()
    // also stops at the end but leaves the index negative, which the next line turns into -1.
    const bool isNumber = std::from_chars(name.data() + ANONYMOUS_PREFIX.size(), end, index).ptr == end;
    return isNumber && index >= 0 && index < d_view.recordDef()->numFields() ? index : -1;
}

int CodecAdapter::chooseSelection(std::string_view name) const {
    AggregateRaw selection;
    ErrorAttributes error;
    // The copy into a string supplies the terminating null that a string_view need not have.
    return d_view.hasField(name) ? d_view.makeSelection(&selection, &error, std::string(name).c_str()) : -1;
}

int CodecAdapter::chooseSelection(int id) const {
    AggregateRaw selection;
    ErrorAttributes error;
    return id == -1 || d_view.hasFieldById(id)
               ? d_view.makeSelectionById(&selection, &error, id == -1 ? qoxm::NO_ID : id)
               : -1;
}

int CodecAdapter::setEnumeratorFromInt(int id) const {
    ErrorAttributes error;
    // The category is asked, not just the enumeration, so that an array of enumerators is refused,
    // also when it comes by way of a text.
    return category() == e_ENUMERATION && id != qoxm::NO_ID ? d_view.setEnumeratorId(&error, id) : -1;
}

int CodecAdapter::setEnumeratorFromText(std::string_view name) const {
    return d_view.enumeration() ? setEnumeratorFromInt(d_view.enumeration()->lookupId(std::string(name).c_str())) : -1;
}

}  // namespace Tarnwell::qimm
