/*
 * Reads from and writes to a fixed range of memory through the pointers of std::streambuf alone,
 * with no state besides. Both directions seek alike: the present position and the end are turned
 * into offsets, seekTarget works out the new one, and the pointers move only if that isn't -1.
 * Reading may go anywhere in the range, writing only back over what has been written.
 */
#include "qensb_fixedmemstreambuf.h"

#include "qensb_seek.h"
#include "qors_review.h"

namespace Tarnwell::qensb {

FixedMemInStreamBuf::FixedMemInStreamBuf(const char* buffer, std::streamsize length) {
    if (!buffer && length != 0) {
        static std::atomic<int> count{0};
        // Reported first, then treated as an empty range, so that a handler that returns leaves a
        // buffer at its end.
        qors::Review::invokeHandler(
            {"buffer || 0 == length", __FILE__, __LINE__, "R-DBG", qors::Review::updateCount(&count)});
        length = 0;
    }
    // Named with its class, as a virtual call from a constructor wouldn't reach a derived class
    // anyway. The const may go because nothing here writes through the get area.
    FixedMemInStreamBuf::setbuf(const_cast<char*>(buffer), length);
}

std::streambuf* FixedMemInStreamBuf::setbuf(char* buffer, std::streamsize length) {
    setg(buffer, buffer, buffer + length);
    return this;
}

std::streambuf::pos_type FixedMemInStreamBuf::seekoff(off_type offset, std::ios::seekdir direction,
                                                      std::ios::openmode which) {
    if (!(which & std::ios::in)) return -1;
    const off_type target = seekTarget(offset, direction, gptr() - eback(), egptr() - eback());
    // Only the middle pointer moves. From position 5 of "01234", -2 from the current one leads to
    // 3.
    if (target >= 0) setg(eback(), eback() + target, egptr());
    return target;
}

std::streambuf::pos_type FixedMemInStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

std::streambuf* FixedMemOutStreamBuf::setbuf(char* buffer, std::streamsize length) {
    setp(buffer, buffer + length);
    return this;
}

std::streambuf::pos_type FixedMemOutStreamBuf::seekoff(off_type offset, std::ios::seekdir direction,
                                                       std::ios::openmode which) {
    if (!(which & std::ios::out)) return -1;
    const off_type written = pptr() - pbase();
    // What has been written is both the position and the end, so the target is never beyond it.
    const off_type target = seekTarget(offset, direction, written, written);
    // The step is zero or negative: after ten characters, a seek to 4 moves by -6 and view() shows
    // the first four.
    if (target >= 0) pbump(static_cast<int>(target - written));
    return target;
}

std::streambuf::pos_type FixedMemOutStreamBuf::seekpos(pos_type position, std::ios::openmode which) {
    return seekoff(position, std::ios::beg, which);
}

}  // namespace Tarnwell::qensb
