/*
 * Turns a value into XML by walking its type description: encodeValue picks a function by kind,
 * and those for sequences, choices and arrays come back to it for what they hold. Text goes
 * through the one Formatter in d_formatter, which encodeRoot has to set first. An element's
 * attributes are added after its start tag is opened and before its content. A failure travels up
 * as non-zero while callers on the way add lines to d_log, and failRoot adds the last one.
 */
#include "qutxml_encoder.h"

#include <ostream>

#include "qutxml_namespaceregistry.h"
#include "qutxml_typesprintutil.h"
#include "qutxml_typeutil.h"

namespace Tarnwell::qutxml {

using qenat::FormattingMode;
using qenat::Kind;

// The document is built whole in memory before the stream buffer sees it. When encodeRoot fails it
// has already called failRoot, so the plain -1 here keeps the log from being finished and printed
// twice.
int Encoder::encode(std::streambuf* output, const qenat::Type& type, const void* value) {
    std::string document;
    const bool isPretty = d_options.encodingStyle == EncodingStyle::PRETTY;
    Formatter formatter(&document, d_options.initialIndentLevel, d_options.spacesPerLevel,
                        isPretty ? d_options.wrapColumn : -1);
    if (encodeRoot(&formatter, type, value) != 0) return -1;
    const auto size = std::ssize(document);
    // A buffer that takes fewer characters than offered fails the call, and so does a failed
    // flush, which is tried only once everything was taken.
    return output->sputn(document.data(), size) == size && output->pubsync() == 0 ? 0 : failRoot(type);
}

int Encoder::encodeRoot(Formatter* formatter, const qenat::Type& type, const void* value) {
    d_formatter = formatter;
    d_log.clear();
    if (d_options.outputXMLHeader) formatter->addHeader();
    formatter->openElement(rootTag(type));
    if (encodeNamespaces() != 0) return failRoot(type);
    // The root element is already open, so a choice goes straight to encodeSelection; encodeChoice
    // would open a second one. The mode passed along serves only the log, since the selected
    // member brings its own.
    if (type.kind == Kind::CHOICE ? encodeSelection(type, value, d_options.formattingMode)
                                  : encodeContents(type, value)) {
        return failRoot(type);
    }
    formatter->closeElement(rootTag(type));
    return 0;
}

int Encoder::failRoot(const qenat::Type& type) {
    logError("Failed to encode", rootTag(type), d_options.formattingMode);
    if (d_errorStream) *d_errorStream << d_log;
    return -1;
}

// Needs the root's start tag still open. The caller's strings go through encodeAttribute to be
// escaped: "urn:a&b" comes out as "urn:a&amp;b".
int Encoder::encodeNamespaces() {
    const auto encodeString = [&](std::string_view name, const std::string& text) {
        return encodeAttribute(name, qenat::typeOf<std::string>, &text, FormattingMode::e_DEFAULT);
    };
    const std::string& objectNamespace = d_options.objectNamespace;
    if (!objectNamespace.empty() && encodeString("xmlns", objectNamespace) != 0) return -1;
    if (!d_options.outputXSIAlias) return 0;
    d_formatter->addAttribute("xmlns:xsi", NamespaceRegistry::XML_SCHEMA_INSTANCE_URI);
    // The attribute uses the xsi prefix and pairs the namespace with its schema, as in "urn:a&b
    // a.xsd", so it is dropped if the alias, the namespace or the location is absent.
    if (objectNamespace.empty() || d_options.schemaLocation.empty()) return 0;
    return encodeString("xsi:schemaLocation", objectNamespace + ' ' + d_options.schemaLocation);
}

int Encoder::encodeAttribute(std::string_view name, const qenat::Type& type, const void* value, int formattingMode) {
    // The buffer is a member shared by all attributes, so the previous value has to go first.
    d_attributeValue.clear();
    if (TypesPrintUtil::print(&d_attributeValue, type, value, formattingMode, d_options) != 0) {
        return logError("Failed to encode attribute", name, formattingMode);
    }
    d_formatter->addAttribute(name, d_attributeValue);
    return 0;
}

int Encoder::encodeValue(const qenat::Type& type, const void* value, std::string_view name, int formattingMode) {
    switch (type.kind) {
        case Kind::SEQUENCE:
            return encodeSequence(type, value, name, formattingMode);
        case Kind::CHOICE:
            return encodeChoice(type, value, name, formattingMode);
        // A null value leaves no trace unless the member is nillable. A set one is encoded as its
        // item under the same name and mode, so the wrapper adds no element of its own.
        case Kind::NULLABLE:
            if (type.state(value)) return encodeValue(*type.item, type.get(value), name, formattingMode);
            if (formattingMode & FormattingMode::e_NILLABLE) encodeNil(name);
            return 0;
        case Kind::CUSTOMIZED:
            return encodeValue(*type.item, type.get(value), name, formattingMode);
        case Kind::ARRAY:
            return encodeArray(type, value, name, formattingMode);
        case Kind::BYTES:
            return encodeBytes(*static_cast<const std::vector<char>*>(value), name, formattingMode);
        default:
            return encodeText(type, value, name, formattingMode)
                       ? logError("Unable to encode value", name, formattingMode)
                       : 0;
    }
}

// Untagged, the contents land directly in the element that is open around them.
int Encoder::encodeSequence(const qenat::Type& type, const void* sequence, std::string_view name, int formattingMode) {
    const bool isTagged = !(formattingMode & FormattingMode::e_UNTAGGED);
    if (isTagged) d_formatter->openElement(name);
    if (encodeContents(type, sequence) != 0) {
        return logError("Unable to encode value", name, formattingMode);
    }
    if (isTagged) d_formatter->closeElement(name);
    return 0;
}

int Encoder::encodeContents(const qenat::Type& type, const void* sequence) {
    // Attributes must come first, as they belong to the start tag; if one fails, no member is
    // tried.
    return encodeAttributes(type, sequence) || encodeMembers(type, sequence) ? -1 : 0;
}

int Encoder::encodeAttributes(const qenat::Type& type, const void* sequence) {
    for (const qenat::Member& member : type.members) {
        const void* value = member.get(sequence);
        // The kind is tested before state() is asked, because state() means something else for
        // other kinds: a size for arrays, a selection id for choices.
        const bool isNull = member.type->kind == Kind::NULLABLE && !member.type->state(value);
        if (!(member.formattingMode & FormattingMode::e_ATTRIBUTE) || isNull) continue;
        if (encodeAttribute(member.name, *member.type, value, member.formattingMode) != 0) return -1;
    }
    return 0;
}

int Encoder::encodeMembers(const qenat::Type& type, const void* sequence) {
    // Simple content is the element's own text, without a child tag: an item with id 7 and text
    // "x" gives <items id="7">x</items>. A print error is not logged here; the caller names the
    // element.
    if (const qenat::Member* content = simpleContentOf(type)) {
        return TypesPrintUtil::print(d_formatter->beginValue(), *content->type, content->get(sequence),
                                     content->formattingMode, d_options);
    }
    for (const qenat::Member& member : type.members) {
        if (member.formattingMode & FormattingMode::e_ATTRIBUTE) continue;
        if (int error = encodeValue(*member.type, member.get(sequence), member.name, member.formattingMode)) {
            return error;
        }
    }
    return 0;
}

// The element of the choice encloses that of its selection, as in
// <tagged><number>3</number></tagged>; untagged, only the inner one is written.
int Encoder::encodeChoice(const qenat::Type& type, const void* choice, std::string_view name, int formattingMode) {
    const bool isTagged = !(formattingMode & FormattingMode::e_UNTAGGED);
    if (isTagged) d_formatter->openElement(name);
    if (encodeSelection(type, choice, formattingMode) != 0) {
        return logError("Unable to encode value", name, formattingMode);
    }
    if (isTagged) d_formatter->closeElement(name);
    return 0;
}

int Encoder::encodeSelection(const qenat::Type& type, const void* choice, int formattingMode) {
    const int id = type.state(choice);
    // Must precede the lookup below, where the id serves as an index into the members.
    if (id == qenat::SELECTION_ID_UNDEFINED) {
        return logError("Undefined selection is not allowed ", "???", formattingMode);
    }
    const qenat::Member& selection = type.members[id];
    return encodeValue(*selection.type, type.get(choice), selection.name, selection.formattingMode);
}

int Encoder::encodeArray(const qenat::Type& type, const void* array, std::string_view name, int formattingMode) {
    // A list is one element holding all items, "1 2"; otherwise each item gets an element of the
    // same name, and an empty array writes nothing.
    if (isList(type, formattingMode)) return encodeList(type, array, name, formattingMode);
    const int size = type.state(array);
    for (int i = 0; i < size; ++i) {
        if (encodeValue(*type.item, type.get(array, i), name, formattingMode) != 0) {
            return logError("Error while encoding array element", name, formattingMode, i);
        }
    }
    return 0;
}

// In decimal form each byte has an element.
int Encoder::encodeBytes(const std::vector<char>& bytes, std::string_view name, int formattingMode) {
    const qenat::Type& type = qenat::typeOf<std::vector<char>>;
    // The list form is tested first, since decimal bytes can be either: {'A', -1} gives one
    // element with "65 -1" as a list, else two with 65 and -1. The mask strips flags such as
    // e_UNTAGGED before the comparison. Other forms are a single text, for example 410A in hex for
    // {'A', '\n'}.
    if (isList(type, formattingMode)) return encodeList(type, &bytes, name, formattingMode);
    if ((formattingMode & FormattingMode::e_TYPE_MASK) != FormattingMode::e_DECIMAL) {
        return encodeText(type, &bytes, name, formattingMode) ? logError("Failed to encode", name, formattingMode) : 0;
    }
    for (const char& byte : bytes) {
        if (int error = encodeValue(qenat::typeOf<char>, &byte, name, formattingMode)) return error;
    }
    return 0;
}

// The log line carries e_DEFAULT, not the mode of the list.
int Encoder::encodeList(const qenat::Type& type, const void* array, std::string_view name, int formattingMode) {
    if (encodeText(type, array, name, formattingMode) == 0) return 0;
    return logError("Error while encoding list for", name, FormattingMode::e_DEFAULT);
}

// Does not log, as each caller has its own message. beginValue() comes even before an empty text,
// which therefore gives <label></label> and not <label/>.
int Encoder::encodeText(const qenat::Type& type, const void* value, std::string_view name, int formattingMode) {
    const bool isTagged = !(formattingMode & FormattingMode::e_UNTAGGED);
    if (isTagged) d_formatter->openElement(name);
    if (TypesPrintUtil::print(d_formatter->beginValue(), type, value, formattingMode, d_options) != 0) return -1;
    if (isTagged) d_formatter->closeElement(name);
    return 0;
}

void Encoder::encodeNil(std::string_view name) {
    d_formatter->openElement(name);
    // The xsi prefix is declared only with outputXSIAlias; without that or without an object
    // namespace, a null is just an empty element such as <nothing/>.
    if (!d_options.objectNamespace.empty() && d_options.outputXSIAlias) d_formatter->addAttribute("xsi:nil", "true");
    d_formatter->closeElement(name);
}

// Builds lines like "Error while encoding array element: index=0 tag=contents formattingMode=0"; a
// negative index is left out. Returning -1 lets callers log and fail in one statement.
int Encoder::logError(std::string_view message, std::string_view name, int formattingMode, int index) {
    d_log.append(message) += ':';
    if (index >= 0) d_log += " index=" + std::to_string(index);
    d_log.append(" tag=").append(name) += " formattingMode=" + std::to_string(formattingMode) + '\n';
    return -1;
}

}  // namespace Tarnwell::qutxml
