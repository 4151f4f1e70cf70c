// A message whose elements are single simple values. Each is written at once into the event that goes on the wire:
// there is no tree, and nothing is left to encode.
#pragma once

#include <array>

#include "zrkapi_messagebuilder.h"

namespace Tarnwell {

class PublishMessageInfoFlat final : public MessageBuilder {
public:
    // The definition outlives it.
    PublishMessageInfoFlat(SchemaFieldDefImpl& definition, Metadata given);

    [[nodiscard]] int setValue(Name name, Value value) override;

    [[nodiscard]] int appendValue(Value) override { return refuse("appendValue"); }
    [[nodiscard]] int pushElement(Name) override { return refuse("pushElement"); }
    [[nodiscard]] int appendElement() override { return refuse("appendElement"); }
    [[nodiscard]] int popElement() override { return refuse("popElement"); }
    int depth() const override { return 1; }

    std::string_view encode(int eventId, int sequenceNumber) override {
        return finish(&d_event, eventId, sequenceNumber);
    }
    std::shared_ptr<FieldImpl> rootElement() const override;  // a new one, as a subscriber would read it

private:
    static int refuse(const char* operation);
    [[gnu::cold]] int refuseSecondValue(const SchemaFieldDefImpl& element, bool isNull);

    SchemaFieldDefImpl& d_definition;
    apimsg::SelfDescEventFormatter d_event;

    // A bit for each position in the type: whether that element has its field.
    std::array<uint64_t, 4> d_fewBits{};
    const std::unique_ptr<uint64_t[]> d_manyBits;
    uint64_t* const d_bits;
    bool d_hasCollided = false;
};

}  // namespace Tarnwell
