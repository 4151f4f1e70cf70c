// Reads a described value from BER.
//
//     BerDecoder decoder;
//     if (decoder.decode(&streamBuf, &response) != 0) ZRK_LOG(ERROR) << decoder.loggedMessages();
//
// A type without a table reads itself: decode() calls its `int decodeBer(BerDecoder*)`, which makes a BerDecoderNode
// for each element.
#pragma once

#include <cstdint>
#include <streambuf>
#include <string>
#include <string_view>

#include "qenat_type.h"
#include "qutber_berconstants.h"
#include "qutber_berutil.h"

namespace Tarnwell::qutber {

class BerDecoderNode;

struct BerDecoderOptions {
    int maxDepth = 32;                // of elements in each other, skipped ones included
    bool skipUnknownElements = true;  // else an unknown member is an error
    int traceLevel = 0;               // above 0: every element is logged
    int maxSequenceSize = 8'388'608;  // items of an array, octets of a byte vector

    // Members that can't be read are left as far as they were read, and reading goes on behind them if their form is
    // whole. Only severity() tells of them, as a text takes long to make. The stream buffer must be able to seek.
    bool skipBadMembers = false;

    static const qenat::Member* lookupAttributeInfo(std::string_view name);  // in any letter case; else null

    CAPITALIZED_ATTRIBUTES(BerDecoderOptions) = {
        ATTRIBUTE(maxDepth, "MaxDepth"), ATTRIBUTE(skipUnknownElements, "SkipUnknownElements"),
        ATTRIBUTE(traceLevel, "TraceLevel"), ATTRIBUTE(maxSequenceSize, "MaxSequenceSize")};
};

class BerDecoder {
public:
    explicit BerDecoder(const BerDecoderOptions& options = {}) : d_options(options) {}

    // Octets behind the value stay in the stream buffer. Non-zero on failure: the reason is in loggedMessages(), and
    // the value is not to be used.
    template <class T>
    [[nodiscard]] int decode(std::streambuf* streamBuf, T* value);
    [[nodiscard]] int decode(std::streambuf* streamBuf, const qenat::Type& type, void* newValue);

    // What was wrong, then a line for each element around it, from the inside out.
    const std::string& loggedMessages() const { return d_log; }
    BerConstants::Severity severity() const { return d_severity; }
    int numUnknownElementsSkipped() const { return d_numUnknownElementsSkipped; }

    const BerDecoderOptions& options() const { return d_options; }

    // A line for the log: "prefix: message". Both return the severity.
    int logMessage(std::string_view prefix, std::string_view message);
    int logError(std::string_view message);

private:
    friend class BerDecoderNode;

    void start(std::streambuf* streamBuf);

    BerDecoderOptions d_options;
    std::streambuf* d_streamBuf{};
    BerDecoderNode* d_currentNode{};
    int d_depth{};
    int64_t d_startOffset{};  // in the stream buffer
    int64_t d_itemMemory{};   // of all arrays
    int d_numUnknownElementsSkipped{};
    BerConstants::Severity d_severity{};
    bool d_isFormBroken{};  // an element has no end, or something in it runs on behind that: nothing more is skipped
    std::string d_log;
};

// An element while it is read, inside the decoder's current one:
//
//     BerDecoderNode node(decoder);
//     if (int error = node.readHeader()) return error;
//     ... node.decodeSimple(&number), or further nodes while node.hasMore() ...
//     return node.readTrailer();
//
// Functions that return an int give 0, or the failure after it has been logged.
class BerDecoderNode {
public:
    explicit BerDecoderNode(BerDecoder* decoder);
    ~BerDecoderNode();
    BerDecoderNode(const BerDecoderNode&) = delete;
    BerDecoderNode& operator=(const BerDecoderNode&) = delete;

