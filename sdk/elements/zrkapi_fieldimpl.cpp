#include "zrkapi_fieldimpl.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "qorim_printer.h"
#include "qutl_log.h"
#include "zrkapi_errorutil.h"
#include "zrkapi_fieldcodec.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

const char* textOf(Name name) { return name.string().c_str(); }

}  // namespace

FieldImpl::Elements::~Elements() {
    if (!d_slots) return;
    for (size_t i = 0; i < d_size; ++i) {
        FieldImpl& element = d_slots[d_order[i]];
        if (element.ownsMemory()) element.~FieldImpl();  // most are numbers, and need no call
    }
    ::operator delete(d_slots);
}

FieldImpl* FieldImpl::Elements::make(size_t slot, size_t numSlots, SchemaFieldDefImpl& definition, bool isReadOnly) {
    if (numSlots > maxSmall) {
        if (!d_large) d_large = std::make_unique<Large>();
        FieldImpl* const made = d_large->make(slot, definition, isReadOnly);
        ++d_size;
        return made;
    }
    if (!d_slots) {
        d_slots = static_cast<FieldImpl*>(::operator new((sizeof *d_slots + sizeof *d_order) * numSlots));
        d_order = reinterpret_cast<uint8_t*>(d_slots + numSlots);
    }
    d_isMade[slot] = true;
    d_order[d_size++] = static_cast<uint8_t>(slot);
    return ::new (d_slots + slot) FieldImpl(definition, isReadOnly);
}

FieldImpl* FieldImpl::Elements::Large::make(size_t slot, SchemaFieldDefImpl& definition, bool isReadOnly) {
    positionsBySlot.reserve(std::max(elements.size() + 1, maxSmall));  // first, so that nothing fails halfway
    elements.push_back(std::make_unique<FieldImpl>(definition, isReadOnly));
    positionsBySlot.insert(slot, static_cast<int>(elements.size() - 1));
    return elements.back().get();
}

FieldImpl::FieldImpl(SchemaFieldDefImpl& definition, bool isReadOnly)
    : d_definition(definition), d_isReadOnly(isReadOnly) {
    if (isArray() || type().isComplex()) setNull();
}

FieldImpl::~FieldImpl() = default;

bool FieldImpl::ownsMemory() const {
    const Value* const value = std::get_if<Value>(&d_content);
    return !value || std::holds_alternative<std::string>(*value);
}

void FieldImpl::setNull() {
    if (isArray() && type().isComplex()) {
        d_content.emplace<Array>();
    } else if (isArray()) {
        d_content.emplace<std::vector<Value>>();
    } else if (type().isComplex()) {
        d_content.emplace<Elements>();
    } else {
        d_content.emplace<Value>();
    }
}

size_t FieldImpl::numValues() const {
    if (const Value* const value = std::get_if<Value>(&d_content)) return value->index() != 0;
    if (const Elements* const elements = std::get_if<Elements>(&d_content)) return elements->size() != 0;
    if (const Array* const array = std::get_if<Array>(&d_content)) return array->size();
    return std::get<std::vector<Value>>(d_content).size();
}

size_t FieldImpl::numElements() const {
    const Elements* const elements = std::get_if<Elements>(&d_content);
    return elements ? elements->size() : 0;
}

FieldImpl* FieldImpl::findAt(int position) const {
    const Elements* const elements = std::get_if<Elements>(&d_content);
    if (!elements || position < 0) return nullptr;
    FieldImpl* const found = elements->find(isChoice() ? 0 : position);
    return found && &found->d_definition == type().elements()[position].get() ? found : nullptr;
}

FieldImpl* FieldImpl::getOrMakeAt(int position) {
    Elements& elements = std::get<Elements>(d_content);
    const size_t slot = isChoice() ? 0 : position;
    if (FieldImpl* const found = elements.find(slot)) return found;
    return elements.make(slot, isChoice() ? 1 : type().numElements(), *type().elements()[position], d_isReadOnly);
}

