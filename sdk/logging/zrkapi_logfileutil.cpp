#include "zrkapi_logfileutil.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "qors_descriptor.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

namespace {

using qens::FilesystemUtil;
using Status = struct stat;

constexpr mode_t PRIVATE = 0600;

std::string directory(const char* variable, const char* defaultPath) {
    std::string path = LoggingUtil::getEnv(variable, defaultPath);
    if (!path.empty() && !path.ends_with('/')) path += '/';
    return path;
}

bool setLock(int descriptor, int command, short type) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    while (fcntl(descriptor, command, &lock) != 0) {
        if (errno != EINTR) return false;
    }
    return true;
}

}  // namespace

std::string LogFileUtil::tempDirectory() { return directory("TEMP", "."); }
std::string LogFileUtil::homeDirectory() { return directory("HOME", ""); }

int LogFileUtil::openPrivateFile(const std::string& path, FilesystemUtil::OpenPolicy policy) {
    // Without O_NONBLOCK a planted pipe could hold us up.
    const int flags = O_RDWR | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | O_NOCTTY;
    const int descriptor = qors::Descriptor::keepOffStandardStreams(
        open(path.c_str(), policy == FilesystemUtil::OPEN_EXISTING ? flags : flags | O_CREAT, PRIVATE));
    if (descriptor == -1) return -1;
    Status status{};
    const bool isOurs = fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid();
    if (isOurs && ((status.st_mode & ALLPERMS) == PRIVATE || fchmod(descriptor, PRIVATE) == 0)) return descriptor;
    FilesystemUtil::close(descriptor);
    return -1;
}

int LogFileUtil::copyFile(int source, const std::string& destination) {
    std::string buffer(1 << 16, '\0');
    unlink(destination.c_str());
    const int copy =
        FilesystemUtil::open(destination.c_str(), FilesystemUtil::CREATE_NEW_PRIVATE, FilesystemUtil::WRITE_ONLY);
    if (copy == -1) return -1;
    FilesystemUtil::seek(source, 0, FilesystemUtil::SEEK_FROM_BEGINNING);
    int count = 0;
    do {
        count = FilesystemUtil::read(source, buffer.data(), int(buffer.size()));
    } while (count > 0 && FilesystemUtil::writeAll(copy, {buffer.data(), size_t(count)}) == 0);
    return FilesystemUtil::close(copy) == 0 && count == 0 ? 0 : -1;
}

bool LogFileUtil::lockFile(int descriptor) { return setLock(descriptor, F_OFD_SETLKW, F_WRLCK); }
bool LogFileUtil::unlockFile(int descriptor) { return setLock(descriptor, F_OFD_SETLK, F_UNLCK); }

}  // namespace Tarnwell
