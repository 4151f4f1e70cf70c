// Trees of elements in BER. What the schema says of an element stands for a table of members: its ids are tags, and
// whether it may be missing or null decides how it is wrapped. The encoder and the decoder call this for a FieldImpl.
#pragma once

#include "qutber_berdecoder.h"
#include "qutber_berencoder.h"
#include "zrkapi_fieldimpl.h"

namespace Tarnwell {

class FieldEncoder {
public:
    explicit FieldEncoder(qutber::BerEncoder* encoder) : d_encoder(*encoder) {}

    // As an element of its own, or under a tag that the caller gives it in a record of his.
    [[nodiscard]] int encode(const FieldImpl& element);
    [[nodiscard]] int encode(const FieldImpl& element, int tagClass, int tagNumber);

    // Of this one array, wherever it stands, only so many values are written.
    void setSlice(const FieldImpl& array, size_t first, size_t count) { d_slice = {&array, first, count}; }

    // The member is null where it was never made.
    [[nodiscard]] int encodeSequenceField(const SchemaFieldDefImpl& definition, const FieldImpl* member);
    [[nodiscard]] int encodeArrayEntry(const FieldImpl& array, size_t index);

private:
    struct Slice {
        const FieldImpl* array;
        size_t first, count;
    };

    int encodeSequence(const FieldImpl& sequence);
    int encodeSelection(const FieldImpl& choice, int tagClass, int tagNumber);
    int encodeArray(const FieldImpl& array, int tagClass, int tagNumber);
    int encodeValue(const FieldImpl& element, size_t index, int tagClass, int tagNumber);
    int encodeDatetime(int datatype, const zrkapi_HighPrecisionDatetime& value, int tagClass, int tagNumber);

    qutber::BerEncoder& d_encoder;
    Slice d_slice{};
};

class FieldDecoder {
public:
    explicit FieldDecoder(qutber::BerDecoder* decoder) : d_decoder(*decoder) {}

    // Into an element that has just been made. On failure it keeps what was read before. Where the options skip bad
    // members, a simple one stays null, and so does a bad sequence or choice in an array, which keeps its place there.
    // An array of simple values ends before a bad one: else those behind it would move up.
    [[nodiscard]] int decode(FieldImpl* element);

private:
    using Node = qutber::BerDecoderNode;

    int checkTag(Node* node, const SchemaFieldDefImpl& definition, bool isItem);
    int decodeToEnd(Node* node, FieldImpl* element);
    int decodeContents(Node* node, FieldImpl* element);
    int decodeSequence(Node* node, FieldImpl* sequence);
    int decodeMember(Node* node, FieldImpl* member, bool isWrapped);
    int decodeChoice(Node* node, FieldImpl* choice);
    int decodeArray(Node* node, FieldImpl* array);
    int decodeItem(FieldImpl* array);

    // These change the value only when they succeed.
    int decodeValue(Node* node, const SchemaFieldDefImpl& definition, Value* value);
    int decodeConstant(Node* node, const SchemaFieldDefImpl& definition, Value* value);
    template <class T>
    int decodeSimple(Node* node, Value* value);
    template <class Local>
    int decodeDatetime(Node* node, Value* value);

    qutber::BerDecoder& d_decoder;
};

}  // namespace Tarnwell
