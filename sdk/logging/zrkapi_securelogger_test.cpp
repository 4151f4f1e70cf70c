#include "zrkapi_securelogger.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <thread>

#include "qende_base64.h"
#include "qens_filesystemutil.h"
#include "qutl_testobserver.h"
#include "zrkapi_encryptedlogreader.h"
#include "zrkapi_logfileutil.h"
#include "zrkapi_rollingoverfileappender.h"

using namespace Tarnwell;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::SizeIs;

namespace {

namespace fs = std::filesystem;

using Appender = RollingOverFileAppender;

class SecureLogTest : public testing::Test {
protected:
    SecureLogTest() {
        EXPECT_EQ(qens::FilesystemUtil::createTemporaryDirectory(&directory, fs::temp_directory_path() / "secure"), 0);
        directory += '/';
    }
    ~SecureLogTest() override { fs::remove_all(directory); }

    void put(const std::string& name, const std::string& text) const { std::ofstream(directory + name) << text; }
    std::string get(const std::string& name) const {
        std::ostringstream text;
        text << std::ifstream(directory + name).rdbuf();
        return text.str();
    }
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(directory)) names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }

    std::string directory;
};

// What is logged meanwhile, whether or not another test has set logging up.
template <class Action>
std::string errorsOf(Action action) {
    qutl::LoggerManager* const manager = qutl::LoggerManager::singleton();
    if (!manager) {
        testing::internal::CaptureStderr();
        action();
        return testing::internal::GetCapturedStderr();
    }
    for (const char* category : {"zrkapi.session.FileAppender", "zrkapi.session.EncryptLogging"}) {
        manager->categories().setCategoryLevels(category, {.pass = qutl::Severity::ERROR});
    }
    const auto observer = std::make_shared<qutl::TestObserver>();
    EXPECT_EQ(manager->observers().registerObserver(observer, "errors"), 0);
    action();
    manager->observers().deregisterObserver("errors");
    std::string errors;
    for (const std::string& line : observer->takeLines()) errors += line + '\n';
    return errors;
}

// In a process of its own, whose files can't grow beyond the size: what they answer is as on a full disk.
template <class Test>
bool isTrueOnFullDisk(rlim_t size, Test test) {
    const pid_t child = fork();
    if (child == 0) {
        signal(SIGXFSZ, SIG_IGN);
        const rlimit limit{size, size};
        setrlimit(RLIMIT_FSIZE, &limit);
        _exit(test() ? 0 : 1);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return status == 0;
}

constexpr EncryptLogging::Key KEY{"sixteen letters"};

std::string encode(const std::string& record) {
    std::string text;
    qende::Base64Encoder encoder(EncryptLogging::MAX_LINE_LENGTH);
    encoder.convert(&text, record);
    encoder.endConvert(&text);
    return text + "\r\n";
}

std::vector<std::string> read(const std::string& text, const EncryptLogging::Key& key = KEY) {
    EncryptedLogReader reader(std::make_unique<std::istringstream>(text), key);
    std::vector<std::string> records;
    for (std::string record; reader.readNext(&record) == 0;) records.push_back(record);
    return records;
}

}  // namespace

TEST_F(SecureLogTest, keepsAsManyFilesAsItMay) {
    const std::tuple<int, std::vector<std::string>, std::vector<std::string>> cases[] = {
        {1, {"0"}, {"new"}},
        {2, {"0", "1"}, {"new", "0"}},
        {4, {"0", "1", "2"}, {"new", "0", "1", "2"}},
        {4, {"0", "1", "2", "3"}, {"new", "0", "1", "2"}},
        {4, {"0", "", "2"}, {"new", "0", "2"}},  // what stands behind a gap stays
    };
    for (const auto& [numFiles, before, after] : cases) {
        const auto name = [](size_t i) { return i ? "svc." + std::to_string(i) + ".log" : "svc.log"; };
        for (size_t i = 0; i < before.size(); ++i) {
            if (!before[i].empty()) put(name(i), before[i]);
        }
        Appender appender("svc", directory, 1, numFiles);
        EXPECT_EQ(appender.write("new"), Appender::WRITTEN);
        for (size_t i = 0; i < after.size(); ++i) EXPECT_EQ(get(name(i)), after[i]) << numFiles << ' ' << i;
        EXPECT_THAT(files(), SizeIs(after.size() + 1));  // and the lock
        for (const std::string& file : files()) fs::remove(directory + file);
    }
}

