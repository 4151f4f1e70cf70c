#include "qutxml_encoder.h"

#include <algorithm>

#include "qutxml_typesprintutil.h"

namespace Tarnwell::qutxml {

using qenat::FormattingMode;
using qenat::Kind;

int Encoder::encode(std::streambuf* output, const qenat::Type& type, const void* value) {
    d_document.clear();
    d_log.clear();
    d_formatter = Formatter(&d_document, d_options);

    const std::string_view tag = d_options.tag.empty() ? type.name : d_options.tag;
    if (d_options.outputXmlHeader) d_formatter.addHeader();
    d_formatter.openElement(tag);
    const bool hasFailed =
        encodeNamespaces() || (type.kind == Kind::CHOICE ? encodeSelection(type, value, FormattingMode::e_DEFAULT)
                                                         : encodeContents(type, value));
    d_formatter.closeElement(tag);

    const auto size = std::ssize(d_document);
    if (hasFailed || output->sputn(d_document.data(), size) != size || output->pubsync() != 0) {
        return logError("Failed to encode", tag, FormattingMode::e_DEFAULT);
    }
    return 0;
}

int Encoder::encodeNamespaces() {
    const auto encodeText = [&](std::string_view name, const std::string& text) {
        return encodeAttribute(name, qenat::typeOf<std::string>, &text, FormattingMode::e_DEFAULT);
    };
    const std::string& objectNamespace = d_options.objectNamespace;
    if (!objectNamespace.empty() && encodeText("xmlns", objectNamespace) != 0) return -1;
    if (!d_options.outputXsiAlias) return 0;
    d_formatter.addAttribute("xmlns:xsi", "http://www.w3.org/2001/XMLSchema-instance");
    if (objectNamespace.empty() || d_options.schemaLocation.empty()) return 0;
    return encodeText("xsi:schemaLocation", objectNamespace + ' ' + d_options.schemaLocation);
}

int Encoder::encodeAttribute(std::string_view name, const qenat::Type& type, const void* value, int formattingMode) {
    d_attributeValue.clear();
    if (TypesPrintUtil::print(&d_attributeValue, type, value, formattingMode, d_options) != 0) {
        return logError("Failed to encode attribute", name, formattingMode);
    }
    d_formatter.addAttribute(name, d_attributeValue);
    return 0;
}

int Encoder::encodeValue(const qenat::Type& type, const void* value, std::string_view name, int formattingMode) {
    switch (type.kind) {
        case Kind::SEQUENCE:
            return encodeSequence(type, value, name, formattingMode);
        case Kind::CHOICE:
            return encodeChoice(type, value, name, formattingMode);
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
            return encodeSimple(type, value, name, formattingMode, "Unable to encode value");
    }
}

int Encoder::encodeSequence(const qenat::Type& type, const void* sequence, std::string_view name, int formattingMode) {
    const bool isTagged = !(formattingMode & FormattingMode::e_UNTAGGED);
    if (isTagged) d_formatter.openElement(name);
    if (encodeContents(type, sequence) != 0) {
        return logError("Unable to encode value", name, formattingMode);
    }
    if (isTagged) d_formatter.closeElement(name);
    return 0;
}

int Encoder::encodeContents(const qenat::Type& type, const void* sequence) {
    return encodeAttributes(type, sequence) || encodeMembers(type, sequence) ? -1 : 0;
}

int Encoder::encodeAttributes(const qenat::Type& type, const void* sequence) {
    for (const qenat::Member& member : type.members) {
        const void* value = member.get(sequence);
        const bool isNull = member.type->kind == Kind::NULLABLE && !member.type->state(value);
        if (!(member.formattingMode & FormattingMode::e_ATTRIBUTE) || isNull) continue;
        if (encodeAttribute(member.name, *member.type, value, member.formattingMode) != 0) return -1;
    }
    return 0;
}

int Encoder::encodeMembers(const qenat::Type& type, const void* sequence) {
    const auto content = std::ranges::find_if(type.members, [](const qenat::Member& member) {
        return member.formattingMode & FormattingMode::e_SIMPLE_CONTENT;
    });
    if (content != type.members.end()) {
        return TypesPrintUtil::print(d_formatter.beginValue(), *content->type, content->get(sequence),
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

int Encoder::encodeChoice(const qenat::Type& type, const void* choice, std::string_view name, int formattingMode) {
    const bool isTagged = !(formattingMode & FormattingMode::e_UNTAGGED);
    if (isTagged) d_formatter.openElement(name);
    if (encodeSelection(type, choice, formattingMode) != 0) {
        return logError("Unable to encode value", name, formattingMode);
    }
    if (isTagged) d_formatter.closeElement(name);
    return 0;
}

int Encoder::encodeSelection(const qenat::Type& type, const void* choice, int formattingMode) {
    const int id = type.state(choice);
    if (id == qenat::SELECTION_ID_UNDEFINED) {
        return logError("Undefined selection is not allowed ", "???", formattingMode);
    }
    const qenat::Member& selection = type.members[id];
    return encodeValue(*selection.type, type.get(choice), selection.name, selection.formattingMode);
}

int Encoder::encodeArray(const qenat::Type& type, const void* array, std::string_view name, int formattingMode) {
    if (formattingMode & FormattingMode::e_LIST) {
        return encodeSimple(type, array, name, formattingMode, "Error while encoding list for");
    }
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
    const bool isList = formattingMode & FormattingMode::e_LIST;
    if (isList || (formattingMode & FormattingMode::e_TYPE_MASK) != FormattingMode::e_DECIMAL) {
        return encodeSimple(qenat::typeOf<std::vector<char>>, &bytes, name, formattingMode, "Failed to encode");
    }
    for (const char& byte : bytes) {
        if (int error = encodeValue(qenat::typeOf<char>, &byte, name, formattingMode)) return error;
    }
    return 0;
}

int Encoder::encodeSimple(const qenat::Type& type, const void* value, std::string_view name, int formattingMode,
                          std::string_view error) {
    const bool isTagged = !(formattingMode & FormattingMode::e_UNTAGGED);
    if (isTagged) d_formatter.openElement(name);
    if (TypesPrintUtil::print(d_formatter.beginValue(), type, value, formattingMode, d_options) != 0) {
        return logError(error, name, formattingMode);
    }
    if (isTagged) d_formatter.closeElement(name);
    return 0;
}

void Encoder::encodeNil(std::string_view name) {
    d_formatter.openElement(name);
    if (!d_options.objectNamespace.empty() && d_options.outputXsiAlias) d_formatter.addAttribute("xsi:nil", "true");
    d_formatter.closeElement(name);
}

int Encoder::logError(std::string_view message, std::string_view name, int formattingMode, int index) {
    d_log.append(message) += ':';
    if (index >= 0) d_log += " index=" + std::to_string(index);
    d_log.append(" tag=").append(name) += " formattingMode=" + std::to_string(formattingMode) + '\n';
    return -1;
}

}  // namespace Tarnwell::qutxml
