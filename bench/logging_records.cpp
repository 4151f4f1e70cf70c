// Log records, beside spdlog with the same line and a flush after each; and their texts, beside fmt.
#define SPDLOG_COMPILED_LIB
#define SPDLOG_SHARED_LIB
#define SPDLOG_FMT_EXTERNAL
// This must stand before spdlog.h is included. At the default level the SPDLOG_LOGGER_DEBUG
// statement would be compiled away, and belowSpdlog would time an empty loop instead of the check
// at run time.
#define SPDLOG_ACTIVE_LEVEL SPDLOG_LEVEL_TRACE
#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/spdlog.h>

#include <cstdlib>
#include <filesystem>

#include "qutl_log.h"
#include "zrkapi_loggingutil.h"
#include "zrkapi_logmessage.h"

using namespace Tarnwell;

namespace {

ZRK_LOG_CATEGORY("zrkapi.bench");

// The log files of both, gone when the process ends.
struct Files {
    Files() {
        // mkdtemp overwrites the six X in place, so it needs a writable string of our own.
        std::string path = (std::filesystem::temp_directory_path() / "logXXXXXX").string();
        directory = mkdtemp(path.data());
        // The variables are set before LoggingUtil::initialize() so that they are in the
        // environment when it runs. The final 1 replaces values inherited from the shell.
        setenv("ZRKAPI_LOGFILE", (directory / "ours.log").c_str(), 1);
        setenv("ZRKAPI_LOGFILELIMIT", "100", 1);
        setenv("ZRKAPI_LOGFILECOUNT", "2", 1);
        LoggingUtil::initialize();
        // 100 << 20 is 104,857,600 bytes. The last argument counts only the rotated files, so
        // there are at most two with the current one.
        logger = spdlog::rotating_logger_mt("zrkapi.bench", directory / "spdlog.log", 100 << 20, 1);
        logger->set_pattern("\n%d%b%Y_%H:%M:%S.%e %P:%t %l %s:%# %n %v ");
        // Debug statements stay below this threshold and warnings pass it, which is what the two
        // groups of benchmarks rely on.
        logger->set_level(spdlog::level::warn);
        // As trace is the lowest level, every record that is written is also flushed.
        logger->flush_on(spdlog::level::trace);
    }
    ~Files() { std::filesystem::remove_all(directory); }

    std::filesystem::path directory;
    std::shared_ptr<spdlog::logger> logger;
};

spdlog::logger* spdlogLogger() {
    // Built by the first caller, even with four threads at once, and destroyed at exit, when the
    // directory is removed.
    static const Files files;
    return files.logger.get();
}

void belowOurs(benchmark::State& state) {
    // Called only for its effect: the first call also sets up our own log. The logger returned is
    // not needed here.
    spdlogLogger();
    int n = 0;
    for (auto _ : state) {
        ZRK_LOG(DEBUG) << "Lost " << n << " messages";
        // The changing n keeps the compiler from treating the statement as the same in every
        // round.
        benchmark::DoNotOptimize(++n);
    }
}
BENCHMARK(belowOurs)->Name("statement below its threshold/ours");

void belowSpdlog(benchmark::State& state) {
    spdlog::logger* const logger = spdlogLogger();
    int n = 0;
    for (auto _ : state) {
        SPDLOG_LOGGER_DEBUG(logger, "Lost {} messages", n);
        benchmark::DoNotOptimize(++n);
    }
}
BENCHMARK(belowSpdlog)->Name("statement below its threshold/spdlog");

void recordOurs(benchmark::State& state) {
    spdlogLogger();
    int n = 0;
    for (auto _ : state) ZRK_LOG(WARN) << "Lost " << ++n << " messages of connection " << 17;
}
BENCHMARK(recordOurs)->Name("record to a file/ours");
// The four threads write to one log, so the time includes what they wait for each other; real time
// shows that.
BENCHMARK(recordOurs)->Name("record to a file, 4 threads/ours")->Threads(4)->UseRealTime();

void recordSpdlog(benchmark::State& state) {
    spdlog::logger* const logger = spdlogLogger();
    int n = 0;
    for (auto _ : state) SPDLOG_LOGGER_WARN(logger, "Lost {} messages of connection {}", ++n, 17);
}
BENCHMARK(recordSpdlog)->Name("record to a file/spdlog");
BENCHMARK(recordSpdlog)->Name("record to a file, 4 threads/spdlog")->Threads(4)->UseRealTime();

void textOurs(benchmark::State& state) {
    const std::string name = "//zrk/mktdata";
    int n = 0;
    for (auto _ : state) {
        // A new string in every round, so its allocation counts here as it does for the string
        // that fmt returns.
        std::string text;
        (LogMessage() << "Lost " << ++n << " messages of " << name << " today")
            .addAttribute("PlatformId", 3)
            .addAttribute("Service", name)
            .appendTo(&text);
        benchmark::DoNotOptimize(text.data());
    }
}
BENCHMARK(textOurs)->Name("text with attributes/ours");

void textFmt(benchmark::State& state) {
    const std::string name = "//zrk/mktdata";
    int n = 0;
    for (auto _ : state) {
        // Doubled braces print one brace each. The first round gives "Lost 1 messages of
        // //zrk/mktdata today { PlatformId=3 Service=//zrk/mktdata } ".
        const std::string text =
            fmt::format("Lost {} messages of {} today {{ PlatformId={} Service={} }} ", ++n, name, 3, name);
        benchmark::DoNotOptimize(text.data());
    }
}
BENCHMARK(textFmt)->Name("text with attributes/fmt");

}  // namespace
