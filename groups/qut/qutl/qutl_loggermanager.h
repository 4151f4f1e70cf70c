// The root of logging: the categories, the observers, and the logger between them. One manager serves the whole
// process, and takes over the log of last resort (qors::Log).
#pragma once

#include "qutl_attributecontext.h"
#include "qutl_broadcastobserver.h"
#include "qutl_logger.h"

namespace Tarnwell::qutl {

class LoggerManager {
public:
    // The manager that statements use; null before the first of the process.
    static LoggerManager* singleton() { return s_singleton.load(std::memory_order_acquire); }

    // Makes it, or warns through the existing one. The observer is registered either way, unless there is one already.
    static LoggerManager& initSingleton(std::shared_ptr<Observer> observer,
                                        const LoggerManagerConfiguration& configuration = {});
    // Installs one that the caller has made, and destroys it at its end if it adopts it. -1, and the same warning,
    // where there is one.
    [[nodiscard]] static int initSingleton(LoggerManager* manager, bool adopts);
    // Only while no other thread logs. The library itself never does this, as its threads log to the last moment of the
    // process.
    static void shutDownSingleton();

    explicit LoggerManager(const LoggerManagerConfiguration& configuration);

    CategoryManager& categories() { return d_categories; }
    BroadcastObserver& observers() { return *d_observers; }
    std::shared_ptr<Observer> observer() const;  // that came with initSingleton()
    const LoggerManagerConfiguration& configuration() const { return d_configuration; }

    bool isCategoryEnabled(const Category& category, int severity) const {
        return AttributeContext::determineThresholdLevels(category).maxLevel() >= severity;
    }

    // The calling thread's. All share the default one, unless they choose another, which keeps records of its own.
    Logger& getLogger();
    using LoggerId = unsigned;
    static constexpr LoggerId DEFAULT_LOGGER = 0;
    LoggerId allocateLogger(std::shared_ptr<Observer> observer = nullptr);  // null: the manager's observers
    void deallocateLogger(LoggerId id);  // its threads go back to the default; none may be logging
    void setLogger(LoggerId id);         // for the calling thread

    void publishAllLoggers(Transmission::Cause cause);

private:
    static void lowLevelLogHandler(int severity, const char* file, int line, const char* message);

    static constinit std::atomic<LoggerManager*> s_singleton;

    std::shared_ptr<Logger> makeLogger(std::shared_ptr<Observer> observer);

    const LoggerManagerConfiguration d_configuration;
    const std::shared_ptr<BroadcastObserver> d_observers;
    CategoryManager d_categories;
    const std::shared_ptr<Logger> d_defaultLogger;
    qormt::Mutex d_mutex;
    std::map<LoggerId, std::shared_ptr<Logger>> d_loggers GUARDED_BY(d_mutex);
};

}  // namespace Tarnwell::qutl