    [[nodiscard]] int readHeader();
    [[nodiscard]] int readTrailer();
    [[nodiscard]] int skipField();
    [[nodiscard]] int skipUnknownMember();         // counted; its trailer too
    [[nodiscard, gnu::cold]] int skipBadMember();  // from any place behind its header; non-zero where that can't be
    [[gnu::cold]] int reportError(std::string_view message);

    bool hasMore();
    int tagClass() const { return d_tagClass; }
    int tagNumber() const { return d_tagNumber; }
    bool isConstructed() const { return d_tagType == BerConstants::e_CONSTRUCTED; }
    int formattingMode() const { return d_formattingMode; }  // that of the element around it, until setMember()

    void setMember(std::string_view name, int formattingMode);

    // The contents, by the value's type; the tag has been checked.
    [[nodiscard]] int decodeValue(const qenat::Type& type, void* value);
    template <class T>
    [[nodiscard]] int decodeSimple(T* value);

    // The contents of a sequence, a choice, or a value that can be null. Each calls decode(&node) for an element inside
    // that has its own tag: its header has been read, and decode() reads its contents and its trailer.
    template <class Decode>
    [[nodiscard]] int decodeMembers(Decode decode);
    template <class Decode>
    [[nodiscard]] int decodeSelection(Decode decode);
    template <class Decode>
    [[nodiscard]] int decodeNillable(Decode decode);

    // Header, contents and trailer of a value with its universal tag.
    [[nodiscard]] int decodeUniversal(const qenat::Type& type, void* value);

private:
    int decodeSequence(const qenat::Type& type, void* sequence);
    int decodeChoice(const qenat::Type& type, void* choice);
    int decodeMember(const qenat::Member& member, void* value);
    int decodeArray(const qenat::Type& type, void* array);
    int decodeNullable(const qenat::Type& type, void* nullable);
    int decodeEnumeration(const qenat::Type& type, void* value);
    int decodeCustomized(const qenat::Type& type, void* value);
    int decodeCharVector(std::vector<char>* bytes);

    bool takesTooMuchMemory() const;
    int64_t startPosition() const;
    [[gnu::cold]] void printTrace(std::string_view label, int depth, int spacesPerLevel) const;

