#include "qavso_iovecutil.h"

#include <algorithm>
#include <cstring>

#include "qenbb_blobutil.h"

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

void IoVecUtil::appendToBlob(qenbb::Blob* blob, const ConstBuffer* buffers, int count, size_t byteOffset) {
    int index = 0;
    size_t offset = 0;
    for (pivot(&index, &offset, buffers, count, byteOffset); index < count; ++index, offset = 0) {
        qenbb::BlobUtil::append(blob, static_cast<const char*>(buffers[index].data) + offset, 0,
                                static_cast<int>(buffers[index].length - offset));
    }
}

qenbb::Blob IoVecUtil::blob(const ConstBuffer* buffers, int count, size_t byteOffset,
                            qenbb::BlobBufferFactory* factory) {
    qenbb::Blob result(factory);
    appendToBlob(&result, buffers, count, byteOffset);
    return result;
}

int IoVecUtil::loadFromBlob(std::span<ConstBuffer> buffers, const qenbb::Blob& blob) {
    size_t count = 0;
    for (int index = 0, numLeft = blob.length(); numLeft > 0 && count < buffers.size(); ++index) {
        const int length = std::min(blob.buffer(index).size(), numLeft);
        if (length > 0) buffers[count++] = {blob.buffer(index).data(), static_cast<size_t>(length)};
        numLeft -= length;
    }
    return static_cast<int>(count);
}

}  // namespace Tarnwell::qavso
