/*
 * Wraps POSIX calls and std::filesystem in static functions that tell failure by their result,
 * often -1 with errno set by the system call. Policies become open flags through the two toFlags
 * overloads; read, write and open go through repeatInterrupted, while close and the locks treat a
 * signal in their own way. Locking shares lockFile, and temporary files and directories share
 * createTemporary, which proposes names until one can be created exclusively. Nothing is kept
 * between calls, but locks and the working directory belong to the whole process.
 */
#include "qens_filesystemutil.h"

#include <errno.h>
#include <fcntl.h>
#include <fnmatch.h>
#include <glob.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <limits>
#include <memory>
#include <new>
#include <random>

#include "qent_epochutil.h"
#include "qors_assert.h"
#include "qors_descriptor.h"

namespace Tarnwell::qens {

namespace {

namespace fs = std::filesystem;

// Repeats the call while a signal ends it before it has done anything. A transfer that a signal
// cuts short returns its count, not -1, so repeating can't write the same bytes twice.
template <class Call>
auto repeatInterrupted(Call call) {
    while (true) {
        const auto result = call();
        if (result != -1 || errno != EINTR) return result;
    }
}

int toFlags(FilesystemUtil::IoPolicy policy) {
    switch (policy) {
        case FilesystemUtil::READ_ONLY:
            return O_RDONLY;
        case FilesystemUtil::WRITE_ONLY:
            return O_WRONLY;
        case FilesystemUtil::APPEND_ONLY:
            return O_WRONLY | O_APPEND;
        case FilesystemUtil::READ_WRITE:
            return O_RDWR;
        case FilesystemUtil::READ_APPEND:
            return O_RDWR | O_APPEND;
    }
    // Reached for a value outside the enumeration. If the assertion lets it pass, the fallback is
    // the mode that can't write.
    QORS_ASSERT_OPT(!"Unknown IO policy");
    return O_RDONLY;
}

int toFlags(FilesystemUtil::OpenPolicy policy) {
    switch (policy) {
        case FilesystemUtil::OPEN_EXISTING:
            return 0;
        case FilesystemUtil::CREATE_NEW:
        case FilesystemUtil::CREATE_NEW_PRIVATE:
            // With O_EXCL the check and the creation are one step: an existing name, even a
            // dangling link, fails with EEXIST. The private variant differs in the mode that open
            // chooses.
            return O_CREAT | O_EXCL;
        case FilesystemUtil::OPEN_OR_CREATE:
            return O_CREAT;
    }
    QORS_ASSERT_OPT(!"Unknown open policy");
    return 0;
}

int lockFile(int descriptor, int command, short type) {
    // Zeroed l_start and l_len mean from the first byte to the end of the file, however far it
    // grows later.
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    return fcntl(descriptor, command, &lock);
}

bool getStatus(struct stat* status, const char* path, bool followsLinks) {
    return (followsLinks ? stat(path, status) : lstat(path, status)) == 0;
}

// Without following links, a link to a directory has the type S_IFLNK and so counts neither as a
// directory nor as a regular file.
bool hasType(const char* path, bool followsLinks, mode_t type) {
    struct stat status {};
    return getStatus(&status, path, followsLinks) && (status.st_mode & S_IFMT) == type;
}

// f_bavail counts units of f_frsize and leaves out blocks kept for privileged users. Both are
// widened before multiplying: 2,000,000 blocks of 4096 bytes are 8,192,000,000 bytes, more than 32
// bits hold.
int64_t availableSpace(int result, const struct statvfs& status) {
    return result == 0 ? int64_t(status.f_bavail) * int64_t(status.f_frsize) : -1;
}

bool isDots(const std::string& path) {
    const std::string name = fs::path(path).filename();
    return name == "." || name == "..";
}

// Tries new names until create(name) succeeds with one.
template <class Create>
void createTemporary(std::string* path, const std::string& prefix, Create create) {
    // Any failure uses up an attempt, not just a name that is taken. The path is stored on success
    // alone; the callers' lambdas keep the outcome of the last attempt, which they then return.
    for (int attempt = 0; attempt < 10; ++attempt) {
        std::string candidate = FilesystemUtil::makeUnsafeTemporaryFilename(prefix);
        if (!create(candidate)) continue;
        *path = std::move(candidate);
        return;
    }
}

}  // namespace

int FilesystemUtil::open(const char* path, OpenPolicy openPolicy, IoPolicy ioPolicy, TruncatePolicy truncatePolicy) {
    int flags = toFlags(ioPolicy) | toFlags(openPolicy) | O_CLOEXEC;
    // With the CREATE_NEW policies TRUNCATE has no effect, as a new file is empty anyway.
    if (truncatePolicy == TRUNCATE && (openPolicy == OPEN_EXISTING || openPolicy == OPEN_OR_CREATE)) {
        const bool appends = ioPolicy == APPEND_ONLY || ioPolicy == READ_APPEND;
        // POSIX leaves O_TRUNC together with O_RDONLY undefined, so the combination is refused
        // before the file is touched. Appending with TRUNCATE is accepted for OPEN_OR_CREATE but
        // not for OPEN_EXISTING.
        if (ioPolicy == READ_ONLY || (openPolicy == OPEN_EXISTING && appends)) {
            errno = EINVAL;
            return -1;
        }
        flags |= O_TRUNC;
    }
    // The umask still takes bits away: 0666 becomes 0644 under 022. The mode matters only when the
    // call creates the file.
    const mode_t mode = openPolicy == CREATE_NEW_PRIVATE ? 0600 : 0666;
    return qors::Descriptor::keepOffStandardStreams(repeatInterrupted([&] { return ::open(path, flags, mode); }));
}

// Not repeated on EINTR: the number may already belong to a file that another thread has just
// opened, and a second close would hit that one.
int FilesystemUtil::close(int descriptor) {
    // Linux has closed the descriptor when it reports EINTR.
    if (::close(descriptor) == 0 || errno == EINTR) return 0;
    return errno == EBADF ? -1 : CLOSE_FAILED;
}

int64_t FilesystemUtil::seek(int descriptor, int64_t offset, Whence whence) {
    static_assert(SEEK_FROM_BEGINNING == SEEK_SET && SEEK_FROM_CURRENT == SEEK_CUR && SEEK_FROM_END == SEEK_END);
    // lseek knows further modes on Linux, beyond SEEK_END; they are refused here.
    if (whence < SEEK_FROM_BEGINNING || whence > SEEK_FROM_END) return -1;
    return lseek(descriptor, offset, whence);
}

// Returns 0 at the end of the file. The count must not be negative, since the cast would turn it
// into a huge size.
int FilesystemUtil::read(int descriptor, void* buffer, int count) {
    return int(repeatInterrupted([&] { return ::read(descriptor, buffer, size_t(count)); }));
}

int FilesystemUtil::write(int descriptor, const void* bytes, int count) {
    return int(repeatInterrupted([&] { return ::write(descriptor, bytes, size_t(count)); }));
}

int FilesystemUtil::writeAll(int descriptor, std::string_view bytes, size_t* numWritten) {
    std::string_view rest = bytes;
    while (!rest.empty()) {
        // write takes an int, so a longer text goes out in pieces: of 3,000,000,000 bytes, the
        // first call asks for 2,147,483,647.
        const int count = write(descriptor, rest.data(), int(std::min(rest.size(), size_t{INT_MAX})));
        // A count of 0 ends the loop as well, which would otherwise spin without progress.
        if (count <= 0) break;
        rest.remove_prefix(size_t(count));
    }
    if (numWritten) *numWritten = bytes.size() - rest.size();
    return rest.empty() ? 0 : -1;
}

int FilesystemUtil::map(int descriptor, void** address, int64_t offset, int64_t size, int accessMode) {
    static_assert(ACCESS_READ == PROT_READ && ACCESS_WRITE == PROT_WRITE && ACCESS_EXECUTE == PROT_EXEC);
    *address = nullptr;
    // Where size_t has 32 bits, the cast below would silently cut a larger size.
    if (size < 0 || uint64_t(size) > std::numeric_limits<size_t>::max()) return -1;
    // The mask keeps the three access bits. mmap itself refuses a size of 0 and an offset that is
    // no multiple of the page size.
    void* const mapped = mmap(nullptr, size_t(size), accessMode & 7, MAP_SHARED, descriptor, offset);
    if (mapped == MAP_FAILED) return -1;
    *address = mapped;
    return 0;
}

int FilesystemUtil::unmap(void* address, int64_t size) { return munmap(address, size_t(size)); }

int FilesystemUtil::sync(void* address, int64_t size, bool waits) {
    return msync(address, size_t(size), waits ? MS_SYNC : MS_ASYNC) == 0 ? 0 : errno;
}

int FilesystemUtil::lock(int descriptor, bool isWriteLock) {
    if (lockFile(descriptor, F_SETLKW, isWriteLock ? F_WRLCK : F_RDLCK) == 0) return 0;
    // The wait isn't resumed after a signal, so a caller can use one, such as an alarm, to give up
    // waiting.
    return errno == EINTR ? int(INTERRUPTED) : -1;
}

int FilesystemUtil::tryLock(int descriptor, bool isWriteLock) {
    if (lockFile(descriptor, F_SETLK, isWriteLock ? F_WRLCK : F_RDLCK) == 0) return 0;
    // POSIX allows either error number for a lock that another process holds.
    return errno == EAGAIN || errno == EACCES ? int(LOCKED_BY_OTHERS) : -1;
}

int FilesystemUtil::unlock(int descriptor) { return lockFile(descriptor, F_SETLK, F_UNLCK); }

int FilesystemUtil::rename(const char* oldPath, const char* newPath) { return ::rename(oldPath, newPath); }

int FilesystemUtil::remove(const std::string& path, bool recursive) {
    std::error_code error;
    const auto count = recursive ? fs::remove_all(path, error) : uintmax_t(fs::remove(path, error));
    // Removing nothing is no error to std::filesystem, just a count of 0; here it gives -1.
    return error || count == 0 ? -1 : 0;
}

// access follows links, so a dangling link doesn't exist by this measure.
bool FilesystemUtil::exists(const char* path) { return access(path, F_OK) == 0; }

bool FilesystemUtil::isRegularFile(const char* path, bool followsLinks) { return hasType(path, followsLinks, S_IFREG); }

bool FilesystemUtil::isDirectory(const char* path, bool followsLinks) { return hasType(path, followsLinks, S_IFDIR); }

// Inode numbers are unique only within a device, hence both comparisons. While the descriptor is
// open its inode can't be given to a new file, so a replacement at the same path is told apart.
bool FilesystemUtil::isAt(int descriptor, const char* path, bool followsLinks) {
    struct stat opened {
    }, found{};
    return fstat(descriptor, &opened) == 0 && getStatus(&found, path, followsLinks) && opened.st_ino == found.st_ino &&
           opened.st_dev == found.st_dev;
}

int FilesystemUtil::getLastModificationTime(qent::Datetime* time, const char* path) {
    struct stat status {};
    if (stat(path, &status)) return -1;
    // Checked before the conversion, so that it gets no time beyond what Datetime covers. The
    // added seconds of one day let the last day count up to its final second.
    if (status.st_mtime < qent::EpochUtil::toTimeInterval(qent::Datetime::firstDay()).seconds() ||
        status.st_mtime >= qent::EpochUtil::toTimeInterval(qent::Datetime::lastDay()).seconds() + 86'400) {
        errno = EOVERFLOW;
        return -1;
    }
    *time = qent::EpochUtil::fromTimeInterval({status.st_mtime, 0});
    return 0;
}

int64_t FilesystemUtil::getFileSize(const char* path) {
    struct stat status {};
    return stat(path, &status) == 0 ? status.st_size : -1;
}

int64_t FilesystemUtil::getFileSize(int descriptor) {
    struct stat status {};
    return fstat(descriptor, &status) == 0 ? status.st_size : -1;
}

int64_t FilesystemUtil::getFileSizeLimit() {
    struct rlimit limit {};
    if (getrlimit(RLIMIT_FSIZE, &limit)) return -1;
    // No limit is the largest unsigned value on Linux; cast directly it would become -1, which
    // means failure here.
    return int64_t(std::min<uint64_t>(limit.rlim_cur, INT64_MAX));
}

int64_t FilesystemUtil::getAvailableSpace(const char* path) {
    struct statvfs status {};
    const int result = statvfs(path, &status);
    return availableSpace(result, status);
}

int64_t FilesystemUtil::getAvailableSpace(int descriptor) {
    struct statvfs status {};
    const int result = fstatvfs(descriptor, &status);
    return availableSpace(result, status);
}

int FilesystemUtil::growFile(int descriptor, int64_t size, bool reservesSpace) {
    const int64_t oldSize = getFileSize(descriptor);
    if (oldSize == -1) return -1;
    // This also keeps ftruncate from cutting a file that is longer than asked for.
    if (oldSize >= size) return 0;
    // Leaves a hole that gets its blocks when it is written to.
    if (!reservesSpace) return ftruncate(descriptor, size);
    // posix_fallocate returns the error number instead of setting errno. Starting at 0 reserves
    // space for holes in the old part too.
    errno = posix_fallocate(descriptor, 0, size);
    return errno ? -1 : 0;
}

int FilesystemUtil::getWorkingDirectory(std::string* path) {
    std::error_code error;
    const fs::path current = fs::current_path(error);
    if (error) return -1;
    *path = current;
    return 0;
}

int FilesystemUtil::setWorkingDirectory(const std::string& path) { return chdir(path.c_str()); }

int FilesystemUtil::createDirectories(const std::string& path, bool isLastDirectory) {
    // For "a/b/c.txt" without isLastDirectory this is "a/b"; for a bare "c.txt" it is empty, and
    // there is nothing to make.
    const fs::path directory = isLastDirectory ? fs::path(path) : fs::path(path).parent_path();
    if (directory.empty()) return 0;
    std::error_code error;
    fs::create_directories(directory, error);
    if (!error) return 0;
    return error == std::errc::not_a_directory || error == std::errc::no_such_file_or_directory ? int(NO_SUCH_PARENT)
                                                                                                : -1;
}

int FilesystemUtil::createPrivateDirectory(const std::string& path) {
    if (mkdir(path.c_str(), 0700) == 0) return 0;
    switch (errno) {
        // Whatever has the name counts, be it a directory, a file or a link.
        case EEXIST:
            return ALREADY_EXISTS;
        case ENOENT:
        case ENOTDIR:
            return NO_SUCH_PARENT;
        default:
            return -1;
    }
}

int FilesystemUtil::createTemporaryFile(std::string* path, const std::string& prefix) {
    int descriptor = -1;
    createTemporary(path, prefix, [&](const std::string& candidate) {
        descriptor = open(candidate.c_str(), CREATE_NEW_PRIVATE, READ_WRITE);
        // Compared with -1 rather than tested for zero, because success is a descriptor and may be
        // any other number.
        return descriptor != -1;
    });
    return descriptor;
}

int FilesystemUtil::createTemporaryDirectory(std::string* path, const std::string& prefix) {
    int result = -1;
    createTemporary(path, prefix, [&](const std::string& candidate) {
        result = createPrivateDirectory(candidate);
        return result == 0;
    });
    return result;
}

std::string FilesystemUtil::makeUnsafeTemporaryFilename(const std::string& prefix) {
    static constexpr char characters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    std::random_device random;
    // The array has 62 characters and a terminating null, so sizeof is 63 and the last valid index
    // 61.
    std::uniform_int_distribution<size_t> place(0, sizeof characters - 2);
    std::string name = prefix;
    for (int i = 0; i < 8; ++i) name += characters[place(random)];
    return name;
}

int FilesystemUtil::findMatchingPaths(std::vector<std::string>* paths, const char* pattern, bool skipsAllErrors) {
    paths->clear();
    glob_t found{};
    // A nonzero result makes glob stop with GLOB_ABORTED.
    const auto endsSearch = [](const char*, int error) { return int(error != EACCES && error != ENOENT); };
    const int result = glob(pattern, GLOB_NOSORT, skipsAllErrors ? nullptr : +endsSearch, &found);
    // Frees the list on each way out, including the throw below and one from emplace_back.
    const std::unique_ptr<glob_t, void (*)(glob_t*)> guard(&found, globfree);
    for (size_t i = 0; result == 0 && i < found.gl_pathc; ++i) {
        if (!isDots(found.gl_pathv[i])) paths->emplace_back(found.gl_pathv[i]);
    }
    switch (result) {
        case 0:
        case GLOB_NOMATCH:
            return int(paths->size());
        case GLOB_NOSPACE:
            throw std::bad_alloc();
        case GLOB_ABORTED:
            return -12;
        case GLOB_NOSYS:
            return -13;
        default:
            return -14;
    }
}

int FilesystemUtil::visitTree(const std::string& root, const std::string& pattern, const Visitor& visitor,
                              bool isSorted) {
    std::error_code error;
    fs::directory_iterator next(root, error);
    if (error) return -1;
    std::vector<fs::directory_entry> entries;
    // The listing is complete before the first visit, so a visitor may delete or rename entries
    // without disturbing the iteration.
    for (; !error && next != fs::directory_iterator(); next.increment(error)) entries.push_back(*next);
    if (isSorted) std::sort(entries.begin(), entries.end());
    for (const fs::directory_entry& entry : entries) {
        // FNM_PERIOD keeps "*" from matching a leading dot. Hidden directories are still entered
        // below.
        if (fnmatch(pattern.c_str(), entry.path().filename().c_str(), FNM_PERIOD) == 0) visitor(entry.path());
        // A directory is visited before its contents. symlink_status doesn't follow links, so a
        // link back to a parent can't cause endless recursion.
        if (fs::is_directory(entry.symlink_status(error))) visitTree(entry.path(), pattern, visitor, isSorted);
    }
    return 0;
}

int FilesystemUtil::rollFileChain(const std::string& path, int maximumSuffix) {
    if (maximumSuffix < 1) return -1;
    const auto numbered = [&](int suffix) { return suffix ? path + '.' + std::to_string(suffix) : path; };
    // The oldest file goes first to free its name; one that is missing is no failure.
    if (unlink(numbered(maximumSuffix).c_str()) && errno != ENOENT) return maximumSuffix;
    // Runs downwards so that the target name has been vacated: with a maximum of 3, path.2 moves
    // to path.3, then path.1 to path.2, then path to path.1. Gaps are skipped.
    for (int suffix = maximumSuffix - 1; suffix >= 0; --suffix) {
        const std::string from = numbered(suffix);
        if (exists(from.c_str()) && rename(from.c_str(), numbered(suffix + 1).c_str())) return suffix ? suffix : -1;
    }
    return 0;
}

}  // namespace Tarnwell::qens
