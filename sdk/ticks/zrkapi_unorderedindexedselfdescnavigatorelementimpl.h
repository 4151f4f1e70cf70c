// The root element of a self-describing tick. It walks the fields once and notes where those are that the schema knows;
// a value is decoded only when somebody asks for it. Its cost goes by the fields of the tick, not by those of the type.
// The tick's bytes and the schema must outlive it. Any number of threads may read it while nobody fills it.
#pragma once

#include <memory>
#include <span>

#include "zrkapi_selfdescvalueelementimpl.h"

namespace Tarnwell {

class UnorderedIndexedSelfDescNavigatorElementImpl final : public IElement {
public:
    UnorderedIndexedSelfDescNavigatorElementImpl() {}  // to be filled before anything else
    ~UnorderedIndexedSelfDescNavigatorElementImpl() override { clear(); }
    UnorderedIndexedSelfDescNavigatorElementImpl(const UnorderedIndexedSelfDescNavigatorElementImpl&) = delete;
    void operator=(const UnorderedIndexedSelfDescNavigatorElementImpl&) = delete;

    // In place of the tick before. Of fields for the same element the last one counts, at the position of the first.
    void fill(SchemaFieldDefImpl& definition, std::string_view fields);

    SchemaFieldDefImpl& definition() const override { return *d_definition; }
    bool isArray() const override { return false; }
    bool isReadOnly() const override { return true; }
    bool isNull() const override { return false; }
    size_t numValues() const override { return 1; }
    size_t numElements() const override { return d_size; }

    IElement* findElement(Name name) const override;
    [[nodiscard]] int getElement(IElement** result, Name name) const override;
    [[nodiscard]] int getElement(IElement** result, const char* name) const override;
    [[nodiscard]] int getElementAt(IElement** result, size_t position) const override;
    [[nodiscard]] int getChoice(IElement**) const override { return refuseChoice(); }
    [[nodiscard]] int getValue(Value* result, int datatype, size_t index) const override;
    [[nodiscard]] int getValueAsString(const char** result, size_t index) const override;
    [[nodiscard]] int getValueAsElement(IElement** result, size_t index) const override;
    void print(std::ostream& stream, int level, int spacesPerLevel) const override;

private:
    using Element = SelfDescValueElementImpl;
    static constexpr size_t MAX_SMALL = 32;

    struct KnownField {
        const char* start;
        SchemaFieldDefImpl* definition;
        uint32_t hash;  // of that
    };

    // The elements in the order of the tick, and a hash table that finds them by their definitions.
    struct Index {
        // Holds the element's place plus 1; or 0, where that would come.
        uint32_t& slotOf(const SchemaFieldDefImpl* definition, uint32_t hash) const;
        uint32_t& slotOf(const SchemaFieldDefImpl* definition) const;

        Element* elements;
        uint32_t* slots;
        uint32_t slotMask;  // they are a power of two, and at least twice as many as the elements
    };

    void clear();
    void enter(std::span<const KnownField> fields);
    void enlarge(size_t capacity);
    void logUnknown(int id) const;
    int refuseElement(Name name, const char* text) const;

    SchemaFieldDefImpl* d_definition = nullptr;
    Index d_index{};
    size_t d_size = 0;

    // The index of an ordinary tick lies in here, that of a larger one on the heap.
    std::unique_ptr<std::byte[]> d_large;
    uint32_t d_smallSlots[4 * MAX_SMALL];
    union {
        Element d_small[MAX_SMALL];
    };
};

}  // namespace Tarnwell
