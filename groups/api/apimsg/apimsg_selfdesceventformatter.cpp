/*
 * Appends values, fields and flags to a growing body and writes the event's header in front of it
 * on demand. Apart from the inline path for ordinary fields, the body gets longer in appendSpace,
 * which checks the limit, grows the memory and zeroes the padding. Setting d_maxOrdinaryLength to
 * 0 closes that inline path, so later fields come through appendUnusualFieldSpace. The
 * schema-based builder puts a descriptor first and can keep most of its part in a shared blob,
 * which blob() inserts.
 */
#include "apimsg_selfdesceventformatter.h"

#include <stdexcept>

#include "qenbb_blobutil.h"
#include "qors_assert.h"

namespace Tarnwell::apimsg {

SubscriptionDataEvent SelfDescEventFormatter::event() {
    // With bytes kept outside, the header would count more than what follows it here.
    QORS_ASSERT_OPT(d_outsideLength == 0);
    return SubscriptionDataEvent(headerAndBody().data());
}

std::string_view SelfDescEventFormatter::headerAndBody() {
    char* const body = bytes() + GAP;
    return {d_header.storeBefore(body, d_length + d_outsideLength, d_hasFlags), body + d_length};
}

void SelfDescEventFormatter::checkRoomFor(size_t length) const {
    constexpr size_t maxBodyLength = 4 * 0xFFFFFF - GAP;
    // Subtracts from the limit rather than adding to length, as a huge length could wrap the sum
    // around.
    if (length > maxBodyLength - d_length - d_outsideLength) throw std::length_error("The event is too long");
}

void SelfDescEventFormatter::addOutside(size_t length) {
    checkRoomFor(length);
    d_outsideLength += length;
    d_maxOrdinaryLength = 0;
}

void SelfDescEventFormatter::grow(size_t length) {
    std::vector<char> large(GAP + std::max(d_length + length, 2 * d_length));
    // Must precede the move, after which bytes() points to d_large. The gap isn't copied, since
    // headerAndBody() writes the header anew. A body of 512 bytes that needs 8 more gets room for
    // 1024.
    std::memcpy(large.data() + GAP, bytes() + GAP, d_length);
    d_large = std::move(large);
    d_maxOrdinaryLength = 0;
}

std::span<char> SelfDescEventFormatter::appendSpace(size_t length) {
    QORS_ASSERT(!d_hasFlags);
    checkRoomFor(length);
    const size_t total = padded(length);
    if (GAP + d_length + total > (d_large.empty() ? d_small.size() : d_large.size())) grow(total);
    char* const space = bytes() + GAP + d_length;
    d_length += total;
    // Clears the last word before the caller fills it: 5 bytes take 8, of which the last three
    // stay zero.
    if (total != length) std::memset(space + total - 4, 0, 4);
    return {space, length};
}

char* SelfDescEventFormatter::appendUnusualFieldSpace(int id, int dataType, size_t dataLength, bool isNull) {
    const bool isLong = isNull || padded(dataLength) + 4 > SelfDescField::LENGTH_MASK;
    const size_t headerLength = isLong ? 8 : 4;
    const size_t before = d_length + d_outsideLength;
    char* const field = appendSpace(headerLength + dataLength).data();

    // Other writers of the protocol extend the event's header as if every field had the longer one.
    const size_t eventHeaderLength = SubscriptionDataEvent::SHORT_HEADER_LENGTH + d_header.extended2Length();
    if (eventHeaderLength + before + 8 + padded(dataLength) > 4 * 0xFF) d_header.isExtended = true;

    // The first word takes the low nine bits, the second the rest: 508 bytes of data need the long
    // header, so the length is 516, stored as 4 and 1.
    const auto length = static_cast<uint32_t>(headerLength + padded(dataLength));
    store(field, fieldHead(id, dataType, length, isLong));
    if (isLong) store(field + 4, length >> 9 | (isNull ? SelfDescField::NULL_FLAG : 0));
    return field + headerLength;
}

void SelfDescEventFormatter::appendHighPrecisionTime(int id, int64_t picoseconds, bool isNull) {
    constexpr int64_t perMillisecond = 1'000'000'000;
    if (isNull || picoseconds % perMillisecond == 0) {
        appendHighPrecisionTimeMillis(id, static_cast<int32_t>(picoseconds / perMillisecond), isNull);
    } else {
        appendNumber(id, SelfDescDataType::e_HP_TIME, picoseconds);
    }
}

void SelfDescEventFormatter::appendValueAndSize(double value, int32_t size) {
    // The format is read now, so it must be set before: a value written in 8 bytes keeps them if
    // the format changes later.
    if (d_header.format == SubscriptionDataEvent::CLASSIC || d_header.format == SubscriptionDataEvent::CLASSIC_HYBRID) {
        store(appendSpace(4).data(), static_cast<float>(value));
    } else {
        store(appendSpace(8).data(), value);
    }
    store(appendSpace(4).data(), size);
}

void SelfDescEventFormatter::appendFlags(uint32_t shortFlags, std::optional<uint32_t> longFlags) {
    char* const words = appendSpace(longFlags ? 8 : 4).data();
    store(words, shortFlags);
    if (longFlags) store(words + 4, *longFlags);
    d_hasFlags = true;
    // The inline field path doesn't look at d_hasFlags. Closing it sends a later field to
    // appendSpace, which asserts that there are no flags yet.
    d_maxOrdinaryLength = 0;
}

void SelfDescEventFormatter::restorePosition(const Position& position) {
    QORS_ASSERT_OPT(position.length <= d_length);
    d_length = position.length;
    d_hasFlags = position.hasFlags;
    setEventId(position.eventId);
}

SchemaBasedEventFormatter::SchemaBasedEventFormatter(const SubscriptionDataEventHeader& header, int encodingType,
                                                     std::string_view schemaPart, bool withSDEFields)
    : SelfDescEventFormatter(header) {
    fill(appendDescriptor(encodingType, schemaPart.size(), withSDEFields), schemaPart);
}

SchemaBasedEventFormatter::SchemaBasedEventFormatter(const SubscriptionDataEventHeader& header, int encodingType,
                                                     const qenbb::Blob& schemaPart, bool withSDEFields)
    : SelfDescEventFormatter(header) {
    // Of 1003 bytes, 1000 are shared and 3 copied. Sharing whole words leaves the padding to what
    // lies here. d_shared must be filled before appendDescriptor, which counts its length.
    const int numLeft = schemaPart.length() % 4, numShared = schemaPart.length() - numLeft;
    qenbb::BlobUtil::append(&d_shared, schemaPart, 0, numShared);
    addOutside(numShared);
    qenbb::BlobUtil::copy(appendDescriptor(encodingType, numLeft, withSDEFields), schemaPart, numShared, numLeft);
}

char* SchemaBasedEventFormatter::appendDescriptor(int encodingType, size_t lengthHere, bool withSDEFields) {
    using Reader = SchemaBasedEventReader;
    header().format = SubscriptionDataEvent::SCHEMA_BASED;
    d_descriptorLength = withSDEFields ? 4 : 1;
    char* const descriptor = appendSpace(d_descriptorLength + lengthHere).data();
    if (withSDEFields) {
        const size_t length = body().size() + d_shared.length();
        if (length > Reader::LENGTH_MASK) throw std::length_error("The schema part of the event is too long");
        qors::storeBigEndian<uint32_t>(
            descriptor, Reader::LONG_DESCRIPTOR_BIT | encodingType << 24 | static_cast<uint32_t>(length));
    } else {
        *descriptor = static_cast<char>(encodingType);
    }
    return descriptor + d_descriptorLength;
}

qenbb::Blob SchemaBasedEventFormatter::blob() {
    const std::string_view here = headerAndBody();
    qenbb::Blob event = qenbb::BlobUtil::copyOf(here);
    // The header's length plus the descriptor's: the shared words go in before the copied rest of
    // the part.
    const auto place = static_cast<int>(here.size() - body().size() + d_descriptorLength);
    qenbb::BlobUtil::insert(&event, place, d_shared, 0, d_shared.length());
    return event;
}

}  // namespace Tarnwell::apimsg
