// An event of 20 prices, of a type that knows 2,000: an element is made for each field, and five are found by their
// names and read. The peer is protobuf's DynamicMessage, parsed and read through reflection.
#include <benchmark/benchmark.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>

#include <algorithm>
#include <bit>
#include <string>
#include <vector>

#include "zrkapi_selfdescvalueelementimpl.h"

namespace {

using namespace Tarnwell;
namespace pb = google::protobuf;

constexpr int numKnown = 2000, numPresent = 20, numRead = 5;

std::string nameOf(int id) { return "field_" + std::to_string(id); }
// Spreads the 20 fields evenly over the 2,000 known ones, 100 apart: 1, 101, 201 and so on up to
// 1901.
int presentId(int i) { return 1 + i * (numKnown / numPresent); }
// Takes every fourth of the present fields: 1, 401, 801, 1201 and 1601. The ids to read are thus
// always among those in the event, which the look-ups below count on.
int readId(int i) { return presentId(i * (numPresent / numRead)); }

void readEvent(benchmark::State& state) {
    // The elements of the type keep a pointer to this one, so it is declared first and outlives
    // them.
    SchemaTypeDefImpl price(ZRKAPI_DATATYPE_FLOAT64, Name("Float64"), "");
    SchemaTypeDefImpl type(ZRKAPI_DATATYPE_SEQUENCE, Name("Event"), "");
    for (int id = 1; id <= numKnown; ++id) {
        std::string error;
        const SchemaFieldProperties element{.name = Name(nameOf(id)), .id = id, .type = &price};
        if (type.addElement(std::make_shared<SchemaFieldDefImpl>(element), &error) != 0) std::abort();
    }
    // Two octets for type and length, two for the id and eight for the value.
    constexpr int fieldLength = 12;
    char event[numPresent][fieldLength];
    for (int i = 0; i < numPresent; ++i) {
        // The type sits above the lowest 11 bits, which hold the length of the whole field, these
        // two octets included.
        qors::storeBigEndian<uint16_t>(event[i], apimsg::SelfDescDataType::e_IEEE_DOUBLE << 11 | fieldLength);
        qors::storeBigEndian<uint16_t>(event[i] + 2, static_cast<uint16_t>(presentId(i)));
        // bit_cast keeps the bits of the double as they are, and the store then puts them in
        // big-endian order.
        qors::storeBigEndian<uint64_t>(event[i] + 4, std::bit_cast<uint64_t>(100.25 + i));
    }
    // The names are made ahead of the loop, so a pass starts from a ready Name and not from text.
    std::vector<Name> names;
    for (int i = 0; i < numRead; ++i) names.emplace_back(nameOf(readId(i)));

    for (auto _ : state) {
        std::vector<SelfDescValueElementImpl> elements;
        // Room for all 20 elements at once, so that none is moved while the vector fills.
        elements.reserve(numPresent);
        for (const char* start : event) {
            const apimsg::SelfDescField field(start);
            // From the id in the field to its position in the type, and from there to its
            // definition. The ids are all between 1 and 2000, so the position exists.
            elements.emplace_back(field, *type.elements()[type.findPosition(field.id())]);
        }
        for (const Name name : names) {
            const SchemaFieldDefImpl* const wanted = type.elements()[type.findPosition(name)].get();
            // A name leads to a definition, and the element is the one that refers to this same
            // object. Comparing addresses is enough, since the elements were made with the type's
            // own definitions. The search goes through at most 20 elements, and the result is used
            // without a test because the fields read are present.
            const auto found = std::ranges::find(elements, wanted, [](auto& element) { return &element.definition(); });
            double value = 0;
            if (zrkapi_Element_getValueAsFloat64(&*found, &value, 0) != 0) return state.SkipWithError("refused");
            benchmark::DoNotOptimize(value);
        }
    }
}
BENCHMARK(readEvent)->Name("Event of 20 fields, open and read 5/ours");

void readEventWithPeer(benchmark::State& state) {
    pb::FileDescriptorProto file;
    file.set_name("event");
    pb::DescriptorProto& description = *file.add_message_type();
    description.set_name("Event");
    for (int id = 1; id <= numKnown; ++id) {
        pb::FieldDescriptorProto& field = *description.add_field();
        field.set_name(nameOf(id));
        field.set_number(id);
        field.set_type(pb::FieldDescriptorProto::TYPE_DOUBLE);
        field.set_label(pb::FieldDescriptorProto::LABEL_OPTIONAL);
    }
    // Pool, factory and message are declared in this order so that they are destroyed in reverse:
    // the message relies on its factory, and the factory on the descriptors in the pool.
    pb::DescriptorPool pool;
    const pb::Descriptor* const type = pool.BuildFile(file)->message_type(0);
    pb::DynamicMessageFactory factory;
    const std::unique_ptr<pb::Message> message(factory.GetPrototype(type)->New());  // used again, which is its best
    const pb::Reflection* const reflection = message->GetReflection();
    // The same ids and values as in our event. The message is filled just to get its octets; the
    // loop parses into it again.
    for (int i = 0; i < numPresent; ++i) {
        reflection->SetDouble(message.get(), type->FindFieldByNumber(presentId(i)), 100.25 + i);
    }
    const std::string event = message->SerializeAsString();
    // Descriptors are looked up ahead of the loop, so a pass reads through ready pointers.
    std::vector<const pb::FieldDescriptor*> fields;
    for (int i = 0; i < numRead; ++i) fields.push_back(type->FindFieldByNumber(readId(i)));

    for (auto _ : state) {
        // ParseFromString clears the message first, so nothing is left from the pass before.
        if (!message->ParseFromString(event)) return state.SkipWithError("refused");
        for (const auto* field : fields) benchmark::DoNotOptimize(reflection->GetDouble(*message, field));
    }
}
BENCHMARK(readEventWithPeer)->Name("Event of 20 fields, open and read 5/protobuf");

}  // namespace
