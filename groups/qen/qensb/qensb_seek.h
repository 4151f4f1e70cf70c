// What all stream buffers of the library have in common when they seek.
#pragma once

#include <ios>

namespace Tarnwell::qensb {

// The position that an offset leads to within [0, end], or -1.
inline std::streamoff seekTarget(std::streamoff offset, std::ios::seekdir direction, std::streamoff current,
                                 std::streamoff end) {
    if (direction != std::ios::beg && direction != std::ios::cur && direction != std::ios::end) return -1;
    const std::streamoff base = direction == std::ios::beg ? 0 : direction == std::ios::cur ? current : end;
    return -base <= offset && offset <= end - base ? base + offset : -1;
}

}  // namespace Tarnwell::qensb
