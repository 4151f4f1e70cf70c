/*
 * Reads and writes a buffer chain as a stream, with separate positions for the two. The get area
 * and the put area each cover at most one buffer, and d_getAreaStart and d_putAreaStart say where
 * in the chain they begin. Characters go into the put area without a call to the chain, so its
 * length can lag behind what was written. sync() makes up for that, and it must run before
 * anything that relies on the length, such as a seek or a refill of the get area.
 */
#include "qimsb_pooledbufferchainstreambuf.h"

#include <algorithm>
#include <climits>

#include "qensb_seek.h"

namespace Tarnwell::qimsb {

namespace {

std::shared_ptr<qimma::PooledBufferChain> withoutOwner(qimma::PooledBufferChain* chain) {
    // A shared pointer with an empty owner points to the chain but never deletes it, so the caller
    // must keep the chain alive.
    return {std::shared_ptr<void>(), chain};
}

}  // namespace

PooledBufferChainStreamBuf::PooledBufferChainStreamBuf(std::shared_ptr<qimma::PooledBufferChain> chain)
    : d_chain(std::move(chain)) {
    reset();
}

PooledBufferChainStreamBuf::PooledBufferChainStreamBuf(qimma::PooledBufferChain* chain)
    : PooledBufferChainStreamBuf(withoutOwner(chain)) {}

void PooledBufferChainStreamBuf::reset(qimma::PooledBufferChain* chain) {
    // Must come before the switch, or the former chain would miss the bytes last written to it.
    sync();
    if (chain) d_chain = withoutOwner(chain);
    setGetPosition(0);
    setPutPosition(d_chain->length());
}

// The position must not lie behind the data. An empty area then occurs just at a buffer's start,
// with offset 0, so d_getAreaStart alone still holds the position.
void PooledBufferChainStreamBuf::setGetPosition(int position) {
    const int offset = position % d_chain->bufferSize();
    d_getAreaStart = position - offset;
    if (d_getAreaStart >= d_chain->length()) return setg(nullptr, nullptr, nullptr);
    char* const start = d_chain->address(d_getAreaStart);
    // The area ends with the data: of 25 bytes in buffers of 10, the third area shows 5.
    setg(start, start + offset, start + std::min(d_chain->bufferSize(), d_chain->length() - d_getAreaStart));
}

void PooledBufferChainStreamBuf::setPutPosition(int position) {
    const int offset = position % d_chain->bufferSize();
    d_putAreaStart = position - offset;
    if (d_putAreaStart >= d_chain->length()) return setp(nullptr, nullptr);
    char* const start = d_chain->address(d_putAreaStart);
    // Unlike the get area this one takes in the whole buffer, also the part beyond the chain's
    // length, so that the buffer can be filled without further calls.
    setp(start, start + d_chain->bufferSize());
    // setp() puts the next character at the start of the area, so it has to be moved on.
    pbump(offset);
}

std::streambuf::pos_type PooledBufferChainStreamBuf::seekoff(off_type offset, std::ios::seekdir direction,
                                                             std::ios::openmode which) {
    const bool isInput = which & std::ios::in;
    const bool isOutput = which & std::ios::out;
    // Both positions can be moved together, but not relative to the current one, since they may
    // differ. Naming neither is an error.
    if (isInput == isOutput && (!isInput || direction == std::ios::cur)) return -1;
    sync();
    const off_type target =
        qensb::seekTarget(offset, direction, isOutput ? putPosition() : getPosition(), d_chain->length());
    // A negative target moves nothing and is returned as the failure.
    if (target >= 0 && isOutput) setPutPosition(static_cast<int>(target));
    if (target >= 0 && isInput) setGetPosition(static_cast<int>(target));
    return target;
}

std::streambuf::pos_type PooledBufferChainStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

int PooledBufferChainStreamBuf::sync() {
    // This can only lengthen the chain. After a seek back, the data behind the put position stay.
    if (d_chain->length() < putPosition()) d_chain->setLength(putPosition());
    return 0;
}

std::streamsize PooledBufferChainStreamBuf::showmanyc() {
    sync();
    return d_chain->length() - getPosition();
}

std::streambuf::int_type PooledBufferChainStreamBuf::underflow() {
    sync();
    const int position = getPosition();
    if (position >= d_chain->length()) return traits_type::eof();
    // Needed within a buffer too, not just at its end: after 5 bytes are read and 3 more written,
    // the old area still ends at 5 and the new one at 8.
    setGetPosition(position);
    return traits_type::to_int_type(*gptr());
}

std::streambuf::int_type PooledBufferChainStreamBuf::pbackfail(int_type character) {
    const int position = getPosition();
    if (position == 0) return traits_type::eof();
    // Steps back over a buffer's boundary as well: from position 10, with buffers of 10, the area
    // becomes the first buffer with its last byte next.
    setGetPosition(position - 1);
    // A character that is put back overwrites the one in the chain itself.
    if (character != traits_type::eof()) *gptr() = traits_type::to_char_type(character);
    return traits_type::not_eof(character);
}

std::streambuf::int_type PooledBufferChainStreamBuf::overflow(int_type character) {
    if (character == traits_type::eof()) return traits_type::not_eof(character);
    // Also true without a put area, where both pointers are null.
    if (pptr() == epptr()) {
        const int position = putPosition();
        // Another byte would give a length that an int cannot hold.
        if (position == INT_MAX) return traits_type::eof();
        // One byte more is enough to get a buffer, which then becomes the put area as a whole.
        // After a seek back the buffer exists already, and the length stays.
        if (position >= d_chain->length()) d_chain->setLength(position + 1);
        setPutPosition(position);
    }
    *pptr() = traits_type::to_char_type(character);
    pbump(1);
    return character;
}

}  // namespace Tarnwell::qimsb
