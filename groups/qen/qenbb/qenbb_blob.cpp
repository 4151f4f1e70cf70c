/*
 * Keeps a list of shared byte buffers and the place where the data in them end. Data fill the
 * buffers from the first one on, and buffers behind the data's last one are spare capacity.
 * d_totalSize sums up all buffers, d_dataIndex names the data's last buffer and d_bytesBefore sums
 * up those before it. Each change to the list must keep these in step, mostly through placeEnd.
 * Three buffers of 4 bytes with 6 bytes of data have the total 12, index 1 and 4 bytes before.
 */
#include "qenbb_blob.h"

#include <algorithm>
#include <climits>
#include <ostream>
#include <tuple>

#include "qenb_print.h"
#include "qorma_stdallocator.h"
#include "qors_assert.h"

namespace Tarnwell::qenbb {
namespace {

// Takes the place of a null factory, so d_factory can be called without a test. A blob without a
// factory can still hold buffers that it is given; only growing fails.
class InvalidBlobBufferFactory : public BlobBufferFactory {
public:
    void allocate(BlobBuffer*) override { QORS_ASSERT_OPT(!"Invalid Blob Buffer Factory Used!"); }

    static BlobBufferFactory* singleton() {
        static auto* const factory = new InvalidBlobBufferFactory;  // library threads may need it until the very end
        return factory;
    }
};

BlobBufferFactory* orInvalid(BlobBufferFactory* factory) {
    return factory ? factory : InvalidBlobBufferFactory::singleton();
}

}  // namespace

void BlobBuffer::reset(int size, qorma::Allocator* allocator) {
    QORS_ASSERT_OPT(0 <= size);
    // The bytes are left uninitialised and must be written before they are read.
    auto bytes = std::allocate_shared_for_overwrite<char[]>(qorma::StdAllocator<char>(allocator), size);
    char* const data = bytes.get();
    // The new pointer shares ownership of the array. data was fetched before, as the move leaves
    // bytes null.
    reset({std::move(bytes), data}, size);
}

std::ostream& BlobBuffer::print(std::ostream& stream, int, int) const {
    return qenb::Print::hexDump(stream, {data(), static_cast<size_t>(d_size)}).flush();
}

std::ostream& operator<<(std::ostream& stream, const BlobBuffer& buffer) { return buffer.print(stream, 0, -1); }

Blob::Blob(BlobBufferFactory* factory) : d_factory(orInvalid(factory)) {}

Blob::Blob(const BlobBuffer* buffers, int numBuffers, BlobBufferFactory* factory) : Blob(factory) {
    reserveBuffers(numBuffers);
    for (int i = 0; i < numBuffers; ++i) appendBuffer(buffers[i]);
}

Blob::Blob(const Blob& other, BlobBufferFactory* factory) : Blob(factory) { *this = other; }

Blob::Blob(Blob&& other) noexcept : d_factory(other.d_factory) { takeBuffers(&other); }

// Keeps this blob's own factory, whereas move assignment takes over the other's.
Blob& Blob::operator=(const Blob& other) {
    d_buffers = other.d_buffers;
    d_totalSize = other.d_totalSize;
    d_dataLength = other.d_dataLength;
    d_dataIndex = other.d_dataIndex;
    d_bytesBefore = other.d_bytesBefore;
    return *this;
}

Blob& Blob::operator=(Blob&& other) noexcept {
    d_factory = other.d_factory;
    takeBuffers(&other);
    return *this;
}

// Grows by whole buffers and never gives any back: from empty, length 10 with buffers of 4 takes
// three and leaves 2 bytes spare. The loop relies on the factory to set a size above 0.
void Blob::changeBuffer(int length) {
    QORS_ASSERT_OPT(0 <= length);
    while (d_totalSize < length) {
        if (d_buffers.capacity() == 0) d_buffers.reserve(4);
        BlobBuffer& buffer = d_buffers.emplace_back();  // loaded in place, which saves a good part of the time
        try {
            d_factory->allocate(&buffer);
            checkRoomFor(buffer.size());
        } catch (...) {
            // This buffer isn't in d_totalSize yet, so dropping it brings list and total back in
            // step. Buffers from earlier rounds stay as capacity.
            d_buffers.pop_back();
            throw;
        }
        d_totalSize += buffer.size();
    }
    placeEnd(length);
}

// Data that end at the border of two buffers end in the earlier one.
void Blob::placeEnd(int length) {
    // The length must lie between 0 and d_totalSize, or the search would leave the list. It starts
    // at the present end, so small changes take few steps.
    d_dataLength = length;
    if (length == 0) {
        // The first loop below would step before the first buffer, since 0 <= 0 holds there.
        d_dataIndex = 0;
        d_bytesBefore = 0;
        return;
    }
    while (length <= d_bytesBefore) d_bytesBefore -= d_buffers[--d_dataIndex].size();
    while (length - d_bytesBefore > d_buffers[d_dataIndex].size()) d_bytesBefore += d_buffers[d_dataIndex++].size();
}

void Blob::appendDataBuffer(BlobBuffer buffer) {
    const int size = buffer.size();
    // Data can't have gaps, so the unused rest of the last buffer goes first. With 6 bytes in
    // buffers of 4 and 4, the second shrinks to 2, and 3 more bytes make 9.
    trimLastDataBuffer();
    insertBuffer(numDataBuffers(), std::move(buffer));
    placeEnd(d_dataLength + size);
}

void Blob::prependDataBuffer(BlobBuffer buffer) {
    const int size = buffer.size();
    insertBuffer(0, std::move(buffer));
    // With data present, insertBuffer has already counted the new buffer as data; otherwise it
    // came in as capacity.
    if (d_dataLength == 0) placeEnd(size);
}

void Blob::insertBuffer(int index, BlobBuffer buffer) {
    const int size = buffer.size();
    // Check and insertion come before any number changes, so an exception from either leaves the
    // numbers as they were.
    checkRoomFor(size);
    d_buffers.insert(d_buffers.begin() + index, std::move(buffer));
    d_totalSize += size;
    // In front of the data's end, the whole buffer becomes data and the last data buffer moves up
    // by one.
    if (index < numDataBuffers()) {
        d_dataLength += size;
        d_bytesBefore += size;
        ++d_dataIndex;
    }
}

void Blob::removeBuffers(int index, int count) {
    if (count == 0) return;
    int size = 0;
    int sizeBeforeEnd = 0;  // of those that lie before the data's last buffer
    for (int i = index; i < index + count; ++i) {
        size += d_buffers[i].size();
        if (i < d_dataIndex) sizeBeforeEnd += d_buffers[i].size();
    }
    const bool containsEnd = index <= d_dataIndex && d_dataIndex < index + count;
    d_buffers.erase(d_buffers.begin() + index, d_buffers.begin() + index + count);
    d_totalSize -= size;
    d_bytesBefore -= sizeBeforeEnd;
    if (containsEnd) {
        // The data now end with what is left before index. Of three buffers of 4 with 10 bytes,
        // removing the last gives length 8, and placeEnd steps back to index 1.
        d_dataIndex = index;
        placeEnd(d_bytesBefore);
    } else if (index < d_dataIndex) {
        // All removed buffers lay before the end and were full of data.
        d_dataIndex -= count;
        d_dataLength -= sizeBeforeEnd;
    }
}

void Blob::removeUnusedBuffers() {
    d_buffers.resize(numDataBuffers());
    // The last data buffer keeps its full size, so the total may exceed the data's length.
    d_totalSize = d_buffers.empty() ? 0 : d_bytesBefore + d_buffers.back().size();
}

void Blob::removeAll() {
    d_buffers.clear();
    d_totalSize = 0;
    placeEnd(0);
}

void Blob::trimLastDataBuffer() {
    if (d_dataLength == 0) return;
    BlobBuffer& last = d_buffers[d_dataIndex];
    const int unused = last.size() - lastDataBufferLength();
    if (unused == 0) return;
    last.trim(0, last.size() - unused);
    d_totalSize -= unused;
}

void Blob::trimBufferStart(int index, int numBytes) {
    BlobBuffer& buffer = d_buffers[index];
    buffer.trim(numBytes, buffer.size() - numBytes);
    d_totalSize -= numBytes;
    // placeEnd starts from d_bytesBefore, which must match the shorter buffer by then.
    if (index < d_dataIndex) d_bytesBefore -= numBytes;
    placeEnd(d_dataLength - numBytes);
}

// Only the storage changes sides. Each side keeps its size, so the totals hold, but each storage
// must be large enough for the other's size.
void Blob::swapBufferStorage(int index, BlobBuffer* buffer) {
    const BlobBuffer own = d_buffers[index];
    d_buffers[index].reset(buffer->buffer(), own.size());
    buffer->reset(own.buffer(), buffer->size());
}

void Blob::reserveBuffers(int numBuffers) {
    const size_t count = numBuffers;
    // Doubling keeps many small appends from copying the list each time: 9 wanted with room for 8
    // asks for 16.
    if (count > d_buffers.capacity()) d_buffers.reserve(std::max(count, 2 * d_buffers.capacity()));
}

void Blob::takeBuffers(Blob* source) {
    if (source == this) return;
    // A moved-from int keeps its value, so exchange sets the source's numbers to 0 along with its
    // list. The factories stay as they are.
    d_buffers = std::exchange(source->d_buffers, {});
    d_totalSize = std::exchange(source->d_totalSize, 0);
    d_dataLength = std::exchange(source->d_dataLength, 0);
    d_dataIndex = std::exchange(source->d_dataIndex, 0);
    d_bytesBefore = std::exchange(source->d_bytesBefore, 0);
}

void Blob::takeDataBuffers(Blob* source) {
    QORS_ASSERT(source != this);
    if (source->d_dataLength == 0) return placeEnd(0);
    // Holds the source's spare buffers while the rest of its list moves here, then gives them
    // back. This blob's former buffers are dropped.
    Blob capacity;
    for (int i = source->numDataBuffers(); i < source->numBuffers(); ++i) capacity.appendBuffer(source->d_buffers[i]);
    source->removeUnusedBuffers();
    takeBuffers(source);
    source->takeBuffers(&capacity);
}

void Blob::appendDataBuffersFrom(Blob* source) {
    QORS_ASSERT(source != this);
    reserveBuffers(numBuffers() + source->numDataBuffers());
    const int length = source->d_dataLength;
    const int numMoved = source->numDataBuffers();
    trimLastDataBuffer();
    int index = numDataBuffers();
    // Buffers come in behind the data as capacity until placeEnd counts them. They are copied, and
    // the source loses its own only at the end, so an exception in this loop leaves it whole.
    for (int i = 0; i < numMoved; ++i) insertBuffer(index++, source->d_buffers[i]);
    placeEnd(d_dataLength + length);
    source->removeBuffers(0, numMoved);
}

// Works through the move operations, so the factories change sides too.
void Blob::swap(Blob& other) noexcept { std::swap(*this, other); }

// Compares the numbers before the buffers and leaves the factories out. The division counts: 8
// bytes in one buffer don't equal the same bytes in two of 4.
bool Blob::operator==(const Blob& other) const {
    const auto parts = [](const Blob& blob) {
        return std::tie(blob.d_totalSize, blob.d_dataLength, blob.d_dataIndex, blob.d_bytesBefore, blob.d_buffers);
    };
    return parts(*this) == parts(other);
}

}  // namespace Tarnwell::qenbb
