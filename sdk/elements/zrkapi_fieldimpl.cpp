#include "zrkapi_fieldimpl.h"

#include <algorithm>
#include <cstdlib>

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
    while (d_last) {
        FieldImpl* const elements = d_last->elements();
        for (size_t i = 0; i < d_last->size - d_last->first; ++i) {
            if (elements[i].ownsMemory()) elements[i].~FieldImpl();  // most are numbers, and need no call
        }
        Piece* const former = d_last->former;
        d_last->~Piece();
        if (!d_rows) ::operator delete(d_last);
        d_last = former;
    }
}

void FieldImpl::Elements::addPiece(size_t numSlots) {
    constexpr size_t minRoom = 4;
    const size_t first = size(), usualSize = d_rows ? d_rows->usualSize() : 0;
    const size_t room = std::min(std::max({minRoom, first, usualSize}), numSlots - first);
    const size_t memorySize = sizeof(Piece) + room * sizeof(FieldImpl);
    std::unique_ptr<PositionIndex> index(numSlots > maxSmall && !d_last ? new PositionIndex : nullptr);
    void* const memory = d_rows ? d_rows->allocate(memorySize) : ::operator new(memorySize);
    Piece* const former = d_last;
    d_last = ::new (memory) Piece(former ? std::move(*former) : Piece{.index = std::move(index)});
    d_last->former = former;
    d_last->first = static_cast<uint32_t>(first);
    d_last->end = static_cast<uint32_t>(first + room);
}

FieldImpl* FieldImpl::Elements::make(size_t slot, size_t numSlots, SchemaFieldDefImpl& definition, bool isReadOnly) {
    if (!d_last || d_last->size == d_last->end) addPiece(numSlots);
    Piece& piece = *d_last;
    if (piece.index) {
        piece.index->insert(slot, static_cast<int>(piece.size));
    } else {
        piece.numbers[slot] = static_cast<uint8_t>(piece.size + 1);
    }
    return ::new (piece.elements() + (piece.size++ - piece.first)) FieldImpl(definition, isReadOnly);
}

FieldImpl::Rows::~Rows() {
    for (FieldImpl* const row : d_rows) row->~FieldImpl();
}

FieldImpl* FieldImpl::Rows::append(const FieldImpl& array) {
    if (!d_rows.empty()) d_usualSize = d_rows.back()->numElements();
    void* const place = d_memory.allocate(sizeof(FieldImpl));
    FieldImpl* const row = ::new (place) FieldImpl(*array.d_definition.item(), array.d_isReadOnly);
    std::get<Elements>(row->d_content).lieIn(this);
    return d_rows.emplace_back(row);
}

void FieldImpl::Rows::removeLast() {
    d_rows.back()->~FieldImpl();
    d_rows.pop_back();
}

void FieldImpl::Rows::takeOver(Rows* other) {
    d_rows.insert(d_rows.end(), other->d_rows.begin(), other->d_rows.end());
    for (FieldImpl* const row : other->d_rows) std::get<Elements>(row->d_content).lieIn(this);
    other->d_rows.clear();
    d_memory.takeOver(&other->d_memory);
}

FieldImpl::FieldImpl(SchemaFieldDefImpl& definition, bool isReadOnly)
    : d_definition(definition), d_isReadOnly(isReadOnly) {
    if (isArray() || type().isComplex()) setNull();
}

FieldImpl::~FieldImpl() = default;

void FieldImpl::setNull() {
    if (isArray() && type().isComplex()) {
        d_content.emplace<std::unique_ptr<Rows>>();
    } else if (isArray()) {
        d_content.emplace<std::unique_ptr<Values>>();
    } else if (type().isComplex()) {
        d_content.emplace<Elements>();
    } else {
        d_content.emplace<std::monostate>();
    }
}

size_t FieldImpl::numValues() const {
    if (isSingleValue()) return d_content.index() != 0;
    if (const Rows* const rows = boxed<Rows>()) return rows->size();
    if (const Values* const values = boxed<Values>()) return values->size();
    return numElements() != 0;
}

size_t FieldImpl::numElements() const {
    const Elements* const elements = std::get_if<Elements>(&d_content);
    return elements ? elements->size() : 0;
}

FieldImpl* FieldImpl::findAt(int position) const {
    const Elements* const elements = std::get_if<Elements>(&d_content);
    if (!elements || position < 0) return nullptr;
    if (!isChoice()) return elements->find(position);
    FieldImpl* const selection = elements->find(0);
    return selection && &selection->d_definition == type().elements()[position].get() ? selection : nullptr;
}

