/*
 * Builds extended ticks, gathers ticks in a blob and reads them back one at a time. A writer's
 * begin() comes before its addField() calls, and its tick() can then go to the blob writer, whose
 * payload starts with a big-endian count. The iterator takes that count first, then copies one
 * tick at a time into a single buffer, so a tick that is split over several blob buffers is
 * contiguous in its view.
 */
#include "apimsg_classictick.h"

#include <algorithm>
#include <cstring>

#include "qenbb_blobutil.h"

namespace Tarnwell::apimsg {

float ClassicTick::value() const {
    float value;  // little-endian, unlike all others
    std::memcpy(&value, &d_bytes[4], sizeof value);
    return value;
}

// The masks drop the sign bits that a negative char brings along. A length beyond the data is
// clamped by substr().
ClassicTick::Field ClassicTick::field(std::string_view head, std::string_view data) {
    return {head[0] >> 6 & 3, head[0] & 0x3f, qors::loadBigEndian<uint16_t>(&head[2]),
            data.substr(0, static_cast<unsigned char>(head[1]))};
}

void ClassicTickWriter::begin(uint32_t monitorId, int tickType, int32_t time, int tickAttribute) {
    // This frees the slot again. A field left there by the tick before would send the next small
    // field to the extension.
    std::fill_n(d_bytes.begin(), ClassicTick::HEAD_LENGTH, '\0');
    qors::storeBigEndian<uint32_t>(&d_bytes[0], monitorId | ClassicTick::EXTENDED);
    d_bytes[14] = static_cast<char>(tickType);
    qors::storeBigEndian<int32_t>(&d_bytes[16], time);
    d_bytes[20] = static_cast<char>(tickAttribute);
    d_bytes[22] = static_cast<char>(0x80);
    d_length = ClassicTick::HEAD_LENGTH;
}

void ClassicTickWriter::addField(const ClassicTick::Field& field) {
    constexpr int slot = 4;
    const size_t length = field.data.size();
    const auto id = static_cast<uint16_t>(field.id);
    const bool isSlotFree = qors::loadBigEndian<uint16_t>(&d_bytes[slot + 2]) == 0;
    int offset = slot;
    if (length > 4 || !isSlotFree || id == 0) {  // an id of 0 says that the slot is free
        // The last test also keeps the word count in byte 21 within 255.
        if (length % 4 != 0 || length > 255 || d_length + 4 + length > d_bytes.size()) return;
        offset = d_length;
        d_length += static_cast<int>(4 + length);
        // The count includes the heads of fields: 8 bytes of data make 3 words.
        d_bytes[21] = static_cast<char>((d_length - ClassicTick::HEAD_LENGTH) / 4);
    }
    d_bytes[offset] = static_cast<char>(field.format << 6 | (field.type & 0x3f));
    d_bytes[offset + 1] = static_cast<char>(length);
    qors::storeBigEndian<uint16_t>(&d_bytes[offset + 2], id);
    std::copy(field.data.begin(), field.data.end(), &d_bytes[offset + 4]);
}

ClassicTickBlobWriter::ClassicTickBlobWriter(qenbb::BlobBufferFactory* factory) : d_blob(factory) {
    constexpr char count[4] = {};
    qenbb::BlobUtil::append(&d_blob, count, 0, sizeof count);
}

void ClassicTickBlobWriter::append(std::string_view tick) {
    qenbb::BlobUtil::append(&d_blob, tick.data(), 0, static_cast<int>(tick.size()));
    char count[4];
    // The count is rewritten after each tick, so blob() is complete at any time.
    qors::storeBigEndian<int32_t>(count, ++d_count);
    qenbb::BlobUtil::copy(&d_blob, 0, count, sizeof count);
}

ClassicTickIterator::ClassicTickIterator(const qenbb::Blob& payload) : d_payload(payload), d_source(&d_payload) {
    if (read(0, 4)) d_tickCount = qors::loadBigEndian<int32_t>(d_bytes.data());
}

bool ClassicTickIterator::next() {
    if (d_numRead >= d_tickCount || !read(0, ClassicTick::PLAIN_LENGTH)) return false;
    int length = ClassicTick::PLAIN_LENGTH;
    // The first 20 bytes tell whether 4 more follow, and those hold the length of the rest.
    if (ClassicTick({d_bytes.data(), ClassicTick::PLAIN_LENGTH}).isExtended()) {
        if (!read(length, ClassicTick::HEAD_LENGTH - length)) return false;
        length = ClassicTick::HEAD_LENGTH;
        const int extensionLength = 4 * static_cast<unsigned char>(d_bytes[21]);
        if (!read(length, extensionLength)) return false;
        length += extensionLength;
    }
    d_tick = ClassicTick({d_bytes.data(), static_cast<size_t>(length)});
    ++d_numRead;
    return true;
}

}  // namespace Tarnwell::apimsg
