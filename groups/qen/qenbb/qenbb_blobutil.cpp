#include "qenbb_blobutil.h"

#include <algorithm>
#include <climits>
#include <cstdint>
#include <cstring>
#include <ostream>
#include <string_view>
#include <vector>

#include "qenb_print.h"
#include "qors_assert.h"

namespace Tarnwell::qenbb {
namespace {

void checkRange(int offset, int length, int end) {
    QORS_ASSERT_OPT(0 <= offset && 0 <= length && offset <= end && length <= end - offset);
}

// Calls piece(address, size) for each part of a range that lies in one buffer. The offset may be the buffer's end.
template <class Piece>
void forEachPiece(const Blob& blob, int index, int offset, int length, Piece piece) {
    for (; length > 0; ++index, offset = 0) {
        const BlobBuffer& buffer = blob.buffer(index);
        const int size = std::min(buffer.size() - offset, length);
        if (size > 0) piece(buffer.data() + offset, size);
        length -= size;
    }
}

template <class Piece>
void forEachPiece(const Blob& blob, int position, int length, Piece piece) {
    if (length == 0) return;
    const auto [index, offset] = BlobUtil::findBufferIndexAndOffset(blob, position);
    forEachPiece(blob, index, offset, length, piece);
}

void copyTo(const Blob& blob, int index, int offset, const char* source, int length) {
    forEachPiece(blob, index, offset, length, [&](char* bytes, int size) {
        std::memcpy(bytes, source, size);
        source += size;
    });
}

}  // namespace

Blob BlobUtil::copyOf(std::string_view bytes) {
    const BlobBuffer buffer(static_cast<int>(bytes.size()));
    bytes.copy(buffer.data(), bytes.size());
    Blob blob;
    if (!bytes.empty()) blob.appendDataBuffer(buffer);
    return blob;
}

std::pair<int, int> BlobUtil::findBufferIndexAndOffset(const Blob& blob, int position) {
    QORS_ASSERT_OPT(0 <= position && position < blob.totalSize());
    int index = 0;
    while (position >= blob.buffer(index).size()) position -= blob.buffer(index++).size();
    return {index, position};
}

void BlobUtil::copy(char* destination, const Blob& blob, int position, int length) {
    if (length <= 0) return;
    checkRange(position, length, blob.length());
    forEachPiece(blob, position, length, [&](const char* bytes, int size) {
        std::memcpy(destination, bytes, size);
        destination += size;
    });
}

void BlobUtil::copy(Blob* blob, int destinationOffset, const char* source, int length) {
    checkRange(destinationOffset, length, blob->totalSize());
    if (length == 0) return;
    const auto [index, offset] = findBufferIndexAndOffset(*blob, destinationOffset);
    copyTo(*blob, index, offset, source, length);
}

void BlobUtil::copy(Blob* blob, int destinationOffset, const Blob& source, int sourceOffset, int length) {
    checkRange(sourceOffset, length, source.length());
    forEachPiece(source, sourceOffset, length, [&](const char* bytes, int size) {
        copy(blob, destinationOffset, bytes, size);
        destinationOffset += size;
    });
}

void BlobUtil::append(Blob* blob, const char* source, int offset, int length) {
    const int end = blob->length();
    checkRange(end, length, INT_MAX);
    const std::span<char> room = blob->room();
    const int next = blob->numDataBuffers();
    blob->setLength(end + length);
    source += offset;
    const int size = std::min(length, static_cast<int>(room.size()));
    if (size > 0) std::memcpy(room.data(), source, size);
    if (size < length) copyTo(*blob, next, 0, source + size, length - size);
}

void BlobUtil::append(Blob* blob, const Blob& source, int offset, int length) {
    if (length == 0) return;
    checkRange(offset, length, source.length());
    checkRange(blob->length(), length, INT_MAX);
    const int newLength = blob->length() + length;
    auto [index, start] = findBufferIndexAndOffset(source, offset);
    blob->trimLastDataBuffer();
    blob->removeUnusedBuffers();
    blob->reserveBuffers(blob->numBuffers() + source.numDataBuffers() - index);
    for (; length > 0; ++index, start = 0) {
        const int size = std::min(source.buffer(index).size() - start, length);
        blob->appendBuffer(source.buffer(index).slice(start, size));
        length -= size;
    }
    blob->setLength(newLength);
}

void BlobUtil::erase(Blob* blob, int offset, int length) {
    if (length == 0 || offset >= blob->length()) return;
    checkRange(offset, length, blob->length());
    auto [index, start] = findBufferIndexAndOffset(*blob, offset);
    if (start > 0) {  // what stays of this buffer becomes one of its own
        blob->insertBuffer(index, blob->buffer(index).slice(0, start));
        ++index;
        length += start;
    }
    int end = index;
    while (length > 0 && length >= blob->buffer(end).size()) length -= blob->buffer(end++).size();
    blob->removeBuffers(index, end - index);
    if (length > 0) blob->trimBufferStart(index, length);
}

void BlobUtil::insert(Blob* blob, int destinationOffset, const Blob& source, int sourceOffset, int length) {
    Blob result;
    append(&result, *blob, 0, destinationOffset);
    append(&result, source, sourceOffset, length);
    append(&result, *blob, destinationOffset, blob->length() - destinationOffset);
    blob->takeBuffers(&result);
}

int BlobUtil::compare(const Blob& a, const Blob& b) {
    int result = 0;
    int position = 0;
    const int common = std::min(a.length(), b.length());
    forEachPiece(a, 0, common, [&](const char* bytes, int size) {
        if (result == 0) {
            forEachPiece(b, position, size, [&](const char* others, int otherSize) {
                if (result == 0) result = std::memcmp(bytes, others, otherSize);
                bytes += otherSize;
            });
        }
        position += size;
    });
    return result ? result : a.length() - b.length();
}

char* BlobUtil::contiguousRangeOrCopy(char* destination, const Blob& blob, int position, int length, int alignment) {
    checkRange(position, length, blob.length());
    if (length == 0) return destination;
    const auto [index, offset] = findBufferIndexAndOffset(blob, position);
    char* const address = blob.buffer(index).data() + offset;
    const bool isAligned = (reinterpret_cast<uintptr_t>(address) & (alignment - 1)) == 0;
    if (isAligned && length <= blob.buffer(index).size() - offset) return address;
    copy(destination, blob, position, length);
    return destination;
}

char* BlobUtil::appendSpace(Blob* blob, int length, BlobBufferFactory* factory) {
    const int end = blob->length();
    checkRange(end, length, INT_MAX);
    int next = blob->numDataBuffers();
    if (next > 0) {
        const BlobBuffer& last = blob->buffer(next - 1);
        const int used = blob->lastDataBufferLength();
        if (length <= last.size() - used) {
            blob->setLength(end + length);
            return last.data() + used;
        }
        blob->trimLastDataBuffer();
    }
    while (next < blob->numBuffers() && blob->buffer(next).size() == 0) ++next;
    if (next == blob->numBuffers() || blob->buffer(next).size() < length) {
        BlobBuffer fresh;
        factory->allocate(&fresh);
        QORS_ASSERT_OPT(length <= fresh.size());
        next = blob->numDataBuffers();
        blob->insertBuffer(next, std::move(fresh));
    }
    blob->setLength(end + length);
    return blob->buffer(next).data();
}

std::ostream& BlobUtil::hexDump(std::ostream& stream, const Blob& blob, int offset, int length) {
    if (offset >= blob.length()) return stream;
    checkRange(offset, length, blob.length());
    std::vector<std::string_view> segments;
    forEachPiece(blob, offset, length, [&](const char* bytes, int size) { segments.emplace_back(bytes, size); });
    return qenb::Print::hexDump(stream, segments);
}

std::ostream& BlobUtil::writeBytes(std::ostream& stream, const Blob& blob) {
    forEachPiece(blob, 0, blob.length(), [&](const char* bytes, int size) { stream.write(bytes, size); });
    return stream;
}

}  // namespace Tarnwell::qenbb