FieldImpl* FieldImpl::getOrMakeAt(int position) {
    FieldImpl* const found = std::get<Elements>(d_content).find(isChoice() ? 0 : position);
    return found ? found : makeAt(position);
}

FieldImpl* FieldImpl::makeAt(int position) {
    SchemaFieldDefImpl& definition = *type().elements()[position];
    return std::get<Elements>(d_content).make(isChoice() ? 0 : position, numSlots(), definition, d_isReadOnly);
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
    if (!type().isComplex()) {
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "Attempt to append sub-element on non-complex element array '%s'.",
                    textOf(name()));
    }
    *result = fillable<Rows>().append(*this);
    return 0;
}

int FieldImpl::moveValuesFrom(FieldImpl* other) {
    if (this == other) return 0;
    if (!hasRows() || !other->hasRows() || &type() != &other->type())
        return fail(ZRKAPI_ERROR_ILLEGAL_ACCESS, "%s", "");
    fillable<Rows>().takeOver(&other->fillable<Rows>());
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
    } else if (const Rows* const rows = other.boxed<Rows>()) {
        for (size_t i = 0; i < rows->size(); ++i) fillable<Rows>().append(*this)->copyFrom(*rows->at(i));
    } else if (const Values* const values = other.boxed<Values>()) {
        fillable<Values>() = *values;
    } else if (other.isSingleValue()) {
        storeSingle(other.valueAt(0));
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

Value FieldImpl::valueAt(size_t index) const {
    return visitValueAt(index, []<class Held>(const Held& held) {
        using Owner = std::conditional_t<std::is_same_v<Held, std::string_view>, std::string, Held>;
        return Value(std::in_place_type<Owner>, held);
    });
}

int FieldImpl::getValue(Value* result, int datatype, size_t index) const {
    if (isSingleValue() && index == 0) {
        if (Value value = valueAt(0); DataTypeUtil::of(value) == datatype) {
            *result = std::move(value);
            return 0;
        }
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
    *result = visitValueAt(index, []<class Held>(const Held& held) {
        if constexpr (std::is_same_v<Held, std::string_view>) {
            return held.data();
        } else {
            return ValueConversion::toText(held, buffer).data();
        }
    });
    return 0;
}

int FieldImpl::getValueAsElement(IElement** result, size_t index) const {
    if (!hasRows()) return ValueConversion::refuseToRead(d_definition, type().isComplex() ? "Array" : "Element");
    if (int rc = checkIndex(index)) return rc;
    *result = boxed<Rows>()->at(index);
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
    if (isArray()) {
        Values* const values = &fillable<Values>();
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
    storeSingle(std::move(value));
    return 0;
}

std::unique_ptr<std::string> FieldImpl::takeLongText(Value* value) {
    std::string* const text = std::get_if<std::string>(value);
    const bool isLong = text && text->size() >= sizeof ShortText::characters;
    return isLong ? std::make_unique<std::string>(std::move(*text)) : nullptr;
}

void FieldImpl::storeSingle(const Value& value, std::unique_ptr<std::string> longText) {
    const auto keep = [this]<class Held>(const Held& held) {
        if constexpr (std::is_same_v<Held, std::string>) {
            ShortText& text = d_content.emplace<ShortText>();
            text.length = static_cast<uint8_t>(held.copy(text.characters, held.size()));
        } else {
            d_content.emplace<Held>(held);
        }
    };
    if (longText) {
        d_content = std::move(longText);
    } else {
        std::visit(keep, value);
    }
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
    // Where memory runs out, there is no element rather than one without its value.
    std::unique_ptr<std::string> longText = takeLongText(&value);
    (isChoice() ? selectAt(position) : makeAt(position))->storeSingle(value, std::move(longText));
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

    if (isSingleValue()) {
        if (!isNull()) ValueConversion::print(stream, valueAt(0), type().datatype);
        stream << newline;
        return;
    }
    stream << '{' << newline;
    if (const Values* const values = boxed<Values>()) {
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
        const Rows* const rows = boxed<Rows>();
        for (size_t i = 0; i < (rows ? rows->size() : numElements()); ++i) {
            const FieldImpl& element = rows ? *rows->at(i) : *std::get<Elements>(d_content).at(i);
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