    BerDecoder* d_decoder;
    BerDecoderNode* d_parent;
    std::string_view d_fieldName;
    int64_t d_headerLength{};
    int64_t d_consumed{};
    int d_tagClass{};
    int d_tagType{};
    int d_tagNumber{};
    int d_length{};  // of the contents
    int d_trailerLength{};
    int d_formattingMode;
};

inline BerDecoderNode::BerDecoderNode(BerDecoder* decoder)
    : d_decoder(decoder),
      d_parent(decoder->d_currentNode),
      d_formattingMode(d_parent ? d_parent->d_formattingMode : qenat::FormattingMode::e_DEFAULT) {
    decoder->d_currentNode = this;
    ++decoder->d_depth;
}

inline BerDecoderNode::~BerDecoderNode() {
    if (d_parent) d_parent->d_consumed += d_headerLength + d_consumed + d_trailerLength;
    d_decoder->d_currentNode = d_parent;
    --d_decoder->d_depth;
}

inline int BerDecoderNode::readHeader() {
    std::streambuf* streamBuf = d_decoder->d_streamBuf;
    if (d_decoder->d_depth > d_decoder->d_options.maxDepth) return reportError("Max depth exceeded");
    if (BerUtil::getIdentifierOctets(streamBuf, &d_tagClass, &d_tagType, &d_tagNumber, &d_headerLength) != 0) {
        return reportError("Error reading BER tag");
    }
    if (BerUtil::getLength(streamBuf, &d_length, &d_headerLength) != 0) return reportError("Error reading BER length");
    if (d_decoder->d_options.traceLevel > 0) printTrace("Enter ", d_decoder->d_depth, 2);
    return 0;
}

inline int BerDecoderNode::readTrailer() {
    if (d_length == BerConstants::INDEFINITE_LENGTH) {
        d_trailerLength = 2;
        if (d_decoder->d_streamBuf->sbumpc() != 0 || d_decoder->d_streamBuf->sbumpc() != 0) {
            return reportError("Error reading end-of-contents octets");
        }
    } else if (d_consumed != d_length) {
        return reportError("Expected length is not equal to consumed length");
    }
    if (d_decoder->d_options.traceLevel > 0) printTrace("Leave ", d_decoder->d_depth, 2);
    return 0;
}

inline bool BerDecoderNode::hasMore() {
    if (d_length != BerConstants::INDEFINITE_LENGTH) return d_consumed < d_length;
    return d_decoder->d_streamBuf->sgetc() != 0;
}

template <class T>
int BerDecoder::decode(std::streambuf* streamBuf, T* value) {
    if constexpr (requires { value->decodeBer(this); }) {
        start(streamBuf);
        return value->decodeBer(this);
    } else {
        *value = T();
        return decode(streamBuf, qenat::typeOf<T>, value);
    }
}

template <class T>
int BerDecoderNode::decodeSimple(T* value) {
    if (isConstructed()) return reportError("Expected PRIMITIVE tag type for simple type");
    if (BerUtil::getValue(d_decoder->d_streamBuf, value, d_length) != 0)
        return reportError("Error reading value for simple type");
    d_consumed = d_length;
    return 0;
}

template <class Decode>
int BerDecoderNode::decodeMembers(Decode decode) {
    if (!isConstructed()) return reportError("Expected CONSTRUCTED tag type for sequence");
    while (hasMore()) {
        BerDecoderNode child(d_decoder);
        if (int error = child.readHeader()) return error;
        const bool isMember = child.d_tagClass == BerConstants::e_CONTEXT_SPECIFIC;
        const int error = isMember ? decode(&child) : child.reportError("Expected CONTEXT tag class inside sequence");
        if (error != 0 && child.skipBadMember() != 0) return error;
    }
    return 0;
}

template <class Decode>
int BerDecoderNode::decodeSelection(Decode decode) {
    const auto decodeInside = [&](BerDecoderNode* node) {
        if (!node->hasMore()) return 0;
        BerDecoderNode child(d_decoder);
        if (int error = child.readHeader()) return error;
        if (child.d_tagClass != BerConstants::e_CONTEXT_SPECIFIC) {
            return child.reportError("Expected CONTEXT tag class for internal choice");
        }
        return decode(&child);
    };
    if (!isConstructed()) return reportError("Expected CONSTRUCTED tag type for choice");
    if (d_formattingMode & qenat::FormattingMode::e_UNTAGGED) return decodeInside(this);
    if (!hasMore()) return reportError("Expected CONTEXT tag class for tagged choice");

    BerDecoderNode wrapper(d_decoder);
    if (int error = wrapper.readHeader()) return error;
    if (wrapper.d_tagClass != BerConstants::e_CONTEXT_SPECIFIC) {
        return wrapper.reportError("Expected CONTEXT tag class for tagged choice");
    }
    if (!wrapper.isConstructed()) return wrapper.reportError("Expected CONSTRUCTED tag type for tagged choice");
    if (wrapper.d_tagNumber != 0) return wrapper.reportError("Expected 0 as a tag number for tagged choice");
    if (int error = decodeInside(&wrapper)) return error;
    return wrapper.readTrailer();
}

template <class Decode>
int BerDecoderNode::decodeNillable(Decode decode) {
    if (!isConstructed()) return reportError("Expected CONSTRUCTED tag type for nullable");
    if (!hasMore()) return 0;
    BerDecoderNode child(d_decoder);
    if (int error = child.readHeader()) return error;
    if (child.d_tagClass != BerConstants::e_CONTEXT_SPECIFIC) {
        return child.reportError("Expected CONTEXT tag class for inner nillable");
    }
    if (child.d_tagNumber != 0) return child.reportError("Expected 0 as tag number for inner nillable");
    return decode(&child);
}

}  // namespace Tarnwell::qutber
