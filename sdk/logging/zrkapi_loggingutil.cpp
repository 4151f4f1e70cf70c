#include "zrkapi_loggingutil.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>

#include "qormt_once.h"
#include "qutl_loggermanager.h"
#include "zrkapi_logmessage.h"
#include "zrkapi_logobserver.h"

namespace Tarnwell {

namespace {

using qutl::Severity;

ZRK_LOG_CATEGORY("zrkapi.loggingutil");

constexpr const char* FORMAT = "\n%d %p:%t %s %F:%l %c %m %u\n";

Severity::Level readLevel() {
    const std::string name = LoggingUtil::getEnv("ZRKAPI_LOGLEVEL", "WARN");
    Severity::Level level = Severity::WARN;
    if (Severity::fromAscii(&level, name)) {
        std::fprintf(stderr, "ZRKAPI_LOGLEVEL contains a non-valid log level: %s.  Log Level will default to WARN.\n",
                     name.c_str());
    }
    return level;
}

// Text after the digits doesn't count. What is wrong with the value is added to the warnings.
int readNumber(const char* variable, std::string* warnings) {
    constexpr const char* defaultText = "10";
    const std::string text = LoggingUtil::getEnv(variable, defaultText);
    char* end = nullptr;
    errno = 0;
    const long long number = std::strtoll(text.c_str(), &end, 10);
    if (end != text.c_str() && errno == 0 && number >= INT_MIN && number <= INT_MAX) return int(number);
    *warnings += std::string("Invalid ") + variable + " value: " + text + ". Defaulting to " + defaultText + ".\n";
    return std::atoi(defaultText);
}

bool isEnough(const char* variable, int value, int minimum, std::string* warnings) {
    if (value >= minimum) return true;
    *warnings += std::string(variable) + " is " + std::to_string(value) + ". It should be " + std::to_string(minimum) +
                 " or greater for enabling log rollover.Log rollover will be disabled.\n";
    return false;
}

struct Rotation {
    std::string fileName;  // empty: there is no log file
    int count = 0;
    int megabytes = 0;
    std::string warnings;
};

Rotation setUp(LogObserver* logObserver) {
    const Severity::Level level = readLevel();
    static auto& fileObserver = *new qutl::FileObserver(Severity::OFF);  // stays, as the log observer does
    fileObserver.useLocalTime();
    fileObserver.setLogFormat(FORMAT, FORMAT);

    Rotation rotation;
    rotation.fileName = LoggingUtil::getEnv("ZRKAPI_LOGFILE");
    if (rotation.fileName.empty() || fileObserver.file().enableFileLogging(rotation.fileName)) {
        fileObserver.setStdoutThreshold(level);
        logObserver->setFileObserver(&fileObserver, level);
        return {};
    }
    logObserver->setFileObserver(&fileObserver, level);

    rotation.count = readNumber("ZRKAPI_LOGFILECOUNT", &rotation.warnings);
    rotation.megabytes = readNumber("ZRKAPI_LOGFILELIMIT", &rotation.warnings);
    if (isEnough("ZRKAPI_LOGFILECOUNT", rotation.count, 2, &rotation.warnings) &&
        isEnough("ZRKAPI_LOGFILELIMIT", rotation.megabytes, 1, &rotation.warnings)) {
        logObserver->enableRotation(rotation.count - 1, std::min(rotation.megabytes, INT_MAX / 1024) * 1024);
    }
    std::fputs(rotation.warnings.c_str(), stderr);
    return rotation;
}

}  // namespace

void LoggingUtil::initialize() {
    static constinit qormt::Once once;
    qormt::OnceGuard guard(once);
    if (!guard.enter()) return;
    LogObserver* const observer = LogObserver::instance();
    const Rotation rotation = observer ? setUp(observer) : Rotation();
    guard.leave();

    // Only now: the application's callback receives this, and may come back here.
    if (!rotation.warnings.empty()) {
        ZRK_LOG(WARN) << rotation.warnings;
    } else if (!rotation.fileName.empty()) {
        ZRK_LOG(INFO) << (LogMessage() << "Log rollover options: [ ZRKAPI_LOGFILE=" << rotation.fileName
                                       << ", ZRKAPI_LOGFILELIMIT=" << rotation.megabytes
                                       << ", ZRKAPI_LOGFILECOUNT=" << rotation.count << " ]");
    }
}

void LoggingUtil::initInstanceCategory(qutl::ObjectCategory* holder, std::string_view component, int instanceId) {
    initCategoryHolder(holder, std::string(component) + ".{" + std::to_string(instanceId) + '}');
}

void LoggingUtil::initCategoryHolder(qutl::ObjectCategory* holder, const std::string& name) {
    // Not linked to the category, which would outlive it. Without a manager it stays as any other holder.
    qutl::LoggerManager* const manager = qutl::LoggerManager::singleton();
    if (!manager) return;
    holder->threshold = manager->categories().defaultThresholdLevels().pass;
    holder->category = &manager->categories().setCategory(name);
}

std::string LoggingUtil::getEnv(const char* name, const char* defaultText) {
    const char* const text = secure_getenv(name);
    return text && *text ? text : defaultText;
}

}  // namespace Tarnwell
