/*
 * Turns the calling thread's return addresses into an addr2line command. format gets up to 100 of
 * them from getStackAddresses, builds the command in a string and copies what fits into the
 * caller's buffer.
 */
#include "qors_stacktracetext.h"

#include <errno.h>
#include <execinfo.h>

#include <cstdint>
#include <cstdio>
#include <string>

namespace Tarnwell::qors {

int StackTraceText::getStackAddresses(void** addresses, int maxAddresses) {
    // With no room the result is 0, which format takes as having no stack.
    return maxAddresses > 0 ? backtrace(addresses, maxAddresses) : 0;
}

void StackTraceText::format(char* buffer, size_t size, const char* programName) {
    void* addresses[100];
    const int numAddresses = getStackAddresses(addresses, 100);
    std::string text = "Unable to obtain call stack.";
    if (numAddresses > 0) {
        text = "Please run \"/usr/bin/addr2line -e ";
        text += programName ? programName : program_invocation_name;
        for (int i = 2; i < numAddresses; ++i) {  // the first two are the reporting code
            // Room for a blank, 16 hexadecimal digits and the terminator.
            char address[20];
            std::snprintf(address, sizeof address, " %llX",
                          static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(addresses[i])));
            text += address;
        }
        text += "\" to see the stack trace.\n";
    }
    // Printed through "%s", since the program's name may contain a percent sign.
    std::snprintf(buffer, size, "%s", text.c_str());
}

}  // namespace Tarnwell::qors
