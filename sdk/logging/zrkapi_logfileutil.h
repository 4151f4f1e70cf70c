// Files of the secure log, which may lie in a directory that is open to all.
#pragma once

#include <string>

#include "qens_filesystemutil.h"

namespace Tarnwell {

// Failures give -1 where nothing else is said.
struct LogFileUtil {
    // TEMP or else "./", and HOME or else nothing; with "/" at their end.
    static std::string tempDirectory();
    static std::string homeDirectory();

    // Opens a file that nobody but its user may read, or makes it. Links, what is no regular file, and other users'
    // files are refused. Returns the descriptor, which appends.
    [[nodiscard]] static int openPrivateFile(
        const std::string& path, qens::FilesystemUtil::OpenPolicy policy = qens::FilesystemUtil::OPEN_OR_CREATE);

    // Into a new private file, in place of any of that name.
    [[nodiscard]] static int copyFile(int source, const std::string& destination);

    // A lock of this open file, not of the process: two sessions of one process exclude each other, too. True if it
    // was taken, which is waited for, or released.
    [[nodiscard]] static bool lockFile(int descriptor);
    static bool unlockFile(int descriptor);
};

}  // namespace Tarnwell
