/*
 * Tests the file functions on real files in a temporary directory. The fixture makes that the
 * current directory, so the tests can use short relative paths, and afterwards goes back and
 * removes it with all its content. Covered are opening, locking under signals, extending,
 * directories with pattern search, and rotation.
 */
#include "qoxut_fileutil.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <thread>

using namespace Tarnwell;
using testing::UnorderedElementsAre;
using Util = qoxut::FileUtil;

namespace {

// Runs in a new directory of its own.
class FileUtil : public testing::Test {
protected:
    void SetUp() override {
        // Kept first, since TearDown needs it to leave the temporary directory before removing
        // that.
        ASSERT_EQ(Util::currentDirectory(&d_before), 0);
        ASSERT_EQ(Util::createTemporaryDirectory(&d_directory, testing::TempDir()), 0);
        ASSERT_EQ(Util::changeDirectory(d_directory.c_str()), 0);
    }
    void TearDown() override {
        EXPECT_EQ(Util::changeDirectory(d_before.c_str()), 0);
        EXPECT_EQ(Util::remove(d_directory, true), 0);
    }

    static void write(const char* path, const char* content) { std::ofstream(path) << content; }
    static std::string read(const char* path) { return (std::ostringstream() << std::ifstream(path).rdbuf()).str(); }

    std::string d_before, d_directory;
};

}  // namespace

TEST_F(FileUtil, emptiesOnlyWhatItIsToWriteAnew) {
    const struct {
        bool isWritable, isExisting, appends;
        // Without emptying or appending, the three bytes replace "old" and leave "content"
        // standing.
        const char* content;  // after writing "new"
    } cases[] = {
        {true, true, false, "newcontent"}, {true, true, true, "oldcontentnew"}, {true, false, false, "new"},
        {true, false, true, "new"},        {false, true, true, "oldcontent"},   {false, false, false, "oldcontent"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        int descriptor = Util::open("file", c.isWritable, c.isExisting, c.appends);
        // There is no file yet, so opening one said to exist fails, and closing the result fails
        // as well.
        EXPECT_EQ(Util::close(descriptor), c.isExisting ? -1 : 0);

        write("file", "oldcontent");
        descriptor = Util::open("file", c.isWritable, c.isExisting, c.appends);
        EXPECT_EQ(Util::write(descriptor, "new", 3), c.isWritable ? 3 : -1);
        EXPECT_EQ(Util::close(descriptor), 0);
        EXPECT_EQ(read("file"), c.content);
        // The next case must again begin without a file.
        Util::remove("file");
    }
}

TEST_F(FileUtil, waitsForALockThroughSignals) {
    // The lock of an open file keeps out even its own process.
    const int holder = Util::open("file", true, false);
    struct flock whole {};
    whole.l_type = F_WRLCK;
    ASSERT_EQ(fcntl(holder, F_OFD_SETLK, &whole), 0);
    const int descriptor = Util::open("file", true, true);
    EXPECT_EQ(Util::tryLock(descriptor, false), 1);

    struct sigaction action = {}, oldAction = {};
    // With SA_RESTART the system could resume the wait by itself, and the retry in lock would go
    // untested.
    action.sa_handler = [](int) {};  // without SA_RESTART
    sigaction(SIGALRM, &action, &oldAction);
    // The thread id is taken here, in the thread that is going to wait. Closing the holder after
    // the last signal releases the lock and lets the wait end.
    std::thread interrupter([holder, waiter = pthread_self()] {
        for (int i = 0; i < 10'000; ++i) pthread_kill(waiter, SIGALRM);
        close(holder);
    });
    EXPECT_EQ(Util::lock(descriptor, true), 0);
    interrupter.join();
    // Ignoring comes before restoring, because a late SIGALRM under the default action would end
    // the process.
    signal(SIGALRM, SIG_IGN);  // drops one that is still on its way
    sigaction(SIGALRM, &oldAction, nullptr);

    Util::close(descriptor);
    // A closed descriptor is a real failure, which must end the loop in lock.
    EXPECT_EQ(Util::lock(descriptor, true), -1);
}

TEST_F(FileUtil, extendsWithZeros) {
    write("file", "0123456789");
    const int descriptor = Util::open("file", true, true);
    // Growing from 10 to 25 bytes with chunks of 0 is refused, while the next call passes with the
    // same chunk size because 5 bytes are there already.
    EXPECT_EQ(Util::extendFile(descriptor, 25, true, 0), -1);
    EXPECT_EQ(Util::extendFile(descriptor, 5, true, 0), 0);
    EXPECT_EQ(Util::fileSize("file"), 10);
    EXPECT_EQ(Util::extendFile(descriptor, 25, true, 8), 0);
    EXPECT_EQ(Util::extendFile(descriptor, 30, false, 0), 0);
    // The 10 bytes are followed by 15 zeros from the first extension and 5 from the second.
    EXPECT_EQ(read("file"), "0123456789" + std::string(20, '\0'));

    qent::Datetime time;
    EXPECT_EQ(Util::modificationTime(&time, "file"), 0);
    EXPECT_GT(time, qent::Datetime(2020, 1, 1));
    EXPECT_GT(Util::availableSpace(descriptor), 0);
    EXPECT_EQ(Util::availableSpace("none"), -1);
    EXPECT_GE(Util::fileSizeLimit(), 30);
    Util::close(descriptor);
}

TEST_F(FileUtil, makesAndSearchesDirectories) {
    // With false, the last name is taken as a file's, so only a/b is made.
    EXPECT_EQ(Util::makeDirectories("a/b/c.txt", false), 0);
    EXPECT_FALSE(Util::exists("a/b/c.txt"));
    write("a/b/c.txt", "");
    EXPECT_EQ(Util::makeDirectories("a/b/c.txt", true), 0);
    // A regular file stands where a parent directory would be needed.
    EXPECT_EQ(Util::makeDirectories("a/b/c.txt/d", true), -1);
    EXPECT_EQ(Util::makeDirectories("a/.d", true), 0);

    // The old entry must be gone after the search, which replaces the content of the vector.
    std::vector<std::string> paths{"old"};
    Util::matchingPaths(&paths, "a/.*");
    Util::forEachMatchingPath("*/*/*.txt", [&](const std::string& path) { paths.push_back(path); });
    EXPECT_THAT(paths, UnorderedElementsAre("a/.d", "a/b/c.txt"));
}

TEST_F(FileUtil, rotatesFilesAndNeverRemovesMore) {
    write("log", "0");
    write("log.0", "kept");
    write("log.1", "1");
    write("log.3", "3");
    EXPECT_EQ(Util::rotateNumberedFiles("log", 0), -1);
    EXPECT_EQ(Util::rotateNumberedFiles("log", 3), 0);
    // The old log.3 is dropped, log.1 becomes log.2 and log becomes log.1. As there was no log.2,
    // log.3 is now missing and reads as empty, and log.0 is no part of the chain.
    EXPECT_EQ(read("log.0") + read("log.1") + read("log.2") + read("log.3"), "kept01");

    // A directory with content now takes the highest place. It can't make way, so the rotation
    // reports 3 and leaves it there.
    ASSERT_EQ(Util::makeDirectories("log.3/full", true), 0);
    EXPECT_EQ(Util::rotateNumberedFiles("log", 3), 3);
    EXPECT_TRUE(Util::isDirectory("log.3/full"));
}
