#include "qutl_fileobserver.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <pty.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utmp.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <thread>

#include "qens_filesystemutil.h"
#include "qent_epochutil.h"
#include "qent_timesource.h"

using namespace Tarnwell;
using namespace Tarnwell::qutl;
using testing::AllOf;
using testing::AnyOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

namespace fs = std::filesystem;

Record makeRecord(std::string message, int severity = Severity::ERROR) {
    Record record;
    record.stamp(severity);
    record.message = std::move(message);
    return record;
}

// In a directory of its own, at a time that only the test moves.
class FileObserverTest : public testing::Test {
protected:
    FileObserverTest() {
        std::string path;
        EXPECT_EQ(qens::FilesystemUtil::createTemporaryDirectory(&path, (fs::temp_directory_path() / "log").string()),
                  0);
        directory = path;
        setTime({2024, 1, 5, 8, 30});
    }
    ~FileObserverTest() override {
        qent::CurrentTimeSource::install(d_timeBefore);
        fs::remove_all(directory);
    }

    static void setTime(const qent::Datetime& time) { s_now = qent::EpochUtil::toTimeInterval(time).seconds(); }

    std::string path(const char* name) const { return directory / name; }
    std::set<std::string> files() const {
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(directory)) names.insert(entry.path().filename());
        return names;
    }
    std::string contents(const char* name) const {
        std::ostringstream text;
        text << std::ifstream(directory / name).rdbuf();
        return text.str();
    }

    fs::path directory;

private:
    static inline std::atomic<int64_t> s_now;
    const qent::CurrentTimeSource::Function d_timeBefore =
        qent::CurrentTimeSource::install([] { return qors::TimeInterval(s_now, 0); });
};

// As a full disk: the system writes what still fits.
class FileSizeLimit {
public:
    explicit FileSizeLimit(uintmax_t size) {
        getrlimit(RLIMIT_FSIZE, &d_before);
        const rlimit limit{rlim_t(size), d_before.rlim_max};
        EXPECT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    }
    ~FileSizeLimit() {
        setrlimit(RLIMIT_FSIZE, &d_before);
        std::signal(SIGXFSZ, d_handlerBefore);
    }

private:
    rlimit d_before;
    void (*const d_handlerBefore)(int) = std::signal(SIGXFSZ, SIG_IGN);
};

}  // namespace

TEST_F(FileObserverTest, expandsTheNamesOfFiles) {
    const std::tuple<const char*, bool, const char*> cases[] = {
        {"app.%Y%M%D_%h%m%s", false, "app.20240105_083000"},
        {"app", true, "app.20240105_083000"},
        {"app.%Y", true, "app.2024"},
        {"a%%b%q%", false, "ab%q%"},
    };
    for (const auto& [pattern, appendsTimestamp, name] : cases) {
        FileObserver2 file;
        ASSERT_EQ(file.enableFileLogging(path(pattern), appendsTimestamp), 0);
        EXPECT_EQ(file.enableFileLogging(path("other"), false), 1);
        std::string fileName;
        EXPECT_TRUE(file.isFileLoggingEnabled(&fileName));
        EXPECT_EQ(fileName, path(name));
    }
}

TEST_F(FileObserverTest, startsANewFileAfterTheRecordThatFillsOne) {
    FileObserver2 file;
    file.setFormat("%m\n");
    file.rotateOnSize(1);
    std::vector<std::string> rotated;
    file.setRotationCallback([&](int status, const std::string& name) {
        EXPECT_EQ(status, 0);
        EXPECT_TRUE(file.isFileLoggingEnabled());
        rotated.push_back(fs::path(name).filename());
    });
    std::ofstream(directory / "app.log") << "old\n";
    ASSERT_EQ(file.enableFileLogging(path("app.log")), 0);
    for (const char letter : {'a', 'b', 'c'}) file.publish(makeRecord(std::string(1020, letter)), {});
    file.publish(makeRecord("d"), {});

    EXPECT_THAT(rotated, ElementsAre(HasSubstr("app.log."), "app.log.20240105_083000"));
    EXPECT_EQ(contents(rotated[0].c_str()), "old\n" + std::string(1020, 'a') + '\n');
    EXPECT_EQ(contents(rotated[1].c_str()), std::string(1020, 'b') + '\n' + std::string(1020, 'c') + '\n');
    EXPECT_EQ(contents("app.log"), "d\n");
}

