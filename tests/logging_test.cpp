// Logging as a program meets it: set up by the environment, once in a process. So every case has a process of its own.
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <zrkapi.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <set>
#include <sstream>
#include <thread>

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

namespace fs = std::filesystem;

using Environment = std::map<std::string, std::string>;

struct Output {
    std::string standardOutput, standardError;
};

Output run(const Environment& environment, const std::function<void()>& program) {
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const pid_t child = fork();
    if (child == 0) {
        for (const auto& [name, value] : environment) setenv(name.c_str(), value.c_str(), 1);
        program();
        std::exit(testing::Test::HasFailure());
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    return {testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
}

void logAllSeverities() {
    for (int severity = 0; severity <= 7; ++severity) zrkapi_Logging_logTestMessage(severity);
}

// The severities of the test messages in a text, by their first letters.
std::string severitiesIn(const std::string& text) {
    static const std::string start = "Client-initiated logging test at '";
    std::string letters;
    for (size_t i = text.find(start); i != std::string::npos; i = text.find(start, i + 1)) {
        letters += text[i + start.size()];
    }
    return letters;
}

std::string contents(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

class LogFile : public testing::Test {
protected:
    LogFile() {
        std::string path = (fs::temp_directory_path() / "logXXXXXX").string();
        directory = mkdtemp(path.data());
    }
    ~LogFile() override { fs::remove_all(directory); }

    fs::path directory;
};

}  // namespace

TEST(LogLevel, decidesWhatIsPrinted) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "FEW"}, {"debug", "FEWID"}, {"NONE", "FEWIDT"}, {"Fatal", "F"}, {"OFF", ""},
    };
    for (const auto& [level, severities] : cases) {
        const Output output = run({{"ZRKAPI_LOGLEVEL", level}}, logAllSeverities);
        EXPECT_EQ(severitiesIn(output.standardOutput), severities) << level;
        EXPECT_EQ(output.standardError, "") << level;
    }
    const Output output = run({{"ZRKAPI_LOGLEVEL", "verbose"}}, logAllSeverities);
    EXPECT_EQ(severitiesIn(output.standardOutput), "FEW");
    EXPECT_EQ(output.standardError,
              "ZRKAPI_LOGLEVEL contains a non-valid log level: verbose.  Log Level will default to WARN.\n");
}

TEST(LogLine, tellsTimeProcessThreadAndPlace) {
    const Output output = run({{"TZ", "UTC-5"}}, [] { zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_WARN); });
    EXPECT_THAT(output.standardOutput,
                MatchesRegex("\n[0-9]+[A-Z]+[0-9]+_[0-9:]+\\.[0-9]+ [0-9]+:[0-9]+ WARN zrkapi_logobserver.cpp:[0-9]+ "
                             "zrkapi.Logging.logTestMessage Client-initiated logging test at 'WARN' severity \n"));
}

TEST_F(LogFile, takesTheRecordsInPlaceOfStandardOutput) {
    const fs::path file = directory / "app.log";
    const Output output = run({{"ZRKAPI_LOGFILE", file}, {"ZRKAPI_LOGLEVEL", "INFO"}}, logAllSeverities);
    EXPECT_EQ(output.standardOutput + output.standardError, "");
    EXPECT_EQ(severitiesIn(contents(file)), "FEWI");
    EXPECT_THAT(contents(file), HasSubstr("zrkapi.loggingutil Log rollover options: [ ZRKAPI_LOGFILE=" + file.string() +
                                          ", ZRKAPI_LOGFILELIMIT=10, ZRKAPI_LOGFILECOUNT=10 ]"));
}

TEST_F(LogFile, isReplacedByStandardOutputIfItCannotBeOpened) {
    const Output output = run({{"ZRKAPI_LOGFILE", directory / "missing/app.log"}}, logAllSeverities);
    EXPECT_EQ(severitiesIn(output.standardOutput), "FEW");
    EXPECT_THAT(output.standardError, HasSubstr("Cannot open log file "));
}

