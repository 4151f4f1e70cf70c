/*
 * Joins parts into one payload and splits such a payload again. A part is a head of 40 bytes and
 * then its data, without padding, so the data length in the head is what leads to the next part.
 * PartList cuts the payload into slices of its buffers, and the static functions read a part's
 * fields from its own bytes when asked.
 */
#include "apimsg_partlist.h"

#include <algorithm>

#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsg {
namespace {

constexpr int HEAD_LENGTH = 40;  // data length, attribute, type, and zeros

// Bytes past the end count as zeros at the low end: a blob that ends after 00 01 gives 65536.
uint32_t wordAt(const qenbb::Blob& blob, int offset) {
    char bytes[4] = {};
    qenbb::BlobUtil::copy(bytes, blob, offset, std::min(blob.length() - offset, 4));
    return qors::loadBigEndian<uint32_t>(bytes);
}

}  // namespace

void PartListBuilder::addHead(int dataLength, uint32_t type, uint32_t attribute) {
    char head[HEAD_LENGTH] = {};
    qors::storeBigEndian<uint32_t>(head, dataLength);
    qors::storeBigEndian<uint32_t>(head + 4, attribute);
    qors::storeBigEndian<uint32_t>(head + 8, type);
    qenbb::BlobUtil::append(&d_blob, head, 0, HEAD_LENGTH);
    ++d_numParts;
}

void PartListBuilder::addPart(std::string_view data, uint32_t type, uint32_t attribute) {
    const int length = static_cast<int>(data.size());
    addHead(length, type, attribute);
    qenbb::BlobUtil::append(&d_blob, data.data(), 0, length);
}

void PartListBuilder::addPart(const qenbb::Blob& data, uint32_t type, uint32_t attribute) {
    addHead(data.length(), type, attribute);
    qenbb::BlobUtil::append(&d_blob, data, 0, data.length());
}

// One walk over the buffers: a payload may hold a great many of them, and of parts.
PartList::PartList(const qenbb::Blob& payload) {
    int index = 0, offset = 0, left = payload.length();
    // Position and remainder outlive the call, so each part goes on where the last one stopped.
    const auto take = [&](qenbb::Blob* part, uint32_t wanted) {
        // Compared as 64 bits: a claim of 0xfffffff0 would be negative as an int. The result never
        // exceeds left, so the search for a buffer below finds one before they run out.
        for (int length = static_cast<int>(std::min<int64_t>(wanted, left)); length > 0;) {
            for (; offset == payload.buffer(index).size(); offset = 0) ++index;
            const int size = std::min(length, payload.buffer(index).size() - offset);
            part->appendDataBuffer(payload.buffer(index).slice(offset, size));
            offset += size;
            length -= size;
            left -= size;
        }
    };
    // Each round takes at least one byte, so the loop ends even if the heads announce no data.
    while (left > 0) {
        qenbb::Blob& part = d_parts.emplace_back();
        take(&part, HEAD_LENGTH);
        take(&part, partDataLength(part));
    }
}

uint32_t PartList::partDataLength(const qenbb::Blob& part) { return wordAt(part, 0); }
uint32_t PartList::partAttribute(const qenbb::Blob& part) { return wordAt(part, 4); }
uint32_t PartList::partType(const qenbb::Blob& part) { return wordAt(part, 8); }

qenbb::Blob PartList::partData(const qenbb::Blob& part) {
    qenbb::Blob data;
    if (part.length() > HEAD_LENGTH) qenbb::BlobUtil::append(&data, part, HEAD_LENGTH, part.length() - HEAD_LENGTH);
    return data;
}

}  // namespace Tarnwell::apimsg
