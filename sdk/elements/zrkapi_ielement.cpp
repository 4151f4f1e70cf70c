#include "zrkapi_ielement.h"

#include "zrkapi_export.h"
#include "zrkapi_fieldimpl.h"
#include "zrkapi_print.h"

namespace Tarnwell {
namespace {

IElement* impl(zrkapi_Element* element) { return static_cast<IElement*>(element); }

int checkElement(const zrkapi_Element* element) { return nonNull({{element, "Null element"}}); }

int checkNames(const char* nameString, const zrkapi_Name* name) {
    if (nameString || name) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Either 'name' or 'nameString' must contain non empty string.");
}

int checkNotReadOnly(zrkapi_Element* element, const char* whatToSet) {
    if (!impl(element)->isReadOnly()) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to set %s on readonly element '%s'", whatToSet,
                impl(element)->name().string().c_str());
}

int getWritable(FieldImpl** result, zrkapi_Element* element, const char* caller) {
    *result = dynamic_cast<FieldImpl*>(impl(element));
    if (*result) return 0;
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "%s called with constant element not set as readonly.", caller);
}

// The name of an element that a schema may know: it then exists already.
int findName(Name* result, const char* nameString, zrkapi_Name* name) {
    *result = Name::findName(nameString, name);
    if (*result) return 0;
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Sub-element '%s' does not exist.", nameString);
}

// Calls read(Element**) and hands out the element that it finds.
template <class Element = IElement, class Read>
int getElementBy(zrkapi_Element* element, zrkapi_Element** result, Read read) {
    if (int rc = nonNull({{element, "Null element"}, {result, "Null element pointer"}})) return rc;
    return exported([&] {
        Element* found = nullptr;
        if (int rc = read(&found)) return rc;
        *result = found;
        return 0;
    });
}

// Hands out a value that was converted to the data type, and is held as Held.
template <class Held, class Out, class Read = std::identity>
int convert(const IElement& element, int datatype, Out* result, size_t index, Read read = {}) {
    Value value;
    if (int rc = element.getValue(&value, datatype, index)) return rc;
    *result = std::invoke(read, std::get<Held>(value));
    return 0;
}

template <class Held, class Out, class Read = std::identity>
int getValueAs(int datatype, zrkapi_Element* element, Out* result, size_t index, Read read = {}) {
    if (int rc = nonNull({{element, "Null element"}, {result, "Null value"}})) return rc;
    return exported([&] { return convert<Held>(*impl(element), datatype, result, index, read); });
}

template <class Number>
int getNumber(zrkapi_Element* element, Number* result, size_t index) {
    if (int rc = nonNull({{element, "Null element"}, {result, "Null value"}})) return rc;
    return exported([&] { return impl(element)->getNumber(result, index); });
}

template <class T>
int setValue(zrkapi_Element* element, T value, size_t index) {
    if (int rc = checkElement(element)) return rc;
    if (int rc = checkValue(value)) return rc;
    return exported([&] {
        FieldImpl* writable = nullptr;
        if (int rc = checkNotReadOnly(element, "value")) return rc;
        if (int rc = getWritable(&writable, element, "setValue")) return rc;
        return writable->setValue(makeValue(value), index == SIZE_MAX ? ZRKAPI_ELEMENT_INDEX_END : index);
    });
}

template <class T>
int setElement(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, T value) {
    if (int rc = checkElement(element)) return rc;
    if (int rc = checkValue(value)) return rc;
    return exported([&] {
        FieldImpl* writable = nullptr;
        Name found;
        if (int rc = checkNames(nameString, name)) return rc;
        if (int rc = checkNotReadOnly(element, "value")) return rc;
        if (int rc = getWritable(&writable, element, "setElement")) return rc;
        if (int rc = findName(&found, nameString, name)) return rc;
        return writable->setElement(found, makeValue(value), true);
    });
}

int refuseElementAsValue() {
    return fail(ZRKAPI_ERROR_INVALID_CONVERSION, "Cannot convert an Element to any existing type.");
}

}  // namespace

int IElement::getNumber(int* result, size_t index) const {
    return convert<int32_t>(*this, ZRKAPI_DATATYPE_INT32, result, index);
}

int IElement::getNumber(long long* result, size_t index) const {
    return convert<int64_t>(*this, ZRKAPI_DATATYPE_INT64, result, index);
}

int IElement::getNumber(float* result, size_t index) const {
    return convert<float>(*this, ZRKAPI_DATATYPE_FLOAT32, result, index);
}

int IElement::getNumber(double* result, size_t index) const {
    return convert<double>(*this, ZRKAPI_DATATYPE_FLOAT64, result, index);
}

int IElement::refuseName(const char* name) const {
    return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt access name '%s' on non-complex element '%s'", name,
                this->name().string().c_str());
}

