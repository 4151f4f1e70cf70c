// Files for callers with few choices to make: flags where qens::FilesystemUtil has policies, and -1 for every failure
// where it tells them apart. Failures leave errno for the caller. Not used by sessions.
#pragma once

#include "qens_filesystemutil.h"

namespace Tarnwell::qoxut {

// Positions, reading, writing, mapping, names and their kinds are those of the base.
struct FileUtil : qens::FilesystemUtil {
    // The new descriptor. A file that isn't said to exist is created, or emptied if it is to be written.
    [[nodiscard]] static int open(const char* path, bool isWritable, bool isExisting, bool appends = false);
    static int close(int descriptor) { return FilesystemUtil::close(descriptor) ? -1 : 0; }

    [[nodiscard]] static int lock(int descriptor, bool isWriteLock);  // waits, whatever signals arrive

    // Nothing to do where the path exists, as whatever it may be.
    [[nodiscard]] static int makeDirectories(const char* path, bool isLastDirectory);

    // As growFile. Space is reserved in one step, but chunks of no bytes are refused.
    [[nodiscard]] static int extendFile(int descriptor, int64_t size, bool reservesSpace, int chunkSize);

    [[nodiscard]] static int rotateNumberedFiles(const char* path, int highestNumber) {
        return rollFileChain(path, highestNumber);
    }

    [[nodiscard]] static int modificationTime(qent::Datetime* time, const char* path) {
        return getLastModificationTime(time, path);
    }
    static int64_t fileSize(const char* path) { return getFileSize(path); }
    static int64_t fileSizeLimit() { return getFileSizeLimit(); }
    static int64_t availableSpace(const char* path) { return getAvailableSpace(path); }
    static int64_t availableSpace(int descriptor) { return getAvailableSpace(descriptor); }

    // 1 for a path that isn't absolute, which a directory outside the process's root may have.
    [[nodiscard]] static int currentDirectory(std::string* path);
    static int changeDirectory(const char* path) { return setWorkingDirectory(path); }

    // The paths that match a shell pattern, in no order and without "." and "..". What can't be read is passed over.
    static void matchingPaths(std::vector<std::string>* paths, const char* pattern);
    static void forEachMatchingPath(const char* pattern, const Visitor& visitor);
};

}  // namespace Tarnwell::qoxut
