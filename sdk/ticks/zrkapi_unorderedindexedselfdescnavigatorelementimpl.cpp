#include "zrkapi_unorderedindexedselfdescnavigatorelementimpl.h"

#include <cstdlib>

#include "qorim_printer.h"
#include "zrkapi_throttlestrategypertick.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

using Navigator = UnorderedIndexedSelfDescNavigatorElementImpl;

void replaceField(SelfDescValueElementImpl* element, const apimsg::SelfDescField& field) {
    SchemaFieldDefImpl& definition = element->definition();
    std::destroy_at(element);
    std::construct_at(element, field, definition);
}

}  // namespace

void Navigator::clear() {
    if (!d_large) std::destroy_n(d_small, d_size);
    d_large.reset();
    d_elements = d_small;
    d_size = 0;
}

void Navigator::fill(SchemaFieldDefImpl& definition, apimsg::SelfDescEventIterator fields) {
    clear();
    d_slots = {};
    d_definition = &definition;
    const SchemaTypeDefImpl& type = *definition.type;
    while (fields.next()) {
        const int member = type.findPosition(fields.field().id());
        if (member < 0) {
            logUnknown(fields.field().id());
            continue;
        }
        if (d_size >= MAX_SMALL) {
            if (!d_large) moveToLarge(std::min(MAX_SMALL + 1 + fields.numBytesLeft() / 8, type.numElements()));
            addToLarge(member, fields.field());
            continue;
        }
        SchemaFieldDefImpl& memberDefinition = *type.elements()[member];
        uint8_t& slot = d_slots[slotOf(member, memberDefinition)];
        if (slot) {
            replaceField(&d_small[slot - 1], fields.field());
        } else {
            std::construct_at(&d_small[d_size], fields.field(), memberDefinition);
            slot = static_cast<uint8_t>(++d_size);
        }
    }
}

size_t Navigator::slotOf(int member, const SchemaFieldDefImpl& definition) const {
    constexpr uint32_t goldenRatio = 0x9E3779B9;
    static_assert(sizeof d_slots == 1 << 6);
    size_t slot = static_cast<uint32_t>(member) * goldenRatio >> (32 - 6);
    while (d_slots[slot] && &d_small[d_slots[slot] - 1].definition() != &definition) slot = (slot + 1) % d_slots.size();
    return slot;
}

void Navigator::moveToLarge(size_t expectedSize) {
    auto large = std::make_unique<Large>();
    large->elements.reserve(expectedSize);
    large->positionsByMember.reserve(expectedSize);
    for (Element& element : d_small) {
        large->positionsByMember.insert(d_definition->type->findPosition(element.name()),
                                        static_cast<int>(large->elements.size()));
        large->elements.push_back(std::move(element));
    }
    std::destroy_n(d_small, MAX_SMALL);
    d_elements = large->elements.data();
    d_large = std::move(large);
}

void Navigator::addToLarge(int member, const apimsg::SelfDescField& field) {
    const int position = d_large->positionsByMember.find(member);
    if (position != PositionIndex::NONE) return replaceField(&d_elements[position], field);
    d_large->elements.emplace_back(field, *d_definition->type->elements()[member]);
    d_elements = d_large->elements.data();
    d_large->positionsByMember.insert(member, static_cast<int>(d_size++));
}

void Navigator::logUnknown(int id) const {
    ZRK_LOG_CATEGORY("UnorderedIndexedSelfDescNavigatorElementImpl");
    logPerTick(zrkLogScope, qutl::Severity::DEBUG, [&](LogMessage& message) {
        message << "Schema definition for '" << name().string() << "' does not contain field with id '" << id << "'";
    });
}

IElement* Navigator::findElement(Name name) const {
    const SchemaTypeDefImpl& type = *d_definition->type;
    const int member = type.findPosition(name);
    if (member < 0) return nullptr;
    const int position =
        d_large ? d_large->positionsByMember.find(member) : d_slots[slotOf(member, *type.elements()[member])] - 1;
    return position < 0 ? nullptr : &d_elements[position];
}

int Navigator::getElement(IElement** result, Name name) const {
    IElement* const found = findElement(name);
    if (!found) return refuseElement(name, name.string().c_str());
    *result = found;
    return 0;
}

int Navigator::getElement(IElement** result, const char* text) const {
    const Name name = Name::findName(text);
    return name ? getElement(result, name) : refuseElement(name, text);
}

int Navigator::refuseElement(Name name, const char* text) const {
    const char* const element = this->name().string().c_str();
    if (d_definition->type->findPosition(name) < 0) {
        return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Name '%s' not a sub-element of element '%s'.", text, element);
    }
    return fail(ZRKAPI_ERROR_ITEM_NOT_FOUND, "Attempt to access unavailable sub-element '%s'of element '%s'.", text,
                element);
}

int Navigator::getElementAt(IElement** result, size_t position) const {
    if (position >= d_size) return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Index '%td' out of bounds.", shown(position));
    *result = &d_elements[position];
    return 0;
}

int Navigator::getValue(Value*, int datatype, size_t) const {
    return ValueConversion::refuseToRead(
        *d_definition, datatype == ZRKAPI_DATATYPE_CHAR ? "bool" : ValueConversion::wordFor(datatype));
}

int Navigator::getValueAsString(const char**, size_t) const {
    return ValueConversion::refuseToRead(*d_definition, "String");
}

int Navigator::getValueAsElement(IElement**, size_t) const {
    return ValueConversion::refuseToRead(*d_definition, "Array");
}

void Navigator::print(std::ostream& stream, int level, int spacesPerLevel) const {
    const bool isOneLine = spacesPerLevel < 0;
    const int64_t depth = std::abs(int64_t{level}), spaces = std::abs(int64_t{spacesPerLevel});
    if (level > 0) qorim::writeBlanks(stream, depth * spaces);
    stream << name().string() << (isOneLine ? " = {" : " = {\n");
    for (const Element& element : std::span(d_elements, d_size)) {
        if (isOneLine) stream << ' ';
        element.print(stream, static_cast<int>(isOneLine ? -(depth + 1) : depth + 1), spacesPerLevel);
    }
    if (!isOneLine) qorim::writeBlanks(stream, depth * spaces);
    stream << (isOneLine ? " }" : "}\n");
}

}  // namespace Tarnwell