TEST_F(LogFile, tellsWhatIsWrongWithItsRotation) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"ZRKAPI_LOGFILECOUNT", "2 files", ""},
        {"ZRKAPI_LOGFILELIMIT", "2147483647", ""},
        {"ZRKAPI_LOGFILECOUNT", "abc", "Invalid ZRKAPI_LOGFILECOUNT value: abc. Defaulting to 10.\n"},
        {"ZRKAPI_LOGFILELIMIT", "2147483648", "Invalid ZRKAPI_LOGFILELIMIT value: 2147483648. Defaulting to 10.\n"},
        {"ZRKAPI_LOGFILECOUNT", "1",
         "ZRKAPI_LOGFILECOUNT is 1. It should be 2 or greater for enabling log rollover.Log rollover will be "
         "disabled.\n"},
        {"ZRKAPI_LOGFILELIMIT", "0",
         "ZRKAPI_LOGFILELIMIT is 0. It should be 1 or greater for enabling log rollover.Log rollover will be "
         "disabled.\n"},
    };
    for (const auto& [variable, value, text] : cases) {
        const fs::path file = directory / "app.log";
        const Output output = run({{"ZRKAPI_LOGFILE", file}, {variable, value}}, logAllSeverities);
        EXPECT_EQ(output.standardError, text) << value;
        EXPECT_THAT(contents(file), HasSubstr(text));
        fs::remove(file);
    }
}

TEST_F(LogFile, keepsNumberedBackups) {
    const std::pair<const char*, std::set<std::string>> cases[] = {
        {"app.log", {"app.1.log", "app.2.log", "app.log"}},
        {"app", {"app", "app.1", "app.2"}},
        {"app.txt", {"app.txt", "app.txt.1", "app.txt.2"}},
        {"app.log.txt", {"app.1.log.txt", "app.2.log.txt", "app.log.txt"}},
    };
    for (const auto& [name, names] : cases) {
        const fs::path inner = directory / "x.log.d";
        fs::create_directory(inner);
        run({{"ZRKAPI_LOGFILE", inner / name}, {"ZRKAPI_LOGFILECOUNT", "3"}, {"ZRKAPI_LOGFILELIMIT", "1"}}, [] {
            for (int i = 0; i < 4 * 1024 * 1024 / 150; ++i) zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_ERROR);
        });
        std::set<std::string> files;
        for (const auto& entry : fs::directory_iterator(inner)) {
            files.insert(entry.path().filename());
            EXPECT_LT(entry.file_size(), 1024 * 1024 + 200);
        }
        EXPECT_EQ(files, names);
        fs::remove_all(inner);
    }
}

TEST_F(LogFile, losesNoRecordOfManyThreadsHoweverManyBackupsItMayKeep) {
    constexpr int numThreads = 8, numRecords = 3000;
    run({{"ZRKAPI_LOGFILE", directory / "app.log"},
         {"ZRKAPI_LOGFILECOUNT", "2147483647"},
         {"ZRKAPI_LOGFILELIMIT", "1"}},
        [] {
            std::vector<std::jthread> threads;
            for (int i = 0; i < numThreads; ++i) {
                threads.emplace_back([] {
                    for (int i = 0; i < numRecords; ++i) zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_ERROR);
                });
            }
        });
    std::set<std::string> files;
    std::string text;
    for (const auto& entry : fs::directory_iterator(directory)) {
        files.insert(entry.path().filename());
        text += contents(entry.path());
    }
    EXPECT_THAT(files, testing::ElementsAre("app.1.log", "app.2.log", "app.3.log", "app.log"));
    EXPECT_EQ(severitiesIn(text).size(), size_t{numThreads * numRecords});
}

