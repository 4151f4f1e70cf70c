/*
 * Walks a value along its type's table and writes it as BER in one pass. encode() brackets the
 * work with start() and finish(); in between, encodeValue() picks a writer by the type's kind, and
 * the writers of compound kinds come back to it for their parts. The tag is chosen outside:
 * members get their position as a context-specific tag, outermost values and array elements a
 * universal one. The whole recursion shares the stream buffer, the depth and the log. A failure
 * stops the writing, and callers add their log lines as the calls return.
 */
#include "qutber_berencoder.h"

#include <utility>

#include "qutber_beruniversaltagnumber.h"

namespace Tarnwell::qutber {

using qenat::FormattingMode;
using qenat::Kind;
using enum BerConstants::TagClass;

int BerEncoder::encode(std::streambuf* streamBuf, const qenat::Type& type, const void* value) {
    start(streamBuf);
    return finish(encodeUniversal(type, value, qenat::FormattingMode::e_DEFAULT));
}

void BerEncoder::start(std::streambuf* streamBuf) {
    d_streamBuf = streamBuf;
    d_depth = 1;
    d_log.clear();
}

// Detaches the stream buffer, so that streamBuf() is null again between encodes. An earlier
// failure keeps its result and gets no further line here.
int BerEncoder::finish(int result) {
    // A stream buffer that holds octets back may refuse them only now.
    if (std::exchange(d_streamBuf, nullptr)->pubsync() != 0 && result == 0) {
        logError(e_UNIVERSAL, BerUniversalTagNumber::e_SEQUENCE);
        result = -1;
    }
    // Reset after the logging above, which still shows the depth of the outermost value.
    d_depth = 0;
    return result;
}

int BerEncoder::encodeUniversal(const qenat::Type& type, const void* value, int formattingMode) {
    const int tagNumber = BerUniversalTagNumber::select(type, formattingMode, d_options.encodeDateAndTimeTypesAsBinary);
    const int result = encodeValue(type, value, e_UNIVERSAL, tagNumber, formattingMode);
    if (result != 0) logError(e_UNIVERSAL, tagNumber);
    return result;
}

int BerEncoder::encodeValue(const qenat::Type& type, const void* value, int tagClass, int tagNumber,
                            int formattingMode) {
    switch (type.kind) {
        case Kind::SEQUENCE:
            return encodeSequence(type, value, tagClass, tagNumber);
        case Kind::CHOICE:
            return encodeChoice(type, value, tagClass, tagNumber, formattingMode);
        case Kind::ARRAY:
            return encodeArray(type, value, tagClass, tagNumber, formattingMode);
        case Kind::NULLABLE:
            return encodeNullable(type, value, tagClass, tagNumber, formattingMode);
        // The tag passes through unchanged, so the wrapper leaves no trace in the octets.
        case Kind::CUSTOMIZED:
            return encodeValue(*type.item, type.get(value), tagClass, tagNumber, formattingMode);
        case Kind::ENUMERATION:
            return encodeSimple(type.state(value), tagClass, tagNumber);
        case Kind::BYTES:
            return encodeCharVector(*static_cast<const std::vector<char>*>(value), tagClass, tagNumber, formattingMode);
        default:
            return visitSimpleValue(type.kind, value,
                                    [&](const auto& simple) { return encodeSimple(simple, tagClass, tagNumber); });
    }
}

int BerEncoder::encodeSequence(const qenat::Type& type, const void* sequence, int tagClass, int tagNumber) {
    return encodeConstructed(tagClass, tagNumber, [&] {
        // Ends before the caller logs: a failing member of the outermost sequence reports depth=2,
        // the sequence itself depth=1.
        const Nesting nesting(this);
        int id = 0;
        for (const qenat::Member& member : type.members) {
            // The id also counts members that write nothing: if the second of three is null and
            // not nillable, the tags are CTX-0 and CTX-2. Moving a member within the table changes
            // the encoding.
            if (encodeMember(member, id++, member.get(sequence)) != 0) return -1;
        }
        return 0;
    });
}

int BerEncoder::encodeMember(const qenat::Member& member, int id, const void* value) {
    const int result = encodeValue(*member.type, value, e_CONTEXT_SPECIFIC, id, member.formattingMode);
    if (result != 0) logError(e_CONTEXT_SPECIFIC, id, member.name);
    return result;
}

// As member 3 with selection 1, a choice becomes CTX-3 { CTX-0 { CTX-1 } }. With e_UNTAGGED the
// middle element goes, not the outer one: CTX-3 { CTX-1 }.
int BerEncoder::encodeChoice(const qenat::Type& type, const void* choice, int tagClass, int tagNumber,
                             int formattingMode) {
    const auto encodeSelection = [&] {
        const int id = type.state(choice);
        if (id == qenat::SELECTION_ID_UNDEFINED) {
            // The headers around the selection are already written here, so a refusal leaves an
            // unfinished element in the stream.
            if (!d_options.disableUnselectedChoiceEncoding) return 0;
            logError(tagClass, tagNumber);
            return -1;
        }
        const Nesting nesting(this);
        // The id is both index and tag, so it must be a position in type.members.
        return encodeMember(type.members[id], id, type.get(choice));
    };
    return encodeConstructed(tagClass, tagNumber, [&] {
        if (formattingMode & FormattingMode::e_UNTAGGED) return encodeSelection();
        return encodeConstructed(e_CONTEXT_SPECIFIC, 0, encodeSelection);
    });
}

int BerEncoder::encodeArray(const qenat::Type& type, const void* array, int tagClass, int tagNumber,
                            int formattingMode) {
    if (tagClass == e_UNIVERSAL) return -1;  // arrays are members only
    const int size = type.state(array);
    if (size == 0 && !d_options.encodeEmptyArrays) return 0;
    return encodeConstructed(tagClass, tagNumber, [&] {
        const Nesting nesting(this);
        for (int i = 0; i < size; ++i) {
            // Elements take the universal tag of their own type and the formatting mode of the
            // array. An array directly inside an array therefore fails at the check above.
            if (encodeUniversal(*type.item, type.get(array, i), formattingMode) != 0) {
                // If element 4 fails in an array that is member 2 of the outermost sequence, this
                // adds "ERROR: depth=3 tag=(CTX-2)[4]" behind the element's own line.
                logError(tagClass, tagNumber, {}, i);
                return -1;
            }
        }
        return 0;
    });
}

int BerEncoder::encodeNullable(const qenat::Type& type, const void* nullable, int tagClass, int tagNumber,
                               int formattingMode) {
    const bool isPresent = type.state(nullable) != 0;
    // Without e_NILLABLE a null leaves no octets at all. With it there is an element in either
    // case, empty for null, so that a null inside an array keeps its place.
    if (!(formattingMode & FormattingMode::e_NILLABLE)) {
        return isPresent ? encodeValue(*type.item, type.get(nullable), tagClass, tagNumber, formattingMode) : 0;
    }
    return encodeConstructed(tagClass, tagNumber, [&] {
        return isPresent ? encodeValue(*type.item, type.get(nullable), e_CONTEXT_SPECIFIC, 0, formattingMode) : 0;
    });
}

// In decimal form a byte vector is an array of numbers.
int BerEncoder::encodeCharVector(const std::vector<char>& bytes, int tagClass, int tagNumber, int formattingMode) {
    if ((formattingMode & FormattingMode::e_TYPE_MASK) != FormattingMode::e_DECIMAL) {
        return encodeSimple(bytes, tagClass, tagNumber);
    }
    if (bytes.empty() && !d_options.encodeEmptyArrays) return 0;
    return encodeConstructed(tagClass, tagNumber, [&] {
        for (const char& byte : bytes) {
            // Bytes 5 and 10 become 02 01 05 02 01 0A, two integers.
            if (encodeUniversal(qenat::typeOf<char>, &byte, formattingMode) != 0) {
                // The index comes from the byte's address, so the loop variable must stay a
                // reference.
                logError(tagClass, tagNumber, {}, static_cast<int>(&byte - bytes.data()));
                return -1;
            }
        }
        return 0;
    });
}

void BerEncoder::logError(int tagClass, int tagNumber, std::string_view name, int index) {
    d_log += "ERROR: depth=" + std::to_string(d_depth) + " tag=(" + tagText(tagClass, "", tagNumber) + ")";
    if (!name.empty()) d_log.append(" name=").append(name);
    if (index >= 0) d_log += "[" + std::to_string(index) + "]";
    d_log += '\n';
}

}  // namespace Tarnwell::qutber
