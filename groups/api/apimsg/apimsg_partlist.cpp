#include "apimsg_partlist.h"

#include <algorithm>

#include "qenbb_blobutil.h"
#include "qors_bigendian.h"

namespace Tarnwell::apimsg {
namespace {

constexpr int HEAD_LENGTH = 40;  // data length, attribute, type, and zeros

uint32_t wordAt(const qenbb::Blob& blob, int offset) {
    char bytes[4] = {};
    qenbb::BlobUtil::copy(bytes, blob, offset, std::min(blob.length() - offset, 4));
    return qors::loadBigEndian<uint32_t>(bytes);
}

qenbb::Blob range(const qenbb::Blob& blob, int offset, int length) {
    qenbb::Blob result;
    qenbb::BlobUtil::append(&result, blob, offset, length);
    return result;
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

PartList::PartList(const qenbb::Blob& payload) {
    int position = 0;
    while (position < payload.length()) {
        const int left = payload.length() - position;
        const int64_t length = HEAD_LENGTH + int64_t{wordAt(payload, position)};
        d_parts.push_back(range(payload, position, static_cast<int>(std::min<int64_t>(length, left))));
        position += d_parts.back().length();
    }
}

uint32_t PartList::partDataLength(const qenbb::Blob& part) { return wordAt(part, 0); }
uint32_t PartList::partAttribute(const qenbb::Blob& part) { return wordAt(part, 4); }
uint32_t PartList::partType(const qenbb::Blob& part) { return wordAt(part, 8); }

qenbb::Blob PartList::partData(const qenbb::Blob& part) {
    return part.length() > HEAD_LENGTH ? range(part, HEAD_LENGTH, part.length() - HEAD_LENGTH) : qenbb::Blob();
}

}  // namespace Tarnwell::apimsg
