#include "zrkapi_rollingoverfileappender.h"

#include <unistd.h>

#include <utility>

#include "qutl_log.h"
#include "zrkapi_logfileutil.h"

namespace Tarnwell {

namespace {

using qens::FilesystemUtil;

ZRK_LOG_CATEGORY("zrkapi.session.FileAppender");

constexpr std::chrono::seconds PAUSE_AFTER_FAILED_ROLL_OVER(10);

}  // namespace

RollingOverFileAppender::RollingOverFileAppender(std::string baseName, std::string directory, int sizeLimit,
                                                 int numFiles, Clock clock)
    : d_baseName(std::move(baseName)),
      d_directory(std::move(directory)),
      d_sizeLimit(sizeLimit),
      d_numFiles(numFiles),
      d_clock(std::move(clock)) {
    static_cast<void>(open());
}

std::string RollingOverFileAppender::fileName(int index) const {
    return d_directory + d_baseName + (index ? '.' + std::to_string(index) : "") + ".log";
}

RollingOverFileAppender::Result RollingOverFileAppender::write(std::string_view bytes) {
    if (const Result result = lock()) return result;
    const Result result = append(bytes);
    unlock();
    return result;
}

int RollingOverFileAppender::open() {
    for (const auto& [descriptor, path] : {std::pair(&d_log, fileName(0)), std::pair(&d_lock, lockFileName())}) {
        *descriptor = LogFileUtil::openPrivateFile(path);
        if (*descriptor != -1) continue;
        report("Failed to open ", path);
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
        if (!LogFileUtil::lockFile(d_lock)) {
            report("Failed to lock file for appending ", fileName(0));
            return LOCK_FAILED;
        }
        if (FilesystemUtil::isAt(d_lock, lockFileName().c_str()) && FilesystemUtil::isAt(d_log, fileName(0).c_str())) {
            return WRITTEN;
        }
        unlock();  // closing doesn't, while a child process has the descriptor too
        close();
    }
    return NOT_OPEN;
}

void RollingOverFileAppender::unlock() { LogFileUtil::unlockFile(d_lock); }

RollingOverFileAppender::Result RollingOverFileAppender::append(std::string_view bytes) {
    int64_t size = FilesystemUtil::getFileSize(d_log);
    if (size >= d_sizeLimit) {
        // Each try copies the whole file.
        const bool isPausing = d_clock() < d_nextRollOver;
        if (isPausing || rollOver()) {
            if (!isPausing) d_nextRollOver = d_clock() + PAUSE_AFTER_FAILED_ROLL_OVER;
            report("Failed to rollover ", fileName(0));
            return ROLL_OVER_FAILED;
        }
        size = 0;
    }
    if (FilesystemUtil::writeAll(d_log, bytes) == 0) {
        d_isFailing = false;
        return WRITTEN;
    }
    // Behind half a record no reader would find the next one.
    if (ftruncate(d_log, size)) report("Failed to shorten ", fileName(0));
    report("Failed to write ", fileName(0));
    return WRITE_FAILED;
}

void RollingOverFileAppender::report(const char* failure, const std::string& path) {
    if (!std::exchange(d_isFailing, true)) ZRK_LOG(ERROR) << failure << path;
}

// The current file is copied and emptied, not renamed: others have it open. It stays as it is until its copy is safe.
int RollingOverFileAppender::rollOver() {
    if (d_numFiles > 1) {
        const std::string copy = fileName(0) + ".new";
        if (LogFileUtil::copyFile(d_log, copy) || shiftBackups() ||
            FilesystemUtil::rename(copy.c_str(), fileName(1).c_str())) {
            unlink(copy.c_str());
            return -1;
        }
    }
    if (ftruncate(d_log, 0) == 0) return 0;
    report("Failed to clear ", fileName(0));
    return -1;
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
