// A response of 500 rows, as a tree that a schema describes at run time: a time, four prices, a volume and a size in
// each row. The peer is protobuf's DynamicMessage over a descriptor made at run time; its time is an integer.
#include <benchmark/benchmark.h>
#include <google/protobuf/descriptor.h>
#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>

#include <cstdio>
#include <string>

#include "qensb_fixedmemstreambuf.h"
#include "qensb_memoutstreambuf.h"
#include "zrkapi_fieldcodec.h"
#include "zrkapi_valueconversion.h"

namespace {

using namespace Tarnwell;
namespace pb = google::protobuf;

constexpr int numRows = 500;
// Noon on 15 January 2024, the same for all rows.
constexpr zrkapi_HighPrecisionDatetime noon{{0xFF, 12, 0, 0, 0, 1, 15, 2024, 0}, 0};

// The types and definitions point at other members of the same object, for example from row to
// float64. A Schema must therefore stay where it was made and outlive the trees built on it; the
// benchmarks keep it as a local.
struct Schema {
    Schema() {
        const auto add = [](SchemaTypeDefImpl& type, SchemaFieldProperties element) {
            std::string error;
            // The id is the number of elements so far, so ids count from 0 in the order of adding:
            // time 0, the prices 1 to 4, volume 5, size 6.
            element.id = static_cast<int>(type.numElements());
            // A refused element means that the schema itself is wrong, so the program stops rather
            // than measure something else.
            if (type.addElement(std::make_shared<SchemaFieldDefImpl>(std::move(element)), &error) != 0) std::abort();
        };
        add(row, {.name = time, .type = &datetime});
        for (const Name price : prices) add(row, {.name = price, .type = &float64});
        add(row, {.name = volume, .type = &int64});
        add(row, {.name = size, .type = &int32});
        // With no upper limit on its values, rows is an array; the elements of a row leave
        // maxValues at its default.
        add(response, {.name = rows, .type = &row, .maxValues = ZRKAPI_ELEMENTDEFINITION_UNBOUNDED});
    }

    // Names are made once here, so that the loops look elements up with ready ones.
    const Name rows{"rows"}, time{"time"}, volume{"volume"}, size{"size"};
    const Name prices[4] = {Name("open"), Name("high"), Name("low"), Name("close")};
    SchemaTypeDefImpl datetime{ZRKAPI_DATATYPE_DATETIME, Name("Datetime"), ""};
    SchemaTypeDefImpl float64{ZRKAPI_DATATYPE_FLOAT64, Name("Float64"), ""};
    SchemaTypeDefImpl int64{ZRKAPI_DATATYPE_INT64, Name("Int64"), ""};
    SchemaTypeDefImpl int32{ZRKAPI_DATATYPE_INT32, Name("Int32"), ""};
    SchemaTypeDefImpl row{ZRKAPI_DATATYPE_SEQUENCE, Name("Row"), ""};
    SchemaTypeDefImpl response{ZRKAPI_DATATYPE_SEQUENCE, Name("Response"), ""};
    // Comes after response, whose address it takes.
    SchemaFieldDefImpl definition{{.name = Name("response"), .type = &response}};
};

// Results are joined with |, so a single failure leaves rc nonzero to the end, and one test by the
// caller covers all 500 rows.
int fill(const Schema& schema, FieldImpl* response) {
    FieldImpl *rows = nullptr, *row = nullptr;
    int rc = response->getOrMakeElement(&rows, schema.rows);
    for (int i = 0; i < numRows; ++i) {
        rc |= rows->appendElement(&row) | row->setElement(schema.time, noon);
        for (const Name price : schema.prices) rc |= row->setElement(price, 100.25 + i);
        // int64_t makes the sum 64 bits wide to suit the Int64 volume, while the plain int suits
        // the Int32 size.
        rc |= row->setElement(schema.volume, int64_t{1'000'000} + i) | row->setElement(schema.size, i);
    }
    return rc;
}

class Peer {
public:
    Peer() {
        using Field = pb::FieldDescriptorProto;
        pb::FileDescriptorProto file;
        file.set_name("response");
        // In proto3 a plain number equal to zero isn't written, so the size of the first row takes
        // no octets.
        file.set_syntax("proto3");
        const auto add = [](pb::DescriptorProto* type, const char* name, Field::Type kind) {
            Field* const field = type->add_field();
            field->set_name(name);
            // The new field is already counted here, so numbers start at 1, as protobuf demands.
            // The positions used with field(i) start at 0: time has number 1 and position 0.
            field->set_number(type->field_size());
            field->set_type(kind);
            field->set_label(Field::LABEL_OPTIONAL);
            return field;
        };
        pb::DescriptorProto* const row = file.add_message_type();
        row->set_name("Row");
        add(row, "time", Field::TYPE_INT64);
        for (const char* price : {"open", "high", "low", "close"}) add(row, price, Field::TYPE_DOUBLE);
        add(row, "volume", Field::TYPE_INT64);
        add(row, "size", Field::TYPE_INT32);
        pb::DescriptorProto* const response = file.add_message_type();
        response->set_name("Response");
        Field* const rows = add(response, "rows", Field::TYPE_MESSAGE);
        // The name is resolved when the file is built. The file has no package, so plain Row finds
        // the message above.
        rows->set_type_name("Row");
        rows->set_label(Field::LABEL_REPEATED);
        // The pool builds its own descriptors from the file, so the local description may go.
        // d_type belongs to the pool and lives as long as it does.
        d_type = d_pool.BuildFile(file)->FindMessageTypeByName("Response");
    }

