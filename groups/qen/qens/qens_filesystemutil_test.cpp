/*
 * Tests the file functions on real files, and ProcessUtil on the running test process. The fixture
 * gives each file test a temporary directory of its own and removes it with all contents
 * afterwards, so tests can reuse names such as "file". Its write and read go through standard
 * streams, which makes them an independent check of what the tested functions did. Tests of locks
 * and process numbers fork a child that reports back through its exit status.
 */
#include "qens_filesystemutil.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "qens_processutil.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using Util = qens::FilesystemUtil;

namespace {

class Filesystem : public testing::Test {
protected:
    // The directory's name is the prefix with eight characters joined on directly. Constructors
    // can't use ASSERT macros, hence EXPECT.
    Filesystem() { EXPECT_EQ(Util::createTemporaryDirectory(&d_directory, testing::TempDir()), 0); }
    ~Filesystem() override { EXPECT_EQ(Util::remove(d_directory, true), 0); }

    std::string path(const std::string& name) const { return d_directory + '/' + name; }
    std::string write(const std::string& name, const std::string& content) const {
        // The stream replaces old content, and it is flushed and closed at the end of this
        // statement, before the path is returned.
        std::ofstream(path(name)) << content;
        return path(name);
    }
    // A missing file reads as empty, so tests that care about the difference also ask exists.
    std::string read(const std::string& name) const {
        std::ostringstream content;
        content << std::ifstream(path(name)).rdbuf();
        return content.str();
    }

    std::string d_directory;
};

}  // namespace

TEST_F(Filesystem, opensByPolicy) {
    const struct {
        bool exists;
        Util::OpenPolicy openPolicy;
        Util::IoPolicy ioPolicy;
        Util::TruncatePolicy truncatePolicy;
        const char* content;  // after writing "new"; null: it can't be opened
    } cases[] = {
        {true, Util::OPEN_EXISTING, Util::READ_WRITE, Util::KEEP, "newcontent"},
        {true, Util::OPEN_EXISTING, Util::WRITE_ONLY, Util::TRUNCATE, "new"},
        {true, Util::OPEN_EXISTING, Util::READ_APPEND, Util::KEEP, "oldcontentnew"},
        {true, Util::OPEN_EXISTING, Util::READ_ONLY, Util::KEEP, "oldcontent"},
        {true, Util::OPEN_EXISTING, Util::READ_ONLY, Util::TRUNCATE, nullptr},
        {true, Util::OPEN_EXISTING, Util::APPEND_ONLY, Util::TRUNCATE, nullptr},
        {true, Util::OPEN_OR_CREATE, Util::READ_ONLY, Util::TRUNCATE, nullptr},
        {true, Util::OPEN_OR_CREATE, Util::APPEND_ONLY, Util::TRUNCATE, "new"},
        {true, Util::CREATE_NEW, Util::READ_WRITE, Util::KEEP, nullptr},
        {false, Util::OPEN_EXISTING, Util::READ_WRITE, Util::KEEP, nullptr},
        {false, Util::CREATE_NEW, Util::READ_WRITE, Util::KEEP, "new"},
        {false, Util::OPEN_OR_CREATE, Util::READ_APPEND, Util::KEEP, "new"},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto& c = cases[i];
        SCOPED_TRACE(i);
        if (c.exists) write("file", "oldcontent");
        const int descriptor = Util::open(path("file").c_str(), c.openPolicy, c.ioPolicy, c.truncatePolicy);
        EXPECT_EQ(descriptor != -1, c.content != nullptr);
        if (descriptor != -1) {
            // A descriptor opened for reading alone opens fine but refuses the write.
            EXPECT_EQ(Util::write(descriptor, "new", 3), c.ioPolicy == Util::READ_ONLY ? -1 : 3);
            EXPECT_EQ(Util::close(descriptor), 0);
            // The number is no longer open, which close tells apart from its other failures.
            EXPECT_EQ(Util::close(descriptor), -1);
            EXPECT_EQ(read("file"), c.content);
        } else if (c.exists) {
            // A refused open must not have emptied the file on the way.
            EXPECT_EQ(read("file"), "oldcontent");
        }
        // The result is ignored, since some cases leave no file behind.
        Util::remove(path("file"));
    }
}

