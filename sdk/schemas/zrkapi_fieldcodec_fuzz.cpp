// Reads any octets as a tree of elements. Whatever is kept must print, and what can be written must come back.
#include <cstdlib>
#include <sstream>

#include "qutxml_decoder.h"
#include "zrkapi_dictionaryutil.h"
#include "zrkapi_fieldcodec.h"

using namespace Tarnwell;

namespace {

constexpr std::string_view schemaText = R"(<schema>
  <sequenceType name="Tree">
    <element name="isOpen" type="Boolean"/>
    <element name="grade" type="Char"/>
    <element name="size" type="Int32" minOccurs="1"/>
    <element name="volumes" type="Int64" maxOccurs="unbounded"/>
    <element name="yield" type="Float32"/>
    <element name="price" type="Float64" nillable="true"/>
    <element name="text" type="String"/>
    <element name="day" type="Date"/>
    <element name="time" type="Time"/>
    <element name="moments" type="Datetime" maxOccurs="unbounded"/>
    <element name="sides" type="Side" maxOccurs="unbounded"/>
    <element name="bytes" type="Bytearray"/>
    <element name="content" type="Content"/>
    <element name="trees" type="Tree" maxOccurs="unbounded"/>
  </sequenceType>
  <choiceType name="Content">
    <element name="side" type="Side" nillable="true"/>
    <element name="tree" type="Tree" nillable="true"/>
    <element name="contents" type="Content" maxOccurs="unbounded"/>
  </choiceType>
  <enumerationType name="Side" type="String">
    <enumerator name="BUY"><value><String>b</String></value></enumerator>
    <enumerator name="SELL"><value><String>s</String></value></enumerator>
  </enumerationType>
</schema>)";

SchemaTypeDefImpl* loadTreeType() {
    static DataDictionaryImpl dictionary;
    apisvsch::Schema schema;
    qutxml::Decoder decoder;
    if (decoder.decode(schemaText, &schema) != 0 || decoder.numUnknownElementsSkipped() != 0) std::abort();
    if (DictionaryUtil::loadTypes(&dictionary, schema) != 0) std::abort();
    return dictionary.findType(Name("Tree"));
}

bool decode(const std::string& octets, FieldImpl* tree, const qutber::BerDecoderOptions& options) {
    std::stringbuf buffer(octets);
    return qutber::BerDecoder(options).decode(&buffer, tree) == 0;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static SchemaFieldDefImpl definition({.name = Name("tree"), .type = loadTreeType()});
    const std::string octets(reinterpret_cast<const char*>(data), size);
    for (const bool skipsBadMembers : {false, true}) {
        FieldImpl tree(definition, true), again(definition, true);
        const bool isRead = decode(octets, &tree, {.maxDepth = 32, .skipBadMembers = skipsBadMembers});
        std::ostringstream text;
        tree.print(text, 0, 2);

        // Wrappers of null members are written where none were read: one level more.
        std::stringbuf written;
        if (isRead && qutber::BerEncoder().encode(&written, tree) == 0 &&
            !decode(written.str(), &again, {.maxDepth = 33})) {
            std::abort();
        }
    }
    return 0;
}
