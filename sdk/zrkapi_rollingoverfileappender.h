// Files of records that nobody else may read or plant, shared by all processes and sessions that log for one service.
// Each record is written whole or not at all.
#pragma once

#include <string>
#include <string_view>

#include "qens_filesystemutil.h"

namespace Tarnwell {

// Opens a file that nobody but its user may read, or makes it. Links, what is no regular file, and other users' files
// are refused: the directory may be open to all. Returns the descriptor, or -1.
[[nodiscard]] int openPrivateFile(const std::string& path,
                                  qens::FilesystemUtil::OpenPolicy policy = qens::FilesystemUtil::OPEN_OR_CREATE);

// For one thread at a time.
class RollingOverFileAppender {
public:
    enum Result { WRITTEN, NOT_OPEN, WRITE_FAILED, ROLL_OVER_FAILED, LOCK_FAILED };

    // The directory ends in "/" or is empty. A file of the size limit or more takes no more records; so many files are
    // kept, the current one included.
    RollingOverFileAppender(std::string baseName, std::string directory, int sizeLimit, int numFiles);
    ~RollingOverFileAppender() { close(); }
    RollingOverFileAppender(const RollingOverFileAppender&) = delete;
    RollingOverFileAppender& operator=(const RollingOverFileAppender&) = delete;

    // svc.log is the current file, svc.1.log the newest of the others.
    std::string fileName(int index) const;
    bool isOpen() const { return d_log != -1; }

    // Waits while others write.
    [[nodiscard]] Result write(std::string_view bytes);

private:
    std::string lockFileName() const { return fileName(0) + ".lck"; }

    [[nodiscard]] int open();
    void close();
    [[nodiscard]] Result lock();
    Result writeLocked(std::string_view bytes);
    [[nodiscard]] int rollOver();
    [[nodiscard]] int copyLog(const std::string& path);
    [[nodiscard]] int shiftBackups();

    const std::string d_baseName, d_directory;
    const int d_sizeLimit, d_numFiles;
    int d_log = -1;
    int d_lock = -1;
};

}  // namespace Tarnwell
