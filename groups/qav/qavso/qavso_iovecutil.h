// Vectors of buffers, laid out as the system's iovec, and how bytes get between them, memory and blobs.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <numeric>
#include <span>

namespace Tarnwell::qenbb {
class Blob;
class BlobBufferFactory;
}  // namespace Tarnwell::qenbb

namespace Tarnwell::qavso {

struct MutableBuffer {
    void* data = nullptr;
    size_t length = 0;
};

struct ConstBuffer {
    const void* data = nullptr;
    size_t length = 0;

    ConstBuffer() = default;
    ConstBuffer(const void* address, size_t size) : data(address), length(size) {}
    ConstBuffer(const MutableBuffer& buffer) : data(buffer.data), length(buffer.length) {}
};

static_assert(sizeof(MutableBuffer) == sizeof(iovec) && sizeof(ConstBuffer) == sizeof(iovec));
static_assert(offsetof(MutableBuffer, length) == offsetof(iovec, iov_len));
static_assert(offsetof(ConstBuffer, length) == offsetof(iovec, iov_len));

struct IoVecUtil {
    template <class Buffer>
    static size_t length(const Buffer* buffers, int count) {
        return std::accumulate(buffers, buffers + count, size_t{0},
                               [](size_t total, const Buffer& buffer) { return total + buffer.length; });
    }

    // Where the byte of this offset lies. Beyond the end: index is the count, and offset stays as it is.
    static void pivot(int* index, size_t* offset, const ConstBuffer* buffers, int count, size_t byteOffset);

    // As many bytes as both sides have. Return their number.
    static size_t gather(void* destination, size_t maxLength, const ConstBuffer* buffers, int count);
    static size_t scatter(const MutableBuffer* buffers, int count, const void* source, size_t length);

    // Copy the bytes from the offset on: behind the blob's data, or into a new blob.
    static void appendToBlob(qenbb::Blob* blob, const ConstBuffer* buffers, int count, size_t byteOffset = 0);
    static qenbb::Blob blob(const ConstBuffer* buffers, int count, size_t byteOffset,
                            qenbb::BlobBufferFactory* factory);

    // Points the buffers at the blob's data, as far as they reach. Returns the number of those that it has set.
    static int loadFromBlob(std::span<ConstBuffer> buffers, const qenbb::Blob& blob);
};

}  // namespace Tarnwell::qavso
