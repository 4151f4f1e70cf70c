/*
 * Grows one block of memory as text arrives. Single characters reach overflow when the put area is
 * full, longer pieces come through xsputn, and both ask makeRoom for space before they touch the
 * pointers. The put area always lies in d_buffer, so whatever replaces or frees the one must reset
 * the other.
 */
#include "qensb_memoutstreambuf.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>
#include <new>

namespace Tarnwell::qensb {

void MemOutStreamBuf::reserve(int newCapacity) {
    if (newCapacity <= capacity()) return;
    // Allocated before anything changes: if this throws, the old text stands.
    auto buffer = std::make_unique_for_overwrite<char[]>(newCapacity);
    const std::string_view written = view();
    std::copy(written.begin(), written.end(), buffer.get());
    setp(buffer.get(), buffer.get() + newCapacity);
    pbump(static_cast<int>(written.size()));
    // Frees the old block, so it comes after the copy. Earlier views end here.
    d_buffer = std::move(buffer);
}

void MemOutStreamBuf::release() {
    setp(nullptr, nullptr);
    d_buffer.reset();
}

void MemOutStreamBuf::makeRoom(std::streamsize count) {
    if (count <= epptr() - pptr()) return;
    const size_t written = view().size();
    // Compared by subtraction, so that the sum can't overflow.
    if (count > INT_MAX - static_cast<std::streamsize>(written)) throw std::bad_alloc();
    const size_t needed = std::max<size_t>(written + count, 256);
    // Powers of two keep copies rare: 257 characters get 512. Beyond 2^30 the next power wouldn't
    // fit an int, hence the cap.
    reserve(static_cast<int>(std::min<size_t>(std::bit_ceil(needed), INT_MAX)));
}

std::streamsize MemOutStreamBuf::xsputn(const char* source, std::streamsize count) {
    if (count <= 0) return 0;
    makeRoom(count);
    std::memcpy(pptr(), source, count);
    pbump(static_cast<int>(count));
    return count;
}

std::streambuf::int_type MemOutStreamBuf::overflow(int_type character) {
    // For eof there is nothing to write, and not_eof still reports success.
    if (!traits_type::eq_int_type(character, traits_type::eof())) {
        makeRoom(1);
        *pptr() = traits_type::to_char_type(character);
        pbump(1);
    }
    return traits_type::not_eof(character);
}

}  // namespace Tarnwell::qensb