int IElement::refusePosition() const {
    return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to access sub-element on non-complex element '%s'.",
                name().string().c_str());
}

int IElement::refuseChoice() const {
    return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to getChoice on non-choice element '%s'",
                name().string().c_str());
}

int IElement::refuseIndex(size_t index) const {
    return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Attempt to access non-zero index '%td' on scalar element '%s'", shown(index),
                name().string().c_str());
}

int IElement::refuseEmpty() const {
    return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Attempt to access an empty scalar element '%s'",
                name().string().c_str());
}

}  // namespace Tarnwell

using namespace Tarnwell;

zrkapi_Name* zrkapi_Element_name(zrkapi_Element* element) { return get(element, &IElement::name); }

const char* zrkapi_Element_nameString(zrkapi_Element* element) {
    return zrkapi_Name_string(zrkapi_Element_name(element));
}

zrkapi_SchemaElementDefinition* zrkapi_Element_definition(zrkapi_Element* element) {
    return element ? &impl(element)->definition() : nullptr;
}

int zrkapi_Element_datatype(zrkapi_Element* element) { return get(element, &IElement::datatype); }

int zrkapi_Element_isComplexType(zrkapi_Element* element) { return get(element, &IElement::isComplex); }

int zrkapi_Element_isArray(zrkapi_Element* element) { return get(element, &IElement::isArray); }

int zrkapi_Element_isNull(zrkapi_Element* element) { return get(element, &IElement::isNull); }

int zrkapi_Element_isReadOnly(zrkapi_Element* element) { return get(element, &IElement::isReadOnly); }

size_t zrkapi_Element_numValues(zrkapi_Element* element) { return get(element, &IElement::numValues); }

size_t zrkapi_Element_numElements(zrkapi_Element* element) { return get(element, &IElement::numElements); }

int zrkapi_Element_isNullValue(zrkapi_Element* element, size_t position) {
    if (int rc = checkElement(element)) return rc;
    return exported([&]() -> int {
        IElement* found = nullptr;
        if (impl(element)->getElementAt(&found, position) == 0) return found->isNull();
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Sub-element at position %zu could not be found.", position);
    });
}

int zrkapi_Element_getElementAt(zrkapi_Element* element, zrkapi_Element** result, size_t position) {
    return getElementBy(element, result, [&](IElement** out) { return impl(element)->getElementAt(out, position); });
}

int zrkapi_Element_getElement(zrkapi_Element* element, zrkapi_Element** result, const char* nameString,
                              zrkapi_Name* name) {
    return getElementBy(element, result, [&](IElement** out) {
        if (int rc = checkNames(nameString, name)) return rc;
        if (impl(element)->isReadOnly()) {
            return name ? impl(element)->getElement(out, Name(name)) : impl(element)->getElement(out, nameString);
        }
        FieldImpl *writable = nullptr, *made = nullptr;
        if (int rc = getWritable(&writable, element, "getElement")) return rc;
        const int rc =
            name ? writable->getOrMakeElement(&made, Name(name)) : writable->getOrMakeElementByText(&made, nameString);
        *out = made;
        return rc;
    });
}

int zrkapi_Element_hasElementEx(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, int excludeNull,
                                int) {
    if (!element) return 0;
    const auto hasElement = [&]() -> int {
        const Name wanted = Name::findName(nameString, name);
        const IElement* const found = wanted ? impl(element)->findElement(wanted) : nullptr;
        return found && !(excludeNull && found->isNull());
    };
    return exported(hasElement, 0);
}

int zrkapi_Element_hasElement(zrkapi_Element* element, const char* nameString, zrkapi_Name* name) {
    return zrkapi_Element_hasElementEx(element, nameString, name, 0, 0);
}

int zrkapi_Element_getChoice(zrkapi_Element* element, zrkapi_Element** result) {
    return getElementBy(element, result, [&](IElement** out) { return impl(element)->getChoice(out); });
}

int zrkapi_Element_getValueAsBool(zrkapi_Element* element, int* value, size_t index) {
    return getValueAs<bool>(ZRKAPI_DATATYPE_BOOL, element, value, index);
}

int zrkapi_Element_getValueAsChar(zrkapi_Element* element, char* value, size_t index) {
    return getValueAs<char>(ZRKAPI_DATATYPE_CHAR, element, value, index);
}

int zrkapi_Element_getValueAsInt32(zrkapi_Element* element, int* value, size_t index) {
    return getNumber(element, value, index);
}

int zrkapi_Element_getValueAsInt64(zrkapi_Element* element, long long* value, size_t index) {
    return getNumber(element, value, index);
}

int zrkapi_Element_getValueAsFloat32(zrkapi_Element* element, float* value, size_t index) {
    return getNumber(element, value, index);
}