    // The factory keeps the prototype for later calls, and New() makes an empty message that the
    // caller owns. The message must be gone before this Peer is.
    std::unique_ptr<pb::Message> make() { return std::unique_ptr<pb::Message>(d_factory.GetPrototype(d_type)->New()); }

    std::unique_ptr<pb::Message> fill() {
        auto response = make();
        const pb::FieldDescriptor* const rows = d_type->field(0);
        for (int i = 0; i < numRows; ++i) {
            // The new row belongs to the response, so there is nothing to release here.
            pb::Message* const row = response->GetReflection()->AddMessage(response.get(), rows);
            const pb::Reflection* const reflection = row->GetReflection();
            const pb::Descriptor* const type = row->GetDescriptor();
            // Positions follow the order of adding in the constructor: 0 is the time, 1 to 4 the
            // prices, 5 the volume and 6 the size. The number is noon of 15 January 2024 in
            // milliseconds since 1970, as in our rows.
            reflection->SetInt64(row, type->field(0), 1'705'320'000'000);
            for (int field = 1; field <= 4; ++field) reflection->SetDouble(row, type->field(field), 100.25 + i);
            reflection->SetInt64(row, type->field(5), 1'000'000 + i);
            reflection->SetInt32(row, type->field(6), i);
        }
        return response;
    }

private:
    // The pool stands before the factory, so it is destroyed after it; the factory's messages use
    // the pool's descriptors.
    pb::DescriptorPool d_pool;
    pb::DynamicMessageFactory d_factory;
    const pb::Descriptor* d_type;
};

// An item is a row, so the reports show rows per second and a pass counts as 500.
void countRows(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * numRows); }

void build(benchmark::State& state) {
    Schema schema;
    for (auto _ : state) {
        // A new tree in each pass; its destruction is timed as well.
        FieldImpl response(schema.definition);
        if (fill(schema, &response) != 0) return state.SkipWithError("refused");
        benchmark::DoNotOptimize(response);
    }
    countRows(state);
}
BENCHMARK(build)->Name("Response of 500 rows, build/ours");

void buildPeer(benchmark::State& state) {
    Peer peer;
    // The message is a temporary that is released within the pass, as our tree is in build().
    for (auto _ : state) benchmark::DoNotOptimize(peer.fill());
    countRows(state);
}
BENCHMARK(buildPeer)->Name("Response of 500 rows, build/protobuf");

void encode(benchmark::State& state) {
    Schema schema;
    FieldImpl response(schema.definition);
    if (fill(schema, &response) != 0) return state.SkipWithError("refused");
    qensb::MemOutStreamBuf buffer;
    for (auto _ : state) {
        // Back to the start, or the responses would pile up one after another in the buffer.
        buffer.pubseekpos(0, std::ios::out);
        // decode() below prepares its octets with the same option, so both benchmarks are about
        // the same encoding.
        if (qutber::BerEncoder({.encodeDateAndTimeTypesAsBinary = true}).encode(&buffer, response) != 0) {
            return state.SkipWithError("refused");
        }
        benchmark::DoNotOptimize(buffer.view().data());
    }
    countRows(state);
}
BENCHMARK(encode)->Name("Response of 500 rows, encode/ours");

void encodePeer(benchmark::State& state) {
    Peer peer;
    const auto response = peer.fill();
    std::string octets;
    for (auto _ : state) {
        // The string is written over in each pass and keeps its storage, as our output buffer
        // does.
        response->SerializeToString(&octets);
        benchmark::DoNotOptimize(octets.data());
    }
    countRows(state);
}
BENCHMARK(encodePeer)->Name("Response of 500 rows, encode/protobuf");

