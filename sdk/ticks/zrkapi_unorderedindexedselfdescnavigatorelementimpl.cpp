#include "zrkapi_unorderedindexedselfdescnavigatorelementimpl.h"

#include <bit>
#include <cstdlib>

#include "apimsg_selfdescevent.h"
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

uint32_t hashOf(const SchemaFieldDefImpl* definition) {
    constexpr uint64_t goldenRatio = 0x9E3779B97F4A7C15;
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(definition) * goldenRatio >> 40);
}

}  // namespace

inline uint32_t& Navigator::Index::slotOf(const SchemaFieldDefImpl* definition, uint32_t hash) const {
    uint32_t slot = hash & slotMask;
    while (slots[slot] && &elements[slots[slot] - 1].definition() != definition) slot = (slot + 1) & slotMask;
    return slots[slot];
}

inline uint32_t& Navigator::Index::slotOf(const SchemaFieldDefImpl* definition) const {
    return slotOf(definition, hashOf(definition));
}

void Navigator::clear() {
    std::destroy_n(d_index.elements, std::exchange(d_size, 0));
    d_large.reset();
}

void Navigator::fill(SchemaFieldDefImpl& definition, std::string_view bytes) {
    clear();
    d_definition = &definition;
    const size_t numSlots = std::min(std::bit_ceil(bytes.size() / 2 + 1), std::size(d_smallSlots));
    std::fill_n(d_smallSlots, numSlots, 0);
    d_index = {d_small, d_smallSlots, static_cast<uint32_t>(numSlots - 1)};

    // Some fields are looked up before any is entered: then the processor can work on several at once.
    const SchemaTypeDefImpl& type = *definition.type;
    apimsg::SelfDescEventIterator fields(bytes);
    for (size_t count = MAX_SMALL; count == MAX_SMALL;) {
        KnownField known[MAX_SMALL];
        for (count = 0; count < MAX_SMALL && fields.next();) {
            const int id = fields.field().id(), position = type.findPosition(id);
            if (position < 0) {
                logUnknown(id);
                continue;
            }
            SchemaFieldDefImpl* const member = type.elements()[position].get();
            known[count++] = {fields.field().bytes().data(), member, hashOf(member)};
        }
        if (d_size + count > MAX_SMALL && !d_large) {
            enlarge(std::min(d_size + count + fields.numBytesLeft() / 4, type.numElements()));
        }
        enter({known, count});
    }
}

void Navigator::enter(std::span<const KnownField> fields) {
    const Index index = d_index;
    size_t size = d_size;
    for (const auto& [start, definition, hash] : fields) {
        if (uint32_t& slot = index.slotOf(definition, hash)) {
            replaceField(&index.elements[slot - 1], apimsg::SelfDescField(start));
        } else {
            std::construct_at(&index.elements[size], apimsg::SelfDescField(start), *definition);
            slot = static_cast<uint32_t>(++size);
        }
    }
    d_size = size;
}

// Once for a tick, as the capacity is for all that its bytes can hold.
void Navigator::enlarge(size_t capacity) {
    const size_t numSlots = std::bit_ceil(2 * capacity), elementsLength = capacity * sizeof(Element);
    d_large = std::make_unique_for_overwrite<std::byte[]>(elementsLength + numSlots * sizeof(uint32_t));
    d_index = {reinterpret_cast<Element*>(&d_large[0]), reinterpret_cast<uint32_t*>(&d_large[elementsLength]),
               static_cast<uint32_t>(numSlots - 1)};
    std::uninitialized_fill_n(d_index.slots, numSlots, 0);
    std::uninitialized_move_n(d_small, d_size, d_index.elements);
    std::destroy_n(d_small, d_size);
    for (uint32_t i = 0; i < d_size; ++i) d_index.slotOf(&d_index.elements[i].definition()) = i + 1;
}

void Navigator::logUnknown(int id) const {
    ZRK_LOG_CATEGORY("UnorderedIndexedSelfDescNavigatorElementImpl");
    logPerTick(zrkLogScope, qutl::Severity::DEBUG, [&](LogMessage& message) {
        message << "Schema definition for '" << name().string() << "' does not contain field with id '" << id << "'";
    });
}

IElement* Navigator::findElement(Name name) const {
    const SchemaTypeDefImpl& type = *d_definition->type;
    const int position = type.findPosition(name);
    const uint32_t slot = position < 0 ? 0 : d_index.slotOf(type.elements()[position].get());
    return slot ? &d_index.elements[slot - 1] : nullptr;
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
    *result = &d_index.elements[position];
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
    for (const Element& element : std::span(d_index.elements, d_size)) {
        if (isOneLine) stream << ' ';
        element.print(stream, static_cast<int>(isOneLine ? -(depth + 1) : depth + 1), spacesPerLevel);
    }
    if (!isOneLine) qorim::writeBlanks(stream, depth * spaces);
    stream << (isOneLine ? " }" : "}\n");
}

}  // namespace Tarnwell
