// The root of logging: the categories, the observers, and the logger between them. One manager serves the whole
// process, and takes over the log of last resort (qors::Log).
#pragma once

#include "qutl_broadcastobserver.h"
#include "qutl_logger.h"

namespace Tarnwell::qutl {

class LoggerManager {
public:
    static constexpr ThresholdLevels DEFAULT_LEVELS{.pass = Severity::ERROR};

    // The manager that statements use; null before the first of the process.
    static LoggerManager* singleton() { return s_singleton.load(std::memory_order_acquire); }

    // Makes it, or warns through the existing one. The observer is registered either way, unless there is one already.
    static LoggerManager& initSingleton(std::shared_ptr<Observer> observer,
                                        const ThresholdLevels& defaultLevels = DEFAULT_LEVELS);
    // Only while no other thread logs. The library itself never does this, as its threads log to the last moment of the
    // process.
    static void shutDownSingleton();

    explicit LoggerManager(const ThresholdLevels& defaultLevels);

    CategoryManager& categories() { return d_categories; }
    BroadcastObserver& observers() { return *d_observers; }
    Logger& getLogger() { return d_logger; }

    bool isCategoryEnabled(const Category& category, int severity) const { return category.threshold() >= severity; }

private:
    static void lowLevelLogHandler(int severity, const char* file, int line, const char* message);

    static constinit std::atomic<LoggerManager*> s_singleton;

    const std::shared_ptr<BroadcastObserver> d_observers;
    CategoryManager d_categories;
    Logger d_logger;
};

}  // namespace Tarnwell::qutl
