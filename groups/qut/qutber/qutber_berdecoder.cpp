#include "qutber_berdecoder.h"

#include <algorithm>

#include "qutber_beruniversaltagnumber.h"

namespace Tarnwell::qutber {

using qenat::FormattingMode;
using qenat::Kind;
using enum BerConstants::TagClass;

const qenat::Member* BerDecoderOptions::lookupAttributeInfo(std::string_view name) {
    return qenat::lookupMemberInAnyCase(qenat::typeOf<BerDecoderOptions>, name);
}

void BerDecoder::start(std::streambuf* streamBuf) {
    d_streamBuf = streamBuf;
    d_currentNode = nullptr;
    d_depth = 0;
    if (d_options.skipBadMembers) d_startOffset = streamBuf->pubseekoff(0, std::ios::cur, std::ios::in);
    d_itemMemory = 0;
    d_numUnknownElementsSkipped = 0;
    d_severity = BerConstants::e_NO_ERROR;
    d_isFormBroken = false;
    d_log.clear();
}

int BerDecoder::decode(std::streambuf* streamBuf, const qenat::Type& type, void* newValue) {
    start(streamBuf);
    return BerDecoderNode(this).decodeUniversal(type, newValue);
}

int BerDecoder::logMessage(std::string_view prefix, std::string_view message) {
    if (!prefix.empty()) d_log.append(prefix) += ": ";
    d_log.append(message) += '\n';
    return d_severity;
}

int BerDecoder::logError(std::string_view message) {
    d_severity = BerConstants::e_ERROR;
    return logMessage("ERROR", message);
}

int BerDecoderNode::skipField() {
    if (!d_decoder->d_options.skipUnknownElements) return reportError("Unknown element (skipping is disabled)");
    if (d_length == BerConstants::INDEFINITE_LENGTH) {
        if (!isConstructed()) return reportError("Only CONSTRUCTED fields with INDEFINITE length can be skipped");
        while (hasMore()) {
            BerDecoderNode child(d_decoder);
            if (int error = child.readHeader()) return error;
            if (int error = child.skipField()) return error;
            if (int error = child.readTrailer()) return error;
        }
        return 0;
    }
    while (d_consumed < d_length) {
        char skipped[1024];
        const auto size = std::min<std::streamsize>(sizeof skipped, d_length - d_consumed);
        if (d_decoder->d_streamBuf->sgetn(skipped, size) != size) {
            return reportError("Error reading stream while skipping field");
        }
        d_consumed += size;
    }
    return 0;
}

int BerDecoderNode::skipBadMember() {
    BerDecoder& decoder = *d_decoder;
    if (!decoder.d_options.skipBadMembers || decoder.d_isFormBroken) return -1;
    const auto position = [&]() -> int64_t { return decoder.d_streamBuf->pubseekoff(0, std::ios::cur, std::ios::in); };
    const int64_t reached = position(), contents = decoder.d_startOffset + startPosition() + d_headerLength;
    if (decoder.d_streamBuf->pubseekpos(contents, std::ios::in) != contents) return -1;
    d_consumed = d_trailerLength = 0;
    // Else what has been read would be read again, by each row on every level of arrays.
    decoder.d_isFormBroken = skipField() != 0 || readTrailer() != 0 || position() < reached;
    return decoder.d_isFormBroken ? -1 : 0;
}

void BerDecoderNode::setMember(std::string_view name, int formattingMode) {
    d_fieldName = name;
    d_formattingMode = formattingMode;
}

int BerDecoderNode::decodeUniversal(const qenat::Type& type, void* value) {
    if (int error = readHeader()) return error;
    if (d_tagClass != e_UNIVERSAL) return reportError("Expected UNIVERSAL tag class");
    if (d_tagNumber != BerUniversalTagNumber::select(type, d_formattingMode, false) &&
        d_tagNumber != BerUniversalTagNumber::select(type, d_formattingMode, true)) {
        return reportError("Unexpected tag number");
    }
    if (int error = decodeValue(type, value)) return error;
    return readTrailer();
}

int BerDecoderNode::decodeValue(const qenat::Type& type, void* value) {
    switch (type.kind) {
        case Kind::SEQUENCE:
            return decodeSequence(type, value);
        case Kind::CHOICE:
            return decodeChoice(type, value);
        case Kind::ARRAY:
            return decodeArray(type, value);
        case Kind::NULLABLE:
            return decodeNullable(type, value);
        case Kind::ENUMERATION:
            return decodeEnumeration(type, value);
        case Kind::CUSTOMIZED:
            return decodeCustomized(type, value);
        case Kind::BYTES:
            return decodeCharVector(static_cast<std::vector<char>*>(value));
        default:
            return visitSimpleValue(type.kind, value, [this](auto& simple) { return decodeSimple(&simple); });
    }
}

int BerDecoderNode::decodeSequence(const qenat::Type& type, void* sequence) {
    return decodeMembers([&](BerDecoderNode* child) {
        const auto id = static_cast<size_t>(child->d_tagNumber);
        return id < type.members.size() ? child->decodeMember(type.members[id], type.members[id].get(sequence))
                                        : child->skipUnknownMember();
    });
}

int BerDecoderNode::decodeMember(const qenat::Member& member, void* value) {
    setMember(member.name, member.formattingMode);
    if (int error = decodeValue(*member.type, value)) return error;
    return readTrailer();
}

int BerDecoderNode::skipUnknownMember() {
    ++d_decoder->d_numUnknownElementsSkipped;
    if (int error = skipField()) return error;
    return readTrailer();
}

int BerDecoderNode::decodeChoice(const qenat::Type& type, void* choice) {
    return decodeSelection([&](BerDecoderNode* child) {
        void* selection = type.make(choice, child->d_tagNumber);
        return selection ? child->decodeMember(type.members[child->d_tagNumber], selection)
                         : child->skipUnknownMember();
    });
}

int BerDecoderNode::decodeArray(const qenat::Type& type, void* array) {
    if (!isConstructed()) return reportError("Expected CONSTRUCTED tag class for array");
    while (hasMore()) {
        d_decoder->d_itemMemory += static_cast<int64_t>(type.item->size);
        if (type.state(array) >= d_decoder->d_options.maxSequenceSize || takesTooMuchMemory()) {
            return reportError("Array size exceeds the limit");
        }
        if (BerDecoderNode(d_decoder).decodeUniversal(*type.item, type.make(array, 0)) != 0) {
            return reportError("Error in decoding array element");
        }
    }
    return 0;
}

// An item of two octets can become a struct of some hundred bytes.
bool BerDecoderNode::takesTooMuchMemory() const {
    constexpr int64_t ALWAYS_ALLOWED = 64 << 20, ALLOWED_PER_OCTET = 32;
    const int64_t memory = d_decoder->d_itemMemory;
    return memory > ALWAYS_ALLOWED && memory > ALLOWED_PER_OCTET * (startPosition() + d_headerLength + d_consumed);
}

int BerDecoderNode::decodeNullable(const qenat::Type& type, void* nullable) {
    if (!(d_formattingMode & FormattingMode::e_NILLABLE)) return decodeValue(*type.item, type.make(nullable, 0));
    type.clear(nullable);
    return decodeNillable([&](BerDecoderNode* child) {
        if (int error = child->decodeValue(*type.item, type.make(nullable, 0))) return error;
        return child->readTrailer();
    });
}

int BerDecoderNode::decodeEnumeration(const qenat::Type& type, void* value) {
    int id = 0;
    if (int error = decodeSimple(&id)) return error;
    return type.make(value, id) ? 0 : reportError("Error converting enumeration value");
}

int BerDecoderNode::decodeCustomized(const qenat::Type& type, void* value) {
    return visitSimpleValue(type.item->kind, type.get(value), [&]<class Base>(const Base&) {
        Base base{};
        if (int error = decodeSimple(&base)) return error;
        return type.assign(value, &base) == 0 ? 0 : reportError("Error converting from base type for customized");
    });
}

// One string of octets, or an array of numbers.
int BerDecoderNode::decodeCharVector(std::vector<char>* bytes) {
    const int maxSize = d_decoder->d_options.maxSequenceSize;
    if (!isConstructed()) {
        if (d_length == BerConstants::INDEFINITE_LENGTH) {
            return reportError("'vector<char>' with indefinite length is not supported at this time");
        }
        if (d_length > maxSize) return reportError("'vector<char>' length more then limit");
        if (BerUtil::getStringValue(d_decoder->d_streamBuf, bytes, d_length) != 0) {
            return reportError("Stream error while reading 'vector<char>'");
        }
        d_consumed = d_length;
        return 0;
    }
    while (hasMore()) {
        if (std::ssize(*bytes) >= maxSize) return reportError("Array size exceeds the limit");
        if (BerDecoderNode(d_decoder).decodeUniversal(qenat::typeOf<char>, &bytes->emplace_back()) != 0) {
            return reportError("Error in decoding array element");
        }
    }
    return 0;
}

int BerDecoderNode::reportError(std::string_view message) {
    if (d_decoder->d_options.skipBadMembers) return d_decoder->d_severity = BerConstants::e_ERROR;
    const int severity = d_decoder->logError(message);
    int depth = d_decoder->d_depth;
    for (const BerDecoderNode* node = this; node; node = node->d_parent) node->printTrace(" within ", depth--, 0);
    return severity;
}

int64_t BerDecoderNode::startPosition() const {
    int64_t position = 0;
    for (const BerDecoderNode* node = d_parent; node; node = node->d_parent) {
        position += node->d_headerLength + node->d_consumed;
    }
    return position;
}

void BerDecoderNode::printTrace(std::string_view label, int depth, int spacesPerLevel) const {
    constexpr int MAX_INDENTATION = 40;
    const int64_t start = startPosition();
    std::string& log = d_decoder->d_log;
    log.append(std::min(depth * spacesPerLevel, MAX_INDENTATION), ' ').append(label);
    log += " depth=" + std::to_string(depth) + " pos=(" + std::to_string(start) + "," +
           std::to_string(start + d_headerLength + d_consumed + d_trailerLength) + ") tag=(" +
           tagText(d_tagClass, isConstructed() ? "C-" : "P-", d_tagNumber) + ") len=" + std::to_string(d_length);
    if (!d_fieldName.empty()) log.append(" name=").append(d_fieldName);
    log += '\n';
}

}  // namespace Tarnwell::qutber
