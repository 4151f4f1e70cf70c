#include "qavmt_writequeue.h"

#include <algorithm>

#include "qenbb_pooledblobbufferfactory.h"

namespace Tarnwell::qavmt {
namespace {

// From a pool: the heap gives its pages back whenever a queue has drained, and new ones cost more than the copies.
qenbb::BlobBufferFactory& copyBuffers() {
    static auto& factory = *new qenbb::PooledBlobBufferFactory(16 * 1024);
    return factory;
}

}  // namespace

void WriteQueue::append(const FramedBlob& message) {
    const size_t numSlices = d_slices.size();
    const int lastLength = numSlices > 0 ? d_slices.back().length : 0;
    try {
        appendParts(message);
    } catch (...) {
        d_slices.erase(d_slices.begin() + numSlices, d_slices.end());
        if (numSlices > 0) {
            d_slices.back().length = lastLength;
        } else {
            d_numCopied = 0;
        }
        throw;
    }
    fetchRoom(message.length());
}

void WriteQueue::appendParts(const FramedBlob& message) {
    const qenbb::Blob& payload = message.payload;
    copy(message.header);
    for (int index = 0, numLeft = payload.length(); numLeft > 0; ++index) {
        const qenbb::BlobBuffer& buffer = payload.buffer(index);
        const int length = std::min(buffer.size(), numLeft);
        if (payload.length() <= MAX_COPIED_LENGTH) {
            copy({buffer.data(), static_cast<size_t>(length)});
        } else if (length > 0) {
            d_slices.push_back({buffer.buffer(), buffer.data(), length});
        }
        numLeft -= length;
    }
    copy(message.trailer);
}

// The bytes behind were last read on another core, as a rule. A store waits long for them, and the next change of a
// mutex or a count for all stores. So this asks early for as many as the next message may need.
void WriteQueue::fetchRoom(int length) {
    constexpr int LINE_LENGTH = 64;  // the first line is here already
    const int end = std::min(d_copies.size(), d_numCopied + std::min(length, MAX_COPIED_LENGTH) + LINE_LENGTH);
    for (int i = d_numCopied + LINE_LENGTH; i < end; i += LINE_LENGTH) {
        asm volatile("prefetchw %0" : : "m"(d_copies.data()[i]));  // GCC's own asks only for reading
    }
}

void WriteQueue::copy(std::string_view bytes) {
    while (!bytes.empty()) {
        if (d_numCopied == d_copies.size()) {
            copyBuffers().allocate(&d_copies);
            d_numCopied = 0;
        }
        char* const place = d_copies.data() + d_numCopied;
        const int length = static_cast<int>(bytes.copy(place, d_copies.size() - d_numCopied));
        if (d_numCopied > 0 && d_slices.back().data + d_slices.back().length == place) {
            d_slices.back().length += length;
        } else {
            d_slices.push_back({d_copies.buffer(), place, length});
        }
        d_numCopied += length;
        bytes.remove_prefix(length);
    }
}

int WriteQueue::gather(std::span<qavso::ConstBuffer> buffers) const {
    const size_t count = std::min(d_slices.size() - d_first, buffers.size());
    for (size_t i = 0; i < count; ++i) {
        const Slice& slice = d_slices[d_first + i];
        buffers[i] = {slice.data, static_cast<size_t>(slice.length)};
    }
    return static_cast<int>(count);
}

void WriteQueue::consume(int length) {
    while (length > 0) {
        Slice& slice = d_slices[d_first];
        const int part = std::min(length, slice.length);
        slice.data += part;
        slice.length -= part;
        length -= part;
        if (slice.length == 0) d_slices[d_first++].owner.reset();
    }
    if (!isEmpty()) return;
    d_slices.clear();
    d_first = 0;
    d_numCopied = 0;
}

}  // namespace Tarnwell::qavmt