void decode(benchmark::State& state) {
    Schema schema;
    FieldImpl response(schema.definition);
    qensb::MemOutStreamBuf octets;
    // The || stops at the first failure, so a tree that wasn't filled completely is never encoded.
    if (fill(schema, &response) != 0 ||
        qutber::BerEncoder({.encodeDateAndTimeTypesAsBinary = true}).encode(&octets, response) != 0) {
        return state.SkipWithError("refused");
    }
    for (auto _ : state) {
        // The octets stay unchanged through the loop, and a new stream buffer reads them from the
        // start in each pass.
        qensb::FixedMemInStreamBuf buffer(octets.view().data(), std::ssize(octets.view()));
        FieldImpl read(schema.definition, true);
        if (qutber::BerDecoder().decode(&buffer, &read) != 0) return state.SkipWithError("refused");
        benchmark::DoNotOptimize(read);
    }
    countRows(state);
}
BENCHMARK(decode)->Name("Response of 500 rows, decode/ours");

void decodePeer(benchmark::State& state) {
    Peer peer;
    const std::string octets = peer.fill()->SerializeAsString();
    for (auto _ : state) {
        // A new message in each pass, to match the new tree in decode().
        const auto read = peer.make();
        if (!read->ParseFromString(octets)) return state.SkipWithError("refused");
    }
    countRows(state);
}
BENCHMARK(decodePeer)->Name("Response of 500 rows, decode/protobuf");

void readPrices(benchmark::State& state) {
    Schema schema;
    FieldImpl response(schema.definition, true);
    if (fill(schema, &response) != 0) return state.SkipWithError("refused");
    // The array is found once, ahead of the loop. What is timed is going to each row and, within
    // it, to its prices.
    zrkapi_Element *rows = response.findElement(schema.rows), *row = nullptr, *price = nullptr;
    for (auto _ : state) {
        // Failures are gathered over the 2,000 prices of a pass and tested once after them, so
        // that no test is needed at each read.
        int rc = 0;
        for (int i = 0; i < numRows; ++i) {
            rc |= zrkapi_Element_getValueAsElement(rows, &row, i);
            for (const Name name : schema.prices) {
                double value = 0;
                // A price is looked up by its name in each row, where the peer goes by the
                // position of the field.
                rc |= zrkapi_Element_getElement(row, &price, nullptr, name);
                rc |= zrkapi_Element_getValueAsFloat64(price, &value, 0);
            }
        }
        if (rc != 0) return state.SkipWithError("refused");
    }
    countRows(state);
}
BENCHMARK(readPrices)->Name("Response of 500 rows, read prices/ours");

void readPricesPeer(benchmark::State& state) {
    Peer peer;
    const auto response = peer.fill();
    const pb::FieldDescriptor* const rows = response->GetDescriptor()->field(0);
    for (auto _ : state) {
        for (int i = 0; i < numRows; ++i) {
            // A reference to the row inside the response, without a copy.
            const pb::Message& row = response->GetReflection()->GetRepeatedMessage(*response, rows, i);
            const pb::Reflection* const reflection = row.GetReflection();
            // Positions 1 to 4 are open, high, low and close; 0 is the time.
            for (int field = 1; field <= 4; ++field) {
                benchmark::DoNotOptimize(reflection->GetDouble(row, rows->message_type()->field(field)));
            }
        }
    }
    countRows(state);
}
BENCHMARK(readPricesPeer)->Name("Response of 500 rows, read prices/protobuf");

void toText(benchmark::State& state) {
    ValueConversion::Buffer buffer;
    Value value = 1234.5678;
    for (auto _ : state) benchmark::DoNotOptimize(ValueConversion::toText(value, buffer));
}
BENCHMARK(toText)->Name("Double to text/ours");

void toTextPeer(benchmark::State& state) {
    // Enough for any double under %f: the largest has 309 digits before the point, and sign,
    // point, six decimals and the terminating zero bring it to 318.
    char buffer[400];
    double value = 1234.5678;
    for (auto _ : state) {
        // Makes the compiler assume that the value may have changed, so the text can't be worked
        // out once ahead of the loop.
        benchmark::DoNotOptimize(value);
        // %f writes six decimals, so the text is 1234.567800.
        std::snprintf(buffer, sizeof buffer, "%f", value);
        benchmark::DoNotOptimize(buffer);
    }
}
BENCHMARK(toTextPeer)->Name("Double to text/snprintf");

}  // namespace
