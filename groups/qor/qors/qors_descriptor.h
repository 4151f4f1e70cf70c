// The numbers that the library's sockets and files get.
#pragma once

namespace Tarnwell::qors {

struct Descriptor {
    // Never 0 to 2. A program that has closed its standard streams, as a daemon does, may still write to them, or open
    // them again. Takes a new descriptor, or -1, and returns the same file under a number of its own; -1 and errno if
    // there is none left.
    [[nodiscard]] static int keepOffStandardStreams(int descriptor);
};

}  // namespace Tarnwell::qors