TEST_F(FileObserverTest, rotatesAtMultiplesOfAnInterval) {
    const auto before =
        qent::LocalTimeOffsetSource::install([](const qent::Datetime&) { return qors::TimeInterval(0, 0); });
    const auto at = [](int minutes) { return qent::Datetime(2024, 1, 5, minutes / 60, minutes % 60); };
    const auto isRotatedAt = [&](int openMinutes, int minutes) {
        setTime(at(openMinutes));
        FileObserver2 file;
        EXPECT_EQ(file.enableFileLogging(path(std::to_string(minutes).c_str())), 0);
        file.rotateOnTimeInterval(qent::DatetimeInterval(0, qent::MICROSECONDS_PER_HOUR), at(600));
        bool isRotated = false;
        file.setRotationCallback([&](int, const std::string&) { isRotated = true; });
        setTime(at(minutes));
        file.publish(makeRecord("x"), {});
        return isRotated;
    };
    EXPECT_FALSE(isRotatedAt(510, 539));
    EXPECT_TRUE(isRotatedAt(510, 540));
    EXPECT_FALSE(isRotatedAt(602, 661));  // a file opened just after the hour has a whole one
    EXPECT_TRUE(isRotatedAt(602, 662));
    qent::LocalTimeOffsetSource::install(before);
}

TEST_F(FileObserverTest, namesItsFilesByLocalTimeIfItIsToldTo) {
    const auto before =
        qent::LocalTimeOffsetSource::install([](const qent::Datetime&) { return qors::TimeInterval(3600, 0); });
    FileObserver observer(Severity::OFF);
    FileObserver2& file = observer.file();
    observer.useLocalTime();
    EXPECT_TRUE(observer.isLocalTime());
    EXPECT_EQ(file.localTimeOffset().totalSeconds(), 3600);
    file.setFormat("%i ");
    ASSERT_EQ(file.enableFileLogging(path("app")), 0);
    observer.publish(makeRecord("x"), {});
    file.setRecordFormatFunction([](const Record& record) { return record.message; });
    observer.publish(makeRecord("own"), {});
    file.forceRotation();
    observer.useUtc();
    file.forceRotation();
    EXPECT_THAT(files(), ElementsAre("app", "app.20240105_083000", "app.20240105_093000"));
    EXPECT_EQ(contents("app.20240105_093000"), "2024-01-05T09:30:00+01:00 own");
    qent::LocalTimeOffsetSource::install(before);
}

