// The root element of a self-describing tick. It walks the fields once and notes where those are that the schema knows;
// a value is decoded only when somebody asks for it. Its cost goes by the fields of the tick, not by those of the type.
// The tick's bytes and the schema must outlive it. Any number of threads may read it while nobody fills it.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "apimsg_selfdescevent.h"
#include "zrkapi_selfdescvalueelementimpl.h"

namespace Tarnwell {

class UnorderedIndexedSelfDescNavigatorElementImpl final : public IElement {
public:
    UnorderedIndexedSelfDescNavigatorElementImpl() {}  // to be filled before anything else
    ~UnorderedIndexedSelfDescNavigatorElementImpl() override { clear(); }
    UnorderedIndexedSelfDescNavigatorElementImpl(const UnorderedIndexedSelfDescNavigatorElementImpl&) = delete;
    void operator=(const UnorderedIndexedSelfDescNavigatorElementImpl&) = delete;

    // In place of the tick before. Of fields for the same element the last one counts, at the position of the first.
    void fill(SchemaFieldDefImpl& definition, apimsg::SelfDescEventIterator fields);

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

    // Of a tick with more elements than that. "Member" is an element's position in its type.
    struct Large {
        std::vector<Element> elements;
        PositionIndex positionsByMember;
    };

    void clear();
    size_t slotOf(int member, const SchemaFieldDefImpl& definition) const;  // where it is, or would come
    void moveToLarge(size_t expectedSize);
    void addToLarge(int member, const apimsg::SelfDescField& field);
    void logUnknown(int id) const;
    int refuseElement(Name name, const char* text) const;

    SchemaFieldDefImpl* d_definition = nullptr;
    Element* d_elements = d_small;
    size_t d_size = 0;
    std::unique_ptr<Large> d_large;

    std::array<uint8_t, 2 * MAX_SMALL> d_slots;  // a hash table by member: the position in d_small plus 1, or 0
    union {
        Element d_small[MAX_SMALL];
    };
};

}  // namespace Tarnwell
