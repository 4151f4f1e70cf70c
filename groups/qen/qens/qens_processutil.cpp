#include "qens_processutil.h"

#include <errno.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>

namespace Tarnwell::qens {

namespace {

namespace fs = std::filesystem;

bool isExecutable(const fs::path& path) {
    constexpr fs::perms executable = fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec;
    std::error_code error;
    const fs::file_status status = fs::status(path, error);
    return fs::exists(status) && !fs::is_directory(status) && (status.permissions() & executable) != fs::perms::none;
}

// Kept, as it is asked for in every call of an application, and each time the operating system would be slow to answer.
// From before main() on, so that a forked child knows its own before a handler of the application can ask.
std::atomic<int> s_processId{getpid()};
const bool s_isProcessIdKept = pthread_atfork(nullptr, nullptr, [] { s_processId = getpid(); }) == 0;

}  // namespace

int ProcessUtil::getProcessId() { return s_isProcessIdKept ? s_processId.load() : getpid(); }

std::string ProcessUtil::getProcessName() { return program_invocation_name; }

int ProcessUtil::getPathToExecutable(std::string* path) {
    std::error_code error;
    for (const fs::path& candidate : {fs::read_symlink("/proc/self/exe", error), fs::path(program_invocation_name)}) {
        if (!isExecutable(candidate)) continue;
        *path = candidate;
        return 0;
    }
    return -1;
}

}  // namespace Tarnwell::qens