FieldImpl* FieldImpl::selectAt(int position) {
    FieldImpl* const element = getOrMakeAt(position);
    SchemaFieldDefImpl& wanted = *type().elements()[position];
    if (&element->d_definition == &wanted) return element;
    // In the same place: a program may still hold the handle of the former selection.
    std::destroy_at(element);
    return std::construct_at(element, wanted, d_isReadOnly);
}

FieldImpl* FieldImpl::findElement(Name name) const { return findAt(type().findPosition(name)); }

int FieldImpl::getElement(IElement** result, Name name) const {
    IElement* const found = findElement(name);
    if (!found) return refuseElement(name, textOf(name), "");
    *result = found;
    return 0;
}

int FieldImpl::getElement(IElement** result, const char* text) const {
    const Name name = Name::findName(text);
    IElement* const found = name ? findElement(name) : nullptr;
    if (!found) return refuseElement(name, text, " ");
    *result = found;
    return 0;
}

int FieldImpl::refuseElement(Name name, const char* text, const char* blank) const {
    const char* const element = textOf(this->name());
    if (isArray()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt access name '%s' on array element '%s'", text, element);
    }
    if (!type().isComplex()) return refuseName(text);
    if (isChoice()) return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Choice sub-element not found for name '%s'.", text);
    if (!name) return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Sub-element '%s' does not exist.", text);
    if (type().findPosition(name) < 0) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Name '%s' not a sub-element of element '%s'.", text, element);
    }
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Attempt to access unavailable sub-element '%s'%sof element '%s'.", text,
                blank, element);
}

int FieldImpl::getElementAt(IElement** result, size_t position) const {
    if (!type().isComplex()) return refusePosition();
    if (position >= numElements()) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Index '%td' out of bounds.", shown(position));
    }
    *result = std::get<Elements>(d_content).at(position);
    return 0;
}

int FieldImpl::getChoice(IElement** result) const {
    return isChoice() && !isArray() ? getElementAt(result, 0) : refuseChoice();
}

int FieldImpl::refuseToMake(Name name, const char* text) const {
    const char* const element = textOf(this->name());
    if (isArray()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to access sub-element('%s') on array element '%s'", text,
                    element);
    }
    if (!name) return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Sub-element '%s' does not exist.", text);
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Attempt to access unknown sub-element '%s' on element '%s'", text,
                element);
}

int FieldImpl::getOrMakeElement(FieldImpl** result, Name name, bool* hasExisted) {
    const int position = positionOf(name);
    if (position < 0) return refuseToMake(name, textOf(name));
    const size_t numBefore = numElements();
    *result = getOrMakeAt(position);
    if (hasExisted) *hasExisted = numElements() == numBefore;
    return 0;
}

int FieldImpl::getOrMakeElementByText(FieldImpl** result, const char* text) {
    const Name name = Name::findName(text);
    return name ? getOrMakeElement(result, name) : refuseToMake(name, text);
}

int FieldImpl::refuseElementOfArray() const {
    return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt access sub-element on array element '%s'", textOf(name()));
}

int FieldImpl::getOrMakeElementById(FieldImpl** result, int id) {
    if (isArray()) return refuseElementOfArray();
    const int position = type().findPosition(id);
    if (position < 0) return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Schema definition not found for id '%d'", id);
    *result = getOrMakeAt(position);
    return 0;
}

int FieldImpl::getOrMakeElementAt(FieldImpl** result, size_t position) {
    if (isArray()) return refuseElementOfArray();
    if (position >= type().numElements()) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Schema definition not found at index '%td'", shown(position));
    }
    *result = getOrMakeAt(static_cast<int>(position));
    return 0;
}

int FieldImpl::setChoice(FieldImpl** result, Name name) {
    if (isArray() || !isChoice()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to setChoice('%s') on non-choice element '%s'.", textOf(name),
                    textOf(this->name()));
    }
    if (isNull()) return getOrMakeElement(result, name);
    const int position = type().findPosition(name);
    if (position < 0) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Schema definition not found for '%s'", textOf(name));
    }
    *result = selectAt(position);
    return 0;
}