TEST_F(Filesystem, createsPrivateFilesForTheirOwnerOnly) {
    std::string name;
    const int descriptor = Util::createTemporaryFile(&name, path("t"));
    struct stat status {};
    ASSERT_EQ(fstat(descriptor, &status), 0);
    // The mask strips the file type, leaving the permission bits.
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(Util::open(name.c_str(), Util::CREATE_NEW_PRIVATE, Util::READ_WRITE), -1);
    Util::close(descriptor);
    EXPECT_EQ(Util::createPrivateDirectory(path("d")), 0);
    EXPECT_EQ(Util::createPrivateDirectory(path("d")), Util::ALREADY_EXISTS);
    EXPECT_EQ(Util::createPrivateDirectory(path("missing/d")), Util::NO_SUCH_PARENT);
}

// The first descriptor that a process gets is 3, as is ALREADY_EXISTS.
TEST_F(Filesystem, createsOneTemporaryFileWhateverItsDescriptor) {
    // Whatever holds descriptor 3 is parked at 100 or higher, which frees 3 for the temporary
    // file. If nothing holds it, saved is -1 and there is nothing to restore.
    const int saved = fcntl(3, F_DUPFD, 100);
    close(3);
    std::string name;
    const int descriptor = Util::createTemporaryFile(&name, path("t"));
    EXPECT_EQ(descriptor, 3);
    Util::close(descriptor);
    if (saved != -1) dup2(saved, 3), close(saved);

    // Failure leaves name alone, so it still holds the path of the file, which the search below
    // must find as the single entry. A retry after success would have left more files.
    EXPECT_EQ(Util::createTemporaryDirectory(&name, path("missing/t")), Util::NO_SUCH_PARENT);
    std::vector<std::string> found;
    EXPECT_EQ(Util::findMatchingPaths(&found, path("*").c_str()), 1);
    EXPECT_THAT(found, ElementsAre(name));
}

