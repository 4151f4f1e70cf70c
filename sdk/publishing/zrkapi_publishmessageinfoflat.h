// A message whose elements are single simple values. Each is written at once into the event that goes on the wire:
// there is no tree, and nothing is left to encode.
#pragma once

#include <array>

#include "zrkapi_flatschemaencoder.h"
#include "zrkapi_messagebuilder.h"

namespace Tarnwell {

class PublishMessageInfoFlat final : public MessageBuilder {
public:
    // The definition outlives it.
    PublishMessageInfoFlat(SchemaFieldDefImpl& definition, Metadata&& given);

    [[nodiscard]] int setValue(Name name, Value value) override;

    // What most calls of setValue come to, without making a Value. False, and no change, unless the element is there,
    // has no value yet, and takes this one as it is.
    template <class T>
    bool trySetPlain(Name name, T value) {
        const int position = d_type.findPosition(name);
        if (position < 0) return false;
        const SchemaFieldDefImpl& element = *d_type.elements()[position];
        if (element.type->datatype != FlatSchemaEncoderUtil::PLAIN_DATATYPE<T> || hasField(position)) return false;
        FlatSchemaEncoderUtil::appendPlain(&d_event, value, element.id);
        noteField(position);
        return true;
    }
    bool hasOrdinaryRoomFor(size_t length) const { return d_event.hasOrdinaryRoomFor(length); }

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

    bool hasField(size_t position) const { return d_bits[position / 64] >> position % 64 & 1; }
    void noteField(size_t position) { d_bits[position / 64] |= uint64_t{1} << position % 64; }

    SchemaFieldDefImpl& d_definition;
    const SchemaTypeDefImpl& d_type;

    // A bit for each position in the type: whether that element has its field.
    std::array<uint64_t, 4> d_fewBits{};
    const std::unique_ptr<uint64_t[]> d_manyBits;
    uint64_t* const d_bits;
    bool d_hasCollided = false;

    apimsg::SelfDescEventFormatter d_event;  // last, so that the bytes in use lie side by side
};

}  // namespace Tarnwell
