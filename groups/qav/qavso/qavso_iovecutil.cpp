#include "qavso_iovecutil.h"

#include <algorithm>
#include <cstring>

namespace Tarnwell::qavso {

void IoVecUtil::pivot(int* index, size_t* offset, const ConstBuffer* buffers, int count, size_t byteOffset) {
    for (*index = 0; *index < count; ++*index) {
        if (byteOffset < buffers[*index].length) {
            *offset = byteOffset;
            return;
        }
        byteOffset -= buffers[*index].length;
    }
}

size_t IoVecUtil::gather(void* destination, size_t maxLength, const ConstBuffer* buffers, int count) {
    size_t copied = 0;
    for (int i = 0; i < count && copied < maxLength; ++i) {
        const size_t part = std::min(buffers[i].length, maxLength - copied);
        if (part) std::memcpy(static_cast<char*>(destination) + copied, buffers[i].data, part);
        copied += part;
    }
    return copied;
}

size_t IoVecUtil::scatter(const MutableBuffer* buffers, int count, const void* source, size_t length) {
    size_t copied = 0;
    for (int i = 0; i < count && copied < length; ++i) {
        const size_t part = std::min(buffers[i].length, length - copied);
        if (part) std::memcpy(buffers[i].data, static_cast<const char*>(source) + copied, part);
        copied += part;
    }
    return copied;
}

}  // namespace Tarnwell::qavso
