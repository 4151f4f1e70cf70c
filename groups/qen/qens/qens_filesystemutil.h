// Files by path and by descriptor. Failures leave errno for the caller; -1 is never a valid descriptor.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "qent_datetime.h"

namespace Tarnwell::qens {

struct FilesystemUtil {
    enum OpenPolicy { OPEN_EXISTING, CREATE_NEW, CREATE_NEW_PRIVATE, OPEN_OR_CREATE };
    enum IoPolicy { READ_ONLY, WRITE_ONLY, APPEND_ONLY, READ_WRITE, READ_APPEND };
    enum TruncatePolicy { TRUNCATE, KEEP };
    enum Whence { SEEK_FROM_BEGINNING, SEEK_FROM_CURRENT, SEEK_FROM_END };
    enum AccessMode { ACCESS_READ = 1, ACCESS_WRITE = 2, ACCESS_EXECUTE = 4 };

    // What some functions return instead of -1.
    enum Result { LOCKED_BY_OTHERS = 1, INTERRUPTED = 2, ALREADY_EXISTS = 3, NO_SUCH_PARENT = 4, CLOSE_FAILED = 127 };

    // The new descriptor. A file that would be emptied without being open for writing is refused.
    [[nodiscard]] static int open(const char* path, OpenPolicy openPolicy, IoPolicy ioPolicy,
                                  TruncatePolicy truncatePolicy = KEEP);
    // -1 if it wasn't open, CLOSE_FAILED for other failures: it is closed then, too.
    static int close(int descriptor);

    // The new position.
    static int64_t seek(int descriptor, int64_t offset, Whence whence);

    // The number of bytes, which may be less than asked for. Signals don't interrupt them.
    [[nodiscard]] static int read(int descriptor, void* buffer, int count);
    [[nodiscard]] static int write(int descriptor, const void* bytes, int count);
    // Goes on until all is written; 0, or -1 with a part of it in the file, whose length it tells on demand.
    [[nodiscard]] static int writeAll(int descriptor, std::string_view bytes, size_t* numWritten = nullptr);

    // Shared with all who map the file. Reading a page that the file has lost kills the process.
    [[nodiscard]] static int map(int descriptor, void** address, int64_t offset, int64_t size, int accessMode);
    static int unmap(void* address, int64_t size);
    static int sync(void* address, int64_t size, bool waits);  // 0 or the error number

    // Advisory locks of the process on a whole file: closing any of its descriptors of the file gives them up.
    [[nodiscard]] static int lock(int descriptor, bool isWriteLock);     // waits; INTERRUPTED
    [[nodiscard]] static int tryLock(int descriptor, bool isWriteLock);  // LOCKED_BY_OTHERS
    static int unlock(int descriptor);

    static int rename(const char* oldPath, const char* newPath);
    // A directory too: with its contents where it is recursive, else only if it is empty.
    static int remove(const std::string& path, bool recursive = false);

    static bool exists(const char* path);
    static bool isRegularFile(const char* path, bool followsLinks = false);
    static bool isDirectory(const char* path, bool followsLinks = false);
    // Whether the path still leads to the open file: somebody may have moved or deleted it.
    static bool isAt(int descriptor, const char* path, bool followsLinks = false);
    // UTC, in whole seconds. Fails for a time outside the years 1 to 9999.
    [[nodiscard]] static int getLastModificationTime(qent::Datetime* time, const char* path);
    static int64_t getFileSize(const char* path);
    static int64_t getFileSize(int descriptor);
    static int64_t getFileSizeLimit();  // of this process
    // For users without privileges.
    static int64_t getAvailableSpace(const char* path);
    static int64_t getAvailableSpace(int descriptor);

    // Adds zeros until the file has this size; a longer one stays as it is. Reserved space can't run out later.
    [[nodiscard]] static int growFile(int descriptor, int64_t size, bool reservesSpace = false);

    [[nodiscard]] static int getWorkingDirectory(std::string* path);
    static int setWorkingDirectory(const std::string& path);

    // Makes all missing directories of the path; its last part too if that is meant as one. NO_SUCH_PARENT if a part is
    // no directory.
    [[nodiscard]] static int createDirectories(const std::string& path, bool isLastDirectory);
    // For its owner only. ALREADY_EXISTS, NO_SUCH_PARENT.
    [[nodiscard]] static int createPrivateDirectory(const std::string& path);

    // Under the prefix and eight random characters, for its owner only; the path is stored. Returns the descriptor.
    [[nodiscard]] static int createTemporaryFile(std::string* path, const std::string& prefix);
    [[nodiscard]] static int createTemporaryDirectory(std::string* path, const std::string& prefix);
    static std::string makeUnsafeTemporaryFilename(const std::string& prefix);  // another may take it before you

    // The paths that match a shell pattern, in no order. Returns their number; -12 if a directory can't be read, -13 on
    // a system without patterns, -14 for other errors. Directories that one may not read or that have just gone are
    // always passed over.
    [[nodiscard]] static int findMatchingPaths(std::vector<std::string>* paths, const char* pattern,
                                               bool skipsAllErrors = false);

    // Calls the visitor with every path below the root whose name matches the shell pattern. Links aren't followed.
    using Visitor = std::function<void(const std::string& path)>;
    static int visitTree(const std::string& root, const std::string& pattern, const Visitor& visitor,
                         bool isSorted = false);

    // Makes room for a new file: path becomes path.1, path.1 becomes path.2, and so on; path.MAXIMUM is removed.
    // Stops at the first failure, and returns the number of the file that stayed, or -1 for the path itself.
    static int rollFileChain(const std::string& path, int maximumSuffix);
};

}  // namespace Tarnwell::qens
