// The read-only root of a tree that is built when somebody first looks into it. For messages that come by the hundred
// thousand, and of which most programs read only the type and the correlation id.
#pragma once

#include <atomic>
#include <functional>
#include <memory>

#include "zrkapi_ielement.h"

namespace Tarnwell {

class FieldImpl;

class DeferredElement final : public IElement {
public:
    // Runs on a thread that reads, perhaps on several at once and after the session has gone: it owns all that it uses.
    using Fill = std::function<void(FieldImpl* root)>;

    DeferredElement(std::shared_ptr<const void> ownerOfDefinition, SchemaFieldDefImpl& definition, Fill fill)
        : d_owner(std::move(ownerOfDefinition)), d_definition(definition), d_fill(std::move(fill)) {}
    ~DeferredElement() override;

    SchemaFieldDefImpl& definition() const override { return d_definition; }
    bool isArray() const override { return d_definition.isArray(); }
    bool isReadOnly() const override { return true; }
    bool isNull() const override { return tree().isNull(); }
    size_t numValues() const override { return tree().numValues(); }
    size_t numElements() const override { return tree().numElements(); }

    IElement* findElement(Name name) const override { return tree().findElement(name); }
    int getElement(IElement** result, Name name) const override { return tree().getElement(result, name); }
    int getElement(IElement** result, const char* name) const override { return tree().getElement(result, name); }
    int getElementAt(IElement** result, size_t index) const override { return tree().getElementAt(result, index); }
    int getChoice(IElement** result) const override { return tree().getChoice(result); }
    int getValue(Value* result, int datatype, size_t index) const override {
        return tree().getValue(result, datatype, index);
    }
    int getValueAsString(const char** result, size_t index) const override {
        return tree().getValueAsString(result, index);
    }
    int getValueAsElement(IElement** result, size_t index) const override {
        return tree().getValueAsElement(result, index);
    }
    void print(std::ostream& stream, int level, int spacesPerLevel) const override {
        tree().print(stream, level, spacesPerLevel);
    }

private:
    const IElement& tree() const;

    const std::shared_ptr<const void> d_owner;
    SchemaFieldDefImpl& d_definition;
    const Fill d_fill;
    mutable std::atomic<const IElement*> d_tree{nullptr};
};

}  // namespace Tarnwell
