// Files of records that nobody else may read or plant, shared by all processes and sessions that log for one service.
// Each record is written whole or not at all.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "qors_systemtime.h"

namespace Tarnwell {

// For one thread at a time.
class RollingOverFileAppender {
public:
    enum Result { WRITTEN, NOT_OPEN, WRITE_FAILED, ROLL_OVER_FAILED, LOCK_FAILED };

    using Clock = std::function<qors::TimeInterval()>;

    // The directory ends in "/" or is empty. A file of the size limit or more takes no more records; so many files are
    // kept, the current one included.
    RollingOverFileAppender(std::string baseName, std::string directory, int sizeLimit, int numFiles,
                            Clock clock = qors::SystemTime::nowMonotonicClock);
    ~RollingOverFileAppender() { close(); }
    RollingOverFileAppender(const RollingOverFileAppender&) = delete;
    RollingOverFileAppender& operator=(const RollingOverFileAppender&) = delete;

    // svc.log is the current file, svc.1.log the newest of the others.
    std::string fileName(int index) const;
    bool isOpen() const { return d_log != -1; }

    // Waits while others write.
    [[nodiscard]] Result write(std::string_view bytes);

    // The same in steps, for several records at once. Where lock() doesn't give WRITTEN, nothing is locked.
    [[nodiscard]] Result lock();
    [[nodiscard]] Result append(std::string_view bytes);
    void unlock();

private:
    std::string lockFileName() const { return fileName(0) + ".lck"; }

    [[nodiscard]] int open();
    void close();
    [[nodiscard]] int rollOver();
    [[nodiscard]] int shiftBackups();
    void report(const char* failure, const std::string& path);

    const std::string d_baseName, d_directory;
    const int d_sizeLimit, d_numFiles;
    const Clock d_clock;
    int d_log = -1;
    int d_lock = -1;
    qors::TimeInterval d_nextRollOver;  // none is tried before, and records that need one are lost
    bool d_isFailing = false;           // which is reported once, until a record is written
};

}  // namespace Tarnwell
