// XML: a subscription response with 100 results, and a service's definition with attributes and indentation. The peer
// is expat, which goes through the same text and does nothing with it.
#include <benchmark/benchmark.h>
#include <expat.h>

#include <sstream>
#include <string>

#include "apisvsch_svcdefinition.h"
#include "codecs_response.h"
#include "qutxml_decoder.h"
#include "qutxml_encoder.h"
#include "qutxml_minireader.h"

namespace {

using namespace Tarnwell;

// 20 types with 10 elements each, so 200 elements in all, each of them with the same set of
// members filled in.
apisvsch::ServiceDefinition definition() {
    apisvsch::ServiceDefinition definition;
    for (int i = 0; i < 20; ++i) {
        apisvsch::SequenceType& type = definition.schema.sequenceType.emplace_back();
        type.name = "Request" + std::to_string(i);
        type.description = "What is asked for";
        for (int j = 0; j < 10; ++j) {
            apisvsch::Element& element = type.element.emplace_back();
            element.name = "field" + std::to_string(j);
            element.id = j;
            element.type = "String";
            element.minOccurs = "0";
            element.status = apisvsch::Status::ACTIVE;
        }
    }
    return definition;
}

// Encodes into memory with the style asked for; a failed encoding gives an empty string.
template <class T>
std::string encoded(const T& value, qutxml::EncodingStyle style) {
    std::stringbuf buffer;
    return qutxml::Encoder({.encodingStyle = style}).encode(&buffer, value) == 0 ? buffer.str() : std::string();
}

// The static is encoded at the first call and kept to the end of the program. Later calls return
// the same string, so the loops can call this in each pass for next to nothing, and pointers into
// the text stay valid.
const std::string& responseDocument() {
    static const std::string document = encoded(response(), qutxml::EncodingStyle::COMPACT);
    return document;
}
const std::string& definitionDocument() {
    static const std::string document = encoded(definition(), qutxml::EncodingStyle::PRETTY);
    return document;
}

// Takes the function and not the text, so registering the benchmark at program start doesn't
// encode a document yet.
void read(benchmark::State& state, const std::string& (*document)()) {
    qutxml::MiniReader reader;
    for (auto _ : state) {
        // 0 means that there may be more nodes, so the loop goes on until another value comes. If
        // open() fails, its result skips the loop and is judged by the same test below.
        int result = reader.open(document(), "benchmark");
        while (result == 0) result = reader.advanceToNextNode();
        // 1 is the value taken for the end of the document; anything else that ends the loop is an
        // error.
        if (result != 1) return state.SkipWithError("refused");
        // The one reader serves all passes, so it is closed before the next open().
        reader.close();
    }
    state.SetBytesProcessed(state.iterations() * std::ssize(document()));
}

template <class T>
void decode(benchmark::State& state, const std::string& (*document)()) {
    for (auto _ : state) {
        T value;
        if (qutxml::Decoder().decode(document(), &value) != 0) return state.SkipWithError("refused");
        benchmark::DoNotOptimize(value);
    }
    state.SetBytesProcessed(state.iterations() * std::ssize(document()));
}

// These constants pick the two instances of the template and give them plain names for
// BENCHMARK_CAPTURE.
constexpr auto decodeResponse = decode<apimsg::SubscriptionResponse>;
constexpr auto decodeDefinition = decode<apisvsch::ServiceDefinition>;

void parse(benchmark::State& state, const std::string& (*document)()) {
    // With a null encoding expat goes by the document's own declaration, or UTF-8 if there is
    // none.
    XML_Parser parser = XML_ParserCreate(nullptr);
    for (auto _ : state) {
        // A reset lets one parser serve all passes, but it also clears the handlers. That is why
        // they are set again in each pass, after the reset and before parsing.
        XML_ParserReset(parser, nullptr);
        // The handlers do nothing, but they make expat prepare names, attributes and text and
        // report them. Lambdas without captures convert to the C function pointers it wants.
        XML_SetElementHandler(
            parser, [](void*, const char*, const char**) {}, [](void*, const char*) {});
        XML_SetCharacterDataHandler(parser, [](void*, const char*, int) {});
        const std::string& text = document();
        // The last argument says that this is the final piece, so expat also checks that the
        // document is complete.
        if (XML_Parse(parser, text.data(), static_cast<int>(text.size()), true) != XML_STATUS_OK) {
            return state.SkipWithError("refused");
        }
    }
    XML_ParserFree(parser);
    state.SetBytesProcessed(state.iterations() * std::ssize(document()));
}

BENCHMARK_CAPTURE(read, response, responseDocument)->Name("XML, read 100 subscription results/ours");
BENCHMARK_CAPTURE(parse, response, responseDocument)->Name("XML, read 100 subscription results/expat");
BENCHMARK_CAPTURE(read, definition, definitionDocument)->Name("XML, read a service definition/ours");
BENCHMARK_CAPTURE(parse, definition, definitionDocument)->Name("XML, read a service definition/expat");

// The peer only reads.
BENCHMARK_CAPTURE(decodeResponse, response, responseDocument)->Name("XML, decode 100 subscription results/ours");
// The same function as in the read pairs, registered once more so that the decode figures have a
// peer under a matching name.
BENCHMARK_CAPTURE(parse, response, responseDocument)->Name("XML, decode 100 subscription results/expat");
BENCHMARK_CAPTURE(decodeDefinition, definition, definitionDocument)->Name("XML, decode a service definition/ours");
BENCHMARK_CAPTURE(parse, definition, definitionDocument)->Name("XML, decode a service definition/expat");

}  // namespace
