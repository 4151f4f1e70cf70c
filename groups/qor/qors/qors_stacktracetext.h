// Tells where a thread is, as a command that a developer can run.
#pragma once

#include <cstddef>

namespace Tarnwell::qors {

struct StackTraceText {
    // How many return addresses of the calling thread were stored.
    static int getStackAddresses(void** addresses, int maxAddresses);

    // Cut to fit, and always terminated. Without a program name: that of the process.
    static void format(char* buffer, size_t size, const char* programName = nullptr);
};

}  // namespace Tarnwell::qors
