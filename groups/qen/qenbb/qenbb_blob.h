// A byte sequence in a list of separately allocated buffers, which several blobs can share. Payloads travel through all
// layers in blobs: copying one, or appending a range of it to another, moves no bytes.
#pragma once

#include <climits>
#include <iosfwd>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "qorma_allocator.h"
#include "qors_assert.h"

namespace Tarnwell::qenbb {

// A counted block of bytes, or a slice of one.
class BlobBuffer {
public:
    BlobBuffer() = default;
    // A fresh one: bytes and count in one block of the allocator (null: the default one), which must outlive it.
    explicit BlobBuffer(int size, qorma::Allocator* allocator = nullptr) { reset(size, allocator); }
    BlobBuffer(std::shared_ptr<char> buffer, int size) { reset(std::move(buffer), size); }

    void reset() { reset(nullptr, 0); }
    void reset(int size, qorma::Allocator* allocator);
    void reset(std::shared_ptr<char> buffer, int size) {
        QORS_ASSERT(0 <= size);
        d_buffer = std::move(buffer);
        d_size = size;
    }
    void swap(BlobBuffer& other) { std::swap(*this, other); }

    char* data() const { return d_buffer.get(); }
    int size() const { return d_size; }
    const std::shared_ptr<char>& buffer() const { return d_buffer; }

    // Shares the bytes from the offset on.
    BlobBuffer slice(int offset, int size) const { return {{d_buffer, data() + offset}, size}; }

    // Keeps only these bytes.
    void trim(int offset, int size) {
        char* const start = data() + offset;
        d_buffer = std::shared_ptr<char>(std::move(d_buffer), start);
        d_size = size;
    }

    std::ostream& print(std::ostream& stream, int level = 0, int spacesPerLevel = 4) const;  // all bytes, as a dump

    // The same bytes, not equal ones.
    bool operator==(const BlobBuffer& other) const { return data() == other.data() && d_size == other.d_size; }

private:
    std::shared_ptr<char> d_buffer;
    int d_size = 0;
};

std::ostream& operator<<(std::ostream& stream, const BlobBuffer& buffer);

// Where a blob takes new buffers from. May be used by many threads at once.
class BlobBufferFactory {
public:
    virtual ~BlobBufferFactory() = default;

    // Loads a fresh buffer, which is never empty.
    virtual void allocate(BlobBuffer* buffer) = 0;
};

// The data fill the buffers from the first one on; what lies behind them is capacity. One thread at a time may use a
// blob, but blobs that share buffers may live on different threads while nobody writes the shared bytes.
//
// A copy shares the capacity too: afterwards only one of the two may append. The other first calls
// trimLastDataBuffer() and removeUnusedBuffers().
class Blob {
public:
    // The factory is not owned. Without one a blob can't grow by itself: trying to is a failed assertion.
    Blob() : Blob(nullptr) {}
    explicit Blob(BlobBufferFactory* factory);
    Blob(const BlobBuffer* buffers, int numBuffers, BlobBufferFactory* factory = nullptr);  // all of them capacity
    Blob(const Blob& other) : Blob(other, nullptr) {}
    Blob(const Blob& other, BlobBufferFactory* factory);
    Blob(Blob&& other) noexcept;

    Blob& operator=(const Blob& other);      // keeps its own factory
    Blob& operator=(Blob&& other) noexcept;  // takes the other's factory too, unlike takeBuffers()

    int length() const { return d_dataLength; }
    int totalSize() const { return d_totalSize; }
    int numBuffers() const { return static_cast<int>(d_buffers.size()); }
    int numDataBuffers() const { return d_dataLength > 0 ? d_dataIndex + 1 : 0; }
    int lastDataBufferLength() const { return d_dataLength - d_bytesBefore; }
    const BlobBuffer& buffer(int index) const { return d_buffers[index]; }
    // What the last buffer with data has left behind them.
    std::span<char> room() const {
        if (d_dataLength == 0) return {};
        const BlobBuffer& last = d_buffers[d_dataIndex];
        return {last.data() + lastDataBufferLength(), last.data() + last.size()};
    }
    BlobBufferFactory* factory() const { return d_factory; }

    // Takes buffers from the factory as needed, and removes none.
    void setLength(int length) {
        if (d_bytesBefore < length && !d_buffers.empty() && length - d_bytesBefore <= d_buffers[d_dataIndex].size()) {
            d_dataLength = length;
        } else {
            changeBuffer(length);
        }
    }

    // As capacity.
    void appendBuffer(BlobBuffer buffer) {
        const int size = buffer.size();
        checkRoomFor(size);
        d_buffers.push_back(std::move(buffer));
        d_totalSize += size;
    }
    void appendDataBuffer(BlobBuffer buffer);   // as data, right behind the data; cuts off their last buffer's rest
    void prependDataBuffer(BlobBuffer buffer);  // as data, before all others
    void insertBuffer(int index, BlobBuffer buffer);  // as data where data follow, else as capacity

    void removeBuffer(int index) { removeBuffers(index, 1); }  // with the data in it
    void removeBuffers(int index, int count);
    void removeUnusedBuffers();  // those behind the data
    void removeAll();
    void trimLastDataBuffer();                      // cuts off the unused rest of the last buffer with data
    void trimBufferStart(int index, int numBytes);  // cuts off data

    // Exchanges the bytes and leaves both sizes as they are: for buffers of the same size.
    void swapBufferStorage(int index, BlobBuffer* buffer);
    void reserveBuffers(int numBuffers);

    void takeBuffers(Blob* source);            // replaces this blob's buffers by all of the source's
    void takeDataBuffers(Blob* source);        // replaces them by the source's data, if it has any
    void appendDataBuffersFrom(Blob* source);  // moves the source's data behind this blob's
    void swap(Blob& other) noexcept;           // the factories too

    // The same buffers, filled alike; not equal bytes.
    bool operator==(const Blob& other) const;

private:
    void changeBuffer(int length);  // sets the length where the data end in another buffer
    void placeEnd(int length);
    void checkRoomFor(int size) const { QORS_ASSERT_OPT(size <= INT_MAX - d_totalSize); }

    std::vector<BlobBuffer> d_buffers;
    int d_totalSize = 0;           // of all buffers
    int d_dataLength = 0;          // at most the total size
    int d_dataIndex = 0;           // the buffer with the last data byte; 0 without data
    int d_bytesBefore = 0;         // in the buffers before that one
    BlobBufferFactory* d_factory;  // never null
};

}  // namespace Tarnwell::qenbb
