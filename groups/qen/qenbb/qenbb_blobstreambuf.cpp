/*
 * Lets standard streams read and write a blob by showing them one of its buffers at a time as the
 * get or put area. The position in the blob is the length of the buffers before that one plus the
 * offset in the area. When an area is used up, underflow() or overflow() computes this position
 * and moves the area to the buffer that holds it. Written bytes enter the blob's length later,
 * mainly through sync().
 */
#include "qenbb_blobstreambuf.h"

#include <algorithm>
#include <climits>

#include "qensb_seek.h"

namespace Tarnwell::qenbb {
namespace {

// Goes from one buffer to the one that holds the position, at most to the last of numBuffers.
void moveToBuffer(const Blob& blob, int numBuffers, int position, int* index, int* previousLength) {
    while (position < *previousLength) *previousLength -= blob.buffer(--*index).size();
    // A position on a border belongs to the next buffer, and empty buffers are passed over. The
    // last buffer is not left, so position 20 in two buffers of ten is offset 10 of buffer 1.
    while (*index + 1 < numBuffers && position - *previousLength >= blob.buffer(*index).size()) {
        *previousLength += blob.buffer((*index)++).size();
    }
}

}  // namespace

void InBlobStreamBuf::setGetPosition(int position) {
    if (d_blob->length() == 0) return setg(nullptr, nullptr, nullptr);
    moveToBuffer(*d_blob, d_blob->numDataBuffers(), position, &d_bufferIndex, &d_previousLength);
    const BlobBuffer& buffer = d_blob->buffer(d_bufferIndex);
    char* const start = buffer.data();
    // Ends the area with the data: of 15 bytes in buffers of ten, the second area shows five.
    setg(start, start + (position - d_previousLength),
         start + std::min(buffer.size(), d_blob->length() - d_previousLength));
}

std::streambuf::pos_type InBlobStreamBuf::seekoff(off_type offset, std::ios::seekdir direction,
                                                  std::ios::openmode which) {
    if (which != std::ios::in) return -1;
    const off_type target = qensb::seekTarget(offset, direction, getPosition(), d_blob->length());
    if (target >= 0) setGetPosition(static_cast<int>(target));
    return target;
}

std::streambuf::pos_type InBlobStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

// Looks at the length again on each call, so data appended after an earlier end of file are found.
std::streambuf::int_type InBlobStreamBuf::underflow() {
    const int position = getPosition();
    if (position >= d_blob->length()) return traits_type::eof();
    setGetPosition(position);
    return traits_type::to_int_type(*gptr());
}

// Steps back first, because the previous byte may lie in another buffer, and returns to the old
// position if it differs from the character.
std::streambuf::int_type InBlobStreamBuf::pbackfail(int_type character) {
    const int position = getPosition();
    if (position == 0) return traits_type::eof();
    setGetPosition(position - 1);
    const int_type previous = traits_type::to_int_type(*gptr());
    if (character == previous || character == traits_type::eof()) return traits_type::not_eof(character);
    setGetPosition(position);
    return traits_type::eof();
}

void OutBlobStreamBuf::setPutPosition(int position) {
    if (d_blob->numBuffers() == 0) return setp(nullptr, nullptr);
    moveToBuffer(*d_blob, d_blob->numBuffers(), position, &d_bufferIndex, &d_previousLength);
    const BlobBuffer& buffer = d_blob->buffer(d_bufferIndex);
    // Covers capacity too, so writing goes on without a call until the buffer is full.
    setp(buffer.data(), buffer.data() + buffer.size());
    pbump(position - d_previousLength);
}

std::streambuf::pos_type OutBlobStreamBuf::seekoff(off_type offset, std::ios::seekdir direction,
                                                   std::ios::openmode which) {
    if (which != std::ios::out) return -1;
    // A seek from the end, and the check of the target, need a length that includes what was just
    // written.
    sync();
    const off_type target = qensb::seekTarget(offset, direction, putPosition(), d_blob->length());
    if (target >= 0) setPutPosition(static_cast<int>(target));
    return target;
}

std::streambuf::pos_type OutBlobStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

int OutBlobStreamBuf::sync() {
    // Only lengthens: after a seek back, the data behind the position stay.
    if (d_blob->length() < putPosition()) d_blob->setLength(putPosition());
    return 0;
}

std::streambuf::int_type OutBlobStreamBuf::overflow(int_type character) {
    if (character == traits_type::eof()) return traits_type::not_eof(character);
    if (pptr() == epptr()) {
        const int position = putPosition();
        if (position == INT_MAX) return traits_type::eof();
        // A new buffer is needed only behind the last one. The length then covers just its first
        // byte, until the next sync.
        if (position >= d_blob->totalSize()) d_blob->setLength(position + 1);
        setPutPosition(position);
    }
    *pptr() = traits_type::to_char_type(character);
    pbump(1);
    return character;
}

}  // namespace Tarnwell::qenbb