TEST_F(SecureLogTest, refusesFilesThatOthersHavePlanted) {
    const auto refuse = [&] { EXPECT_EQ(Appender("svc", directory, 1, 1).write("x"), Appender::NOT_OPEN); };
    put("victim", "");
    for (const std::string& path : {directory + "svc.log", directory + "svc.log.lck"}) {
        const auto isReported = HasSubstr("Failed to open " + path + '\n');
        fs::create_symlink(directory + "victim", path);
        EXPECT_THAT(errorsOf(refuse), isReported);
        fs::remove(path);
        ASSERT_EQ(mkfifo(path.c_str(), 0666), 0);
        EXPECT_THAT(errorsOf(refuse), isReported);
        fs::remove(path);
        std::ofstream{path};
        if (chown(path.c_str(), geteuid() + 1, -1) == 0) {  // which only root can do
            EXPECT_THAT(errorsOf(refuse), isReported);
        }
        fs::remove(path);
    }
    fs::create_symlink(directory + "victim", directory + "svc.log.key");
    const auto log = [&] { EXPECT_EQ(EncryptLogging("svc", directory, 1, 1).log(qutl::Severity::INFO, "x"), 1); };
    EXPECT_THAT(errorsOf(log), HasSubstr("Failed to open " + directory + "svc.log.key\n"));
    EXPECT_EQ(get("victim"), "");
}

TEST_F(SecureLogTest, writesNoPartOfARecord) {
    EXPECT_TRUE(isTrueOnFullDisk(100, [&] {
        Appender appender("svc", directory, 90, 2);
        return appender.write(std::string(80, 'a')) == Appender::WRITTEN &&
               appender.write(std::string(80, 'b')) == Appender::WRITE_FAILED &&
               appender.write(std::string(15, 'c')) == Appender::WRITTEN;
    }));
    EXPECT_EQ(get("svc.log"), std::string(80, 'a') + std::string(15, 'c'));
}

TEST_F(SecureLogTest, keepsAllFilesWhenTheCurrentOneCannotBeCopied) {
    const std::string old(200, 'x');
    put("svc.log", old);
    put("svc.1.log", "1");
    EXPECT_TRUE(isTrueOnFullDisk(
        100, [&] { return Appender("svc", directory, 90, 3).write("new") == Appender::ROLL_OVER_FAILED; }));
    EXPECT_EQ(get("svc.log"), old);
    EXPECT_THAT(files(), ElementsAre("svc.1.log", "svc.log", "svc.log.lck"));
}

TEST_F(SecureLogTest, keepsTheCurrentFileWhenABackupCannotBeReplaced) {
    for (const int numFiles : {2, 3}) {  // the copy can't take its place; the backup before can't
        const std::string last = "svc." + std::to_string(numFiles - 1) + ".log";
        put("svc.log", "0");
        if (numFiles == 3) put("svc.1.log", "1");
        fs::create_directories(directory + last + "/in the way");
        const auto write = [&] {
            EXPECT_EQ(Appender("svc", directory, 1, numFiles).write("new"), Appender::ROLL_OVER_FAILED);
        };
        EXPECT_THAT(errorsOf(write), HasSubstr("Failed to rollover " + directory + "svc.log\n"));
        EXPECT_EQ(get("svc.log"), "0");
        EXPECT_THAT(files(), SizeIs(numFiles + 1));
        fs::remove_all(directory + last);
    }
}

TEST_F(SecureLogTest, triesAFailedRollOverAgainAfterTenSecondsAndReportsItOnce) {
    qors::TimeInterval now;
    Appender appender("svc", directory, 1, 2, [&] { return now; });
    ASSERT_EQ(appender.write("old"), Appender::WRITTEN);
    for (int i = 0; i < 2; ++i) {
        const std::string errors = errorsOf([&] {
            fs::remove(directory + "svc.1.log");
            fs::create_directories(directory + "svc.1.log/in the way");
            EXPECT_EQ(appender.write("lost"), Appender::ROLL_OVER_FAILED);
            fs::remove_all(directory + "svc.1.log");
            now += std::chrono::milliseconds(9999);
            EXPECT_EQ(appender.write("lost"), Appender::ROLL_OVER_FAILED);
        });
        EXPECT_EQ(std::ranges::count(errors, '\n'), 1) << errors;
        now += std::chrono::milliseconds(1);
        EXPECT_EQ(appender.write("new"), Appender::WRITTEN);
    }
}