TEST_F(LogFile, losesNoRecordOfManyProcesses) {
    constexpr int numProcesses = 4, numRecords = 30'000;
    run({{"ZRKAPI_LOGFILE", directory / "app.log"}, {"ZRKAPI_LOGFILECOUNT", "1000"}, {"ZRKAPI_LOGFILELIMIT", "1"}}, [] {
        for (int i = 1; i < numProcesses && fork() != 0; ++i) continue;
        for (int i = 0; i < numRecords; ++i) zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_ERROR);
        while (wait(nullptr) > 0) continue;
    });
    size_t numFound = 0;
    ptrdiff_t numFull = 0;
    for (const auto& entry : fs::directory_iterator(directory)) {
        const std::string text = contents(entry.path());
        numFound += severitiesIn(text).size();
        numFull += text.size() > 1 << 20;
    }
    EXPECT_EQ(numFound, size_t{numProcesses * numRecords});
    EXPECT_LE(std::distance(fs::directory_iterator(directory), {}), numFull + 1);
}

TEST_F(LogFile, mayBeAPipe) {
    const fs::path pipe = directory / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    FILE* const reader = popen(("cat " + pipe.string() + " > " + (directory / "copy").string()).c_str(), "r");
    const Output output = run({{"ZRKAPI_LOGFILE", pipe}, {"ZRKAPI_LOGFILELIMIT", "1"}}, [] {
        for (int i = 0; i < 10'000; ++i) zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_ERROR);
    });
    pclose(reader);
    EXPECT_EQ(output.standardOutput + output.standardError, "");
    EXPECT_EQ(severitiesIn(contents(directory / "copy")).size(), 10'000u);
    EXPECT_TRUE(fs::is_fifo(pipe));
}

TEST(LogCallback, receivesWhatReachesItsThreshold) {
    static const auto print = [](uint64_t, int severity, zrkapi_Datetime timestamp, const char* category,
                                 const char* message) {
        std::printf("%d %d %s %s\n", severity, timestamp.parts, category, message);
    };
    for (int threshold = 0; threshold <= 7; ++threshold) {
        const Output output = run({}, [&] {
            EXPECT_EQ(zrkapi_Logging_registerCallback(print, threshold), 0);
            logAllSeverities();
        });
        EXPECT_EQ(severitiesIn(output.standardOutput), std::string("FEWIDT").substr(0, threshold % 7));
    }
    const Output output = run({}, [] {
        zrkapi_Logging_registerCallback(print, ZRKAPI_LOGGING_FATAL);
        zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_FATAL);
        zrkapi_Logging_registerCallback(nullptr, ZRKAPI_LOGGING_TRACE);
        zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_FATAL);
    });
    EXPECT_EQ(output.standardOutput,
              "1 247 zrkapi.Logging.logTestMessage Client-initiated logging test at 'FATAL' severity\n");
}

TEST_F(LogFile, takesWhatTheCallbackMakesTheLibraryLog) {
    const fs::path file = directory / "app.log";
    const Output output = run({{"ZRKAPI_LOGFILE", file}}, [] {
        const auto callback = [](uint64_t, int, zrkapi_Datetime, const char*, const char* message) {
            std::puts(message);
            zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_WARN);
        };
        zrkapi_Logging_registerCallback(callback, ZRKAPI_LOGGING_INFO);  // also receives a record of the set-up
        zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_ERROR);
    });
    EXPECT_EQ(severitiesIn(output.standardOutput), "E");
    EXPECT_EQ(severitiesIn(contents(file)), "WEW");
}

TEST_F(LogFile, tellsLocalTimeWhereTheCallbackGetsUtc) {
    const fs::path file = directory / "app.log";
    const Output output = run({{"ZRKAPI_LOGFILE", file}, {"TZ", "UTC-5"}}, [] {
        const auto printOnce = [](uint64_t, int, zrkapi_Datetime time, const char*, const char*) {
            std::printf("_%02d:%02d:%02d.", (time.hours + 5) % 24, time.minutes, time.seconds);
            zrkapi_Logging_registerCallback(nullptr, ZRKAPI_LOGGING_OFF);
        };
        zrkapi_Logging_registerCallback(printOnce, ZRKAPI_LOGGING_WARN);
        logAllSeverities();
    });
    EXPECT_EQ(output.standardOutput.size(), 10u);
    EXPECT_THAT(contents(file), HasSubstr(output.standardOutput));
}