int zrkapi_Element_getValueAsFloat64(zrkapi_Element* element, double* value, size_t index) {
    return getNumber(element, value, index);
}

int zrkapi_Element_getValueAsString(zrkapi_Element* element, const char** value, size_t index) {
    if (int rc = nonNull({{element, "Null element"}, {value, "Null value"}})) return rc;
    return exported([&] { return impl(element)->getValueAsString(value, index); });
}

int zrkapi_Element_getValueAsDatetime(zrkapi_Element* element, zrkapi_Datetime* value, size_t index) {
    return getValueAs<zrkapi_HighPrecisionDatetime>(ZRKAPI_DATATYPE_DATETIME, element, value, index,
                                                    &zrkapi_HighPrecisionDatetime::datetime);
}

int zrkapi_Element_getValueAsHighPrecisionDatetime(zrkapi_Element* element, zrkapi_HighPrecisionDatetime* value,
                                                   size_t index) {
    return getValueAs<zrkapi_HighPrecisionDatetime>(ZRKAPI_DATATYPE_DATETIME, element, value, index);
}

int zrkapi_Element_getValueAsElement(zrkapi_Element* element, zrkapi_Element** value, size_t index) {
    return getElementBy(element, value, [&](IElement** out) { return impl(element)->getValueAsElement(out, index); });
}

int zrkapi_Element_getValueAsName(zrkapi_Element* element, zrkapi_Name** value, size_t index) {
    return getValueAs<const ConstantImpl*>(ZRKAPI_DATATYPE_ENUMERATION, element, value, index, &ConstantImpl::name);
}

int zrkapi_Element_setValueBool(zrkapi_Element* element, int value, size_t index) {
    return setValue(element, value != 0, index);
}

int zrkapi_Element_setValueChar(zrkapi_Element* element, char value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueInt32(zrkapi_Element* element, int value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueInt64(zrkapi_Element* element, long long value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueFloat32(zrkapi_Element* element, float value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueFloat64(zrkapi_Element* element, double value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueString(zrkapi_Element* element, const char* value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueDatetime(zrkapi_Element* element, const zrkapi_Datetime* value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueHighPrecisionDatetime(zrkapi_Element* element, const zrkapi_HighPrecisionDatetime* value,
                                                 size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueFromName(zrkapi_Element* element, zrkapi_Name* value, size_t index) {
    return setValue(element, value, index);
}

int zrkapi_Element_setValueFromElement(zrkapi_Element*, zrkapi_Element*, size_t) { return refuseElementAsValue(); }

int zrkapi_Element_setElementBool(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, int value) {
    return setElement(element, nameString, name, value != 0);
}

int zrkapi_Element_setElementChar(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, char value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementInt32(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, int value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementInt64(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                   long long value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementFloat32(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, float value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementFloat64(zrkapi_Element* element, const char* nameString, zrkapi_Name* name, double value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementString(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                    const char* value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementDatetime(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                      const zrkapi_Datetime* value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementHighPrecisionDatetime(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                                   const zrkapi_HighPrecisionDatetime* value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementFromName(zrkapi_Element* element, const char* nameString, zrkapi_Name* name,
                                      zrkapi_Name* value) {
    return setElement(element, nameString, name, value);
}

int zrkapi_Element_setElementFromField(zrkapi_Element*, const char*, zrkapi_Name*, zrkapi_Element*) {
    return refuseElementAsValue();
}

int zrkapi_Element_setChoice(zrkapi_Element* element, zrkapi_Element** result, const char* nameString,
                             zrkapi_Name* name, size_t) {
    return getElementBy<FieldImpl>(element, result, [&](FieldImpl** out) {
        FieldImpl* writable = nullptr;
        Name found;
        if (int rc = checkNotReadOnly(element, "choice")) return rc;
        if (int rc = checkNames(nameString, name)) return rc;
        if (int rc = getWritable(&writable, element, "setChoice")) return rc;
        if (int rc = findName(&found, nameString, name)) return rc;
        return writable->setChoice(out, found);
    });
}

int zrkapi_Element_appendElement(zrkapi_Element* element, zrkapi_Element** result) {
    return getElementBy<FieldImpl>(element, result, [&](FieldImpl** out) {
        FieldImpl* writable = nullptr;
        if (int rc = checkNotReadOnly(element, "append element")) return rc;
        if (int rc = getWritable(&writable, element, "appendElement")) return rc;
        return writable->appendElement(out);
    });
}

int zrkapi_Element_print(zrkapi_Element* element, zrkapi_StreamWriter writer, void* stream, int level,
                         int spacesPerLevel) {
    if (int rc = checkElement(element)) return rc;
    return printTo(writer, stream, [&](std::ostream& text) { impl(element)->print(text, level, spacesPerLevel); });
}
