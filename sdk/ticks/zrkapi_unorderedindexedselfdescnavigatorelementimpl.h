// The root element of a self-describing tick. An ordinary one is walked once, to note where its fields are: a program
// that reads some of them by name pays neither for the others nor for the size of the type. What the schema says of
// them all is only looked up when somebody asks for their number or positions. A value is decoded when it is asked for.
// The tick's bytes and the schema must outlive it. Any number of threads may read it while nobody fills it.
#pragma once

#include <atomic>
#include <memory>

#include "zrkapi_selfdescvalueelementimpl.h"

namespace Tarnwell {

class UnorderedIndexedSelfDescNavigatorElementImpl final : public IElement {
public:
    UnorderedIndexedSelfDescNavigatorElementImpl();  // to be filled before anything else
    ~UnorderedIndexedSelfDescNavigatorElementImpl() override;
    UnorderedIndexedSelfDescNavigatorElementImpl(const UnorderedIndexedSelfDescNavigatorElementImpl&) = delete;
    void operator=(const UnorderedIndexedSelfDescNavigatorElementImpl&) = delete;

    // In place of the tick before. Of fields for the same element the last one counts, at the position of the first.
    void fill(SchemaFieldDefImpl& definition, std::string_view fields);

    SchemaFieldDefImpl& definition() const override { return *d_definition; }
    bool isArray() const override { return false; }
    bool isReadOnly() const override { return true; }
    bool isNull() const override { return false; }
    size_t numValues() const override { return 1; }
    size_t numElements() const override;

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
    class LargeTick;

    static constexpr size_t MAX_FIELDS = 32;
    static constexpr int NOT_LISTED = -1;

    Element* find(SchemaFieldDefImpl& definition) const;
    uint32_t placesOf(const SchemaFieldDefImpl& definition) const;
    uint32_t placesOf(int id) const;
    Element* lastOf(uint32_t places, SchemaFieldDefImpl& definition) const;
    size_t listElements() const;
    int refuseElement(Name name, const char* text) const;

    SchemaFieldDefImpl* d_definition = nullptr;
    std::unique_ptr<LargeTick> d_large;  // has all of a tick with more fields

    // The fields of an ordinary tick as they come, with their ids: so the schema needn't be asked for the others.
    size_t d_numFields = 0;
    alignas(16) uint16_t d_ids[MAX_FIELDS]{};
    mutable Element d_fields[MAX_FIELDS];

    // Those that are elements, by position. Threads that need them at once all write the same.
    mutable std::atomic<Element*> d_elements[MAX_FIELDS];
    mutable std::atomic<int> d_numElements{NOT_LISTED};
};

}  // namespace Tarnwell