TEST_F(SecureLogTest, keepsNoLockThroughADescriptorThatAChildHasToo) {
    Appender appender("svc", directory, 1000, 2);
    const pid_t child = fork();
    if (child == 0) {
        alarm(60);
        pause();
    }
    fs::remove(directory + "svc.log");
    EXPECT_EQ(appender.write("a"), Appender::WRITTEN);
    EXPECT_EQ(waitpid(child, nullptr, WNOHANG), 0);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST_F(SecureLogTest, findsItsFilesAgainWhenTheyHaveBeenDeleted) {
    Appender one("svc", directory, 1000, 2), other("svc", directory, 1000, 2);
    for (const char* name : {"svc.log", "svc.log.lck"}) {
        fs::remove(directory + name);
        EXPECT_EQ(one.write("a"), Appender::WRITTEN);
        EXPECT_EQ(other.write("b"), Appender::WRITTEN);
    }
    EXPECT_EQ(get("svc.log"), "abab");
}

TEST_F(SecureLogTest, losesNothingBetweenTwoSessionsAndTwoProcesses) {
    constexpr int numRecords = 500;
    const auto write = [&](char letter) {
        Appender appender("svc", directory, 1000, 100);
        for (int i = 0; i < numRecords; ++i) {
            if (appender.write(std::string(9, letter) + '\n')) _exit(1);
        }
    };
    const pid_t child = fork();
    if (child == 0) {
        write('c');
        _exit(0);
    }
    std::thread other(write, 'b');
    write('a');
    other.join();
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);

    std::map<std::string, int> counts;
    for (const std::string& file : files()) {
        std::istringstream text(get(file));
        for (std::string line; std::getline(text, line);) ++counts[line];
    }
    EXPECT_THAT(counts, ElementsAre(testing::Pair(std::string(9, 'a'), numRecords),
                                    testing::Pair(std::string(9, 'b'), numRecords),
                                    testing::Pair(std::string(9, 'c'), numRecords)));
}

TEST(SecureRecord, isReadAsItWasWritten) {
    std::string file;
    std::vector<std::string> texts;
    std::vector<size_t> lengths{100, 10'000, 200'000};
    for (size_t length = 1; length <= 60; ++length) lengths.push_back(length);
    for (const size_t length : lengths) {
        file += encode(EncryptLogging::buildRecord(KEY, std::string(length, 'x')));
        texts.push_back(length > 4 ? std::string(length, 'x') : "ERROR During Hash Check");
    }
    EXPECT_EQ(read(file), texts);
}

TEST(SecureRecord, hasItsExactForm) {
    const std::string record = EncryptLogging::buildRecord(KEY, std::string(97, 'x'));
    EXPECT_THAT(record, SizeIs(124));
    EXPECT_EQ(record.substr(0, 8), std::string("\1\0\0\0\0\0\0\x74", 8));
    EXPECT_EQ(record.substr(104, 4), std::string("x\0\0\0", 4));
    const std::string text = encode(record);
    EXPECT_THAT(text, SizeIs(174));
    EXPECT_EQ(text.substr(76, 2), "\r\n");
}

TEST(SecureRecord, showsWhatHasBeenChanged) {
    const std::string good = encode(EncryptLogging::buildRecord(KEY, "hello world"));
    std::string record = EncryptLogging::buildRecord(KEY, "hello world");
    for (size_t i = 8; i < record.size(); ++i) {
        std::string changed = record;
        changed[i] ^= 1;
        EXPECT_THAT(read(good + encode(changed) + good),
                    ElementsAre("hello world", "ERROR During Hash Check", "hello world"))
            << i;
    }
    record[0] = 2;
    EXPECT_THAT(read(good + encode(record) + good), ElementsAre("hello world", "VERSION NOT SUPPORTED", "hello world"));
    for (size_t length = 0; length < good.size(); ++length) {
        EXPECT_THAT(read(good + good.substr(0, length)), ElementsAre("hello world")) << length;
    }
}

