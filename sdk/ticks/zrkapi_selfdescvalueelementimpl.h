// One field of a self-describing event as an element: read-only, and converted from the event's octets each time it is
// read. The event and what the schema says of the field must outlive it. Any number of threads may read it.
#pragma once

#include <atomic>
#include <optional>

#include "apimsg_selfdescfield.h"
#include "zrkapi_ielement.h"

namespace Tarnwell {

class SelfDescValueElementImpl final : public IElement {
public:
    SelfDescValueElementImpl() = default;  // to be given both before anybody reads it
    SelfDescValueElementImpl(const apimsg::SelfDescField& field, SchemaFieldDefImpl& definition)
        : d_field(field), d_definition(&definition) {}
    SelfDescValueElementImpl(const SelfDescValueElementImpl&) = delete;
    ~SelfDescValueElementImpl() override { dropText(); }

    void setField(const apimsg::SelfDescField& field) {
        d_field = field;
        dropText();
    }
    // Several threads may do so, if they say the same.
    void setDefinition(SchemaFieldDefImpl& definition) { d_definition.store(&definition, std::memory_order_relaxed); }

    SchemaFieldDefImpl& definition() const override { return *d_definition.load(std::memory_order_relaxed); }
    bool isArray() const override { return false; }
    bool isReadOnly() const override { return true; }
    bool isNull() const override { return !isText() && !decode(); }
    size_t numValues() const override { return isNull() ? 0 : 1; }
    size_t numElements() const override { return 0; }

    IElement* findElement(Name) const override { return nullptr; }
    [[nodiscard]] int getElement(IElement**, Name name) const override { return refuseName(name.string().c_str()); }
    [[nodiscard]] int getElement(IElement**, const char* name) const override { return refuseName(name); }
    [[nodiscard]] int getElementAt(IElement**, size_t) const override { return refusePosition(); }
    [[nodiscard]] int getChoice(IElement**) const override { return refuseChoice(); }
    [[nodiscard]] int getValue(Value* result, int datatype, size_t index) const override;
    [[nodiscard]] int getNumber(int* result, size_t index) const override;
    [[nodiscard]] int getNumber(long long* result, size_t index) const override;
    [[nodiscard]] int getNumber(float* result, size_t index) const override;
    [[nodiscard]] int getNumber(double* result, size_t index) const override;
    [[nodiscard]] int getValueAsString(const char** result, size_t index) const override;
    [[nodiscard]] int getValueAsElement(IElement** result, size_t index) const override;
    void print(std::ostream& stream, int level, int spacesPerLevel) const override;

private:
    bool isText() const;  // on the wire and in the schema
    template <class Number>
    int getNumber(Number* result, size_t index, int datatype, int wireType) const;

    // What an element of this data type would hold.
    std::optional<Value> decode() const;
    int decode(Value* value, size_t index) const;

    void dropText() {
        if (const char* const text = d_text.load(std::memory_order_relaxed)) [[unlikely]] {
            delete[] text;
            d_text.store(nullptr, std::memory_order_relaxed);
        }
    }

    apimsg::SelfDescField d_field{nullptr};
    std::atomic<SchemaFieldDefImpl*> d_definition{nullptr};
    mutable std::atomic<const char*> d_text{nullptr};  // made by the first who asks for it
};

}  // namespace Tarnwell
