/*
 * Treats a blob's bytes, which lie in a row of buffers, as one stretch. A Cursor turns a range
 * into pieces that each lie in one buffer; copying, comparing and dumping run on those pieces. It
 * checks no bounds, so ranges from callers go through checkRange() first. The methods that share
 * bytes change the list of buffers instead, and insert() is made of three such appends.
 */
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

// Subtracts, since offset + length could overflow: offset 5 and length INT_MAX fail against end
// 10, as INT_MAX > 5.
void checkRange(int offset, int length, int end) {
    QORS_ASSERT_OPT(0 <= offset && 0 <= length && offset <= end && length <= end - offset);
}

// Walks through a blob's bytes, which the caller knows to be there.
class Cursor {
public:
    Cursor(const Blob& blob, int position) : d_blob(blob), d_offset(position) {}
    Cursor(const Blob& blob, int index, int offset) : d_blob(blob), d_index(index), d_offset(offset) {}

    // Calls piece(address, size) for each part of the next bytes that lies in one buffer.
    template <class Piece>
    void forEachPiece(int length, Piece piece) {
        // The step to the next buffer waits until a byte is needed, so a walk to the end of the
        // last buffer asks for no further one. With buffers of 4 and 4 bytes, offset 6 becomes
        // index 1, offset 2.
        while (length > 0) {
            while (d_offset >= d_blob.buffer(d_index).size()) d_offset -= d_blob.buffer(d_index++).size();
            const BlobBuffer& buffer = d_blob.buffer(d_index);
            const int size = std::min(buffer.size() - d_offset, length);
            piece(buffer.data() + d_offset, size);
            d_offset += size;
            length -= size;
        }
    }

    void write(const char* source, int length) {
        forEachPiece(length, [&](char* bytes, int size) {
            std::memcpy(bytes, source, size);
            source += size;
        });
    }

private:
    const Blob& d_blob;
    int d_index = 0;
    int d_offset;  // from the start of that buffer, and perhaps beyond its end
};

}  // namespace

Blob BlobUtil::copyOf(std::string_view bytes) {
    const BlobBuffer buffer(static_cast<int>(bytes.size()));
    bytes.copy(buffer.data(), bytes.size());
    Blob blob;
    if (!bytes.empty()) blob.appendDataBuffer(buffer);
    return blob;
}

std::string BlobUtil::bytesOf(const Blob& blob) {
    std::string bytes(blob.length(), '\0');
    copy(bytes.data(), blob, 0, blob.length());
    return bytes;
}

// Passes over empty buffers too: with sizes 4, 0 and 4, position 4 gives {2, 0}.
std::pair<int, int> BlobUtil::findBufferIndexAndOffset(const Blob& blob, int position) {
    QORS_ASSERT_OPT(0 <= position && position < blob.totalSize());
    int index = 0;
    while (position >= blob.buffer(index).size()) position -= blob.buffer(index++).size();
    return {index, position};
}

void BlobUtil::copy(char* destination, const Blob& blob, int position, int length) {
    if (length <= 0) return;
    checkRange(position, length, blob.length());
    Cursor(blob, position).forEachPiece(length, [&](const char* bytes, int size) {
        std::memcpy(destination, bytes, size);
        destination += size;
    });
}

void BlobUtil::copy(Blob* blob, int destinationOffset, const char* source, int length) {
    checkRange(destinationOffset, length, blob->totalSize());
    Cursor(*blob, destinationOffset).write(source, length);
}

void BlobUtil::copy(Blob* blob, int destinationOffset, const Blob& source, int sourceOffset, int length) {
    checkRange(sourceOffset, length, source.length());
    checkRange(destinationOffset, length, blob->totalSize());
    // Keeps its place from piece to piece, so the buffers of the two needn't match: 4 + 4 bytes
    // going into buffers of 3 and 5 are copied as 3, 1 and 4.
    Cursor destination(*blob, destinationOffset);
    Cursor(source, sourceOffset).forEachPiece(length, [&](const char* bytes, int size) {
        destination.write(bytes, size);
    });
}

void BlobUtil::append(Blob* blob, const char* source, int offset, int length) {
    const int end = blob->length();
    checkRange(end, length, INT_MAX);
    // The room and the next buffer are noted before setLength() changes what counts as data. Of 10
    // bytes with 4 of room, 4 go there and 6 into the buffers from next on.
    const std::span<char> room = blob->room();
    const int next = blob->numDataBuffers();
    blob->setLength(end + length);
    source += offset;
    const int size = std::min(length, static_cast<int>(room.size()));
    if (size > 0) std::memcpy(room.data(), source, size);
    if (size < length) Cursor(*blob, next, 0).write(source + size, length - size);
}

