/*
 * Moves a descriptor numbered 0 to 2 to the lowest free number from 3 up, and closes the old one.
 */
#include "qors_descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace Tarnwell::qors {

int Descriptor::keepOffStandardStreams(int descriptor) {
    if (descriptor == -1 || descriptor > STDERR_FILENO) return descriptor;
    const int moved = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    // close may change errno, from which the caller learns why fcntl failed.
    const int error = errno;
    close(descriptor);
    errno = error;
    return moved;
}

}  // namespace Tarnwell::qors
