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

// The process that has made it. A forked child finds there what it has merely inherited: whatever threads use, their
// locks included, stays as those of the parent had it at that moment.
class Process {
public:
    bool isCurrent() const { return d_id == ProcessUtil::getProcessId(); }

private:
    int d_id = ProcessUtil::getProcessId();
};

}  // namespace Tarnwell::qens
