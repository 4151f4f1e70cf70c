#include "zrkapi_unorderedindexedselfdescnavigatorelementimpl.h"

#include <emmintrin.h>

#include <bit>
#include <cstdlib>
#include <vector>

#include "apimsg_selfdescevent.h"
#include "qorim_printer.h"
#include "zrkapi_throttlestrategypertick.h"
#include "zrkapi_valueconversion.h"

namespace Tarnwell {
namespace {

using Navigator = UnorderedIndexedSelfDescNavigatorElementImpl;

ZRK_LOG_CATEGORY("UnorderedIndexedSelfDescNavigatorElementImpl");

// Null, and a record, for a field that the type doesn't know.
SchemaFieldDefImpl* findMember(const SchemaFieldDefImpl& root, int id) {
    const int position = root.type->findPosition(id);
    if (position >= 0) return root.type->elements()[position].get();
    logPerTick(zrkLogScope, qutl::Severity::DEBUG, [&](LogMessage& message) {
        message << "Schema definition for '" << root.name.string() << "' does not contain field with id '" << id << "'";
    });
    return nullptr;
}

}  // namespace

// The elements in their order, and a hash table that finds them by their definitions.
class Navigator::LargeTick {
public:
    LargeTick(const SchemaFieldDefImpl& root, std::string_view bytes);
    ~LargeTick() { std::destroy_n(at(0), d_size); }

    size_t size() const { return d_size; }
    Element* at(size_t position) const { return reinterpret_cast<Element*>(d_memory.get()) + position; }
    Element* find(const SchemaFieldDefImpl& definition) const {
        const uint32_t place = d_places[slotOf(&definition)];
        return place ? at(place - 1) : nullptr;
    }

private:
    // Where the element's place is, or would come.
    size_t slotOf(const SchemaFieldDefImpl* definition) const {
        constexpr uint64_t goldenRatio = 0x9E3779B97F4A7C15;
        const size_t mask = d_places.size() - 1;
        size_t slot = static_cast<size_t>(reinterpret_cast<uintptr_t>(definition) * goldenRatio >> 40) & mask;
        while (d_places[slot] && &at(d_places[slot] - 1)->definition() != definition) slot = (slot + 1) & mask;
        return slot;
    }

    size_t d_size = 0;
    std::unique_ptr<std::byte[]> d_memory;  // of the elements
    std::vector<uint32_t> d_places;         // plus 1, or 0; a power of two, and at least twice as many as the elements
};

Navigator::LargeTick::LargeTick(const SchemaFieldDefImpl& root, std::string_view bytes) {
    const size_t capacity = std::min(bytes.size() / 4, root.type->numElements());
    d_memory = std::make_unique_for_overwrite<std::byte[]>(capacity * sizeof(Element));
    d_places.resize(std::bit_ceil(2 * capacity + 1));
    for (apimsg::SelfDescEventIterator fields(bytes); fields.next();) {
        SchemaFieldDefImpl* const member = findMember(root, fields.field().id());
        if (!member) continue;
        uint32_t& place = d_places[slotOf(member)];
        if (place) {
            std::destroy_at(at(place - 1));
        } else {
            place = static_cast<uint32_t>(++d_size);
        }
        std::construct_at(at(place - 1), fields.field(), *member);
    }
}

Navigator::UnorderedIndexedSelfDescNavigatorElementImpl() = default;
Navigator::~UnorderedIndexedSelfDescNavigatorElementImpl() = default;

void Navigator::fill(SchemaFieldDefImpl& definition, std::string_view bytes) {
    d_definition = &definition;
    d_large = nullptr;
    d_numElements.store(NOT_LISTED, std::memory_order_relaxed);

    size_t count = 0;
    for (apimsg::SelfDescEventIterator fields(bytes); fields.next(); ++count) {
        if (count == MAX_FIELDS) {
            d_large = std::make_unique<LargeTick>(definition, bytes);
            break;
        }
        d_ids[count] = static_cast<uint16_t>(fields.field().id());
        d_fields[count].setField(fields.field());
    }
    d_numFields = count;
    if (qutl::isWanted(zrkLogScope.linked(), qutl::Severity::DEBUG)) (void)numElements();  // tells of unknown fields
}

Navigator::Element* Navigator::find(SchemaFieldDefImpl& definition) const {
    if (d_large) return d_large->find(definition);
    const uint32_t places = placesOf(definition);
    return places ? lastOf(places, definition) : nullptr;
}

// The fields of an element, each as a bit. The last one counts.
inline uint32_t Navigator::placesOf(const SchemaFieldDefImpl& definition) const {
    uint32_t places = placesOf(definition.id);
    for (const int id : definition.alternateIds) places |= placesOf(id);
    return places;
}

inline Navigator::Element* Navigator::lastOf(uint32_t places, SchemaFieldDefImpl& definition) const {
    Element* const element = &d_fields[std::bit_width(places) - 1];
    element->setDefinition(definition);
    return element;
}

inline uint32_t Navigator::placesOf(int id) const {
    if (id != static_cast<uint16_t>(id)) return 0;
    const __m128i wanted = _mm_set1_epi16(static_cast<short>(id));
    const auto compare = [&](size_t first) {
        const auto* const ids = reinterpret_cast<const __m128i*>(&d_ids[first]);
        const __m128i isEqual = _mm_packs_epi16(_mm_cmpeq_epi16(ids[0], wanted), _mm_cmpeq_epi16(ids[1], wanted));
        return static_cast<uint64_t>(_mm_movemask_epi8(isEqual)) << first;
    };
    return static_cast<uint32_t>((compare(0) | compare(16)) & ((uint64_t{1} << d_numFields) - 1));
}

size_t Navigator::numElements() const {
    if (d_large) return d_large->size();
    const int count = d_numElements.load(std::memory_order_acquire);
    return count == NOT_LISTED ? listElements() : static_cast<size_t>(count);
}

// Each stands at the place of its first field.
size_t Navigator::listElements() const {
    int count = 0;
    for (size_t i = 0; i < d_numFields; ++i) {
        SchemaFieldDefImpl* const member = findMember(*d_definition, d_ids[i]);
        const uint32_t places = member ? placesOf(*member) : 0;
        if (!places || std::countr_zero(places) != static_cast<int>(i)) continue;
        d_elements[count++].store(lastOf(places, *member), std::memory_order_relaxed);
    }
    d_numElements.store(count, std::memory_order_release);
    return static_cast<size_t>(count);
}

IElement* Navigator::findElement(Name name) const {
    const SchemaTypeDefImpl& type = *d_definition->type;
    const int position = type.findPosition(name);
    return position < 0 ? nullptr : find(*type.elements()[position]);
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
    if (position >= numElements()) {
        return fail(ZRKAPI_ERROR_INDEX_OUT_OF_RANGE, "Index '%td' out of bounds.", shown(position));
    }
    *result = d_large ? d_large->at(position) : d_elements[position].load(std::memory_order_relaxed);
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
    IElement* element = nullptr;
    for (size_t i = 0; i < numElements() && getElementAt(&element, i) == 0; ++i) {
        if (isOneLine) stream << ' ';
        element->print(stream, static_cast<int>(isOneLine ? -(depth + 1) : depth + 1), spacesPerLevel);
    }
    if (!isOneLine) qorim::writeBlanks(stream, depth * spaces);
    stream << (isOneLine ? " }" : "}\n");
}

}  // namespace Tarnwell
