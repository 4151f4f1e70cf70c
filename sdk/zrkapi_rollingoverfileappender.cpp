#include "zrkapi_rollingoverfileappender.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "qutl_log.h"

namespace Tarnwell {

namespace {

using qens::FilesystemUtil;

ZRK_LOG_CATEGORY("zrkapi.session.FileAppender");

// A lock of this open file, not of the process: two sessions of one process exclude each other, too.
int setLock(int descriptor, int command, short type) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    int rc;
    do {
        rc = fcntl(descriptor, command, &lock);
    } while (rc == -1 && errno == EINTR);
    return rc;
}

// Whether the path still leads to the open file: somebody may have cleaned the directory up.
bool isAt(int descriptor, const std::string& path) {
    struct stat opened {
    }, found{};
    return fstat(descriptor, &opened) == 0 && lstat(path.c_str(), &found) == 0 && opened.st_ino == found.st_ino &&
           opened.st_dev == found.st_dev;
}

}  // namespace

int openPrivateFile(const std::string& path, FilesystemUtil::OpenPolicy policy) {
    // Without O_NONBLOCK a planted pipe could hold us up.
    const int flags = O_RDWR | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC | O_NOCTTY;
    const int descriptor =
        ::open(path.c_str(), policy == FilesystemUtil::OPEN_EXISTING ? flags : flags | O_CREAT, 0600);
    if (descriptor == -1) return -1;
    struct stat status {};
    if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
        fchmod(descriptor, 0600) == 0) {
        return descriptor;
    }
    FilesystemUtil::close(descriptor);
    return -1;
}

RollingOverFileAppender::RollingOverFileAppender(std::string baseName, std::string directory, int sizeLimit,
                                                 int numFiles)
    : d_baseName(std::move(baseName)), d_directory(std::move(directory)), d_sizeLimit(sizeLimit), d_numFiles(numFiles) {
    static_cast<void>(open());
}

std::string RollingOverFileAppender::fileName(int index) const {
    return d_directory + d_baseName + (index ? '.' + std::to_string(index) : "") + ".log";
}

RollingOverFileAppender::Result RollingOverFileAppender::write(std::string_view bytes) {
    if (const Result result = lock()) return result;
    const Result result = writeLocked(bytes);
    setLock(d_lock, F_OFD_SETLK, F_UNLCK);
    return result;
}

int RollingOverFileAppender::open() {
    for (const auto& [descriptor, path] : {std::pair(&d_log, fileName(0)), std::pair(&d_lock, lockFileName())}) {
        *descriptor = openPrivateFile(path);
        if (*descriptor != -1) continue;
        ZRK_LOG(ERROR) << "Failed to open " << path;
        close();
        return -1;
    }
    return 0;
}

void RollingOverFileAppender::close() {
    for (int* const descriptor : {&d_lock, &d_log}) {
        if (*descriptor != -1) FilesystemUtil::close(std::exchange(*descriptor, -1));
    }
}

RollingOverFileAppender::Result RollingOverFileAppender::lock() {
    for (int i = 0; i < 10; ++i) {  // whoever deletes the files all the time doesn't want a log
        if (!isOpen() && open()) return NOT_OPEN;
        if (setLock(d_lock, F_OFD_SETLKW, F_WRLCK)) {
            ZRK_LOG(ERROR) << "Failed to lock file for appending " << fileName(0);
            return LOCK_FAILED;
        }
        if (isAt(d_lock, lockFileName()) && isAt(d_log, fileName(0))) return WRITTEN;
        close();
    }
    return NOT_OPEN;
}

RollingOverFileAppender::Result RollingOverFileAppender::writeLocked(std::string_view bytes) {
    if (FilesystemUtil::getFileSize(d_log) >= d_sizeLimit && rollOver()) {
        ZRK_LOG(ERROR) << "Failed to rollover " << fileName(0);
        return ROLL_OVER_FAILED;
    }
    const int64_t size = FilesystemUtil::getFileSize(d_log);
    if (FilesystemUtil::writeAll(d_log, bytes) == 0) return WRITTEN;
    // Behind half a record no reader would find the next one.
    if (ftruncate(d_log, size)) ZRK_LOG(ERROR) << "Failed to shorten " << fileName(0);
    ZRK_LOG(ERROR) << "Failed to write " << fileName(0);
    return WRITE_FAILED;
}

// The current file is copied and emptied, not renamed: others have it open. It stays as it is until its copy is safe.
int RollingOverFileAppender::rollOver() {
    if (d_numFiles > 1) {
        const std::string copy = fileName(0) + ".new";
        if (copyLog(copy) || shiftBackups() || FilesystemUtil::rename(copy.c_str(), fileName(1).c_str())) {
            unlink(copy.c_str());
            return -1;
        }
    }
    if (ftruncate(d_log, 0) == 0) return 0;
    ZRK_LOG(ERROR) << "Failed to clear " << fileName(0);
    return -1;
}

int RollingOverFileAppender::copyLog(const std::string& path) {
    unlink(path.c_str());  // what is left of an earlier failure
    const int copy = FilesystemUtil::open(path.c_str(), FilesystemUtil::CREATE_NEW_PRIVATE, FilesystemUtil::WRITE_ONLY);
    if (copy == -1) return -1;
    FilesystemUtil::seek(d_log, 0, FilesystemUtil::SEEK_FROM_BEGINNING);
    std::string buffer(1 << 16, '\0');
    int count;
    while ((count = FilesystemUtil::read(d_log, buffer.data(), int(buffer.size()))) > 0) {
        if (FilesystemUtil::writeAll(copy, {buffer.data(), size_t(count)})) count = -1;
        if (count == -1) break;
    }
    return FilesystemUtil::close(copy) == 0 && count == 0 ? 0 : -1;
}

// Up to the first that is missing; the oldest goes.
int RollingOverFileAppender::shiftBackups() {
    int last = 0;
    while (last < d_numFiles - 2 && FilesystemUtil::exists(fileName(last + 1).c_str())) ++last;
    for (int i = last; i >= 1; --i) {
        if (FilesystemUtil::rename(fileName(i).c_str(), fileName(i + 1).c_str())) return -1;
    }
    return 0;
}

}  // namespace Tarnwell
