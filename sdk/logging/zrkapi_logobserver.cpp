#include "zrkapi_logobserver.h"

#include <pthread.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "qens_filesystemutil.h"
#include "qutl_loggermanager.h"
#include "zrkapi_export.h"
#include "zrkapi_loggingutil.h"

namespace Tarnwell {

namespace {

using qutl::Severity;

constexpr qors::TimeInterval TIME_TO_RETURN(1, 0);  // from callbacks, when the process ends

// What the callback itself makes the library log doesn't go to the callback again.
thread_local bool t_isInCallback = false;

// The severities of the C interface, FATAL 1 to TRACE 6, are steps of our own.
int toSeverity(int severity) {
    return severity >= ZRKAPI_LOGGING_FATAL && severity <= ZRKAPI_LOGGING_TRACE ? severity * Severity::FATAL
                                                                                : int{Severity::OFF};
}
int fromSeverity(int severity) {
    return severity % Severity::FATAL == 0 && severity <= Severity::TRACE ? severity / Severity::FATAL
                                                                          : int{ZRKAPI_LOGGING_OFF};
}

void call(zrkapi_LogCallback function, const qutl::Record& record) {
    const qent::Datetime datetime = record.datetime();
    const qent::Date date = datetime.date();
    const qent::Time time = datetime.time();
    const zrkapi_Datetime timestamp{ZRKAPI_DATETIME_DATE | ZRKAPI_DATETIME_TIME | ZRKAPI_DATETIME_FRACTION,
                                    uint8_t(time.hour()),
                                    uint8_t(time.minute()),
                                    uint8_t(time.second()),
                                    uint16_t(time.millisecond()),
                                    uint8_t(date.month()),
                                    uint8_t(date.day()),
                                    uint16_t(date.year()),
                                    0};
    t_isInCallback = true;
    try {
        function(record.threadId, fromSeverity(record.severity), timestamp, record.category.c_str(),
                 record.message.c_str());
    } catch (...) {  // a C++ application's own: a log statement never fails
    }
    t_isInCallback = false;
}

std::string backupName(std::string fileName, int index) {
    const size_t leaf = fileName.rfind('/') + 1;  // npos + 1 is 0
    const size_t ending = fileName.rfind(".log");
    const bool hasEnding = ending != std::string::npos && ending >= leaf;
    return fileName.insert(hasEnding ? ending : fileName.size(), '.' + std::to_string(index));
}

void keepBackups(int count, const std::string& fileName, const std::string& rotatedFileName) {
    using qens::FilesystemUtil;
    // A count that means "all of them" must not hold logging up while each of its names is tried.
    int last = std::min(count - 1, 1000);
    while (last < count - 1 && FilesystemUtil::exists(backupName(fileName, last + 1).c_str())) ++last;
    for (int i = last; i >= 1; --i) {
        const std::string name = backupName(fileName, i);
        if (FilesystemUtil::exists(name.c_str())) {
            FilesystemUtil::rename(name.c_str(), backupName(fileName, i + 1).c_str());
        }
    }
    FilesystemUtil::rename(rotatedFileName.c_str(), backupName(fileName, 1).c_str());
}

}  // namespace

LogObserver* LogObserver::instance() {
    static LogObserver* const observer = []() -> LogObserver* {
        if (qutl::LoggerManager::singleton()) return nullptr;
        LogObserver* const made = new LogObserver;
        qutl::LoggerManagerConfiguration configuration;
        configuration.defaults.setLevels({});  // nobody wants records yet
        qutl::LoggerManager::initSingleton({made, [](LogObserver*) {}}, configuration);
        return made;
    }();
    return observer;
}

void LogObserver::setFileObserver(qutl::FileObserver* observer, int threshold) {
    const qormt::LockGuard guard(d_mutex);
    d_fileThreshold = threshold;
    d_fileObserver = observer;
    if (d_callback) observer->setStdoutThreshold(Severity::OFF);
    updateLevels();
}

void LogObserver::setCallback(zrkapi_LogCallback function, int threshold) {
    const qormt::LockGuard guard(d_mutex);
    if (d_isClosed) return;
    if (!d_callback) {
        std::atexit([] { instance()->close(); });
        pthread_atfork(nullptr, nullptr, [] { instance()->forgetThreads(); });
    }
    if (qutl::FileObserver* const observer = d_fileObserver) observer->setStdoutThreshold(Severity::OFF);
    const std::shared_ptr<Callback> previous = replaceCallback(function, threshold);
    updateLevels();
    while (previous && previous->numRunning > 0) d_callbackEnded.wait(d_mutex);
}

// Takes no other lock: in a child process, those who held one are gone. It doesn't wait for ever, as a runtime that has
// ended before, such as Java's, lets no thread return from a callback.
void LogObserver::close() {
    const qors::TimeInterval deadline = qors::SystemTime::nowMonotonicClock() + TIME_TO_RETURN;
    const qormt::LockGuard guard(d_mutex);
    d_isClosed = true;
    const auto callback = std::exchange(d_callback, std::make_shared<Callback>(Callback{nullptr, Severity::OFF}));
    const int numOwn = t_isInCallback;  // which has called exit
    while (callback && callback->numRunning > numOwn && d_callbackEnded.timedWait(d_mutex, deadline) == 0) continue;
}

// Nobody would unlock the mutex for those who held it, nor end the calls that they were in. The child's end must not
// wait for them.
void LogObserver::forgetThreads() {
    ::new (&d_mutex) qormt::Mutex;
    ::new (&d_callbackEnded) qormt::Condition(qors::SystemClockType::e_MONOTONIC);
    const qormt::LockGuard guard(d_mutex);
    if (d_callback) d_callback = std::make_shared<Callback>(Callback{d_callback->function, d_callback->threshold});
}

std::shared_ptr<LogObserver::Callback> LogObserver::replaceCallback(zrkapi_LogCallback function, int threshold) {
    if (!t_isInCallback) return std::exchange(d_callback, std::make_shared<Callback>(Callback{function, threshold}));
    d_callback->function = function;
    d_callback->threshold = threshold;
    return nullptr;  // this thread would wait for itself
}

void LogObserver::enableRotation(int numBackups, int kilobytes) {
    qutl::FileObserver* const observer = d_fileObserver;
    if (!observer || observer->file().rotationSize() != 0) return;
    observer->file().setRotationCallback([=](int status, const std::string& rotatedFileName) {
        std::string fileName;
        if (status == 0 && observer->file().isFileLoggingEnabled(&fileName)) {
            keepBackups(numBackups, fileName, rotatedFileName);
        }
    });
    observer->file().rotateOnSize(kilobytes);
}

void LogObserver::publish(const qutl::Record& record, const qutl::Transmission::Context& context) {
    qutl::FileObserver* const observer = d_fileObserver;
    if (observer && d_fileThreshold >= record.severity) observer->publish(record, context);
    if (t_isInCallback) return;

    qormt::LockGuard guard(d_mutex);
    const std::shared_ptr<Callback> callback = d_callback;
    if (!callback || !callback->function || callback->threshold < record.severity) return;
    const zrkapi_LogCallback function = callback->function;
    ++callback->numRunning;
    guard.unlock();
    call(function, record);
    guard.lock();
    --callback->numRunning;
    if (callback != d_callback) d_callbackEnded.broadcast();
}

void LogObserver::updateLevels() {
    const int threshold = std::max(d_fileThreshold.load(), d_callback ? d_callback->threshold : Severity::OFF);
    qutl::LoggerManager::singleton()->categories().setAllThresholdLevels({.pass = uint8_t(threshold)});
}

}  // namespace Tarnwell

using namespace Tarnwell;

int zrkapi_Logging_registerCallback(zrkapi_LogCallback callback, int thresholdSeverity) {
    return exported([&] {
        if (LogObserver* const observer = LogObserver::instance()) {
            observer->setCallback(callback, toSeverity(thresholdSeverity));
        }
        return 0;
    });
}

void zrkapi_Logging_logTestMessage(int severity) {
    exported([&] {
        LoggingUtil::initialize();
        ZRK_LOG_CATEGORY("zrkapi.Logging.logTestMessage");
        const int level = toSeverity(severity);
        if (level == Severity::OFF) return;
        ZRK_LOG_AT(zrkLogScope, level) << "Client-initiated logging test at '" << Severity::toAscii(level)
                                       << "' severity";
    });
}
