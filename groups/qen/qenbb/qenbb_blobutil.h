// Operations on blobs across the borders of their buffers. A range that doesn't lie within the blob is a failed
// assertion in every build: whoever takes lengths from a packet checks them first.
#pragma once

#include <iosfwd>
#include <string>
#include <string_view>
#include <utility>

#include "qenbb_blob.h"

namespace Tarnwell::qenbb {

struct BlobUtil {
    // With the bytes in a buffer of their own, which comes from no factory.
    static Blob copyOf(std::string_view bytes);
    static std::string bytesOf(const Blob& blob);  // the way back

    // The buffer that holds the byte at this position, which may lie in the capacity, and the byte's offset in it.
    static std::pair<int, int> findBufferIndexAndOffset(const Blob& blob, int position);

    // Out of the data. Nothing for a length of 0 or less.
    static void copy(char* destination, const Blob& blob, int position, int length);

    // Over the blob's bytes, also in its capacity. Its length stays.
    static void copy(Blob* blob, int destinationOffset, const char* source, int length);
    static void copy(Blob* blob, int destinationOffset, const Blob& source, int sourceOffset, int length);

    // Copies the bytes from source + offset on behind the data.
    static void append(Blob* blob, const char* source, int offset, int length);

    // Shares the source's bytes, which follow the data directly: the blob's capacity is dropped.
    static void append(Blob* blob, const Blob& source, int offset, int length);

    // Moves no bytes.
    static void erase(Blob* blob, int offset, int length);
    static void insert(Blob* blob, int destinationOffset, const Blob& source, int sourceOffset, int length);

    // The order of the data as by memcmp; of two that begin alike the shorter one is less.
    static int compare(const Blob& a, const Blob& b);

    // The address of the range within the blob where it lies in one buffer and is aligned; else that of its copy in the
    // destination.
    static char* contiguousRangeOrCopy(char* destination, const Blob& blob, int position, int length, int alignment);

    // Lengthens the data by bytes that lie side by side, and returns their address. Where no buffer of the blob has the
    // room, one of the factory's must.
    static char* appendSpace(Blob* blob, int length, BlobBufferFactory* factory);

    // Of the data in this range; nothing for an offset behind them.
    static std::ostream& hexDump(std::ostream& stream, const Blob& blob, int offset, int length);
    static std::ostream& writeBytes(std::ostream& stream, const Blob& blob);
};

}  // namespace Tarnwell::qenbb