TEST(LogCallback, mayReplaceItself) {
    const Output output = run({}, [] {
        const auto once = [](uint64_t, int, zrkapi_Datetime, const char*, const char*) {
            std::puts("once");
            zrkapi_Logging_registerCallback(
                [](uint64_t, int, zrkapi_Datetime, const char*, const char*) { std::puts("then"); },
                ZRKAPI_LOGGING_ERROR);
        };
        zrkapi_Logging_registerCallback(once, ZRKAPI_LOGGING_TRACE);
        logAllSeverities();
        logAllSeverities();
    });
    EXPECT_EQ(output.standardOutput, "once\nthen\nthen\nthen\n");
}

// The function before may be unloaded after the call, and the objects that it uses go when the process ends.
TEST(LogCallback, isNeverCalledAfterItsTime) {
    static std::atomic<bool> isOver[2], exits;
    const auto program = [] {
        static constexpr auto callback = []<int index>(uint64_t, int, zrkapi_Datetime, const char*, const char*) {
            if (isOver[index]) std::abort();
            if (exits.exchange(false)) std::exit(0);
            std::this_thread::yield();
            if (isOver[index]) std::abort();
        };
        const zrkapi_LogCallback callbacks[] = {
            [](auto... arguments) { callback.template operator()<0>(arguments...); },
            [](auto... arguments) { callback.template operator()<1>(arguments...); }};
        std::atexit([] {  // runs after the library's own handler
            isOver[0] = isOver[1] = true;
            for (int i = 0; i < 1000; ++i) std::this_thread::yield();  // for those who are still in one
        });
        zrkapi_Logging_registerCallback(callbacks[0], ZRKAPI_LOGGING_TRACE);
        for (int i = 0; i < 8; ++i) {
            std::thread([] {
                for (;;) logAllSeverities();
            }).detach();
        }
        for (int i = 0; i < 1000; ++i) {
            isOver[(i + 1) % 2] = false;
            zrkapi_Logging_registerCallback(callbacks[(i + 1) % 2], ZRKAPI_LOGGING_TRACE);
            isOver[i % 2] = true;
        }
    };
    run({}, program);
    run({}, [&] {
        program();
        exits = true;  // in a callback, while others run
        for (;;) pause();
    });
}

// As where a runtime has ended that the callback belongs to.
TEST(LogCallback, doesNotKeepTheProcessFromEndingThoughItNeverReturns) {
    run({}, [] {
        alarm(20);
        static std::atomic<bool> isRunning;
        const auto stay = [](auto...) {
            isRunning = true;
            isRunning.notify_one();
            for (;;) pause();
        };
        zrkapi_Logging_registerCallback(stay, ZRKAPI_LOGGING_FATAL);
        std::thread(zrkapi_Logging_logTestMessage, ZRKAPI_LOGGING_FATAL).detach();
        isRunning.wait(false);
    });
}

// Its threads are gone, and with them the ends of the calls that they were in.
TEST(LogCallback, doesNotKeepAChildProcessFromEnding) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer itself waits for the threads that are gone.";
#endif
    run({}, [] {
        zrkapi_Logging_registerCallback([](auto...) { std::this_thread::yield(); }, ZRKAPI_LOGGING_TRACE);
        for (int i = 0; i < 8; ++i) {
            std::thread([] {
                for (;;) zrkapi_Logging_logTestMessage(ZRKAPI_LOGGING_FATAL);
            }).detach();
        }
        for (int i = 0; i < 5; ++i) {
            const pid_t child = fork();
            if (child == 0) {
                alarm(10);
                std::exit(0);
            }
            int status = -1;
            waitpid(child, &status, 0);
            if (status != 0) std::abort();
        }
    });
}