int FieldImpl::appendElement(FieldImpl** result) {
    if (!isArray()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to append element on non-array element '%s'.",
                    textOf(name()));
    }
    Array* const array = std::get_if<Array>(&d_content);
    if (!array) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to append sub-element on non-complex element array '%s'.",
                    textOf(name()));
    }
    *result = array->emplace_back(std::make_unique<FieldImpl>(*d_definition.item(), d_isReadOnly)).get();
    return 0;
}

int FieldImpl::moveValuesFrom(FieldImpl* other) {
    if (this == other) return 0;
    Array* const to = std::get_if<Array>(&d_content);
    Array* const from = std::get_if<Array>(&other->d_content);
    if (!to || !from || &type() != &other->type()) return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "%s", "");
    to->insert(to->end(), std::move_iterator(from->begin()), std::move_iterator(from->end()));
    from->clear();
    return 0;
}

void FieldImpl::copyFrom(const FieldImpl& other) {
    if (this == &other) return;
    setNull();
    if (const Elements* const elements = std::get_if<Elements>(&other.d_content)) {
        for (size_t i = 0; i < elements->size(); ++i) {
            const FieldImpl& element = *elements->at(i);
            getOrMakeAt(positionOf(element.name()))->copyFrom(element);
        }
    } else if (const Array* const array = std::get_if<Array>(&other.d_content)) {
        Array& copies = std::get<Array>(d_content);
        copies.reserve(array->size());
        for (const auto& item : *array) {
            copies.emplace_back(std::make_unique<FieldImpl>(*d_definition.item(), d_isReadOnly))->copyFrom(*item);
        }
    } else if (const Value* const value = std::get_if<Value>(&other.d_content)) {
        std::get<Value>(d_content) = *value;
    } else {
        std::get<std::vector<Value>>(d_content) = std::get<std::vector<Value>>(other.d_content);
    }
}

int FieldImpl::checkIndex(size_t index) const {
    const size_t count = numValues();
    if (isArray() && index >= count) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE,
                    "Attempt to access out of range index '%td' on array element '%s' which has %zu value(s).",
                    shown(index), textOf(name()), count);
    }
    if (!isArray() && index != 0) return refuseIndex(index);
    return count == 0 ? refuseEmpty() : 0;
}

const Value& FieldImpl::valueAt(size_t index) const {
    const Value* const value = std::get_if<Value>(&d_content);
    return value ? *value : std::get<std::vector<Value>>(d_content)[index];
}

int FieldImpl::getValue(Value* result, int datatype, size_t index) const {
    const Value* const single = std::get_if<Value>(&d_content);
    if (single && index == 0 && DataTypeUtil::of(*single) == datatype) {
        *result = *single;
        return 0;
    }
    const auto refuse = [&] {
        return ValueConversion::refuseToRead(
            d_definition, datatype == ZRKAPI_DATATYPE_BOOL ? "bool" : ValueConversion::wordFor(datatype));
    };
    if (!ValueConversion::isReadable(type().datatype, datatype)) return refuse();
    if (int rc = checkIndex(index)) return rc;
    Value value = valueAt(index);
    if (!ValueConversion::read(&value, datatype)) return refuse();
    *result = std::move(value);
    return 0;
}

int FieldImpl::getValueAsString(const char** result, size_t index) const {
    if (int rc = checkIndex(index)) return rc;
    if (type().isComplex()) return ValueConversion::refuseToRead(d_definition, "String");
    thread_local ValueConversion::Buffer buffer;
    *result = ValueConversion::toText(valueAt(index), buffer).data();
    return 0;
}

int FieldImpl::getValueAsElement(IElement** result, size_t index) const {
    const Array* const array = std::get_if<Array>(&d_content);
    if (!array) return ValueConversion::refuseToRead(d_definition, type().isComplex() ? "Array" : "Element");
    if (int rc = checkIndex(index)) return rc;
    *result = (*array)[index].get();
    return 0;
}

int FieldImpl::setValue(Value value, size_t index) {
    if (int rc = ValueConversion::set(&value, d_definition)) return rc;
    return store(std::move(value), index);
}