TEST_F(SecureLogTest, writesEverythingBeforeItEnds) {
    SecureLoggingConfig config;
    config.filePath = directory;
    {
        SecureLoggerImpl logger("//a/svc", config);
        for (int i = 0; i < 1000; ++i) EXPECT_EQ(logger.log(qutl::Severity::INFO, std::to_string(i).c_str()), 0);
    }
    EXPECT_THAT(files(), ElementsAre("__a_svc.log", "__a_svc.log.key", "__a_svc.log.lck"));
    for (const std::string& file : files()) {
        EXPECT_EQ(fs::status(directory + file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    }
    const auto key = EncryptLogging::loadKey(directory + "__a_svc.log.key");
    ASSERT_TRUE(key);
    const std::vector<std::string> records = read(get("__a_svc.log"), *key);
    ASSERT_THAT(records, SizeIs(1000));
    EXPECT_THAT(records[0], MatchesRegex("\n[0-9]+[A-Z]+[0-9]+_[0-9:]+\\.[0-9]+ [0-9]+ 0\n\\[INFO\\] 0\n"));
    EXPECT_THAT(records[999], EndsWith(" 999\n[INFO] 999\n"));
}

TEST_F(SecureLogTest, signsWithTheKeyThatLiesBesideTheLog) {
    const std::string path = directory + "svc.log.key";
    for (const bool isReplaced : {false, true}) {
        std::optional<EncryptLogging::Key> key;
        {
            EncryptLogging logger("svc", directory, 1, 0);
            key = EncryptLogging::loadKey(path);
            fs::remove(path);
            if (isReplaced) key = EncryptLogging::loadKey(path);
            EXPECT_EQ(logger.log(qutl::Severity::INFO, "x"), 0);
        }
        EXPECT_EQ(EncryptLogging::loadKey(path), key);
        EXPECT_THAT(read(get("svc.log"), key.value()), ElementsAre(EndsWith("[INFO] x\n")));
    }
}

TEST_F(SecureLogTest, letsNoServiceNameAFileOfItsChoice) {
    SecureLoggingConfig config;
    config.filePath = directory;
    const SecureLoggerImpl logger(std::string_view(".profile\0", 9), config);
    EXPECT_THAT(files(), ElementsAre(".profile_.log", ".profile_.log.key", ".profile_.log.lck"));
}

TEST_F(SecureLogTest, doesNotWaitForEverForOthersToUnlockItsFiles) {
    ASSERT_TRUE(LogFileUtil::lockFile(LogFileUtil::openPrivateFile(directory + "svc.log.lck")));
    const auto log = [&] {
        EncryptLogging logger("svc", directory, 1000, 1);
        for (int i = 0; i < 270'000; ++i) ASSERT_EQ(logger.log(qutl::Severity::INFO, "x"), 0);
    };
    EXPECT_THAT(errorsOf(log), HasSubstr("Lost 262144 records"));  // as many as may wait
    // The lock stays: the writer that waits for it would make its files again while the directory is removed.
}

TEST(SecureLogger, takesNothingWithoutFiles) {
    const auto log = [] { EXPECT_EQ(EncryptLogging("svc", "/nowhere/", 1000, 1).log(qutl::Severity::INFO, "x"), 1); };
    EXPECT_THAT(errorsOf(log), HasSubstr("Failed to open /nowhere/svc.log\n"));
}

TEST(SecureLoggingConfig, followsTheServiceDefinition) {
    const auto apply = [](const char* key, const char* value) {
        SecureLoggingConfig config;
        config.apply(key, value);
        return config;
    };
    EXPECT_TRUE(apply("Logging.Enabled", "true").enabled);
    EXPECT_FALSE(apply("Logging.Enabled", "True").enabled);
    EXPECT_FALSE(apply("logging.Enabled", "true").enabled);

    const std::pair<const char*, int> sizes[] = {{"10MB", 10 << 20},       {"10mb", 10},    {"MB", 2 << 20},
                                                 {"0", 2 << 20},           {"-5", 2 << 20}, {"2048MB", INT_MAX},
                                                 {"99999999999", INT_MAX}, {"1", 1}};
    for (const auto& [value, size] : sizes) EXPECT_EQ(apply("Logging.Rotation.LogFileSize", value).logFileSize, size);
    const std::pair<const char*, int> backups[] = {{"0", 0}, {"-1", 0}, {"7", 7}, {"4294967296", INT_MAX - 1}};
    for (const auto& [value, count] : backups) {
        EXPECT_EQ(apply("Logging.Rotation.MaxNumBackups", value).maxNumBackups, count);
    }

    setenv("TEMP", "/some/where", 1);
    setenv("HOME", "/at/home/", 1);
    EXPECT_EQ(apply("", "").filePath, "/some/where/");
    EXPECT_EQ(apply("Logging.FilePath", "home").filePath, "/at/home/");
    EXPECT_EQ(apply("Logging.FilePath", "/var/log").filePath, "/some/where/");
    unsetenv("TEMP");
    unsetenv("HOME");
    EXPECT_EQ(apply("Logging.FilePath", "temp").filePath, "./");
    EXPECT_EQ(apply("Logging.FilePath", "home").filePath, "");
}
