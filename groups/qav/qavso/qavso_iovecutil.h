// Vectors of buffers, laid out as the system's iovec, and copying between them and one piece of memory.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <numeric>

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
};

}  // namespace Tarnwell::qavso