int FieldImpl::refuseToStore(const SchemaFieldDefImpl& array, size_t index, size_t numValues) {
    return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE,
                "Attempt to set out of range index '%td' on array element '%s' that has %zu value(s).", shown(index),
                textOf(array.name), numValues);
}

int FieldImpl::store(Value&& value, size_t index) {
    if (std::vector<Value>* const values = std::get_if<std::vector<Value>>(&d_content)) {
        if (index == ZRKAPI_ELEMENT_INDEX_END) {
            values->push_back(std::move(value));
        } else if (index < values->size()) {
            (*values)[index] = std::move(value);
        } else {
            return refuseToStore(d_definition, index, values->size());
        }
        return 0;
    }
    if (index != 0) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ARG, "Attempt to set non-zero index '%td' on scalar element '%s'",
                    shown(index), textOf(name()));
    }
    std::get<Value>(d_content) = std::move(value);
    return 0;
}

int FieldImpl::refuseSecondValue(const SchemaFieldDefImpl& parent, const SchemaFieldDefImpl& member) {
    ZRK_LOG_CATEGORY("zrkapi.FieldImpl.makeAndSetValueImpl");
    const std::string text =
        "Subfield named " + member.name.string() + " already set in current element " + parent.name.string();
    ZRK_LOG(ERROR) << text;
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "%s", text.c_str());
}

int FieldImpl::setElement(Name name, Value value, bool overwrite) {
    const int position = positionOf(name);
    if (position < 0) return refuseToMake(name, textOf(name));
    const SchemaFieldDefImpl& member = *type().elements()[position];
    if (int rc = ValueConversion::set(&value, member)) return rc;

    FieldImpl* const existing = findAt(position);
    if (!overwrite && (existing || (isChoice() && !isNull()))) return refuseSecondValue(d_definition, member);
    if (existing) return existing->store(std::move(value), 0);
    if (member.isArray()) return refuseToStore(member, 0, 0);
    std::get<Value>(selectAt(position)->d_content) = std::move(value);
    return 0;
}

int FieldImpl::encodeBer(qutber::BerEncoder* encoder) const { return FieldEncoder(encoder).encode(*this); }
int FieldImpl::decodeBer(qutber::BerDecoder* decoder) { return FieldDecoder(decoder).decode(this); }

void FieldImpl::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const bool isOneLine = spacesPerLevel < 0;
    const int64_t depth = std::abs(int64_t{level}), spaces = std::abs(int64_t{spacesPerLevel});
    const char* const newline = isOneLine ? "" : "\n";
    if (level > 0) qorim::writeBlanks(stream, depth * spaces);
    stream << textOf(name()) << (isArray() ? "[] = " : " = ");

    if (const Value* const value = std::get_if<Value>(&d_content)) {
        if (value->index()) ValueConversion::print(stream, *value, type().datatype);
        stream << newline;
        return;
    }
    stream << '{' << newline;
    if (const std::vector<Value>* const values = std::get_if<std::vector<Value>>(&d_content)) {
        for (const Value& value : *values) {
            if (isOneLine) {
                stream << ' ';
            } else if (&value == &values->front()) {
                qorim::writeBlanks(stream, (depth + 1) * spaces);
            } else {
                stream << ", ";
            }
            ValueConversion::print(stream, value, type().datatype);
        }
        if (!values->empty()) stream << newline;
    } else {
        const Array* const array = std::get_if<Array>(&d_content);
        for (size_t i = 0; i < (array ? array->size() : numElements()); ++i) {
            const FieldImpl& element = array ? *(*array)[i] : *std::get<Elements>(d_content).at(i);
            if (isOneLine) stream << ' ';
            element.print(stream, static_cast<int>(isOneLine ? -(depth + 1) : depth + 1), spacesPerLevel);
        }
    }
    if (isOneLine) {
        stream << " }";
    } else {
        qorim::writeBlanks(stream, depth * spaces);
        stream << "}\n";
    }
}

}  // namespace Tarnwell
