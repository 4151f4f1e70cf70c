// The running process.
#pragma once

#include <string>

namespace Tarnwell::qens {

struct ProcessUtil {
    static int getProcessId();
    static std::string getProcessName();  // as it was started: the first word of its command line

    // -1 if the file that the process was started from is gone.
    [[nodiscard]] static int getPathToExecutable(std::string* path);
};

}  // namespace Tarnwell::qens