void BlobUtil::append(Blob* blob, const Blob& source, int offset, int length) {
    // Not just a shortcut: findBufferIndexAndOffset() can fail for an offset at the very end,
    // which insert() passes when it inserts there.
    if (length == 0) return;
    checkRange(offset, length, source.length());
    checkRange(blob->length(), length, INT_MAX);
    const int newLength = blob->length() + length;
    auto [index, start] = findBufferIndexAndOffset(source, offset);
    // What lies behind the data has to go first, or unused bytes would come between it and the
    // slices.
    blob->trimLastDataBuffer();
    blob->removeUnusedBuffers();
    int numPieces = 0;
    Cursor(source, index, start).forEachPiece(length, [&](const char*, int) { ++numPieces; });
    blob->reserveBuffers(blob->numBuffers() + numPieces);
    for (; length > 0; ++index, start = 0) {
        const int size = std::min(source.buffer(index).size() - start, length);
        if (size > 0) blob->appendBuffer(source.buffer(index).slice(start, size));
        length -= size;
    }
    blob->setLength(newLength);
}

void BlobUtil::erase(Blob* blob, int offset, int length) {
    if (length == 0 || offset >= blob->length()) return;
    checkRange(offset, length, blob->length());
    // With three buffers of 4 bytes, erasing 7 from offset 2 puts a slice of 2 in front and raises
    // length to 9, as the whole first buffer must go now. Two buffers are removed for 8 of these
    // and the last loses 1 byte at its start, so 2 + 3 bytes stay.
    auto [index, start] = findBufferIndexAndOffset(*blob, offset);
    if (start > 0) {  // what stays of this buffer becomes one of its own
        blob->insertBuffer(index, blob->buffer(index).slice(0, start));
        ++index;
        length += start;
    }
    // Length is tested first, because end may be one past the last buffer once it reaches 0.
    int end = index;
    while (length > 0 && length >= blob->buffer(end).size()) length -= blob->buffer(end++).size();
    blob->removeBuffers(index, end - index);
    if (length > 0) blob->trimBufferStart(index, length);
}

void BlobUtil::insert(Blob* blob, int destinationOffset, const Blob& source, int sourceOffset, int length) {
    // The blob stays as it is until takeBuffers(), so it may be its own source.
    Blob result;
    append(&result, *blob, 0, destinationOffset);
    append(&result, source, sourceOffset, length);
    append(&result, *blob, destinationOffset, blob->length() - destinationOffset);
    blob->takeBuffers(&result);
}

int BlobUtil::compare(const Blob& a, const Blob& b) {
    int result = 0;
    // Advances in step with the walk through a, whose pieces are split again where the buffers of
    // b end.
    Cursor other(b, 0);
    Cursor(a, 0).forEachPiece(std::min(a.length(), b.length()), [&](const char* bytes, int size) {
        other.forEachPiece(size, [&](const char* others, int otherSize) {
            if (result == 0) result = std::memcmp(bytes, others, otherSize);
            bytes += otherSize;
        });
    });
    return result ? result : a.length() - b.length();
}

char* BlobUtil::contiguousRangeOrCopy(char* destination, const Blob& blob, int position, int length, int alignment) {
    checkRange(position, length, blob.length());
    if (length == 0) return destination;
    const auto [index, offset] = findBufferIndexAndOffset(blob, position);
    char* const address = blob.buffer(index).data() + offset;
    // The alignment must be a power of two: 8 gives the mask 7, and an address that ends in 0x14
    // leaves 4, so the range is copied.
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
        // Gives up the free end so that the next buffer follows the data directly: with 90 of 100
        // bytes used, a request for 20 cuts this buffer to 90.
        blob->trimLastDataBuffer();
    }
    while (next < blob->numBuffers() && blob->buffer(next).size() == 0) ++next;
    // An unused buffer that is too small stays in the blob, behind the fresh one.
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
    Cursor(blob, offset).forEachPiece(length, [&](const char* bytes, int size) { segments.emplace_back(bytes, size); });
    return qenb::Print::hexDump(stream, segments);
}

std::ostream& BlobUtil::writeBytes(std::ostream& stream, const Blob& blob) {
    Cursor(blob, 0).forEachPiece(blob.length(), [&](const char* bytes, int size) { stream.write(bytes, size); });
    return stream;
}

}  // namespace Tarnwell::qenbb
