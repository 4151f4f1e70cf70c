/*
 * Turns flags into the policies of FilesystemUtil and narrows its results to simpler ones. Apart
 * from the retry in lock and the check in extendFile, the work is done by the base.
 */
#include "qoxut_fileutil.h"

#include <cerrno>

#include "qens_pathutil.h"

namespace Tarnwell::qoxut {

int FileUtil::open(const char* path, bool isWritable, bool isExisting, bool appends) {
    const IoPolicy ioPolicy = !isWritable ? READ_ONLY : appends ? READ_APPEND : READ_WRITE;
    if (isExisting) return FilesystemUtil::open(path, OPEN_EXISTING, ioPolicy);
    // A file opened only for reading may be created too, but keeps its content.
    return FilesystemUtil::open(path, OPEN_OR_CREATE, ioPolicy, isWritable ? TRUNCATE : KEEP);
}

int FileUtil::lock(int descriptor, bool isWriteLock) {
    while (true) {
        const int result = FilesystemUtil::lock(descriptor, isWriteLock);
        if (result != INTERRUPTED) return result;
    }
}

int FileUtil::makeDirectories(const char* path, bool isLastDirectory) {
    return exists(path) || createDirectories(path, isLastDirectory) == 0 ? 0 : -1;
}

int FileUtil::extendFile(int descriptor, int64_t size, bool reservesSpace, int chunkSize) {
    // The chunk size matters only if space is to be reserved and the file is still too short.
    if (reservesSpace && chunkSize < 1 && getFileSize(descriptor) < size) {
        errno = EINVAL;
        return -1;
    }
    return growFile(descriptor, size, reservesSpace);
}

int FileUtil::currentDirectory(std::string* path) {
    if (getWorkingDirectory(path)) return -1;
    return qens::PathUtil::isRelative(*path) ? 1 : 0;
}

void FileUtil::matchingPaths(std::vector<std::string>* paths, const char* pattern) {
    static_cast<void>(findMatchingPaths(paths, pattern, /*skipsAllErrors=*/true));
}

void FileUtil::forEachMatchingPath(const char* pattern, const Visitor& visitor) {
    std::vector<std::string> paths;
    matchingPaths(&paths, pattern);
    // The search is complete before the first visit, so files a visitor creates aren't visited.
    for (const std::string& path : paths) visitor(path);
}

}  // namespace Tarnwell::qoxut