TEST_F(Filesystem, seeksMapsAndGrows) {
    const int descriptor = Util::open(write("file", "0123").c_str(), Util::OPEN_EXISTING, Util::READ_WRITE);
    // One byte before the end of four is position 3.
    EXPECT_EQ(Util::seek(descriptor, -1, Util::SEEK_FROM_END), 3);
    EXPECT_EQ(Util::seek(descriptor, 0, Util::Whence(3)), -1);
    // The size goes from 4 to 6 and then to 10,000; asking for 5 leaves it there. That makes 9996
    // zeros after the four digits.
    EXPECT_EQ(Util::growFile(descriptor, 6), 0);
    EXPECT_EQ(Util::growFile(descriptor, 10'000, true), 0);
    EXPECT_EQ(Util::growFile(descriptor, 5), 0);
    EXPECT_EQ(read("file"), "0123" + std::string(9996, '\0'));

    void* address = nullptr;
    // The offset must be a multiple of the page size, so this assumes pages of 4096 bytes. The
    // file's 10,000 bytes cover the whole mapped range.
    ASSERT_EQ(Util::map(descriptor, &address, 4096, 4096, Util::ACCESS_READ | Util::ACCESS_WRITE), 0);
    *static_cast<char*>(address) = 'x';
    EXPECT_EQ(Util::sync(address, 4096, true), 0);
    EXPECT_EQ(Util::unmap(address, 4096), 0);
    EXPECT_EQ(read("file")[4096], 'x');
    // An offset of 1 isn't aligned to a page. The address still holds the old mapping before this
    // call, so the null below shows that failure resets it.
    EXPECT_EQ(Util::map(descriptor, &address, 1, 4096, Util::ACCESS_READ), -1);
    EXPECT_EQ(address, nullptr);
    Util::close(descriptor);
}

TEST_F(Filesystem, goesBeyondWhat32BitsCount) {
    // 5,368,709,120 bytes, above the 4,294,967,296 that 32 bits can count.
    constexpr int64_t size = int64_t{5} << 30;  // a hole, which takes no space
    const std::string file = write("file", "");
    const int descriptor = Util::open(file.c_str(), Util::OPEN_EXISTING, Util::READ_APPEND);
    ASSERT_EQ(Util::growFile(descriptor, size), 0);
    EXPECT_EQ(Util::writeAll(descriptor, "end"), 0);
    // Appending moves the position from 0 to the end before writing, so it now stands behind the
    // three new bytes.
    EXPECT_EQ(Util::seek(descriptor, 0, Util::SEEK_FROM_CURRENT), size + 3);
    EXPECT_EQ(Util::getFileSize(file.c_str()), size + 3);

    // The second time is the start of the year 2100. A file system that keeps such times at its
    // signed 32-bit maximum stores 03:14:07 on 19 January 2038, still later than the midnight
    // compared with below.
    const timespec times[] = {{0, 0}, {4'102'444'800, 0}};
    ASSERT_EQ(futimens(descriptor, times), 0);
    qent::Datetime time;
    EXPECT_EQ(Util::getLastModificationTime(&time, file.c_str()), 0);
    EXPECT_GT(time, qent::Datetime(2038, 1, 19));  // some file systems stop there
    Util::close(descriptor);
}

TEST_F(Filesystem, locksOutOtherProcesses) {
    const std::string file = write("file", "");
    const int descriptor = Util::open(file.c_str(), Util::OPEN_EXISTING, Util::READ_WRITE);
    const auto tryLockElsewhere = [&](bool isWriteLock) {
        const pid_t child = fork();
        // These locks don't conflict within one process, so a child has to try. It opens the file
        // itself, and _exit hands over the result without running the test framework's cleanup.
        if (child == 0) _exit(Util::tryLock(open(file.c_str(), O_RDWR), isWriteLock));
        int status = 0;
        waitpid(child, &status, 0);
        return WEXITSTATUS(status);
    };
    EXPECT_EQ(Util::lock(descriptor, true), 0);
    EXPECT_EQ(tryLockElsewhere(false), Util::LOCKED_BY_OTHERS);
    // Locking again replaces the write lock with a read lock, which others can share.
    EXPECT_EQ(Util::lock(descriptor, false), 0);
    EXPECT_EQ(tryLockElsewhere(false), 0);
    EXPECT_EQ(tryLockElsewhere(true), Util::LOCKED_BY_OTHERS);
    EXPECT_EQ(Util::unlock(descriptor), 0);
    // The child's lock ends with the child, so it needs no unlocking.
    EXPECT_EQ(tryLockElsewhere(true), 0);
    Util::close(descriptor);
    EXPECT_EQ(Util::tryLock(descriptor, true), -1);
}

TEST_F(Filesystem, tellsWhatStandsBehindAPath) {
    const std::string file = write("file", "12345");
    const timespec times[] = {{0, 0}, {1'600'000'000, 700'000'000}};
    // The 0.7 seconds must be dropped, not rounded: 1,600,000,000 seconds are 12:26:40 on that
    // day.
    utimensat(AT_FDCWD, file.c_str(), times, 0);
    qent::Datetime time;
    EXPECT_EQ(Util::getLastModificationTime(&time, file.c_str()), 0);
    EXPECT_EQ(time, qent::Datetime(2020, 9, 13, 12, 26, 40));
    EXPECT_EQ(Util::getLastModificationTime(&time, path("none").c_str()), -1);
    EXPECT_EQ(Util::getFileSize(file.c_str()), 5);
    EXPECT_GT(Util::getAvailableSpace(file.c_str()), 0);
    EXPECT_EQ(Util::getAvailableSpace(-1), -1);
    EXPECT_GT(Util::getFileSizeLimit(), 0);

    // The target is relative to the link's own directory, so renaming the file below leaves the
    // link dangling.
    ASSERT_EQ(symlink("file", path("link").c_str()), 0);
    EXPECT_TRUE(Util::isRegularFile(path("link").c_str(), true));
    EXPECT_FALSE(Util::isRegularFile(path("link").c_str()));
    EXPECT_TRUE(Util::isDirectory(d_directory.c_str()));
    EXPECT_EQ(Util::rename(file.c_str(), path("moved").c_str()), 0);
    EXPECT_FALSE(Util::exists(path("link").c_str()));
}

TEST_F(Filesystem, makesSearchesAndRemovesTrees) {
    EXPECT_EQ(Util::createDirectories(path("a/b/c.txt"), false), 0);
    write("a/b/c.txt", "");
    write("a/d.txt", "");
    write("a/.hidden.txt", "");
    EXPECT_EQ(Util::createDirectories(path("a/b/c.txt/d"), true), Util::NO_SUCH_PARENT);
    // Leads back to the root of the search, so following it would never end.
    ASSERT_EQ(symlink(d_directory.c_str(), path("a/b/loop").c_str()), 0);

    std::vector<std::string> found;
    EXPECT_EQ(Util::findMatchingPaths(&found, path("a/*").c_str()), 2);
    EXPECT_THAT(found, UnorderedElementsAre(path("a/b"), path("a/d.txt")));
    // The pattern can match "." and ".." too; they are filtered out, which leaves the hidden file.
    EXPECT_EQ(Util::findMatchingPaths(&found, path("a/.*").c_str()), 1);
    EXPECT_EQ(Util::findMatchingPaths(&found, path("none*").c_str()), 0);
    found.clear();
    EXPECT_EQ(Util::visitTree(
                  d_directory, "*.txt", [&](const std::string& name) { found.push_back(name); }, true),
              0);
    EXPECT_THAT(found, ElementsAre(path("a/b/c.txt"), path("a/d.txt")));
    // The root is a file and can't be listed, so the empty visitor is never called.
    EXPECT_EQ(Util::visitTree(path("a/d.txt"), "*", {}), -1);

    EXPECT_EQ(Util::remove(path("a")), -1);
    EXPECT_EQ(Util::remove(path("a"), true), 0);
    EXPECT_EQ(Util::remove(path("a"), true), -1);
    // Removing the tree took away the loop link, not the directory it led to.
    EXPECT_TRUE(Util::exists(d_directory.c_str()));
}

TEST_F(Filesystem, rollsNumberedFiles) {
    write("log", "0");
    write("log.1", "1");
    write("log.3", "3");
    EXPECT_EQ(Util::rollFileChain(path("log"), 3), 0);
    // The old file 3 is gone, and the missing file 2 doesn't stop the others from moving up.
    EXPECT_EQ(read("log.1") + read("log.2"), "01");
    EXPECT_FALSE(Util::exists(path("log").c_str()) || Util::exists(path("log.3").c_str()));
    EXPECT_EQ(Util::rollFileChain(path("log"), 0), -1);

    // A directory in the way loses nothing.
    ASSERT_EQ(Util::createDirectories(path("log.3/full"), true), 0);
    // unlink can't remove a directory, so the roll stops before the first rename and names number
    // 3.
    EXPECT_EQ(Util::rollFileChain(path("log"), 3), 3);
    EXPECT_EQ(read("log.1") + read("log.2"), "01");
    EXPECT_TRUE(Util::exists(path("log.3/full").c_str()));
}

TEST_F(Filesystem, changesTheWorkingDirectory) {
    std::string before, inside;
    ASSERT_EQ(Util::getWorkingDirectory(&before), 0);
    ASSERT_EQ(Util::setWorkingDirectory(d_directory), 0);
    EXPECT_EQ(Util::getWorkingDirectory(&inside), 0);
    // The system reports the path without links, so this holds only if the temporary directory's
    // path contains none.
    EXPECT_EQ(inside, d_directory);
    EXPECT_EQ(Util::setWorkingDirectory(path("none")), -1);
    // Goes back before the fixture removes the directory.
    EXPECT_EQ(Util::setWorkingDirectory(before), 0);
}

TEST(ProcessUtil, namesTheProcess) {
    std::string path;
    ASSERT_EQ(qens::ProcessUtil::getPathToExecutable(&path), 0);
    EXPECT_EQ(path.substr(path.rfind('/')), "/qens_test");
    std::string commandLine;
    // Arguments are separated by null characters there, so this reads just the first one.
    std::getline(std::ifstream("/proc/self/cmdline"), commandLine, '\0');
    EXPECT_EQ(qens::ProcessUtil::getProcessName(), commandLine);
}

TEST(ProcessUtil, knowsTheNumberOfAForkedProcessToo) {
    const auto isRight = [] { return qens::ProcessUtil::getProcessId() == getpid(); };
    EXPECT_TRUE(isRight());
    const pid_t child = fork();
    // A process number stored before the fork would be wrong in the child.
    if (child == 0) _exit(isRight() ? 0 : 1);
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
}
