// A downloaded service definition of 500 and of 2000 types with 20 elements each: read, and made usable. The peer is
// protobuf with a file of the like messages: parsed, and built into descriptors.
#include <benchmark/benchmark.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>

#include <string>

#include "qensb_fixedmemstreambuf.h"
#include "qensb_memoutstreambuf.h"
#include "qutber_berencoder.h"
#include "zrkapi_adminserviceholder.h"
#include "zrkapi_dictionaryutil.h"

namespace {

using namespace Tarnwell;
namespace protobuf = google::protobuf;

// Both definitions share this count, so ours and the peer's have the same size for the same number
// of types.
constexpr int numElements = 20;

std::string typeName(int type) { return "Type" + std::to_string(type); }
// The names repeat after 100 types, so there are at most 2000 of them: type 3 and type 103 both
// begin with field_60, and the last is field_1999. Within one type they are distinct.
std::string elementName(int type, int element) { return "field_" + std::to_string(type % 100 * numElements + element); }
// Elements 9 and 19 refer to another type, the other 18 are integers.
bool isSequence(int element) { return element % 10 == 9; }

std::string definition(int numTypes) {
    apisvsch::ServiceDefinition definition;
    definition.service.emplace_back().name = "//bench/types";
    for (int i = 0; i < numTypes; ++i) {
        apisvsch::SequenceType& type = definition.schema.sequenceType.emplace_back();
        type.name = typeName(i);
        for (int j = 0; j < numElements; ++j) {
            apisvsch::Element& element = type.element.emplace_back();
            element.name = elementName(i, j);
            element.id = j + 1;
            // The remainder keeps each reference inside the definition: of 500 types, element 9 of
            // type 495 refers to Type4. Other than near the end, references point to a type that
            // comes later in the list.
            element.type = isSequence(j) ? typeName((i + j) % numTypes) : "Int32";
        }
    }
    qensb::MemOutStreamBuf buffer;
    return qutber::BerEncoder().encode(&buffer, definition) == 0 ? std::string(buffer.view()) : std::string();
}

void build(benchmark::State& state) {
    const std::string bytes = definition(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        // Reading uses up the stream buffer, so each round needs a new one; the encoded bytes are
        // made once, outside the timing.
        qensb::FixedMemInStreamBuf buffer(bytes.data(), std::ssize(bytes));
        ServiceImplList services;
        if (DictionaryUtil::createServiceFromBlob(&services, &buffer, {}) != 0) return state.SkipWithError("refused");
    }
}
BENCHMARK(build)->Name("definition of 500 types, read and build/ours")->Arg(500);
BENCHMARK(build)->Name("definition of 2000 types, read and build/ours")->Arg(2000);

std::string peerDefinition(int numTypes) {
    protobuf::FileDescriptorProto file;
    file.set_name("types.proto");
    for (int i = 0; i < numTypes; ++i) {
        protobuf::DescriptorProto& type = *file.add_message_type();
        type.set_name(typeName(i));
        for (int j = 0; j < numElements; ++j) {
            protobuf::FieldDescriptorProto& field = *type.add_field();
            field.set_name(elementName(i, j));
            field.set_number(j + 1);
            field.set_label(protobuf::FieldDescriptorProto::LABEL_OPTIONAL);
            field.set_type(isSequence(j) ? protobuf::FieldDescriptorProto::TYPE_MESSAGE
                                         : protobuf::FieldDescriptorProto::TYPE_INT32);
            // The leading dot marks a full name, and as the file has no package, the type's name
            // is all that follows it.
            if (isSequence(j)) field.set_type_name("." + typeName((i + j) % numTypes));
        }
    }
    return file.SerializeAsString();
}

void buildWithPeer(benchmark::State& state) {
    const std::string bytes = peerDefinition(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        protobuf::FileDescriptorProto file;
        // A pool keeps what it has built and would return the existing descriptors for the same
        // file, so each round needs an empty one.
        protobuf::DescriptorPool pool;
        if (!file.ParseFromString(bytes) || !pool.BuildFile(file)) return state.SkipWithError("refused");
    }
}
BENCHMARK(buildWithPeer)->Name("definition of 500 types, read and build/protobuf")->Arg(500);
BENCHMARK(buildWithPeer)->Name("definition of 2000 types, read and build/protobuf")->Arg(2000);

// What every new session does once.
void buildAdminService(benchmark::State& state) {
    // The holder is a temporary that lives to the end of the statement, so the pointer is still
    // valid in the call, and destroying the holder is timed too.
    for (auto _ : state) benchmark::DoNotOptimize(AdminServiceHolder().adminService().get());
}
BENCHMARK(buildAdminService)->Name("built-in service, build/ours");

}  // namespace
