#include "qutl_loggermanager.h"

#include "qors_log.h"

namespace Tarnwell::qutl {

namespace {

constinit qormt::Mutex s_mutex;               // of the singleton's beginning and end
qors::Log::MessageHandler s_previousHandler;  // while there is a singleton

}  // namespace

constinit std::atomic<LoggerManager*> LoggerManager::s_singleton{nullptr};

LoggerManager& LoggerManager::initSingleton(std::shared_ptr<Observer> observer, const ThresholdLevels& defaultLevels) {
    qormt::LockGuard guard(s_mutex);
    LoggerManager* manager = singleton();
    const bool isNew = !manager;
    if (isNew) {
        manager = new LoggerManager(defaultLevels);
        s_singleton.store(manager, std::memory_order_release);
        s_previousHandler = qors::Log::logMessageHandler();
        qors::Log::setLogMessageHandler(&lowLevelLogHandler);
    }
    guard.unlock();

    if (!isNew) {
        LogStream(&manager->categories().setCategory(""), __FILE__, __LINE__, Severity::WARN).stream()
            << "QUTL logger manager has already been initialized!";
    }
    if (observer) static_cast<void>(manager->observers().registerObserver(std::move(observer), "__oBsErVeR__"));
    return *manager;
}

void LoggerManager::shutDownSingleton() {
    const qormt::LockGuard guard(s_mutex);
    LoggerManager* const manager = singleton();
    if (!manager) return;
    qors::Log::setLogMessageHandler(s_previousHandler);
    s_singleton = nullptr;
    delete manager;
}

LoggerManager::LoggerManager(const ThresholdLevels& defaultLevels)
    : d_observers(std::make_shared<BroadcastObserver>()), d_categories(defaultLevels), d_logger(d_observers) {}

// A failed assertion reports here before it ends the process. It must neither wait for a lock that its own thread holds
// nor go unseen.
void LoggerManager::lowLevelLogHandler(int severity, const char* file, int line, const char* message) {
    LoggerManager* const manager = singleton();
    if (manager && !Logger::isPublishing()) {
        const int ourSeverity = Severity::FATAL * (severity + 1);  // both have the same order
        const Category& category = manager->d_categories.setCategory("QORS.LOG");
        if (manager->isCategoryEnabled(category, ourSeverity)) {
            LogStream(&category, file, line, ourSeverity).stream() << message;
            return;
        }
        if (severity != qors::LogSeverity::FATAL) return;
    }
    qors::Log::defaultHandler(severity, file, line, message);
}

}  // namespace Tarnwell::qutl
