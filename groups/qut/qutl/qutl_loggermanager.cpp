/*
 * Installs and removes the process's one manager and hands out the loggers that belong to it. A
 * thread reaches its logger through the id in t_loggerId: the default logger needs no lock, the
 * others sit in a map under d_mutex. While a manager is installed, messages of qors::Log become
 * records of it, and shutdown puts the earlier handler back. Neither s_mutex nor d_mutex is held
 * while records are published.
 */
#include "qutl_loggermanager.h"

#include "qors_log.h"

namespace Tarnwell::qutl {

namespace {

constexpr const char* OBSERVER_NAME = "__oBsErVeR__";

constinit qormt::Mutex s_mutex;               // of the singleton's beginning and end
qors::Log::MessageHandler s_previousHandler;  // while there is a singleton
bool s_isAdopted;

// Ends with its thread. Ids are never used twice, so that it can't lead to another's logger.
thread_local LoggerManager::LoggerId t_loggerId = LoggerManager::DEFAULT_LOGGER;

}  // namespace

constinit std::atomic<LoggerManager*> LoggerManager::s_singleton{nullptr};

LoggerManager& LoggerManager::initSingleton(std::shared_ptr<Observer> observer,
                                            const LoggerManagerConfiguration& configuration) {
    const auto addObserver = [&](LoggerManager& manager) {
        if (observer) static_cast<void>(manager.observers().registerObserver(observer, OBSERVER_NAME));
    };
    auto made = std::make_unique<LoggerManager>(configuration);
    addObserver(*made);  // before the first record
    // Ownership passes on only if the installation succeeds, as shutDownSingleton() then deletes
    // the manager. Otherwise the surplus one is destroyed on return, and the observer goes to the
    // existing one.
    if (initSingleton(made.get(), true) == 0) return *made.release();
    addObserver(*singleton());
    return *singleton();
}

int LoggerManager::initSingleton(LoggerManager* manager, bool adopts) {
    qormt::LockGuard guard(s_mutex);
    if (singleton()) {
        // Released first, as the warning runs the observers, which would otherwise run under
        // s_mutex.
        guard.unlock();
        Log::logMessage(Log::setCategory(""), Severity::WARN, __FILE__, __LINE__,
                        "QUTL logger manager has already been initialized!");
        return -1;
    }
    s_isAdopted = adopts;
    // Stored before the handler is installed, so that lowLevelLogHandler() finds a manager from
    // its first call. Shutdown goes the other way round.
    s_singleton.store(manager, std::memory_order_release);
    s_previousHandler = qors::Log::logMessageHandler();
    qors::Log::setLogMessageHandler(&lowLevelLogHandler);
    return 0;
}

void LoggerManager::shutDownSingleton() {
    const qormt::LockGuard guard(s_mutex);
    LoggerManager* const manager = singleton();
    if (!manager) return;
    qors::Log::setLogMessageHandler(s_previousHandler);
    s_singleton = nullptr;
    if (s_isAdopted) delete manager;
}

// makeLogger() reads d_configuration, which must therefore stay declared before d_defaultLogger.
LoggerManager::LoggerManager(const LoggerManagerConfiguration& configuration)
    : d_configuration(configuration),
      d_observers(std::make_shared<BroadcastObserver>()),
      d_categories(configuration),
      d_defaultLogger(makeLogger(d_observers)) {}

std::shared_ptr<Observer> LoggerManager::observer() const { return d_observers->findObserver(OBSERVER_NAME); }

Logger& LoggerManager::getLogger() {
    if (t_loggerId == DEFAULT_LOGGER) return *d_defaultLogger;
    const qormt::LockGuard guard(d_mutex);
    const auto found = d_loggers.find(t_loggerId);
    // An id whose logger has been deallocated is no longer in the map, which is how its threads
    // fall back to the default.
    return found == d_loggers.end() ? *d_defaultLogger : *found->second;
}

LoggerManager::LoggerId LoggerManager::allocateLogger(std::shared_ptr<Observer> observer) {
    static constinit std::atomic<LoggerId> lastId{DEFAULT_LOGGER};
    // The first id is 1, as 0 is DEFAULT_LOGGER.
    const LoggerId id = ++lastId;
    std::shared_ptr<Logger> logger = makeLogger(observer ? std::move(observer) : d_observers);
    const qormt::LockGuard guard(d_mutex);
    d_loggers.emplace(id, std::move(logger));
    return id;
}

void LoggerManager::deallocateLogger(LoggerId id) {
    qormt::LockGuard guard(d_mutex);
    // The extracted node lives until the function returns, so the map's hold on the logger is
    // dropped after the unlock, not under d_mutex.
    const auto removed = d_loggers.extract(id);
    guard.unlock();
}

void LoggerManager::setLogger(LoggerId id) { t_loggerId = id; }

void LoggerManager::publishAllLoggers(Transmission::Cause cause) {
    // Shared copies let the lock go before observers run, and keep alive a logger that is
    // deallocated meanwhile.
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
// nor go unseen, as it would where the observers show nothing.
void LoggerManager::lowLevelLogHandler(int severity, const char* file, int line, const char* message) {
    const bool canLog = singleton() && !Logger::isPublishing();
    if (!canLog || severity == qors::LogSeverity::FATAL) qors::Log::defaultHandler(severity, file, line, message);
    if (!canLog) return;
    // Severity 0 becomes Severity::FATAL, 1 twice that, 2 three times that.
    const int ourSeverity = Severity::FATAL * (severity + 1);  // both have the same order
    Log::logMessage(Log::setCategory("QORS.LOG"), ourSeverity, file, line, message);
}

}  // namespace Tarnwell::qutl
