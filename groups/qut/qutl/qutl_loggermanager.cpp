#include "qutl_loggermanager.h"

#include "qors_log.h"

namespace Tarnwell::qutl {

namespace {

constinit qormt::Mutex s_mutex;               // of the singleton's beginning and end
qors::Log::MessageHandler s_previousHandler;  // while there is a singleton

// Ends with its thread. Ids are never used twice, so that it can't lead to another's logger.
thread_local LoggerManager::LoggerId t_loggerId = LoggerManager::DEFAULT_LOGGER;

}  // namespace

constinit std::atomic<LoggerManager*> LoggerManager::s_singleton{nullptr};

LoggerManager& LoggerManager::initSingleton(std::shared_ptr<Observer> observer,
                                            const LoggerManagerConfiguration& configuration) {
    qormt::LockGuard guard(s_mutex);
    LoggerManager* manager = singleton();
    const bool isNew = !manager;
    if (isNew) {
        manager = new LoggerManager(configuration);
        s_singleton.store(manager, std::memory_order_release);
        s_previousHandler = qors::Log::logMessageHandler();
        qors::Log::setLogMessageHandler(&lowLevelLogHandler);
    }
    guard.unlock();

    if (!isNew) {
        LogStream(&manager->categories().setCategory(""), __FILE__, __LINE__, Severity::WARN)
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

LoggerManager::LoggerManager(const LoggerManagerConfiguration& configuration)
    : d_configuration(configuration),
      d_observers(std::make_shared<BroadcastObserver>()),
      d_categories(configuration),
      d_defaultLogger(makeLogger(d_observers)) {}

Logger& LoggerManager::getLogger() {
    if (t_loggerId == DEFAULT_LOGGER) return *d_defaultLogger;
    const qormt::LockGuard guard(d_mutex);
    const auto found = d_loggers.find(t_loggerId);
    return found == d_loggers.end() ? *d_defaultLogger : *found->second;
}

LoggerManager::LoggerId LoggerManager::allocateLogger(std::shared_ptr<Observer> observer) {
    static constinit std::atomic<LoggerId> lastId{DEFAULT_LOGGER};
    const LoggerId id = ++lastId;
    std::shared_ptr<Logger> logger = makeLogger(observer ? std::move(observer) : d_observers);
    const qormt::LockGuard guard(d_mutex);
    d_loggers.emplace(id, std::move(logger));
    return id;
}

void LoggerManager::deallocateLogger(LoggerId id) {
    qormt::LockGuard guard(d_mutex);
    const auto removed = d_loggers.extract(id);
    guard.unlock();
}

void LoggerManager::setLogger(LoggerId id) { t_loggerId = id; }

void LoggerManager::publishAllLoggers(Transmission::Cause cause) {
    std::vector<std::shared_ptr<Logger>> loggers{d_defaultLogger};
    qormt::LockGuard guard(d_mutex);
    for (const auto& [id, logger] : d_loggers) loggers.push_back(logger);
    guard.unlock();
    for (const auto& logger : loggers) logger->publishAll(cause);
}

std::shared_ptr<Logger> LoggerManager::makeLogger(std::shared_ptr<Observer> observer) {
    return std::make_shared<Logger>(std::move(observer), d_configuration,
                                    [this] { publishAllLoggers(Transmission::TRIGGER_ALL); });
}

// A failed assertion reports here before it ends the process. It must neither wait for a lock that its own thread holds
// nor go unseen.
void LoggerManager::lowLevelLogHandler(int severity, const char* file, int line, const char* message) {
    LoggerManager* const manager = singleton();
    if (manager && !Logger::isPublishing()) {
        const int ourSeverity = Severity::FATAL * (severity + 1);  // both have the same order
        const Category& category = manager->d_categories.setCategory("QORS.LOG");
        if (manager->isCategoryEnabled(category, ourSeverity)) {
            LogStream(&category, file, line, ourSeverity) << message;
            return;
        }
        if (severity != qors::LogSeverity::FATAL) return;
    }
    qors::Log::defaultHandler(severity, file, line, message);
}

}  // namespace Tarnwell::qutl