TEST_F(FileObserverTest, triesAFailedRenameAgainOnlyAfterAnotherFileSize) {
    const std::string longName(250, 'x');  // that no suffix fits
    FileObserver2 file;
    file.setFormat("%m");
    file.rotateOnSize(1);
    ASSERT_EQ(file.enableFileLogging(path(longName.c_str())), 0);
    testing::internal::CaptureStderr();
    for (int i = 0; i < 100; ++i) file.publish(makeRecord(std::string(100, 'x')), {});
    const std::string reports = testing::internal::GetCapturedStderr();
    EXPECT_EQ(std::ranges::count(reports, '\n'), 9);
    EXPECT_THAT(reports, HasSubstr("Cannot rename " + directory.string()));
    EXPECT_EQ(contents(longName.c_str()).size(), 10'000u);
}

TEST_F(FileObserverTest, neverRotatesWhatIsNoRegularFile) {
    ASSERT_EQ(mkfifo(path("pipe").c_str(), 0600), 0);
    fs::create_symlink("/proc/self/fd/2", path("stderr"));  // as /dev/stderr is one
    testing::internal::CaptureStderr();                     // into a file
    for (const char* name : {"pipe", "stderr"}) {
        FileObserver2 file;
        file.rotateOnSize(1);
        ASSERT_EQ(file.enableFileLogging(path(name)), 0);
        for (int i = 0; i < 3; ++i) file.publish(makeRecord(std::string(2000, 'x')), {});
    }
    EXPECT_EQ(std::ranges::count(testing::internal::GetCapturedStderr(), 'x'), 6000);
    EXPECT_THAT(files(), ElementsAre("pipe", "stderr"));
}

TEST_F(FileObserverTest, goesOnAtItsNameOnceOthersHaveMovedItsFile) {
    FileObserver2 file;
    file.setFormat("%m");
    file.rotateOnSize(1);
    const fs::path before = fs::current_path();
    fs::current_path(directory);
    ASSERT_EQ(file.enableFileLogging("link"), 0);
    fs::current_path(before);
    int second = 0;
    const auto publishNextSecond = [&](const std::string& message) {
        setTime({2024, 1, 5, 8, 30, ++second});
        file.publish(makeRecord(message), {});
    };
    publishNextSecond("a");
    fs::rename(directory / "link", directory / "app.log");
    fs::create_symlink("app.log", directory / "link");
    publishNextSecond("b");
    fs::rename(directory / "app.log", directory / "old");
    file.publish(makeRecord("c"), {});
    publishNextSecond("d");
    EXPECT_EQ(contents("old"), "abc");
    EXPECT_EQ(contents("app.log"), "d");

    publishNextSecond(std::string(2000, 'e'));
    fs::resize_file(directory / "app.log", 0);
    publishNextSecond("f");
    EXPECT_EQ(contents("app.log"), "f");

    fs::rename(directory, directory.string() + ".moved");  // it can't be opened anew
    publishNextSecond("g");
    fs::rename(directory.string() + ".moved", directory);
    publishNextSecond("h");
    EXPECT_EQ(contents("app.log"), "fgh");
    EXPECT_THAT(files(), ElementsAre("app.log", "link", "old"));
}

TEST_F(FileObserverTest, rotatesNoFileThatItCannotReplaceAtItsName) {
    fs::create_directory(directory / "logs");
    FileObserver2 file;
    file.setFormat("%m");
    file.rotateOnSize(1);
    ASSERT_EQ(file.enableFileLogging(path("logs/log")), 0);
    fs::rename(directory / "logs", directory / "away");
    file.publish(makeRecord(std::string(2000, 'a')), {});
    file.publish(makeRecord("b"), {});
    EXPECT_THAT(contents("away/log"), EndsWith("ab"));

    fs::rename(directory / "away", directory / "logs");
    setTime({2024, 1, 5, 8, 31});
    file.publish(makeRecord("c"), {});
    EXPECT_THAT(contents("logs/log.20240105_083000"), EndsWith("ab"));
    EXPECT_EQ(contents("logs/log"), "c");
}

TEST_F(FileObserverTest, goesOnInItsFileUntilANewOneCanBeOpened) {
    fs::create_directory(directory / "08");
    FileObserver2 file;
    file.setFormat("%m");
    file.setRotationCallback([](int status, const std::string&) { EXPECT_EQ(status, -2); });
    ASSERT_EQ(file.enableFileLogging(path("%h/log")), 0);
    file.publish(makeRecord("a"), {});
    setTime({2024, 1, 5, 9, 0});
    file.forceRotation();
    file.publish(makeRecord("b"), {});
    fs::create_directory(directory / "09");
    setTime({2024, 1, 5, 9, 1});
    file.publish(makeRecord("c"), {});
    EXPECT_EQ(contents("08/log"), "ab");
    EXPECT_EQ(contents("09/log"), "c");
}

TEST_F(FileObserverTest, reportsWhyAFileCannotBeOpened) {
    FileObserver2 file;
    testing::internal::CaptureStderr();
    EXPECT_EQ(file.enableFileLogging(path("missing/app.log")), -1);
    EXPECT_THAT(testing::internal::GetCapturedStderr(),
                AllOf(HasSubstr("ERROR"), HasSubstr("Cannot open log file " + path("missing/app.log") +
                                                    ": No such file or directory. File logging will be disabled!\n")));
    file.publish(makeRecord("dropped"), {});
}

TEST_F(FileObserverTest, goesOnBehindTheLastWholeRecordWhenAFullDiskHasSpaceAgain) {
    FileObserver2 file;
    file.setFormat("%m\n");
    ASSERT_EQ(file.enableFileLogging(path("app.log")), 0);
    const auto publish = [&](const std::string& letters) {
        testing::internal::CaptureStderr();
        for (const char letter : letters) file.publish(makeRecord(std::string(1000, letter)), {});
        const std::string reports = testing::internal::GetCapturedStderr();
        EXPECT_THAT(reports, AnyOf(IsEmpty(), HasSubstr("Error on file stream for " + path("app.log") + ": File")));
        return std::ranges::count(reports, '\n');
    };
    EXPECT_EQ(publish("a"), 0);
    for (const char* letters : {"bcd", "fgh"}) {
        const FileSizeLimit limit(fs::file_size(path("app.log")) + 1500);
        EXPECT_EQ(publish(letters), 1);
    }
    EXPECT_EQ(publish("i"), 0);
    std::string expected;
    for (const char letter : {'a', 'b', 'f', 'i'}) expected += std::string(1000, letter) + '\n';
    EXPECT_EQ(contents("app.log"), expected);
}

TEST_F(FileObserverTest, losesAndTearsNoRecordOfManyThreads) {
    constexpr int numThreads = 8, numRecords = 500;
    FileObserver observer(Severity::OFF);
    observer.setLogFormat("%m\n", "%m\n");
    observer.file().rotateOnSize(10);
    ASSERT_EQ(observer.file().enableFileLogging(path("app.log")), 0);
    std::vector<std::thread> threads;
    std::set<std::string> expected;
    for (int thread = 0; thread < numThreads; ++thread) {
        const auto message = [thread](int i) {
            return std::to_string(thread) + ' ' + std::to_string(i) + std::string(20, '.');
        };
        for (int i = 0; i < numRecords; ++i) expected.insert(message(i));
        threads.emplace_back([&, message] {
            for (int i = 0; i < numRecords; ++i) observer.publish(makeRecord(message(i)), {});
        });
    }
    for (std::thread& thread : threads) thread.join();

    std::multiset<std::string> lines;
    for (const std::string& name : files()) {
        std::istringstream text(contents(name.c_str()));
        for (std::string line; std::getline(text, line);) lines.insert(line);
    }
    EXPECT_GT(files().size(), 5u);
    EXPECT_TRUE(std::ranges::equal(lines, expected));
}

TEST(FileObserver, losesWhatNobodyReads) {
    int pipe[2];
    ASSERT_EQ(pipe2(pipe, O_NONBLOCK | O_CLOEXEC), 0);
    std::string buffer(4096, '.');
    while (write(pipe[1], buffer.data(), buffer.size()) > 0) continue;
    fcntl(pipe[1], F_SETFL, 0);
    const int outputBefore = dup(STDOUT_FILENO);
    dup2(pipe[1], STDOUT_FILENO);
    close(pipe[1]);

    FileObserver observer;
    const auto print = [&](const char* text) { observer.publish(makeRecord(text), {}); };
    alarm(20);  // it waits for the first, but not for each
    for (int i = 0; i < 3000; ++i) print("full");
    alarm(0);
    flockfile(stdout);  // as a thread of the program does while it waits there
    std::thread(print, "locked").join();
    funlockfile(stdout);
    while (read(pipe[0], buffer.data(), buffer.size()) == ssize_t(buffer.size())) continue;
    print("taken");
    buffer.resize(size_t(read(pipe[0], buffer.data(), buffer.size())));
    close(pipe[0]);
    print("gone");
    close(STDOUT_FILENO);
    print("closed");

    dup2(outputBefore, STDOUT_FILENO);
    close(outputBefore);
    EXPECT_THAT(buffer, EndsWith(" taken \n"));
    EXPECT_EQ(std::ranges::count(buffer, '\n'), 2);
}

TEST(FileObserver, waitsAMomentForTheReaderOfAPipe) {
    const std::string pipeful(1 << 16, 'a'), text = "of the program", record(1 << 20, 'b');
    FileObserver observer;
    observer.setLogFormat("", "%m");
    const int outputBefore = dup(STDOUT_FILENO);
    bool isWhole = false;
    for (int i = 0; i < 100 && !isWhole; ++i) {  // a busy machine may hold the reader up for longer
        int pipe[2];
        ASSERT_EQ(pipe2(pipe, O_CLOEXEC), 0);
        dup2(pipe[1], STDOUT_FILENO);
        close(pipe[1]);
        observer.publish(makeRecord(pipeful), {});
        std::fputs(text.c_str(), stdout);
        std::thread reader([&] {
            std::string taken;
            char piece[512];  // he is slower than who writes
            for (ssize_t count; (count = read(pipe[0], piece, sizeof piece)) > 0;) taken.append(piece, size_t(count));
            isWhole = taken == pipeful + text + record;
        });
        observer.publish(makeRecord(record), {});
        std::fflush(stdout);
        dup2(outputBefore, STDOUT_FILENO);
        reader.join();
        close(pipe[0]);
    }
    close(outputBefore);
    EXPECT_TRUE(isWhole);
}

TEST(FileObserver, doesNotWaitForATerminalThatNobodyReads) {
    const std::pair<const char*, void (*)(int terminal)> cases[] = {
        {"any", [](int terminal) { stdout = fdopen(terminal, "w"); }},
        {"the process's own, of another user",
         [](int terminal) {
             login_tty(terminal);
             fchmod(STDOUT_FILENO, 0);
             static_cast<void>(seteuid(1));
         }},
        {"one that can't be opened again",
         [](int terminal) {
             stdout = fdopen(terminal, "w");
             const rlimit noMoreFiles{1, 1};
             setrlimit(RLIMIT_NOFILE, &noMoreFiles);
         }},
    };
    for (const auto& [name, makeOutput] : cases) {
        int reader, terminal;
        ASSERT_EQ(openpty(&reader, &terminal, nullptr, nullptr, nullptr), 0);
        fcntl(reader, F_SETFL, O_NONBLOCK);
        const pid_t child = fork();
        if (child == 0) {
            alarm(20);
            makeOutput(terminal);
            FileObserver observer;
            observer.setLogFormat("", "%m\n");
            const auto print = [&](const std::string& text) { observer.publish(makeRecord(text), {}); };
            const auto readAll = [&] {
                std::string text(1 << 16, '\0');
                size_t size = 0;
                for (ssize_t count; (count = read(reader, &text[size], text.size() - size)) > 0;) size += size_t(count);
                return text.substr(0, size);
            };
            std::string printed;
            for (int i = 0; i < 300; ++i) {
                const std::string text(100, char('!' + i % 90));
                print(text);
                printed += text + "\r\n";
            }
            const std::string taken = readAll();
            print("again");
            _exit(taken.size() > 5000 && printed.starts_with(taken) && readAll() == "again\r\n" ? 0 : 1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << name;
        close(terminal);
        close(reader);
    }
}

TEST(FileObserver, printsWhatIsSevereInTheFormThatWasChosen) {
    FileObserver observer;
    const auto print = [&](int severity = Severity::WARN) {
        Record record = makeRecord("text", severity);
        record.fileName = "f";
        testing::internal::CaptureStdout();
        observer.publish(record, {});
        return testing::internal::GetCapturedStdout();
    };
    EXPECT_THAT(print(), HasSubstr(" WARN f:0  text \n"));
    EXPECT_EQ(print(Severity::INFO), "");
    observer.disableStdoutPrefix();
    EXPECT_EQ(print(), "\nWARN f:0  text \n");
    observer.disableUserFields();
    EXPECT_EQ(print(), "\nWARN f:0  text\n");
    observer.enableUserFields();
    EXPECT_EQ(print(), "\nWARN f:0  text \n");
    observer.setLogFormat("%m", "<%m>");
    observer.disableUserFields();
    EXPECT_EQ(print(), "<text>");
    EXPECT_THAT(observer.logFormats(), testing::Pair("%m", "<%m>"));
    observer.setStdoutThreshold(Severity::OFF);
    EXPECT_EQ(print(Severity::FATAL), "");
}
